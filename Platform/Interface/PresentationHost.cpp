#include "Platform/Interface/PresentationHost.h"

#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/FocusChain.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Typing.h"
#include "Platform/Interface/Window.h"

#include <QApplication>
#include <QGraphicsOpacityEffect>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QWindow>

#include <array>
#include <cmath>

namespace {
constexpr int TipWidth = 28, TipHeight = 12;
constexpr int PopoverMargin = 8, LeastMargin = 4;
/// How far the shadow's rectangles reach beyond the panel, the largest first.
struct Shadow {
    int spread, drop, opacity;
};
constexpr Shadow Shadows[] = {{9, 4, 5}, {5, 3, 8}, {2, 2, 9}};

QSize usualSize(Presentation::Style style) {
    return style == Presentation::Style::Popover ? QSize(414, 460) : QSize(540, 640);
}
} // namespace

// Children paint square corners. This lies over them and paints what is behind the panel there.
class PresentationHost::Corners : public QWidget {
public:
    explicit Corners(PresentationHost *host)
        : QWidget(host)
        , m_host(host) {
        setAttribute(Qt::WA_TransparentForMouseEvents);
    }

protected:
    void paintEvent(QPaintEvent *) override {
        const int radius = Theme::SheetRadius;
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        QPainterPath inside;
        inside.addRoundedRect(QRectF(rect()), radius, radius);
        const std::array corners{QPoint(0, 0), QPoint(width() - radius, 0), QPoint(0, height() - radius),
            QPoint(width() - radius, height() - radius)};
        painter.setOpacity(m_host->m_progress);
        // The panel leaves its corners out while it fades.
        for (const QPoint &corner : corners) {
            if (m_host->isFading())
                break;
            const QRect square(corner, QSize(radius, radius));
            const double ratio = devicePixelRatioF();
            QImage behind(square.size() * ratio, QImage::Format_ARGB32_Premultiplied);
            behind.setDevicePixelRatio(ratio);
            paintBehind(behind, square.translated(pos()));
            QPainterPath outside;
            outside.addRect(square);
            QBrush brush(behind);
            brush.setTransform(QTransform::fromTranslate(corner.x(), corner.y()).scale(1 / ratio, 1 / ratio));
            behind.setDevicePixelRatio(1);
            brush.setTextureImage(behind);
            painter.fillPath(outside.subtracted(inside), brush);
        }
        const bool isPopover = m_host->m_style == Presentation::Style::Popover;
        // Dark sheets hardly differ from what is dimmed behind them.
        if (isPopover || Theme::isDark()) {
            painter.setPen(Theme::color(isPopover ? Theme::Color::QuaternaryLabel : Theme::Color::Separator));
            painter.drawRoundedRect(
                QRectF(rect()).adjusted(0.5, 0.5, -0.5, -0.5), radius - 0.5, radius - 0.5);
        }
        if (isPopover) {
            // The border goes on around the tip.
            painter.fillRect(QRectF(m_host->m_tip.x() - x() - TipWidth / 2.0 + 1,
                                 m_host->m_isTipBelow ? height() - 1 : 0, TipWidth - 2, 1),
                m_host->groundAtTip());
            // Another screen has come in the panel.
            if (m_host->groundAtTip() != m_host->m_tipGround)
                m_host->update();
        }
    }

private:
    void paintBehind(QImage &image, const QRect &place) const {
        image.fill(Theme::color(Theme::Color::SecondaryBackground));
        QPainter painter(&image);
        const auto siblings = m_host->parentWidget()->children();
        for (QObject *sibling : siblings) {
            auto *widget = qobject_cast<QWidget *>(sibling);
            if (widget == m_host)
                break;
            const QRect part = widget ? place.intersected(widget->geometry()) : QRect();
            if (part.isEmpty() || !widget->isVisible())
                continue;
            widget->render(&painter, part.topLeft() - place.topLeft(), part.translated(-widget->pos()),
                QWidget::DrawChildren);
        }
        painter.translate(-place.topLeft());
        m_host->paintGround(painter);
    }

    PresentationHost *m_host;
};

PresentationHost::PresentationHost(Presentation *presentation, QWidget *window)
    : QWidget(window)
    , m_presentation(presentation->sharedFrom(presentation))
    , m_style(presentation->shownStyle())
    , m_panel(new QWidget(this))
    , m_corners(new Corners(this))
    , m_below(presentation->m_window->topHost())
    , m_wasOpenedByKeyboard(showsFocus(presentation->m_focusBefore)) {
    setFocusPolicy(Qt::ClickFocus);
    auto shown = presentation->m_controller;
    if (const auto navigation = std::dynamic_pointer_cast<NavigationController>(shown))
        shown = navigation->topViewController();
    setAccessibleName(shown ? shown->title() : QString());
    presentation->m_controller->view()->setParent(m_panel);
    // What can still be pressed may move.
    if (QWidget *bottom = presentation->m_bottomView) {
        bottom->installEventFilter(this);
        for (QWidget *view = presentation->anchorView(); view && view != window; view = view->parentWidget())
            view->installEventFilter(this);
    }
    layOut();
    presentation->m_controller->view()->show();
    connect(qApp, &QApplication::focusChanged, this, &PresentationHost::focusChanged);
}

QRect PresentationHost::panelRect() const {
    const auto presentation = m_presentation.lock();
    if (!presentation || m_isFilled)
        return rect().adjusted(0, 0, 0, presentation ? -presentation->bottomMargin() : 0);
    QSize size = presentation->m_controller->preferredContentSize();
    if (size.isEmpty())
        size = usualSize(m_style);
    if (m_style == Presentation::Style::Popover)
        return popoverRect(size);
    const int margin = height() < Theme::CompactHeight ? LeastMargin : Theme::OuterMargin;
    const int lowest = height() - std::max(presentation->bottomMargin(), margin);
    size = size.boundedTo(QSize(width() - 2 * Theme::OuterMargin, lowest - margin));
    return {QPoint((width() - size.width()) / 2,
                std::min((height() - size.height()) / 2, lowest - size.height())),
        size};
}

QRect PresentationHost::popoverRect(const QSize &wanted) const {
    const auto presentation = m_presentation.lock();
    const QRect anchor = presentation->anchorRect();
    const int above = anchor.top() - TipHeight - PopoverMargin;
    // A low window has no room for both.
    const int bottom = height() < Theme::CompactHeight ? 0 : presentation->bottomMargin();
    const int below = height() - std::max(bottom, PopoverMargin) - anchor.bottom() - 1 - TipHeight;
    // Below its anchor where it fits, else where more room is.
    const bool isBelow = below >= wanted.height() || below >= above;
    const QSize size =
        wanted.boundedTo(QSize(width() - 2 * PopoverMargin, std::max(isBelow ? below : above, 100)));
    // What a sheet asks stays inside it.
    const auto *asker = hostBelow();
    const bool isInSheet = asker && asker->isSheet() && asker->m_rect.intersects(anchor) &&
                           asker->m_rect.width() >= size.width() + 2 * PopoverMargin;
    const QRect room = (isInSheet ? asker->m_rect : rect()).adjusted(PopoverMargin, 0, -PopoverMargin, 0);
    const int left = std::clamp(anchor.center().x() - size.width() / 2, room.left(),
        std::max(room.left(), room.right() + 1 - size.width()));
    const int top = isBelow ? anchor.bottom() + 1 + TipHeight : anchor.top() - TipHeight - size.height();
    return {QPoint(left, top), size};
}

void PresentationHost::layOut() {
    const auto presentation = m_presentation.lock();
    if (!presentation)
        return;
    setGeometry(parentWidget()->rect());
    m_isFilled = presentation->fillsWindow();
    m_style = presentation->shownStyle();
    m_rect = panelRect();
    if (isPopover()) {
        const QRect anchor = presentation->anchorRect();
        m_isTipBelow = m_rect.bottom() < anchor.center().y();
        const int room = Theme::SheetRadius + TipWidth / 2;
        m_tip = {std::max(m_rect.left() + room, std::min(anchor.center().x(), m_rect.right() - room)),
            m_isTipBelow ? m_rect.bottom() + TipHeight : m_rect.top() - TipHeight};
    }
    leaveFree(presentation->bottomMargin());
    place();
    m_corners->update();
}

bool PresentationHost::pointsAt(const QPoint &place) const {
    const auto presentation = m_presentation.lock();
    return presentation && presentation->anchorRect().contains(place);
}

QWidget *PresentationHost::freeView() const {
    const auto presentation = m_presentation.lock();
    return presentation && presentation->bottomMargin() > 0 ? presentation->bottomView() : nullptr;
}

bool PresentationHost::eventFilter(QObject *watched, QEvent *event) {
    const auto type = event->type();
    if (watched->isWindowType())
        return (type == QEvent::KeyPress || type == QEvent::ShortcutOverride) &&
               filterKey(watched, *static_cast<QKeyEvent *>(event));
    // Keys that nothing there uses aren't for the screens beneath.
    if ((type == QEvent::KeyPress || type == QEvent::ShortcutOverride) && watched == freeView()) {
        const auto *window = Window::around(this);
        return window && window->topHost() == this && this->event(event);
    }
    if (type == QEvent::Move || type == QEvent::Resize || type == QEvent::Show || type == QEvent::Hide)
        layOut();
    return false;
}

void PresentationHost::leaveFree(int bottom) {
    if (bottom <= 0)
        return clearMask();
    QRegion taken(rect().adjusted(0, 0, 0, -bottom));
    if (isPopover()) {
        // With the shadow and the tip.
        const int reach = std::max(Shadows[0].spread + Shadows[0].drop, TipHeight);
        taken += m_rect.adjusted(-reach, -reach, reach, reach);
    }
    setMask(taken);
}

void PresentationHost::setProgress(double progress) {
    m_progress = progress;
    place();
}

bool PresentationHost::isFading() const {
    return m_progress < 1 && !m_isFilled && m_style != Presentation::Style::Sheet;
}

void PresentationHost::fade() {
    auto *effect = qobject_cast<QGraphicsOpacityEffect *>(m_panel->graphicsEffect());
    if (!isFading()) {
        if (effect) {
            m_panel->setGraphicsEffect(nullptr);
            m_panel->clearMask();
        }
        return;
    }
    if (!effect) {
        effect = new QGraphicsOpacityEffect(m_panel);
        m_panel->setGraphicsEffect(effect);
        QPainterPath shape;
        shape.addRoundedRect(m_panel->rect(), Theme::SheetRadius, Theme::SheetRadius);
        m_panel->setMask(QRegion(shape.toFillPolygon().toPolygon()));
    }
    effect->setOpacity(m_progress);
}

void PresentationHost::setCoverage(double coverage) {
    const double before = std::exchange(m_coverage, coverage);
    if (coverage == before)
        return;
    // What is opaque in the panel would keep the ground from being painted beneath it.
    if (coverage == 0 || coverage == 1)
        m_picture = {};
    else if (before == 0 || before == 1)
        m_picture = m_panel->grab();
    m_panel->setVisible(coverage == 0);
    m_corners->setVisible(coverage == 0 && !m_isFilled);
    update();
}

void PresentationHost::place() {
    const bool isMoving = m_progress < 1;
    QRect panel = m_rect;
    // Alerts and popovers are too small to travel.
    if (m_isFilled || m_style == Presentation::Style::Sheet)
        panel.translate(
            0, int(std::lround((1 - m_progress) * (height() - m_rect.top()) + m_progress * m_pull)));
    else
        panel.translate(0, int(std::lround((1 - m_progress) * (m_isTipBelow ? -8 : 8))));
    m_panel->setGeometry(panel);
    if (const auto presentation = m_presentation.lock())
        presentation->m_controller->view()->setGeometry(m_panel->rect());
    fade();
    m_corners->setVisible(!m_isFilled && m_coverage == 0);
    m_corners->setGeometry(panel);
    m_corners->raise();
    // In a narrow window each fills it, also what was covered while there was more room.
    if (auto *below = hostBelow())
        below->setCoverage(isSheet() && below->isSheet() ? m_progress : 0);
    if (isMoving || isVisible())
        update();
}

PresentationHost *PresentationHost::hostBelow() const {
    PresentationHost *below = m_below;
    while (below && below->isHidden())
        below = below->m_below;
    return below;
}

void PresentationHost::paintGround(QPainter &painter) const {
    if (!isPopover()) {
        QColor overlay = Theme::color(Theme::Color::DisablingOverlay);
        overlay.setAlphaF(overlay.alphaF() * float(m_progress));
        const auto *below = hostBelow();
        const bool isBelowDark =
            below && !below->m_isFilled && below->m_style != Presentation::Style::Popover;
        // Of two sheets, one is shown. A question about a sheet darkens all once more: else the sheet would
        // look like what is around it.
        if (!isBelowDark || !isSheet() || !below->isSheet())
            painter.fillRect(rect(), overlay);
        if (!isBelowDark || below->mask().isEmpty())
            return;
        for (const QRect &bright : QRegion(rect()) - below->mask())
            painter.fillRect(bright, overlay);
        return;
    }
    const QRectF panel = m_panel->geometry();
    painter.setOpacity(m_progress);
    for (const auto &[spread, drop, opacity] : Shadows)
        fillRounded(painter, panel.adjusted(-spread, drop - spread, spread, drop + spread),
            Theme::SheetRadius + spread, QColor(0, 0, 0, opacity));
}

/// The panel's own, which goes on in the tip.
QColor PresentationHost::groundAtTip() const {
    const QPoint edge(m_tip.x() - m_panel->x(), m_isTipBelow ? m_panel->height() - 2 : 1);
    const QWidget *part = m_panel->childAt(edge);
    while (part && part != m_panel && !part->autoFillBackground())
        part = part->parentWidget();
    return part && part != m_panel ? part->palette().color(part->backgroundRole())
                                   : Theme::color(Theme::Color::Background);
}

void PresentationHost::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    paintGround(painter);
    if (!m_picture.isNull()) {
        QPainterPath shape;
        shape.addRoundedRect(m_panel->geometry(), Theme::SheetRadius, Theme::SheetRadius);
        painter.setClipPath(shape);
        painter.setOpacity(1 - m_coverage);
        painter.drawPixmap(m_panel->pos(), m_picture);
    }
    if (!isPopover())
        return;
    // The tip, with the panel's border around it.
    painter.setRenderHint(QPainter::Antialiasing);
    const double base = m_isTipBelow ? m_panel->geometry().bottom() + 0.5 : m_panel->geometry().top() + 0.5;
    const QPointF tip = m_tip;
    const QPolygonF shape{
        QPointF(tip.x() - TipWidth / 2.0, base), tip, QPointF(tip.x() + TipWidth / 2.0, base)};
    painter.setPen(Qt::NoPen);
    m_tipGround = groundAtTip();
    painter.setBrush(m_tipGround);
    painter.drawPolygon(shape);
    painter.setPen(QPen(Theme::color(Theme::Color::QuaternaryLabel), 1));
    painter.drawPolyline(shape);
}

void PresentationHost::takeFocus() {
    QWidget *focused = QApplication::focusWidget();
    if (focused && isAncestorOf(focused))
        return;
    // While another window has the keyboard, the screen may have chosen who gets it here.
    QWidget *chosen = focusWidget();
    (chosen ? chosen : this)->setFocus(Qt::PopupFocusReason);
}

// Whatever gave the keyboard to a screen beneath, a screen reader or that screen itself, means what comes
// after this one.
void PresentationHost::focusChanged(QWidget *before, QWidget *now) {
    // A window that is being destroyed is none any more.
    const auto *window = Window::around(this);
    const auto presentation = m_presentation.lock();
    // A press on a button or on the ground ends typing, and takes the keyboard from nothing else.
    if (now == this && before && isAncestorOf(before) && before->isVisible() && before->isEnabled() &&
        !before->testAttribute(Qt::WA_InputMethodEnabled)) {
        before->setFocus(Qt::PopupFocusReason);
        return;
    }
    if (!now || !window || !presentation || window->topHost() != this || !window->covers(now) ||
        window->leavesFree(now))
        return;
    // What was typed there has ended now, not only been interrupted.
    if (QWidget *former = std::exchange(presentation->m_focusBefore, now); former && former != now) {
        QFocusEvent lost(QEvent::FocusOut, Qt::OtherFocusReason);
        QApplication::sendEvent(former, &lost);
    }
    (before && isAncestorOf(before) ? before : this)->setFocus(Qt::PopupFocusReason);
}

void PresentationHost::giveKeysBack() {
    if (auto *system = window()->windowHandle())
        system->installEventFilter(this);
}

bool PresentationHost::filterKey(QObject *window, const QKeyEvent &key) {
    const auto presentation = m_presentation.lock();
    // A second Return or Escape was meant for this screen, and a held key has done its work.
    if (!presentation || !presentation->isEnding() || key.isAutoRepeat() || Typing::isPress(key) ||
        key.key() == Qt::Key_Escape)
        return false;
    // The key acts on what the decision has left, so that comes first. It may take the window away.
    const QPointer stays(window);
    presentation->end(presentation->m_how, false);
    return !stays;
}

void PresentationHost::sendEarlyKeys() {
    const auto keys = std::exchange(m_earlyKeys, {});
    const QWidget *focused = QApplication::focusWidget();
    // Whatever else is there, nobody has seen it yet.
    if (!focused || !isAncestorOf(focused) || !focused->testAttribute(Qt::WA_InputMethodEnabled))
        return;
    // As the system sends them: Return may end this screen, and what follows is for the next one.
    const QPointer system = window()->windowHandle();
    for (const auto &key : keys)
        if (system)
            QApplication::sendEvent(system, key.get());
}

QList<QWidget *> PresentationHost::focusScopes() const {
    QWidget *free = freeView();
    return free ? QList{m_panel, free} : QList{m_panel};
}

// The keyboard stays in the screen, and in what is free below it.
bool PresentationHost::focusNextPrevChild(bool next) {
    const auto scopes = focusScopes();
    QWidget *focused = QApplication::focusWidget();
    const bool isInside = std::ranges::any_of(
        scopes, [focused](const QWidget *scope) { return focused && scope->isAncestorOf(focused); });
    return moveFocus(scopes, isInside ? focused : m_panel, next);
}

void PresentationHost::mousePressEvent(QMouseEvent *event) {
    const bool isInside = m_panel->geometry().contains(event->pos());
    m_isPressed = !isInside;
    // What nothing in the sheet takes, its bar above all, pulls it down.
    m_isPulled = isInside && m_style == Presentation::Style::Sheet && Control::isFinger(event);
    m_pressPoint = event->pos();
}

void PresentationHost::mouseMoveEvent(QMouseEvent *event) {
    if (!m_isPulled)
        return;
    m_pull = std::max(0, event->pos().y() - m_pressPoint.y());
    place();
}

void PresentationHost::mouseReleaseEvent(QMouseEvent *event) {
    const auto presentation = m_presentation.lock();
    if (std::exchange(m_isPulled, false)) {
        if (m_pull > m_rect.height() / 4 && presentation && presentation->endByUser())
            return;
        m_return = Animation::start(Theme::PopoverDuration, [this, start = m_pull](double way) {
            m_pull = int(std::lround(start * (1 - way)));
            place();
        });
        return;
    }
    const bool isBeside = std::exchange(m_isPressed, false) && rect().contains(event->pos()) &&
                          !m_panel->geometry().contains(event->pos());
    if (isBeside && presentation && presentation->style() != Presentation::Style::Alert)
        presentation->endByUser();
}

void PresentationHost::keyPressEvent(QKeyEvent *event) {
    const auto presentation = m_presentation.lock();
    // Nothing that is pressed here reaches the screens beneath.
    event->accept();
    if (!presentation)
        return;
    if (event->key() == Qt::Key_Escape) {
        presentation->escapePressed();
    } else if (event->keyCombination() == Window::CloseKeys && !event->isAutoRepeat()) {
        // The screen may have a use of its own for Escape. With the modifier, it doesn't just go back.
        QWidget *focus = QApplication::focusWidget();
        QKeyEvent escape(QEvent::KeyPress, Qt::Key_Escape, event->modifiers());
        QApplication::sendEvent(focus && isAncestorOf(focus) ? focus : this, &escape);
    } else if (presentation->m_phase == Presentation::Phase::Appearing && hasFocus() &&
               !event->isAutoRepeat() && !(m_earlyKeys.empty() && Typing::isPress(*event))) {
        // A press that comes twice is no text.
        m_earlyKeys.emplace_back(event->clone());
    }
}

bool PresentationHost::event(QEvent *event) {
    if (event->type() == QEvent::PaletteChange)
        m_corners->update();
    // The window's shortcuts belong to the screens beneath.
    if (event->type() == QEvent::ShortcutOverride &&
        static_cast<QKeyEvent *>(event)->keyCombination() != Window::QuitKeys)
        event->accept();
    // Tab, too, waits for its turn.
    if (event->type() == QEvent::KeyPress && !m_earlyKeys.empty()) {
        keyPressEvent(static_cast<QKeyEvent *>(event));
        return true;
    }
    return QWidget::event(event);
}
