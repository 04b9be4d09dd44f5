#pragma once

#include <QImage>

/// A picture with a form for the light and one for the dark interface.
///
/// With caps, it stretches: the strips at its edges keep their size, one column and one row between them are
/// drawn out.
struct InterfaceImage {
    QImage light;
    /// Null when the light one serves for both.
    QImage dark;
    int leftCapWidth = 0;
    int topCapHeight = 0;

    bool isNull() const { return light.isNull(); }
    /// In points; nothing for none.
    QSizeF size() const { return isNull() ? QSizeF(0, 0) : light.deviceIndependentSize(); }
    const QImage &image(bool isDark) const { return isDark && !dark.isNull() ? dark : light; }
};
