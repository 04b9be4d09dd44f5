#pragma once

#include "Platform/Kernel/AppLifecycle.h"

#include <QGuiApplication>

/// Whether the user is at one of the program's windows. Those that are shown may be covered by others.
inline bool isUserPresent() {
    return AppLifecycle::shared()->state() == AppLifecycle::State::Active &&
           QGuiApplication::applicationState() == Qt::ApplicationActive;
}
