#pragma once

#include "Platform/Interface/Window.h"
#include "Platform/Kernel/AppLifecycle.h"

#include <QGuiApplication>

/// Whether the user is at one of the program's windows, and sees what it tells. Those that are shown may be
/// covered by others, or by a lock.
inline bool isUserPresent() {
    const Window *window = Window::keyWindow();
    return AppLifecycle::shared()->state() == AppLifecycle::State::Active &&
           QGuiApplication::applicationState() == Qt::ApplicationActive && !(window && window->isLocked());
}
