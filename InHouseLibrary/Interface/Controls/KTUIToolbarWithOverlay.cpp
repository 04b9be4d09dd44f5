/*
 * Stacks an optional view above a toolbar, with a line of one unit between them where the
 * background shows. A new or hidden overlay, a layout request and a resize all lead to layOut; the
 * first three also announce a new size hint.
 */
#include "InHouseLibrary/Interface/Controls/KTUIToolbarWithOverlay.h"

#include "InHouseLibrary/Interface/Controls/OwnedView.h"
#include "Platform/Interface/Theme.h"

#include <QPainter>

KTUIToolbarWithOverlay::KTUIToolbarWithOverlay(QWidget *parent)
    : QWidget(parent)
    , m_toolbar(new Toolbar(this)) {
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

void KTUIToolbarWithOverlay::setOverlay(QWidget *overlay) {
    if (!replaceOwnedView(m_overlay, overlay, this))
        return;
    updateGeometry();
    layOut();
}

void KTUIToolbarWithOverlay::setOverlayHidden(bool isHidden) {
    if (m_overlay)
        m_overlay->setVisible(!isHidden);
    updateGeometry();
    layOut();
}

QSize KTUIToolbarWithOverlay::sizeHint() const {
    const QSize bar = m_toolbar->sizeHint();
    if (isOverlayHidden())
        return bar;
    const QSize overlay = m_overlay->sizeHint().expandedTo(m_overlay->minimumSize());
    // A bar of 44 and an overlay of 30 make 75.
    return {std::max(bar.width(), overlay.width()), bar.height() + overlay.height() + 1};
}

void KTUIToolbarWithOverlay::layOut() {
    const int bar = m_toolbar->sizeHint().height();
    // The bar keeps its own height and the overlay gets the rest, never less than 0: at a height
    // of 60 with a bar of 44, that is 15, and the bar starts at 16.
    const int above = isOverlayHidden() ? 0 : std::max(0, height() - bar - 1);
    if (m_overlay)
        m_overlay->setGeometry(0, 0, width(), above);
    m_toolbar->setGeometry(0, isOverlayHidden() ? 0 : above + 1, width(), bar);
}

bool KTUIToolbarWithOverlay::event(QEvent *event) {
    if (event->type() == QEvent::LayoutRequest) {
        updateGeometry();
        layOut();
    }
    return QWidget::event(event);
}

void KTUIToolbarWithOverlay::resizeEvent(QResizeEvent *event) {
    QWidget::resizeEvent(event);
    layOut();
}

void KTUIToolbarWithOverlay::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    painter.fillRect(rect(), Theme::color(Theme::Color::Background));
}
