#pragma once

#include "Platform/Interface/ViewController.h"
#include "Platform/Kernel/Error.h"

/// Tells the user that what was chosen in a menu failed. Main thread only.
void showActivityFailure(const Error &error, const std::shared_ptr<ViewController> &presenter);
