#pragma once

#include <QProxyStyle>

/// Gives Qt's own menus, tool tips and text cursors the measures and colours of the rest.
class InterfaceStyle : public QProxyStyle {
public:
    InterfaceStyle();
    /// While a text is painted that draws its own caret.
    static inline bool hasNoCaret = false;
    int pixelMetric(PixelMetric metric, const QStyleOption *option, const QWidget *widget) const override;
    QSize sizeFromContents(ContentsType type, const QStyleOption *option, const QSize &contents,
        const QWidget *widget) const override;
    int styleHint(StyleHint hint, const QStyleOption *option, const QWidget *widget,
        QStyleHintReturn *result) const override;
    using QProxyStyle::polish;
    void polish(QWidget *widget) override;
    void drawControl(ControlElement element, const QStyleOption *option, QPainter *painter,
        const QWidget *widget) const override;
    void drawPrimitive(PrimitiveElement element, const QStyleOption *option, QPainter *painter,
        const QWidget *widget) const override;
};
