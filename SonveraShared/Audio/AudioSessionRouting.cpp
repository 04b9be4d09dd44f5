#include "Platform/Interface/ViewController.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Audio/AudioSessionWork.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QScreen>
#include <QWidget>

#include <algorithm>
#include <cmath>

namespace {
const QString routeDescriptionKey = u"routeDescription"_s;

AudioSessionAudioSource::Pointer firstOf(const AudioSessionAudioSource::List &sources) {
    return sources.isEmpty() ? nullptr : sources.first();
}

QString titleOf(const AudioSessionAudioSource::Pointer &source) {
    return source && !source->title().isEmpty() ? source->title() : u"-"_s;
}

QString summaryOf(const QList<AudioPort> &ports) {
    QStringList texts;
    for (const auto &source : AudioSessionAudioSource::activeAudioSourcesForPorts(ports)) {
        if (!source->title().isEmpty())
            texts << u"%1 (%2)"_s.arg(source->title(), source->portID());
    }
    return texts.join(u',');
}

const AudioDataSource *frontOf(const AudioPort &port) {
    const auto found =
        std::ranges::find(port.dataSources, AudioOrientation::Front, &AudioDataSource::orientation);
    return found == port.dataSources.end() ? nullptr : &*found;
}

const AudioDataSource *sourceOf(const AudioPort &port, std::optional<qint64> id) {
    const auto found = std::ranges::find(port.dataSources, id, &AudioDataSource::id);
    return found == port.dataSources.end() ? nullptr : &*found;
}

bool canBeStereo(const AudioDataSource *source) {
    return source && source->polarPatterns.contains(AudioPolarPattern::Stereo);
}
} // namespace

void AudioSessionManager::updateRouteDescriptionIfNeeded() {
    const AudioRoute route = m_session->currentRoute();
    const auto available = AudioSessionAudioSource::audioSourcesForPorts(m_session->availableInputs());
    const ChangeScope change(this, routeDescriptionKey);
    const std::lock_guard lock(monitor());
    m_inputSource = firstOf(AudioSessionAudioSource::activeAudioSourcesForPorts(route.inputs));
    m_outputSource = firstOf(AudioSessionAudioSource::activeAudioSourcesForPorts(route.outputs));
    m_routeDescription = outputRouteDescription() + u" / "_s + inputRouteDescription();
    m_availableInputs = available;
    m_availableOutputs = AudioSessionAudioSource::audioSourcesForPorts(route.outputs);
}

QVariant AudioSessionManager::valueForKey(const QString &key) const {
    return key == routeDescriptionKey ? routeDescription() : Object::valueForKey(key);
}

QString AudioSessionManager::routeDescription() const {
    const std::lock_guard lock(monitor());
    return m_routeDescription;
}

AudioSessionAudioSource::Pointer AudioSessionManager::inputAudioSource() const {
    const std::lock_guard lock(monitor());
    return m_inputSource;
}

AudioSessionAudioSource::Pointer AudioSessionManager::outputAudioSource() const {
    const std::lock_guard lock(monitor());
    return m_outputSource;
}

AudioSessionAudioSource::List AudioSessionManager::availableInputs() const {
    const std::lock_guard lock(monitor());
    return m_availableInputs;
}

AudioSessionAudioSource::List AudioSessionManager::availableOutputs() const {
    const std::lock_guard lock(monitor());
    return m_availableOutputs;
}

QString AudioSessionManager::inputRouteDescription() const {
    return titleOf(inputAudioSource());
}

QString AudioSessionManager::outputRouteDescription() const {
    return titleOf(outputAudioSource());
}

QString AudioSessionManager::inputRouteUID() const {
    const QList<AudioPort> inputs = m_session->currentRoute().inputs;
    return inputs.isEmpty() ? QString() : inputs.first().uid;
}

// These only look: a change of category would be heard by whoever plays or records.

AudioSessionAudioSource::List AudioSessionManager::allAvailableInputs() const {
    return AudioSessionAudioSource::audioSourcesForPorts(m_session->ports(AudioDevices::Direction::Input));
}

AudioSessionAudioSource::Pointer AudioSessionManager::inputForSetting(
    const AudioSessionAudioSource::Pointer &source) const {
    if (!m_session->arePortsKnown())
        return source;
    const QList<AudioPort> inputs = m_session->inputsWith(optionsFor(AudioCategory::PlayAndRecord));
    if (inputs.isEmpty() || (source && std::ranges::count(inputs, source->portID(), &AudioPort::uid)))
        return source;
    return AudioSessionAudioSource::activeAudioSourcesForPorts({inputs.first()}).first();
}

bool AudioSessionManager::detectBluetoothHeadset() const {
    using namespace AudioCategoryOption;
    const AudioRoute route = m_session->routeWith(
        AudioCategory::PlayAndRecord, DefaultToSpeaker | AllowBluetooth | AllowBluetoothA2DP | AllowAirPlay);
    const bool isDetected = std::ranges::any_of(route.outputs, [](const AudioPort &port) {
        return port.type == AudioPortType::BluetoothHFP || port.type == AudioPortType::BluetoothA2DP ||
               port.type == AudioPortType::BluetoothLE;
    });
    sessionLogger()->info("Bluetooth headset %@", isDetected ? "detected" : "not detected");
    return isDetected;
}

bool AudioSessionManager::setInputAudioSource(const AudioSessionAudioSource &source, Error *error) {
    if (!std::ranges::count(
            m_session->ports(AudioDevices::Direction::Input), source.portID(), &AudioPort::uid))
        return false;
    Error failure;
    bool isSet = m_session->setPreferredInput(source.portID(), &failure);
    if (!isSet) {
        sessionLogger()->error(
            "Error setting preferred input %@: %@", source.title(), failure.localizedDescription());
    } else if (source.dataSourceID()) {
        isSet =
            std::ranges::count(m_session->inputDataSources(), *source.dataSourceID(), &AudioDataSource::id) &&
            m_session->setInputDataSource(*source.dataSourceID(), &failure);
        if (failure)
            sessionLogger()->error(
                "Error setting input data source %@: %@", source.title(), failure.localizedDescription());
    }
    if (isSet) {
        sessionLogger()->info("Set preferred input and data source: %@", source.title());
        logSourcesIfNeeded();
    }
    updateRouteDescriptionIfNeeded();
    return isSet || (failure && fail(error, failure));
}

bool AudioSessionManager::setOutputAudioSource(const AudioSessionAudioSource &source, Error *error) {
    if (!std::ranges::count(m_session->currentRoute().outputs, source.portID(), &AudioPort::uid))
        return false;
    Error failure;
    const bool isSet =
        !source.dataSourceID() ||
        (std::ranges::count(m_session->outputDataSources(), *source.dataSourceID(), &AudioDataSource::id) &&
            m_session->setOutputDataSource(*source.dataSourceID(), &failure));
    if (isSet) {
        sessionLogger()->info("Set preferred output and data source: %@", source.title());
        logSourcesIfNeeded();
    } else if (failure) {
        sessionLogger()->error(
            "Error setting output data source %@: %@", source.title(), failure.localizedDescription());
    }
    updateRouteDescriptionIfNeeded();
    return isSet || (failure && fail(error, failure));
}

namespace {
/// Null for the system's.
AudioSessionAudioSource::Pointer inputOfSettings() {
    const QByteArray stored = UserDefaults::defaultInputAudioSource();
    return stored.isEmpty() ? nullptr
                            : objectOf<AudioSessionAudioSource>(
                                  KeyedArchive::unarchive(stored, {u"AudioSessionAudioSource"_s}));
}
} // namespace

bool AudioSessionManager::isInputMissing() const {
    const auto source = inputOfSettings();
    return source && std::ranges::none_of(allAvailableInputs(),
                         [&](const auto &one) { return one->portID() == source->portID(); });
}

void AudioSessionManager::updateInputSource() {
    const auto source = inputOfSettings();
    m_lacksInput = isInputMissing();
    if (!source && !m_session->preferredInput().isEmpty()) {
        m_session->setPreferredInput({});
        updateRouteDescriptionIfNeeded();
    }
    const auto current = inputAudioSource();
    // The system's choice changes.
    const bool isChosen =
        current && source && source->isEqual(*current) && m_session->preferredInput() == source->portID();
    if (!source || isChosen)
        return;
    audioWillStart(source.get(), AudioCategory::PlayAndRecord, true);
    setInputAudioSource(*source);
    audioDidStop(source.get());
}

void AudioSessionManager::useArrivedInputSource() {
    if (!m_lacksInput)
        return;
    if (!isInputMissing())
        updateInputSource();
    else if (m_session->preferredInput() == inputOfSettings()->portID())
        m_session->setPreferredInput({});
}

float AudioSessionManager::inputGain() const {
    const std::lock_guard lock(monitor());
    const float level = m_session->inputGain();
    return isRecording() ? level : UserDefaults::inputGains().value(inputRouteUID(), level).toFloat();
}

void AudioSessionManager::setInputGain(float gain) {
    const Work work(*this);
    const QString uid = inputRouteUID();
    if (uid.isEmpty())
        return;
    QVariantMap gains = UserDefaults::inputGains();
    gains.insert(uid, gain);
    UserDefaults::setInputGains(gains);
    m_recordedInput.clear();
    applyInputGain();
}

void AudioSessionManager::applyInputGain() {
    const Work work(*this);
    const QString uid = inputRouteUID();
    const QVariant gain = UserDefaults::inputGains().value(uid);
    const float level = m_session->inputGain();
    const bool differs = gain.isValid() && m_session->isActive() && inputGainAvailable() &&
                         std::abs(gain.toFloat() - level) > 0.01f;
    const bool hadGain = std::exchange(m_recordedInput, isRecording() ? uid : QString()) == uid;
    if (!isRecording()) {
        // Whoever turns a microphone up or down during a take wants it so in the next one. At 0, it's muted.
        if (differs && hadGain && level > 0)
            setInputGain(level);
        m_session->giveInputGainsBack();
    } else if (differs && !hadGain) {
        defaultInputGainForCurrentRoute();
        sessionLogger()->info("Setting input gain: %f", gain.toDouble());
        m_session->setInputGain(gain.toFloat());
    }
}

float AudioSessionManager::defaultInputGainForCurrentRoute() {
    const Work work(*this);
    const QString uid = inputRouteUID();
    if (uid.isEmpty())
        return 0;
    if (!m_defaultGains.contains(uid))
        m_defaultGains.insert(uid, m_session->inputGain());
    return m_defaultGains.value(uid);
}

void AudioSessionManager::logSourcesIfNeeded() {
    if (!sessionLogger()->loggingMessagesForLevel(KTNSLogLevel::info))
        return;
    const AudioRoute route = m_session->currentRoute();
    sessionLogger()->loggingQueue()->async(
        [self = sharedFrom(this), inputs = summaryOf(route.inputs), outputs = summaryOf(route.outputs)] {
            if (self->m_loggedSources == inputs + outputs)
                return;
            self->m_loggedSources = inputs + outputs;
            sessionLogger()->info("Current input: { %@ }", inputs);
            sessionLogger()->info("Current output: { %@ }", outputs);
        });
}

bool AudioSessionManager::isBuiltinInputAndStereoAvailable() const {
    return std::ranges::any_of(m_session->currentRoute().inputs, [](const AudioPort &port) {
        return port.type == AudioPortType::BuiltInMic &&
               std::ranges::any_of(port.dataSources, [](const AudioDataSource &source) {
                   return source.orientation == AudioOrientation::Front && canBeStereo(&source);
               });
    });
}

bool AudioSessionManager::requestBuiltinStereoInput() {
    sessionLogger()->info("Requesting stereo for current builtin input");
    const Work work(*this);
    m_isBuiltinStereoEnabled = false;
    for (const AudioPort &port : m_session->currentRoute().inputs) {
        if (port.type != AudioPortType::BuiltInMic)
            continue;
        Error error;
        const AudioDataSource *source = sourceOf(port, port.selectedDataSource);
        if (const AudioDataSource *front = frontOf(port);
            front && (!source || source->orientation != AudioOrientation::Front)) {
            sessionLogger()->info("Changing mic source to allow stereo");
            if (!m_session->setPreferredDataSource(port.uid, front->id, &error)) {
                sessionLogger()->error(
                    "Failed to change mic source to allow stereo (%@)", error.localizedDescription());
                return false;
            }
            source = front;
        }
        if (!canBeStereo(source))
            continue;
        if (source->preferredPolarPattern != AudioPolarPattern::Stereo &&
            !m_session->setPreferredPolarPattern(port.uid, source->id, AudioPolarPattern::Stereo, &error)) {
            sessionLogger()->error(
                "Failed to set stereo for current input (%@)", error.localizedDescription());
            return false;
        }
        m_isBuiltinStereoEnabled = true;
        return true;
    }
    sessionLogger()->info("Cannot have stereo for current input");
    return false;
}

bool AudioSessionManager::updateBuiltinStereoOrientation(StereoOrientation orientation) {
    const Work work(*this);
    m_stereoOrientation = StereoOrientation::None;
    const QList<AudioPort> inputs = m_session->currentRoute().inputs;
    const AudioDataSource *source = nullptr;
    if (!inputs.isEmpty()) {
        const AudioPort &port = inputs.first();
        source =
            sourceOf(port, port.preferredDataSource ? port.preferredDataSource : port.selectedDataSource);
    }
    if (!source || source->preferredPolarPattern != AudioPolarPattern::Stereo)
        return false;
    if (m_session->preferredInputOrientation() != orientation) {
        sessionLogger()->info("Changing stereo orientation for current input");
        Error error;
        if (!m_session->setPreferredInputOrientation(orientation, &error)) {
            sessionLogger()->error(
                "Failed to set stereo orientation for current input (%@)", error.localizedDescription());
            return false;
        }
    }
    m_stereoOrientation = orientation;
    return true;
}

bool AudioSessionManager::stopBuiltinStereoInput() {
    sessionLogger()->info("Stopping stereo for current input");
    const Work work(*this);
    m_isBuiltinStereoEnabled = false;
    const QList<AudioPort> inputs = m_session->currentRoute().inputs;
    const auto port = std::ranges::find(inputs, AudioPortType::BuiltInMic, &AudioPort::type);
    if (port == inputs.end())
        return false;
    if (!port->preferredDataSource)
        return true;
    sessionLogger()->info("Changing mic source to stop stereo");
    Error error;
    if (m_session->setPreferredDataSource(port->uid, {}, &error))
        return true;
    sessionLogger()->error("Failed to change mic source to stop stereo (%@)", error.localizedDescription());
    return false;
}

bool AudioSessionManager::requestBuiltinStereoInputWithOrientationOfViewController(
    const std::shared_ptr<ViewController> &controller) {
    return requestBuiltinStereoInput() && updateBuiltinStereoOrientationWithViewController(controller);
}

bool AudioSessionManager::updateBuiltinStereoOrientationWithViewController(
    const std::shared_ptr<ViewController> &controller) {
    return updateBuiltinStereoOrientation(audioOrientationForViewController(controller));
}

StereoOrientation AudioSessionManager::audioOrientationForInterfaceOrientation(int orientation) {
    return orientation >= 2 && orientation <= 4 ? StereoOrientation(orientation)
                                                : StereoOrientation::Portrait;
}

StereoOrientation AudioSessionManager::audioOrientationForViewController(
    const std::shared_ptr<ViewController> &controller) {
    const QScreen *screen = controller->view()->screen();
    switch (screen ? screen->orientation() : Qt::PrimaryOrientation) {
    case Qt::InvertedPortraitOrientation:
        return StereoOrientation::PortraitUpsideDown;
    case Qt::LandscapeOrientation:
        return StereoOrientation::LandscapeRight;
    case Qt::InvertedLandscapeOrientation:
        return StereoOrientation::LandscapeLeft;
    default:
        return StereoOrientation::Portrait;
    }
}
