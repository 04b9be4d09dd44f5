#include "Sonvera/Coordinator/RecordingAudioManager.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Linux/SleepInhibitor.h"
#include "Sonvera/Coordinator/RemoteControl.h"
#include "Sonvera/Coordinator/SafetyCopies.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/Audio/AudioSessionManager.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/NotificationManager.h"
#include "SonveraShared/Settings/TitleFormat.h"
#include "SonveraShared/Settings/UserDefaults.h"

/// How long the end of the program waits for a memo that is being loaded.
static constexpr double MostSecondsToLoad = 5;
/// And for the disk.
static constexpr double MostSecondsToClose = 30;

const QString RecordingAudioManager::positionKey = QStringLiteral("position");
const QString RecordingAudioManager::recordingKey = QStringLiteral("recording");
const QString RecordingAudioManager::runningKey = QStringLiteral("running");
const QString RecordingAudioManager::modeKey = QStringLiteral("mode");
const QString RecordingAudioManager::recordingListKey = QStringLiteral("recordingList");

const RecordingAudioManager::Pointer &RecordingAudioManager::sharedRecordingAudioManager() {
    static const Pointer manager = [] {
        const auto manager = make<RecordingAudioManager>();
        // The memo list asks it which memo is in use, if there is one at all.
        ClassRegistry::shared().add(u"RecordingAudioManager"_qs, [manager] { return manager; });
        return manager;
    }();
    return manager;
}

const std::shared_ptr<KTNSLogger> &RecordingAudioManager::audioLogger() {
    static const auto logger = KTNSLogger::loggerForIdentifier(u"Audio"_qs);
    return logger;
}

/// Brings what was loaded to the main thread. A result can hold the memo's file, so it's let go at once when
/// it isn't wanted any more, without the main loop.
class RecordingAudioManager::Load {
public:
    void finish(Loaded loaded) {
        const std::lock_guard lock(m_mutex);
        if (m_isWanted)
            m_result = std::move(loaded);
    }

    /// Nothing when it isn't there or was taken before; what comes later is dropped.
    std::optional<Loaded> take() {
        const std::lock_guard lock(m_mutex);
        m_isWanted = false;
        return std::exchange(m_result, {});
    }

private:
    std::mutex m_mutex;
    bool m_isWanted = true;
    std::optional<Loaded> m_result;
};

RecordingAudioManager::RecordingAudioManager() = default;

RecordingAudioManager::~RecordingAudioManager() {
    dropLoad();
    m_delegate.reset();
    m_recordingObservations.clear();
    m_observations.clear();
}

void RecordingAudioManager::init() {
    const std::weak_ptr<RecordingAudioManager> weak = sharedFrom(this);
    // It hears of interruptions first, and says what they mean.
    AudioSessionManager::sharedAudioSessionManager();
    m_recorder = make<KTAVAudioRecorder>();
    m_recorder->setDelegate(sharedFrom(this));
    m_recorder->setMakesRoom(SafetyCopies::removeOldest);
    m_observations.push_back(m_recorder->observe(KTAVAudioRecorder::DurationKey, [weak](const Change &) {
        MainLoop::shared().post([weak] {
            if (const auto self = weak.lock())
                self->recorderDurationDidChange();
        });
    }));
    listen(kAudioSessionManagerInterruptionWillBegin, &RecordingAudioManager::interruptionWillBegin);
    listen(kAudioSessionManagerInterruptionDidEnd, &RecordingAudioManager::interruptionDidEnd);
    listen(AppLifecycle::willTerminate, &RecordingAudioManager::applicationWillTerminate);
    m_observations.push_back(UserDefaults::follow(
        {UserDefaults::isNormalizeVolumeFilterEnabled}, [this] { volumeSettingDidChange(); }));
    m_observations.push_back(UserDefaults::follow(
        {UserDefaults::isAutomaticallyTranscribeMemos, UserDefaults::transcriptionDefaultServiceIdentifier},
        [this] { m_transcription->updateServiceIfNeeded(); }));
    m_observations.push_back(UserDefaults::follow(
        {UserDefaults::isRemoteControlButtonsEnabled}, [this] { updateNowPlayingInfo(); }));
    m_observations.push_back(NotificationCenter::defaultCenter().addObserver(
        kAudioSessionManagerAudioRouteChanged, [weak](const Notification &notice) {
            const auto self = weak.lock();
            if (!self || !self->m_isRunning ||
                !notice.userInfo.value(kAudioSessionManagerAudioRouteChangeAsOldDeviceNotAvailable).toBool())
                return;
            const bool wasRecording = self->m_isTaking;
            self->pause();
            // Who speaks on must hear of it.
            if (wasRecording)
                self->reportError(Error(AVFAudioErrorDomain, AVFAudioErrorCannotStartRecording),
                    localizedText(u"Failure-RecordingStopped"_qs), localizedText(u"Failure-Unplugged"_qs));
        }));
    m_transcription = std::make_shared<LiveTranscription>(
        [weak](const Error &error, const QString &title, const QString &message) {
            if (const auto self = weak.lock())
                self->reportError(error, title, message);
        });
    m_transcription->updateServiceIfNeeded();
    m_remoteControl = std::make_unique<RemoteControl>(*this);
    m_sleepInhibitor = std::make_unique<SleepInhibitor>(u"Recording a memo"_qs);
}

void RecordingAudioManager::listen(const QString &notification, void (RecordingAudioManager::*call)()) {
    m_observations.push_back(NotificationCenter::defaultCenter().addObserver(
        notification, [weak = std::weak_ptr(sharedFrom(this)), call](const Notification &) {
            const auto run = [weak, call] {
                if (const auto self = weak.lock())
                    (*self.*call)();
            };
            // Sound must stop at once where it can.
            if (MainLoop::shared().isMainThread())
                run();
            else
                MainLoop::shared().post(run);
        }));
}

void RecordingAudioManager::setRecordingList(const RecordingList::Pointer &list) {
    {
        const ChangeScope scope(this, recordingListKey);
        m_recordingList = list;
    }
    if (list && list->knowsItsRecordings())
        TakeNotes::finishAll(list, [list, transcription = m_transcription](int count) {
            transcription->findMissingWords(list);
            if (count > 0)
                NotificationManager::sharedManager()
                    ->scheduleRecordingStoppedDueToCrashNotificationWithTimeInterval(0);
        });
}

QVariant RecordingAudioManager::valueForKey(const QString &key) const {
    return key == positionKey        ? position()
           : key == recordingKey     ? variantOf(m_recording)
           : key == runningKey       ? m_isRunning
           : key == modeKey          ? QVariant(int(m_mode))
           : key == recordingListKey ? variantOf(m_recordingList)
                                     : Object::valueForKey(key);
}

// Loading

void RecordingAudioManager::setRecording(const Recording::Pointer &recording, Mode mode) {
    changeRecording(recording, mode, false);
}

void RecordingAudioManager::setPreviewedRecording(const Recording::Pointer &recording) {
    changeRecording(recording, PlayingMode, true);
}

void RecordingAudioManager::changeRecording(
    const Recording::Pointer &recording, Mode mode, bool isPreviewing) {
    audioLogger()->info(
        "Audio Manager: Setting recording %@", recording ? recording->title() : QString(u"-"_qs));
    stop();
    if (m_recording)
        m_recording->commit();
    m_isPreviewing = isPreviewing;
    const ChangeScope scope(this, recordingKey);
    if (recording != m_recording) {
        m_recording = recording;
        m_position = recording && mode == RecordingMode ? recording->duration() : 0;
        m_isPositionSetByHand = false;
        m_end = recording ? lengthOf(*recording) : 0;
        followRecording();
    }
    setMode(mode);
}

void RecordingAudioManager::followRecording() {
    m_recordingObservations.clear();
    m_bookmarks = nullptr;
    if (!m_recording)
        return;
    for (const QString &key : {Recording::volumeKey, Recording::fileNameKey, Recording::durationKey,
             Recording::titleKey, Recording::sourceFileDescriptionsKey})
        m_recordingObservations.push_back(m_recording->observe(
            key, [weak = std::weak_ptr(sharedFrom(this)), recording = m_recording.get()](const Change &) {
                // Not before everything that changes together has changed.
                MainLoop::shared().post([weak, recording] {
                    const auto self = weak.lock();
                    if (self && self->m_recording.get() == recording)
                        self->recordingDidChange();
                });
            }));
    m_bookmarks = m_recording->bookmarks();
    m_recordingObservations.push_back(
        m_bookmarks->observe(KTNSSortedArrayArrayKey, [this](const Change &) { bookmarksDidChange(); }));
}

void RecordingAudioManager::bookmarksDidChange() {
    if (m_file && m_file->take.isOwnFile)
        TakeNotes::keepBookmarks(m_recording);
}

void RecordingAudioManager::recordingDidChange() {
    followEnd();
    if (m_mode == PlayingMode && m_isReady) {
        // Segments have a loudness of their own.
        if (m_loaded.asset && m_isNormalizing && m_loaded.source.editList.isEmpty())
            AudioFileConverter::setVolumeBoost(m_recording->volume(), *m_loaded.asset);
        // What plays has its files; the next start takes the new ones.
        if (!m_isRunning && m_loaded.source != sourceOf(*m_recording))
            load();
    }
    updateNowPlayingInfo();
}

void RecordingAudioManager::setMode(Mode mode) {
    audioLogger()->info(
        "Audio Manager: Setting mode to %@", mode == RecordingMode ? u"recording"_qs : u"playing"_qs);
    const ChangeScope scope(this, modeKey);
    stop();
    m_mode = mode;
    m_isInserting = false;
    m_speedMultiplier = 1;
    load();
}

RecordingAudioManager::Source RecordingAudioManager::sourceOf(const Recording &recording) {
    return {recording.currentURL(), recording.sourceFileDescriptions(), recording.duration()};
}

void RecordingAudioManager::load() {
    m_loaded = {};
    m_startsWhenReady = false;
    m_isReady = !m_recording;
    m_isNormalizing = UserDefaults::isNormalizeVolumeFilterEnabled();
    updateNowPlayingInfo();
    dropLoad();
    if (!m_recording)
        return;
    m_load = std::make_shared<Load>();
    DispatchQueue::global()->async([weak = std::weak_ptr(sharedFrom(this)), recording = m_recording,
                                       mode = m_mode, isNormalizing = m_isNormalizing, load = m_load] {
        // Nobody has recorded into one that has no file, nor changed it.
        if (!recording->fileName().isEmpty() || recording->containsSourceFileDescriptions()) {
            if (const auto end = TakeNotes::finishEarlier(recording))
                MainLoop::shared().post([weak, recording, end = *end] {
                    if (const auto self = weak.lock())
                        self->takeDidEnd(recording, end);
                });
            recording->followRenameIfFree();
            recording->readChangesOfOthers();
        }
        recording->hydrate();
        recording->hydrateBookmarks();
        load->finish(
            mode == RecordingMode ? loadForRecording(recording) : loadForPlaying(recording, isNormalizing));
        MainLoop::shared().post([weak, load] {
            auto loaded = load->take();
            const auto self = weak.lock();
            if (self && loaded)
                self->didLoad(std::move(*loaded));
        });
    });
}

void RecordingAudioManager::dropLoad() {
    if (const auto load = std::exchange(m_load, nullptr))
        load->take();
}

RecordingAudioManager::Loaded RecordingAudioManager::loadForPlaying(
    const Recording::Pointer &recording, bool isNormalizing) {
    Loaded loaded{.source = sourceOf(*recording)};
    if (loaded.source.editList.isEmpty()) {
        // A memo that was never recorded into has nothing to play, which is no failure.
        if (recording->fileName().isEmpty() && !loaded.source.url)
            return loaded;
        // Waits until it's here.
        loaded.file = recording->coordinateReadingURLError(&loaded.error);
        if (!loaded.file)
            return loaded;
    }
    QList<SoundPart> parts = recording->soundParts();
    for (SoundPart &part : parts)
        part.boost = isNormalizing ? part.boost.value_or(recording->volume()) : 0;
    loaded.asset = AudioFileConverter::assetMergingFiles(parts, true, false, &loaded.error);
    // What is left of a memo is better than nothing; the error still tells.
    if (!loaded.asset && parts.size() > 1)
        loaded.asset = AudioFileConverter::assetMergingFiles(parts, true, true);
    return loaded;
}

RecordingAudioManager::Loaded RecordingAudioManager::loadForRecording(const Recording::Pointer &recording) {
    // Its result takes the place of all that the memo has, and would take that of new sound, too.
    if (const auto conversion = recording->convertionProgress()) {
        const auto end = std::make_shared<Semaphore>();
        conversion->addProgressListeningBlock([end](const KTNSProgress::Pointer &) { end->signal(); });
        end->wait();
    }
    const bool isNew = recording->fileName().isEmpty() && !recording->containsSourceFileDescriptions();
    if (isNew)
        recording->setFileName(MemoFolders::uniqueFileNameWithExtension(
                                   UserDefaults::newRecordingFormat(), titleFromFormat(recording->title())),
            false);
    Loaded loaded{.source = sourceOf(*recording), .isFileNew = isNew};
    // Takes get files of their own, where there is sound already.
    if (loaded.source.duration > 0 || !loaded.source.editList.isEmpty()) {
        loaded.names = findNames(*recording, false);
        return loaded;
    }
    const QVariantMap properties =
        isNew ? QVariantMap()
              : RecordingFile::recordingFileWithURL(loaded.source.url)->loadAudioPropertiesAndReturnError();
    if (properties.value(RecordingFileAudioPropertyKeyFileSize).toLongLong() > 0) {
        const QVariant duration = properties.value(RecordingFileAudioPropertyKeyDuration);
        if (!duration.isValid()) {
            loaded.error = Error::cocoa(CocoaError::FileReadCorruptFile, loaded.source.url.path());
            return loaded;
        }
        if (duration.toDouble() > 0) {
            recording->recalculateFileInfoData();
            loaded.source = sourceOf(*recording);
            loaded.names = findNames(*recording, false);
            return loaded;
        }
    }
    loaded.names = findNames(*recording, true);
    if (!isNew)
        loaded.expectation = TakeNotes::expectFirst(recording);
    loaded.file = recording->coordinateWritingURLError(&loaded.error);
    if (!loaded.file && !loaded.error)
        loaded.error = Error::cocoa(CocoaError::FileLocking, loaded.source.url.path());
    return loaded;
}

RecordingAudioManager::FreeNames RecordingAudioManager::findNames(
    const Recording &recording, bool isOwnFile) {
    FreeNames names;
    if (!isOwnFile)
        names.segment = recording.reserveSegmentName();
    names.backup = SafetyCopies::urlForFileNamed(names.segment ? *names.segment : recording.fileName());
    return names;
}

void RecordingAudioManager::findNamesForLater() {
    // New memos that takes go on in may need these names.
    if (UserDefaults::autoSplitRecordingTime() != 0)
        return;
    DispatchQueue::global()->async([weak = std::weak_ptr(sharedFrom(this)), recording = m_recording] {
        MainLoop::shared().post([weak, recording, names = findNames(*recording, false)] {
            const auto self = weak.lock();
            if (self && self->m_file && self->m_recording == recording && !self->m_isTaking)
                self->m_loaded.names = names;
        });
    });
}

void RecordingAudioManager::didLoad(Loaded result) {
    m_loaded = std::move(result);
    const Loaded &loaded = m_loaded;
    m_isReady = true;
    m_expectedEnd.reset();
    followEnd();
    audioLogger()->info(
        "Audio Manager: Finished coordinating %@ (%@)", m_recording->title(), m_recording->uid());
    if (loaded.error)
        audioLogger()->errorWithError(loaded.error);
    // What a repair brings is loaded when it's there.
    if (m_mode == PlayingMode && !loaded.asset && loaded.source.duration <= 0)
        m_recording->queueFileInfoDataRecalculationAndRepairIfNeeded();
    // Nobody needs to hear of what isn't wanted.
    if (!std::exchange(m_startsWhenReady, false))
        return;
    if (m_mode == PlayingMode ? loaded.asset.has_value() : !loaded.error)
        start();
    else
        reportLoadingError();
}

void RecordingAudioManager::takeDidEnd(const Recording::Pointer &recording, double end) {
    // Unless the user has moved the position meanwhile.
    if (recording != m_recording || std::exchange(m_expectedEnd, {}) != m_position || m_isRunning)
        return;
    const ChangeScope scope(this, positionKey);
    m_position = end;
    // What follows was left there by the user.
    m_end = lengthOf(*m_recording);
    m_isPositionSetByHand = end < m_end;
}

void RecordingAudioManager::reportLoadingError() {
    Error error = std::exchange(m_loaded.error, {});
    if (!error)
        error = Error::cocoa(CocoaError::FileReadNoSuchFile, m_loaded.source.url.path());
    const QString reason = error.localizedDescription();
    const Error beneath = error.underlying();
    if (m_recording->isCurrentURLUbiquitous())
        reportError(error, localizedText(u"iCloud"_qs),
            beneath ? reason + u'\n' + beneath.localizedDescription() : reason);
    else
        reportError(error);
}

// Running

bool RecordingAudioManager::start() {
    const bool isRecording = m_mode == RecordingMode;
    audioLogger()->info(
        "Audio Manager: ----- Asked for start %@", isRecording ? u"recording"_qs : u"playing"_qs);
    NotificationManager::sharedManager()->cancelRecordingStoppedNotification();
    if (!m_recording || m_isRunning)
        return m_isRunning;
    if (isRecording && m_recording->isDeleted()) {
        // Such as by the list, which removes what was sent long ago.
        const Error error = Error::cocoa(CocoaError::FileReadNoSuchFile, m_recording->title());
        reportError(error, localizedText(u"CantRecordAlertViewTitle"_qs), error.localizedDescription());
        return false;
    }
    // What failed may be possible by now, and files may be other ones.
    if (m_isReady && (isRecording ? needsFileForFirstTake() || m_recording->convertionProgress()
                                  : !m_loaded.asset || m_loaded.source != sourceOf(*m_recording)))
        load();
    if (!m_isReady) {
        audioLogger()->warn("Audio Manager: Cannot start now, waiting for coordination");
        m_startsWhenReady = true;
        return false;
    }
    // Getting the devices can end an interruption, which isn't to start it a second time.
    const bool resumes = std::exchange(m_resumesAfterInterruption, false);
    const bool isStarted = isRecording ? startRecording() : startPlaying();
    if (isStarted)
        m_isPositionSetByHand = false;
    else
        m_resumesAfterInterruption = resumes && m_isInterrupted;
    return isStarted;
}

bool RecordingAudioManager::pause() {
    audioLogger()->info("Audio Manager: ----- Asked for pause");
    m_resumesAfterInterruption = m_startsWhenReady = false;
    end(false);
    return true;
}

void RecordingAudioManager::stop() {
    audioLogger()->info("Audio Manager: ----- Asked for stop");
    m_resumesAfterInterruption = m_startsWhenReady = false;
    end(true);
}

void RecordingAudioManager::toggleStartPause() {
    if (isRunningOrStarting())
        pause();
    else
        start();
}

void RecordingAudioManager::end(bool closesFile) {
    endRecording(closesFile);
    endPlaying();
    AudioSessionManager::sharedAudioSessionManager()->audioDidStop(this);
    setRunning(false);
    // Loading finishes it.
    if (std::exchange(m_hasLeftTake, false)) {
        m_expectedEnd = m_position;
        load();
    }
}

void RecordingAudioManager::setRunning(bool running) {
    if (running == m_isRunning)
        return;
    {
        const ChangeScope scope(this, runningKey);
        m_isRunning = running;
    }
    m_sleepInhibitor->setActive(m_isTaking);
    updateNowPlayingInfo();
}

double RecordingAudioManager::position() const {
    if (m_isTaking) {
        const RecordingTake &take = m_file->take;
        return take.positionOfFile + m_recorder->currentTime() - take.offsetInFile;
    }
    return m_isPlaying ? m_player->currentTime().seconds() : m_position;
}

void RecordingAudioManager::setPosition(double seconds) {
    if (m_isTaking)
        return;
    audioLogger()->debug("Audio Manager: Setting position %f", seconds);
    m_isPositionSetByHand = true;
    {
        const ChangeScope scope(this, positionKey);
        m_position = std::max(seconds, 0.0);
        if (m_isPlaying)
            m_player->seek(MediaTime::fromSeconds(m_position, 48000));
    }
    m_remoteControl->positionDidJump();
    // The player gets there a little later.
    shareNowPlayingInfo(m_position);
}

double RecordingAudioManager::duration() const {
    if (m_isTaking)
        return m_file->take.recordingDurationFor(m_recorder->duration());
    if (m_isPlaying)
        return m_player->duration().seconds();
    return m_recording ? m_recording->duration() : 0;
}

void RecordingAudioManager::tellPosition() {
    const ChangeScope scope(this, positionKey);
}

// What others do

void RecordingAudioManager::interruptionWillBegin() {
    m_isInterrupted = true;
    if (!m_isRunning)
        return;
    const bool wasTaking = m_isTaking;
    end(false);
    m_resumesAfterInterruption = true;
    if (!wasTaking)
        return;
    m_monitorsAfterInterruption = m_recorder->isMonitoringEnabled();
    m_recorder->setMonitoringEnabled(false);
    if (AppLifecycle::shared()->state() != AppLifecycle::State::Active)
        NotificationManager::sharedManager()->scheduleRecordingStoppedNotification();
}

void RecordingAudioManager::interruptionDidEnd() {
    m_isInterrupted = false;
    if (std::exchange(m_monitorsAfterInterruption, false))
        m_recorder->setMonitoringEnabled(true);
    if (std::exchange(m_resumesAfterInterruption, false))
        start();
}

void RecordingAudioManager::applicationWillTerminate() {
    stop();
    // What a slow disk still doesn't have then, the next start finishes.
    const bool areClosed = MainLoop::shared().runUntil(
        [] { return TakeNotes::areAllClosed() && RecorderClosing::areAllClosed(); }, MostSecondsToClose);
    // The memos are saved next, for which none may be held, nor be about to be.
    MainLoop::shared().runUntil([this] { return m_isReady; }, MostSecondsToLoad);
    dropLoad();
    m_loaded = {};
    if (m_recording && areClosed)
        TakeNotes::finishEarlier(m_recording);
    m_transcription->finishNotes();
    m_remoteControl->setNowPlaying({});
}

void RecordingAudioManager::volumeSettingDidChange() {
    if (m_mode == PlayingMode && m_recording &&
        m_isNormalizing != UserDefaults::isNormalizeVolumeFilterEnabled())
        setMode(m_mode);
}

void RecordingAudioManager::reportError(const Error &error, const QString &title, const QString &message) {
    const QString description = title.isEmpty() ? error.localizedDescription() : title;
    Error told(error.domain(), error.code(), description, error.userInfo());
    told = told.withUnderlying(error);
    if (!message.isEmpty())
        told = told.withUserInfo(RecoverySuggestionKey, message);
    if (const auto delegate = m_delegate.lock())
        delegate->recordingAudioManagerErrorDidOccur(this, told);
}
