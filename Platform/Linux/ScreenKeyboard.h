#pragma once

/// The keyboard on a phone's screen. Qt 6.4 doesn't tell Wayland's shells where a text is typed.
namespace ScreenKeyboard {
/// From now on, it comes while a text has the focus, or when that is tapped, and goes with the focus. To be
/// called once, on the main thread.
void follow();
} // namespace ScreenKeyboard
