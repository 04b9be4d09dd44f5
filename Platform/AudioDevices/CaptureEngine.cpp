#include "Platform/AudioDevices/CaptureEngine.h"
#include "Platform/AudioDevices/LevelMeter.h"
#include "Platform/Kernel/Exception.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/Thread.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <deque>
#include <thread>

using Direction = AudioDevices::Direction;

namespace {
/// The disk may be this slow before sound is lost.
constexpr int BufferedSeconds = 10;
constexpr double MonitorSeconds = 0.3;
/// How long each level is shown.
constexpr double LevelSeconds = 1.0 / 30;
/// Sound may come unevenly, or from a faster clock.
constexpr double MostLevelDelay = 0.07;

QString uidOf(const QList<AudioPort> &ports) {
    return ports.isEmpty() ? QString() : ports.first().uid;
}

/// Sound comes in large pieces: how loud their parts are is shown one after the other.
class LevelRow {
public:
    void measure(const float *samples, qint64 frames, AudioFormat format) {
        const double now = MainLoop::shared().uptime();
        const std::lock_guard lock(m_mutex);
        m_end = std::clamp(m_end, now, now + MostLevelDelay);
        for (qint64 part = 0; frames > 0; frames -= part, samples += part * format.channels) {
            part = std::min(frames, std::max<qint64>(std::llround(LevelSeconds * format.sampleRate), 1));
            m_row.push_back({m_end, m_meter.measure(samples, part, format)});
            m_end += double(part) / format.sampleRate;
        }
        dropFormer(now);
    }

    float now(std::array<float, LevelMeter::MaximumChannels> LevelMeter::Levels::*kind, int channel) {
        const std::lock_guard lock(m_mutex);
        dropFormer(MainLoop::shared().uptime());
        return m_row.empty() ? LevelMeter::Silence : (m_row.front().levels.*kind).at(size_t(channel));
    }

    void reset() {
        const std::lock_guard lock(m_mutex);
        m_meter.reset();
        m_row.clear();
    }

private:
    struct Part {
        double shownFrom;
        LevelMeter::Levels levels;
    };

    void dropFormer(double now) {
        while (m_row.size() > 1 && m_row[1].shownFrom <= now)
            m_row.pop_front();
    }

    std::mutex m_mutex;
    LevelMeter m_meter;
    std::deque<Part> m_row;
    double m_end = 0;
};
} // namespace

/// What the engine's thread hands the sound to; the main thread changes it under the mutex.
struct CaptureEngine::Sinks {
    void take(const float *samples, qint64 frames, AudioFormat format) {
        const std::lock_guard lock(mutex);
        if (isMetering)
            levels.measure(samples, frames, format);
        if (monitor)
            monitor->write(samples, frames);
        if (!tap && leadIn <= 0)
            return;
        if (portion.format() != format)
            portion = AudioBuffer(format, std::max(1, format.sampleRate / 10));
        while (frames > 0) {
            const qint64 part = std::min(frames, portion.frames() - filled);
            std::copy_n(samples, part * format.channels, portion.samples(filled));
            samples += part * format.channels;
            frames -= part;
            filled += part;
            if (filled == portion.frames())
                flush();
        }
    }

    // The rest with the mutex taken.

    void flush() {
        if (filled) {
            const qint64 whole = portion.frames();
            portion.resize(filled);
            if (tap)
                handOver(portion);
            else
                keep(portion);
            portion.resize(whole);
        }
        filled = 0;
    }

    void handOver(const AudioBuffer &buffer) {
        try {
            tap(buffer);
        } catch (const Exception &exception) {
            noteCaughtException(exception, u"A tap"_s);
        }
    }

    void keep(const AudioBuffer &buffer) {
        kept.push_back(buffer);
        secondsKept += secondsOf(buffer);
        forgetOldest();
    }

    void forgetOldest() {
        while (!kept.empty() && (leadIn <= 0 || secondsKept - secondsOf(kept.front()) >= leadIn)) {
            secondsKept -= secondsOf(kept.front());
            kept.pop_front();
        }
    }

    void setTap(Tap next) {
        flush();
        tap = std::move(next);
        if (!tap)
            return;
        for (const AudioBuffer &buffer : std::exchange(kept, {}))
            handOver(buffer);
        secondsKept = 0;
    }

    static double secondsOf(const AudioBuffer &buffer) {
        return double(buffer.frames()) / buffer.format().sampleRate;
    }

    std::mutex mutex;
    Tap tap;
    AudioBuffer portion;
    qint64 filled = 0;
    /// What the next tap gets first.
    std::deque<AudioBuffer> kept;
    double leadIn = 0, secondsKept = 0;
    std::shared_ptr<SampleRing> monitor;
    bool isMetering = false;
    LevelRow levels;
};

/// One stretch of capturing, from a start to the pause or change that ends it.
class CaptureEngine::Run {
public:
    Run(Sinks &sinks, AudioFormat format)
        : m_sinks(sinks)
        , m_ring(std::make_shared<SampleRing>(format, qint64(format.sampleRate) * BufferedSeconds)) {}

    ~Run() {
        m_stream.reset();
        m_ring->close();
        if (m_thread.joinable())
            m_thread.join();
    }

    AudioFormat format() const { return m_ring->format(); }

    bool open(AudioSession &session, std::function<void(const Error &)> failed, Error *error) {
        m_stream = session.open({Direction::Input, m_ring, std::move(failed)}, error);
        if (m_stream)
            m_thread = newThread([this] { run(); });
        return m_stream != nullptr;
    }

    void setPrompt(bool prompt) { m_stream->setPrompt(prompt); }

    /// The end of the last word may still be on its way.
    void hearOut() {
        m_stream->fetchRest();
        catchUp();
    }

    /// Returns when the sinks have what was captured until now.
    void catchUp() const {
        const qint64 captured = m_ring->framesWritten();
        for (qint64 taken = m_taken; taken < captured; taken = m_taken)
            m_taken.wait(taken);
    }

private:
    void run() {
        AudioBuffer buffer(format(), std::max(1, format().sampleRate / 10));
        while (!m_ring->isFinished()) {
            const unsigned changes = m_ring->changes();
            const qint64 frames =
                m_ring->read(buffer.samples(), std::min(buffer.frames(), m_ring->available()));
            if (frames) {
                m_sinks.take(buffer.samples(), frames, format());
                m_taken += frames;
                m_taken.notify_all();
            } else if (!m_ring->isClosed())
                m_ring->wait(changes);
        }
        const std::lock_guard lock(m_sinks.mutex);
        m_sinks.flush();
    }

    Sinks &m_sinks;
    const std::shared_ptr<SampleRing> m_ring;
    std::unique_ptr<AudioStream> m_stream;
    std::atomic<qint64> m_taken = 0;
    std::thread m_thread;
};

CaptureEngine::CaptureEngine()
    : m_sinks(std::make_unique<Sinks>()) {}

CaptureEngine::~CaptureEngine() = default;

void CaptureEngine::init(const std::shared_ptr<AudioSession> &session) {
    m_session = session;
    m_routeChanges = NotificationCenter::defaultCenter().addObserver(
        AudioSession::RouteChangeNotification, [this](const Notification &) { noteChange(); }, session);
}

AudioFormat CaptureEngine::inputFormat() const {
    if (m_run)
        return m_run->format();
    const QList<AudioPort> inputs = m_session->currentRoute().inputs;
    return inputs.isEmpty() ? AudioFormat()
                            : AudioFormat{inputs.first().sampleRate, m_session->inputNumberOfChannels()};
}

bool CaptureEngine::start(Error *error) {
    if (m_run)
        return true;
    if (m_session->recordPermission() != RecordPermission::Granted)
        return fail(error, Error::posix(EACCES));
    const AudioFormat format = inputFormat();
    if (!format.isValid()) {
        // Nothing changes, but a sound service that doesn't answer says so.
        Error reason;
        const bool answers = m_session->setActive(m_session->isActive(), &reason);
        return fail(error, answers ? Error::posix(ENODEV) : reason);
    }
    m_inputUid = uidOf(m_session->currentRoute().inputs);
    auto run = std::make_unique<Run>(*m_sinks, format);
    if (!run->open(
            *m_session, [this](const Error &reason) { noteFailure(reason); }, error))
        return false;
    m_run = std::move(run);
    if (m_isMonitoring && !openMonitor(error)) {
        stop();
        return false;
    }
    m_awaitsInput = false;
    return true;
}

void CaptureEngine::pause() {
    m_awaitsInput = false;
    stop();
    const std::lock_guard lock(m_sinks->mutex);
    m_sinks->kept.clear();
    m_sinks->secondsKept = 0;
}

void CaptureEngine::stop() {
    if (m_run && m_sinks->tap)
        m_run->hearOut();
    m_run.reset();
    m_monitor.reset();
    const std::lock_guard lock(m_sinks->mutex);
    m_sinks->monitor.reset();
    m_sinks->levels.reset();
}

bool CaptureEngine::isRunning() const {
    return m_run != nullptr;
}

void CaptureEngine::setConfigurationChanged(std::function<void()> call) {
    m_configurationChanged = std::move(call);
}

void CaptureEngine::setFailed(std::function<void(const Error &)> call) {
    m_failed = std::move(call);
}

void CaptureEngine::setTap(Tap tap) {
    if (m_run && !tap)
        m_run->hearOut();
    else if (m_run)
        m_run->catchUp();
    const std::lock_guard lock(m_sinks->mutex);
    m_sinks->setTap(std::move(tap));
}

void CaptureEngine::setLeadIn(double seconds) {
    const std::lock_guard lock(m_sinks->mutex);
    m_sinks->leadIn = seconds;
    m_sinks->forgetOldest();
}

void CaptureEngine::setMeteringEnabled(bool enabled) {
    const std::lock_guard lock(m_sinks->mutex);
    m_sinks->isMetering = enabled;
    m_sinks->levels.reset();
}

float CaptureEngine::averagePower(int channel) const {
    return m_sinks->levels.now(&LevelMeter::Levels::average, channel);
}

float CaptureEngine::peakPower(int channel) const {
    return m_sinks->levels.now(&LevelMeter::Levels::peak, channel);
}

bool CaptureEngine::setMonitoringEnabled(bool enabled, Error *error) {
    m_isMonitoring = enabled;
    if (enabled)
        return !m_run || m_monitor || openMonitor(error);
    closeMonitor();
    return true;
}

void CaptureEngine::closeMonitor() {
    m_monitor.reset();
    if (m_run)
        m_run->setPrompt(false);
    const std::lock_guard lock(m_sinks->mutex);
    m_sinks->monitor.reset();
}

bool CaptureEngine::openMonitor(Error *error) {
    const AudioFormat format = m_run->format();
    auto ring = std::make_shared<SampleRing>(format, qint64(format.sampleRate * MonitorSeconds));
    m_outputUid = uidOf(m_session->currentRoute().outputs);
    // Whoever can't hear the input any more still records.
    m_monitor =
        m_session->open({Direction::Output, ring, [this](const Error &) { closeMonitor(); }, true}, error);
    if (!m_monitor)
        return false;
    m_run->setPrompt(true);
    const std::lock_guard lock(m_sinks->mutex);
    m_sinks->monitor = std::move(ring);
    return true;
}

void CaptureEngine::noteChange() {
    const AudioRoute route = m_session->currentRoute();
    const bool isSame = m_run ? uidOf(route.inputs) == m_inputUid &&
                                    route.inputs.first().sampleRate == m_run->format().sampleRate &&
                                    m_session->inputNumberOfChannels() == m_run->format().channels
                              : !m_awaitsInput || route.inputs.isEmpty();
    if (!isSame)
        return tellChange();
    if (m_run && m_isMonitoring && uidOf(route.outputs) != m_outputUid) {
        closeMonitor();
        openMonitor(nullptr);
    }
}

void CaptureEngine::tellChange() {
    const ObjectPointer self = shared_from_this();
    stop();
    m_awaitsInput = true;
    // The call may replace itself.
    if (const auto call = m_configurationChanged)
        call();
}

void CaptureEngine::noteFailure(const Error &error) {
    if (error.is(PosixErrorDomain, ENODEV))
        return tellChange();
    const ObjectPointer self = shared_from_this();
    pause();
    if (const auto call = m_failed)
        call(error);
}
