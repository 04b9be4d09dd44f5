#include "Platform/AudioDevices/PulseAudioServer.h"
#include "Platform/Kernel/Identity.h"

#include <algorithm>
#include <cerrno>

namespace {
constexpr double SecondsBetweenTries = 1;
constexpr double AnswerSeconds = 2;
} // namespace

PulseAudioServer::SocketChoice::SocketChoice(
    std::shared_ptr<PulseAudioServer> server, Direction direction, const PulseAudioPort &place)
    : m_server(std::move(server))
    , m_direction(direction)
    , m_device(place.device)
    , m_socket(place.socket) {
    if (const auto other = m_server->m_choices.find(m_device); other != m_server->m_choices.end()) {
        m_before = other->second->m_before;
    } else {
        for (const PulseAudioPort &port : m_server->ports(direction)) {
            if (port.device == m_device && port.isActive)
                m_before = port.socket;
        }
    }
    m_server->m_choices[m_device] = this;
    m_server->activate(direction, m_device, m_socket);
}

PulseAudioServer::SocketChoice::~SocketChoice() {
    const auto choice = m_server->m_choices.find(m_device);
    if (choice == m_server->m_choices.end() || choice->second != this)
        return;
    m_server->m_choices.erase(choice);
    if (!m_before.isEmpty() && m_server->isReady())
        m_server->activate(m_direction, m_device, m_before);
}

PulseAudioServer::PulseAudioServer(const QByteArray &address)
    : m_address(address)
    , m_loop(pa_threaded_mainloop_new()) {}

PulseAudioServer::~PulseAudioServer() {
    pa_threaded_mainloop_free(m_loop);
}

void PulseAudioServer::open() {
    pa_threaded_mainloop_start(m_loop);
    connect();
}

void PulseAudioServer::close() {
    m_isClosed = true;
    m_retry.invalidate();
    {
        const Lock lock(*this);
        disconnect();
    }
    pa_threaded_mainloop_stop(m_loop);
}

Error PulseAudioServer::error() const {
    // Whatever else went wrong, a server that is gone comes first.
    if (!isReady())
        return Error::posix(ECONNRESET);
    switch (pa_context_errno(m_context)) {
    case PA_ERR_NOENTITY:
    case PA_ERR_KILLED:
        return Error::posix(ENODEV);
    case PA_ERR_ACCESS:
    case PA_ERR_AUTHKEY:
        return Error::posix(EACCES);
    case PA_ERR_BUSY:
        return Error::posix(EBUSY);
    case PA_ERR_TIMEOUT:
        return Error::posix(ETIMEDOUT);
    default:
        return Error::posix(EIO);
    }
}

void PulseAudioServer::connect() {
    const Lock lock(*this);
    disconnect();
    pa_proplist *properties = pa_proplist_new();
    pa_proplist_sets(properties, PA_PROP_APPLICATION_ID, Identity::bundleIdentifier.toUtf8().constData());
    m_context = pa_context_new_with_proplist(
        pa_threaded_mainloop_get_api(m_loop), Identity::name.toUtf8().constData(), properties);
    pa_proplist_free(properties);
    pa_context_set_state_callback(
        m_context, [](pa_context *, void *self) { static_cast<PulseAudioServer *>(self)->followState(); },
        this);
    pa_context_set_subscribe_callback(
        m_context,
        [](pa_context *, pa_subscription_event_type_t event, uint32_t, void *data) {
            PulseAudioServer &self = *static_cast<PulseAudioServer *>(data);
            if ((event & PA_SUBSCRIPTION_EVENT_FACILITY_MASK) == PA_SUBSCRIPTION_EVENT_SINK_INPUT)
                self.askForPlayers();
            else
                self.askForPorts();
        },
        this);
    // A failure comes as a state.
    pa_context_connect(
        m_context, m_address.isEmpty() ? nullptr : m_address.constData(), PA_CONTEXT_NOAUTOSPAWN, nullptr);
}

void PulseAudioServer::disconnect() {
    if (!m_context)
        return;
    pa_context_set_state_callback(m_context, nullptr, nullptr);
    pa_context_set_subscribe_callback(m_context, nullptr, nullptr);
    pa_context_disconnect(m_context);
    pa_context_unref(m_context);
    m_context = nullptr;
    m_activated.clear();
    m_isOtherAudioPlaying = m_hasFoundPlayer = false;
    m_activations = m_questions = m_answers = 0;
}

void PulseAudioServer::followState() {
    switch (pa_context_get_state(m_context)) {
    case PA_CONTEXT_READY:
        forget(pa_context_subscribe(m_context,
            pa_subscription_mask_t(PA_SUBSCRIPTION_MASK_SINK | PA_SUBSCRIPTION_MASK_SOURCE |
                                   PA_SUBSCRIPTION_MASK_SERVER | PA_SUBSCRIPTION_MASK_CARD |
                                   PA_SUBSCRIPTION_MASK_SINK_INPUT | PA_SUBSCRIPTION_MASK_SOURCE_OUTPUT),
            nullptr, nullptr));
        askForPlayers();
        askForPorts();
        break;
    case PA_CONTEXT_FAILED:
    case PA_CONTEXT_TERMINATED:
        m_inputs.clear();
        m_outputs.clear();
        m_hasAnswered = true;
        signal();
        for (auto &[number, call] : std::exchange(m_callsAfterPorts, {}))
            tell(std::move(call));
        tell([this] {
            if (std::exchange(m_isConnected, false) && m_listener)
                m_listener->servicesWereLost();
            m_retry = MainLoop::shared().after(SecondsBetweenTries, [this] { connect(); });
        });
        break;
    default:
        break;
    }
}

void PulseAudioServer::askForPorts() {
    if (!isReady())
        return;
    ++m_questions;
    // The server answers in the order of the questions, so the last answer ends the list.
    forget(pa_context_get_server_info(
        m_context,
        [](pa_context *, const pa_server_info *info, void *data) {
            PulseAudioServer &self = *static_cast<PulseAudioServer *>(data);
            self.m_newInputs.clear();
            self.m_newOutputs.clear();
            self.m_newSources.clear();
            self.m_defaultSource = info ? info->default_source_name : nullptr;
            self.m_defaultSink = info ? info->default_sink_name : nullptr;
            self.m_asksTooEarly = info && !QByteArrayView(info->server_name).contains("PipeWire");
        },
        this));
    forget(pa_context_get_sink_info_list(
        m_context,
        [](pa_context *, const pa_sink_info *info, int end, void *data) {
            if (end || !info)
                return;
            static_cast<PulseAudioServer *>(data)->m_newOutputs << portsOf(*info);
        },
        this));
    forget(pa_context_get_source_info_list(
        m_context,
        [](pa_context *, const pa_source_info *info, int end, void *data) {
            if (end || !info)
                return;
            PulseAudioServer &self = *static_cast<PulseAudioServer *>(data);
            self.m_newSources[info->index] = info->name;
            // What an output plays is an input only for those who have chosen it.
            if (info->monitor_of_sink == PA_INVALID_INDEX || info->name == self.m_defaultSource)
                self.m_newInputs << portsOf(*info);
        },
        this));
    forget(pa_context_get_source_output_info_list(
        m_context,
        [](pa_context *, const pa_source_output_info *info, int end, void *data) {
            PulseAudioServer &self = *static_cast<PulseAudioServer *>(data);
            if (end)
                return self.takePorts();
            const QByteArray group = info ? echoGroupOf(info->proplist) : QByteArray();
            for (PulseAudioPort &place : self.m_newInputs) {
                if (!group.isEmpty() && place.echoGroup == group)
                    place.original = self.m_newSources[info->source];
            }
        },
        this));
}

void PulseAudioServer::askForPlayers() {
    forget(pa_context_get_sink_input_info_list(
        m_context,
        [](pa_context *context, const pa_sink_input_info *info, int end, void *data) {
            PulseAudioServer &self = *static_cast<PulseAudioServer *>(data);
            if (end)
                self.m_isOtherAudioPlaying = std::exchange(self.m_hasFoundPlayer, false);
            else if (info->client != PA_INVALID_INDEX && info->client != pa_context_get_index(context))
                self.m_hasFoundPlayer |= !info->corked;
        },
        this));
}

void PulseAudioServer::takePorts() {
    // Where there's no microphone, the system offers what its output plays, and a moment longer when one has
    // come. A memo of that would surprise; who has chosen it in place of a microphone wants it.
    if (std::ranges::none_of(
            m_newInputs, [](const PulseAudioPort &place) { return place.isPlugged && !place.isMonitor; }))
        m_fallbackSource = m_defaultSource;
    else if (m_fallbackSource != m_defaultSource)
        m_fallbackSource.clear();
    for (PulseAudioPort &place : m_newInputs)
        place.port.needsChoice = place.isMonitor && place.device == m_fallbackSource;
    sort(m_newInputs, m_defaultSource);
    sort(m_newOutputs, m_defaultSink);
    const auto isSame = [](const QList<PulseAudioPort> &first, const QList<PulseAudioPort> &second) {
        return std::ranges::equal(first, second, [](const PulseAudioPort &one, const PulseAudioPort &other) {
            return one.port == other.port && pa_cvolume_equal(&one.volume, &other.volume);
        });
    };
    const bool changed = !isSame(m_inputs, m_newInputs) || !isSame(m_outputs, m_newOutputs);
    m_inputs = m_newInputs;
    m_outputs = m_newOutputs;
    m_hasAnswered = true;
    signal();
    tell([this, changed] {
        const bool isBack = !std::exchange(m_isConnected, true) && std::exchange(m_wasConnected, true);
        if (!m_listener)
            return;
        if (isBack)
            m_listener->servicesWereReset();
        else if (changed)
            m_listener->portsDidChange();
    });
    ++m_answers;
    while (!m_callsAfterPorts.empty() && m_callsAfterPorts.begin()->first <= m_answers)
        tell(std::move(m_callsAfterPorts.extract(m_callsAfterPorts.begin()).mapped()));
}

void PulseAudioServer::sort(QList<PulseAudioPort> &ports, const QByteArray &defaultDevice) {
    // The system falls back on a device without a plug where it has nothing better; it may be mistaken.
    ports.removeIf(
        [&](const PulseAudioPort &place) { return !place.isPlugged && place.device != defaultDevice; });
    tellApart(ports);
    for (PulseAudioPort &place : ports) {
        if (const auto activated = m_activated.find(place.device); activated != m_activated.end())
            place.isActive = place.socket == activated->second;
    }
    // What we have chosen for a while isn't the system's choice, unless somebody has chosen again since.
    std::map<QByteArray, QByteArray> systemsChoices;
    for (const PulseAudioPort &place : ports) {
        const auto choice = m_choices.find(place.device);
        if (choice == m_choices.end())
            continue;
        const auto active = std::ranges::find_if(ports,
            [&](const PulseAudioPort &other) { return other.device == place.device && other.isActive; });
        if (active != ports.end() && active->socket != choice->second->m_socket)
            m_choices.erase(choice);
        else if (place.socket == choice->second->m_before)
            systemsChoices[place.device] = place.socket;
    }
    std::ranges::stable_sort(ports, {}, [&](const PulseAudioPort &place) {
        const auto choice = systemsChoices.find(place.device);
        const bool isChosen =
            choice == systemsChoices.end() ? place.isActive : place.socket == choice->second;
        return !isChosen ? 2 : place.device != defaultDevice ? 1 : 0;
    });
}

void PulseAudioServer::activate(Direction direction, const QByteArray &device, const QByteArray &socket) {
    for (PulseAudioPort &place : direction == Direction::Input ? m_inputs : m_outputs) {
        if (place.device == device)
            place.isActive = place.socket == socket;
    }
    m_activated[device] = socket;
    ++m_activations;
    const auto ask =
        direction == Direction::Input ? pa_context_set_source_port_by_name : pa_context_set_sink_port_by_name;
    forget(ask(
        m_context, device.constData(), socket.constData(),
        [](pa_context *, int, void *data) {
            PulseAudioServer &self = *static_cast<PulseAudioServer *>(data);
            if (--self.m_activations == 0)
                self.m_activated.clear();
        },
        this));
}

const PulseAudioPort *PulseAudioServer::find(Direction direction, const QString &uid) const {
    const QList<PulseAudioPort> &all = ports(direction);
    const auto found =
        std::ranges::find(all, uid, [](const PulseAudioPort &place) { return place.port.uid; });
    return found == all.end() ? nullptr : &*found;
}

const PulseAudioPort &PulseAudioServer::heardAt(const PulseAudioPort &input) const {
    const auto found = std::ranges::find_if(m_inputs, [&](const PulseAudioPort &other) {
        return m_improvesInputs ? other.original == input.device : other.device == input.original;
    });
    return found == m_inputs.end() ? input : *found;
}

void PulseAudioServer::setVolume(const QByteArray &source, const pa_cvolume &volume) {
    for (PulseAudioPort &place : m_inputs) {
        if (place.device == source)
            place.volume = volume;
    }
    forget(pa_context_set_source_volume_by_name(
        m_context, source.constData(), &volume,
        [](pa_context *, int success, void *self) {
            if (!success)
                static_cast<PulseAudioServer *>(self)->askForPorts();
        },
        this));
}

std::unique_ptr<PulseAudioServer::SocketChoice> PulseAudioServer::choose(
    Direction direction, const PulseAudioPort &place) {
    if (place.socket.isEmpty() || (place.isActive && !m_choices.contains(place.device)))
        return nullptr;
    return std::make_unique<SocketChoice>(shared_from_this(), direction, place);
}

void PulseAudioServer::waitForPorts() {
    wait(AnswerSeconds, [this] { return m_hasAnswered; });
    m_hasAnswered = true;
}

void PulseAudioServer::wait(double seconds, const std::function<bool()> &isDone) {
    if (isDone())
        return;
    struct Limit {
        PulseAudioServer &server;
        bool isReached = false;
    } limit{*this};
    pa_time_event *timer = pa_context_rttime_new(
        m_context, pa_rtclock_now() + pa_usec_t(seconds * PA_USEC_PER_SEC),
        [](pa_mainloop_api *, pa_time_event *, const timeval *, void *data) {
            Limit &own = *static_cast<Limit *>(data);
            own.isReached = true;
            own.server.signal();
        },
        &limit);
    while (!limit.isReached && !isDone())
        pa_threaded_mainloop_wait(m_loop);
    end(timer);
}

void PulseAudioServer::tell(std::function<void()> call) {
    onMainWhileAlive(this, [call = std::move(call)](const PulseAudioServer &self) {
        if (!self.m_isClosed)
            call();
    });
}

void PulseAudioServer::tellAfterPorts(std::function<void()> call) {
    if (!isReady())
        return tell(std::move(call));
    askForPorts();
    m_callsAfterPorts.emplace(m_questions, std::move(call));
}

void PulseAudioServer::followRequests(pa_stream *stream) {
    pa_stream_set_event_callback(
        stream,
        [](pa_stream *source, const char *name, pa_proplist *, void *self) {
            static_cast<PulseAudioServer *>(self)->followRequest(source, name);
        },
        this);
}

void PulseAudioServer::followRequest(pa_stream *stream, const QByteArray &name) {
    if (name == PA_STREAM_EVENT_REQUEST_CORK) {
        // Whoever plays again under an interruption hears of it again.
        const bool begins = m_interrupted.size() == m_left.size();
        m_interrupted.insert(stream);
        if (begins) {
            tell([this] {
                if (m_listener)
                    m_listener->interruptionDidBegin();
            });
        }
    } else if (name == PA_STREAM_EVENT_REQUEST_UNCORK) {
        if (m_left.contains(stream))
            drop(stream, true);
        else
            endInterruption(stream, true);
    }
}

void PulseAudioServer::endInterruption(pa_stream *stream, bool shouldResume) {
    if (!m_interrupted.erase(stream) || !m_interrupted.empty())
        return;
    tell([this, shouldResume] {
        if (m_listener)
            m_listener->interruptionDidEnd(shouldResume);
    });
}

void PulseAudioServer::release(pa_stream *stream) {
    pa_stream_set_read_callback(stream, nullptr, nullptr);
    pa_stream_set_write_callback(stream, nullptr, nullptr);
    const pa_stream_state_t state = pa_stream_get_state(stream);
    if (state == PA_STREAM_CREATING) {
        // The library can't end it yet, and would let it run for ever.
        pa_stream_set_event_callback(stream, nullptr, nullptr);
        pa_stream_set_state_callback(
            stream,
            [](pa_stream *made, void *self) { static_cast<PulseAudioServer *>(self)->drop(made, false); },
            this);
        return;
    }
    if (!m_interrupted.contains(stream) || state != PA_STREAM_READY)
        return drop(stream, false);
    m_left.insert(stream);
    pa_stream_set_state_callback(
        stream,
        [](pa_stream *ended, void *self) { static_cast<PulseAudioServer *>(self)->drop(ended, false); },
        this);
    forget(pa_stream_cork(stream, true, nullptr, nullptr));
}

void PulseAudioServer::drop(pa_stream *stream, bool shouldResume) {
    pa_stream_set_state_callback(stream, nullptr, nullptr);
    pa_stream_set_event_callback(stream, nullptr, nullptr);
    pa_stream_disconnect(stream);
    pa_stream_unref(stream);
    m_left.erase(stream);
    endInterruption(stream, shouldResume);
}
