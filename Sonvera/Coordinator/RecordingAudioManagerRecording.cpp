/*
 * Takes sound into a memo: finds the place for a take, opens or reuses a file, starts the recorder
 * and, afterwards, gives the sound its place in the edit list. A start runs through prepareTake
 * and record into the state Taking; endRecording settles the take with closeTake and, if the file
 * is given up, hands it to leaveFile, which waits for the disk elsewhere. m_file holds the open
 * file with its take and outlives a pause, so that the next take can go on in it. A running take
 * can move to a second file or a new memo; the new file is opened before the former is closed.
 * Work from other queues returns through the main loop and checks again whether its memo still
 * counts.
 */
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "Platform/Files/FileWrites.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Coordinator/NewMemos.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"
#include "Sonvera/Coordinator/SafetyCopies.h"
#include "SonveraShared/Audio/AudioSessionManager.h"
#include "SonveraShared/Model/Files/CoveredFiles.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/NotificationManager.h"
#include "SonveraShared/Settings/TitleFormat.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QUuid>

#include <cmath>

namespace {
/// In place of AtEnd where the user hasn't chosen the position.
constexpr double AboutAtEnd = 1;
// Meters, loudness and position are passed on at most once in this time, however often the
// recorder reports.
constexpr double TimeBetweenNotices = 0.2;
// A running take must be this far past the limit before it is split, so one that stops right at
// the limit starts no new memo.
constexpr double SplitDelay = 0.2;
/// In seconds. A full file is left this early, so that a second try is in time, too.
constexpr double TimeToSplit = 180;
// Counted in the memo's position. If the first try comes with 180 seconds left, the next ones come
// with about 120 and 60 left.
constexpr double TimeBetweenFailedSplits = 60;
/// In seconds. On a disk that is so slow, a take's file doesn't wait for its note any longer.
constexpr double MostTimeToNote = 30;
/// As amplitude. Below it is no sound that could be evened out.
constexpr double Faintest = 0.001;
// For starting the recorder, the first try included.
constexpr int Attempts = 3;

/// Notes where a take into a file of the memo begins that was recorded into before, or is to be. False where
/// the memo has nothing of that file.
bool locate(RecordingTake &take, const Recording &recording) {
    // These values are final for the memo's own file, which is the whole memo and starts at 0. For
    // any other file they are overwritten below.
    take.recordingDuration = take.lengthInFile = recording.duration();
    take.positionOfFile = take.offsetInFile = 0;
    if (take.isOwnFile)
        return true;
    const EditList editList = recording.sourceFileDescriptions();
    // Searched from the end, so that the last of several parts of one file counts. The loop stops
    // at 0 without having compared that part, which is why the name is compared again on return;
    // an empty list gives -1 and an empty part.
    qsizetype index = editList.size() - 1;
    while (index > 0 && editList[index].file.lastPathComponent() != take.fileName)
        --index;
    const SoundPart part = index < 0 ? SoundPart() : editList[index];
    take.positionOfFile = editList.startOf(index);
    take.offsetInFile = part.from;
    take.lengthInFile = part.length.value_or(0);
    return part.file && part.file.lastPathComponent() == take.fileName;
}

/// "Room 12" with the number 12 is "Room"; with any other number, the 12 belongs to the title.
QString withoutNumber(const QString &title, qint64 number) {
    // The space belongs to the ending, so "Room12" stays whole with the number 12. A title that is
    // nothing but the ending stays too, as nothing would be left of it. 0 stands for a memo
    // without a number.
    const QString ending = u' ' + QString::number(number);
    return number != 0 && title.size() > ending.size() && title.endsWith(ending)
               ? title.chopped(ending.size())
               : title;
}

/// Whether older sound has to go for it.
bool isReplacing(const RecordingTake &take) {
    // An inserted take pushes older sound back, and one at the end has none behind it. At position
    // 30 of 100 seconds it replaces; at 100 it doesn't.
    return !take.isInserting && take.position() < take.recordingDuration;
}

// The order of the cases counts: position 0 in a memo that has sound is an overwrite, so "Create"
// is left for a memo that is still empty.
QString kindOf(const RecordingTake &take) {
    return take.isInserting       ? u"Insert"_s
           : isReplacing(take)    ? u"Overwrite"_s
           : take.position() <= 0 ? u"Create"_s
                                  : u"Append"_s;
}

// A memo that has a sample rate keeps it, whatever quality the user has chosen since; only one
// without a rate gets the preset. A channel count of 0 is raised to 1.
AudioFileSettings settingsFor(const Recording &recording, const Url &url) {
    const double rate = recording.sampleRate();
    const int channels = std::max(1, int(recording.numberOfChannels()));
    return rate > 0 ? KTAVAudioRecorder::audioSettingsForSampleRate(rate, url, channels)
                    : KTAVAudioRecorder::audioSettingsForPreset(
                          UserDefaults::defaultRecordingQuality(), url, channels);
}

void logSilence() {
    const auto &session = AudioSession::shared();
    const auto inputs = session->currentRoute().inputs;
    const auto known = [](const QString &text) { return text.isEmpty() ? u"-"_s : text; };
    // Indexed by the integer value of the permission, so the order must stay that of its enum,
    // with one text for each value.
    const QString permissions[] = {u"undt"_s, u"deny"_s, u"grnt"_s};
    KTAKAnalyticsHelper::logEvent(u"Error/Empty audio input"_s,
        {.parameters = {{u"Permission"_s, permissions[int(session->recordPermission())]},
             {u"Category"_s, known(session->category())},
             {u"Input"_s, inputs.isEmpty() ? u"-"_s : known(inputs.first().type)},
             {u"Other"_s, session->isOtherAudioPlaying() ? u"Yes"_s : u"No"_s}},
            .handling = KTAKAnalyticsHelperParameterHandlingMerge});
}

// The alert names the memo by its title, since another one may be open by the time the damage
// shows.
void tellThatFileIsDamaged(const Recording &recording, const Error &problem) {
    const QString remedy = localizedText(u"Failure-DamagedRemedy"_s);
    UserAlert{::format(localizedText(u"Failure-Damaged"_s), recording.title()),
        UserAlert::reasonOf(problem) + u'\n' + remedy, {}}
        .present();
}
} // namespace

// Parts in the edit list count even if the duration is still 0: such a memo has its files and
// isn't new.
bool RecordingAudioManager::needsFileForFirstTake() const {
    return !m_file && !m_loaded.file && m_recording->duration() <= 0 &&
           !m_recording->containsSourceFileDescriptions();
}

// Returns whether the take is running. A refused permission returns before the session is changed;
// any later failure closes what was opened, resets the session and tells the user.
bool RecordingAudioManager::startRecording() {
    const auto session = AudioSessionManager::sharedAudioSessionManager();
    if (session->recordPermissionState() == -1) {
        reportError(Error(KTAVAudioRecorderErrorDomain, int(KTAVAudioRecorderError::RecordPermissionRefused),
                        localizedText(u"Error-RecordPermissionRefused"_s)),
            localizedText(u"CantRecordAlertViewTitle"_s));
        return false;
    }
    // It may have come during the last take.
    session->useArrivedInputSource();
    session->audioWillStart(this, AudioCategory::Record);
    Error error;
    if (prepareTake(&error) && record(&error)) {
        KTAKAnalyticsHelper::logEvent(u"Audio/Record"_s, u"Type"_s, kindOf(m_file->take));
        return true;
    }
    audioLogger()->error("Audio Manager: Failed to start recording");
    audioLogger()->errorWithError(error);
    // Of a take that didn't begin, no trace stays in the memo.
    if (m_file)
        closeTake(m_recording, *m_file, m_recorder->duration());
    end(true);
    session->reset();
    reportError(error, localizedText(u"CantRecordAlertViewTitle"_s));
    return false;
}

RecordingAudioManager::Place RecordingAudioManager::nextPlace() const {
    const EditList editList = m_recording->sourceFileDescriptions();
    const double duration = lengthOf(*m_recording);
    // The memo's own file can be gone on with only as long as there is no edit list. Once there is
    // one, only the file of its last part counts, compared by name.
    const auto isLast = [&](const RecordingTake &take) {
        return take.isOwnFile ? editList.isEmpty()
                              : !editList.isEmpty() &&
                                    editList[editList.size() - 1].file.lastPathComponent() == take.fileName;
    };
    Place place;
    // In a memo of 60 seconds, a position of 59.5 that the user hasn't set becomes 60, while 59
    // stays, as it must be greater. For one set by hand, the narrower AtEnd decides.
    place.isAtEnd = m_position > duration - (m_isPositionSetByHand ? AtEnd : AboutAtEnd);
    place.position = place.isAtEnd ? duration : m_position;
    // Otherwise prepareTake turns to another file, be it that older sound follows, that the open
    // file isn't the last or that it is nearly full.
    place.goesOn = place.isAtEnd && m_file && !m_file->isNearlyFull && isLast(m_file->take);
    return place;
}

// Where there is an edit list, it decides: parts of 40 and 20 seconds make 60, whatever duration()
// says.
double RecordingAudioManager::lengthOf(const Recording &recording) {
    const EditList editList = recording.sourceFileDescriptions();
    return editList.isEmpty() ? recording.duration() : editList.duration();
}

void RecordingAudioManager::followTake() {
    if (m_file->take.isOwnFile)
        return;
    // Located in a copy, because locate also writes the offset and length in the file, which a
    // running take has to keep as they were at its beginning.
    RecordingTake now = m_file->take;
    // One that has brought nothing has lost its place.
    if (!locate(now, *m_recording))
        return;
    // If sound of 15 seconds was put in before the file, its start moves from 40 to 55, and both
    // the take's place and the memo's length grow by 15.
    const double added = now.positionOfFile - m_file->take.positionOfFile;
    m_file->take.positionOfFile += added;
    m_file->take.recordingDuration += added;
}

// Keeps a position at the end when the end moves: with the end going from 60 to 75, a position of
// 60 follows to 75, while one of 30 stays. While sound is running, or loading expects a certain
// end, the position is left alone.
void RecordingAudioManager::followEnd() {
    if (isTaking())
        followTake();
    // m_end is renewed even if the position stays, so that the next call compares with the end as
    // it was now.
    const double end = lengthOf(*m_recording), former = std::exchange(m_end, end);
    const auto *loading = std::get_if<Loading>(&m_state);
    if (m_mode != RecordingMode || isRunning() || (loading && loading->expectedEnd) || end == former ||
        m_position <= former - (m_isPositionSetByHand ? AtEnd : AboutAtEnd))
        return;
    const ChangeScope scope(this, positionKey);
    m_position = end;
}

// To be asked before the take brings sound. goOnInSecondFile hands the list on instead of asking
// again, when bookmarks set during the take could be among them.
QStringList RecordingAudioManager::bookmarksBehind(const RecordingTake &take) const {
    QStringList uids;
    const auto behind = m_bookmarks->bookmarksAfterPosition(take.positionOfBookmarksToMove());
    for (const auto &bookmark : behind->bookmarks())
        uids.append(bookmark->uid());
    return uids;
}

// Leaves m_file open with its take filled in, or returns false. followEnd comes first, since
// nextPlace measures the position against the memo's present end.
bool RecordingAudioManager::prepareTake(Error *error) {
    followEnd();
    const Place place = nextPlace();
    // At the end there is nothing to push back, so the take becomes a plain append and holds no
    // bookmarks to move.
    if (place.isAtEnd)
        m_isInserting = false;
    if (!place.goesOn) {
        MemoFileAccess access = std::move(m_loaded.file);
        // Names with a segment are meant for a further file, so they are dropped if the memo's own
        // file is used or the memo has a file of that name by now. Names without one fit only its
        // own file.
        std::optional<FreeNames> names = std::exchange(m_loaded.names, {});
        // URL and ownership are read here because the access itself is moved into openFile below.
        Url url = access.url();
        const bool isOwnFile = bool(access);
        // Others may have brought a file of that name since.
        if (names && (names->segment ? isOwnFile || isFileNameOfMemo(*names->segment) : !isOwnFile))
            names.reset();
        if (!isOwnFile) {
            audioLogger()->debug("Audio Manager: Creating a file to store audio");
            // The part goes into the edit list before anything is opened, since the URL to open is
            // read from it.
            const qint64 index = m_recording->insertFileDescriptionAtPosition(
                place.position, names ? names->segment : nullptr);
            if (index != NotFound)
                url = m_recording->sourceFileDescriptions()[index].file;
        }
        // Opened before the old file is left: the recorder turns to the new one here, and
        // leaveFile then asks it for its former files.
        auto file = openFile(m_recording, url, std::move(access), m_loaded.isFileNew, names, error);
        // Without a URL, the recorder still has it.
        if (m_file && url)
            leaveFile(m_recording, std::move(*std::exchange(m_file, {})));
        if (!file) {
            // No sound will come for the part inserted above, so it is settled as a take of 0
            // seconds.
            if (!isOwnFile)
                placeTake(m_recording, {.fileName = url.lastPathComponent()}, 0);
            return false;
        }
        m_file = std::move(file);
    }
    // New memos that the take goes on in may need these names.
    m_loaded.names.reset();
    // Filled in anew even if the file stays the same: the take before has made it longer, and
    // others may have changed the parts. bookmarksBehind asks the take for a position, so it has
    // to come after locate.
    RecordingTake &take = m_file->take;
    locate(take, *m_recording);
    take.isInserting = m_isInserting;
    take.bookmarksToMove = take.isInserting ? bookmarksBehind(take) : QStringList();
    take.areBookmarksUnread = take.isInserting && m_recording->holdBackUnreadBookmarks();
    return true;
}

// Turns the recorder to the URL and returns the file with a fresh take, or nothing. It leaves
// m_file alone; the callers swap the file in, so that they still have the former one to close.
std::optional<RecordingAudioManager::OpenFile> RecordingAudioManager::openFile(
    const Recording::Pointer &recording, const Url &url, MemoFileAccess access, bool isNew,
    const std::optional<FreeNames> &names, Error *error, std::unique_ptr<RecorderFile> opened) {
    if (!url) {
        audioLogger()->error("Audio Manager: Trying to record to nil url");
        fail(error, Error::cocoa(CocoaError::FileWriteUnknown));
        return {};
    }
    const AudioFileSettings settings = settingsFor(*recording, url);
    // WAV files go without a safety copy. For the others, a name reserved beforehand is preferred
    // to looking for one now.
    const Url backup = settings.type == AudioFileSettings::Type::Wav ? Url()
                       : names                                       ? names->backup
                               : SafetyCopies::urlForFileNamed(url.lastPathComponent());
    // Needs its name, though nothing uses it below: it lasts to the end of the method and so
    // covers the opening of the file.
    const RoomMaker roomMaker(SafetyCopies::removeOldest);
    OpenFile file;
    file.take.identifier = QUuid::createUuid().toString(QUuid::WithoutBraces);
    file.take.date = Date::now();
    file.take.recordingUid = recording->uid();
    file.take.fileName = url.lastPathComponent();
    // Read before the access is moved into the file below.
    file.take.isOwnFile = bool(access);
    file.listener = m_transcription->listen(recording);
    file.take.safetyCopy = backup.lastPathComponent();
    file.take.wordsNote = LiveTranscription::noteOf(file.listener);
    const auto tap = LiveTranscription::tapFor(file.listener);
    bool isOpen = false;
    file.access = std::move(access);
    if (opened) {
        // A split has opened this file on another queue already, so that the recorder only has to
        // take it over while sound is coming in.
        isOpen = m_recorder->setOpenedURL(url, backup, settings, tap, std::move(opened));
    } else if (file.access && !isNew) {
        isOpen = m_recorder->setURL(url, backup, settings, tap, error);
    } else {
        // Whatever happens, nobody takes it for a memo of its own.
        file.isNoted = std::make_shared<Semaphore>();
        isOpen = m_recorder->setNewURL(
            url, backup, settings, tap,
            [end = file.isNoted, name = file.take.fileName] {
                // record and goOnInSecondFile give the same semaphore to TakeNotes::write. The
                // file is held back until its note is written or the time is up.
                end->wait(MostTimeToNote);
                CoveredFiles::begin(name);
            },
            error);
    }
    if (isOpen)
        return file;
    // The listener was begun before the file was opened. On success leaveFile ends it later; here
    // nobody else would.
    LiveTranscription::endAudio(file.listener);
    return {};
}

// Expects m_file to be set by prepareTake. On success the state is Taking; on failure the error of
// the last attempt is handed out and the caller cleans up.
bool RecordingAudioManager::record(Error *error) {
    const auto session = AudioSessionManager::sharedAudioSessionManager();
    // The note is begun before the recorder starts, so that there is something to finish the take
    // from if it breaks off. Only then is the expectation of a first take given up.
    TakeNotes::write(m_recording, m_file->take, m_file->isNoted);
    m_loaded.expectation.reset();
    // While the pointer is set, audioRecorderErrorDidOccur stores its error there instead of
    // ending the recording. It points to a variable of a single attempt, so it must be cleared
    // however the method is left.
    const QScopeGuard guard([this] { m_recorderError = nullptr; });
    for (int attempt = 0; attempt < Attempts; ++attempt) {
        Error problem;
        m_recorderError = &problem;
        // While the user is asked for the permission, it is about to record.
        if (m_recorder->record() || m_recorder->isRecording()) {
            m_recorder->setMeteringEnabled(true);
            audioLogger()->info("Audio Manager: Started audio recorder");
            m_recording->setDownloaded(false);
            followInput();
            enter(Taking());
            return true;
        }
        // What the recorder itself has reported is preferred; the general error is for a start
        // that failed without a word.
        fail(error, problem ? problem
                            : Error(AVFAudioErrorDomain, AVFAudioErrorCannotStartRecording,
                                  localizedText(u"CantRecordAlertViewMSG"_s)));
        audioLogger()->error("Audio Manager: Failed to start recording, retrying");
        // The session is set up anew once, between the first and second attempts. The third goes
        // without that.
        if (attempt == 0) {
            session->audioDidStop(this);
            session->reset();
            session->audioWillStart(this, AudioCategory::Record);
        }
    }
    return false;
}

// Settles a running take, if there is one. Without closesFile the file stays open for the next
// take; with it, a file that is merely paused is closed, too.
void RecordingAudioManager::endRecording(bool closesFile) {
    if (isTaking()) {
        // Paused first, so that the duration no longer grows while place and length are worked out
        // from it.
        m_recorder->pause();
        // Has to come before the state changes, because followEnd moves the take along only while
        // it is running.
        followEnd();
        enter(Ending());
        m_recorder->setMeteringEnabled(false);
        // Should that sound be lost, so would be what it replaces. Loading waits for it.
        m_file->isPlacedLater = isReplacing(m_file->take) && m_recorder->isTargetBehind();
        // Such a take gets its place only when its file has shown what it holds, and for that the
        // file must be closed.
        closesFile = closesFile || m_file->isPlacedLater;
        closeTake(m_recording, *m_file, m_recorder->duration());
        m_end = lengthOf(*m_recording);
        // While it was given its place, others may have added something before it.
        followTake();
        // The end of the new sound: with the file's part at 40, beginning 5 seconds into a file
        // that is now 25 long, this is 40 + 25 - 5 = 60.
        m_position = m_file->take.positionOfFile + m_recorder->duration() - m_file->take.offsetInFile;
        // What follows was left there by the user, however little it is.
        m_isPositionSetByHand = m_position <= m_end - AtEnd;
        tellPosition();
    }
    if (!m_file)
        return;
    if (!closesFile) {
        // The next memo may need them.
        if (!m_loaded.names && !m_next && m_makesNext.expired())
            findNamesForLater();
        return;
    }
    // The recorder must have let go of the file before leaveFile takes over its former files.
    m_recorder->stop();
    leaveFile(m_recording, std::move(*std::exchange(m_file, {})));
}

// The memo is passed in because, after a split, it is the former one and no longer m_recording.
// The duration is that of the whole file, not of the take alone.
void RecordingAudioManager::closeTake(
    const Recording::Pointer &recording, OpenFile &file, double fileDuration) {
    const RecordingTake &take = file.take;
    RecordingEdit edit;
    // What it would replace stays until its file has shown what it holds.
    if (file.isPlacedLater) {
        // Back to the length without this take, as takeDidGrow may have changed it while the sound
        // came in.
        recording->setDuration(take.recordingDuration);
        m_transcription->leaveWordsForLater(*recording);
    } else {
        edit = placeTake(recording, take, fileDuration);
    }
    // A file with sound from earlier takes isn't empty, even if the last take brought nothing.
    file.take.isEmpty = fileDuration <= 0;
    m_transcription->recordingDidChange(recording, edit, file.listener);
    recording->commit();
}

/// After the recorder has left it. The rest follows when the file is closed.
void RecordingAudioManager::leaveFile(const Recording::Pointer &recording, OpenFile file) {
    LiveTranscription::endAudio(file.listener);
    // Once set, the flag isn't cleared by a later file that closes well.
    m_hasLeftTake = m_hasLeftTake || file.hasFailed || file.isPlacedLater;
    // The former files are asked for now, since the recorder may have gone on to others when the
    // closure runs. The manager is held weakly, so that a slow disk doesn't keep it alive.
    TakeNotes::whileClosing(recording,
        [weak = std::weak_ptr(sharedFrom(this)), recording,
            file = std::make_shared<OpenFile>(std::move(file)), former = m_recorder->formerFiles()] {
            // Blocks until the file is closed. What follows relies on that, as the file is
            // complete only then.
            const Error error = former.target->waitUntilClosed();
            // Before anybody looks at the file.
            file->access = {};
            // It may have another name since.
            const QString name = file->take.isOwnFile ? recording->fileName() : file->take.fileName;
            // If its disk is back, that has all of it now.
            if (!error && KT_fileExistsAtURL(MemoFolders::localReferenceURL().appendingPathComponent(name)))
                CoveredFiles::forget(name);
            if (!file->take.isEmpty)
                CoveredFiles::keep(name);
            // The note stays where something is left to finish: after a failure, for a take that
            // is placed later, or when closing went wrong. Otherwise the take has its place and
            // the note goes.
            if (file->hasFailed || file->isPlacedLater || error)
                TakeNotes::leave(file->take);
            else
                TakeNotes::remove(recording, file->take);
            recording->queueFileInfoDataRecalculation();
            // A failure during the take has been dealt with where it occurred; only one that shows
            // on closing is passed on here.
            if (error && !file->hasFailed)
                MainLoop::shared().post([weak, recording] {
                    if (const auto self = weak.lock())
                        self->fileDidBreakOff(recording);
                });
            // On a queue of its own, so that whoever waits for the closing doesn't also wait for
            // backups and storing.
            DispatchQueue::global()->async([recording, former, error, hasFailed = file->hasFailed] {
                if (former.backup)
                    former.backup->waitUntilClosed();
                // Added only after the backup is closed, so that no half-written one is among the
                // safety copies.
                for (const Url &backup : former.backupURLs)
                    SafetyCopies::add(backup);
                // Storing is waited for only if closing went well. After hasFailed there is no
                // second alert, since audioRecorderErrorDidOccur has told the user.
                const Error problem = error ? error : former.target->waitUntilStored();
                // Another recording may run by now, which has nothing to do with it.
                if (problem && !hasFailed)
                    tellThatFileIsDamaged(*recording, problem);
            });
        });
}

/// The broken-off file was noticed when others might have begun already. Loading finishes what is left of it.
void RecordingAudioManager::fileDidBreakOff(const Recording::Pointer &recording) {
    if (recording != m_recording)
        return;
    if (isRunning()) {
        // Loading would disturb what is running now, so it is only remembered that something is
        // left.
        m_hasLeftTake = true;
        return;
    }
    // Asked before loading and set again after it, so that a start the user is waiting for isn't
    // forgotten.
    const bool isStarting = this->isStarting();
    load();
    setStarting(isStarting);
}

void RecordingAudioManager::recorderDurationDidChange() {
    if (!isTaking())
        return;
    // Before the check of the time, so that the limit is looked at on each call and not just with
    // the notices.
    splitIfNeeded();
    const double now = MainLoop::shared().uptime();
    if (now - m_lastTold < TimeBetweenNotices)
        return;
    m_lastTold = now;
    m_recorder->updateMeters();
    // From decibels to amplitude: 0 gives 1, -20 gives 0.1, and -60 gives 0.001, which is
    // Faintest.
    const double loudness = std::pow(10, m_recorder->averagePowerForChannel(0) / 20);
    // The former duration must be read before takeDidGrow changes it; going from 59.9 to 60.1 then
    // shows below as a new second. The memo's volume only ever rises here.
    const double loudest = m_recording->volume(), former = m_recording->duration();
    m_recording->takeDidGrow(duration(), loudness > std::max(loudest, Faintest) ? loudness : loudest);
    tellPosition();
    // That is told in whole seconds.
    if (std::floor(duration()) != std::floor(former))
        updateNowPlayingInfo();
}

// A transcription stands in the way only if it isn't the one m_transcription itself is making of
// this memo.
bool RecordingAudioManager::canRecord() const {
    return m_recording && !m_recording->hasReadPreventingProgress() && !m_recording->convertionProgress() &&
           (!m_recording->transcriptionProgress() || m_transcription->isTranscribing(*m_recording));
}

// With a file open for recording, the recorder's settings decide, not what the memo says of
// itself.
quint32 RecordingAudioManager::numberOfChannels() const {
    if (m_mode == RecordingMode && m_file)
        return quint32(m_recorder->settings().format.channels);
    return m_recording ? m_recording->numberOfChannels() : 0;
}

// Long recordings

double RecordingAudioManager::longestMemo() const {
    const double wanted = UserDefaults::autoSplitRecordingTime();
    // If joined takes may last 10000 seconds, 9820 are possible. A setting of 12000 is cut down to
    // that, one of 3600 holds, and 0 means that the user has set no limit.
    const double possible = mostSecondsOfJoinedTakes(*m_recording) - TimeToSplit;
    return wanted > 0 ? std::min(wanted, possible) : possible;
}

void RecordingAudioManager::splitIfNeeded() {
    auto &[isSplitting, splitsAgainAt] = std::get<Taking>(m_state);
    const double longest = longestMemo();
    // With a limit of 3600, the split begins at 3600.2. If it fails there, splitsAgainAt puts the
    // next try at 3660.2.
    const double position = this->position();
    // Where older sound follows, the take belongs to it.
    if (isSplitting || !m_recordingList || m_file->take.isInserting ||
        position < std::max(longest + SplitDelay, splitsAgainAt) || position < duration() - AtEnd)
        return;
    // Set before the work is handed on, because the old take goes on and this method is called
    // again and again until the new file is there.
    isSplitting = true;
    audioLogger()->info("Audio Manager: Splitting recording");
    makeNextRecording([this](const Recording::Pointer &recording, NextFile given, const QString &title) {
        const auto next = std::make_shared<NextFile>(std::move(given));
        // Finding names and opening the file may wait for the disk, so it is done away from the
        // main loop while the old file still takes the sound.
        DispatchQueue::global()->async(
            [weak = std::weak_ptr(sharedFrom(this)), former = m_recording, recording, title, next] {
                const Url url = next->access.url();
                next->names = findNames(*recording, true);
                // openFile doesn't do this for a file that comes opened, so it has to happen here,
                // before the file is opened.
                CoveredFiles::begin(url.lastPathComponent());
                next->file = RecorderFile::open(url, settingsFor(*recording, url), &next->error);
                MainLoop::shared().post([weak, former, recording, title, next] {
                    const auto self = weak.lock();
                    // Another take may have begun meanwhile.
                    const auto *taking =
                        self && self->m_recording == former ? std::get_if<Taking>(&self->m_state) : nullptr;
                    // The same memo isn't enough: a take begun since has a state of its own, in
                    // which no split was asked for.
                    if (taking && taking->isSplitting)
                        return self->goOnInNewRecording(recording, std::move(*next), title);
                    // Nobody takes the new memo over, so its opened file is finished and its row
                    // removed.
                    if (next->file)
                        next->file->finish(std::make_shared<RecorderClosing>());
                    recording->deleteFromDatabase();
                });
            });
    });
}

/// Two that begin in the same minute get a number, unless their titles have one.
static void giveTitleOfNow(Recording &recording, const RecordingList &list) {
    constexpr double Hour = 60 * 60;
    const QString title = defaultTitle();
    // Holds titles of memos dated less than an hour ago. secondsSinceNow is negative for the past,
    // hence the minus. If the title format counts memos, the set stays empty and the title is used
    // as it is.
    QSet<QString> others;
    if (!countsMemos(defaultTitleFormat()))
        for (const auto &other : list.arrayCopy())
            if (other->date() && -other->date()->secondsSinceNow() < Hour)
                others.insert(other->title());
    QString own = title;
    qint64 number = 0;
    while (others.contains(own)) {
        // The first clash gives 2, not 1: with "Memo" and "Memo 2" taken, this ends at "Memo 3".
        // Without a clash the number stays 0.
        number = std::max<qint64>(number, 1) + 1;
        own = ::format("%@ %ld", title, number);
    }
    recording.setRecordingNumber(number);
    recording.setTitle(own);
}

/// The next one after `former`, without a file, and in no list yet.
static Recording::Pointer nextRecording(
    RecordingList &list, const Recording &former, const RecordingAudioManager::Series &series) {
    const auto recording = list.recordingCreatingRecording();
    if (!recording)
        return nullptr;
    // For now: its file must leave the former one's name free.
    if (series.hasTitlesOfTheirOwn) {
        giveTitleOfNow(*recording, list);
    } else {
        // A former memo without a number counts as the first, so this one becomes 2.
        // numberFirstPart gives the former its 1 when the new one is really used.
        recording->setRecordingNumber(std::max<qint64>(former.recordingNumber(), 1) + 1);
        recording->setTitle(::format("%@ %ld", series.title, recording->recordingNumber()));
    }
    recording->setTags(series.tags);
    // Taken over so that settingsFor opens the new file with the rate and channels of the former
    // one.
    recording->setNumberOfChannels(former.numberOfChannels());
    recording->setSampleRate(former.sampleRate());
    return recording;
}

bool RecordingAudioManager::startListening(std::function<void(const Error &)> failed, Error *error) {
    // Listening is announced under the recorder, recording under the manager. stopListening has to
    // name the same object as here.
    AudioSessionManager::sharedAudioSessionManager()->audioWillStart(m_recorder.get(), AudioCategory::Record);
    // The take would have the microphone opened anew otherwise.
    AudioSession::shared()->setPreferredInputNumberOfChannels(std::max(1, int(numberOfChannels())));
    if (m_recorder->startListening(std::move(failed), error))
        return true;
    stopListening();
    return false;
}

void RecordingAudioManager::stopListening() {
    m_recorder->stopListening();
    AudioSessionManager::sharedAudioSessionManager()->audioDidStop(m_recorder.get());
}

RecordingAudioManager::Series RecordingAudioManager::series() const {
    // Without its own number, so that "Room 2" is followed by "Room 3" and not by "Room 2 3".
    return {withoutNumber(titleFromFormat(m_recording->title()), m_recording->recordingNumber()),
        m_recording->tags()};
}

// Makes the memo on another queue and calls the completion on the main loop, provided that the
// manager still has the former memo. If not, the new one is deleted again.
void RecordingAudioManager::makeNextRecording(
    std::function<void(const Recording::Pointer &, NextFile, const QString &)> completion) {
    DispatchQueue::global()->async([weak = std::weak_ptr(sharedFrom(this)), list = m_recordingList,
                                       former = m_recording, series = series(),
                                       completion = std::move(completion)] {
        const auto recording = nextRecording(*list, *former, series);
        if (!recording)
            return;
        recording->setFileName(
            MemoFolders::uniqueFileNameWithExtension(UserDefaults::newRecordingFormat(), recording->title()),
            false);
        NewMemos::add(*recording);
        const auto next = std::make_shared<NextFile>();
        next->expectation = TakeNotes::expectFirst(recording);
        // An error doesn't end the work here; it travels on in next to the completion.
        next->access = recording->coordinateWritingURLError(&next->error);
        if (next->error)
            audioLogger()->errorWithError(next->error);
        MainLoop::shared().post([weak, former, recording, next, title = series.title, completion] {
            const auto self = weak.lock();
            if (self && self->m_recording == former)
                completion(recording, std::move(*next), title);
            else
                recording->deleteFromDatabase();
        });
    });
}

// Asked between takes: whether the next sound would be added to a memo that has reached its limit.
// A take at an earlier position never counts as too long.
bool RecordingAudioManager::isLongEnough() {
    if (!m_recordingList)
        return false;
    followEnd();
    const Place place = nextPlace();
    return place.isAtEnd && place.position >= longestMemo();
}

void RecordingAudioManager::prepareNewRecording(const Series &series) {
    if (!m_recordingList || !isOpenForRecording() || !m_makesNext.expired() ||
        (m_next && m_next->former == m_recording))
        return;
    m_loaded.names.reset();
    // m_makesNext only refers weakly to this object, while the closures own it. So the mark
    // expires by itself once the job is over, whichever way it ends.
    const auto work = std::make_shared<char>();
    m_makesNext = work;
    DispatchQueue::global()->async(
        [weak = std::weak_ptr(sharedFrom(this)), list = m_recordingList, former = m_recording, series, work] {
            const auto recording = nextRecording(*list, *former, series);
            if (!recording)
                return;
            // It has neither a row nor a file before its first take.
            const auto loaded = std::make_shared<LoadedMemo>(loadForRecording(recording));
            MainLoop::shared().post([weak, former, recording, loaded, series, work] {
                const auto self = weak.lock();
                if (!self || !self->isOpenForRecording(*former))
                    return;
                // This closure still owns work, so the mark wouldn't have expired yet.
                self->m_makesNext.reset();
                self->m_next = {former, recording, std::move(*loaded)};
                // startInNewRecording was called before the memo was ready and left only the wish
                // to start; now it can be carried out.
                if (self->isStarting() && self->isReadyToStart())
                    self->startInNewRecording(series);
            });
        });
}

void RecordingAudioManager::startInNewRecording(const Series &series) {
    if (!m_recordingList || !isOpenForRecording() || isRunning())
        return;
    // Without a memo prepared for the present one, the start is noted and the preparation asked
    // for, which calls this method again when it is done.
    if (!m_next || m_next->former != m_recording) {
        setStarting(true);
        return prepareNewRecording(series);
    }
    setStarting(false);
    const auto recording = m_next->recording;
    if (series.hasTitlesOfTheirOwn) {
        UserDefaults::setCreatedRecordingsCount(UserDefaults::createdRecordingsCount() + 1);
        // The memo may have been prepared long before, so its title is made anew for the moment it
        // begins.
        giveTitleOfNow(*recording, *m_recordingList);
        UserDefaults::incrementCreatedRecordingsDailyCount();
    } else {
        numberFirstPart(series.title);
    }
    recording->setDate(Date::now());
    recording->setReminderDate(UserDefaults::reminderDateForNewMemo());
    NewMemos::add(*recording);
    // followInput tells of a changed input only within the same memo. With this, the new memo
    // counts as going on from the former one.
    m_heardLast = recording;
    m_recordingList->addRecording(recording);
    if (const auto delegate = m_delegate.lock())
        delegate->recordingAudioManagerWillSplitRecording(this, recording);
    setRecording(recording, RecordingMode);
    start();
}

// "Room" becomes "Room 1" once a second part exists. A memo that has a number is left alone, so
// further splits change nothing; one renamed meanwhile gets the number but keeps its title.
void RecordingAudioManager::numberFirstPart(const QString &title) {
    if (m_recording->recordingNumber() != 0)
        return;
    m_recording->setRecordingNumber(1);
    // Its user may have given it another one since.
    if (titleFromFormat(m_recording->title()) == title)
        m_recording->setTitle(::format("%@ %ld", title, qint64(1)));
}

// Called on the main loop while the old take is still running. Until the new file is open nothing
// of the old one is touched, so a failure costs only the new memo.
void RecordingAudioManager::goOnInNewRecording(
    const Recording::Pointer &recording, NextFile next, const QString &title) {
    std::optional<OpenFile> file;
    if (next.file) {
        const Url url = next.access.url();
        file = openFile(
            recording, url, std::move(next.access), false, next.names, &next.error, std::move(next.file));
    }
    if (!file) {
        // Recording goes on in the old memo, for now.
        if (auto *taking = std::get_if<Taking>(&m_state))
            *taking = {.isSplitting = false, .splitsAgainAt = position() + TimeBetweenFailedSplits};
        audioLogger()->errorWithError(next.error);
        recording->deleteFromDatabase();
        return;
    }
    // No semaphore is passed, as a file that came opened doesn't wait for its note.
    TakeNotes::write(recording, file->take);
    OpenFile formerFile = std::move(*std::exchange(m_file, std::move(file)));
    const Recording::Pointer former = m_recording;
    // Before closeTake, whose commit then includes the new number and title.
    numberFirstPart(title);
    // The recorder is already writing into the new file, so the length of the old one is its
    // former duration.
    closeTake(former, formerFile, m_recorder->formerDuration());
    leaveFile(former, std::move(formerFile));
    m_recordingList->addRecording(recording);
    if (const auto delegate = m_delegate.lock())
        delegate->recordingAudioManagerWillSplitRecording(this, recording);
    {
        // Spans the whole change, so that it ends only when state, open flags and m_recording all
        // belong to the new memo.
        const ChangeScope scope(this, recordingKey);
        former->setOpen(false);
        recording->setOpen(true);
        m_recording = recording;
        m_heardLast = recording;
        // A fresh state, in which no split is under way, so that the new memo can be split in its
        // turn.
        enter(Taking());
        followRecording();
    }
    updateNowPlayingInfo();
}

void RecordingAudioManager::audioRecorderTargetIsNearlyFull(KTAVAudioRecorder *) {
    if (!m_file)
        return;
    // After a pause, too.
    m_file->isNearlyFull = true;
    // nextPlace keeps a later take out of the full file. A running one needs names now, as
    // goOnInSecondFile can't open a file without them.
    if (isTaking())
        findNamesForLater();
}

// Lets the running take go on in another file of the same memo. The former part is settled first,
// then the new one is inserted right behind it, and only then can locate find it.
void RecordingAudioManager::goOnInSecondFile(const FreeNames &names) {
    const ReservedFileName &name = names.segment;
    // Without a reserved name the URL stays empty; openFile refuses that, and the old file goes
    // on.
    const Url url = name ? MemoFolders::localReferenceURL().appendingPathComponent(*name) : Url();
    Error error;
    auto file = openFile(m_recording, url, {}, true, names, &error);
    if (!file) {
        // What fits into the old one is still recorded.
        audioLogger()->errorWithError(error);
        return;
    }
    OpenFile former = std::move(*std::exchange(m_file, std::move(file)));
    const double length = m_recorder->formerDuration();
    closeTake(m_recording, former, length);
    // Where the former sound ends: a part at 100 with offset 0 and a file of 3600 seconds puts the
    // new one at 3700.
    m_recording->insertFileDescriptionAtPosition(
        former.take.positionOfFile + length - former.take.offsetInFile, name);
    RecordingTake &take = m_file->take;
    locate(take, *m_recording);
    // For the user it is still one take, so it goes on inserting and moves the same bookmarks as
    // before.
    take.isInserting = former.take.isInserting;
    take.bookmarksToMove = former.take.bookmarksToMove;
    take.areBookmarksUnread = take.isInserting && m_recording->holdBackUnreadBookmarks();
    // This is the note that the new file has been waiting for since openFile.
    TakeNotes::write(m_recording, take, m_file->isNoted);
    leaveFile(m_recording, std::move(former));
}

// The recorder

bool RecordingAudioManager::audioRecorderActivateAccessToHardware(KTAVAudioRecorder *) {
    // Who only waits for a sound leaves the devices to the call, and hears on with another input.
    if (m_interruption)
        return m_recorder->isListening() && !m_recorder->isRecording();
    AudioSessionManager::sharedAudioSessionManager()->audioWillStart(this, AudioCategory::Record);
    return true;
}

void RecordingAudioManager::audioRecorderInputDidChange(KTAVAudioRecorder *) {
    const auto session = AudioSessionManager::sharedAudioSessionManager();
    // Remembered here, so that followInput doesn't tell of the same change once more at the next
    // take.
    m_lastInput = session->inputRouteUID();
    // Who speaks on must know what hears it.
    NotificationManager::sharedManager()->scheduleInputChangedNotification(session->inputRouteDescription());
}

// Tells at the beginning of a take if the memo was last recorded with another input that is gone
// now. While a take runs, audioRecorderInputDidChange does that.
void RecordingAudioManager::followInput() {
    const auto session = AudioSessionManager::sharedAudioSessionManager();
    // Both memories are renewed before any return, so that the next take compares with this one
    // even if nothing was told.
    const QString former = std::exchange(m_lastInput, session->inputRouteUID());
    const bool isSameMemo = m_heardLast.lock() == m_recording;
    m_heardLast = m_recording;
    // Whoever has chosen another one knows.
    if (!isSameMemo || former == m_lastInput || AudioSession::shared()->preferredInput() == m_lastInput)
        return;
    // If the former input is still there, the change isn't told.
    const auto inputs = session->allAvailableInputs();
    if (std::ranges::any_of(inputs, [&](const auto &input) { return input->portID() == former; }))
        return;
    session->updateRouteDescriptionIfNeeded();
    audioRecorderInputDidChange(m_recorder.get());
}

// An error goes one of three ways: during record it is only handed to the current attempt; silence
// is logged and told, but the take goes on; anything else marks the file as failed and ends the
// recording.
void RecordingAudioManager::audioRecorderErrorDidOccur(KTAVAudioRecorder *, const Error &error) {
    if (m_recorderError) {
        *m_recorderError = error;
        return;
    }
    const bool isSilence =
        error.is(KTAVAudioRecorderErrorDomain, int(KTAVAudioRecorderError::EmptyAudioInput));
    if (!isSilence && m_file) {
        audioLogger()->error("Audio Manager: Stopped due to error %@", error.localizedDescription());
        // What the file really holds is found out from the file.
        m_file->hasFailed = true;
        // Also after a pause: some of it may only have been on its way to the disk.
        end(true);
    }
    if (isSilence)
        logSilence();
    reportError(error, localizedText(isSilence ? u"Failure-Silence"_s : u"Failure-RecordingStopped"_s));
}
