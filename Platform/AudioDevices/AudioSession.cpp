#include "Platform/AudioDevices/AudioSession.h"
#include "Platform/AudioDevices/WatchedStream.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"

#include <algorithm>
#include <cerrno>

using Direction = AudioDevices::Direction;

namespace {
const QStringList &categories() {
    static const QStringList names{AudioCategory::Ambient, AudioCategory::SoloAmbient,
        AudioCategory::Playback, AudioCategory::Record, AudioCategory::PlayAndRecord,
        AudioCategory::MultiRoute};
    return names;
}

bool allows(const AudioSetup &setup, const AudioPort &port) {
    // Playing alone reaches every output; the options only choose for those who record.
    if (!AudioCategory::records(setup.category))
        return port.type != AudioPortType::BluetoothHFP ||
               setup.options & AudioCategoryOption::AllowBluetooth;
    if (port.type == AudioPortType::BluetoothHFP)
        return setup.options & AudioCategoryOption::AllowBluetooth;
    if (port.type == AudioPortType::BluetoothA2DP)
        return setup.options & AudioCategoryOption::AllowBluetoothA2DP;
    if (port.type == AudioPortType::AirPlay)
        return setup.options & AudioCategoryOption::AllowAirPlay;
    return true;
}

const AudioPort *portOf(const QList<AudioPort> &ports, QString AudioPort::*key, const QString &value) {
    const auto found = std::ranges::find(ports, value, key);
    return found == ports.end() ? nullptr : &*found;
}

QList<AudioDataSource> dataSources(const QList<AudioPort> &ports) {
    return ports.isEmpty() ? QList<AudioDataSource>() : ports.first().dataSources;
}

std::optional<AudioDataSource> selected(const QList<AudioPort> &ports) {
    for (const AudioDataSource &source : dataSources(ports)) {
        if (ports.first().selectedDataSource == source.id)
            return source;
    }
    return {};
}

Error noSuchPort() {
    return Error::posix(ENODEV);
}

std::shared_ptr<AudioSession> &sharedSession() {
    static auto session = std::make_shared<AudioSession>();
    return session;
}
std::mutex sharedMutex;
} // namespace

bool AudioCategory::records(const QString &category) {
    return category == Record || category == PlayAndRecord || category == MultiRoute;
}

QString nameOf(RouteChangeReason reason) {
    switch (reason) {
    case RouteChangeReason::NewDeviceAvailable:
        return u"New device available"_s;
    case RouteChangeReason::OldDeviceUnavailable:
        return u"Old device unavailable"_s;
    case RouteChangeReason::CategoryChange:
        return u"Category change"_s;
    case RouteChangeReason::Override:
        return u"Override"_s;
    case RouteChangeReason::WakeFromSleep:
        return u"Wake from sleep"_s;
    case RouteChangeReason::NoSuitableRoute:
        return u"No suitable route for category"_s;
    case RouteChangeReason::ConfigurationChange:
        return u"Configuration change"_s;
    default:
        return u"Unknown"_s;
    }
}
std::shared_ptr<AudioSession> AudioSession::shared() {
    const std::lock_guard lock(sharedMutex);
    return sharedSession();
}

void AudioSession::setShared(const std::shared_ptr<AudioSession> &session) {
    const std::lock_guard lock(sharedMutex);
    sharedSession() = session;
}

AudioSession::AudioSession(std::shared_ptr<AudioDevices> devices)
    : m_devices(std::move(devices))
    , m_setup{.category = AudioCategory::SoloAmbient, .mode = AudioMode::Default} {
    if (!m_devices)
        return;
    // The program starts without waiting for them.
    if (m_devices->arePortsKnown()) {
        m_inputs = ports(Direction::Input);
        m_outputs = ports(Direction::Output);
        m_route = currentRoute();
        m_availableInputs = availableInputs();
    }
    m_devices->setListener(this);
}

AudioSession::~AudioSession() {
    if (m_devices)
        m_devices->setListener(nullptr);
}

QString AudioSession::category() const {
    const std::lock_guard lock(monitor());
    return m_setup.category;
}

unsigned AudioSession::categoryOptions() const {
    const std::lock_guard lock(monitor());
    return m_setup.options;
}

bool AudioSession::setCategory(const QString &category, unsigned options, Error *error) {
    if (!categories().contains(category))
        return fail(error, Error::posix(EINVAL));
    const std::lock_guard lock(monitor());
    AudioSetup setup = m_setup;
    setup.category = category;
    setup.options = options;
    setup.overridesToSpeaker = false;
    return noteIf(apply(setup, error), RouteChangeReason::CategoryChange);
}

QString AudioSession::mode() const {
    const std::lock_guard lock(monitor());
    return m_setup.mode;
}

bool AudioSession::setMode(const QString &mode, Error *error) {
    const std::lock_guard lock(monitor());
    AudioSetup setup = m_setup;
    setup.mode = mode;
    return apply(setup, error);
}

bool AudioSession::isActive() const {
    const std::lock_guard lock(monitor());
    return m_setup.active;
}

bool AudioSession::setActive(bool active, Error *error) {
    const std::lock_guard lock(monitor());
    AudioSetup setup = m_setup;
    setup.active = active;
    return apply(setup, error);
}

bool AudioSession::apply(const AudioSetup &setup, Error *error) {
    if (!m_devices)
        return fail(error, noSuchPort());
    if (!m_devices->apply(setup, error))
        return false;
    m_setup = setup;
    return true;
}

QList<AudioPort> AudioSession::ports(Direction direction) const {
    return m_devices ? m_devices->ports(direction) : QList<AudioPort>();
}

QList<AudioPort> AudioSession::availableInputs() const {
    const std::lock_guard lock(monitor());
    return inputsFor(m_setup);
}

AudioRoute AudioSession::currentRoute() const {
    const std::lock_guard lock(monitor());
    return routeFor(m_setup);
}

AudioRoute AudioSession::routeWith(const QString &category, unsigned options) const {
    const std::lock_guard lock(monitor());
    AudioSetup setup = m_setup;
    setup.category = category;
    setup.options = options;
    setup.overridesToSpeaker = false;
    return routeFor(setup);
}

QList<AudioPort> AudioSession::inputsFor(const AudioSetup &setup) const {
    QList<AudioPort> all = ports(Direction::Input);
    all.removeIf([&](const AudioPort &port) { return port.needsChoice && port.uid != setup.preferredInput; });
    QList<AudioPort> allowed = all;
    allowed.removeIf([&](const AudioPort &port) {
        return port.type == AudioPortType::BluetoothHFP &&
               !(setup.options & AudioCategoryOption::AllowBluetooth);
    });
    return allowed.isEmpty() ? all : allowed;
}

AudioRoute AudioSession::routeFor(const AudioSetup &setup) const {
    AudioRoute route;
    if (AudioCategory::records(setup.category)) {
        const QList<AudioPort> inputs = inputsFor(setup);
        if (const AudioPort *preferred = portOf(inputs, &AudioPort::uid, setup.preferredInput))
            route.inputs = {*preferred};
        else
            route.inputs = inputs.first(std::min<qsizetype>(1, inputs.size()));
    }
    if (setup.category != AudioCategory::Record) {
        QList<AudioPort> outputs = ports(Direction::Output);
        // Whoever has nothing else still wants to hear something.
        std::stable_partition(
            outputs.begin(), outputs.end(), [&](const AudioPort &port) { return allows(setup, port); });
        const AudioPort *speaker = portOf(outputs, &AudioPort::type, AudioPortType::BuiltInSpeaker);
        // A receiver is held to the ear, by those who talk.
        const bool usesReceiver = setup.category == AudioCategory::PlayAndRecord &&
                                  !(setup.options & AudioCategoryOption::DefaultToSpeaker);
        const AudioPort *preferred = portOf(outputs, &AudioPort::uid, setup.preferredOutput);
        const bool leavesReceiver = !preferred && !usesReceiver && !outputs.isEmpty() &&
                                    outputs.first().type == AudioPortType::BuiltInReceiver;
        if (speaker && (setup.overridesToSpeaker || leavesReceiver))
            route.outputs = {*speaker};
        else if (preferred)
            route.outputs = {*preferred};
        else
            route.outputs = outputs.first(std::min<qsizetype>(1, outputs.size()));
    }
    return route;
}

bool AudioSession::setPreferredInput(const QString &portUid, Error *error) {
    const std::lock_guard lock(monitor());
    AudioSetup setup = m_setup;
    setup.preferredInput = portUid;
    if (!portUid.isEmpty() && !portOf(inputsFor(setup), &AudioPort::uid, portUid))
        return fail(error, noSuchPort());
    return noteIf(apply(setup, error), RouteChangeReason::Override);
}

QString AudioSession::preferredInput() const {
    const std::lock_guard lock(monitor());
    return m_setup.preferredInput;
}

bool AudioSession::setPreferredOutput(const QString &portUid, Error *error) {
    const std::lock_guard lock(monitor());
    if (!portUid.isEmpty() && !portOf(ports(Direction::Output), &AudioPort::uid, portUid))
        return fail(error, noSuchPort());
    AudioSetup setup = m_setup;
    setup.preferredOutput = portUid;
    return noteIf(apply(setup, error), RouteChangeReason::Override);
}

QString AudioSession::preferredOutput() const {
    const std::lock_guard lock(monitor());
    return m_setup.preferredOutput;
}

QList<AudioDataSource> AudioSession::inputDataSources() const {
    return dataSources(currentRoute().inputs);
}

QList<AudioDataSource> AudioSession::outputDataSources() const {
    return dataSources(currentRoute().outputs);
}

std::optional<AudioDataSource> AudioSession::inputDataSource() const {
    return selected(currentRoute().inputs);
}

std::optional<AudioDataSource> AudioSession::outputDataSource() const {
    return selected(currentRoute().outputs);
}

bool AudioSession::setInputDataSource(qint64 id, Error *error) {
    return selectDataSource(Direction::Input, id, error);
}

bool AudioSession::setOutputDataSource(qint64 id, Error *error) {
    return selectDataSource(Direction::Output, id, error);
}

bool AudioSession::selectDataSource(Direction direction, qint64 id, Error *error) {
    const std::lock_guard lock(monitor());
    const AudioRoute route = currentRoute();
    const QList<AudioPort> &ports = direction == Direction::Input ? route.inputs : route.outputs;
    if (ports.isEmpty())
        return fail(error, noSuchPort());
    return noteIf(
        m_devices->selectDataSource(direction, ports.first().uid, id, error), RouteChangeReason::Override);
}

bool AudioSession::setPreferredDataSource(const QString &inputUid, std::optional<qint64> id, Error *error) {
    const std::lock_guard lock(monitor());
    if (!m_devices)
        return fail(error, noSuchPort());
    return noteIf(m_devices->preferDataSource(inputUid, id, error), RouteChangeReason::Override);
}

bool AudioSession::setPreferredPolarPattern(
    const QString &inputUid, qint64 dataSource, const QString &pattern, Error *error) {
    const std::lock_guard lock(monitor());
    if (!m_devices)
        return fail(error, noSuchPort());
    return noteIf(m_devices->preferPolarPattern(inputUid, dataSource, pattern, error),
        RouteChangeReason::ConfigurationChange);
}

StereoOrientation AudioSession::preferredInputOrientation() const {
    const std::lock_guard lock(monitor());
    return m_inputOrientation;
}

bool AudioSession::setPreferredInputOrientation(StereoOrientation orientation, Error *error) {
    const std::lock_guard lock(monitor());
    if (!m_devices)
        return fail(error, noSuchPort());
    if (!m_devices->preferInputOrientation(orientation, error))
        return false;
    m_inputOrientation = orientation;
    return true;
}

bool AudioSession::overrideOutputToSpeaker(bool toSpeaker, Error *error) {
    const std::lock_guard lock(monitor());
    if (toSpeaker && m_setup.category != AudioCategory::PlayAndRecord)
        return fail(error, Error::posix(EINVAL));
    AudioSetup setup = m_setup;
    setup.overridesToSpeaker = toSpeaker;
    return noteIf(apply(setup, error), RouteChangeReason::Override);
}

int AudioSession::inputNumberOfChannels() const {
    const std::lock_guard lock(monitor());
    const int most = maximumInputNumberOfChannels();
    return m_setup.inputChannels ? std::min(m_setup.inputChannels, most) : most;
}

int AudioSession::maximumInputNumberOfChannels() const {
    const AudioRoute route = currentRoute();
    return route.inputs.isEmpty() ? 0 : route.inputs.first().channels;
}

int AudioSession::maximumOutputNumberOfChannels() const {
    const AudioRoute route = currentRoute();
    return route.outputs.isEmpty() ? 0 : route.outputs.first().channels;
}

bool AudioSession::setPreferredInputNumberOfChannels(int channels, Error *error) {
    const std::lock_guard lock(monitor());
    if (channels < 1)
        return fail(error, Error::posix(EINVAL));
    const int before = inputNumberOfChannels();
    AudioSetup setup = m_setup;
    setup.inputChannels = channels;
    if (!apply(setup, error))
        return false;
    if (inputNumberOfChannels() != before)
        post(RouteChangeNotification, {{RouteChangeReasonKey, int(RouteChangeReason::ConfigurationChange)}});
    return true;
}

int AudioSession::sampleRate() const {
    const AudioRoute route = currentRoute();
    const QList<AudioPort> &ports = route.inputs.isEmpty() ? route.outputs : route.inputs;
    return ports.isEmpty() ? 0 : ports.first().sampleRate;
}

bool AudioSession::isInputGainSettable() const {
    const AudioRoute route = currentRoute();
    return !route.inputs.isEmpty() && m_devices->inputGain(route.inputs.first().uid);
}

float AudioSession::inputGain() const {
    const AudioRoute route = currentRoute();
    return route.inputs.isEmpty() ? 0 : m_devices->inputGain(route.inputs.first().uid).value_or(1);
}

bool AudioSession::setInputGain(float gain, Error *error) {
    const AudioRoute route = currentRoute();
    if (route.inputs.isEmpty())
        return fail(error, noSuchPort());
    return m_devices->setInputGain(route.inputs.first().uid, std::clamp(gain, 0.f, 1.f), error);
}

void AudioSession::giveInputGainsBack() {
    if (m_devices)
        m_devices->giveInputGainsBack();
}

bool AudioSession::canImproveInputs() const {
    return m_devices && m_devices->canImproveInputs();
}

bool AudioSession::isOtherAudioPlaying() const {
    return m_devices && m_devices->isOtherAudioPlaying();
}

RecordPermission AudioSession::recordPermission() const {
    return m_devices ? m_devices->recordPermission() : RecordPermission::Granted;
}

void AudioSession::requestRecordPermission(std::function<void(bool)> answer) {
    if (m_devices)
        m_devices->requestRecordPermission(std::move(answer));
    else
        MainLoop::shared().post([answer = std::move(answer)] { answer(true); });
}

std::unique_ptr<AudioStream> AudioSession::open(AudioDevices::StreamRequest request, Error *error) {
    const AudioRoute route = currentRoute();
    const QList<AudioPort> &ports = request.direction == Direction::Input ? route.inputs : route.outputs;
    if (ports.isEmpty()) {
        fail(error, noSuchPort());
        return nullptr;
    }
    if (request.direction == Direction::Output) {
        const std::lock_guard lock(monitor());
        m_played = request.ring;
    }
    return WatchedStream::open(
        request,
        [&](AudioDevices::StreamRequest watched, Error *problem) {
            return m_devices->open(ports.first().uid, std::move(watched), problem);
        },
        error);
}

bool AudioSession::noteIf(bool done, RouteChangeReason reason) {
    if (done)
        noteRoute(reason);
    return done;
}

void AudioSession::noteRoute(RouteChangeReason reason, bool isNews) {
    const AudioRoute before = std::exchange(m_route, currentRoute());
    QStringList keys;
    if (const QList<AudioPort> inputs = availableInputs(); inputs != m_availableInputs) {
        m_availableInputs = inputs;
        keys << u"availableInputs"_s;
    }
    if (dataSources(before.inputs) != dataSources(m_route.inputs))
        keys << u"inputDataSources"_s;
    if (dataSources(before.outputs) != dataSources(m_route.outputs))
        keys << u"outputDataSources"_s;
    if (!keys.isEmpty()) {
        onMainWhileAlive(this, [keys](AudioSession &self) {
            for (const QString &key : keys)
                const ChangeScope change(&self, key);
        });
    }
    if (isNews || before != m_route)
        post(RouteChangeNotification, {{RouteChangeReasonKey, int(reason)}});
}

void AudioSession::post(const QString &name, const QVariantMap &userInfo) {
    onMainWhileAlive(this, [name, userInfo](AudioSession &self) {
        NotificationCenter::defaultCenter().post(name, self.sharedFrom(&self), userInfo);
    });
}

void AudioSession::portsDidChange() {
    const std::lock_guard lock(monitor());
    const AudioRoute before = m_route;
    const auto contains = [](const QList<AudioPort> &ports, const QList<AudioPort> &all) {
        return std::ranges::all_of(
            ports, [&](const AudioPort &port) { return portOf(all, &AudioPort::uid, port.uid); });
    };
    const QList<AudioPort> inputs = ports(Direction::Input), outputs = ports(Direction::Output);
    RouteChangeReason reason = RouteChangeReason::ConfigurationChange;
    // A screen that goes to sleep with its speakers must not end a recording.
    const bool usesOutput = !AudioCategory::records(m_setup.category) || !m_played.expired();
    if (!contains(before.inputs, inputs) || (usesOutput && !contains(before.outputs, outputs)))
        reason = RouteChangeReason::OldDeviceUnavailable;
    else if (!contains(inputs, m_inputs) || !contains(outputs, m_outputs))
        reason = RouteChangeReason::NewDeviceAvailable;
    // Whoever plugs in headphones wants to hear with them, whatever was chosen before.
    if (!outputs.isEmpty() && !contains({outputs.first()}, m_outputs))
        m_setup.preferredOutput.clear();
    const bool isNews = inputs != m_inputs || outputs != m_outputs;
    m_inputs = inputs;
    m_outputs = outputs;
    // A microphone may have come back with the gain that it was given here.
    m_devices->apply(m_setup);
    noteRoute(reason, isNews);
}

void AudioSession::interruptionDidBegin(bool wasSuspended) {
    {
        const std::lock_guard lock(monitor());
        m_setup.active = false;
        // Whoever makes a call now is heard as loud as ever.
        m_devices->apply(m_setup);
    }
    post(InterruptionNotification, {{InterruptionBeganKey, true}, {WasSuspendedKey, wasSuspended}});
}

void AudioSession::interruptionDidEnd(bool shouldResume) {
    post(InterruptionNotification, {{InterruptionBeganKey, false}, {ShouldResumeKey, shouldResume}});
}

void AudioSession::servicesWereLost() {
    {
        const std::lock_guard lock(monitor());
        m_setup.active = false;
    }
    post(ServicesWereLostNotification);
}

void AudioSession::servicesWereReset() {
    post(ServicesWereResetNotification);
    portsDidChange();
}
