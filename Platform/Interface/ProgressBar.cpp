#include "Platform/Interface/ProgressBar.h"

#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Theme.h"

#include <QPainterPath>

#include <cmath>

ProgressBar::ProgressBar(QWidget *parent)
    : Control(parent) {
    setFocusPolicy(Qt::NoFocus);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

void ProgressBar::setProgress(double progress) {
    progress = std::isnan(progress) ? 0 : std::clamp(progress, 0.0, 1.0);
    if (std::exchange(m_progress, progress) == progress)
        return;
    accessibleValueChanged();
    update();
}

void ProgressBar::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    const QRectF all(rect());
    const double radius = all.height() / 2, width = all.width() * m_progress;
    fillRounded(painter, all, radius, Theme::color(Theme::Color::QuaternaryLabel));
    if (width <= 0)
        return;
    QPainterPath track;
    track.addRoundedRect(all, radius, radius);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setClipPath(track);
    const double left = layoutDirection() == Qt::RightToLeft ? all.right() - width : all.left();
    fillRounded(painter, {left, all.top(), width, all.height()}, std::min(radius, width / 2),
        Theme::color(Theme::Color::Accent));
}
