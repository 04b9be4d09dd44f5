#pragma once

#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Theme.h"

#include <QLabel>
#include <QStyle>

/// One line of text in the interface's type and colours, elided where it is too long.
class TextLine : public QLabel {
public:
    TextLine(Theme::TextStyle style, Theme::Color color, QWidget *parent = nullptr)
        : QLabel(parent)
        , m_style(style)
        , m_color(color) {
        setFont(Theme::font(style));
        // Devices may have any name, and screen readers tell it as it stands.
        setTextFormat(Qt::PlainText);
        setAttribute(Qt::WA_TransparentForMouseEvents);
    }
    int textWidth() const { return int(QFontMetricsF(Theme::font(m_style)).horizontalAdvance(text())) + 1; }

protected:
    void paintEvent(QPaintEvent *) override {
        QPainter painter(this);
        const Qt::Alignment side = QStyle::visualAlignment(layoutDirection(), alignment());
        drawText(painter, rect(), text(), fittingFont(Theme::font(m_style), text(), width()),
            Theme::color(m_color), (side & Qt::AlignHorizontal_Mask) | Qt::AlignVCenter);
    }

private:
    const Theme::TextStyle m_style;
    const Theme::Color m_color;
};
