#pragma once

#include "InHouseLibrary/Interface/Controls/TouchInsets.h"
#include "Platform/Interface/Button.h"
#include "Platform/Interface/InterfaceImage.h"

#include <optional>

/// A button that can be pressed in a larger or smaller area than its own, and may have a ground of its own
/// colour or picture, which then fills it.
class KTUIButton : public Button {
public:
    enum class Style {
        Plain,       ///< The title alone.
        Outline,     ///< In the colour.
        Filled,      ///< With the colour, the title on it.
        Frame,       ///< In the colour of texts.
        Translucent, ///< On a faint ground.
    };
    /// An invalid colour means the accent.
    struct Appearance {
        Style style = Style::Plain;
        QColor color = {};
        /// Of the ground while it is pressed; else the colour at half its strength.
        QColor colorPressed = {};
        double radius = 5, borderWidth = 1;
    };

    using Button::Button;
    static KTUIButton *buttonWithTitle(
        const QString &title, std::function<void()> action, const QRect &frame, const Appearance &appearance);
    /// Pictures keep their ends of 19 points.
    static KTUIButton *buttonWithTitle(const QString &title, std::function<void()> action, const QRect &frame,
        const QColor &color, const QImage &image, const QImage &imagePressed = {});

    QMargins touchInsets() const { return m_touch->insets(); }
    /// Negative ones enlarge the area.
    void setTouchInsets(const QMargins &insets) { m_touch->setInsets(insets); }
    bool pointInside(const QPoint &point) const { return m_touch->contains(point); }

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    void paintGround(QPainter &painter, const QColor &color) const;

    TouchInsets *m_touch = new TouchInsets(this);
    std::optional<Appearance> m_appearance;
    InterfaceImage m_image, m_imagePressed;
};
