#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIControllerCoordinator.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/PlatformProgress.h"
#include "SonveraShared/Runners/AudioRunnerController.h"

class AudioDeviceSelectorCoordinator;
class DispatchQueue;
class KTUITextSelectorCoordinator;

class AudioRunnerCoordinatorDelegate {
public:
    virtual ~AudioRunnerCoordinatorDelegate() = default;
    /// Answers the place to which the file is renamed instead.
    virtual Url audioRunnerCoordinatorWillChangeFileURL(AudioRunnerCoordinator *, const Url &proposed) {
        return proposed;
    }
};

/// Leads the screen of one audio file that is played or recorded into, and that the user may rename, bookmark
/// and delete. Title and bookmarks are written into the file when the screen has left, and when the program
/// goes to the background; until that has succeeded they are kept.
///
/// Main thread only. Files are renamed and written on a queue.
class AudioRunnerCoordinator : public KTUIControllerCoordinator, public AudioRunnerControllerDelegate {
public:
    enum class Result { Unchanged = 0, Recorded = 1, Renamed = 2, Deleted = 3 };
    /// Called once, after everything is saved.
    using Completion =
        std::function<void(Result result, const Url &fileURL, bool wasRunning, const Error &error)>;
    using SaveCompletion = std::function<void(const Url &fileURL, bool wasRenamed, const Error &error)>;

    void init(const Controller &presenter, const QString &controllerIdentifier, const Url &fileURL,
        Completion completion);
    void setDelegate(const std::weak_ptr<AudioRunnerCoordinatorDelegate> &delegate) { m_delegate = delegate; }
    static const std::shared_ptr<DispatchQueue> &fileOperationQueue();

    const Url &fileURL() const { return m_fileURL; }
    /// Null until the file is open, and while it's being written.
    const AudioRunner::Pointer &audioRunner() const { return m_runner; }

    // Running
    virtual bool start();
    void pause();
    void toggleStartPause();
    void stop();
    void setCurrentTime(const MediaTime &time);
    void setMeteringEnabled(bool isEnabled);
    void skipToPreviousBookmark();
    void skipToNextBookmark();

    // The file
    const AudioFileMetadata &audioMetadata() const { return m_metadata; }
    void setAudioMetadata(const AudioFileMetadata &metadata, bool needsFileMetadataUpdate);
    bool needsFileMetadataUpdate() const { return m_needsUpdate; }
    /// Changes that come while it runs are saved next, before the completion. Without one, the screen shows
    /// errors.
    std::shared_ptr<PlatformProgress> updateFileMetadataIfNeeded(SaveCompletion completion = {});
    Bookmark::Pointer addBookmarkAtTime(const MediaTime &time) override;
    void renameAudioFile() override;
    /// A failure is shown, and the screen stays.
    void deleteAudioFile() override;

protected:
    /// What comes of opening a file.
    struct Opened {
        AudioRunner::Pointer runner;
        std::optional<AudioFileMetadata> metadata;
        Error error;
    };
    /// Answers on the main thread, at once or later.
    virtual void openRunner(const Url &url, std::function<void(const Opened &)> completion) = 0;
    /// Whether the file may be closed and opened again meanwhile.
    virtual bool canRecreateAudioRunner() const = 0;
    virtual bool startAudioSession(Error *error) = 0;
    virtual bool stopAudioSession(Error *error);
    virtual void runnerDidOpen() {}
    virtual void interruptionDidBegin();
    virtual void interruptionDidEnd(bool shouldResume);
    virtual void updateDevices() {}
    /// Lets the user choose. Without a selected one, the device in use is checked.
    void selectDevice(const KTAVAudioDevice::Pointer &selected, KTAVAudioDevice::Type type,
        std::function<void(const KTAVAudioDevice::Pointer &)> chosen);

    void setupController(const Controller &controller) override;
    void finishCoordinator() override;

    AudioRunnerController *screen() const;
    void showError(const Error &error);
    void updateState();
    /// After whatever may have changed the rate.
    void rateDidChange();
    void recordingDidFinish();

private:
    struct Save;
    void createRunner(const MediaTime &time);
    void closeRunner();
    void updateMeters();
    void beginSave();
    static Url placeForTitle(const Save &save);
    static void moveAndWrite(Save &save);
    void saveDidEnd(const std::shared_ptr<Save> &save);
    void observeSession();

    std::weak_ptr<ViewController> m_screen;
    Url m_fileURL;
    Completion m_completion;
    std::weak_ptr<AudioRunnerCoordinatorDelegate> m_delegate;
    Result m_result = Result::Unchanged;
    AudioRunner::Pointer m_runner;
    /// Tells the latest opening from earlier ones.
    int m_opening = 0;
    float m_shownRate = 0;
    bool m_hasInterruptionPaused = false, m_isMeteringEnabled = false;
    Timer m_metersTimer;
    std::vector<Observation> m_observations;

    AudioFileMetadata m_metadata, m_unsaved;
    bool m_needsUpdate = false, m_deletesAfterSave = false;
    std::shared_ptr<Save> m_save;
    std::shared_ptr<PlatformProgress> m_nextProgress;
    std::vector<SaveCompletion> m_saveCompletions;
    bool m_wasRenamed = false;
    std::shared_ptr<KTUITextSelectorCoordinator> m_rename;
    std::shared_ptr<AudioDeviceSelectorCoordinator> m_deviceSelector;
};
