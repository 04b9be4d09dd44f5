#include "SonveraShared/Model/NotificationManager.h"
#include "SonveraShared/Model/Recording.h"

bool Recording::isReminderActive() const {
    const auto date = reminderDate();
    return value(&RecordingRow::reminderActive) && date && date->secondsSinceNow() <= 0;
}

void Recording::setReminderDate(const std::optional<Date> &) {}

void Recording::setReminderActive(bool) {}

void Recording::scheduleNotificationOrDueIfNeeded() {
    const auto date = reminderDate();
    if (date && (date->secondsSinceNow() > 0 || value(&RecordingRow::reminderActive)))
        NotificationManager::sharedManager()->scheduleReminderNotificationWithBody(title(), *date, uid());
}

void Recording::cancelNotificationAndDue() {}
