#pragma once

#include "SonveraShared/AudioFiles/AudioFileMetadata.h"
#include "SonveraShared/Runners/AudioRunner.h"

class AudioRunnerCoordinator;

/// Levels in decibels, of the first channels.
struct AudioMetersValues {
    static constexpr int MostChannels = 10;

    int meteredChannelsCount = 0;
    std::array<float, MostChannels> averagePower{}, peakPower{};
};

/// What the screen of a runner asks for beside running it.
class AudioRunnerControllerDelegate {
public:
    virtual ~AudioRunnerControllerDelegate() = default;
    virtual void deleteAudioFile() = 0;
    virtual void renameAudioFile() = 0;
    virtual Bookmark::Pointer addBookmarkAtTime(const MediaTime &time) = 0;
    // Each kind of screen has its own.
    virtual void selectInput() {}
    virtual void selectMonitoring() {}
    virtual void selectOutput() {}
};

/// A screen that shows and controls one audio file. Its coordinator tells it all this, on the main thread.
class AudioRunnerController {
public:
    virtual ~AudioRunnerController() = default;
    /// Null when the screen has left.
    virtual void setAudioRunner(AudioRunnerCoordinator *runner) = 0;
    virtual void setDelegate(AudioRunnerControllerDelegate *delegate) = 0;
    virtual void setAudioMetadata(const AudioFileMetadata &metadata) = 0;
    virtual void setAudioRunnerState(const AudioRunnerState &state) = 0;
    virtual void setAudioMetersValues(const AudioMetersValues &values) = 0;
    virtual void showErrorMessage(const QString &message) = 0;
};

class AudioRecorderController : public virtual AudioRunnerController {
public:
    // Null for none.
    virtual void setInputSource(const KTAVAudioDevice::Pointer &device) = 0;
    virtual void setMonitoringDestination(const KTAVAudioDevice::Pointer &device) = 0;
};

class AudioPlayerController : public virtual AudioRunnerController {
public:
    virtual void setOutputDestination(const KTAVAudioDevice::Pointer &device) = 0;
};
