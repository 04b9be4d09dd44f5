#pragma once

#include <functional>

class QKeyEvent;

/// Whether someone types a text now, and would answer with the next letter what hasn't been read yet.
///
/// Typing presses nothing: who types at a button or a list believes the keyboard to be in a text, so a blank
/// or Return there does nothing until a second has passed without keys. Main thread only.
struct Typing {
    /// From now on, for the whole program.
    static void watch();
    /// Until no key was pressed for a second and no word is being composed, or a key or press that ends the
    /// text.
    static bool isGoingOn();
    /// Until then, the text gets what is typed and all other keys do nothing. Calls at once when nobody
    /// types.
    static void afterPause(std::function<void()> call);
    /// Whether the key presses what has the keyboard, unless that is a text.
    static bool isPress(const QKeyEvent &key);
};
