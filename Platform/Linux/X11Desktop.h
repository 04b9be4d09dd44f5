#pragma once

#include <QByteArray>
#include <QWindow>

/// What the desktop's window manager is told beyond what Qt tells it. Without X11, nothing is told. Main
/// thread only.
namespace X11Desktop {
/// For a window that the user has asked for in another program, such as a launcher or a notice. Window
/// managers refuse Qt's own request while the user works elsewhere.
void activate(WId window);
/// Whether windows can be seen through, as also without X11.
bool isComposited();
/// What a launcher calls this start, until QApplication takes it; empty without a launcher.
QByteArray startupIdentifier();
/// For a start that ends without a window of its own: the mouse needn't show any longer that it's awaited.
void endStartup(const QByteArray &identifier);
} // namespace X11Desktop
