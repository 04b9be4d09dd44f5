#pragma once

#include <QString>

class QWidget;

/// What screen readers get beyond Qt's own. Main thread only.
struct Accessibility {
    /// Makes the adapters known; controls and lists do it themselves.
    static void install();
    /// Says a sentence, once. Does nothing when no screen reader listens.
    static void announce(const QString &text);
};
