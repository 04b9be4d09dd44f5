#pragma once

#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Object.h"

#include <QHash>
#include <QSet>

#include <functional>
#include <memory>
#include <optional>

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
/// appears at its next start. One that was cancelled never does. The icon shows how many are due.
///
/// Any thread may use it.
class NotificationManager : public Object {
public:
    using Pointer = std::shared_ptr<NotificationManager>;

    static const Pointer &sharedManager();
    /// In whole seconds, as memos keep them.
    static Date standardizedDateForDate(Date date);

    void setBadgeDelegate(const std::shared_ptr<NotificationManagerBadgeDelegate> &delegate);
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
    /// What the memos say, for all at once.
    void setDueReminderIdentifiers(
        const QSet<QString> &due, const QHash<QString, Date> &datesForScheduledReminderIdentifiers);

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
    // Guarded by the monitor.
    std::weak_ptr<NotificationManagerBadgeDelegate> m_badgeDelegate;
    QSet<QString> m_dueIdentifiers;
    QHash<QString, Date> m_scheduledDates;
    /// For the earliest of them.
    Timer m_timer;
};
