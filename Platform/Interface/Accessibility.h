#pragma once

#include <QString>

#include <functional>

class QWidget;

/// What screen readers get beyond Qt's own. Main thread only.
struct Accessibility {
    /// Makes the adapters known; controls and lists do it themselves.
    static void install();
    /// Whether a screen reader listens.
    static bool isActive();
    /// Says a sentence, once. Does nothing when no screen reader listens.
    static void announce(const QString &text);
    /// Whether the user may use a widget now: nothing that is presented, and no menu, is open above it.
    static bool isInReach(const QWidget *widget);
    /// Listens in place of a screen reader, until called with nothing. For tests.
    static void setListener(std::function<void(const QString &)> listener);
};
