#pragma once

class QWidget;

/// What lies beneath the mouse is shown so. A finger that was lifted is nowhere, though Qt leaves its mouse
/// there.
struct Hover {
    /// From now on, for the whole program.
    static void watch();
    static bool isAt(const QWidget *widget);
    /// After a menu, which Qt doesn't take for a place that the mouse has gone to.
    static void forget(QWidget *widget);
};
