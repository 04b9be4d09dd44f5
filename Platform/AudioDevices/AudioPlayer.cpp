#include "Platform/AudioDevices/AudioPlayer.h"
#include "Platform/Audio/AudioBuffer.h"
#include "Platform/Audio/SpeedSource.h"
#include "Platform/AudioDevices/LevelMeter.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/Thread.h"
#include "Platform/Kernel/ThreadRules.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cmath>
#include <deque>
#include <thread>

namespace {
constexpr double BufferedSeconds = 0.4;
/// The output takes this much while a new speed is on its way.
constexpr double KeptSeconds = 0.02;
constexpr qint64 PortionFrames = 1024;
constexpr double TimesASecond = 25;
/// In seconds. A disk that answers lets a feed end sooner.
constexpr double Patience = 0.05;
} // namespace

/// One feed reads at a time: the one before may still wait for the disk.
struct AudioPlayer::Item : SpeedSource {
    using SpeedSource::SpeedSource;
    std::mutex turn;
};

/// Keeps the ring of an output filled, from a thread that may wait for the disk.
class AudioPlayer::Feed : public std::enable_shared_from_this<Feed> {
public:
    using Levels = LevelMeter::Levels;

    Feed(std::shared_ptr<Item> source, qint64 position)
        : m_source(std::move(source))
        , m_ring(std::make_shared<SampleRing>(m_source->format(),
              std::max(PortionFrames, qint64(m_source->format().sampleRate * BufferedSeconds))))
        , m_start(position)
        , m_marks{{0, position, {}}} {}

    /// Where the disk hangs, the thread ends by itself later, and lets go of the source then.
    void end() {
        m_stream.reset();
        m_isStopped = true;
        m_ring->wake();
        if (m_ended->wait(Patience))
            m_thread.join();
        else
            m_thread.detach();
    }

    bool open(AudioSession &session, std::function<void(const Error &)> failed, Error *error) {
        m_stream = session.open({AudioDevices::Direction::Output, m_ring, std::move(failed)}, error);
        if (!m_stream)
            return false;
        m_thread = newThread([self = shared_from_this(), ended = m_ended]() mutable {
            self->run();
            self.reset();
            ended->signal();
        });
        return true;
    }

    /// The source has another rate: what waits in the ring is played anew.
    void renew() {
        m_isOutdated = true;
        m_ring->wake();
    }

    /// The source's frame that is heard now.
    qint64 position() {
        const std::lock_guard lock(m_mutex);
        return positionAt(dropHeardMarks());
    }

    float power(std::array<float, LevelMeter::MaximumChannels> Levels::*kind, int channel) {
        const std::lock_guard lock(m_mutex);
        dropHeardMarks();
        return (m_marks[m_marks.size() > 1].levels.*kind).at(size_t(channel));
    }

    /// Whether the last frame has been heard.
    bool hasEnded() {
        if (!m_ring->isFinished())
            return false;
        const double now = MainLoop::shared().uptime();
        if (!m_drainedAt)
            m_drainedAt = now;
        return now - *m_drainedAt >= m_stream->latency();
    }

    Error error() {
        const std::lock_guard lock(m_mutex);
        return m_error;
    }

private:
    /// The end of a portion, and how loud it was.
    struct Mark {
        qint64 played;
        qint64 source;
        Levels levels;
    };

    /// With the mutex taken.
    qint64 positionAt(double frame) const {
        // The last mark is the end of what is in the ring.
        const auto to =
            std::ranges::find_if(m_marks, [&](const Mark &mark) { return double(mark.played) > frame; });
        if (to == m_marks.begin() || to == m_marks.end())
            return to == m_marks.begin() ? to->source : m_marks.back().source;
        const Mark &from = *std::prev(to);
        const double part = (frame - double(from.played)) / double(to->played - from.played);
        return from.source + std::llround(part * double(to->source - from.source));
    }

    void takeBack() {
        const AudioBuffer rest = m_ring->takeBack(qint64(KeptSeconds * m_ring->format().sampleRate));
        if (rest.isEmpty())
            return;
        const qint64 end = m_ring->framesWritten();
        std::unique_lock lock(m_mutex);
        const Mark last{end, positionAt(double(end)), m_marks.back().levels};
        while (m_marks.size() > 1 && m_marks.back().played >= end)
            m_marks.pop_back();
        m_marks.push_back(last);
        lock.unlock();
        m_source->seek(last.source, rest);
    }

    /// Leaves the two marks around the frame that is heard now, and answers that frame. With the mutex taken.
    double dropHeardMarks() {
        const double sampleRate = m_ring->format().sampleRate;
        double heard = double(m_ring->framesRead()) - m_stream->latency() * sampleRate;
        if (m_drainedAt)
            heard += (MainLoop::shared().uptime() - *m_drainedAt) * sampleRate;
        while (m_marks.size() > 2 && double(m_marks[1].played) <= heard)
            m_marks.pop_front();
        return heard;
    }

    void run() {
        const std::lock_guard turn(m_source->turn);
        if (m_isStopped)
            return;
        m_source->seek(m_start);
        AudioBuffer portion(m_ring->format(), PortionFrames);
        while (!m_isStopped) {
            const unsigned changes = m_ring->changes();
            if (m_isOutdated.exchange(false))
                takeBack();
            if (m_ring->space() < PortionFrames) {
                if (!m_isStopped)
                    m_ring->wait(changes);
                continue;
            }
            Error error;
            const qint64 frames = m_source->read(portion.samples(), PortionFrames, &error);
            if (frames > 0) {
                const Levels &levels = m_meter.measure(portion.samples(), frames, portion.format());
                const std::lock_guard lock(m_mutex);
                m_marks.push_back({m_ring->framesWritten() + frames, m_source->position(), levels});
            }
            if (frames > 0)
                m_ring->write(portion.samples(), frames);
            if (frames <= 0) {
                if (frames < 0) {
                    const std::lock_guard lock(m_mutex);
                    m_error = error;
                }
                m_ring->close();
                return;
            }
        }
    }

    const std::shared_ptr<Item> m_source;
    const std::shared_ptr<SampleRing> m_ring;
    const qint64 m_start;
    std::unique_ptr<AudioStream> m_stream;
    std::optional<double> m_drainedAt;
    LevelMeter m_meter;
    std::mutex m_mutex;
    std::deque<Mark> m_marks;
    Error m_error;
    std::atomic<bool> m_isStopped = false, m_isOutdated = false;
    std::thread m_thread;
    const std::shared_ptr<Semaphore> m_ended = std::make_shared<Semaphore>();
};

AudioPlayer::AudioPlayer() = default;

AudioPlayer::~AudioPlayer() {
    if (m_feed)
        m_feed->end();
}

void AudioPlayer::init(const std::shared_ptr<AudioSession> &session) {
    m_session = session;
    m_interruptions = NotificationCenter::defaultCenter().addObserver(
        AudioSession::InterruptionNotification,
        [this](const Notification &notice) {
            if (notice.userInfo.value(AudioSession::InterruptionBeganKey).toBool())
                pause();
        },
        session);
    m_routeChanges = NotificationCenter::defaultCenter().addObserver(
        AudioSession::RouteChangeNotification,
        [this](const Notification &notice) {
            if (!m_feed)
                return;
            const AudioRoute route = m_session->currentRoute();
            if (!route.outputs.isEmpty() && route.outputs.first().uid == m_outputUid)
                return;
            // Headphones pulled out must not turn the speaker on.
            const int reason = notice.userInfo.value(AudioSession::RouteChangeReasonKey).toInt();
            if (reason == int(RouteChangeReason::OldDeviceUnavailable))
                pause();
            else
                restart();
        },
        session);
}

void AudioPlayer::replaceItem(std::unique_ptr<AudioSource> item, bool keepsPitch) {
    stop();
    m_item = item ? std::make_shared<Item>(std::move(item), 1, keepsPitch) : nullptr;
    m_position = 0;
    m_error = {};
    if (m_rate != 0 && !(m_item && start()))
        storeRate(0);
}

float AudioPlayer::rate() const {
    return m_rate;
}

bool AudioPlayer::setRate(float rate) {
    expectMainThread();
    if (rate == 0) {
        stop();
        storeRate(0);
        return true;
    }
    if (!m_item)
        return false;
    rate = std::clamp(rate, 1 / 16.f, 16.f);
    const bool isNew = float(m_item->rate()) != rate;
    m_item->setRate(rate);
    if (m_feed && isNew) {
        m_feed->renew();
    } else if (!m_feed) {
        m_error = {};
        if (!start())
            return false;
    }
    storeRate(rate);
    return true;
}

MediaTime AudioPlayer::currentTime() const {
    return m_item ? MediaTime(m_feed ? m_feed->position() : m_position, m_item->format().sampleRate)
                  : MediaTime::zero();
}

MediaTime AudioPlayer::duration() const {
    return m_item ? MediaTime(m_item->length(), m_item->format().sampleRate) : MediaTime::zero();
}

void AudioPlayer::seek(const MediaTime &time) {
    if (!m_item || !time.isValid())
        return;
    const bool wasPlaying = m_feed != nullptr;
    stop();
    const MediaTime place = std::clamp(time, MediaTime::zero(), duration());
    m_position = place.converted(m_item->format().sampleRate).value();
    if (wasPlaying && !start())
        storeRate(0);
    tellTime();
}

float AudioPlayer::averagePower(int channel) const {
    return m_feed ? m_feed->power(&Feed::Levels::average, channel) : LevelMeter::Silence;
}

float AudioPlayer::peakPower(int channel) const {
    return m_feed ? m_feed->power(&Feed::Levels::peak, channel) : LevelMeter::Silence;
}

Error AudioPlayer::error() const {
    return m_error;
}

QVariant AudioPlayer::valueForKey(const QString &key) const {
    if (key == u"rate")
        return m_rate;
    if (key == u"currentTime")
        return QVariant::fromValue(currentTime());
    return Object::valueForKey(key);
}

bool AudioPlayer::start() {
    const AudioRoute route = m_session->currentRoute();
    m_outputUid = route.outputs.isEmpty() ? QString() : route.outputs.first().uid;
    m_feed = std::make_shared<Feed>(m_item, m_position);
    if (!m_feed->open(
            *m_session, [this](const Error &error) { failWith(error); }, &m_error)) {
        m_feed.reset();
        return false;
    }
    m_timer = MainLoop::shared().repeat(1 / TimesASecond, [this] { follow(); });
    return true;
}

void AudioPlayer::stop() {
    if (!m_feed)
        return;
    m_timer.invalidate();
    m_position = m_feed->position();
    std::exchange(m_feed, nullptr)->end();
}

void AudioPlayer::restart() {
    stop();
    if (!start())
        storeRate(0);
}

void AudioPlayer::follow() {
    // An observer may drop the player.
    const ObjectPointer self = shared_from_this();
    if (!m_feed->hasEnded())
        return tellTime();
    if (const Error error = m_feed->error())
        return failWith(error);
    stop();
    m_position = m_item->length();
    tellTime();
    // Unless the observer has started something new.
    if (!m_feed)
        storeRate(0);
}

void AudioPlayer::failWith(const Error &error) {
    const ObjectPointer self = shared_from_this();
    stop();
    // An output that is unplugged is no fault of what was played.
    if (!error.is(PosixErrorDomain, ENODEV))
        m_error = error;
    storeRate(0);
}

void AudioPlayer::storeRate(float rate) {
    if (rate == m_rate)
        return;
    const ChangeScope change(this, u"rate"_s);
    m_rate = rate;
}

void AudioPlayer::tellTime() {
    const ChangeScope change(this, u"currentTime"_s);
}
