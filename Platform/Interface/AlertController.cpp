/*
 * Builds an alert's view from what was set on the controller, and turns an answer into the closing
 * and the handler's call. Fields and a title view wait below a hidden owner until makeHead() moves
 * them into the view. loadView() reads texts, picture, fields and actions as it builds, so they
 * have to be set before; an action's enabled state is followed afterwards too. Buttons, the Return
 * key and a presentation that is asked to end all lead to choose().
 */
#include "Platform/Interface/AlertController.h"

#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Fade.h"
#include "Platform/Interface/ObservationAdaptor.h"
#include "Platform/Interface/ScrollIndicator.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Interface/Typing.h"
#include "Platform/Interface/Window.h"

#include <QApplication>
#include <QBoxLayout>
#include <QLabel>
#include <QScrollArea>
#include <QScrollBar>
#include <QScroller>

const QString AlertAction::enabledKey = u"enabled"_s;

namespace {
constexpr int Width = 340, LeastWidth = 160, LargeWidth = 414, Margin = 20, ActionHeight = 44, RingMargin = 4;
constexpr int MaximumImageHeight = 160;

class Panel : public QWidget {
public:
    /// What it holds has another height, such as when the desktop's texts grow.
    std::function<void()> changed;

protected:
    // A part that calls updateGeometry() makes Qt send its parent a layout request. That is how a
    // new height from measure() gets here and on to the preferred size.
    bool event(QEvent *event) override {
        const bool isDone = QWidget::event(event);
        if (event->type() == QEvent::LayoutRequest && changed)
            changed();
        return isDone;
    }
    void paintEvent(QPaintEvent *) override {
        QPainter(this).fillRect(rect(), Theme::color(Theme::Color::Background));
    }
};

/// As high as what it holds; where there is less room, that scrolls.
class ScrollingPart : public QScrollArea {
public:
    // The content must already have a layout, because measure() reads it at once.
    ScrollingPart(QWidget *content, int width)
        : m_width(width) {
        setFrameShape(QFrame::NoFrame);
        setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        setWidgetResizable(true);
        setWidget(content);
        // setWidget() turns the content's background filling on, so it can only be turned off
        // afterwards.
        content->setAutoFillBackground(false);
        viewport()->setAutoFillBackground(false);
        setFocusPolicy(Qt::NoFocus);
        new ScrollIndicator(this);
        QScroller::grabGesture(viewport(), QScroller::TouchGesture);
        measure();
        // The keyboard scrolls a text that is too long.
        connect(verticalScrollBar(), &QScrollBar::rangeChanged, this, [this](int, int maximum) {
            placeFade();
            const auto children = widget()->findChildren<QWidget *>();
            // The part takes Tab itself only while there is something to scroll and nothing inside
            // takes it. Otherwise the focus moves through the controls, and the part scrolls after
            // it.
            const bool hasControls = std::any_of(children.begin(), children.end(),
                [](const QWidget *child) { return child->focusPolicy() & Qt::TabFocus; });
            setFocusPolicy(maximum > 0 && !hasControls ? Qt::TabFocus : Qt::NoFocus);
        });
        connect(verticalScrollBar(), &QScrollBar::valueChanged, this, [this] { placeFade(); });
        connect(qApp, &QApplication::focusChanged, this, [this](QWidget *, QWidget *now) {
            if (now && widget()->isAncestorOf(now))
                ensureWidgetVisible(now, 0, 0);
        });
    }
    QSize sizeHint() const override { return {m_width, m_height}; }

protected:
    void resizeEvent(QResizeEvent *event) override {
        QScrollArea::resizeEvent(event);
        placeFade();
    }
    // QScrollArea has watched its widget since setWidget(), so no filter needs to be installed
    // here.
    bool eventFilter(QObject *watched, QEvent *event) override {
        if (watched == widget() && event->type() == QEvent::LayoutRequest)
            measure();
        return QScrollArea::eventFilter(watched, event);
    }

private:
    void measure() {
        const auto *layout = widget()->layout();
        // Wrapped labels get higher as they get narrower, so their height is asked for at the
        // fixed width.
        const int height = layout->hasHeightForWidth() ? layout->totalHeightForWidth(m_width)
                                                       : layout->totalSizeHint().height();
        // An unchanged height ends here, or each layout request would cause another.
        if (std::exchange(m_height, height) == height)
            return;
        // A content 500 high may shrink to 44 and scroll; one that is 30 high stays at 30, without
        // empty room below it.
        setMinimumHeight(std::min(height, ActionHeight));
        setMaximumHeight(height);
        updateGeometry();
    }

    // Shows that there is more.
    void placeFade() {
        m_fade->setVisible(verticalScrollBar()->value() < verticalScrollBar()->maximum());
        m_fade->setGeometry(0, height() - Fade::Height, width(), Fade::Height);
    }

    const int m_width;
    int m_height = 0;
    Fade *const m_fade = new Fade(this, Theme::Color::Background);
};

QLabel *makeLabel(const QString &text, const QFont &font, QPalette::ColorRole color) {
    auto *label = new QLabel(text);
    // Otherwise QLabel would guess, and show a message that looks like markup as rich text.
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    label->setAlignment(Qt::AlignHCenter | Qt::AlignTop);
    label->setFont(font);
    label->setForegroundRole(color);
    return label;
}
} // namespace

void AlertAction::init(const QString &title, Style style, Handler handler) {
    m_title = title;
    m_style = style;
    m_handler = std::move(handler);
}

void AlertAction::setEnabled(bool isEnabled) {
    ChangeScope change(this, enabledKey);
    m_isEnabled = isEnabled;
}

void AlertController::init(const QString &title, const QString &message, Style style) {
    setTitle(title);
    m_message = message;
    m_style = style;
}

void AlertController::addTextField(const std::function<void(TextField *)> &configure) {
    // Fields need an owner before there is a view: if the alert is never loaded, they are deleted
    // with this one.
    if (!m_fieldOwner)
        m_fieldOwner = std::make_unique<QWidget>();
    auto *field = new TextField(m_fieldOwner.get());
    field->setGround(true);
    field->setFont(Theme::font(Theme::TextStyle::MessageText));
    m_textFields << field;
    if (configure)
        configure(field);
}

// The first action of the Cancel style, else a lone action of whatever style, so that an alert
// with a single button can be left by Escape too. Several actions without a Cancel give null.
std::shared_ptr<AlertAction> AlertController::cancelAction() const {
    for (const auto &action : m_actions) {
        if (action->style() == AlertAction::Style::Cancel)
            return action;
    }
    return m_actions.size() == 1 ? m_actions.front() : nullptr;
}

void AlertController::setTitleView(QWidget *titleView) {
    if (!m_fieldOwner)
        m_fieldOwner = std::make_unique<QWidget>();
    titleView->setParent(m_fieldOwner.get());
    // One without a wish of its own keeps the size that it came with.
    if (!titleView->sizeHint().isValid())
        titleView->setMinimumHeight(std::max(titleView->minimumHeight(), titleView->height()));
    m_titleView = titleView;
}

// The caller owns the result. A head that stays empty is deleted, and loadView() takes null as a
// reason for a smaller top margin. Spacing is added only when something already stands above.
QWidget *AlertController::makeHead() {
    auto head = std::make_unique<QWidget>();
    auto *column = new QVBoxLayout(head.get());
    column->setContentsMargins({});
    column->setSpacing(0);
    if (m_titleView) {
        column->addWidget(m_titleView);
        // Changing a widget's parent hides it, which setTitleView() has done.
        m_titleView->show();
        return head.release();
    }
    if (!title().isEmpty())
        column->addWidget(makeLabel(title(), Theme::font(18, QFont::DemiBold), QPalette::WindowText));
    if (!m_image.isNull()) {
        const QSize room(Width - 2 * Margin, MaximumImageHeight);
        QSize size = m_image.size();
        // Pictures are only made smaller, never larger: the room is 300 by 160, so 600 by 400
        // becomes 240 by 160, while 100 by 50 stays.
        if (size.width() > room.width() || size.height() > room.height())
            size.scale(room, Qt::KeepAspectRatio);
        // Twice the pixels at a ratio of 2 keep the size but look sharp on dense screens: 240 by
        // 160 is drawn from 480 by 320.
        QPixmap picture =
            QPixmap::fromImage(m_image.scaled(size * 2, Qt::KeepAspectRatio, Qt::SmoothTransformation));
        picture.setDevicePixelRatio(2);
        auto *label = new QLabel;
        label->setPixmap(picture);
        label->setAlignment(Qt::AlignCenter);
        if (column->count() > 0)
            column->addSpacing(12);
        column->addWidget(label);
    }
    if (!m_message.isEmpty()) {
        if (column->count() > 0)
            column->addSpacing(9);
        column->addWidget(makeLabel(m_message, Theme::font(15), QPalette::PlaceholderText));
    }
    for (auto *field : m_textFields) {
        if (column->count() > 0)
            column->addSpacing(12);
        column->addWidget(field);
        QObject::connect(field, &QLineEdit::returnPressed, head.get(), [this] {
            // Return takes the first action of the Default style. If that one is disabled,
            // choose() refuses it and no later one is tried.
            for (const auto &action : m_actions) {
                if (action->style() == AlertAction::Style::Default)
                    return choose(action);
            }
        });
    }
    return column->count() > 0 ? head.release() : nullptr;
}

QWidget *AlertController::makeButton(const std::shared_ptr<AlertAction> &action) {
    const bool isRed = action->style() == AlertAction::Style::Destructive;
    auto *button = new Button(action->title(), isRed ? Button::Look::Red : Button::Look::Quiet);
    button->setFont(Theme::font(Theme::TextStyle::Value));
    button->setDrawnHeight(ActionHeight);
    button->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    button->addHandler(Control::PrimaryAction, [this, action] { choose(action); });
    observeFor(button, action, AlertAction::enabledKey,
        [button, action](const Change &) { button->setEnabled(action->isEnabled()); });
    // This holds only until loadView() prefers the first text field, where there is one and no
    // title view.
    if (action == cancelAction())
        m_firstFocus = button;
    return button;
}

QWidget *AlertController::loadView() {
    auto *panel = new Panel;
    auto *column = new QVBoxLayout(panel);
    column->setSpacing(0);
    const QWidget *window = Window::keyWindow();
    // Shorter texts are lower.
    const bool isLow = window && window->height() < Theme::CompactHeight;
    // The window's width less its margins, but at least 160 and at most 340, or 414 for a title
    // view and in a low window, where longer lines save height. Without a key window it starts
    // from 340.
    const int width = std::clamp(window ? window->width() - 2 * Theme::OuterMargin : Width, LeastWidth,
        m_titleView || isLow ? LargeWidth : Width);
    // Buttons reach a little beyond their grounds.
    const int side = Margin - RingMargin, end = Margin - 2 * RingMargin;
    auto *head = makeHead();
    column->setContentsMargins(side, head ? Margin + (isLow ? 0 : 4) : end, side, end);
    if (head) {
        column->addWidget(new ScrollingPart(head, width - 2 * side));
        column->addSpacing(Margin + 2 - RingMargin);
    }

    // Two answers stand side by side, Cancel on the left. More, or longer ones, stand below each other, and
    // Cancel stays in view at the end.
    constexpr int RowGap = 4;
    bool isRow = m_actions.size() == 2 && m_style == Style::Alert && !m_titleView;
    QList<QWidget *> answers, cancels;
    for (const auto &action : m_actions) {
        auto *button = makeButton(action);
        (action->style() == AlertAction::Style::Cancel ? cancels : answers) << button;
        // At a width of 340 each button may take (340 - 32 - 4) / 2 = 152. One that wants more
        // puts both below each other.
        isRow = isRow && button->sizeHint().width() <= (width - 2 * side - RowGap) / 2;
    }
    // The ring margins of two neighbours already take 8 of the 12 between their grounds.
    constexpr int Gap = 12 - 2 * RingMargin;
    if (isRow) {
        auto *row = new QHBoxLayout;
        row->setSpacing(RowGap);
        for (auto *button : cancels + answers)
            row->addWidget(button, 1);
        column->addLayout(row);
    } else {
        if (!answers.isEmpty()) {
            auto *list = new QWidget;
            auto *rows = new QVBoxLayout(list);
            rows->setContentsMargins({});
            rows->setSpacing(Gap);
            for (auto *button : answers)
                rows->addWidget(button);
            column->addWidget(new ScrollingPart(list, width - 2 * side));
        }
        for (auto *button : cancels) {
            if (!answers.isEmpty() || button != cancels.front())
                column->addSpacing(Gap);
            column->addWidget(button);
        }
    }
    if (!m_textFields.isEmpty() && !m_titleView)
        m_firstFocus = m_textFields.front();
    panel->changed = whileAlive(this, [column, width](AlertController &self) {
        self.setPreferredContentSize({width, column->sizeHint().height()});
    });
    // The first size is set by hand; later ones follow the panel's layout requests.
    panel->changed();
    return panel;
}

void AlertController::preparePresentation(Presentation &presentation) {
    presentation.setStyle(m_style == Style::ActionSheet || m_titleView ? Presentation::Style::Choice
                                                                       : Presentation::Style::Alert);
    // An alert without a title view refuses to be ended from outside. The wish becomes the choice
    // of Cancel, which dismisses it and calls the handler; if cancelAction() finds none, the alert
    // stays.
    presentation.setShouldEnd([this] {
        if (m_titleView)
            return true;
        if (const auto cancel = cancelAction())
            choose(cancel);
        return false;
    });
}

void AlertController::viewWillAppear(bool animated) {
    ViewController::viewWillAppear(animated);
    if (!m_firstFocus)
        return;
    // Taking the focus in the middle of typing would send the next keys to the alert, where a
    // space could press a button.
    if (!Typing::isGoingOn()) {
        m_firstFocus->setFocus(Qt::OtherFocusReason);
        return;
    }
    // The guarded pointer is copied, because the alert and its widgets may be gone when the pause
    // comes.
    Typing::afterPause([first = m_firstFocus] {
        if (!first)
            return;
        // What was typed stays in its field, which is only interrupted.
        first->setFocus(Qt::PopupFocusReason);
        if (auto *control = dynamic_cast<Control *>(first.data()))
            control->setShowsFocus(true);
    });
}

void AlertController::choose(const std::shared_ptr<AlertAction> &action) {
    // A press while the alert is already closing is dropped, or a second handler would run.
    if (!action->isEnabled() || presentation()->isEnding())
        return;
    if (m_titleView && action->preventsDismissal()) {
        if (action->handler())
            action->handler()(action);
        return;
    }
    // The closure holds the action itself and nothing of the controller, which need not outlive
    // the closing.
    dismiss(true, [action] {
        if (action->handler())
            action->handler()(action);
    });
}
