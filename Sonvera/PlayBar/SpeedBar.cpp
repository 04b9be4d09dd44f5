#include "Sonvera/PlayBar/SpeedBar.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Controls/KTUIPopupView.h"
#include "Platform/Interface/Button.h"
#include "Sonvera/PlayBar/SpeedSlider.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QMenu>
#include <QStyle>

#include <cmath>
#include <set>

namespace {
constexpr QSize BalloonSliderSize(280, Theme::TouchSize);
} // namespace

SpeedBar::SpeedBar(const RecordingAudioManager::Pointer &coordinator, QWidget *parent)
    : QWidget(parent)
    , m_coordinator(coordinator)
    , m_button(new Button({}, Button::Look::Quiet, this))
    , m_slider(makeSlider(this)) {
    m_button->setDrawnHeight(Theme::TouchSize);
    m_button->setFont(Theme::font(15, QFont::DemiBold));
    m_button->addHandler(Control::PrimaryAction, [this] { openBalloon(); });
    m_slider->hide();
    showState();
}

SpeedBar::~SpeedBar() {
    delete m_balloon;
}

SpeedSlider *SpeedBar::makeSlider(QWidget *parent) {
    auto *slider = new SpeedSlider(parent);
    slider->addHandler(Control::ValueChanged, [this, slider] {
        const double speed = std::round(slider->value() * 10) / 10;
        UserDefaults::setCustomPlaybackSpeed(speed);
        chooseSpeed(speed);
    });
    return slider;
}

void SpeedBar::chooseSpeed(double speed) {
    m_coordinator->setSpeedMultiplier(speed);
    showSpeed();
}

void SpeedBar::showSpeed() {
    const double speed = m_coordinator->speedMultiplier();
    if (std::exchange(m_shownSpeed, speed) == speed)
        return;
    const QString text = SpeedSlider::textForSpeed(speed);
    m_button->setTitle(text);
    m_button->setAccessibleName(localizedText("Property-Audio-PlaybackRate") + u' ' + text);
    m_slider->setValue(speed);
    if (m_balloonSlider)
        m_balloonSlider->setValue(speed);
}

void SpeedBar::showState() {
    setEnabled(m_coordinator->recording() && !m_coordinator->isOpenForRecording());
    if (!isEnabled() && m_balloon)
        m_balloon->hide();
    showSpeed();
}

void SpeedBar::setShowsSlider(bool shows) {
    if (std::exchange(m_showsSlider, shows) == shows)
        return;
    m_slider->setVisible(shows);
    m_button->setMenu(shows ? std::function([this](QMenu &menu) { fillMenu(menu); }) : nullptr);
    if (m_balloon)
        m_balloon->hide();
    layOut();
}

void SpeedBar::fillMenu(QMenu &menu) {
    std::set<double> speeds{1, 1.5, 2};
    if (const double kept = UserDefaults::customPlaybackSpeed(); kept > 0)
        speeds.insert(kept);
    for (const double speed : speeds) {
        auto *action =
            menu.addAction(SpeedSlider::textForSpeed(speed), this, [this, speed] { chooseSpeed(speed); });
        action->setCheckable(true);
        action->setChecked(speed == m_coordinator->speedMultiplier());
    }
}

void SpeedBar::contextMenuEvent(QContextMenuEvent *) {
    if (!isEnabled())
        return;
    m_button->setMenu([this](QMenu &menu) { fillMenu(menu); });
    m_button->openMenu();
    if (!m_showsSlider)
        m_button->setMenu(nullptr);
}

void SpeedBar::openBalloon() {
    if (!m_balloon) {
        m_balloon = new KTUIPopupView(window());
        m_balloonSlider = makeSlider(nullptr);
        m_balloonSlider->setMinimumSize(BalloonSliderSize);
        m_balloonSlider->setValue(m_shownSpeed);
        m_balloon->setContentView(m_balloonSlider);
        m_balloon->setPointingToView(m_button);
        m_balloon->setDismissOnTouchOutside(true);
    }
    m_balloon->animatePopupVisible(true);
    m_balloonSlider->setFocus(Qt::PopupFocusReason);
}

QSize SpeedBar::sizeHint() const {
    return {ButtonWidth + 2 * Margin, Theme::TouchSize + 2 * Margin};
}

void SpeedBar::layOut() {
    const QRect button({}, sizeHint());
    const int left = button.width() + Theme::OuterMargin - 2 * Margin;
    const QRect slider(left, Margin, width() - left, Theme::TouchSize);
    m_button->setGeometry(QStyle::visualRect(layoutDirection(), rect(), button));
    m_slider->setGeometry(QStyle::visualRect(layoutDirection(), rect(), slider));
}

void SpeedBar::resizeEvent(QResizeEvent *) {
    layOut();
}

void SpeedBar::hideEvent(QHideEvent *event) {
    QWidget::hideEvent(event);
    if (m_balloon)
        m_balloon->hide();
}
