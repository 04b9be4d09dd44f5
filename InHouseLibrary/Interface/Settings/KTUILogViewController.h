#pragma once

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Interface/Controllers/KTUISettingsCustomViewController.h"
#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerOrientable.h"
#include "InHouseLibrary/Interface/Settings/LogFile.h"

class QPlainTextEdit;

/// Shows a logger's file and follows it while it's on screen: first its end, then what stands before, as far
/// as the user scrolls back.
///
/// Reads the file itself, so that logging never waits for this screen.
class KTUILogViewController : public KTUIViewControllerOrientable, public KTUISettingsCustomViewController {
public:
    const QString &logIdentifier() const { return m_logIdentifier; }
    void setLogIdentifier(const QString &identifier);
    /// Null without an identifier.
    std::shared_ptr<KTNSLogger> relatedLogger() const;
    QPlainTextEdit *textView();
    bool isFollowingLog() const { return m_follower != nullptr; }

    const KTUISettingsValues &defaults() const override { return m_defaults; }
    void setDefaults(const KTUISettingsValues &defaults) override { m_defaults = defaults; }
    /// The entry's key names the logger.
    void editSetting(const QVariantMap &setting, const ObjectPointer &helper) override;

    void viewWillAppear(bool animated) override;
    void viewDidDisappear(Departure departure, bool animated) override;

protected:
    QWidget *loadView() override;

private:
    class Follower;
    enum class Part { Last, Earlier, Later };

    void follow();
    void stopFollowing();
    void read(Part part);
    void show(Part part, const LogLines &lines);
    void showEarlierLines(const LogLines &lines);
    void didScroll();

    QString m_logIdentifier;
    KTUISettingsValues m_defaults;
    std::shared_ptr<Follower> m_follower;
    // What is shown of the file.
    quint64 m_begin = 0, m_end = 0;
    bool m_isReading = false, m_hasFailed = false;
    /// What has to be read after the current stretch.
    std::optional<Part> m_next;
};
