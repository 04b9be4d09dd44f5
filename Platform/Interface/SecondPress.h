#pragma once

/// The second press of a double click is meant for what the first one met. Where something else lies there by
/// then, a sheet or the next screen's button, it does nothing. Nor does the finger that has opened a menu
/// choose anything there before it is lifted, and one that the desktop takes for a gesture of its own presses
/// nothing.
struct SecondPress {
    /// From now on, for the whole program.
    static void watch();
    /// Also for a control that stays but now acts on something else: the second press of a double click that
    /// is under way does nothing.
    static void ignore();
};
