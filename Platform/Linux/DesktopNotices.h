#pragma once

#include <QString>

#include <functional>

/// What the desktop's notification service shows. Main thread; nothing here waits.
namespace DesktopNotices {

enum class End {
    /// The user has closed or opened it, or the service has given it up.
    Done,
    /// The service itself has gone, as at the end of the session.
    ServiceLost,
};

struct Notice {
    /// Some desktops show only one line of it, and the body below.
    QString summary, body;
    /// Of one that is shown and says this instead; 0 for a new one.
    quint32 replaced = 0;
    /// Else it goes after a while.
    bool staysUntilClosed = false;
    /// What opening it is called; without, it can't be opened.
    QString openTitle;
    /// Called when the user opens it.
    std::function<void()> opened;
    /// Called when it has gone, but not after `close()`.
    std::function<void(quint32 number, End end)> ended;
};

/// Answers the notice's number, 0 when no service could take it.
void show(const Notice &notice, const std::function<void(quint32 number)> &shown = {});
void close(quint32 number);
void askForService(const std::function<void(bool isThere)> &answer);

} // namespace DesktopNotices
