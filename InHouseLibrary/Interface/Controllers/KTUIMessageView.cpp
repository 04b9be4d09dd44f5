/*
 * Lays out one message in a column: picture, title and text sit between two stretches, and the
 * progress bar and buttons follow at the foot. The setters hide a part that gets nothing, so the
 * layout closes the gap. The custom view and the accept button's activity indicator are outside
 * the layout, which is why resizing has to place both by hand.
 */
#include "InHouseLibrary/Interface/Controllers/KTUIMessageView.h"

#include "Platform/Interface/ActivityIndicator.h"
#include "Platform/Interface/Button.h"
#include "Platform/Interface/ProgressBar.h"

#include <QBoxLayout>
#include <QLabel>
#include <QPainter>

namespace {
constexpr int Margin = 16, ImageSize = 228, ImageGap = 33, TitleGap = 7, BarGap = 24;
// Buttons reach a little beyond their grounds.
constexpr int RingMargin = 4;

/// Gets smaller where texts and buttons need the room.
class Picture : public QLabel {
public:
    // A label would otherwise demand the full size of its pixmap, and the layout couldn't shrink
    // it.
    QSize minimumSizeHint() const override { return {0, 0}; }

protected:
    void paintEvent(QPaintEvent *) override {
        const QPixmap picture = pixmap();
        const QRectF room = contentsRect();
        QSizeF size = picture.deviceIndependentSize();
        // Only ever scales down: a 228 by 114 picture in a room of 100 by 100 is drawn 100 by 50,
        // centred.
        if (size.width() > room.width() || size.height() > room.height())
            size.scale(room.size(), Qt::KeepAspectRatio);
        QRectF place({}, size);
        place.moveCenter(room.center());
        QPainter painter(this);
        painter.setRenderHint(QPainter::SmoothPixmapTransform);
        painter.drawPixmap(place, picture, picture.rect());
    }
};

QLabel *addLabel(QBoxLayout *column, const QFont &font, QPalette::ColorRole color) {
    auto *label = new QLabel;
    label->setWordWrap(true);
    label->setAlignment(Qt::AlignCenter);
    label->setFont(font);
    label->setForegroundRole(color);
    // Narrow enough to be read at a glance.
    label->setMaximumWidth(Theme::ReadableWidth);
    auto *row = new QHBoxLayout;
    row->addSpacing(Margin);
    row->addWidget(label, 1);
    row->addSpacing(Margin);
    column->addLayout(row);
    return label;
}

Button *addButton(QBoxLayout *column, Button::Look look) {
    auto *button = new Button({}, look);
    button->setFont(Theme::font(Theme::TextStyle::Value));
    button->setDrawnHeight(Theme::TouchSize);
    button->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    column->addWidget(button);
    return button;
}
} // namespace

KTUIMessageView::KTUIMessageView(QWidget *parent)
    : QWidget(parent) {
    auto *column = new QVBoxLayout(this);
    // The sides get 12, not 16, as the buttons' own extra 4 makes up the rest; the labels add
    // their margin in addLabel().
    column->setContentsMargins(Margin - RingMargin, Margin + 6, Margin - RingMargin, Margin - RingMargin);
    column->setSpacing(0);
    column->addStretch(1);
    m_imageView = new Picture;
    // The gap belongs to the picture's own margins, so hiding the picture removes it too. Painting
    // leaves it free by using contentsRect().
    m_imageView->setContentsMargins(0, 0, 0, ImageGap);
    column->addWidget(m_imageView);
    m_titleLabel = addLabel(column, Theme::font(Theme::TextStyle::MessageTitle), QPalette::WindowText);
    m_titleLabel->setTextFormat(Qt::PlainText);
    column->addSpacing(TitleGap);
    m_messageLabel = addLabel(column, Theme::font(Theme::TextStyle::MessageText), QPalette::PlaceholderText);
    column->addStretch(1);

    m_progressView = new ProgressBar;
    auto *bar = new QHBoxLayout;
    // Brings the bar's ends in line with the visible edges of the buttons.
    bar->setContentsMargins(RingMargin, 0, RingMargin, 0);
    bar->addWidget(m_progressView);
    column->addLayout(bar);
    column->addSpacing(BarGap - RingMargin);
    m_acceptButton = addButton(column, Button::Look::Prominent);
    m_declineButton = addButton(column, Button::Look::Quiet);
    m_cancelButton = addButton(column, Button::Look::Prominent);
    m_acceptButtonActivity = new ActivityIndicator(m_acceptButton);
    m_acceptButtonActivity->setColor(Theme::Color::OnAccent);
    // Presses on the indicator have to reach the button beneath it.
    m_acceptButtonActivity->setAttribute(Qt::WA_TransparentForMouseEvents);
}

void KTUIMessageView::setTitle(const QString &title) {
    m_titleLabel->setText(title);
    m_titleLabel->setVisible(!title.isEmpty());
}

void KTUIMessageView::setMessage(const QString &message) {
    // Escaping comes first, or the inserted line breaks would be escaped as well: "a<b", a newline
    // and "c" become "a&lt;b<br>c".
    m_messageLabel->setText(
        u"<p style='line-height:24px'>%1</p>"_s.arg(message.toHtmlEscaped().replace(u'\n', u"<br>"_s)));
    m_messageLabel->setVisible(!message.isEmpty());
}

void KTUIMessageView::setImage(const QImage &image) {
    QPixmap picture = QPixmap::fromImage(image);
    const QSizeF size = picture.deviceIndependentSize();
    // Raising the pixel ratio limits the longer side without losing pixels: 456 by 300 at ratio 1
    // becomes ratio 2, drawn as 228 by 150.
    if (const double most = std::max(size.width(), size.height()); most > ImageSize)
        picture.setDevicePixelRatio(picture.devicePixelRatio() * most / ImageSize);
    m_imageView->setPixmap(picture);
    m_imageView->setVisible(!image.isNull());
}

void KTUIMessageView::setCustomView(QWidget *view) {
    // Setting the same view again must not reach the delete below, which would destroy it.
    if (view == m_customView)
        return;
    delete m_customView;
    m_customView = view;
    if (!view)
        return;
    view->setParent(this);
    view->setGeometry(rect());
    view->lower();
    // A child added to a parent that is already visible stays hidden until it is shown.
    view->show();
}

void KTUIMessageView::resizeEvent(QResizeEvent *event) {
    QWidget::resizeEvent(event);
    if (m_customView)
        m_customView->setGeometry(rect());
    // The indicator is placed by the accept button's size, so a pending layout has to be done
    // first.
    layout()->activate();
    const QSize size = m_acceptButtonActivity->sizeHint();
    const int margin = RingMargin + 10;
    // At the trailing end of the button: with a width of 300 and an indicator of 20, x is 300 - 14
    // - 20 = 266, or 14 from right to left.
    m_acceptButtonActivity->setGeometry(
        layoutDirection() == Qt::RightToLeft ? margin : m_acceptButton->width() - margin - size.width(),
        (m_acceptButton->height() - size.height()) / 2, size.width(), size.height());
}
