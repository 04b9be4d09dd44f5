#include "Sonvera/MemoDetail/DetailViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "Platform/Interface/InterfaceText.h"
#include "Sonvera/MemoDetail/RecordingTimeView.h"

#include <QLabel>
#include <QVBoxLayout>

using Mode = RecordingAudioManager::Mode;

void DetailViewController::init(const RecordingAudioManager::Pointer &coordinator) {
    m_coordinator = coordinator;
    coordinator->setDelegate(sharedFrom(this));
    for (const QString &key : {RecordingAudioManager::recordingKey, RecordingAudioManager::runningKey,
             RecordingAudioManager::modeKey, RecordingAudioManager::positionKey})
        m_observations.push_back(coordinator->observe(key, [this](const Change &) { follow(); }));
    follow();
}

QWidget *DetailViewController::loadView() {
    auto *view = new QWidget;
    auto *layout = new QVBoxLayout(view);
    m_title = new QLabel;
    m_title->setAlignment(Qt::AlignCenter);
    m_title->setFont(Theme::font(Theme::TextStyle::MemoTitle));
    m_time = new RecordingTimeView;
    layout->addStretch();
    layout->addWidget(m_title);
    layout->addWidget(m_time);
    layout->addStretch();
    return view;
}

void DetailViewController::setRecording(const Recording::Pointer &recording, Mode mode) {
    if (m_coordinator->recording() != recording || m_coordinator->mode() != mode)
        m_coordinator->setRecording(recording, mode);
}

void DetailViewController::toggleRecording() {
    if (!m_recording)
        return;
    if (!isEditing())
        m_coordinator->setRecording(m_recording, Mode::RecordingMode);
    m_coordinator->toggleStartPause();
}

bool DetailViewController::isRecordingOrWaitingForActivation() const {
    return isEditing() && m_coordinator->isRunning();
}

void DetailViewController::finishRecording() {
    if (isEditing())
        m_coordinator->setRecording(m_recording, Mode::PlayingMode);
}

void DetailViewController::follow() {
    m_recording = m_coordinator->recording();
    const bool isOpen = m_recording && m_coordinator->mode() == Mode::RecordingMode;
    if (isOpen != isEditing())
        setEditing(isOpen, true);
    update();
}

void DetailViewController::update() {
    const bool isRunning = isRecordingOrWaitingForActivation();
    const auto &item = navigationItem();
    item->setTitle(!m_recording                  ? QString()
                   : !isEditing()                ? localizedText(u"Detail-Memo"_qs)
                   : isRunning                   ? localizedText(u"Detail-Recording"_qs)
                   : m_recording->duration() > 0 ? localizedText(u"Detail-Paused"_qs)
                                                 : localizedText(u"Detail-NewMemo"_qs));
    item->setRed(isRunning);
    item->setHidesBackButton(isEditing());
    if (isEditing() == item->rightItems().isEmpty()) {
        BarButtonItems items;
        if (isEditing())
            items << make<BarButtonItem>(
                interfaceText("DoneButtonTitle"), [this] { finishRecording(); }, BarButtonItem::Style::Done);
        item->setRightItems(items);
    }
    if (!isViewLoaded())
        view();
    m_title->setText(m_recording ? m_recording->title() : localizedText(u"Detail-NoMemo"_qs));
    m_time->setVisible(m_recording != nullptr);
    m_time->setSeconds(isEditing() ? m_coordinator->position() : m_coordinator->duration());
}

void DetailViewController::recordingAudioManagerWillSplitRecording(
    RecordingAudioManager *, const Recording::Pointer &) {
    // The change of the coordinator's memo follows.
}

void DetailViewController::recordingAudioManagerErrorDidOccur(RecordingAudioManager *, const Error &error) {
    KTUIAlertControllerManager::infoAlertControllerWithTitle(
        error.localizedDescription(), error.userInfo().value(RecoverySuggestionKey).toString())
        ->tryPresentInKeyWindow();
}
