#pragma once

class QDialog;

/// Makes file dialogs the desktop's own, through its portal. Users who have chosen a theme for Qt programs
/// keep what comes with that, and where no portal has such dialogs, or doesn't answer, they are Qt's.
namespace FileDialogs {
/// To be called before QApplication is made. Takes two seconds at most.
void chooseTheme();
/// Afterwards: asks the portal, without waiting for it.
void askPortal();
/// Shows one, which goes for good when it's closed. The window beneath can still be used: Wayland's portals
/// let a click there cover the dialog, and a window that waits for it would seem frozen.
void show(QDialog *dialog);
/// Ends those that the portal shows: Qt closes only its own.
void closePortalDialogs();
} // namespace FileDialogs
