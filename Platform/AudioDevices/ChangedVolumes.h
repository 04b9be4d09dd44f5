#pragma once

#include "Platform/AudioDevices/PulseAudioServer.h"

#include <QSet>

#include <mutex>

/// The system's levels of microphones that were changed here: without them, calls would be faint for good.
///
/// They are on record, since neither a crash nor a microphone that was unplugged gives its level back. Any
/// thread, without the server's lock.
class ChangedVolumes {
public:
    /// What the port had before, and what it was set to.
    void note(const PulseAudioPort &port, const pa_cvolume &volume);
    /// For when nobody records any more. A level that somebody else has changed since stays.
    void giveBack(PulseAudioServer &server);

private:
    std::mutex m_mutex;
    /// The ports since the last return.
    QSet<QString> m_changed;
};
