#pragma once

#include "Platform/Interface/TableViewCell.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Model/Recording.h"

class KTUICircularProgressView;

/// The row of a memo: title, date, length, tags and marks, and a ring while something works on it. Follows
/// the memo.
class MemoCell : public TableViewCell {
public:
    static constexpr int Height = 64, TextHeight = 35;
    enum class Role {
        None,
        Loaded,    ///< The memo that plays, or would.
        Recording, ///< A take is being recorded into it.
    };

    const Recording::Pointer &recording() const { return m_recording; }
    void setRecording(const Recording::Pointer &recording);
    void setRole(Role role);
    /// Of the sound so far, while it is recorded.
    void setRecordedSeconds(double seconds);

    void prepareForReuse() override;

protected:
    void paintContent(QPainter &painter, const QRect &content) override;

private:
    struct Mark {
        QString icon;
        Theme::Color color;
    };
    void show();

    Recording::Pointer m_recording;
    /// Ends the observation of the memo.
    QObject *m_follower = nullptr;
    KTUICircularProgressView *m_ring = nullptr;
    Role m_role = Role::None;
    qint64 m_recordedSeconds = 0;
    QList<Mark> m_marks;
    /// Until the memo's reminder comes due, of which the memo itself tells nothing.
    Timer m_change;
};
