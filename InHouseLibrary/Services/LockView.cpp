/*
 * Shows the screen on which a code is typed: a title, an input field and a comment, placed by hand
 * rather than by a Qt layout. A field of digit boxes and one for free text both exist throughout;
 * one flag decides which is visible, takes the focus and sets the height. Changes of text, field
 * or size run through the same placement, so wrapped lines move their neighbours. Window
 * activation and double presses are passed on through callbacks, which may be unset.
 */
#include "InHouseLibrary/Services/LockView.h"

#include "Platform/Interface/InterfaceText.h"

#include <QLabel>
#include <QPainter>

namespace {
// Within 320 × 480 in the middle of the window, never above its top: a phone's keyboard leaves the code
// visible.
constexpr int Width = 320, Height = 480, TitleTop = 66, InputTop = 122, CommentGap = 24;
constexpr int BoxSize = 52, BoxGap = 12, DotSize = 14, TextHeight = 45, TextMargin = 14;
// Above the keyboard of a phone that lies on its side.
constexpr int LowWidth = 640, LowGap = 10;

void paintBox(QPainter &painter, const QRectF &box, Theme::Color border, double width) {
    painter.setPen(QPen(Theme::color(border), width));
    painter.setBrush(Theme::color(Theme::Color::Background));
    // A pen is centred on its path, so the path moves inwards by half its width: a border of 2
    // moves in by 1 and isn't cut off at the widget's edge.
    const double half = width / 2;
    painter.drawRoundedRect(box.adjusted(half, half, -half, -half), Theme::CardRadius, Theme::CardRadius);
}

QLabel *newLabel(QWidget *parent, const QFont &font) {
    auto *label = new QLabel(parent);
    label->setFont(font);
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    label->setAlignment(Qt::AlignHCenter | Qt::AlignTop);
    // Presses go through to the view behind, which then focuses the field.
    label->setAttribute(Qt::WA_TransparentForMouseEvents);
    return label;
}
} // namespace

LockDigitsField::LockDigitsField(QWidget *parent)
    : TextField(parent) {
    setMaxLength(digits);
    setEchoMode(Password);
    // These hints only steer an on-screen keyboard; they don't keep letters out.
    setInputMethodHints(Qt::ImhDigitsOnly | Qt::ImhSensitiveData | Qt::ImhHiddenText);
    setContextMenuPolicy(Qt::NoContextMenu);
    setFrame(false);
}

// Replaces the line edit's own painting, so neither text nor cursor appears. With two digits
// typed, boxes 0 and 1 hold dots, box 2 is highlighted if the field has focus, and later ones show
// a dash. Once all are filled, none is next.
void LockDigitsField::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const int typed = int(text().size());
    for (int index = 0; index < digits; ++index) {
        const QRectF box(index * (BoxSize + BoxGap), 0, BoxSize, BoxSize);
        const bool isNext = index == typed && hasFocus();
        paintBox(painter, box, isNext ? Theme::Color::Accent : Theme::Color::Separator, isNext ? 2 : 1);
        painter.setPen(Qt::NoPen);
        QRectF mark(0, 0, DotSize, index < typed ? DotSize : 2);
        mark.moveCenter(box.center());
        painter.setBrush(Theme::color(index < typed ? Theme::Color::Label
                                      : isNext      ? Theme::Color::Accent
                                                    : Theme::Color::TertiaryLabel));
        if (index < typed)
            painter.drawEllipse(mark);
        else
            painter.drawRect(mark);
    }
}

LockView::LockView()
    : m_title(newLabel(this, Theme::font(Theme::TextStyle::MessageTitle)))
    , m_comment(newLabel(this, Theme::font(Theme::TextStyle::MessageText)))
    , m_digits(new LockDigitsField(this))
    , m_text(new TextField(this)) {
    m_text->setEchoMode(QLineEdit::Password);
    m_text->setInputMethodHints(Qt::ImhSensitiveData | Qt::ImhHiddenText | Qt::ImhNoPredictiveText);
    m_text->setContextMenuPolicy(Qt::NoContextMenu);
    m_text->hide();
}

void LockView::setTitle(const QString &title) {
    m_title->setText(title);
    // A screen reader still needs a name for the field when there is no title.
    const QString name = title.isEmpty() ? interfaceText("CodeFieldName") : title;
    m_digits->setAccessibleName(name);
    m_text->setAccessibleName(name);
    layOut();
}

QString LockView::title() const {
    return m_title->text();
}

void LockView::setComment(const QString &comment, bool isFailure) {
    // A fresh palette each time, so that the red of an earlier failure doesn't stay.
    QPalette colors;
    if (isFailure)
        colors.setColor(QPalette::WindowText, Theme::color(Theme::Color::RedText));
    m_comment->setForegroundRole(isFailure ? QPalette::WindowText : QPalette::PlaceholderText);
    m_comment->setPalette(colors);
    m_comment->setText(comment);
    field()->setAccessibleDescription(comment);
    layOut();
}

QString LockView::comment() const {
    return m_comment->text();
}

TextField *LockView::field() const {
    return m_isComplex ? m_text : m_digits;
}

void LockView::setComplex(bool isComplex) {
    m_isComplex = isComplex;
    m_digits->setVisible(!isComplex);
    m_text->setVisible(isComplex);
    layOut();
    // The text field's box is painted by this view, not by the field, so the view must be redrawn.
    update();
}

void LockView::layOut() {
    const bool isLow = height() < Theme::TypingHeight;
    const int top = std::max((height() - Height) / 2, 0);
    const int room = std::min(width(), isLow ? LowWidth : Width), left = (width() - room) / 2;
    // A second line goes above the first: below is the code.
    const int titleHeight = m_title->heightForWidth(room);
    // The height beyond a single line, measured at a width where nothing wraps. With lines of 20,
    // a title of two lines gives 20 and starts that much higher, so its lower edge stays put.
    const int secondLine = titleHeight - m_title->heightForWidth(QWIDGETSIZE_MAX);
    const int fieldHeight = m_isComplex ? TextHeight : BoxSize,
              commentHeight = m_comment->heightForWidth(room);
    int titleTop = std::max(top + TitleTop - secondLine, 0), input = top + InputTop, gap = CommentGap;
    // In a low window the block is centred as a whole. Height 300 with title 20, field 52, comment
    // 20 and gaps of 10 gives (300 - 112) / 2 = 94 for the title and 124 for the field.
    if (isLow) {
        gap = LowGap;
        titleTop = std::max((height() - titleHeight - fieldHeight - commentHeight - 2 * gap) / 2, 0);
        input = titleTop + titleHeight + gap;
    }
    m_title->setGeometry(left, titleTop, room, titleHeight);
    // The last box has no gap after it: four boxes would take 4 × 64 - 12 = 244.
    const int digitsWidth = LockDigitsField::digits * (BoxSize + BoxGap) - BoxGap;
    m_digits->setGeometry((width() - digitsWidth) / 2, input, digitsWidth, BoxSize);
    m_text->setGeometry(left + TextMargin, input, room - 2 * TextMargin, TextHeight);
    m_comment->setGeometry(left, input + fieldHeight + gap, room, commentHeight);
}

bool LockView::event(QEvent *event) {
    if (event->type() == QEvent::WindowActivate && windowActivated)
        windowActivated();
    return QWidget::event(event);
}

void LockView::resizeEvent(QResizeEvent *event) {
    QWidget::resizeEvent(event);
    layOut();
}

void LockView::mousePressEvent(QMouseEvent *) {
    field()->setFocus(Qt::MouseFocusReason);
    // Puts the cursor behind the text without selecting it, so typing goes on where it stopped.
    field()->end(false);
}

void LockView::mouseDoubleClickEvent(QMouseEvent *) {
    if (doublePressed)
        doublePressed();
}

void LockView::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    painter.fillRect(rect(), Theme::color(Theme::Color::SecondaryBackground));
    if (!m_isComplex)
        return;
    painter.setRenderHint(QPainter::Antialiasing);
    // Widens by the margin that layOut() took off, so the border spans the full room and the text
    // keeps its distance from it.
    paintBox(painter, QRectF(m_text->geometry()).adjusted(-TextMargin, 0, TextMargin, 0),
        Theme::Color::Separator, 1);
}
