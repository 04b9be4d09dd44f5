/*
 * Keeps dated notices in a property list on disk and hands them to the desktop's notification
 * service once they're due. A change goes round like this: update queues a save on a serial queue,
 * the save is followed by settle on the main loop, and settle offers what is due through show. The
 * service's answers reach wasShown and hasEnded, which move entries between m_waiting and m_shown
 * and start the next round. The monitor guards the maps and handlers. init makes the queue that
 * update needs, so it has to run before the first change.
 */
#include "Platform/Linux/NoticeSchedule.h"

#include "Platform/Files/Containers.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/SystemLog.h"
#include "Platform/Kernel/Values.h"

namespace {

// Each stands in the file beside its user info.
const QString dateKey = u"date"_s;
const QString bodyKey = u"body"_s;
const QString staysKey = u"stays"_s;

/// Seconds. The loop's clock stands still while the machine sleeps, and the user may set the wall clock.
constexpr double longestWait = 60;
/// Of notices that stay: GNOME drops the earlier ones.
constexpr qsizetype mostAtOnce = 3;

} // namespace

const std::shared_ptr<NoticeSchedule> &NoticeSchedule::shared() {
    static const auto &schedule = *new std::shared_ptr<NoticeSchedule>(make<NoticeSchedule>());
    return schedule;
}

QString NoticeSchedule::filePath() {
    return Containers::library() + u"/Reminders.plist"_s;
}

void NoticeSchedule::init() {
    m_savingQueue = DispatchQueue::serial(u"Reminders"_s);
    Error error;
    const QVariantMap stored = PropertyList::readFile(filePath(), &error).toMap();
    if (error && !error.isNoSuchFile())
        systemLog("Could not read the reminders: %@", error.localizedDescription());
    for (auto entry = stored.begin(); entry != stored.end(); ++entry) {
        QVariantMap fields = entry->toMap();
        const QVariant date = fields.take(dateKey);
        const QString text = fields.take(bodyKey).toString();
        // An entry without this key counts as one that stays. The three own keys have been taken
        // out by now, so what is left in fields is the user info alone.
        const QVariant stays = fields.take(staysKey);
        if (isDate(date))
            m_waiting.insert(
                entry.key(), {date.value<Date>(), text, fields, !stays.isValid() || stays.toBool()});
    }
    if (!m_waiting.isEmpty())
        update();
}

void NoticeSchedule::save() {
    QVariantMap stored;
    Notices notices;
    {
        const std::lock_guard lock(monitor());
        notices = standing();
        // A later one may wait already.
        notices.insert(m_waiting);
    }
    for (auto notice = notices.begin(); notice != notices.end(); ++notice) {
        QVariantMap fields = notice->userInfo;
        // insert overwrites, so user info under one of these three names would be lost.
        fields.insert({{dateKey, QVariant::fromValue(notice->date)}, {bodyKey, notice->text},
            {staysKey, notice->staysUntilClosed}});
        stored.insert(notice.key(), fields);
    }
    Error error;
    if (!PropertyList::writeFile(stored, filePath(), PropertyList::Format::Binary, &error))
        systemLog("Could not save the reminders: %@", error.localizedDescription());
}

void NoticeSchedule::update() {
    {
        const std::lock_guard lock(monitor());
        // A round that is queued but hasn't begun to save will pick up this change too, so one is
        // enough.
        if (std::exchange(m_isSettling, true))
            return;
    }
    const auto self = sharedFrom(this);
    m_savingQueue->async([self] {
        {
            const std::lock_guard lock(self->monitor());
            // Cleared before save copies the maps: a change made after the copy then starts
            // another round instead of being missed.
            self->m_isSettling = false;
        }
        self->save();
        MainLoop::shared().post([self] { self->settle(); });
    });
}

void NoticeSchedule::settle() {
    // What comes due while the handler runs waits for the next time.
    const Date now = Date::now();
    std::function<void()> handler;
    {
        const std::lock_guard lock(monitor());
        // Copied under the lock but called without it, since a handler may call add or cancel,
        // which take the monitor.
        handler = m_updateHandler;
    }
    if (handler)
        handler();
    Notices ready, together;
    std::optional<Date> next;
    {
        const std::lock_guard lock(monitor());
        together = standing();
        for (auto notice = m_waiting.cbegin(); notice != m_waiting.cend(); ++notice) {
            next = next ? std::min(*next, notice->date) : notice->date;
            if (notice->date > now)
                continue;
            if (notice->staysUntilClosed)
                together.insert(notice.key(), *notice);
            // An entry with the same date is on its way already. Another date means that the
            // identifier has a new notice, which goes out as well.
            if (m_beingShown.value(notice.key(), Date::distantPast()) != notice->date) {
                m_beingShown.insert(notice.key(), notice->date);
                ready.insert(notice.key(), *notice);
            }
        }
    }
    const auto staying = [](const auto &entry) { return entry->staysUntilClosed; };
    // With two standing and one newly due the three fit, and the new one goes out alone. With two
    // newly due there would be four, so both leave ready and a single notice goes out for all
    // four.
    if (together.size() > mostAtOnce && ready.removeIf(staying) > 0)
        show(together);
    for (auto notice = ready.cbegin(); notice != ready.cend(); ++notice)
        show({{notice.key(), *notice}});
    if (!next) {
        m_timer.invalidate();
        return;
    }
    // What no service has taken is offered again after a while.
    const double seconds = next->secondsSinceNow();
    // Due in 20 seconds waits 20, due in 10 minutes waits 60, and overdue waits 60 as well rather
    // than trying again at once.
    m_timer = MainLoop::shared().after(seconds > 0 ? std::min(seconds, longestWait) : longestWait,
        whileAlive(this, &NoticeSchedule::settle));
}

void NoticeSchedule::show(const Notices &notices) {
    QList<ScheduledNotice> latestFirst = notices.values();
    std::ranges::sort(latestFirst, std::ranges::greater(), &ScheduledNotice::date);
    quint32 replaced = 0;
    QString openTitle;
    std::function<NoticeText(const QList<ScheduledNotice> &)> textHandler;
    {
        const std::lock_guard lock(monitor());
        // One that isn't shown reads as 0, which replaces nothing. Of numbers 5 and 8 the 8 is
        // replaced, and wasShown closes the 5 once no entry uses it.
        for (auto notice = notices.cbegin(); notice != notices.cend(); ++notice)
            replaced = std::max(replaced, m_shown.value(notice.key()).number);
        // What stands for others stays for them.
        if (notices.size() == 1 && numberOfShown(replaced) > 1)
            replaced = 0;
        openTitle = m_openTitle;
        textHandler = m_textHandler;
    }
    const auto self = sharedFrom(this);
    const auto [summary, body] =
        textHandler ? textHandler(latestFirst) : NoticeText{latestFirst.first().text};
    DesktopNotices::show(
        {summary, body, replaced, latestFirst.first().staysUntilClosed, openTitle,
            [self, latestFirst] {
                std::function<void(const QList<ScheduledNotice> &)> handler;
                {
                    const std::lock_guard lock(self->monitor());
                    handler = self->m_openHandler;
                }
                if (handler)
                    handler(latestFirst);
            },
            [self](quint32 number, DesktopNotices::End end) { self->hasEnded(number, end); }},
        [self, notices](quint32 number) { self->wasShown(notices, number); });
}

// With number 0 the notices stay in m_waiting, and the timer that settle has set offers them
// again. No update follows then, as it would retry at once.
void NoticeSchedule::wasShown(const Notices &notices, quint32 number) {
    {
        const std::lock_guard lock(monitor());
        for (auto notice = notices.cbegin(); notice != notices.cend(); ++notice) {
            const QString &identifier = notice.key();
            if (m_beingShown.value(identifier) == notice->date)
                m_beingShown.remove(identifier);
            if (number == 0)
                continue;
            const Shown before = m_shown.value(identifier);
            // Either it still waits with this date and moves to m_shown, or it stood already and
            // only gets the number of the new joint notice.
            const auto current = m_waiting.constFind(identifier);
            if (current != m_waiting.constEnd() && current->date == notice->date)
                m_waiting.erase(current);
            else if (before.number == 0 || before.notice.date != notice->date)
                continue; // Cancelled while it was on its way.
            m_shown.insert(identifier, {*notice, number});
            // After the insert, so the old number is closed only if neither this entry nor another
            // carries it.
            closeUnused(before.number);
        }
        if (number == 0)
            return;
        // No entry has the number if all were cancelled on the way; then the new notice is taken
        // down again.
        closeUnused(number);
    }
    update();
}

void NoticeSchedule::hasEnded(quint32 number, DesktopNotices::End end) {
    {
        const std::lock_guard lock(monitor());
        // Several entries may share the number, and all of them go. Those put back into m_waiting
        // are overdue, so the update below has them shown anew.
        m_shown.removeIf([&](const auto &shown) {
            if (shown->number != number)
                return false;
            // Nobody has closed it. A later one may wait already.
            if (end == DesktopNotices::End::ServiceLost && shown->notice.staysUntilClosed &&
                !m_waiting.contains(shown.key()))
                m_waiting.insert(shown.key(), shown->notice);
            return true;
        });
    }
    update();
}

NoticeSchedule::Notices NoticeSchedule::standing() const {
    Notices notices;
    for (auto shown = m_shown.cbegin(); shown != m_shown.cend(); ++shown)
        if (shown->notice.staysUntilClosed)
            notices.insert(shown.key(), shown->notice);
    return notices;
}

qsizetype NoticeSchedule::numberOfShown(quint32 number) const {
    return std::count_if(
        m_shown.begin(), m_shown.end(), [&](const Shown &shown) { return shown.number == number; });
}

// To be called after m_shown has been changed, since it counts the entries left. Closing is posted
// to the main loop instead of running inside the caller's lock.
void NoticeSchedule::closeUnused(quint32 number) {
    if (number != 0 && numberOfShown(number) == 0)
        MainLoop::shared().post([number] { DesktopNotices::close(number); });
}

void NoticeSchedule::add(const QString &identifier, const ScheduledNotice &notice) {
    change([&](Notices &waiting) { waiting.insert(identifier, notice); });
}

void NoticeSchedule::cancel(const QString &identifier) {
    bool wasStored = false;
    {
        const std::lock_guard lock(monitor());
        const Shown shown = m_shown.take(identifier);
        closeUnused(shown.number);
        // remove stands first so that it runs in any case. A shown notice that doesn't stay isn't
        // in the file, so its end needs no save.
        wasStored = m_waiting.remove(identifier) || shown.notice.staysUntilClosed;
    }
    if (wasStored)
        update();
}

void NoticeSchedule::takeBackShown() {
    QSet<quint32> numbers;
    {
        const std::lock_guard lock(monitor());
        for (const Shown &shown : std::as_const(m_shown))
            if (shown.notice.staysUntilClosed)
                numbers.insert(shown.number);
    }
    if (numbers.isEmpty())
        return;
    // Saved before closing, while m_shown still holds them. The monitor is free here because save
    // takes it.
    m_savingQueue->sync([this] { save(); });
    for (const quint32 number : std::as_const(numbers))
        DesktopNotices::close(number);
}

NoticeSchedule::Notices NoticeSchedule::waiting() const {
    const std::lock_guard lock(monitor());
    return m_waiting;
}

void NoticeSchedule::change(const std::function<void(Notices &)> &change) {
    {
        const std::lock_guard lock(monitor());
        change(m_waiting);
    }
    update();
}

void NoticeSchedule::setUpdateHandler(std::function<void()> handler) {
    {
        const std::lock_guard lock(monitor());
        m_updateHandler = std::move(handler);
    }
    update();
}

void NoticeSchedule::setTextHandler(std::function<NoticeText(const QList<ScheduledNotice> &)> handler) {
    const std::lock_guard lock(monitor());
    m_textHandler = std::move(handler);
}

void NoticeSchedule::setOpenHandler(
    const QString &title, std::function<void(const QList<ScheduledNotice> &)> handler) {
    const std::lock_guard lock(monitor());
    m_openTitle = title;
    m_openHandler = std::move(handler);
}
