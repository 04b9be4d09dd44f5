/*
 * Stacks a date picker and a count-down picker under a bar with Cancel and Done, shows one of them
 * at a time, and slides the panel along the lower edge of a container. One flag decides which
 * picker is visible and what Done reports. The buttons only tell the delegate, so whoever
 * presented the panel has to call dismissAnimated afterwards.
 */
#include "InHouseLibrary/Interface/Controls/Pickers/KTUIDismissableDatePicker.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Controls/KTUISystemColors.h"
#include "Platform/Interface/Button.h"
#include "Platform/Interface/Window.h"

#include <QBoxLayout>
#include <QPainter>

#include <cmath>

KTUIDismissableDatePicker::KTUIDismissableDatePicker(QWidget *parent)
    : QWidget(parent)
    , m_datePicker(new KTUIDatePicker)
    , m_timerPicker(new KTUICountDownPicker) {
    auto *cancel = new Button(localizedText(u"CancelButtonTitle"_s));
    cancel->addHandler(Control::PrimaryAction, [this] { cancelAction(); });
    auto *done = new Button(localizedText(u"DoneButtonTitle"_s), Button::Look::Prominent);
    done->addHandler(Control::PrimaryAction, [this] { dismissAction(); });
    auto *bar = new QHBoxLayout;
    bar->setContentsMargins(12, 4, 12, 4);
    bar->addWidget(cancel);
    bar->addStretch();
    bar->addWidget(done);
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 8);
    column->setSpacing(0);
    column->addLayout(bar);
    column->addWidget(m_datePicker);
    column->addWidget(m_timerPicker);
    column->addStretch();
    // The column has made both pickers children of the panel, so without this both would appear
    // with it.
    setDisplayTimerPicker(false);
}

QSize KTUIDismissableDatePicker::sizeHint() const {
    return QWidget::sizeHint().expandedTo({344, 0});
}

void KTUIDismissableDatePicker::setDisplayTimerPicker(bool displays) {
    m_displaysTimer = displays;
    m_datePicker->setVisible(!displays);
    m_timerPicker->setVisible(displays);
}

void KTUIDismissableDatePicker::setCountDownDuration(double seconds) {
    setDisplayTimerPicker(true);
    m_timerPicker->setCountDownDuration(seconds);
}

void KTUIDismissableDatePicker::cancelAction() {
    if (const auto delegate = m_delegate.lock())
        delegate->datePickerDidCancel(this);
}

void KTUIDismissableDatePicker::dismissAction() {
    // The locked pointer keeps the delegate alive until its call has returned.
    const auto delegate = m_delegate.lock();
    if (!delegate)
        return;
    if (m_displaysTimer)
        delegate->datePickerDidPickTimer(this, countDownDuration());
    else
        delegate->datePickerDidPickDate(this, m_datePicker->date());
}

void KTUIDismissableDatePicker::presentInWindow(QWidget *window, bool animated) {
    const auto *own = Window::around(window);
    // A screen presented over the window's first one would cover the panel, so the topmost one
    // takes it. Without one, the given widget does.
    const auto top = own ? own->topViewController() : nullptr;
    presentInView(top ? top->view() : window, animated);
}

void KTUIDismissableDatePicker::presentInView(QWidget *container, bool animated) {
    // Changing the parent hides a widget, so show() has to come after it.
    setParent(container);
    resize(container->width(), sizeHint().height());
    show();
    raise();
    // In a container 800 high, a panel of 300 goes from 800, just out of sight, to 500.
    slide(container->height(), container->height() - height(), animated);
}

void KTUIDismissableDatePicker::dismissAnimated(bool animated) {
    // Starts at y(), so a panel still on its way up turns back from where it is. Leaving the
    // container waits for the end of the slide; from then on no parent deletes the panel.
    if (QWidget *container = parentWidget())
        slide(y(), container->height(), animated, [this] {
            hide();
            setParent(nullptr);
        });
}

void KTUIDismissableDatePicker::slide(int from, int to, bool animated, std::function<void()> end) {
    m_animation = Animation::start(
        animated ? 0.3 : 0,
        [this, from, to](double way) { move(0, int(std::lround(from + way * (to - from)))); },
        std::move(end));
}

void KTUIDismissableDatePicker::paintEvent(QPaintEvent *) {
    QPainter(this).fillRect(rect(), KTUISystemColors::systemBackgroundColor());
}
