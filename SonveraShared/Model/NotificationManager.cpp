#include "SonveraShared/Model/NotificationManager.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Services/KTNSLockCodesManager.h"
#include "Platform/Formats/DatePattern.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Linux/DesktopNotices.h"

#include <QTextBoundaryFinder>

#include <cmath>

namespace {

const QString uidKey = u"uid"_s;

const QString recordingStopped = u"RecordingStopped"_s;
const QString inputChanged = u"RecordingInputChanged"_s;
const QString emptyAudioInput = u"EmptyAudioInput"_s;
const QString noBackgroundTimer = u"NoBackgroundTimer"_s;

/// A memo's date that is no further away counts as now.
bool liesAhead(const std::optional<Date> &date) {
    return date && date->secondsSinceNow() > 1;
}

QString identifierFor(const QString &uid) {
    return u"Reminder-"_s + uid;
}

NoticeText withFirstSentenceApart(const QString &text) {
    const qsizetype end =
        std::max<qsizetype>(QTextBoundaryFinder(QTextBoundaryFinder::Sentence, text).toNextBoundary(), 0);
    return {text.first(end).trimmed(), text.sliced(end).trimmed()};
}

ScheduledNotice reminder(const QString &uid, const QString &body, Date date) {
    return {date, body, {{uidKey, uid}}, true};
}

} // namespace

const NotificationManager::Pointer &NotificationManager::sharedManager() {
    static const auto &manager = *new Pointer(make<NotificationManager>());
    return manager;
}

void NotificationManager::init(const std::shared_ptr<NoticeSchedule> &notices) {
    m_notices = notices;
    m_notices->setUpdateHandler(whileAlive(this, &NotificationManager::updateBadge));
    m_notices->setTextHandler([](const QList<ScheduledNotice> &notices) {
        if (uidFromUserInfo(notices.first().userInfo).isNull())
            return withFirstSentenceApart(notices.first().text);
        // These are memos' titles, and stay on the desktop, for whoever passes by.
        const bool isSecret = !KTNSLockCodesManager::sharedManager()
                                   ->lockCodeForCodeKey(KTUILockViewControllerCodeKey)
                                   .isEmpty();
        QStringList titles;
        for (const ScheduledNotice &notice : notices)
            titles << notice.text;
        if (titles.size() > 1)
            return NoticeText{format(localizedText(u"Notification-Reminders"_s), qint64(titles.size())),
                isSecret ? QString() : titles.join(u", "_s)};
        return NoticeText{localizedText(u"Notification-Reminder"_s), isSecret ? QString() : titles.first()};
    });
}

void NotificationManager::updateBadge() {
    std::shared_ptr<NotificationManagerBadgeDelegate> badge;
    qint64 dueCount = 0;
    {
        const std::lock_guard lock(monitor());
        updateDueIdentifiers();
        badge = m_badgeDelegate.lock();
        dueCount = m_dueIdentifiers.size();
    }
    if (badge && badge->applicationIconBadgeNumber() != dueCount)
        badge->setApplicationIconBadgeNumber(dueCount);
}

void NotificationManager::updateDueIdentifiers() {
    for (const ScheduledNotice &notice : m_notices->waiting())
        if (const QString uid = uidFromUserInfo(notice.userInfo);
            !uid.isNull() && notice.date.secondsSinceNow() <= 0)
            m_dueIdentifiers.insert(uid);
}

QString NotificationManager::uidFromUserInfo(const QVariantMap &userInfo) {
    return userInfo.value(uidKey).toString();
}

Date NotificationManager::standardizedDateForDate(Date date) {
    return Date(std::round(date.secondsSince2001()));
}

void NotificationManager::setBadgeDelegate(
    const std::shared_ptr<NotificationManagerBadgeDelegate> &delegate) {
    {
        const std::lock_guard lock(monitor());
        m_badgeDelegate = delegate;
    }
    m_notices->update();
}

void NotificationManager::getCanNotificationsShowAlerts(const std::function<void(bool)> &handler) {
    MainLoop::shared().post([handler] { DesktopNotices::askForService(handler); });
}

void NotificationManager::scheduleReminderNotificationWithBody(
    const QString &body, Date date, const QString &identifier) {
    if (identifier.isEmpty())
        return;
    const ScheduledNotice notice = reminder(identifier, body, standardizedDateForDate(date));
    if (liesAhead(date)) {
        setIsDue(false, identifier, {});
        m_notices->add(identifierFor(identifier), notice);
        return;
    }
    m_notices->change([&](NoticeSchedule::Notices &waiting) {
        const auto former = waiting.find(identifierFor(identifier));
        // The notice came due while the program was closed, and is still to be shown.
        if (former != waiting.end() && former->date == notice.date)
            *former = notice;
        else if (former != waiting.end())
            waiting.erase(former);
    });
    setIsDue(true, identifier, date);
}

void NotificationManager::cancelReminderNotificationWithIdentifier(const QString &identifier) {
    m_notices->cancel(identifierFor(identifier));
    setIsDue(false, identifier, {});
}

bool NotificationManager::setIsDue(
    bool isDue, const QString &reminderWithIdentifier, const std::optional<Date> &date) {
    const bool applied = isDue && !liesAhead(date);
    bool isChanged = false;
    {
        const std::lock_guard lock(monitor());
        updateDueIdentifiers();
        isChanged = applied != m_dueIdentifiers.contains(reminderWithIdentifier);
        if (applied)
            m_dueIdentifiers.insert(reminderWithIdentifier);
        else
            m_dueIdentifiers.remove(reminderWithIdentifier);
    }
    if (!isChanged)
        return applied;
    // The user has seen it.
    if (!applied)
        m_notices->cancel(identifierFor(reminderWithIdentifier));
    m_notices->update();
    return applied;
}

bool NotificationManager::isDueReminderWithIdentifier(
    const QString &identifier, const std::optional<Date> &date) {
    return !liesAhead(date) && dueReminderIdentifiers().contains(identifier);
}

QSet<QString> NotificationManager::dueReminderIdentifiers() {
    const std::lock_guard lock(monitor());
    updateDueIdentifiers();
    return m_dueIdentifiers;
}

QHash<QString, Date> NotificationManager::datesForScheduledReminderIdentifiers() {
    QHash<QString, Date> dates;
    for (const ScheduledNotice &notice : m_notices->waiting())
        if (const QString uid = uidFromUserInfo(notice.userInfo);
            !uid.isNull() && notice.date.secondsSinceNow() > 0)
            dates.insert(uid, notice.date);
    return dates;
}

void NotificationManager::setDueReminderIdentifiers(
    const QSet<QString> &due, const QHash<QString, Reminder> &scheduled) {
    const std::lock_guard lock(monitor());
    m_dueIdentifiers = due;
    m_notices->change([&](NoticeSchedule::Notices &waiting) {
        waiting.removeIf([&](const auto &entry) {
            const QString uid = uidFromUserInfo(entry->userInfo);
            return !uid.isNull() && !(due.contains(uid) && entry->date.secondsSinceNow() <= 0);
        });
        for (auto entry = scheduled.begin(); entry != scheduled.end(); ++entry)
            waiting.insert(identifierFor(entry.key()), reminder(entry.key(), entry->body, entry->date));
    });
}

void NotificationManager::scheduleNotice(const QString &identifier, const QString &textKey, double seconds) {
    m_notices->add(identifier, {Date::now().addingSeconds(seconds), localizedText(textKey)});
}

void NotificationManager::scheduleRecordingStoppedNotification() {
    scheduleNotice(recordingStopped, u"RecordingStopped"_s);
}

void NotificationManager::scheduleRecordingStoppedDueToCrashNotificationWithTimeInterval(double seconds) {
    scheduleNotice(recordingStopped, u"RecordingCrashStopped"_s, seconds);
}

void NotificationManager::scheduleInputChangedNotification(const QString &input) {
    m_notices->add(inputChanged, {Date::now(), format(localizedText(u"RecordingInputChanged"_s), input)});
}

void NotificationManager::scheduleRecordingResumedNotification(Date pauseBegin) {
    const Date now = Date::now();
    const auto time = DatePattern::styled(DatePattern::Style::None, DatePattern::Style::Medium);
    m_notices->add(u"RecordingResumed-"_s + QString::number(qint64(pauseBegin.secondsSince2001())),
        {now, format(localizedText(u"RecordingResumed"_s), time.text(pauseBegin), time.text(now))});
}

void NotificationManager::scheduleEmptyAudioInputNotification() {
    scheduleNotice(emptyAudioInput, u"Error_EmptyAudioInputMessage"_s);
}

void NotificationManager::scheduleNoBackgroundTimerNotification() {
    scheduleNotice(noBackgroundTimer, u"NoBgTimer"_s);
}

void NotificationManager::cancelRecordingStoppedNotification() {
    m_notices->cancel(recordingStopped);
}

void NotificationManager::cancelEmptyAudioInputNotification() {
    m_notices->cancel(emptyAudioInput);
}

void NotificationManager::cancelNoBackgroundTimerNotification() {
    m_notices->cancel(noBackgroundTimer);
}

void NotificationManager::cancelBackgroundErrorNotifications() {
    cancelRecordingStoppedNotification();
    cancelEmptyAudioInputNotification();
    cancelNoBackgroundTimerNotification();
}
