#pragma once

#include <QColor>

/// The interface's colours by what they are for. They follow the appearance, so ask again each time.
struct KTUISystemColors {
    static QColor labelColor();
    static QColor secondaryLabelColor();
    static QColor tertiaryLabelColor();
    static QColor quaternaryLabelColor();
    static QColor separatorColor();
    static QColor systemFill();
    static QColor systemBackgroundColor();
    static QColor secondarySystemBackgroundColor();
    /// Lies over a screen that accepts no input for the moment. The same in light and dark.
    static QColor systemDisablingOverlayBackgroundColor();
};
