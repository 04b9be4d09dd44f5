#pragma once

#include "Platform/Audio/AudioBuffer.h"
#include "Platform/AudioDevices/AudioSession.h"

/// Takes sound from the session's input and hands it to up to three sinks: a tap, a meter and the output.
///
/// For the main thread, but for the tap's calls. Sinks may be set before the start and while it runs. When
/// the input changes under way, the engine stops and tells; the next start takes the new input, with its
/// format.
class CaptureEngine : public Object {
public:
    /// Gets a tenth of a second at a time, on a thread of the engine's own that may wait for the disk but
    /// never for the main thread. What is left when the tap is taken away or the engine pauses comes as a
    /// shorter buffer, before that call returns.
    using Tap = std::function<void(const AudioBuffer &)>;

    CaptureEngine();
    ~CaptureEngine() override;
    void init(const std::shared_ptr<AudioSession> &session = AudioSession::shared());

    /// Of the running engine, else what a start would give; invalid without an input.
    AudioFormat inputFormat() const;
    /// Answers true when it runs already. Fails without the permission to record.
    bool start(Error *error = nullptr);
    void pause();
    bool isRunning() const;
    /// Which input runs, or ran last; empty before the first start.
    QString inputUid() const { return m_inputUid; }

    /// Called after the engine has stopped because its input changed or went. Where it couldn't be started
    /// again since, and wasn't paused, this is called at the next changes too: an input may be back.
    void setConfigurationChanged(std::function<void()> call);
    /// Called after the engine has stopped because a device failed.
    void setFailed(std::function<void(const Error &)> call);

    /// Null takes the tap away.
    void setTap(Tap tap);
    /// While there is no tap, the running engine keeps about that much of the latest sound, which the next
    /// tap gets first, before its call returns. What a tap has got is never kept.
    void setLeadIn(double seconds);

    void setMeteringEnabled(bool enabled);
    /// In decibels, for a channel below LevelMeter::MaximumChannels; -120 while nothing is measured.
    float averagePower(int channel) const;
    float peakPower(int channel) const;

    /// Lets the input be heard, on whichever output is in use. Fails where the running engine can't open
    /// that; the rest goes on.
    bool setMonitoringEnabled(bool enabled, Error *error = nullptr);

private:
    class Run;
    struct Sinks;
    void stop();
    bool openMonitor(Error *error);
    void closeMonitor();
    void noteChange();
    void tellChange();
    void noteFailure(const Error &error);

    std::shared_ptr<AudioSession> m_session;
    const std::unique_ptr<Sinks> m_sinks;
    std::unique_ptr<Run> m_run;
    QString m_inputUid, m_outputUid;
    std::unique_ptr<AudioStream> m_monitor;
    bool m_isMonitoring = false;
    /// Stopped by a change, not by its owner.
    bool m_awaitsInput = false;
    std::function<void()> m_configurationChanged;
    std::function<void(const Error &)> m_failed;
    Observation m_routeChanges;
};
