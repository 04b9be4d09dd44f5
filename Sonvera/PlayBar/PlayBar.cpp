#include "Sonvera/PlayBar/PlayBar.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Controls/KTUISliderWithMarks.h"
#include "Platform/Interface/ObservationAdaptor.h"
#include "Sonvera/Navigation/RootScreens.h"
#include "Sonvera/PlayBar/RoundButton.h"

#include <QPainter>

namespace {
constexpr int Height = 72;
} // namespace

PlayBar::PlayBar(const RecordingAudioManager::Pointer &coordinator, QWidget *parent)
    : QWidget(parent)
    , m_coordinator(coordinator)
    , m_button(new RoundButton(this))
    , m_slider(new KTUISliderWithMarks(this)) {
    m_button->addHandler(Control::PrimaryAction, [this] {
        if (m_coordinator->mode() == RecordingAudioManager::PlayingMode)
            m_coordinator->toggleStartPause();
        else if (auto *screens = RootScreens::shared())
            screens->toggleRecording();
    });
    m_slider->setScrubbingEnabled(true);
    m_slider->setValueFormatterType(KTUIScrubbingSlider::Duration);
    m_slider->setLabelConfigurations({SliderLabelValue | SliderLabelLeading | SliderLabelBeside,
        SliderLabelRemaining | SliderLabelTrailing | SliderLabelBeside});
    m_slider->addHandler(Control::ValueChanged, [this] { m_coordinator->setPosition(m_slider->value()); });
    for (const QString &key : {RecordingAudioManager::recordingKey, RecordingAudioManager::runningKey,
             RecordingAudioManager::modeKey})
        observeFor(this, m_coordinator, key, [this](const Change &) { showState(); });
    observeFor(this, m_coordinator, RecordingAudioManager::positionKey,
        [this](const Change &) { updatePosition(); });
}

void PlayBar::showState() {
    const auto &recording = m_coordinator->recording();
    const bool isRecording = m_coordinator->mode() == RecordingAudioManager::RecordingMode;
    const bool isRunning = m_coordinator->isRunning();
    const QString icon = isRunning ? u"pause-fill"_qs : isRecording ? u"mic-fill"_qs : u"play-fill"_qs;
    m_button->show(icon,
        isRunning     ? localizedText("PauseButtonTitle")
        : isRecording ? localizedText("RecordButtonTitle")
                      : localizedText("PlayButtonTitle"),
        isRecording);
    m_button->setEnabled(recording != nullptr);
    m_slider->setEnabled(recording != nullptr);
    m_slider->setMarks(recording ? recording->bookmarks() : nullptr);
    updatePosition();
}

void PlayBar::updatePosition() {
    m_slider->setRange(0, m_coordinator->duration());
    m_slider->setValue(m_coordinator->position());
}

int PlayBar::heightForWidth(int) const {
    return Height;
}

void PlayBar::resizeEvent(QResizeEvent *) {
    const QSize button = m_button->sizeHint();
    m_button->setGeometry({{Theme::OuterMargin, (height() - button.height()) / 2}, button});
    const int left = m_button->geometry().right() + Theme::OuterMargin;
    m_slider->setGeometry(
        left, (height() - Theme::TouchSize) / 2, width() - left - Theme::OuterMargin, Theme::TouchSize);
}

void PlayBar::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    painter.fillRect(rect(), Theme::color(Theme::Color::Background));
    painter.fillRect(0, 0, width(), 1, Theme::color(Theme::Color::Separator));
}
