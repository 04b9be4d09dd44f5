/*
 * Sets a spin box between two buttons that step it by one, and paints the ground and the focus
 * ring behind it. A filter on the box and its inner line edit repaints the ring, keeps the wheel
 * from changing a box without the keyboard, and selects text after a press. The box needs its
 * accessible name beforehand, as the buttons' names are built from it once.
 */
#include "InHouseLibrary/Interface/Controls/Pickers/PickerField.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Interface/Button.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Kernel/MainLoop.h"

#include <QBoxLayout>
#include <QDateTimeEdit>
#include <QEvent>
#include <QLineEdit>
#include <QPointer>

PickerField::PickerField(QAbstractSpinBox *box, Qt::Orientation orientation)
    : m_box(box) {
    const bool isVertical = orientation == Qt::Vertical;
    box->setButtonSymbols(QAbstractSpinBox::NoButtons);
    box->setFrame(false);
    box->setAlignment(Qt::AlignCenter);
    box->setFont(Theme::font(isVertical ? 24 : 17));
    box->setFixedHeight(Theme::ButtonHeight);
    // Measured in the font set above, so it has to come after setFont.
    box->setMinimumWidth(box->fontMetrics().horizontalAdvance(isVertical ? "000" : "00:00 PM") + 16);
    box->setFocusPolicy(Qt::StrongFocus);
    // A press on the buttons doesn't end typing there: a phone's keyboard would go, and all move away from
    // under the finger.
    setFocusProxy(box);
    // Presses on the text reach the inner line edit and not the box, so both are watched.
    box->installEventFilter(this);
    if (auto *text = box->findChild<QLineEdit *>())
        text->installEventFilter(this);
    // The ground is painted here.
    QPalette palette = box->palette();
    palette.setColor(QPalette::Base, Qt::transparent);
    box->setPalette(palette);

    const auto step = [this](const char *icon, const QString &name, int steps) {
        auto *button = Button::withIcon(icon, name + ": " + m_box->accessibleName());
        button->setFocusPolicy(Qt::NoFocus); // The arrow keys do the same.
        button->addHandler(Control::PrimaryAction, [this, steps] { m_box->stepBy(steps); });
        return button;
    };
    auto *more = step(isVertical ? "chevron-up" : "plus", localizedText(u"PickerMore"_s), 1);
    auto *less = step(isVertical ? "chevron-down" : "minus", localizedText(u"PickerLess"_s), -1);
    auto *layout = new QBoxLayout(isVertical ? QBoxLayout::TopToBottom : QBoxLayout::LeftToRight, this);
    layout->setContentsMargins(4, 4, 4, 4);
    layout->setSpacing(4);
    // One above the other, the button for more comes first; side by side, it comes last.
    layout->addWidget(isVertical ? more : less, 0, Qt::AlignCenter);
    layout->addWidget(box);
    layout->addWidget(isVertical ? less : more, 0, Qt::AlignCenter);
}

void PickerField::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    const QRectF ground = m_box->geometry();
    fillRounded(painter, ground, Theme::ButtonRadius, Theme::color(Theme::Color::Fill));
    if (m_box->hasFocus())
        drawFocusRing(painter, ground, Theme::ButtonRadius);
}

bool PickerField::eventFilter(QObject *watched, QEvent *event) {
    // The ring is painted by this widget, not by the box, so a change of focus has to repaint it
    // here.
    if (event->type() == QEvent::FocusIn || event->type() == QEvent::FocusOut)
        update();
    // Who scrolls past it doesn't mean it.
    if (event->type() == QEvent::Wheel && !m_box->hasFocus()) {
        // Returning true keeps the event from the box; ignoring it lets it go on to the parents,
        // such as a list that scrolls.
        event->ignore();
        return true;
    }
    // A full field would refuse what is typed next.
    if (event->type() == QEvent::MouseButtonRelease)
        MainLoop::shared().post([box = QPointer(m_box)] {
            // Runs after the box has handled the release, which could otherwise undo the
            // selection; the box may be gone by then. With the cursor in the minutes of 10:45,
            // only 45 is selected, and typing replaces just that. In other boxes, a selection the
            // user has made stays.
            const auto *text = box ? box->findChild<QLineEdit *>() : nullptr;
            if (auto *time = qobject_cast<QDateTimeEdit *>(box.data()))
                time->setSelectedSection(time->currentSection());
            else if (text && !text->hasSelectedText())
                box->selectAll();
        });
    return QWidget::eventFilter(watched, event);
}
