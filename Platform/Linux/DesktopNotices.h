#pragma once

#include <QString>

#include <functional>

/// What the desktop's notification service shows. Main thread; nothing here waits.
namespace DesktopNotices {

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
};

/// Answers the notice's number, 0 when no service could take it.
void show(const Notice &notice, const std::function<void(quint32 number)> &shown = {});
void close(quint32 number);
/// Until the user closes or opens it, or the service gives it up.
bool isShown(quint32 number);
void askForService(const std::function<void(bool isThere)> &answer);

} // namespace DesktopNotices
