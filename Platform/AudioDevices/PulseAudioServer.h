#pragma once

#include "Platform/AudioDevices/AudioDevices.h"
#include "Platform/AudioDevices/PulseAudioPorts.h"
#include "Platform/Kernel/MainLoop.h"

#include <pulse/pulseaudio.h>

#include <map>
#include <set>

/// A connection to a PulseAudio server, its ports, and what it tells. Made again when it is lost.
///
/// Callbacks of the library run on a thread of their own, with the lock taken. Everything here needs the
/// lock as well, apart from what is said to belong to the main thread.
class PulseAudioServer : public std::enable_shared_from_this<PulseAudioServer> {
public:
    using Direction = AudioDevices::Direction;

    class Lock {
    public:
        explicit Lock(const PulseAudioServer &server)
            : m_loop(server.m_loop) {
            pa_threaded_mainloop_lock(m_loop);
        }
        ~Lock() { pa_threaded_mainloop_unlock(m_loop); }
        Lock(const Lock &) = delete;
        Lock &operator=(const Lock &) = delete;

    private:
        pa_threaded_mainloop *m_loop;
    };

    /// Sends a device's sound through one of its sockets. When it goes, the system's own choice returns,
    /// unless somebody has made another one since.
    class SocketChoice {
    public:
        SocketChoice(
            std::shared_ptr<PulseAudioServer> server, Direction direction, const PulseAudioPort &place);
        ~SocketChoice();

    private:
        friend class PulseAudioServer;
        const std::shared_ptr<PulseAudioServer> m_server;
        const Direction m_direction;
        const QByteArray m_device, m_socket;
        QByteArray m_before;
    };

    /// An empty address means the user's own server.
    explicit PulseAudioServer(const QByteArray &address);
    ~PulseAudioServer();

    // Of the main thread, without the lock.
    void open();
    void close();
    void setListener(AudioDevices::Listener *listener) { m_listener = listener; }

    pa_context *context() const { return m_context; }
    bool isReady() const { return m_context && pa_context_get_state(m_context) == PA_CONTEXT_READY; }
    /// Why the last call failed.
    Error error() const;

    /// Whether a stream that begins with a role during a call is asked to be silent before the library knows
    /// the stream: the request is lost, and it plays unheard. With PipeWire, a role that comes later would
    /// cost the stream the volume that the user has given it.
    bool asksTooEarly() const { return m_asksTooEarly; }

    const QList<PulseAudioPort> &ports(Direction direction) const {
        return direction == Direction::Input ? m_inputs : m_outputs;
    }
    const PulseAudioPort *find(Direction direction, const QString &uid) const;
    void improveInputs(bool improves) { m_improvesInputs = improves; }
    /// Where an input is to be heard: as the server improves it, or as the microphone gives it.
    const PulseAudioPort &heardAt(const PulseAudioPort &input) const;
    void setVolume(const QByteArray &source, const pa_cvolume &volume);
    bool isOtherAudioPlaying() const { return m_isOtherAudioPlaying; }
    /// Null where the sound goes through the port already, and would without anybody's choice.
    std::unique_ptr<SocketChoice> choose(Direction direction, const PulseAudioPort &place);

    void end(pa_time_event *timer) { pa_threaded_mainloop_get_api(m_loop)->time_free(timer); }
    bool arePortsKnown() const { return m_hasAnswered; }
    /// Waits for the server's first answer, but not for long.
    void waitForPorts();
    /// Until a callback has brought it about and signalled. Not for longer than that.
    void wait(double seconds, const std::function<bool()> &isDone);
    void signal() { pa_threaded_mainloop_signal(m_loop, 0); }

    /// Calls on the main thread, unless this has been closed by then.
    void tell(std::function<void()> call);
    /// As tell(), after what the server has to say about its ports.
    void tellAfterPorts(std::function<void()> call);

    /// Hears the server's requests to be silent for somebody more important.
    void followRequests(pa_stream *stream);
    /// Ends a stream.
    void release(pa_stream *stream);

private:
    void connect();
    void disconnect();
    void followState();
    void askForPorts();
    void askForPlayers();
    void takePorts();
    void sort(QList<PulseAudioPort> &ports, const QByteArray &defaultDevice);
    void activate(Direction direction, const QByteArray &device, const QByteArray &socket);
    void followRequest(pa_stream *stream, const QByteArray &name);
    void endInterruption(pa_stream *stream, bool shouldResume);
    void drop(pa_stream *stream, bool shouldResume);

    const QByteArray m_address;
    pa_threaded_mainloop *const m_loop;
    pa_context *m_context = nullptr;

    QList<PulseAudioPort> m_inputs, m_outputs, m_newInputs, m_newOutputs;
    std::map<uint32_t, QByteArray> m_newSources;
    QByteArray m_defaultSource, m_defaultSink;
    /// The default that the system took for want of a microphone, until it has another one.
    QByteArray m_fallbackSource;
    bool m_hasAnswered = false, m_asksTooEarly = false, m_improvesInputs = true;
    bool m_isOtherAudioPlaying = false, m_hasFoundPlayer = false;
    int m_questions = 0, m_answers = 0;
    /// Calls that wait for the answer of this number.
    std::multimap<int, std::function<void()>> m_callsAfterPorts;

    std::map<QByteArray, SocketChoice *> m_choices;
    /// What was asked for, as long as the server may not have done it yet.
    std::map<QByteArray, QByteArray> m_activated;
    int m_activations = 0;

    /// Streams that the server wants silent, and those of them that nobody else has any more: only who has
    /// heard an interruption begin hears it end.
    std::set<pa_stream *> m_interrupted, m_left;

    // Of the main thread.
    AudioDevices::Listener *m_listener = nullptr;
    bool m_isConnected = false, m_wasConnected = false, m_isClosed = false;
    Timer m_retry;
};

/// Lets an operation go on by itself.
inline void forget(pa_operation *operation) {
    if (operation)
        pa_operation_unref(operation);
}
