#include "Platform/Interface/TextTouch.h"

#include "Platform/Interface/Control.h"
#include "Platform/Kernel/MainLoop.h"

#include <QContextMenuEvent>
#include <QPointer>
#include <QScrollBar>

namespace {
Timer &holding() {
    static auto &holding = *new Timer;
    return holding;
}
} // namespace

TextTouch::TextTouch(QAbstractScrollArea *text)
    : QObject(text)
    , m_text(text) {
    QWidget *viewport = text->viewport();
    viewport->installEventFilter(this);
    connect(QScroller::scroller(viewport), &QScroller::stateChanged, this, [this](QScroller::State state) {
        if (state == QScroller::Dragging)
            setMode(Mode::Scrolling);
    });
}

void TextTouch::hold(QWidget *text, const QPoint &place, std::function<void()> prepare) {
    holding() = MainLoop::shared().after(
        Touch::HoldSeconds, [text = QPointer(text), place, prepare = std::move(prepare)] {
            if (text)
                prepare();
            if (!text)
                return;
            QContextMenuEvent event(QContextMenuEvent::Mouse, place, text->mapToGlobal(place));
            QCoreApplication::sendEvent(text, &event);
        });
}

void TextTouch::letGo() {
    holding().invalidate();
}

bool TextTouch::eventFilter(QObject *, QEvent *event) {
    const bool isPress =
        event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonDblClick;
    const bool isRelease = event->type() == QEvent::MouseButtonRelease;
    if (m_isClicking || !(isPress || isRelease || event->type() == QEvent::MouseMove) ||
        !Control::isFinger(static_cast<QMouseEvent *>(event)))
        return false;
    scroll(static_cast<QMouseEvent *>(event), isPress     ? QScroller::InputPress
                                              : isRelease ? QScroller::InputRelease
                                                          : QScroller::InputMove);
    if (isPress)
        begin(static_cast<QMouseEvent *>(event));
    else
        move(static_cast<QMouseEvent *>(event));
    event->setAccepted(m_mode != Mode::Beneath);
    if (isRelease) {
        letGo();
        if (std::exchange(m_mode, Mode::None) == Mode::Pressed)
            click();
    }
    return true;
}

// Qt's own gesture would take every second tap at a place away.
void TextTouch::scroll(const QMouseEvent *event, QScroller::Input input) {
    auto *scroller = QScroller::scroller(m_text->viewport());
    const auto state = scroller->state();
    // The finger before was lifted elsewhere, such as on the menu that it has opened.
    if (input == QScroller::InputPress && (state == QScroller::Pressed || state == QScroller::Dragging))
        scroller->stop();
    // Where there is nothing to scroll, the finger scrolls what lies around the text.
    if (canScroll() || scroller->state() != QScroller::Inactive)
        scroller->handleInput(input, event->position(), qint64(event->timestamp()));
}

void TextTouch::begin(const QMouseEvent *event) {
    m_type = event->type();
    m_place = event->pos();
    m_time = event->timestamp();
    // One that stops a text which was thrown is scrolling, too.
    if (QScroller::scroller(m_text->viewport())->state() == QScroller::Dragging)
        return setMode(Mode::Scrolling);
    setMode(Mode::Pressed);
    hold(m_text->viewport(), m_place, [this] {
        m_mode = Mode::None;
        // What is selected is what the menu is wanted for.
        if (m_text->inputMethodQuery(Qt::ImCurrentSelection).toString().isEmpty())
            click();
    });
}

void TextTouch::move(const QMouseEvent *event) {
    if (m_mode == Mode::Pressed && (event->pos() - m_place).manhattanLength() > Touch::Slop)
        setMode(canScroll() ? Mode::Scrolling : Mode::Beneath);
}

void TextTouch::setMode(Mode mode) {
    m_mode = mode;
    letGo();
}

bool TextTouch::canScroll() const {
    return m_text->verticalScrollBar()->maximum() > m_text->verticalScrollBar()->minimum();
}

void TextTouch::click() {
    const QPointer self(this);
    m_isClicking = true;
    for (const auto type : {m_type, QEvent::MouseButtonRelease}) {
        if (!self)
            return;
        QWidget *viewport = m_text->viewport();
        const bool isRelease = type == QEvent::MouseButtonRelease;
        QMouseEvent event(type, m_place, viewport->mapToGlobal(QPointF(m_place)), Qt::LeftButton,
            isRelease ? Qt::NoButton : Qt::LeftButton, Qt::NoModifier);
        event.setTimestamp(m_time);
        QCoreApplication::sendEvent(viewport, &event);
    }
    if (self)
        m_isClicking = false;
}
