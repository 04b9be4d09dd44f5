#include "Platform/AudioDevices/SimulatedAudioDevices.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cmath>
#include <thread>

namespace {
constexpr double Tick = 0.01;

/// Gives the thread at the ring's other end its time; a test that hangs it is not kept for ever.
template <typename Condition>
void waitFor(const Condition &condition) {
    for (int tries = 0; tries < 20000 && !condition(); ++tries)
        std::this_thread::sleep_for(std::chrono::microseconds(500));
}
} // namespace

class SimulatedAudioDevices::Stream final : public AudioStream {
public:
    Stream(SimulatedAudioDevices &devices, const QString &portUid, StreamRequest request)
        : m_devices(devices)
        , m_direction(request.direction)
        , m_portUid(portUid)
        , m_ring(std::move(request.ring))
        , m_failed(std::move(request.failed))
        , m_start(MainLoop::shared().uptime()) {
        const std::lock_guard lock(m_devices.m_mutex);
        if (m_devices.m_streams.empty())
            m_devices.m_timer = MainLoop::shared().repeat(Tick, [&devices] { devices.moveStreams(); });
        m_devices.m_streams.insert(this);
    }

    ~Stream() override {
        const std::lock_guard lock(m_devices.m_mutex);
        m_devices.m_streams.erase(this);
        if (m_devices.m_streams.empty())
            m_devices.m_timer.invalidate();
    }

    Direction direction() const { return m_direction; }

    const QString &portUid() const { return m_portUid; }

    void failWith(const Error &error) {
        if (std::exchange(m_hasFailed, true))
            return;
        m_failure = MainLoop::shared().after(0, [this, error] {
            // The call may end this stream.
            const auto failed = m_failed;
            failed(error);
        });
    }

    void move() {
        if (m_hasFailed || m_devices.m_isStandingStill)
            return;
        const int sampleRate = m_ring->format().sampleRate;
        const double elapsed = MainLoop::shared().uptime() - m_start;
        // Never more at once than the ring holds.
        while (const qint64 frames = std::clamp<qint64>(
                   std::llround(elapsed * sampleRate) - m_position, 0, std::max(sampleRate / 10, 1)))
            move(frames);
    }

private:
    void move(qint64 frames) {
        const AudioFormat format = m_ring->format();
        AudioBuffer buffer(format, frames);
        if (m_direction == Direction::Input) {
            if (m_devices.m_generator)
                m_devices.m_generator(buffer.samples(), frames, m_position, format);
            waitFor([&] { return m_ring->space() >= frames; });
            m_ring->write(buffer.samples(), frames);
        } else {
            waitFor([&] { return m_ring->isClosed() || m_ring->available() >= frames; });
            m_ring->read(buffer.samples(), frames);
            AudioBuffer &output = m_devices.m_output;
            if (output.format() != format)
                output = AudioBuffer(format);
            const qint64 end = output.frames();
            output.resize(end + frames);
            std::copy_n(buffer.samples(), frames * format.channels, output.samples(end));
        }
        m_position += frames;
    }

    SimulatedAudioDevices &m_devices;
    const Direction m_direction;
    const QString m_portUid;
    const std::shared_ptr<SampleRing> m_ring;
    const std::function<void(const Error &)> m_failed;
    const double m_start;
    qint64 m_position = 0;
    bool m_hasFailed = false;
    Timer m_failure;
};

SimulatedAudioDevices::SimulatedAudioDevices()
    : m_inputs{{.type = AudioPortType::BuiltInMic, .uid = u"mic"_s, .name = u"Microphone"_s}}
    , m_outputs{{.type = AudioPortType::BuiltInSpeaker,
          .uid = u"speaker"_s,
          .name = u"Speaker"_s,
          .channels = 2}} {}

SimulatedAudioDevices::~SimulatedAudioDevices() = default;

void SimulatedAudioDevices::plug(Direction direction, const AudioPort &port) {
    {
        const std::lock_guard lock(m_mutex);
        QList<AudioPort> &ports = direction == Direction::Input ? m_inputs : m_outputs;
        ports.removeIf([&](const AudioPort &other) { return other.uid == port.uid; });
        ports.prepend(port);
    }
    if (m_listener)
        m_listener->portsDidChange();
}

void SimulatedAudioDevices::unplug(const QString &portUid) {
    {
        const std::lock_guard lock(m_mutex);
        for (QList<AudioPort> *ports : {&m_inputs, &m_outputs})
            ports->removeIf([&](const AudioPort &port) { return port.uid == portUid; });
        failStreamsOf(portUid, Error::posix(ENODEV));
    }
    if (m_listener)
        m_listener->portsDidChange();
}

void SimulatedAudioDevices::moveStreams() {
    std::set<Stream *> streams;
    {
        // Who works at a ring's other end may ask for the ports.
        const std::lock_guard lock(m_mutex);
        streams = m_streams;
    }
    // What comes in can be on its way out at once.
    for (const Direction direction : {Direction::Input, Direction::Output}) {
        for (Stream *stream : streams) {
            if (stream->direction() == direction)
                stream->move();
        }
    }
}

void SimulatedAudioDevices::setGenerator(Generator generator) {
    m_generator = std::move(generator);
}

AudioBuffer SimulatedAudioDevices::takeOutput() {
    return std::exchange(m_output, AudioBuffer(m_output.format()));
}

void SimulatedAudioDevices::interrupt(bool wasSuspended) {
    {
        const std::lock_guard lock(m_mutex);
        m_setup.active = false;
    }
    if (m_listener)
        m_listener->interruptionDidBegin(wasSuspended);
}

void SimulatedAudioDevices::endInterruption(bool shouldResume) {
    if (m_listener)
        m_listener->interruptionDidEnd(shouldResume);
}

void SimulatedAudioDevices::loseServices() {
    {
        const std::lock_guard lock(m_mutex);
        m_hasServices = false;
        m_setup.active = false;
        failStreamsOf({}, Error::posix(ECONNRESET));
    }
    if (m_listener)
        m_listener->servicesWereLost();
}

void SimulatedAudioDevices::resetServices() {
    {
        const std::lock_guard lock(m_mutex);
        m_hasServices = true;
    }
    if (m_listener)
        m_listener->servicesWereReset();
}

void SimulatedAudioDevices::refuse(Operation operation, const Error &error, int times) {
    const std::lock_guard lock(m_mutex);
    m_refusals[operation] = {error, times};
}

void SimulatedAudioDevices::setStandingStill(bool isStandingStill) {
    const std::lock_guard lock(m_mutex);
    m_isStandingStill = isStandingStill;
}

void SimulatedAudioDevices::failStreams(const Error &error) {
    const std::lock_guard lock(m_mutex);
    failStreamsOf({}, error);
}

void SimulatedAudioDevices::failStreamsOf(const QString &portUid, const Error &error) {
    for (Stream *stream : m_streams) {
        if (portUid.isEmpty() || stream->portUid() == portUid)
            stream->failWith(error);
    }
}

void SimulatedAudioDevices::setRecordPermission(RecordPermission permission, bool answer) {
    const std::lock_guard lock(m_mutex);
    m_permission = permission;
    m_permissionAnswer = answer;
}

void SimulatedAudioDevices::setInputGainSettable(bool settable) {
    const std::lock_guard lock(m_mutex);
    m_isGainSettable = settable;
}

StereoOrientation SimulatedAudioDevices::inputOrientation() const {
    const std::lock_guard lock(m_mutex);
    return m_inputOrientation;
}

AudioSetup SimulatedAudioDevices::setup() const {
    const std::lock_guard lock(m_mutex);
    return m_setup;
}

void SimulatedAudioDevices::setListener(Listener *listener) {
    m_listener = listener;
}

QList<AudioPort> SimulatedAudioDevices::ports(Direction direction) const {
    const std::lock_guard lock(m_mutex);
    return !m_hasServices ? QList<AudioPort>() : direction == Direction::Input ? m_inputs : m_outputs;
}

bool SimulatedAudioDevices::isRefused(Operation operation, Error *error) {
    if (!m_hasServices)
        return !fail(error, Error::posix(ECONNREFUSED));
    auto &[refusal, times] = m_refusals[operation];
    if (!refusal || times <= 0)
        return false;
    --times;
    return !fail(error, refusal);
}

bool SimulatedAudioDevices::apply(const AudioSetup &setup, Error *error) {
    const std::lock_guard lock(m_mutex);
    const std::pair<Operation, bool> changes[] = {
        {Operation::SetCategory, setup.category != m_setup.category || setup.options != m_setup.options},
        {Operation::SetMode, setup.mode != m_setup.mode},
        {Operation::SetActive, setup.active != m_setup.active},
        {Operation::PreferInput, setup.preferredInput != m_setup.preferredInput},
        {Operation::PreferOutput, setup.preferredOutput != m_setup.preferredOutput},
        {Operation::PreferInputChannels, setup.inputChannels != m_setup.inputChannels},
        {Operation::OverrideOutput, setup.overridesToSpeaker != m_setup.overridesToSpeaker},
    };
    for (const auto &[operation, isChanged] : changes) {
        if (isChanged && isRefused(operation, error))
            return false;
    }
    m_setup = setup;
    return true;
}

bool SimulatedAudioDevices::selectDataSource(
    Direction direction, const QString &portUid, qint64 id, Error *error) {
    const std::lock_guard lock(m_mutex);
    if (isRefused(Operation::SelectDataSource, error))
        return false;
    AudioPort *port = portWith(direction, portUid, id);
    if (!port)
        return fail(error, Error::posix(ENODEV));
    port->selectedDataSource = id;
    countChannels(*port);
    return true;
}

AudioPort *SimulatedAudioDevices::portWith(Direction direction, const QString &uid, qint64 dataSource) {
    for (AudioPort &port : direction == Direction::Input ? m_inputs : m_outputs) {
        if (port.uid == uid && std::ranges::count(port.dataSources, dataSource, &AudioDataSource::id))
            return &port;
    }
    return nullptr;
}

bool SimulatedAudioDevices::preferDataSource(
    const QString &inputUid, std::optional<qint64> id, Error *error) {
    const std::lock_guard lock(m_mutex);
    if (isRefused(Operation::PreferDataSource, error))
        return false;
    for (AudioPort &port : m_inputs) {
        if (port.uid != inputUid || port.dataSources.isEmpty())
            continue;
        // The first one is the system's own choice.
        const qint64 selected = id.value_or(port.dataSources.first().id);
        if (!std::ranges::count(port.dataSources, selected, &AudioDataSource::id))
            break;
        port.preferredDataSource = id;
        port.selectedDataSource = selected;
        countChannels(port);
        return true;
    }
    return fail(error, Error::posix(ENODEV));
}

bool SimulatedAudioDevices::preferPolarPattern(
    const QString &inputUid, qint64 dataSource, const QString &pattern, Error *error) {
    const std::lock_guard lock(m_mutex);
    if (isRefused(Operation::PreferPolarPattern, error))
        return false;
    AudioPort *port = portWith(Direction::Input, inputUid, dataSource);
    if (!port)
        return fail(error, Error::posix(ENODEV));
    AudioDataSource &source = *std::ranges::find(port->dataSources, dataSource, &AudioDataSource::id);
    if (!pattern.isEmpty() && !source.polarPatterns.contains(pattern))
        return fail(error, Error::posix(EINVAL));
    source.preferredPolarPattern = pattern;
    countChannels(*port);
    return true;
}

void SimulatedAudioDevices::countChannels(AudioPort &port) {
    const auto canBeStereo = [](const AudioDataSource &source) {
        return source.polarPatterns.contains(AudioPolarPattern::Stereo);
    };
    if (std::ranges::none_of(port.dataSources, canBeStereo))
        return;
    port.channels = 1;
    for (const AudioDataSource &source : port.dataSources) {
        if (source.id == port.selectedDataSource && source.preferredPolarPattern == AudioPolarPattern::Stereo)
            port.channels = 2;
    }
}

bool SimulatedAudioDevices::preferInputOrientation(StereoOrientation orientation, Error *error) {
    const std::lock_guard lock(m_mutex);
    if (isRefused(Operation::PreferInputOrientation, error))
        return false;
    m_inputOrientation = orientation;
    return true;
}

std::optional<float> SimulatedAudioDevices::inputGain(const QString &portUid) const {
    const std::lock_guard lock(m_mutex);
    if (!m_isGainSettable)
        return {};
    const auto gain = m_gains.find(portUid);
    return gain == m_gains.end() ? 0.5f : gain->second;
}

bool SimulatedAudioDevices::setInputGain(const QString &portUid, float gain, Error *error) {
    const std::lock_guard lock(m_mutex);
    if (isRefused(Operation::SetInputGain, error))
        return false;
    if (!m_isGainSettable)
        return fail(error, Error::posix(ENOTSUP));
    m_gains[portUid] = gain;
    return true;
}

void SimulatedAudioDevices::giveInputGainsBack() {
    const std::lock_guard lock(m_mutex);
    m_gains.clear();
}

RecordPermission SimulatedAudioDevices::recordPermission() const {
    const std::lock_guard lock(m_mutex);
    return m_permission;
}

void SimulatedAudioDevices::requestRecordPermission(std::function<void(bool)> answer) {
    const std::lock_guard lock(m_mutex);
    if (m_permission == RecordPermission::Undetermined)
        m_permission = m_permissionAnswer ? RecordPermission::Granted : RecordPermission::Denied;
    MainLoop::shared().post([answer = std::move(answer),
                                granted = m_permission == RecordPermission::Granted] { answer(granted); });
}

std::unique_ptr<AudioStream> SimulatedAudioDevices::open(
    const QString &portUid, StreamRequest request, Error *error) {
    const std::lock_guard lock(m_mutex);
    if (isRefused(Operation::Open, error))
        return nullptr;
    const QList<AudioPort> &ports = request.direction == Direction::Input ? m_inputs : m_outputs;
    if (!std::ranges::count(ports, portUid, &AudioPort::uid)) {
        fail(error, Error::posix(ENODEV));
        return nullptr;
    }
    return std::make_unique<Stream>(*this, portUid, std::move(request));
}
