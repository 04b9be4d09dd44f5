#pragma once

#include <memory>

/// Keeps an idle machine from suspending while memos are recorded, saved, played or transcribed, as long as
/// somebody has the answer. The screen may still go dark, and the user can still suspend it. However many
/// want it, the desktop shows it once. Any thread.
std::shared_ptr<const void> inhibitSleep();
