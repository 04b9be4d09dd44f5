#include "InHouseLibrary/Interface/Controls/KTUIViewWithBadge.h"

#include "InHouseLibrary/Interface/Controls/OwnedView.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Theme.h"

#include <QEvent>

#include <cmath>

namespace {
constexpr int LeastWidth = 24;

QFont badgeFont() {
    return Theme::font(Theme::TextStyle::Name);
}
} // namespace

KTUIBadgeView::KTUIBadgeView(QWidget *parent)
    : QWidget(parent) {
    setAttribute(Qt::WA_TransparentForMouseEvents);
}

void KTUIBadgeView::setBadgeText(const QString &text) {
    m_text = text;
    setAccessibleName(text);
    updateGeometry();
    update();
}

void KTUIBadgeView::setBadgeImage(const InterfaceImage &image) {
    m_image = image;
    updateGeometry();
    update();
}

void KTUIBadgeView::setLabelInsets(int x, int y) {
    m_xInset = x;
    m_yInset = y;
    updateGeometry();
}

QSize KTUIBadgeView::sizeHint() const {
    const QFontMetricsF metrics(badgeFont());
    const double least = m_image.isNull() ? LeastWidth : m_image.size().width();
    return {int(std::ceil(std::max(metrics.horizontalAdvance(m_text) + 2 * m_xInset, least))),
        int(std::ceil(metrics.capHeight())) + 2 * m_yInset + 2};
}

void KTUIBadgeView::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    if (m_image.isNull())
        fillRounded(painter, rect(), height() / 2.0, Theme::color(Theme::Color::Accent));
    else
        drawStretched(painter, rect(), m_image);
    drawText(painter, rect(), m_text, badgeFont(), Theme::color(Theme::Color::OnAccent), Qt::AlignCenter);
}

KTUIViewWithBadge::KTUIViewWithBadge(QWidget *contentView, QWidget *parent)
    : QWidget(parent) {
    setContentView(contentView);
}

KTUIViewWithBadge::~KTUIViewWithBadge() {
    delete m_badge;
}

void KTUIViewWithBadge::setContentView(QWidget *view) {
    if (!replaceOwnedView(m_content, view, this))
        return;
    updateGeometry();
    layOut();
}

void KTUIViewWithBadge::setBadgeView(QWidget *badge) {
    if (badge != m_badge)
        delete m_badge;
    m_badge = badge;
    layOut();
}

bool KTUIViewWithBadge::hasCustomBadgeView() const {
    return m_badge && !dynamic_cast<KTUIBadgeView *>(m_badge.data());
}

KTUIBadgeView *KTUIViewWithBadge::usualBadge() {
    if (!m_badge || hasCustomBadgeView())
        setBadgeView(new KTUIBadgeView(this));
    return static_cast<KTUIBadgeView *>(m_badge.data());
}

void KTUIViewWithBadge::setBadgeText(const QString &text) {
    usualBadge()->setBadgeText(text);
    layOut();
}

void KTUIViewWithBadge::setBadgeImage(const InterfaceImage &image) {
    usualBadge()->setBadgeImage(image);
    layOut();
}

QString KTUIViewWithBadge::badgeText() const {
    const auto *badge = dynamic_cast<KTUIBadgeView *>(m_badge.data());
    return badge ? badge->badgeText() : QString();
}

void KTUIViewWithBadge::setBadgeAlignment(Qt::Alignment alignment) {
    m_alignment = alignment;
    layOut();
}

QPointF KTUIViewWithBadge::badgeCenterForBounds(const QRectF &bounds) const {
    const auto on = [this](Qt::AlignmentFlag first, Qt::AlignmentFlag last, double start, double length) {
        return start + (m_alignment & first ? 0 : m_alignment & last ? length : length / 2);
    };
    return {on(Qt::AlignLeft, Qt::AlignRight, bounds.left(), bounds.width()),
        on(Qt::AlignTop, Qt::AlignBottom, bounds.top(), bounds.height())};
}

QSize KTUIViewWithBadge::sizeHint() const {
    return m_content ? m_content->sizeHint().expandedTo(m_content->minimumSize()) : QSize(0, 0);
}

bool KTUIViewWithBadge::event(QEvent *event) {
    const bool isHandled = QWidget::event(event);
    switch (event->type()) {
    case QEvent::Resize:
    case QEvent::Move:
    case QEvent::Show:
    case QEvent::Hide:
    case QEvent::ParentChange:
    case QEvent::LayoutRequest:
        layOut();
        break;
    default:
        break;
    }
    return isHandled;
}

void KTUIViewWithBadge::layOut() {
    if (m_content)
        m_content->setGeometry(rect());
    if (!m_badge)
        return;
    QWidget *around = parentWidget() ? parentWidget() : this;
    if (m_badge->parentWidget() != around)
        m_badge->setParent(around);
    if (!hasCustomBadgeView())
        m_badge->resize(m_badge->sizeHint());
    const QPointF center = badgeCenterForBounds(around == this ? QRectF(rect()) : QRectF(geometry()));
    m_badge->move((center - QPointF(m_badge->width() / 2.0, m_badge->height() / 2.0)).toPoint());
    m_badge->setVisible(!isHidden());
    m_badge->raise();
}
