/*
 * A single-line text field on top of QLineEdit that lets a delegate decide about editing, and that
 * paints its own ground, placeholder, caret and resting text. Edits pass the Guard, which asks
 * allows(), and then arrive in textDidChange(). Editing starts in focusInEvent() and ends in
 * finishEditing(), and outlasts a focus lost to a popup or another window. m_isEditing,
 * m_isSetting and m_lastText tie these together. layoutViews() places the side views and must run
 * whenever something changes their visibility or the room for the text.
 */
#include "Platform/Interface/TextField.h"

#include "Platform/Interface/Button.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/InterfaceStyle.h"
#include "Platform/Interface/InterfaceText.h"
#include "Platform/Interface/TextTouch.h"

#include <QKeyEvent>
#include <QMouseEvent>
#include <QPointer>
#include <QStyle>
#include <QValidator>

/// How much smaller a text may get before a shorter one takes its place.
static constexpr double SmallShare = 0.8;

// Sees every edit before it stands. QLineEdit takes back what this calls invalid, except when it undoes.
class TextField::Guard : public QValidator {
public:
    explicit Guard(TextField *field)
        : QValidator(field)
        , m_field(field) {}
    State validate(QString &text, int &) const override {
        return m_field->allows(text) ? Acceptable : Invalid;
    }

private:
    TextField *m_field;
};

TextField::TextField(QWidget *parent)
    : QLineEdit(parent) {
    setFrame(false);
    // A click gives no focus by itself, so mousePressEvent() can ask the delegate before it sets
    // the focus.
    setFocusPolicy(Qt::TabFocus);
    // The ground is painted here, or by what lies beneath.
    QPalette palette;
    palette.setColor(QPalette::Base, Qt::transparent);
    // Painted here, too: in the font of values, it would look like one.
    palette.setColor(QPalette::PlaceholderText, Qt::transparent);
    setPalette(palette);
    setValidator(new Guard(this));
    setFont(Theme::font(Theme::TextStyle::Value));
    // This signal also comes for text set by code, which textDidChange() tells apart by
    // m_isSetting.
    connect(this, &QLineEdit::textChanged, this, [this](const QString &text) { textDidChange(text); });
    auto *clear = Button::withIcon(u"x-circle-fill"_s, interfaceText("ClearButtonTitle"), this);
    clear->setIconSize(16);
    clear->setContentColor(Theme::Color::SecondaryLabel);
    // Taking the focus would end the editing before the button acts.
    clear->setFocusPolicy(Qt::NoFocus);
    clear->setCursor(Qt::ArrowCursor);
    clear->addHandler(Control::PrimaryAction, [this] { clearByButton(); });
    clear->hide();
    m_clear.view = clear;
}

// Works out which part of m_lastText was replaced and puts that to the delegate. Text set by code
// and text that hasn't changed pass without a question.
bool TextField::allows(const QString &text) {
    const auto delegate = m_delegate.lock();
    if (m_isSetting || !delegate || text == m_lastText)
        return true;
    // What is the same at both ends wasn't edited.
    const qsizetype shorter = std::min(text.size(), m_lastText.size());
    qsizetype start = 0, end = 0;
    while (start < shorter && text[start] == m_lastText[start])
        ++start;
    // The end may not reach into what the start has already matched. From "aa" to "aaa" the start
    // takes 2, so the end takes 0, and the edit is "a" inserted at 2. Without the limit the
    // replaced length would be negative.
    while (end < shorter - start && text[text.size() - 1 - end] == m_lastText[m_lastText.size() - 1 - end])
        ++end;
    // From "hello" to "heylo", start and end are both 2: one character at 2 is replaced by "y".
    // The answer is remembered because an undo goes through in spite of it, and textDidChange()
    // then has to put the text back.
    m_isRefused = !delegate->textFieldShouldChangeCharacters(
        this, start, m_lastText.size() - start - end, text.mid(start, text.size() - start - end));
    return !m_isRefused;
}

void TextField::textDidChange(const QString &text) {
    if (!m_isSetting && std::exchange(m_isRefused, false)) {
        // An undo that the delegate refused.
        const int cursor = cursorPosition();
        // A copy is passed because setText() assigns m_lastText itself. Since it also sets
        // m_isSetting, the delegate hears nothing of the restoring.
        setText(QString(m_lastText));
        setCursorPosition(std::min(cursor, int(m_lastText.size())));
        return;
    }
    m_lastText = text;
    m_shorterText.clear();
    layoutViews();
    const auto delegate = m_delegate.lock();
    if (delegate && !m_isSetting)
        delegate->textFieldDidChange(this);
}

// Changes the text without asking or telling the delegate. The former value of m_isSetting is put
// back so that nested calls don't end it early.
void TextField::setText(const QString &text) {
    const bool wasSetting = std::exchange(m_isSetting, true);
    QLineEdit::setText(text);
    m_isSetting = wasSetting;
    // Read back, because QLineEdit may have shortened the text to its maximum length.
    m_lastText = this->text();
}

void TextField::beginEditing() {
    if (m_isEditing)
        return;
    const auto delegate = m_delegate.lock();
    const QPointer self(this);
    // The delegate may delete the field while it is asked, so `self` is checked last. Setting the
    // focus then leads to focusInEvent(), where editing really begins.
    if (!isEnabled() || (delegate && !delegate->textFieldShouldBeginEditing(this)) || !self)
        return;
    setFocus(Qt::OtherFocusReason);
}

void TextField::endEditing() {
    // Losing the focus tells the delegate, which may delete the field. If editing has ended that
    // way already, the second finishEditing() does nothing.
    const QPointer self(this);
    clearFocus();
    // In a window that isn't in front, nothing loses the focus.
    if (self)
        finishEditing();
}

void TextField::clearByButton() {
    const auto delegate = m_delegate.lock();
    if (delegate && !delegate->textFieldShouldClear(this))
        return;
    // Clears as a user would, so the delegate is asked and told, and the edit can be undone.
    // QLineEdit::setText() would drop the undo history.
    selectAll();
    del();
    if (!m_isEditing)
        beginEditing();
}

void TextField::setClearButtonMode(ViewMode mode) {
    m_clear.mode = mode;
    layoutViews();
}

// The field takes ownership of the view and deletes the one it replaces. Passing the same view
// again only changes its mode, and null removes it.
void TextField::setLeftView(QWidget *view, ViewMode mode) {
    if (m_left.view != view)
        delete m_left.view;
    m_left = {view, mode};
    if (view)
        view->setParent(this);
    layoutViews();
}

void TextField::setRightView(QWidget *view, ViewMode mode) {
    if (m_right.view != view)
        delete m_right.view;
    m_right = {view, mode};
    if (view)
        view->setParent(this);
    layoutViews();
}

void TextField::setTextColor(Theme::Color color) {
    m_textColor = color;
    update();
}

void TextField::setShorterText(const QString &text) {
    m_shorterText = text;
    update();
}

void TextField::setGround(bool hasGround) {
    m_hasGround = hasGround;
    layoutViews();
    update();
}

bool TextField::shows(ViewMode mode) const {
    return mode == ViewMode::Always ||
           mode == (m_isEditing ? ViewMode::WhileEditing : ViewMode::UnlessEditing);
}

// Depends on the visibility and widths that layoutViews() has given the side views, so it is right
// only after they have been placed.
QRect TextField::textRect() const {
    const int margin = m_hasGround ? 10 : 0;
    int left = margin, right = margin;
    const auto widthOf = [&](const SideView &side) {
        // Asks for visibility relative to the field, which also holds while its window isn't shown
        // yet.
        return side.view && side.view->isVisibleTo(this) ? side.view->width() : 0;
    };
    if (const int width = widthOf(m_left))
        left = width;
    // Views take the place of the margin and don't add to it. A right view of 24 and a clear
    // button of 32 leave 56 free, with or without a ground.
    if (const int width = widthOf(m_right) + widthOf(m_clear))
        right = width;
    if (layoutDirection() == Qt::RightToLeft)
        std::swap(left, right);
    return rect().adjusted(left, 0, -right, 0);
}

// Shows, hides and places the side views, then gives QLineEdit what remains as text margins. The
// right view is placed before the clear button, so it sits at the edge with the button inside it.
void TextField::layoutViews() {
    int right = 0;
    const auto place = [&](const SideView &side, bool isShown, bool isLeft) {
        if (!side.view)
            return;
        side.view->setVisible(isShown);
        if (!isShown)
            return;
        const QSize size = side.view->sizeHint();
        const int width = side.view == m_clear.view ? (m_hasGround ? Theme::TouchSize : 32) : size.width();
        // "Left" means the leading side: in a right-to-left layout the left view goes to the right
        // edge and the others to the left.
        const bool isAtLeft = isLeft == (layoutDirection() != Qt::RightToLeft);
        const int distance = isLeft ? 0 : right;
        side.view->setGeometry(isAtLeft ? distance : this->width() - width - distance,
            (height() - size.height()) / 2, width, size.height());
        if (!isLeft)
            right += width;
    };
    place(m_left, shows(m_left.mode), true);
    place(m_right, shows(m_right.mode), false);
    place(m_clear, shows(m_clear.mode) && !text().isEmpty() && !isReadOnly(), false);
    const QRect inner = textRect();
    // QRect::right() is the last pixel inside, hence the 1. In a width of 200 with 56 free at the
    // right, it is 143, and 200 - 143 - 1 gives 56 again.
    const QMargins margins(
        inner.left(), inner.top(), width() - inner.right() - 1, height() - inner.bottom() - 1);
    if (margins != textMargins())
        setTextMargins(margins);
}

QSize TextField::sizeHint() const {
    const QSize size = QLineEdit::sizeHint();
    return {size.width(), std::max(size.height(), m_hasGround ? Theme::SearchFieldHeight : 0)};
}

bool TextField::event(QEvent *event) {
    // Sheets and other windows only interrupt, but meanwhile the keyboard may have gone elsewhere.
    const bool isBack = event->type() == QEvent::WindowActivate || event->type() == QEvent::MouseButtonPress;
    // focusOutEvent() keeps the editing going while another window is in front. If a different
    // widget has the focus on return, that editing ends here.
    if (isBack && window()->focusWidget() != this)
        finishEditing();
    if (event->type() == QEvent::LayoutDirectionChange || event->type() == QEvent::ReadOnlyChange)
        layoutViews();
    return QLineEdit::event(event);
}

// A mouse press sets the focus at once, but a finger's press stays undecided until it lifts, moves
// or is held. m_press tells the later events which it became: Inside goes to QLineEdit, Beneath is
// left to the parent, and Held has been dealt with.
void TextField::mousePressEvent(QMouseEvent *event) {
    m_press = Press::Inside;
    if (event->button() == Qt::LeftButton && (!m_isEditing || Control::isFinger(event))) {
        const QPointer self(this);
        const auto delegate = m_delegate.lock();
        const bool mayBegin = m_isEditing || !delegate || delegate->textFieldShouldBeginEditing(this);
        if (!self)
            return;
        if (!mayBegin || Control::isFinger(event)) {
            m_press = mayBegin ? Press::Finger : Press::Beneath;
            m_pressPlace = event->pos();
            // Qt passes an ignored press on to the parent, which so gets a press that the delegate
            // refused.
            event->setAccepted(mayBegin);
            if (mayBegin)
                TextTouch::hold(this, m_pressPlace, [this] {
                    // The hold has set focus and caret, so the release that follows must do
                    // neither. A selection that is there already is kept.
                    m_press = Press::Held;
                    setFocus(Qt::MouseFocusReason);
                    if (!hasSelectedText())
                        setCursorPosition(cursorPositionAt(m_pressPlace));
                });
            return;
        }
        setFocus(Qt::MouseFocusReason);
    }
    QLineEdit::mousePressEvent(event);
}

void TextField::mouseMoveEvent(QMouseEvent *event) {
    if (const QPoint way = event->pos() - m_pressPlace;
        m_press == Press::Finger && way.manhattanLength() > Touch::Slop) {
        // Past the slop this is no hold anymore. The decision is made once, because m_press is
        // Finger no longer afterwards.
        TextTouch::letGo();
        // Along a text that is being edited, the finger selects.
        m_press = m_isEditing && std::abs(way.x()) > std::abs(way.y()) ? Press::Inside : Press::Beneath;
        // QLineEdit hasn't seen the press, so the selection has to be started from where the
        // finger came down.
        if (m_press == Press::Inside)
            setCursorPosition(cursorPositionAt(m_pressPlace));
    }
    if (m_press == Press::Inside)
        QLineEdit::mouseMoveEvent(event);
    else
        event->setAccepted(m_press != Press::Beneath);
}

void TextField::mouseReleaseEvent(QMouseEvent *event) {
    // Back to Inside, so that moves without a press of their own go to QLineEdit.
    const Press press = std::exchange(m_press, Press::Inside);
    TextTouch::letGo();
    if (press == Press::Finger) {
        // A finger that lifts outside the field has changed its mind, and nothing begins.
        if (!rect().contains(event->pos()))
            return;
        setFocus(Qt::MouseFocusReason);
        // The caret, and the keyboard on the screen.
        QLineEdit::mousePressEvent(event);
        QLineEdit::mouseReleaseEvent(event);
    } else if (press == Press::Beneath) {
        event->ignore();
    } else if (press == Press::Inside) {
        QLineEdit::mouseReleaseEvent(event);
    }
}

void TextField::keyPressEvent(QKeyEvent *event) {
    // Handled without QLineEdit, which would also emit editingFinished(). The delegate can keep
    // returnPressed() from being emitted.
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) {
        const auto delegate = m_delegate.lock();
        const QPointer self(this);
        if (delegate && !delegate->textFieldShouldReturn(this))
            return;
        if (!self)
            return;
        Q_EMIT returnPressed();
        return;
    }
    QLineEdit::keyPressEvent(event);
}

void TextField::focusInEvent(QFocusEvent *event) {
    QLineEdit::focusInEvent(event);
    // After a mere interruption the field is still being edited, and the delegate must not hear of
    // a second beginning.
    if (std::exchange(m_isEditing, true))
        return;
    // The ring is for focus that came by the keyboard or from code, not for a field that was
    // clicked.
    m_showsFocus = event->reason() != Qt::MouseFocusReason && event->reason() != Qt::ActiveWindowFocusReason;
    layoutViews();
    update();
    if (const auto delegate = m_delegate.lock())
        delegate->textFieldDidBeginEditing(this);
}

void TextField::focusOutEvent(QFocusEvent *event) {
    QLineEdit::focusOutEvent(event);
    // Its own context menu and another window interrupt, but don't end.
    if (event->reason() == Qt::PopupFocusReason || event->reason() == Qt::ActiveWindowFocusReason)
        return;
    finishEditing();
}

// Can be reached more than once for the same ending, but the exchange lets the delegate hear of it
// once. The delegate comes last because it may delete the field.
void TextField::finishEditing() {
    if (!std::exchange(m_isEditing, false))
        return;
    deselect();
    layoutViews();
    update();
    if (const auto delegate = m_delegate.lock())
        delegate->textFieldDidEndEditing(this);
}

void TextField::resizeEvent(QResizeEvent *event) {
    QLineEdit::resizeEvent(event);
    layoutViews();
}

void TextField::inputMethodEvent(QInputMethodEvent *event) {
    // Text being composed isn't part of displayText() yet, so without this the placeholder would
    // be painted beneath it.
    m_isComposing = !event->preeditString().isEmpty();
    QLineEdit::inputMethodEvent(event);
}

void TextField::paintEvent(QPaintEvent *event) {
    if (m_hasGround) {
        QPainter painter(this);
        constexpr int Room = 4;
        // The ground keeps a distance above and below only where the field is high enough. With a
        // size hint of 36, that is from a height of 44 on.
        const bool hasRoom = height() >= sizeHint().height() + 2 * Room;
        const QRectF ground = QRectF(rect()).adjusted(0, hasRoom ? Room : 0, 0, hasRoom ? -Room : 0);
        fillRounded(painter, ground, Theme::ButtonRadius, Theme::color(Theme::Color::Fill));
        if (m_isEditing && m_showsFocus) {
            painter.setRenderHint(QPainter::Antialiasing);
            // The pen is 2 wide and centred on its path, so moving the path in by 1 keeps the ring
            // within the ground.
            painter.setPen(QPen(Theme::color(Theme::Color::Accent), 2));
            painter.drawRoundedRect(
                ground.adjusted(1, 1, -1, -1), Theme::ButtonRadius - 1, Theme::ButtonRadius - 1);
        }
    }
    // QLineEdit leaves 2 pixels beside the text.
    const QRectF place = QRectF(textRect()).adjusted(2, 0, -2, 0);
    // Turns leading and trailing into real sides, so the text painted here lies where QLineEdit
    // would put it.
    const auto horizontal =
        QStyle::visualAlignment(layoutDirection(), alignment()) & Qt::AlignHorizontal_Mask;
    QFont font = this->font();
    if (displayText().isEmpty() && !m_isComposing) {
        // Confined to this block, because QLineEdit::paintEvent() opens a painter of its own on
        // the same widget.
        QPainter painter(this);
        font.setWeight(QFont::Normal);
        drawText(painter, place, placeholderText(), font, Theme::color(Theme::Color::SecondaryLabel),
            horizontal | Qt::AlignVCenter);
    }
    // During editing QLineEdit paints the text, since it knows the scrolling and the selection.
    // Only a text at rest is fitted to the room below.
    if (m_isEditing || displayText().isEmpty()) {
        // Qt asks for the width of a caret without saying whose it is.
        InterfaceStyle::hasNoCaret = true;
        QLineEdit::paintEvent(event);
        InterfaceStyle::hasNoCaret = false;
        if (hasFocus() && !isReadOnly()) {
            // What Qt calls the caret's place has room around it.
            constexpr int Before = 5;
            QPainter painter(this);
            drawCaret(painter, cursorRect().adjusted(Before, 0, 0, -1), displayText().isEmpty());
        }
        return;
    }
    // QLineEdit would cut a long text off.
    QPainter painter(this);
    QString text = displayText();
    // Reckons in pixels. A font set in points would give -1 here, so the field's font must have a
    // pixel size.
    const double least = font.pixelSize() * SmallShare;
    const auto isTooLong = [&] { return QFontMetricsF(font).horizontalAdvance(text) > place.width(); };
    // At 20 pixels the font may shrink to 16. If the text is still too long, the shorter one
    // starts again at 20, and at 16 the loop gives up. Without a shorter text nothing shrinks at
    // all.
    while (!m_shorterText.isEmpty() && isTooLong()) {
        if (font.pixelSize() - 1 >= least) {
            font.setPixelSize(font.pixelSize() - 1);
        } else if (text != m_shorterText) {
            text = m_shorterText;
            font = this->font();
        } else {
            break;
        }
    }
    drawText(painter, place, text, font,
        Theme::color(isEnabled() ? m_textColor : Theme::Color::TertiaryLabel), horizontal | Qt::AlignVCenter);
}
