#pragma once

#include "Platform/Linux/NoticeSchedule.h"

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

    void init(const std::shared_ptr<NoticeSchedule> &notices = NoticeSchedule::shared());

    static const Pointer &sharedManager();
    /// In whole seconds, as memos keep them.
    static Date standardizedDateForDate(Date date);

    void setBadgeDelegate(const std::shared_ptr<NotificationManagerBadgeDelegate> &delegate);
    /// The uid of the memo that an opened notice reminds of; null for any other.
    static QString uidFromUserInfo(const QVariantMap &userInfo);
    /// Calls on the main thread.
    void getCanNotificationsShowAlerts(const std::function<void(bool)> &handler);

    /// At most a second ahead, it's due at once. Replaces the memo's earlier one. Does nothing without a uid.
    void scheduleReminderNotificationWithBody(const QString &body, Date date, const QString &identifier);
    void cancelReminderNotificationWithIdentifier(const QString &identifier);
    /// A reminder that lies ahead can't be due. Answers what was recorded.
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
    /// Stays when the next take begins.
    void scheduleInputChangedNotification(const QString &input);
    /// Stays beside those of earlier pauses.
    void scheduleRecordingResumedNotification(Date pauseBegin);
    void scheduleEmptyAudioInputNotification();
    void scheduleNoBackgroundTimerNotification();
    void cancelRecordingStoppedNotification();
    void cancelEmptyAudioInputNotification();
    void cancelNoBackgroundTimerNotification();
    void cancelBackgroundErrorNotifications();

private:
    void scheduleNotice(const QString &identifier, const QString &textKey, double seconds = 0);
    /// With the monitor held: what has come due since the last look.
    void updateDueIdentifiers();
    void updateBadge();

    // Guarded by the monitor.
    std::weak_ptr<NotificationManagerBadgeDelegate> m_badgeDelegate;
    QSet<QString> m_dueIdentifiers;

    std::shared_ptr<NoticeSchedule> m_notices;
};
