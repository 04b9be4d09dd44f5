/*
 * Keeps a connection to a PulseAudio server, mirrors its sinks and sources as lists of ports, and
 * opens streams that move sound between a device and a ring. The server's callbacks run on the
 * loop's own thread with its lock held; they replace the lists and feed the streams. Calls from
 * other threads take the same lock before they touch the context or the lists. News for the
 * listener goes the other way, posted to the main thread through `tell`. When the connection
 * fails, the lists are emptied and a timer on the main thread connects anew.
 */
#include "Platform/Audio/PulseAudioDevices.h"

#include <pulse/pulseaudio.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cmath>
#include <cstring>

namespace {
constexpr double SecondsBetweenTries = 1;
// The longest that `ports` blocks while no answer or failure has come yet.
constexpr double FirstAnswerSeconds = 2;
constexpr double CaptureSeconds = 0.02;

/// Keeps the server's thread from running callbacks.
class Lock {
public:
    explicit Lock(pa_threaded_mainloop *loop)
        : m_loop(loop) {
        pa_threaded_mainloop_lock(loop);
    }
    ~Lock() { pa_threaded_mainloop_unlock(m_loop); }
    Lock(const Lock &) = delete;
    Lock &operator=(const Lock &) = delete;

private:
    pa_threaded_mainloop *m_loop;
};

// Giving up the reference doesn't cancel the operation: its callback still runs. The library
// returns null when it couldn't send the request.
void forget(pa_operation *operation) {
    if (operation)
        pa_operation_unref(operation);
}

/// A port, and where the server knows it.
struct Place {
    AudioPort port;
    QByteArray device;
    /// Empty for a device without sockets.
    QByteArray socket;
    bool isActive = true;
    pa_cvolume volume;
};

// Works for sinks and sources alike, as both have a property list. Bluetooth is decided before the
// socket, and USB only after it, so the headphone socket of a USB device counts as headphones.
template <typename Info>
QString typeOf(const Info &info, int socketType, bool isInput) {
    // A missing key gives null, which makes an empty array, so the comparisons below simply fail.
    const auto property = [&](const char *key) { return QByteArray(pa_proplist_gets(info.proplist, key)); };
    if (property(PA_PROP_DEVICE_BUS) == "bluetooth") {
        // The profile may stand under either key; joined, one search covers both. Whatever doesn't
        // mention A2DP counts as hands-free.
        const QByteArray profile = property("bluetooth.protocol") + property("api.bluez5.profile");
        return profile.contains("a2dp") ? AudioPortType::BluetoothA2DP : AudioPortType::BluetoothHFP;
    }
    switch (socketType) {
    case PA_DEVICE_PORT_TYPE_HEADSET:
    case PA_DEVICE_PORT_TYPE_HEADPHONES:
        return isInput ? AudioPortType::HeadsetMic : AudioPortType::Headphones;
    case PA_DEVICE_PORT_TYPE_LINE:
        return isInput ? AudioPortType::LineIn : AudioPortType::LineOut;
    case PA_DEVICE_PORT_TYPE_HDMI:
        return AudioPortType::Hdmi;
    case PA_DEVICE_PORT_TYPE_EARPIECE:
    case PA_DEVICE_PORT_TYPE_HANDSET:
        return AudioPortType::BuiltInReceiver;
    default:
        break;
    }
    if (property(PA_PROP_DEVICE_BUS) == "usb")
        return AudioPortType::Usb;
    return isInput ? AudioPortType::BuiltInMic : AudioPortType::BuiltInSpeaker;
}

// Adds one place for each socket that may be in use, or a single one for a device without sockets.
// What belongs to the device is filled in once and shared by all its places.
template <typename Info>
void addPlaces(const Info &info, bool isInput, QList<Place> &places) {
    Place place;
    place.device = info.name;
    place.volume = info.volume;
    place.port.channels = info.sample_spec.channels;
    place.port.sampleRate = int(info.sample_spec.rate);
    const QString uid = QString::fromUtf8(info.name);
    const QString name = QString::fromUtf8(info.description);
    for (uint32_t i = 0; i < info.n_ports; ++i) {
        const auto &socket = *info.ports[i];
        // Only a definite no is left out; a socket whose state the server doesn't know stays in
        // the list.
        if (socket.available == PA_PORT_AVAILABLE_NO)
            continue;
        place.socket = socket.name;
        place.isActive = info.ports[i] == info.active_port;
        // Device and socket together, as in "device#socket", since several sockets share one
        // device. `find` looks for this text.
        place.port.uid = uid + u'#' + QString::fromUtf8(socket.name);
        place.port.name = QString::fromUtf8(socket.description);
        place.port.type = typeOf(info, int(socket.type), isInput);
        // The socket in use is what the system has chosen.
        place.isActive ? places.prepend(place) : places.append(place);
    }
    // This asks for the sockets the device has, not for those added: a device with all of them
    // unplugged gets no place.
    if (info.n_ports == 0) {
        place.port.uid = uid;
        place.port.name = name;
        place.port.type = typeOf(info, PA_DEVICE_PORT_TYPE_UNKNOWN, isInput);
        places.append(place);
    }
}

Error errorOf(int number) {
    switch (number) {
    case PA_ERR_NOENTITY:
    case PA_ERR_KILLED:
        return Error::posix(ENODEV);
    case PA_ERR_ACCESS:
    case PA_ERR_AUTHKEY:
        return Error::posix(EACCES);
    case PA_ERR_BUSY:
        return Error::posix(EBUSY);
    case PA_ERR_CONNECTIONREFUSED:
    case PA_ERR_CONNECTIONTERMINATED:
        return Error::posix(ECONNRESET);
    default:
        return Error::posix(EIO);
    }
}
} // namespace

/// Lives on the server's thread, under its lock, apart from what is marked.
struct PulseAudioDevices::Private : std::enable_shared_from_this<Private> {
    // The loop doesn't run yet; the constructor of PulseAudioDevices starts it.
    explicit Private(const QByteArray &address)
        : server(address)
        , loop(pa_threaded_mainloop_new()) {}

    // Runs when the last owner lets go, which may be a stream that outlives the devices.
    ~Private() { pa_threaded_mainloop_free(loop); }

    // Also called by the retry timer. A context that has failed can't connect again, so each try
    // makes a new one.
    void connect() {
        const Lock lock(loop);
        disconnect();
        context = pa_context_new(pa_threaded_mainloop_get_api(loop), "Sonvera");
        pa_context_set_state_callback(
            context, [](pa_context *, void *self) { static_cast<Private *>(self)->followState(); }, this);
        pa_context_set_subscribe_callback(
            context,
            [](pa_context *, pa_subscription_event_type_t, uint32_t, void *self) {
                static_cast<Private *>(self)->askForPorts();
            },
            this);
        // Null lets the library find the default server itself, and the flag keeps it from
        // starting one.
        if (pa_context_connect(context, server.isEmpty() ? nullptr : server.constData(),
                PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0)
            followState();
    }

    void disconnect() {
        if (!context)
            return;
        // The callbacks go first: disconnecting changes the state, and `followState` would take
        // that for a lost server and try again.
        pa_context_set_state_callback(context, nullptr, nullptr);
        pa_context_set_subscribe_callback(context, nullptr, nullptr);
        pa_context_disconnect(context);
        pa_context_unref(context);
        context = nullptr;
    }

    bool isReady() const { return context && pa_context_get_state(context) == PA_CONTEXT_READY; }

    void followState() {
        switch (pa_context_get_state(context)) {
        case PA_CONTEXT_READY:
            // Subscribing comes before asking, so that a change between the two still leads to a
            // new list.
            forget(pa_context_subscribe(context,
                pa_subscription_mask_t(PA_SUBSCRIPTION_MASK_SINK | PA_SUBSCRIPTION_MASK_SOURCE |
                                       PA_SUBSCRIPTION_MASK_SERVER | PA_SUBSCRIPTION_MASK_CARD),
                nullptr, nullptr));
            askForPorts();
            break;
        case PA_CONTEXT_FAILED:
        case PA_CONTEXT_TERMINATED:
            // Emptied at once, so that `find` offers no device of a server that is gone. Settling
            // then releases a caller that waits in `ports`.
            inputs.clear();
            outputs.clear();
            settle();
            // Each failed retry comes here too, but the exchange lets the listener hear of the
            // loss only once.
            tell([](Private &self) {
                if (std::exchange(self.isConnected, false) && self.listener)
                    self.listener->servicesWereLost();
                // The timer holds a plain reference, so the destructor invalidates it.
                self.retry = MainLoop::shared().after(SecondsBetweenTries, [&self] { self.connect(); });
            });
            break;
        default:
            break;
        }
    }

    /// The server answers in the order of the questions, so the last answer ends the list.
    void askForPorts() {
        if (!isReady())
            return;
        // This answer opens a round by emptying the new lists. Rounds asked for in quick
        // succession therefore follow each other without mixing their ports.
        forget(pa_context_get_server_info(
            context,
            [](pa_context *, const pa_server_info *info, void *data) {
                Private &self = *static_cast<Private *>(data);
                self.newInputs.clear();
                self.newOutputs.clear();
                self.defaultSource = info ? info->default_source_name : nullptr;
                self.defaultSink = info ? info->default_sink_name : nullptr;
            },
            this));
        // Called once for each sink and once more with `end` set. That last call needs no action,
        // as the sources are still to come.
        forget(pa_context_get_sink_info_list(
            context,
            [](pa_context *, const pa_sink_info *info, int end, void *data) {
                if (!end && info)
                    addPlaces(*info, false, static_cast<Private *>(data)->newOutputs);
            },
            this));
        forget(pa_context_get_source_info_list(
            context,
            [](pa_context *, const pa_source_info *info, int end, void *data) {
                Private &self = *static_cast<Private *>(data);
                // A negative `end` reports an error; it too closes the round, with what has been
                // gathered.
                if (end)
                    return self.takePorts();
                // What an output plays is an input only for those who have chosen it.
                if (info && (info->monitor_of_sink == PA_INVALID_INDEX || info->name == self.defaultSource))
                    addPlaces(*info, true, self.newInputs);
            },
            this));
    }

    void takePorts() {
        // Brings the default device's active socket to the front and leaves the rest in order. If
        // B is the default, the active places A, B, C become B, A, C.
        const auto sort = [](QList<Place> &places, const QByteArray &device) {
            std::stable_partition(places.begin(), places.end(),
                [&](const Place &place) { return place.device == device && place.isActive; });
        };
        sort(newInputs, defaultSource);
        sort(newOutputs, defaultSink);
        // Only ports are compared, with their order. A new default therefore counts as a change,
        // while a new volume is stored without telling the listener.
        const auto isSame = [](const QList<Place> &first, const QList<Place> &second) {
            return std::ranges::equal(first, second, {}, &Place::port, &Place::port);
        };
        const bool changed = !isSame(inputs, newInputs) || !isSame(outputs, newOutputs);
        inputs = newInputs;
        outputs = newOutputs;
        settle();
        tell([changed](Private &self) {
            // On the first connection `wasConnected` is still false, so this isn't a return. After
            // a loss it is true, and the listener hears of a reset instead of a change of ports.
            // While connected, the second exchange is skipped.
            const bool isBack =
                !std::exchange(self.isConnected, true) && std::exchange(self.wasConnected, true);
            // Only after the flags, which must stay right even while nobody listens.
            if (!self.listener)
                return;
            if (isBack)
                self.listener->servicesWereReset();
            else if (changed)
                self.listener->portsDidChange();
        });
    }

    // The flag is never taken back, so `ports` waits only for the first result. The signal wakes
    // it.
    void settle() {
        isSettled = true;
        pa_threaded_mainloop_signal(loop, 0);
    }

    /// Calls on the main thread, while the devices are there.
    void tell(std::function<void(Private &)> call) {
        // The weak pointer drops calls that arrive after the end. `isClosed` is needed as well,
        // because an open stream keeps this object alive beyond the devices.
        MainLoop::shared().post([weak = weak_from_this(), call = std::move(call)] {
            const auto self = weak.lock();
            if (self && !self->isClosed)
                call(*self);
        });
    }

    // The pointer leads into a list that the next answer replaces, so it holds only while the
    // caller keeps the lock. Null when no port has that uid.
    const Place *find(Direction direction, const QString &uid) const {
        const QList<Place> &places = direction == Direction::Input ? inputs : outputs;
        const auto found = std::ranges::find(places, uid, [](const Place &place) { return place.port.uid; });
        return found == places.end() ? nullptr : &*found;
    }

    const QByteArray server;
    pa_threaded_mainloop *const loop;
    // Null after `disconnect`, which `isReady` allows for.
    pa_context *context = nullptr;
    // The new lists collect a round of answers; `takePorts` then swaps them in under the lock, so
    // that nobody sees half a list.
    QList<Place> inputs, outputs, newInputs, newOutputs;
    QByteArray defaultSource, defaultSink;
    bool isSettled = false;

    // Of the main thread.
    Listener *listener = nullptr;
    // `isConnected` follows what the listener was told, `wasConnected` stays true after the first
    // connection, and `isClosed` silences all calls still queued.
    bool isConnected = false, wasConnected = false, isClosed = false;
    Timer retry;
};

// One stream between a device and a ring. After `connect`, the server's thread moves the sound in
// `capture` or `play`, and failures reach the owner on the main thread.
class PulseAudioDevices::Stream final : public AudioStream {
public:
    Stream(std::shared_ptr<Private> devices, std::shared_ptr<SampleRing> ring,
        std::function<void(const Error &)> failed)
        : d(std::move(devices))
        , m_ring(std::move(ring))
        , m_failed(std::make_shared<std::function<void(const Error &)>>(std::move(failed))) {}

    ~Stream() override {
        const Lock lock(d->loop);
        // There is none if opening ended before the stream was made.
        if (!m_stream)
            return;
        // The callbacks hold a bare pointer to this object, so they are removed before
        // disconnecting can call them.
        pa_stream_set_state_callback(m_stream, nullptr, nullptr);
        pa_stream_set_event_callback(m_stream, nullptr, nullptr);
        pa_stream_set_read_callback(m_stream, nullptr, nullptr);
        pa_stream_set_write_callback(m_stream, nullptr, nullptr);
        pa_stream_disconnect(m_stream);
        pa_stream_unref(m_stream);
    }

    /// Under the lock.
    bool connect(Direction direction, const Place &place, Error *error) {
        const AudioFormat format = m_ring->format();
        // Native floats in the ring's own format, so that the callbacks can copy without
        // converting; the server adapts them to the device.
        const pa_sample_spec spec{PA_SAMPLE_FLOAT32NE, uint32_t(format.sampleRate), uint8_t(format.channels)};
        const bool isInput = direction == Direction::Input;
        m_stream = pa_stream_new(d->context, isInput ? "Recording" : "Playback", &spec, nullptr);
        if (!m_stream)
            return fail(error, errorOf(pa_context_errno(d->context)));
        pa_stream_set_state_callback(
            m_stream, [](pa_stream *, void *self) { static_cast<Stream *>(self)->followState(); }, this);
        pa_stream_set_event_callback(
            m_stream,
            [](pa_stream *, const char *name, pa_proplist *, void *self) {
                static_cast<Stream *>(self)->followEvent(name);
            },
            this);
        // This value leaves a field to the server's choice.
        constexpr auto unset = uint32_t(-1);
        pa_buffer_attr buffer{unset, unset, unset, unset, unset};
        // Both sizes are in bytes. Stereo capture at 48000 Hz asks for 960 frames of 8 bytes, thus
        // 7680. For playback a capacity of 8192 gives 2048 frames, thus 16384 bytes.
        if (isInput)
            buffer.fragsize = uint32_t(CaptureSeconds * format.sampleRate) * uint32_t(frameSize());
        else // Whoever keeps a large ring doesn't ask for a short delay.
            buffer.tlength = uint32_t(m_ring->capacity() / 4) * uint32_t(frameSize());
        // A stream that the server moved to another output would surprise with sound from the speaker.
        const auto flags = pa_stream_flags_t(PA_STREAM_ADJUST_LATENCY | PA_STREAM_AUTO_TIMING_UPDATE |
                                             PA_STREAM_INTERPOLATE_TIMING | PA_STREAM_DONT_MOVE);
        int result = 0;
        if (isInput) {
            pa_stream_set_read_callback(
                m_stream, [](pa_stream *, size_t, void *self) { static_cast<Stream *>(self)->capture(); },
                this);
            result = pa_stream_connect_record(m_stream, place.device.constData(), &buffer, flags);
        } else {
            pa_stream_set_write_callback(
                m_stream,
                [](pa_stream *, size_t size, void *self) { static_cast<Stream *>(self)->play(size); }, this);
            result = pa_stream_connect_playback(
                m_stream, place.device.constData(), &buffer, flags, nullptr, nullptr);
        }
        // Success means only that the request is on its way. A later refusal by the server arrives
        // in `followState`.
        return result >= 0 || fail(error, errorOf(pa_context_errno(d->context)));
    }

    // In seconds, from the server's microseconds. Zero also stands for a stream that isn't ready,
    // for timing not yet known and for a negative value.
    double latency() const override {
        const Lock lock(d->loop);
        pa_usec_t latency = 0;
        int isNegative = 0;
        if (pa_stream_get_state(m_stream) != PA_STREAM_READY ||
            pa_stream_get_latency(m_stream, &latency, &isNegative) < 0 || isNegative)
            return 0;
        return double(latency) / 1e6;
    }

private:
    size_t frameSize() const { return sizeof(float) * size_t(m_ring->format().channels); }

    void capture() {
        while (pa_stream_readable_size(m_stream) > 0) {
            const void *data = nullptr;
            size_t size = 0;
            // No size means an empty buffer, where nothing may be dropped. A size without data is
            // a hole, handled below.
            if (pa_stream_peek(m_stream, &data, &size) < 0 || size == 0)
                return;
            if (data) {
                m_ring->write(static_cast<const float *>(data), qint64(size / frameSize()));
            } else {
                // A hole in the sound keeps its length.
                static constexpr std::array<float, 4096> silence{};
                for (size_t rest = size; rest > 0;) {
                    // The silence is cut to whole frames, or the channels would shift. With 6
                    // channels a frame has 24 bytes, so of the 16384 bytes 16368 are used.
                    const size_t part = std::min(rest, sizeof(silence) / frameSize() * frameSize());
                    m_ring->write(silence.data(), qint64(part / frameSize()));
                    rest -= part;
                }
            }
            // Until it is dropped, peeking returns the same piece again.
            pa_stream_drop(m_stream);
        }
    }

    // `size` is how many bytes the server asks for. They may take several rounds, since the
    // library can offer a smaller buffer than requested.
    void play(size_t size) {
        while (size > 0) {
            void *data = nullptr;
            size_t part = size;
            if (pa_stream_begin_write(m_stream, &data, &part) < 0 || part == 0)
                return;
            // Never more than is still wanted, and whole frames only, as the ring counts in
            // frames.
            part = std::min(part, size) / frameSize() * frameSize();
            const auto filled =
                size_t(m_ring->read(static_cast<float *>(data), qint64(part / frameSize()))) * frameSize();
            // What the ring can't supply becomes silence, so that the server still gets all it
            // asked for.
            std::memset(static_cast<char *>(data) + filled, 0, part - filled);
            pa_stream_write(m_stream, data, part, nullptr, 0, PA_SEEK_RELATIVE);
            size -= part;
        }
    }

    void followState() {
        const pa_stream_state_t state = pa_stream_get_state(m_stream);
        if (state != PA_STREAM_FAILED && state != PA_STREAM_TERMINATED)
            return;
        // Whatever the stream's own reason, a server that is gone comes first.
        const Error error = d->isReady() ? errorOf(pa_context_errno(d->context)) : Error::posix(ECONNRESET);
        // The owner may destroy the stream before the main thread gets to this call; the weak
        // pointer then finds nothing, and the function isn't called.
        d->tell([weak = std::weak_ptr(m_failed), error](Private &) {
            if (const auto failed = weak.lock())
                (*failed)(error);
        });
    }

    void followEvent(const QByteArray &name) {
        // The server asks for a pause with a cork request and ends it with an uncork. Both are
        // only passed on to the listener as an interruption; nothing here halts the stream itself.
        const bool begins = name == PA_STREAM_EVENT_REQUEST_CORK;
        if (!begins && name != PA_STREAM_EVENT_REQUEST_UNCORK)
            return;
        d->tell([begins](Private &self) {
            if (!self.listener)
                return;
            if (begins)
                self.listener->interruptionDidBegin();
            else
                self.listener->interruptionDidEnd(true);
        });
    }

    // Keeps the loop and its lock alive for as long as the stream, whose destructor needs them.
    const std::shared_ptr<Private> d;
    const std::shared_ptr<SampleRing> m_ring;
    // Shared only so that a queued report can hold it weakly.
    const std::shared_ptr<std::function<void(const Error &)>> m_failed;
    pa_stream *m_stream = nullptr;
};

PulseAudioDevices::PulseAudioDevices(const QByteArray &server)
    : d(std::make_shared<Private>(server)) {
    pa_threaded_mainloop_start(d->loop);
    // Not done in Private's constructor, because `tell` needs `weak_from_this`, which works only
    // once a shared pointer owns the object.
    d->connect();
}

PulseAudioDevices::~PulseAudioDevices() {
    // Calls that are already posted do nothing from here on.
    d->isClosed = true;
    d->retry.invalidate();
    {
        const Lock lock(d->loop);
        d->disconnect();
    }
    // Stopping waits for the loop's thread, which may need the lock, so the lock is released
    // before this.
    pa_threaded_mainloop_stop(d->loop);
}

void PulseAudioDevices::setListener(Listener *listener) {
    // Needs no lock: the listener is read only in calls that `tell` runs on the main thread.
    d->listener = listener;
}

// May block until the first list, a failed connection or the time limit. After the limit the list
// may be empty; ports that come later are announced as a change.
QList<AudioPort> PulseAudioDevices::ports(Direction direction) const {
    const Lock lock(d->loop);
    if (!d->isSettled) {
        // Waiting on the loop has no time limit of its own, so a timer on the server's thread
        // settles the matter. It fires once and frees itself.
        pa_context_rttime_new(
            d->context, pa_rtclock_now() + pa_usec_t(FirstAnswerSeconds * 1e6),
            [](pa_mainloop_api *api, pa_time_event *event, const timeval *, void *self) {
                api->time_free(event);
                static_cast<Private *>(self)->settle();
            },
            d.get());
        // Waiting gives up the lock meanwhile, so that the callbacks can run. The flag is tested
        // again after each waking.
        while (!d->isSettled)
            pa_threaded_mainloop_wait(d->loop);
    }
    QList<AudioPort> result;
    for (const Place &place : direction == Direction::Input ? d->inputs : d->outputs)
        result << place.port;
    return result;
}

// Sends nothing to the server: an active setup needs a ready connection, and an inactive one
// succeeds even without.
bool PulseAudioDevices::apply(const AudioSetup &setup, Error *error) {
    const Lock lock(d->loop);
    return !setup.active || d->isReady() || fail(error, Error::posix(ECONNREFUSED));
}

// Each socket is a port of its own here, so there is no source to choose within one.
bool PulseAudioDevices::selectDataSource(Direction, const QString &, qint64, Error *error) {
    return fail(error, Error::posix(ENODEV));
}

std::optional<float> PulseAudioDevices::inputGain(const QString &portUid) const {
    const Lock lock(d->loop);
    const Place *place = d->find(Direction::Input, portUid);
    if (!place)
        return {};
    // The loudest channel counts, and amplification beyond the normal volume reads as 1. Half of
    // PA_VOLUME_NORM gives 0.5.
    return std::min(1.f, float(pa_cvolume_max(&place->volume)) / float(PA_VOLUME_NORM));
}

bool PulseAudioDevices::setInputGain(const QString &portUid, float gain, Error *error) {
    const Lock lock(d->loop);
    const Place *place = d->find(Direction::Input, portUid);
    if (!place || !d->isReady())
        return fail(error, Error::posix(ENODEV));
    // A copy, since the list changes only when the server reports the new volume. Until then
    // `inputGain` returns the old one.
    pa_cvolume volume = place->volume;
    // All channels get the same volume, so a difference between them is lost.
    pa_cvolume_set(&volume, volume.channels, pa_volume_t(std::lround(gain * float(PA_VOLUME_NORM))));
    forget(pa_context_set_source_volume_by_name(
        d->context, place->device.constData(), &volume, nullptr, nullptr));
    return true;
}

void PulseAudioDevices::requestRecordPermission(std::function<void(bool)> answer) {
    // The answer is always yes, but it is posted, so it doesn't arrive within this call.
    MainLoop::shared().post([answer = std::move(answer)] { answer(true); });
}

std::unique_ptr<AudioStream> PulseAudioDevices::open(Direction direction, const QString &portUid,
    std::shared_ptr<SampleRing> ring, std::function<void(const Error &)> failed, Error *error) {
    // Made before the lock is taken, so on failure it is destroyed after the lock is released and
    // can take it itself.
    auto stream = std::make_unique<Stream>(d, std::move(ring), std::move(failed));
    const Lock lock(d->loop);
    const Place *place = d->find(direction, portUid);
    if (!place || !d->isReady()) {
        fail(error, Error::posix(ENODEV));
        return nullptr;
    }
    // The socket must be chosen before the stream starts. The server handles requests in order, so
    // there is no need to wait for this one.
    if (!place->isActive) {
        const auto choose = direction == Direction::Input ? pa_context_set_source_port_by_name
                                                          : pa_context_set_sink_port_by_name;
        forget(choose(d->context, place->device.constData(), place->socket.constData(), nullptr, nullptr));
    }
    if (!stream->connect(direction, *place, error))
        return nullptr;
    return stream;
}
