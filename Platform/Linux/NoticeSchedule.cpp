#include "Platform/Linux/NoticeSchedule.h"

#include "Platform/Files/Containers.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/SystemLog.h"
#include "Platform/Kernel/Values.h"
#include "Platform/Linux/DesktopNotices.h"

namespace {

// Each stands in the file beside its user info.
const QString dateKey = u"date"_s;
const QString bodyKey = u"body"_s;
const QString staysKey = u"stays"_s;

/// Seconds. The loop's clock stands still while the machine sleeps, and the user may set the wall clock.
constexpr double longestWait = 60;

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
    const Notices notices = waiting();
    for (auto notice = notices.begin(); notice != notices.end(); ++notice) {
        QVariantMap fields = notice->userInfo;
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

void NoticeSchedule::settle() {
    // What comes due while the handler runs waits for the next time.
    const Date now = Date::now();
    std::function<void()> handler;
    {
        const std::lock_guard lock(monitor());
        handler = m_updateHandler;
    }
    if (handler)
        handler();
    Notices ready;
    std::optional<Date> next;
    {
        const std::lock_guard lock(monitor());
        for (auto notice = m_waiting.cbegin(); notice != m_waiting.cend(); ++notice) {
            next = next ? std::min(*next, notice->date) : notice->date;
            if (notice->date <= now &&
                m_beingShown.value(notice.key(), Date::distantPast()) != notice->date) {
                m_beingShown.insert(notice.key(), notice->date);
                ready.insert(notice.key(), *notice);
            }
        }
    }
    for (auto notice = ready.cbegin(); notice != ready.cend(); ++notice)
        show(notice.key(), *notice);
    if (!next) {
        m_timer.invalidate();
        return;
    }
    // What no service has taken is offered again after a while.
    const double seconds = next->secondsSinceNow();
    m_timer = MainLoop::shared().after(seconds > 0 ? std::min(seconds, longestWait) : longestWait,
        whileAlive(this, &NoticeSchedule::settle));
}

void NoticeSchedule::show(const QString &identifier, const ScheduledNotice &notice) {
    quint32 replaced = 0;
    QString openTitle;
    std::function<NoticeText(const ScheduledNotice &)> textHandler;
    {
        const std::lock_guard lock(monitor());
        replaced = m_shown.value(identifier);
        openTitle = m_openTitle;
        textHandler = m_textHandler;
    }
    const auto self = sharedFrom(this);
    const auto [summary, body] = textHandler ? textHandler(notice) : NoticeText{notice.text};
    DesktopNotices::show({summary, body, replaced, notice.staysUntilClosed, openTitle,
                             [self, userInfo = notice.userInfo] {
                                 std::function<void(const QVariantMap &)> handler;
                                 {
                                     const std::lock_guard lock(self->monitor());
                                     handler = self->m_openHandler;
                                 }
                                 if (handler)
                                     handler(userInfo);
                             }},
        [self, identifier, date = notice.date](quint32 number) { self->wasShown(identifier, date, number); });
}

void NoticeSchedule::wasShown(const QString &identifier, Date date, quint32 number) {
    {
        const std::lock_guard lock(monitor());
        if (m_beingShown.value(identifier) == date)
            m_beingShown.remove(identifier);
        if (number == 0)
            return;
        const auto current = m_waiting.constFind(identifier);
        if (current != m_waiting.constEnd() && current->date == date) {
            m_waiting.erase(current);
            m_shown.insert(identifier, number);
        } else {
            // Cancelled while it was on its way.
            MainLoop::shared().post([number] { DesktopNotices::close(number); });
        }
    }
    update();
}

void NoticeSchedule::add(const QString &identifier, const ScheduledNotice &notice) {
    change([&](Notices &waiting) { waiting.insert(identifier, notice); });
}

void NoticeSchedule::cancel(const QString &identifier) {
    quint32 shown = 0;
    bool wasWaiting = false;
    {
        const std::lock_guard lock(monitor());
        shown = m_shown.take(identifier);
        wasWaiting = m_waiting.remove(identifier);
    }
    if (shown != 0)
        MainLoop::shared().post([shown] { DesktopNotices::close(shown); });
    if (wasWaiting)
        update();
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

void NoticeSchedule::setTextHandler(std::function<NoticeText(const ScheduledNotice &)> handler) {
    const std::lock_guard lock(monitor());
    m_textHandler = std::move(handler);
}

void NoticeSchedule::setOpenHandler(const QString &title, std::function<void(const QVariantMap &)> handler) {
    const std::lock_guard lock(monitor());
    m_openTitle = title;
    m_openHandler = std::move(handler);
}
