#include "Platform/Interface/AlertController.h"

#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/ObservationAdaptor.h"
#include "Platform/Interface/TextField.h"

#include <QBoxLayout>
#include <QLabel>

const QString AlertAction::enabledKey = QStringLiteral("enabled");

namespace {
constexpr int Width = 340, Margin = 20, ActionHeight = 44, RingMargin = 4;
constexpr int MaximumImageHeight = 160;

class Panel : public QWidget {
protected:
    void paintEvent(QPaintEvent *) override {
        QPainter(this).fillRect(rect(), Theme::color(Theme::Color::Background));
    }
};

QLabel *makeLabel(const QString &text, const QFont &font, Theme::Color color) {
    auto *label = new QLabel(text);
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    label->setAlignment(Qt::AlignHCenter | Qt::AlignTop);
    label->setFont(font);
    QPalette palette = label->palette();
    palette.setColor(QPalette::WindowText, Theme::color(color));
    label->setPalette(palette);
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
    if (!m_fieldOwner)
        m_fieldOwner = std::make_unique<QWidget>();
    auto *field = new TextField(m_fieldOwner.get());
    field->setGround(true);
    field->setFont(Theme::font(Theme::TextStyle::MessageText));
    m_textFields << field;
    if (configure)
        configure(field);
}

std::shared_ptr<AlertAction> AlertController::cancelAction() const {
    for (const auto &action : m_actions) {
        if (action->style() == AlertAction::Style::Cancel)
            return action;
    }
    return m_actions.size() == 1 ? m_actions.front() : nullptr;
}

QWidget *AlertController::loadView() {
    auto *panel = new Panel;
    auto *column = new QVBoxLayout(panel);
    // Buttons reach a little beyond their grounds.
    column->setContentsMargins(Margin - RingMargin, Margin + 4, Margin - RingMargin, Margin - 2 * RingMargin);
    column->setSpacing(0);
    if (!title().isEmpty())
        column->addWidget(makeLabel(title(), Theme::font(18, QFont::DemiBold), Theme::Color::Label));
    if (!m_image.isNull()) {
        const QSize room(Width - 2 * Margin, MaximumImageHeight);
        QSize size = m_image.size();
        if (size.width() > room.width() || size.height() > room.height())
            size.scale(room, Qt::KeepAspectRatio);
        QPixmap picture =
            QPixmap::fromImage(m_image.scaled(size * 2, Qt::KeepAspectRatio, Qt::SmoothTransformation));
        picture.setDevicePixelRatio(2);
        auto *label = new QLabel;
        label->setPixmap(picture);
        label->setAlignment(Qt::AlignCenter);
        column->addSpacing(12);
        column->addWidget(label);
    }
    if (!m_message.isEmpty()) {
        column->addSpacing(title().isEmpty() ? 0 : 9);
        column->addWidget(makeLabel(m_message, Theme::font(15), Theme::Color::SecondaryLabel));
    }
    for (auto *field : m_textFields) {
        column->addSpacing(12);
        column->addWidget(field);
        QObject::connect(field, &QLineEdit::returnPressed, panel, [this] {
            for (const auto &action : m_actions) {
                if (action->style() == AlertAction::Style::Default)
                    return choose(action);
            }
        });
    }
    if (column->count() > 0)
        column->addSpacing(Margin + 2 - RingMargin);
    else
        column->setContentsMargins(
            Margin - RingMargin, Margin - 2 * RingMargin, Margin - RingMargin, Margin - 2 * RingMargin);

    // Two answers stand side by side; Cancel is the left one of two and the last one of more.
    auto actions = m_actions;
    const bool isRow = actions.size() == 2 && m_style == Style::Alert;
    std::stable_partition(actions.begin(), actions.end(),
        [isRow](const auto &action) { return (action->style() == AlertAction::Style::Cancel) == isRow; });
    auto *buttons = new QBoxLayout(isRow ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
    buttons->setSpacing(isRow ? 4 : 12 - 2 * RingMargin);
    for (const auto &action : actions) {
        const bool isRed = action->style() == AlertAction::Style::Destructive;
        auto *button = new Button(action->title(), isRed ? Button::Look::Red : Button::Look::Quiet);
        button->setFont(Theme::font(Theme::TextStyle::Value));
        button->setDrawnHeight(ActionHeight);
        button->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
        button->addHandler(Control::PrimaryAction, [this, action] { choose(action); });
        observeFor(button, action, AlertAction::enabledKey,
            [button, action](const Change &) { button->setEnabled(action->isEnabled()); });
        buttons->addWidget(button, 1);
        if (action == cancelAction())
            m_firstFocus = button;
    }
    column->addLayout(buttons);
    if (!m_textFields.isEmpty())
        m_firstFocus = m_textFields.front();
    const int height =
        column->hasHeightForWidth() ? column->heightForWidth(Width) : column->sizeHint().height();
    setPreferredContentSize({Width, height});
    return panel;
}

void AlertController::preparePresentation(Presentation &presentation) {
    presentation.setStyle(
        m_style == Style::ActionSheet ? Presentation::Style::Choice : Presentation::Style::Alert);
    presentation.setShouldEnd([this] {
        if (const auto cancel = cancelAction())
            choose(cancel);
        return false;
    });
}

void AlertController::viewWillAppear(bool animated) {
    ViewController::viewWillAppear(animated);
    if (m_firstFocus)
        m_firstFocus->setFocus(Qt::OtherFocusReason);
}

void AlertController::choose(const std::shared_ptr<AlertAction> &action) {
    if (!action->isEnabled() || presentation()->isEnding())
        return;
    dismiss(true, [action] {
        if (action->handler())
            action->handler()(action);
    });
}
