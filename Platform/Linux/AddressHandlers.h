#pragma once

#include "Platform/Kernel/Url.h"

/// Whether the user has a program for such addresses. Files and web pages count as known. Takes a moment: not
/// for the main thread.
bool isAddressHandled(const Url &url);
/// Whether the user has a program for web pages. May take a moment, too.
bool hasBrowser();
/// Gives the address to the program that the user has for it. Main thread only.
void openAddress(const Url &url);
