#pragma once

#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Object.h"

#include <QHash>
#include <QSet>

#include <functional>
#include <memory>
#include <optional>

class DispatchQueue;

/// Shows a number at the application's icon.
class NotificationManagerBadgeDelegate {
public:
    virtual ~NotificationManagerBadgeDelegate() = default;
    // Main thread.
    virtual qint64 applicationIconBadgeNumber() const = 0;
    virtual void setApplicationIconBadgeNumber(qint64 number) = 0;
};

/// Reminds the user of memos, and says when a recording goes wrong, through the desktop's notification
/// service.
///
/// Reminders are known by their memo's uid and kept on disk: one that came due while the program was closed
/// appears at its next start. One that was cancelled never does. The icon shows how many are due. With a code
/// set for the application's lock, reminders don't name their memos.
///
/// Any thread may use it.
class NotificationManager : public Object {
public:
    using Pointer = std::shared_ptr<NotificationManager>;
    struct Reminder {
        Date date;
        /// What is shown.
        QString body;
    };

    /// Takes up what an earlier run has kept.
    void init();

    static const Pointer &sharedManager();
    /// In whole seconds, as memos keep them.
    static Date standardizedDateForDate(Date date);

    void setBadgeDelegate(const std::shared_ptr<NotificationManagerBadgeDelegate> &delegate);
    /// Called on the main thread when the user opens a notice: with the uid of the memo that it reminds of,
    /// or a null one. Main thread.
    void setOpenHandler(const std::function<void(const QString &uid)> &handler);
    /// Calls on the main thread.
    void getCanNotificationsShowAlerts(const std::function<void(bool)> &handler);

    /// At most a second ahead, it's due at once. Replaces the memo's earlier one. Does nothing without a uid.
    void scheduleReminderNotificationWithBody(const QString &body, Date date, const QString &identifier);
    void cancelReminderNotificationWithIdentifier(const QString &identifier);
    /// One that lies ahead can't be due. Answers what was recorded.
    bool setIsDue(bool isDue, const QString &reminderWithIdentifier, const std::optional<Date> &date);
    bool isDueReminderWithIdentifier(const QString &identifier, const std::optional<Date> &date);
    QSet<QString> dueReminderIdentifiers();
    QHash<QString, Date> datesForScheduledReminderIdentifiers();
    /// What the memos say, for all at once. What came due and hasn't been shown yet still is.
    void setDueReminderIdentifiers(
        const QSet<QString> &due, const QHash<QString, Reminder> &scheduledReminderIdentifiers);

    // Notices about recording. One that is scheduled ahead replaces the earlier one, and appears unless it's
    // cancelled in time.
    void scheduleRecordingStoppedNotification();
    void scheduleRecordingStoppedDueToCrashNotificationWithTimeInterval(double seconds);
    void scheduleEmptyAudioInputNotification();
    void scheduleNoBackgroundTimerNotification();
    void cancelRecordingStoppedNotification();
    void cancelEmptyAudioInputNotification();
    void cancelNoBackgroundTimerNotification();
    void cancelBackgroundErrorNotifications();

private:
    /// Something to be shown at its date, and kept on disk until it was.
    struct Request {
        Date date;
        QString body;
        /// The memo's; null for other notices, whose body is the key of a text.
        QString uid;
        bool isBeingShown = false;
    };
    static QString filePath();
    void add(const QString &identifier, const Request &request);
    void cancel(const QString &identifier);
    void showWhatIsReady();
    /// With the monitor held: what has come due since the last look.
    void updateDueIdentifiers();
    /// Saves, shows the number at the icon, and looks again when the next one is ready. Soon, and once for
    /// many changes.
    void didChange();
    void settle();
    void save();

    // Guarded by the monitor.
    std::weak_ptr<NotificationManagerBadgeDelegate> m_badgeDelegate;
    QSet<QString> m_dueIdentifiers;
    QHash<QString, Request> m_requests;
    /// The service's numbers of what it shows.
    QHash<QString, quint32> m_shown;
    bool m_isSettling = false;

    std::shared_ptr<DispatchQueue> m_savingQueue;
    /// The main thread's.
    Timer m_timer;
};
