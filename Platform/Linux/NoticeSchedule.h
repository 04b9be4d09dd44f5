#pragma once

#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Object.h"
#include "Platform/Linux/DesktopNotices.h"

#include <QHash>

#include <functional>
#include <memory>

class DispatchQueue;

/// Something that the desktop shows at a date.
struct ScheduledNotice {
    Date date;
    QString text;
    /// For whoever hears that it was opened: what a property list can hold, under other names than "date",
    /// "body" and "stays".
    QVariantMap userInfo = {};
    /// Else it goes after a while.
    bool staysUntilClosed = false;
};

/// What a notice says: the summary stands out, and desktops may cut it off after a line.
struct NoticeText {
    QString summary, body = {};
};

/// Notices that wait for their dates, each known by an identifier.
///
/// They are kept on disk until the desktop's notification service has taken them, and those that stay until
/// the user has closed or opened them: one that came due while the program was closed, or still stood when it
/// ended, appears at its next start. Of those that stay, desktops may keep only the latest few: where there
/// are more, one notice stands for all. Any thread may use it.
class NoticeSchedule : public Object {
public:
    using Notices = QHash<QString, ScheduledNotice>;

    static const std::shared_ptr<NoticeSchedule> &shared();
    /// Takes up what an earlier run has kept.
    void init();

    /// Replaces the one that waits under the identifier, and then what is still shown of an earlier one.
    void add(const QString &identifier, const ScheduledNotice &notice);
    /// What is shown of it goes, too.
    void cancel(const QString &identifier);
    Notices waiting() const;
    /// For the end of the program, after which nobody hears a click: what still stands on the desktop goes
    /// until the next start. On the main thread.
    void takeBackShown();
    /// Many at once. What is shown stays. Nothing else may be called within.
    void change(const std::function<void(Notices &waiting)> &change);

    /// Called on the main thread soon after each change, and when notices come due: just before they're
    /// shown, while they still wait.
    void setUpdateHandler(std::function<void()> handler);
    /// Has it called soon, once for many times.
    void update();
    // Of several notices, for the one that stands for them, the latest comes first.
    /// Asked on the main thread, when a notice is shown, for what it says instead of its text.
    void setTextHandler(std::function<NoticeText(const QList<ScheduledNotice> &)> handler);
    /// What opening a notice is called, and who hears of it on the main thread. Notices that are shown before
    /// that can't be opened.
    void setOpenHandler(
        const QString &title, std::function<void(const QList<ScheduledNotice> &opened)> handler);

private:
    static QString filePath();
    void save();
    void settle();
    /// As one.
    void show(const Notices &notices);
    void wasShown(const Notices &notices, quint32 number);
    void hasEnded(quint32 number, DesktopNotices::End end);
    // With the monitor held.
    /// What is shown and stays until it is closed.
    Notices standing() const;
    /// How many notices the service's one with this number stands for.
    qsizetype numberOfShown(quint32 number) const;
    void closeUnused(quint32 number);

    // Guarded by the monitor.
    Notices m_waiting;
    /// The dates of those that are on their way to the service.
    QHash<QString, Date> m_beingShown;
    struct Shown {
        ScheduledNotice notice;
        /// The service's; several notices may share it.
        quint32 number = 0;
    };
    QHash<QString, Shown> m_shown;
    std::function<void()> m_updateHandler;
    std::function<NoticeText(const QList<ScheduledNotice> &)> m_textHandler;
    QString m_openTitle;
    std::function<void(const QList<ScheduledNotice> &)> m_openHandler;
    bool m_isSettling = false;

    std::shared_ptr<DispatchQueue> m_savingQueue;
    /// The main thread's.
    Timer m_timer;
};
