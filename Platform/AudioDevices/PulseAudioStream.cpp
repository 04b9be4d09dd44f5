#include "Platform/AudioDevices/PulseAudioStream.h"

#include <algorithm>
#include <array>
#include <cstring>

using Direction = AudioDevices::Direction;

namespace {
/// How much sound comes at once: usually, while somebody listens in, and at the end.
constexpr double CaptureSeconds = 0.1, PromptSeconds = 1.0 / 30, LastSeconds = 0.02;
constexpr double MostSecondsForTheRest = 0.15;
constexpr double RetrySeconds = 0.005;
/// Whoever hears the input hears it this much later, and later still after each gap.
constexpr double FirstDelaySeconds = 0.04, LargestDelaySeconds = 0.15;
constexpr double MonitorSeconds = 0.2, MonitorPortionSeconds = 0.01;
constexpr auto Role = "music";

/// A device with many sockets in one has channels without a place in the room.
pa_channel_map channelsFor(const PulseAudioPort &place, int channels) {
    if (place.channels.channels == channels)
        return place.channels;
    pa_channel_map map;
    pa_channel_map_init_extend(&map, unsigned(channels), PA_CHANNEL_MAP_DEFAULT);
    return map;
}

/// After a gap.
void delay(pa_stream *stream) {
    pa_buffer_attr buffer = *pa_stream_get_buffer_attr(stream);
    const auto largest = uint32_t(pa_usec_to_bytes(
        pa_usec_t(LargestDelaySeconds * PA_USEC_PER_SEC), pa_stream_get_sample_spec(stream)));
    buffer.prebuf = std::min(buffer.prebuf * 3 / 2, largest);
    forget(pa_stream_set_buffer_attr(stream, &buffer, nullptr, nullptr));
}
} // namespace

PulseAudioStream::PulseAudioStream(
    std::shared_ptr<PulseAudioServer> server, AudioDevices::StreamRequest request)
    : m_server(std::move(server))
    , m_direction(request.direction)
    , m_isMonitor(request.isMonitor)
    , m_ring(std::move(request.ring))
    , m_failed(std::make_shared<std::function<void(const Error &)>>(std::move(request.failed))) {}

PulseAudioStream::~PulseAudioStream() {
    const PulseAudioServer::Lock lock(*m_server);
    if (m_retry)
        m_server->end(m_retry);
    if (m_stream)
        m_server->release(m_stream);
    m_socket.reset();
}

bool PulseAudioStream::connect(const PulseAudioPort &place, Error *error) {
    const AudioFormat format = m_ring->format();
    const bool isInput = m_direction == Direction::Input;
    const pa_sample_spec spec{PA_SAMPLE_FLOAT32NE, uint32_t(format.sampleRate), uint8_t(format.channels)};
    const PulseAudioPort &device = isInput ? m_server->heardAt(place) : place;
    const pa_channel_map channels = channelsFor(device, format.channels);
    pa_proplist *properties = pa_proplist_new();
    // Only what has a role is asked to be silent during a call, and the application with it.
    const bool hasRole = !isInput && !m_isMonitor;
    m_getsRoleLater = hasRole && m_server->asksTooEarly();
    if (hasRole && !m_getsRoleLater)
        pa_proplist_sets(properties, PA_PROP_MEDIA_ROLE, Role);
    m_stream = pa_stream_new_with_proplist(
        m_server->context(), isInput ? "Recording" : "Playback", &spec, &channels, properties);
    pa_proplist_free(properties);
    if (!m_stream)
        return fail(error, m_server->error());
    pa_stream_set_state_callback(
        m_stream, [](pa_stream *, void *self) { static_cast<PulseAudioStream *>(self)->followState(); },
        this);
    m_server->followRequests(m_stream);
    m_socket = m_server->choose(m_direction, place);

    constexpr auto unset = uint32_t(-1);
    pa_buffer_attr buffer{unset, unset, unset, unset, unset};
    // A stream that the server moved to another output would surprise with sound from the speaker.
    unsigned flags = PA_STREAM_ADJUST_LATENCY | PA_STREAM_AUTO_TIMING_UPDATE | PA_STREAM_INTERPOLATE_TIMING |
                     PA_STREAM_DONT_MOVE;
    int result = 0;
    if (isInput) {
        buffer.fragsize = uint32_t(CaptureSeconds * format.sampleRate) * uint32_t(frameSize());
        // Of many microphones, the first ones count; the two of a pair are mixed.
        if (device.channels.channels > 2)
            flags |= PA_STREAM_NO_REMAP_CHANNELS;
        pa_stream_set_read_callback(
            m_stream,
            [](pa_stream *, size_t, void *self) { static_cast<PulseAudioStream *>(self)->capture(); }, this);
        result =
            pa_stream_connect_record(m_stream, device.device.constData(), &buffer, pa_stream_flags_t(flags));
    } else {
        const auto bytes = [&](double seconds) {
            return uint32_t(seconds * format.sampleRate) * uint32_t(frameSize());
        };
        if (m_isMonitor) {
            // The device's own delay stays short, whatever waits for it.
            flags ^= PA_STREAM_ADJUST_LATENCY | PA_STREAM_EARLY_REQUESTS;
            buffer.tlength = bytes(MonitorSeconds);
            buffer.minreq = bytes(MonitorPortionSeconds);
            buffer.prebuf = bytes(FirstDelaySeconds);
            pa_stream_set_underflow_callback(
                m_stream, [](pa_stream *stream, void *) { delay(stream); }, nullptr);
        } else {
            // Whoever keeps a large ring doesn't ask for a short delay.
            buffer.tlength = uint32_t(m_ring->capacity() / 4) * uint32_t(frameSize());
        }
        pa_stream_set_write_callback(
            m_stream, [](pa_stream *, size_t, void *self) { static_cast<PulseAudioStream *>(self)->play(); },
            this);
        result = pa_stream_connect_playback(
            m_stream, device.device.constData(), &buffer, pa_stream_flags_t(flags), nullptr, nullptr);
    }
    return result >= 0 || fail(error, m_server->error());
}

double PulseAudioStream::latency() const {
    const PulseAudioServer::Lock lock(*m_server);
    pa_usec_t latency = 0;
    int isNegative = 0;
    if (pa_stream_get_state(m_stream) != PA_STREAM_READY ||
        pa_stream_get_latency(m_stream, &latency, &isNegative) < 0 || isNegative)
        return 0;
    return double(latency) / PA_USEC_PER_SEC;
}

void PulseAudioStream::setPrompt(bool prompt) {
    const PulseAudioServer::Lock lock(*m_server);
    if (std::exchange(m_isPrompt, prompt) != prompt)
        askForPieces(prompt ? PromptSeconds : CaptureSeconds);
}

void PulseAudioStream::fetchRest() {
    const PulseAudioServer::Lock lock(*m_server);
    if (!askForPieces(LastSeconds))
        return;
    // What the server has held back since the last piece comes now, in several.
    const double held = double(pa_rtclock_now() - m_lastPiece) / PA_USEC_PER_SEC;
    const qint64 all = m_ring->framesWritten() + qint64(held * m_ring->format().sampleRate);
    m_server->wait(MostSecondsForTheRest,
        [&] { return m_ring->framesWritten() >= all || pa_stream_get_state(m_stream) != PA_STREAM_READY; });
    askForPieces(m_isPrompt ? PromptSeconds : CaptureSeconds);
}

bool PulseAudioStream::askForPieces(double seconds) {
    if (pa_stream_get_state(m_stream) != PA_STREAM_READY)
        return false;
    pa_buffer_attr buffer = *pa_stream_get_buffer_attr(m_stream);
    buffer.fragsize = uint32_t(seconds * m_ring->format().sampleRate) * uint32_t(frameSize());
    forget(pa_stream_set_buffer_attr(m_stream, &buffer, nullptr, nullptr));
    return true;
}

void PulseAudioStream::capture() {
    static constexpr std::array<float, 4096> silence{};
    const int channels = m_ring->format().channels;
    const void *data = nullptr;
    size_t size = 0;
    while (pa_stream_peek(m_stream, &data, &size) >= 0 && size > 0) {
        const auto frames = qint64(size / frameSize());
        while (m_taken < frames) {
            // A hole in the sound keeps its length.
            const qint64 part =
                data ? frames - m_taken : std::min(frames - m_taken, qint64(silence.size()) / channels);
            const float *samples =
                data ? static_cast<const float *>(data) + m_taken * channels : silence.data();
            const qint64 written = m_ring->write(samples, part);
            m_taken += written;
            // What finds no room waits for the next piece to come.
            if (written < part)
                return;
        }
        m_taken = 0;
        pa_stream_drop(m_stream);
    }
    m_lastPiece = pa_rtclock_now();
    m_server->signal();
}

void PulseAudioStream::play() {
    for (;;) {
        const size_t wanted = pa_stream_writable_size(m_stream);
        if (wanted == size_t(-1) || wanted < frameSize())
            return;
        const bool isClosed = m_ring->isClosed();
        const qint64 available = m_ring->available();
        // The server still has something to play while more is on its way.
        if (!isClosed && available == 0)
            return playSoon();
        // The output's clock is slower. One gap now, or a little would be lost again and again.
        if (m_isMonitor && available > m_ring->capacity() / 2)
            forget(pa_stream_flush(m_stream, nullptr, nullptr));
        void *data = nullptr;
        size_t part = wanted;
        if (pa_stream_begin_write(m_stream, &data, &part) < 0 || part == 0)
            return;
        part = std::min(part, wanted) / frameSize() * frameSize();
        if (!isClosed)
            part = std::min(part, size_t(available) * frameSize());
        const auto filled =
            size_t(m_ring->read(static_cast<float *>(data), qint64(part / frameSize()))) * frameSize();
        std::memset(static_cast<char *>(data) + filled, 0, part - filled);
        pa_stream_write(m_stream, data, part, nullptr, 0, PA_SEEK_RELATIVE);
    }
}

void PulseAudioStream::playSoon() {
    const pa_usec_t time = pa_rtclock_now() + pa_usec_t(RetrySeconds * PA_USEC_PER_SEC);
    if (m_retry)
        return pa_context_rttime_restart(pa_stream_get_context(m_stream), m_retry, time);
    m_retry = pa_context_rttime_new(
        pa_stream_get_context(m_stream), time,
        [](pa_mainloop_api *, pa_time_event *, const timeval *, void *self) {
            static_cast<PulseAudioStream *>(self)->play();
        },
        this);
}

void PulseAudioStream::followState() {
    const pa_stream_state_t state = pa_stream_get_state(m_stream);
    if (state == PA_STREAM_READY && m_getsRoleLater) {
        pa_proplist *properties = pa_proplist_new();
        pa_proplist_sets(properties, PA_PROP_MEDIA_ROLE, Role);
        forget(pa_stream_proplist_update(m_stream, PA_UPDATE_MERGE, properties, nullptr, nullptr));
        pa_proplist_free(properties);
    }
    if (m_isPrompt)
        askForPieces(PromptSeconds);
    if (state != PA_STREAM_FAILED && state != PA_STREAM_TERMINATED)
        return;
    // Who then looks for another port finds those that are left.
    m_server->tellAfterPorts([weak = std::weak_ptr(m_failed), error = m_server->error()] {
        if (const auto failed = weak.lock())
            (*failed)(error);
    });
}
