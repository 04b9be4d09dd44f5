#include "SonveraShared/Model/NotificationManager.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Services/KTNSLockCodesManager.h"
#include "Platform/Files/Containers.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/SystemLog.h"
#include "Platform/Kernel/Values.h"
#include "Platform/Linux/DesktopNotices.h"

#include <cmath>

namespace {

const QString dateKey = QStringLiteral("date");
const QString bodyKey = QStringLiteral("body");
const QString uidKey = QStringLiteral("uid");

const QString recordingStopped = QStringLiteral("RecordingStopped");
const QString emptyAudioInput = QStringLiteral("EmptyAudioInput");
const QString noBackgroundTimer = QStringLiteral("NoBackgroundTimer");

/// Seconds. The loop's clock stands still while the machine sleeps, and the user may set the wall clock.
constexpr double longestWait = 60;

/// A memo's date that is no further away counts as now.
bool liesAhead(const std::optional<Date> &date) {
    return date && date->secondsSinceNow() > 1;
}

const QString reminderPrefix = QStringLiteral("Reminder-");
QString identifierFor(const QString &uid) {
    return reminderPrefix + uid;
}

} // namespace

const NotificationManager::Pointer &NotificationManager::sharedManager() {
    static const auto &manager = *new Pointer(make<NotificationManager>());
    return manager;
}

QString NotificationManager::filePath() {
    return Containers::library() + QStringLiteral("/Reminders.plist");
}

void NotificationManager::init() {
    m_savingQueue = DispatchQueue::serial(QStringLiteral("Reminders"));
    Error error;
    const QVariantMap stored = PropertyList::readFile(filePath(), &error).toMap();
    if (error && !error.isNoSuchFile())
        systemLog("Could not read the reminders: %@", error.localizedDescription());
    for (auto entry = stored.begin(); entry != stored.end(); ++entry) {
        const QVariantMap fields = entry->toMap();
        if (const QVariant date = fields.value(dateKey); isDate(date))
            m_requests.insert(entry.key(),
                {date.value<Date>(), fields.value(bodyKey).toString(), fields.value(uidKey).toString()});
    }
    if (!m_requests.isEmpty())
        didChange();
}

void NotificationManager::save() {
    QVariantMap stored;
    {
        const std::lock_guard lock(monitor());
        for (auto request = m_requests.cbegin(); request != m_requests.cend(); ++request) {
            QVariantMap fields{{dateKey, QVariant::fromValue(request->date)}, {bodyKey, request->body}};
            if (!request->uid.isNull())
                fields.insert(uidKey, request->uid);
            stored.insert(request.key(), fields);
        }
    }
    Error error;
    if (!PropertyList::writeFile(stored, filePath(), PropertyList::Format::Binary, &error))
        systemLog("Could not save the reminders: %@", error.localizedDescription());
}

void NotificationManager::didChange() {
    {
        const std::lock_guard lock(monitor());
        if (std::exchange(m_isSettling, true))
            return;
    }
    const auto self = sharedFrom(this);
    m_savingQueue->async([self] {
        {
            const std::lock_guard lock(self->monitor());
            self->m_isSettling = false;
        }
        self->save();
        MainLoop::shared().post([self] { self->settle(); });
    });
}

void NotificationManager::settle() {
    showWhatIsReady();
    std::optional<Date> next;
    std::shared_ptr<NotificationManagerBadgeDelegate> badge;
    qint64 dueCount = 0;
    {
        const std::lock_guard lock(monitor());
        for (const Request &request : std::as_const(m_requests))
            next = next ? std::min(*next, request.date) : request.date;
        badge = m_badgeDelegate.lock();
        dueCount = m_dueIdentifiers.size();
    }
    if (badge && badge->applicationIconBadgeNumber() != dueCount)
        badge->setApplicationIconBadgeNumber(dueCount);
    if (!next) {
        m_timer.invalidate();
        return;
    }
    // What no service has taken is offered again after a while.
    const double seconds = next->secondsSinceNow();
    m_timer = MainLoop::shared().after(
        seconds > 0 ? std::min(seconds, longestWait) : longestWait, [weak = std::weak_ptr(sharedFrom(this))] {
            if (const auto self = weak.lock())
                self->settle();
        });
}

void NotificationManager::updateDueIdentifiers() {
    for (const Request &request : std::as_const(m_requests))
        if (!request.uid.isNull() && request.date.secondsSinceNow() <= 0)
            m_dueIdentifiers.insert(request.uid);
}

void NotificationManager::showWhatIsReady() {
    QHash<QString, Request> ready;
    QHash<QString, quint32> replaced;
    {
        const std::lock_guard lock(monitor());
        updateDueIdentifiers();
        for (auto request = m_requests.begin(); request != m_requests.end(); ++request)
            if (request->date.secondsSinceNow() <= 0 && !std::exchange(request->isBeingShown, true))
                ready.insert(request.key(), *request);
        replaced = m_shown;
    }
    const bool hasCode =
        !ready.isEmpty() &&
        !KTNSLockCodesManager::sharedManager()->lockCodeForCodeKey(KTUILockViewControllerCodeKey).isEmpty();
    for (auto request = ready.cbegin(); request != ready.cend(); ++request) {
        const bool isReminder = !request->uid.isNull();
        const auto shown = [self = sharedFrom(this), identifier = request.key(), date = request->date](
                               quint32 number) {
            {
                const std::lock_guard lock(self->monitor());
                const auto current = self->m_requests.find(identifier);
                const bool isWanted = current != self->m_requests.end() && current->date == date;
                if (isWanted)
                    current->isBeingShown = false;
                if (number == 0)
                    return;
                if (isWanted) {
                    self->m_requests.erase(current);
                    self->m_shown.insert(identifier, number);
                }
                // Cancelled while it was on its way.
                if (!isWanted)
                    MainLoop::shared().post([number] { DesktopNotices::close(number); });
            }
            self->didChange();
        };
        // A notice stays on the desktop, for whoever passes by.
        const bool isNamed = isReminder && !hasCode;
        const QString text = isReminder ? QStringLiteral("Notification-Reminder") : request->body;
        DesktopNotices::show({isNamed ? request->body : localizedText(text), replaced.value(request.key()),
                                 isReminder, localizedText(QStringLiteral("Notification-Open"))},
            shown);
    }
}

void NotificationManager::add(const QString &identifier, const Request &request) {
    {
        const std::lock_guard lock(monitor());
        m_requests.insert(identifier, request);
    }
    didChange();
}

void NotificationManager::cancel(const QString &identifier) {
    quint32 shown = 0;
    bool wasWaiting = false;
    {
        const std::lock_guard lock(monitor());
        shown = m_shown.take(identifier);
        wasWaiting = m_requests.remove(identifier);
    }
    if (shown != 0)
        MainLoop::shared().post([shown] { DesktopNotices::close(shown); });
    if (wasWaiting)
        didChange();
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
    didChange();
}

void NotificationManager::setOpenHandler(const std::function<void(const QString &)> &handler) {
    DesktopNotices::setOpenHandler([self = std::weak_ptr(sharedFrom(this)), handler](quint32 number) {
        QString identifier;
        if (const auto manager = self.lock()) {
            const std::lock_guard lock(manager->monitor());
            identifier = manager->m_shown.key(number);
        }
        // Other programs' notices are told here, too.
        if (!identifier.isNull())
            handler(
                identifier.startsWith(reminderPrefix) ? identifier.mid(reminderPrefix.size()) : QString());
    });
}

void NotificationManager::getCanNotificationsShowAlerts(const std::function<void(bool)> &handler) {
    MainLoop::shared().post([handler] { DesktopNotices::askForService(handler); });
}

void NotificationManager::scheduleReminderNotificationWithBody(
    const QString &body, Date date, const QString &identifier) {
    if (identifier.isEmpty())
        return;
    const Request request{standardizedDateForDate(date), body, identifier};
    if (liesAhead(date)) {
        setIsDue(false, identifier, {});
        add(identifierFor(identifier), request);
        return;
    }
    {
        const std::lock_guard lock(monitor());
        const auto former = m_requests.find(identifierFor(identifier));
        // It came due while the program was closed, and is still to be shown.
        if (former != m_requests.end() && former->date == request.date)
            former->body = body;
        else if (former != m_requests.end())
            m_requests.erase(former);
    }
    setIsDue(true, identifier, date);
}

void NotificationManager::cancelReminderNotificationWithIdentifier(const QString &identifier) {
    cancel(identifierFor(identifier));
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
        cancel(identifierFor(reminderWithIdentifier));
    didChange();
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
    const std::lock_guard lock(monitor());
    for (const Request &request : std::as_const(m_requests))
        if (!request.uid.isNull() && request.date.secondsSinceNow() > 0)
            dates.insert(request.uid, request.date);
    return dates;
}

void NotificationManager::setDueReminderIdentifiers(
    const QSet<QString> &due, const QHash<QString, Reminder> &scheduled) {
    {
        const std::lock_guard lock(monitor());
        m_requests.removeIf([&](const auto &entry) {
            const Request &request = entry.value();
            return !request.uid.isNull() &&
                   !(due.contains(request.uid) && request.date.secondsSinceNow() <= 0);
        });
        for (auto reminder = scheduled.begin(); reminder != scheduled.end(); ++reminder)
            m_requests.insert(
                identifierFor(reminder.key()), {reminder->date, reminder->body, reminder.key()});
        m_dueIdentifiers = due;
    }
    didChange();
}

void NotificationManager::scheduleRecordingStoppedNotification() {
    add(recordingStopped, {Date::now(), QStringLiteral("RecordingStopped"), {}});
}

void NotificationManager::scheduleRecordingStoppedDueToCrashNotificationWithTimeInterval(double seconds) {
    add(recordingStopped, {Date::now().addingSeconds(seconds), QStringLiteral("RecordingCrashStopped"), {}});
}

void NotificationManager::scheduleEmptyAudioInputNotification() {
    add(emptyAudioInput, {Date::now(), QStringLiteral("Error_EmptyAudioInputMessage"), {}});
}

void NotificationManager::scheduleNoBackgroundTimerNotification() {
    add(noBackgroundTimer, {Date::now(), QStringLiteral("NoBgTimer"), {}});
}

void NotificationManager::cancelRecordingStoppedNotification() {
    cancel(recordingStopped);
}

void NotificationManager::cancelEmptyAudioInputNotification() {
    cancel(emptyAudioInput);
}

void NotificationManager::cancelNoBackgroundTimerNotification() {
    cancel(noBackgroundTimer);
}

void NotificationManager::cancelBackgroundErrorNotifications() {
    cancelRecordingStoppedNotification();
    cancelEmptyAudioInputNotification();
    cancelNoBackgroundTimerNotification();
}
