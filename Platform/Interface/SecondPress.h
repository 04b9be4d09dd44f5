#pragma once

/// Who isn't sure that a press was taken presses again, and means what the first one met. For a second,
/// another one at the same place does nothing if a different part of the screen lies there by then, a sheet
/// or the next screen's button; nor does the same key, Space or Return, if the keyboard has moved on. Nor
/// does the finger that has opened a menu choose anything there before it is lifted, and one that the desktop
/// takes for a gesture of its own presses nothing.
struct SecondPress {
    /// From now on, for the whole program.
    static void watch();
    /// Also for a control that stays but now acts on something else: the second press of a double click that
    /// is under way does nothing.
    static void ignore();
};
