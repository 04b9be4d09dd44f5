#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Audio/AudioSessionWork.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QAccessible>

#include <algorithm>

namespace {
/// Of two clients' categories, the one that serves both.
QString merged(const QString &before, const QString &category) {
    const bool onlyPlays = before.isEmpty() || before == AudioCategory::Ambient ||
                           before == AudioCategory::SoloAmbient || before == AudioCategory::Playback;
    if (category == AudioCategory::PlayAndRecord || category == AudioCategory::MultiRoute)
        return category;
    if (category == AudioCategory::Record)
        return before.isEmpty() || before == category ? category : AudioCategory::PlayAndRecord;
    if (category != AudioCategory::Ambient && category != AudioCategory::SoloAmbient &&
        category != AudioCategory::Playback)
        return before;
    if (before == AudioCategory::Record)
        return AudioCategory::PlayAndRecord;
    const bool isStronger = category == AudioCategory::Playback ||
                            (category == AudioCategory::Ambient && before != AudioCategory::Playback);
    return before.isEmpty() || (onlyPlays && isStronger) ? category : before;
}

QString firstType(const QList<AudioPort> &ports) {
    return ports.isEmpty() ? QString() : ports.first().type;
}
} // namespace

/// Empty without clients.
QString AudioSessionManager::preferredSessionCategory() const {
    QString category;
    for (const Client &client : m_clients)
        category = merged(category, client.category);
    return category;
}

bool AudioSessionManager::isRecording() const {
    return std::ranges::any_of(m_clients,
        [](const Client &client) { return !client.isDefault && AudioCategory::records(client.category); });
}

bool AudioSessionManager::isScreenReaderRunning() const {
    return QAccessible::isActive();
}

/// Whether a screen reader speaks while somebody records: it must not be heard on the recording.
bool AudioSessionManager::isRecordingRead() const {
    if (!isScreenReaderRunning())
        return false;
    const QString preferred = preferredSessionCategory();
    return preferred == AudioCategory::PlayAndRecord || preferred == AudioCategory::Record;
}

void AudioSessionManager::updateSessionProperties() {
    QString category = preferredSessionCategory();
    if (category.isEmpty())
        return;
    if (category == AudioCategory::PlayAndRecord && !m_session->isInputAvailable())
        category = AudioCategory::Playback;
    if (category == AudioCategory::Playback) {
        // Some headsets can't play while they don't talk.
        const auto typeWith = [&](const QString &one) {
            return firstType(m_session->routeWith(one, AudioCategoryOption::AllowBluetooth).outputs);
        };
        if (typeWith(AudioCategory::PlayAndRecord) == AudioPortType::BluetoothHFP &&
            typeWith(AudioCategory::Playback) != AudioPortType::BluetoothA2DP) {
            sessionLogger()->info("Overriding session category to use Bluetooth HFP for playback");
            category = AudioCategory::PlayAndRecord;
        }
    }
    m_alwaysOutputToSpeaker = UserDefaults::isAlwaysOutputToSpeaker();
    if (category == AudioCategory::Record || m_alwaysOutputToSpeaker)
        category = AudioCategory::PlayAndRecord;
    const unsigned options = optionsFor(category);
    updateFiltersMode();
    if (!m_isConfigured || category != m_session->category() || options != m_session->categoryOptions()) {
        m_isConfigured = setCategory(category, options);
        if (!m_isConfigured) {
            if (m_session->isInputAvailable())
                setCategory(category, 0);
            else
                setCategory(AudioCategory::Playback, options) || setCategory(AudioCategory::Playback, 0);
        }
    }
    updateOverrideInputOutput();
    logSourcesIfNeeded();
    MainLoop::shared().post([self = sharedFrom(this)] { self->updateRouteDescriptionIfNeeded(); });
}

unsigned AudioSessionManager::optionsFor(const QString &category) const {
    using namespace AudioCategoryOption;
    unsigned options = UserDefaults::isAllowAudioMixing() ? MixWithOthers : 0;
    if (category != AudioCategory::PlayAndRecord)
        return options;
    if (isRecordingRead()) {
        options |= AllowBluetoothA2DP | AllowAirPlay;
        if (!m_alwaysOutputToSpeaker)
            options |= AllowBluetooth;
        if (m_session->inputNumberOfChannels() != 2)
            options |= DefaultToSpeaker;
        return options;
    }
    options |= DefaultToSpeaker;
    return m_alwaysOutputToSpeaker ? options : options | AllowBluetooth | AllowBluetoothA2DP | AllowAirPlay;
}

bool AudioSessionManager::setCategory(const QString &category, unsigned options) {
    Error error;
    if (!m_session->setCategory(category, options, &error)) {
        sessionLogger()->error("Error changing to category %@ (options %ld): %@", category, qint64(options),
            error.localizedDescription());
        return false;
    }
    sessionLogger()->info("Changed to category %@ (options %ld)", category, qint64(options));
    return true;
}

void AudioSessionManager::updateFiltersMode() {
    const bool isFiltered = UserDefaults::isAudioFiltersEnabled();
    const QString mode = isFiltered ? AudioMode::Default : AudioMode::Measurement;
    if (m_session->mode() == mode)
        return;
    Error error;
    if (m_session->setMode(mode, &error))
        sessionLogger()->info(isFiltered ? "Activating filters" : "Disabling filters");
    else
        sessionLogger()->error(
            isFiltered ? "Failed to activate filters: %@" : "Failed to disable filters: %@",
            error.localizedDescription());
}

bool AudioSessionManager::mustOutputToSpeaker() {
    m_alwaysOutputToSpeaker = UserDefaults::isAlwaysOutputToSpeaker();
    if (m_alwaysOutputToSpeaker)
        return true;
    // Asked of the route as it would be, or every other call would give the receiver back. Who has chosen the
    // receiver wants it.
    const QList<AudioPort> outputs =
        m_session->routeWith(m_session->category(), m_session->categoryOptions()).outputs;
    return firstType(outputs) == AudioPortType::BuiltInReceiver &&
           outputs.first().uid != m_session->preferredOutput();
}

void AudioSessionManager::updateOverrideInputOutput() {
    const bool overrides = mustOutputToSpeaker() && !isRecordingRead();
    Error error;
    if (m_session->overrideOutputToSpeaker(overrides, &error))
        sessionLogger()->info(overrides ? "Overriding output to internal speaker"
                                        : "Stopped overriding output to internal speaker");
    else
        sessionLogger()->error(overrides ? "Failed overriding output to internal speaker: %@"
                                         : "Failed stopping override of output to internal speaker: %@",
            error.localizedDescription());
    logSourcesIfNeeded();
}

void AudioSessionManager::updateActiveSessionProperties() {
    if (mustOutputToSpeaker() && isRecordingRead()) {
        const QList<AudioPort> inputs = m_session->availableInputs();
        const auto microphone = std::ranges::find(inputs, AudioPortType::BuiltInMic, &AudioPort::type);
        Error error;
        if (microphone == inputs.end())
            sessionLogger()->error("Cannot override input to internal mic: no internal mic detected");
        else if (m_session->setPreferredInput(microphone->uid, &error))
            sessionLogger()->info("Overriding input to internal mic");
        else
            sessionLogger()->error("Cannot override input to internal mic: %@", error.localizedDescription());
        logSourcesIfNeeded();
    }
    applyInputGain();
    if (m_isBuiltinStereoEnabled) {
        const StereoOrientation orientation = m_stereoOrientation;
        if (requestBuiltinStereoInput())
            updateBuiltinStereoOrientation(orientation);
    }
}
