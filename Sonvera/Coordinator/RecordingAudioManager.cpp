/*
 * Plays or records one memo at a time, and is always in one of five states: standing, loading,
 * playing, taking or ending. Choosing a memo or a mode stops what runs and calls load(), which
 * prepares the files on a background queue and hands them to didLoad() on the main thread. A start
 * that is asked for meanwhile is remembered in the state and carried out then. State changes go
 * through enter(), which checks their order and tells observers. Interruptions, changed settings
 * and the program's end come in as notifications and use the same paths.
 */
#include "Sonvera/Coordinator/RecordingAudioManager.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "Platform/Files/FileReading.h"
#include "Platform/Interface/UserPresence.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/ThreadRules.h"
#include "Platform/Linux/SleepInhibitor.h"
#include "Sonvera/Coordinator/RemoteControl.h"
#include "Sonvera/Coordinator/SafetyCopies.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/Audio/AudioSessionManager.h"
#include "SonveraShared/Model/NotificationManager.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <cassert>
#include <cerrno>

/// How long the end of the program waits for a memo that is being loaded.
static constexpr double MostSecondsToLoad = 5;
/// And for the disk.
static constexpr double MostSecondsToClose = 30;

const QString RecordingAudioManager::positionKey = u"position"_s;
const QString RecordingAudioManager::recordingKey = u"recording"_s;
const QString RecordingAudioManager::runningKey = u"running"_s;
const QString RecordingAudioManager::modeKey = u"mode"_s;
const QString RecordingAudioManager::recordingListKey = u"recordingList"_s;

const RecordingAudioManager::Pointer &RecordingAudioManager::sharedRecordingAudioManager() {
    static const auto manager = make<RecordingAudioManager>();
    return manager;
}

const std::shared_ptr<KTNSLogger> &RecordingAudioManager::audioLogger() {
    static const auto logger = KTNSLogger::loggerForIdentifier(u"Audio"_s);
    return logger;
}

RecordingAudioManager::RecordingAudioManager() = default;

RecordingAudioManager::~RecordingAudioManager() {
    // Leaving the loading state takes its result away, so that nothing is delivered from it later.
    if (is<Loading>())
        enter(Standing());
    m_delegate.reset();
    m_recordingObservations.clear();
    m_observations.clear();
}

void RecordingAudioManager::init() {
    // The session manager hears of interruptions first, and says what they mean.
    AudioSessionManager::sharedAudioSessionManager();
    m_recorder = make<KTAVAudioRecorder>();
    m_recorder->setDelegate(sharedFrom(this));
    m_recorder->setMakesRoom(SafetyCopies::removeOldest);
    m_observations.push_back(m_recorder->observe(KTAVAudioRecorder::DurationKey,
        postedWhileAlive(this, &RecordingAudioManager::recorderDurationDidChange)));
    listen(kAudioSessionManagerInterruptionWillBegin, &RecordingAudioManager::interruptionWillBegin);
    listen(kAudioSessionManagerInterruptionDidEnd, &RecordingAudioManager::interruptionDidEnd);
    listen(AppLifecycle::willTerminate, &RecordingAudioManager::applicationWillTerminate);
    // These calls capture a plain `this`, which holds because the destructor clears m_observations
    // before the members go.
    m_observations.push_back(UserDefaults::follow(
        {UserDefaults::isNormalizeVolumeFilterEnabled}, [this] { volumeSettingDidChange(); }));
    m_observations.push_back(UserDefaults::follow(
        {UserDefaults::isAutomaticallyTranscribeMemos, UserDefaults::transcriptionDefaultServiceIdentifier},
        [this] { m_transcription->updateServiceIfNeeded(); }));
    m_observations.push_back(UserDefaults::follow(
        {UserDefaults::isRemoteControlButtonsEnabled, UserDefaults::isRemoteDoublePlayStartsNewRecording},
        [this] { updateNowPlayingInfo(); }));
    m_observations.push_back(NotificationCenter::defaultCenter().addObserver(
        kAudioSessionManagerAudioRouteChanged,
        whileAlive(this, [](RecordingAudioManager &self, const Notification &notice) {
            const auto session = AudioSessionManager::sharedAudioSessionManager();
            // During a take the input stays as it is. A device that arrives then isn't switched to
            // here.
            if (!self.isTaking())
                session->useArrivedInputSource();
            if (!self.isRunning() ||
                !notice.userInfo.value(kAudioSessionManagerAudioRouteChangeAsOldDeviceNotAvailable).toBool())
                return;
            // The recorder goes on with another input, or tells that there is none.
            if (!self.isTaking())
                self.pause();
        })));
    m_transcription =
        std::make_shared<LiveTranscription>(whileAlive(this, &RecordingAudioManager::reportError));
    m_transcription->updateServiceIfNeeded();
    m_remoteControl = std::make_unique<RemoteControl>(*this);
}

void RecordingAudioManager::listen(const QString &notification, void (RecordingAudioManager::*call)()) {
    m_observations.push_back(NotificationCenter::defaultCenter().addObserver(
        notification, [run = whileAlive(this, call)](const Notification &) {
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
            // Called even when no take had to be finished, as words may be missing all the same.
            // The transcription is captured by itself, so this doesn't need the manager to be
            // alive.
            transcription->findMissingWords(list);
            if (count > 0)
                NotificationManager::sharedManager()
                    ->scheduleRecordingStoppedDueToCrashNotificationWithTimeInterval(0);
        });
}

QVariant RecordingAudioManager::valueForKey(const QString &key) const {
    return key == positionKey        ? position()
           : key == recordingKey     ? variantOf(m_recording)
           : key == runningKey       ? isRunning()
           : key == modeKey          ? QVariant(int(m_mode))
           : key == recordingListKey ? variantOf(m_recordingList)
                                     : Object::valueForKey(key);
}

// Loading

void RecordingAudioManager::setRecording(const Recording::Pointer &recording, Mode mode) {
    changeRecording(recording, mode, false);
}

void RecordingAudioManager::setPreviewedRecording(const Recording::Pointer &recording) {
    // The flag makes lastPositionDidChange() leave the position of a preview alone.
    changeRecording(recording, PlayingMode, true);
}

void RecordingAudioManager::changeRecording(
    const Recording::Pointer &recording, Mode mode, bool isPreviewing) {
    audioLogger()->info(
        "Audio Manager: Setting recording %@", recording ? recording->title() : QString(u"-"_s));
    // Comes while m_recording is still the former memo, since ending a take belongs to that one.
    // Its changes are committed after that, and only then is it let go.
    stop();
    if (m_recording)
        m_recording->commit();
    m_isPreviewing = isPreviewing;
    const ChangeScope scope(this, recordingKey);
    // Setting the same memo again keeps its position, but setMode() below still stops and loads it
    // anew.
    if (recording != m_recording) {
        if (m_recording)
            m_recording->setOpen(false);
        if (recording)
            recording->setOpen(true);
        m_recording = recording;
        // Recording goes on at the end, playing starts at the beginning: a memo of 90 seconds
        // opens at 90 for the one and at 0 for the other.
        m_position = recording && mode == RecordingMode ? recording->duration() : 0;
        m_arrival.reset();
        m_isPositionSetByHand = false;
        m_end = recording ? lengthOf(*recording) : 0;
        followRecording();
    }
    setMode(mode);
}

void RecordingAudioManager::willDiscardRecording() {
    if (const auto delegate = isOpenForRecording() ? m_delegate.lock() : nullptr)
        delegate->recordingAudioManagerWillDiscardRecording(this);
}

void RecordingAudioManager::followRecording() {
    m_recordingObservations.clear();
    // Whoever makes the former one's next memo doesn't make this one's.
    m_makesNext.reset();
    m_bookmarks = nullptr;
    if (!m_recording)
        return;
    // The calls are posted, so one may arrive when another memo has been set. The captured pointer
    // is only compared, to drop such a call.
    for (const QString &key : {Recording::volumeKey, Recording::fileNameKey, Recording::durationKey,
             Recording::titleKey, Recording::sourceFileDescriptionsKey})
        // Not before everything that changes together has changed.
        m_recordingObservations.push_back(m_recording->observe(
            key, postedWhileAlive(this, [recording = m_recording.get()](RecordingAudioManager &self) {
                if (self.m_recording.get() == recording)
                    self.recordingDidChange();
            })));
    m_recordingObservations.push_back(m_recording->observe(Recording::lastPositionKey,
        postedWhileAlive(this, [recording = m_recording.get()](RecordingAudioManager &self) {
            if (self.m_recording.get() == recording)
                self.lastPositionDidChange();
        })));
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
    if (m_mode == PlayingMode && isReadyToStart()) {
        // Segments have a loudness of their own.
        if (m_loaded.asset && m_isNormalizing && m_loaded.source.editList.isEmpty())
            AudioFileConverter::setVolumeBoost(m_recording->volume(), *m_loaded.asset);
        // What plays has its files; the next start takes the new ones.
        if (!isRunning() && m_loaded.source != sourceOf(*m_recording))
            load();
    }
    updateNowPlayingInfo();
}

void RecordingAudioManager::lastPositionDidChange() {
    if (m_mode != PlayingMode || m_isPreviewing)
        return;
    const double position = m_recording->lastPosition();
    // The bookmarks have moved with the new sound, and those that are added now would, too.
    if (is<Playing>() && m_loaded.source != sourceOf(*m_recording))
        pause();
    // An equal position must not reach setPosition(), which would mark it as set by hand.
    if (!isRunning() && position != m_position)
        setPosition(position);
}

void RecordingAudioManager::setMode(Mode mode) {
    audioLogger()->info(
        "Audio Manager: Setting mode to %@", mode == RecordingMode ? u"recording"_s : u"playing"_s);
    const ChangeScope scope(this, modeKey);
    // Stops before the mode changes, because end() may call load(), which goes by m_mode. There is
    // no early return for an unchanged mode: volumeSettingDidChange() relies on this to load
    // again.
    stop();
    m_mode = mode;
    m_isInserting = false;
    m_speedMultiplier = 1;
    load();
}

// What it is at

void RecordingAudioManager::enter(State state) {
    expectMainThread();
    // Each bit is 1 shifted by the state's index in the variant, so the order here, in `followers`
    // and in State must agree. Taking has index 3: 1 << 3 is 8, which is in Takes | Ends, so one
    // take may follow another. Playing allows only Ends, 16, and 16 & 1 is 0, so it can't go to
    // standing without ending first.
    enum : unsigned { Stands = 1, Loads = 2, Plays = 4, Takes = 8, Ends = 16 };
    // What may follow each of them, in their order.
    [[maybe_unused]] static constexpr unsigned followers[] = {
        Stands | Loads | Plays | Takes, Stands | Loads, Ends, Takes | Ends, Stands};
    assert(followers[m_state.index()] & (1U << state.index()));
    // Whatever the main thread waits for next, it isn't a file that nobody wants any more.
    if (const auto *loading = std::get_if<Loading>(&m_state))
        loading->result->take();
    // When one take follows another, for example, observers of the running key hear nothing and
    // the sleep inhibitor stays as it is.
    if (runs(state) == isRunning()) {
        m_state = std::move(state);
        return;
    }
    {
        const ChangeScope scope(this, runningKey);
        m_state = std::move(state);
    }
    // Sleep is held off for as long as this object exists, so assigning null lets it go.
    m_wakefulness = isRunning() ? inhibitSleep() : nullptr;
    updateNowPlayingInfo();
}

bool RecordingAudioManager::isStarting() const {
    // The wish to start is kept in the standing and loading states only. It vanishes by itself
    // when something runs.
    const auto *standing = std::get_if<Standing>(&m_state);
    const auto *loading = std::get_if<Loading>(&m_state);
    return (standing && standing->isStarting) || (loading && loading->isStarting);
}

void RecordingAudioManager::setStarting(bool isStarting) {
    if (auto *standing = std::get_if<Standing>(&m_state))
        standing->isStarting = isStarting;
    if (auto *loading = std::get_if<Loading>(&m_state))
        loading->isStarting = isStarting;
}

void RecordingAudioManager::dropStart() {
    // A pause or stop during an interruption also cancels going on after it.
    if (m_interruption)
        m_interruption->resumesThen = false;
    if (!isStarting())
        return;
    setStarting(false);
    if (const auto delegate = m_delegate.lock())
        delegate->recordingAudioManagerDidDropStart(this);
}

void RecordingAudioManager::load(std::optional<double> expectedEnd) {
    m_loaded = {};
    m_isNormalizing = UserDefaults::isNormalizeVolumeFilterEnabled();
    // A load that replaces another one takes over its expected end, or takeDidEnd() could no
    // longer correct the position.
    if (const auto *loading = std::get_if<Loading>(&m_state); loading && !expectedEnd)
        expectedEnd = loading->expectedEnd;
    if (m_next && m_next->recording == m_recording && m_mode == RecordingMode) {
        // The files of this memo were prepared ahead, so it can stand ready at once without the
        // loading state.
        m_loaded = std::move(std::exchange(m_next, {})->loaded);
        return enter(Standing());
    }
    // What was prepared for a following memo is kept only while the memo that it follows is still
    // open for recording.
    if (m_next && (m_next->former != m_recording || m_mode != RecordingMode))
        m_next.reset();
    // Shared by the background work and the main thread, and whoever takes it first gets it.
    // enter() takes the result of a load that is replaced, so the call posted by that one finds
    // nothing and can't overwrite the newer files.
    const auto result = std::make_shared<MemoLoading>();
    // Begins without a wish to start, which is why start() sets it after calling load().
    enter(m_recording ? State(Loading{result, false, expectedEnd}) : State(Standing()));
    updateNowPlayingInfo();
    if (!m_recording)
        return;
    DispatchQueue::global()->async([weak = std::weak_ptr(sharedFrom(this)), recording = m_recording,
                                       mode = m_mode, isNormalizing = m_isNormalizing, result] {
        // Nobody has recorded into one that has no file, nor changed it.
        if (!recording->fileName().isEmpty() || recording->containsSourceFileDescriptions()) {
            // Earlier takes are finished before the memo is read, so that what is loaded contains
            // them. Their end is posted ahead of the result, because takeDidEnd() accepts it only
            // while the memo is still loading.
            TakeNotes::finishEarlier(recording, [&](double end) {
                MainLoop::shared().post([weak, recording, end] {
                    if (const auto self = weak.lock())
                        self->takeDidEnd(recording, end);
                });
            });
            recording->followRenameIfFree();
            recording->readChangesOfOthers();
        }
        recording->hydrate();
        recording->hydrateBookmarks();
        result->finish(
            mode == RecordingMode ? loadForRecording(recording) : loadForPlaying(recording, isNormalizing));
        MainLoop::shared().post([weak, result] {
            auto loaded = result->take();
            const auto self = weak.lock();
            if (self && loaded)
                self->didLoad(std::move(*loaded));
        });
    });
}

void RecordingAudioManager::findNamesForLater() {
    // Looking for names is left to the background so that a running take isn't held up. What comes
    // back is used in two ways: without a take it's kept for the next one, and during a take whose
    // file is nearly full, recording goes on in a second file. Otherwise it's dropped, as it is
    // when the memo has changed or its file was closed.
    DispatchQueue::global()->async([weak = std::weak_ptr(sharedFrom(this)), recording = m_recording] {
        MainLoop::shared().post([weak, recording, names = findNames(*recording, false)] {
            const auto self = weak.lock();
            if (!self || !self->m_file || self->m_recording != recording)
                return;
            if (!self->isTaking())
                self->m_loaded.names = names;
            else if (self->m_file->isNearlyFull)
                self->goOnInSecondFile(names);
        });
    });
}

void RecordingAudioManager::didLoad(LoadedMemo result) {
    m_loaded = std::move(result);
    const LoadedMemo &loaded = m_loaded;
    // isStarting() is evaluated while the state is still loading, which carries the wish over into
    // standing.
    enter(Standing{isStarting()});
    followEnd();
    audioLogger()->info(
        "Audio Manager: Finished coordinating %@ (%@)", m_recording->title(), m_recording->uid());
    if (loaded.error)
        audioLogger()->errorWithError(loaded.error);
    // What a repair brings is loaded when it's there.
    if (m_mode == PlayingMode && !loaded.asset && loaded.source.duration <= 0)
        m_recording->queueFileInfoDataRecalculationAndRepairIfNeeded();
    // Nobody needs to hear of what isn't wanted.
    if (!isStarting())
        return;
    // Cleared before start(), which sets it again if it has to wait once more.
    setStarting(false);
    // Playing needs something to play. Recording only needs that nothing failed, as a new memo has
    // no sound yet.
    if (m_mode == PlayingMode ? loaded.asset.has_value() : !loaded.error)
        start();
    else
        reportLoadingError();
}

void RecordingAudioManager::takeDidEnd(const Recording::Pointer &recording, double end) {
    // Corrects a position that was only expected. If a take was left at 42.0 and its file turns
    // out to end at 41.8, the position becomes 41.8. If the user has gone to 10 meanwhile, 42.0 no
    // longer matches and 10 stays. The expected end is emptied by the comparison, so it counts
    // once.
    auto *loading = std::get_if<Loading>(&m_state);
    // Unless the user has moved the position meanwhile.
    if (recording != m_recording || !loading || std::exchange(loading->expectedEnd, {}) != m_position)
        return;
    const ChangeScope scope(this, positionKey);
    m_position = end;
    // What follows was left there by the user.
    m_end = lengthOf(*m_recording);
    // With the end at 41.8 in a memo of 60 seconds, the position counts as chosen, as sound
    // follows it. Where the memo ends at 41.8 too, it doesn't.
    m_isPositionSetByHand = end < m_end;
}

void RecordingAudioManager::reportLoadingError() {
    // Taken out, so that it's reported once. Playing can also fail without an error, when there is
    // no asset; then a missing file is reported.
    Error error = std::exchange(m_loaded.error, {});
    if (!error)
        error = Error::cocoa(CocoaError::FileReadNoSuchFile, m_loaded.source.url.path());
    if (m_recording->isCurrentURLUbiquitous())
        reportError(UserAlert::withItsCause(error), localizedText(u"iCloud"_s));
    else
        reportError(error,
            localizedText(m_mode == RecordingMode ? u"CantRecordAlertViewTitle"_s : u"Failure-CantPlay"_s));
}

// Running

bool RecordingAudioManager::start() {
    const bool isRecording = m_mode == RecordingMode;
    audioLogger()->info(
        "Audio Manager: ----- Asked for start %@", isRecording ? u"recording"_s : u"playing"_s);
    NotificationManager::sharedManager()->cancelRecordingStoppedNotification();
    // The answer is whether it runs now. False can also mean that the start is waiting for the
    // files, and didLoad() will call this again.
    if (!m_recording || isRunning())
        return isRunning();
    if (isRecording && m_recording->isDeleted()) {
        // Such as by the list, which removes what was sent long ago.
        reportError(Error::cocoa(CocoaError::FileReadNoSuchFile, m_recording->title()),
            localizedText(u"CantRecordAlertViewTitle"_s));
        return false;
    }
    if (!isRecording)
        FileReading::allow(m_recording->currentURL().path());
    // What failed may be possible by now, and files may be other ones.
    if (isReadyToStart() && (isRecording ? needsFileForFirstTake() || m_recording->convertionProgress()
                                         : !m_loaded.asset || m_loaded.source != sourceOf(*m_recording)))
        load();
    if (!isReadyToStart()) {
        audioLogger()->warn("Audio Manager: Cannot start now, waiting for coordination");
        // Has to come after load() above, which would reset it.
        setStarting(true);
        return false;
    }
    if (isRecording && isLongEnough()) {
        startInNewRecording(series());
        return isRunning();
    }
    // Getting the devices can end an interruption, which isn't to start it a second time.
    const bool resumes = m_interruption && std::exchange(m_interruption->resumesThen, false);
    const bool isStarted = isRecording ? startRecording() : startPlaying();
    // A position set by hand has been used up by a start that worked. After one that failed it
    // stays, and so does the wish to go on when the interruption ends.
    if (isStarted)
        m_isPositionSetByHand = false;
    else if (m_interruption)
        m_interruption->resumesThen = resumes;
    return isStarted;
}

bool RecordingAudioManager::pause() {
    audioLogger()->info("Audio Manager: ----- Asked for pause");
    dropStart();
    // The file stays open, unlike with stop(), so that a next take can go on in it.
    end(false);
    return true;
}

void RecordingAudioManager::stop() {
    audioLogger()->info("Audio Manager: ----- Asked for stop");
    dropStart();
    end(true);
}

void RecordingAudioManager::toggleStartPause() {
    if (isRunningOrStarting())
        pause();
    else
        start();
}

void RecordingAudioManager::end(bool closesFile) {
    // Both are called whatever is running, so callers needn't know which it is.
    endRecording(closesFile);
    endPlaying();
    AudioSessionManager::sharedAudioSessionManager()->audioDidStop(this);
    // Playing and taking can't go to standing directly, as enter() has it, so the ending state is
    // left here once the session has been told.
    if (is<Ending>())
        enter(Standing());
    // Loading finishes it.
    if (!isRunning() && std::exchange(m_hasLeftTake, false))
        load(m_position);
}

bool RecordingAudioManager::startUnseen(bool isPressed) {
    const auto delegate = isOpenForRecording() && !isRunning() ? m_delegate.lock() : nullptr;
    if (delegate)
        delegate->recordingAudioManagerWillTakeUnseen(this, isPressed);
    return start();
}

void RecordingAudioManager::pauseUnseen(bool isPressed) {
    const auto delegate = isOpenForRecording() ? m_delegate.lock() : nullptr;
    if (delegate)
        delegate->recordingAudioManagerWillPauseUnseen(this, isPressed);
    pause();
}

double RecordingAudioManager::position() const {
    if (isTaking()) {
        const RecordingTake &take = m_file->take;
        // Converts the recorder's time in its file to a place in the memo. With positionOfFile 20,
        // offsetInFile 5 and the recorder at 12 seconds, that is 20 + 12 - 5 = 27.
        return take.positionOfFile + m_recorder->currentTime() - take.offsetInFile;
    }
    return is<Playing>() ? m_player->currentTime().seconds() : m_position;
}

void RecordingAudioManager::setPosition(double seconds) {
    // During a take the recorder determines the position, so a request to move it is ignored.
    if (isTaking())
        return;
    audioLogger()->debug("Audio Manager: Setting position %f", seconds);
    m_isPositionSetByHand = true;
    m_arrival.reset();
    {
        const ChangeScope scope(this, positionKey);
        // Negative values become 0. There is no upper limit here, so a position beyond the end is
        // taken as it is.
        m_position = std::max(seconds, 0.0);
        if (is<Playing>())
            m_player->seek(MediaTime::fromSeconds(m_position, 48000));
    }
    m_remoteControl->positionDidJump();
    // The player gets there a little later.
    shareNowPlayingInfo(m_position);
}

double RecordingAudioManager::duration() const {
    if (isTaking())
        return m_file->take.recordingDurationFor(m_recorder->duration());
    if (is<Playing>())
        return m_player->duration().seconds();
    return m_recording ? m_recording->duration() : 0;
}

void RecordingAudioManager::tellPosition() {
    // Opening and closing the scope is all that's needed: the player or recorder has moved the
    // position by itself, and observers are told to read it again.
    const ChangeScope scope(this, positionKey);
}

// What others do

void RecordingAudioManager::interruptionWillBegin() {
    // Another beginning before the end keeps what was noted at the first, such as that it should
    // go on afterwards.
    if (!m_interruption)
        m_interruption.emplace();
    if (!isRunning())
        return;
    // Has to be asked before end(), after which it isn't taking any more.
    const bool wasTaking = isTaking();
    // Not pause(), which would drop the wish to go on. That is noted after the end, if the
    // interruption is still there by then.
    end(false);
    if (m_interruption)
        m_interruption->resumesThen = true;
    if (!wasTaking || !m_interruption)
        return;
    // Remembered before it's switched off, so that interruptionDidEnd() turns monitoring on again
    // only if it was on.
    m_interruption->monitorsThen = m_recorder->isMonitoringEnabled();
    m_recorder->setMonitoringEnabled(false);
    if (!isUserPresent())
        NotificationManager::sharedManager()->scheduleRecordingStoppedNotification();
}

void RecordingAudioManager::interruptionDidEnd() {
    // While it still counts as interrupted.
    if (const auto delegate = isInterrupted() && isOpenForRecording() ? m_delegate.lock() : nullptr)
        delegate->recordingAudioManagerWillTakeUnseen(this, false);
    // Emptied before start(), which then no longer runs as part of an interruption. An end without
    // a beginning gives a default one.
    const Interruption former = std::exchange(m_interruption, {}).value_or(Interruption());
    if (former.monitorsThen)
        m_recorder->setMonitoringEnabled(true);
    if (former.resumesThen)
        start();
}

/// After a crash, a repair may still be running.
static void finishTakes(const Recording::Pointer &recording) {
    // On the heap and shared, because the wait below may run out while the background work goes on
    // and still sets it.
    const auto areFinished = std::make_shared<std::atomic<bool>>(false);
    DispatchQueue::global()->async([recording, areFinished] {
        TakeNotes::finishEarlier(recording);
        *areFinished = true;
    });
    MainLoop::shared().runUntil([&] { return bool(*areFinished); }, MostSecondsToLoad);
}

void RecordingAudioManager::applicationWillTerminate() {
    // The order matters: files are closed first, then loading is waited for, and only then are the
    // memo's takes finished. The waits may last 30, 5 and 5 seconds, about 40 together.
    stop();
    // What a slow disk still doesn't have then, the next start finishes.
    const bool areClosed = MainLoop::shared().runUntil(
        [] { return TakeNotes::areAllClosed() && RecorderClosing::areAllClosed(); }, MostSecondsToClose);
    // The memos are saved next, for which none may be held, nor be about to be.
    MainLoop::shared().runUntil([this] { return isReadyToStart(); }, MostSecondsToLoad);
    // Loading took too long. Leaving the state discards the result, so that it can't arrive during
    // the rest of the shutdown.
    if (is<Loading>())
        enter(Standing());
    // Lets go of what was loaded before the memos are saved.
    m_loaded = {};
    // While a file is still being closed its take can't be finished, so that is left to the next
    // start.
    if (m_recording && areClosed)
        finishTakes(m_recording);
    m_transcription->finishNotes();
    m_remoteControl->setNowPlaying({});
}

void RecordingAudioManager::volumeSettingDidChange() {
    // m_isNormalizing is the setting that the present files were loaded with. Only a different one
    // is worth stopping and loading again, and recording isn't affected.
    if (m_mode == PlayingMode && m_recording &&
        m_isNormalizing != UserDefaults::isNormalizeVolumeFilterEnabled())
        setMode(m_mode);
}

void RecordingAudioManager::reportError(const Error &error, const QString &title) {
    if (const auto delegate = m_delegate.lock())
        delegate->recordingAudioManagerErrorDidOccur(this, error, title);
}
