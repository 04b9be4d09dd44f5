#include "SonveraShared/Model/NotificationManager.h"
#include "SonveraShared/Model/Recording.h"

bool Recording::isReminderActive() const {
    const auto date = reminderDate();
    return value(&RecordingRow::reminderActive) && date && date->secondsSinceNow() <= 0;
}

void Recording::setReminderDate(const std::optional<Date> &given) {
    const auto date = given ? std::optional(NotificationManager::standardizedDateForDate(*given)) : given;
    const auto former = reminderDate();
    if (date == former)
        return;
    if (former)
        NotificationManager::sharedManager()->cancelReminderNotificationWithIdentifier(uid());
    {
        const ChangeScope scope(this, reminderActiveKey);
        change(&RecordingRow::reminderDate, date, reminderDateKey);
        const std::lock_guard lock(m_valuesLock);
        m_row.reminderActive = date.has_value();
        markChanged(Row | File, reminderActiveKey);
    }
    scheduleNotificationOrDueIfNeeded();
}

void Recording::setReminderActive(bool isActive) {
    const auto date = reminderDate();
    const bool liesAhead = date && date->secondsSinceNow() > 0;
    const bool active = date && (isActive || liesAhead);
    if (active == value(&RecordingRow::reminderActive))
        return;
    change(&RecordingRow::reminderActive, active, reminderActiveKey);
    if (!liesAhead)
        NotificationManager::sharedManager()->setIsDue(active, uid(), date);
}

void Recording::scheduleNotificationOrDueIfNeeded() {
    const auto date = reminderDate();
    if (!date || isDeleted() || (date->secondsSinceNow() <= 0 && !value(&RecordingRow::reminderActive)))
        return;
    NotificationManager::sharedManager()->scheduleReminderNotificationWithBody(title(), *date, uid());
}
