#pragma once

#include "Platform/Kernel/Error.h"

#include <functional>

// What other programs do with the user's files, by way of the desktop's portal. Main thread only; the
// completion comes there once a program has been started, or not.

/// The user chooses the program.
void openWithOtherProgram(const QString &path, std::function<void(const Error &)> completion);
/// Shows the file where it lies, in the file manager.
void showInFolder(const QString &path, std::function<void(const Error &)> completion);
