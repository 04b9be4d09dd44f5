#include "SonveraShared/Model/NotificationManager.h"

#include <cmath>

const NotificationManager::Pointer &NotificationManager::sharedManager() {
    static const auto manager = make<NotificationManager>();
    return manager;
}

Date NotificationManager::standardizedDateForDate(Date date) {
    return Date(std::round(date.secondsSince2001()));
}

void NotificationManager::setBadgeDelegate(
    const std::shared_ptr<NotificationManagerBadgeDelegate> &delegate) {
    const std::lock_guard lock(monitor());
    m_badgeDelegate = delegate;
}

void NotificationManager::getCanNotificationsShowAlerts(const std::function<void(bool)> &handler) {
    MainLoop::shared().post([handler] { handler(false); });
}

void NotificationManager::scheduleReminderNotificationWithBody(const QString &, Date, const QString &) {}

void NotificationManager::cancelReminderNotificationWithIdentifier(const QString &) {}

bool NotificationManager::setIsDue(bool, const QString &, const std::optional<Date> &) {
    return false;
}

bool NotificationManager::isDueReminderWithIdentifier(const QString &, const std::optional<Date> &) {
    return false;
}

QSet<QString> NotificationManager::dueReminderIdentifiers() {
    const std::lock_guard lock(monitor());
    return m_dueIdentifiers;
}

QHash<QString, Date> NotificationManager::datesForScheduledReminderIdentifiers() {
    const std::lock_guard lock(monitor());
    return m_scheduledDates;
}

void NotificationManager::setDueReminderIdentifiers(const QSet<QString> &, const QHash<QString, Date> &) {}

void NotificationManager::scheduleRecordingStoppedNotification() {}

void NotificationManager::scheduleRecordingStoppedDueToCrashNotificationWithTimeInterval(double) {}

void NotificationManager::scheduleEmptyAudioInputNotification() {}

void NotificationManager::scheduleNoBackgroundTimerNotification() {}

void NotificationManager::cancelRecordingStoppedNotification() {}

void NotificationManager::cancelEmptyAudioInputNotification() {}

void NotificationManager::cancelNoBackgroundTimerNotification() {}

void NotificationManager::cancelBackgroundErrorNotifications() {}
