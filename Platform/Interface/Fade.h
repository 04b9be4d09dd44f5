#pragma once

#include "Platform/Interface/Theme.h"

#include <QPainter>
#include <QWidget>

/// Lies over the end of something that scrolls and lets it vanish into its ground.
class Fade : public QWidget {
public:
    static constexpr int Height = 24;

    Fade(QWidget *parent, Theme::Color ground)
        : QWidget(parent)
        , m_ground(ground) {
        setAttribute(Qt::WA_TransparentForMouseEvents);
    }

protected:
    void paintEvent(QPaintEvent *) override {
        const QColor ground = Theme::color(m_ground);
        QColor clear = ground;
        clear.setAlpha(0);
        QLinearGradient gradient(0, 0, 0, Height);
        gradient.setColorAt(0, clear);
        gradient.setColorAt(1, ground);
        QPainter(this).fillRect(rect(), gradient);
    }

private:
    const Theme::Color m_ground;
};
