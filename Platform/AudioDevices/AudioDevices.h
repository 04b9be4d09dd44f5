#pragma once

#include "Platform/AudioDevices/AudioPort.h"
#include "Platform/AudioDevices/SampleRing.h"
#include "Platform/Kernel/Error.h"

#include <functional>
#include <memory>

/// What the application wants to do with the machine's sound.
struct AudioSetup {
    /// One of AudioCategory.
    QString category;
    unsigned options = 0;
    /// One of AudioMode.
    QString mode;
    bool active = false;
    /// The identifier of a port; empty leaves the choice to the system.
    QString preferredInput = {};
    QString preferredOutput = {};
    /// At most; 0 takes all that the input has.
    int inputChannels = 0;
    bool overridesToSpeaker = false;

    bool operator==(const AudioSetup &) const = default;
};

enum class RecordPermission { Undetermined, Denied, Granted };

/// Sound that flows between a port and a ring until this goes; then the ring isn't touched any more.
class AudioStream {
public:
    virtual ~AudioStream() = default;
    /// Seconds between the ring and the ear, or the microphone.
    virtual double latency() const { return 0; }
    /// Whether somebody waits for each bit of an input's sound. Otherwise it comes in larger pieces, which
    /// spares the processor.
    virtual void setPrompt(bool) {}
    /// Has the ring get what the microphone has heard until now. Doesn't wait long for it.
    virtual void fetchRest() {}
};

/// The seam to the machine's sound: its ports, and streams to and from them.
///
/// Any thread may call; what is told comes on the main thread. A stream's own thread only copies from or to
/// its ring, and plays silence where the ring is empty.
class AudioDevices {
public:
    enum class Direction { Input, Output };

    /// Hears what happens to the devices without the application's doing.
    class Listener {
    public:
        virtual ~Listener() = default;
        /// Ports came, went, or have other properties.
        virtual void portsDidChange() = 0;
        /// Somebody else needs the sound.
        /// `wasSuspended` when it began earlier, while the application couldn't hear of it.
        virtual void interruptionDidBegin(bool wasSuspended = false) = 0;
        virtual void interruptionDidEnd(bool shouldResume) = 0;
        /// All streams have failed, and nothing can be opened until the services are back.
        virtual void servicesWereLost() = 0;
        virtual void servicesWereReset() = 0;
    };

    virtual ~AudioDevices() = default;
    /// One at a time; null when it goes.
    virtual void setListener(Listener *listener) = 0;

    /// The port that the system would choose comes first. Waits while they're being found out.
    virtual QList<AudioPort> ports(Direction direction) const = 0;
    /// False before that; the listener is told when they are.
    virtual bool arePortsKnown() const { return true; }
    virtual bool apply(const AudioSetup &setup, Error *error = nullptr) = 0;
    /// Whether the mode makes a difference to what is recorded.
    virtual bool canImproveInputs() const { return false; }
    // Only some machines have ports with several data sources.
    virtual bool selectDataSource(
        Direction direction, const QString &portUid, qint64 id, Error *error = nullptr);
    virtual bool preferDataSource(const QString &inputUid, std::optional<qint64> id, Error *error = nullptr);
    virtual bool preferPolarPattern(
        const QString &inputUid, qint64 dataSource, const QString &pattern, Error *error = nullptr);
    virtual bool preferInputOrientation(StereoOrientation orientation, Error *error = nullptr);
    /// From 0 to 1; nothing for a port whose gain can't be set.
    virtual std::optional<float> inputGain(const QString &portUid) const = 0;
    /// Returns at once; what the machine makes of it, inputGain() tells then. Holds until a setup is
    /// applied that doesn't record: other programs hear with the same microphone.
    virtual bool setInputGain(const QString &portUid, float gain, Error *error = nullptr) = 0;
    /// They have those of the system then, as after such a setup.
    virtual void giveInputGainsBack() = 0;

    /// Whether another program plays something now.
    virtual bool isOtherAudioPlaying() const = 0;

    virtual RecordPermission recordPermission() const = 0;
    virtual void requestRecordPermission(std::function<void(bool granted)> answer) = 0;

    struct StreamRequest {
        Direction direction;
        /// The stream has the ring's format, whatever the port's own is.
        std::shared_ptr<SampleRing> ring;
        /// Called once at most, and not after the stream is gone; with ENODEV of the POSIX domain where the
        /// port has gone.
        std::function<void(const Error &)> failed;
        /// Lets somebody hear what is recorded. It interrupts nothing when it must be silent.
        bool isMonitor = false;
    };
    virtual std::unique_ptr<AudioStream> open(
        const QString &portUid, StreamRequest request, Error *error = nullptr) = 0;
};
