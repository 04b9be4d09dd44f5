#pragma once

#include "InHouseLibrary/Interface/Controls/Progress/ProgressFollower.h"
#include "Platform/Interface/TableViewCell.h"
#include "Platform/Kernel/MainLoop.h"

class Button;
class ProgressBar;

/// The row of one operation, which it follows.
class KTUIProgressInfoCell : public TableViewCell {
public:
    explicit KTUIProgressInfoCell(QWidget *parent = nullptr);

    KTNSProgress::Pointer progress() const { return m_follower.progress(); }
    void setProgress(const KTNSProgress::Pointer &progress);
    void setUserInfoKeyForName(const QString &key);
    /// Whether there is a button while the operation can be cancelled.
    void setShowsCancel(bool shows);
    void prepareForReuse() override;

protected:
    void layoutContent(const QRect &content) override;
    void paintContent(QPainter &painter, const QRect &content) override;

private:
    void updateContent();
    /// Enlarged, a name that is too long for one line has two.
    QStringList nameLines(const QRect &content) const;

    QString m_userInfoKeyForName, m_name, m_errorText;
    ProgressBar *m_bar;
    Button *m_cancelButton = nullptr;
    bool m_showsCancel = false;
    ProgressFollower m_follower;
    Timer m_secondLook;
};
