#include "InHouseLibrary/Interface/Controls/KTUITranslucentWithFadeInFromTopView.h"

#include "InHouseLibrary/Interface/Controls/KTUISystemColors.h"

#include <QEvent>
#include <QPainter>

KTUITranslucentWithFadeInFromTopView::KTUITranslucentWithFadeInFromTopView(QWidget *parent, bool fadesIn)
    : QWidget(parent)
    , m_fadesIn(fadesIn) {
    setAttribute(Qt::WA_TransparentForMouseEvents);
    setGeometry(parent->rect());
    parent->installEventFilter(this);
}

bool KTUITranslucentWithFadeInFromTopView::eventFilter(QObject *watched, QEvent *event) {
    if (watched == parent() && event->type() == QEvent::Resize)
        setGeometry(parentWidget()->rect());
    return QWidget::eventFilter(watched, event);
}

void KTUITranslucentWithFadeInFromTopView::paintEvent(QPaintEvent *) {
    QColor color = KTUISystemColors::systemBackgroundColor();
    color.setAlphaF(0.7F);
    QColor clear = color;
    clear.setAlpha(0);
    QLinearGradient gradient(0, 0, 0, m_fadesIn ? std::min(20.0, 0.8 * height()) : 0);
    gradient.setStops({{0, clear}, {1, color}});
    QPainter(this).fillRect(rect(), m_fadesIn ? QBrush(gradient) : QBrush(color));
}
