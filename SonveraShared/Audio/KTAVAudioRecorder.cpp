/*
 * Writes what the engine's tap delivers to a target file and an optional backup, and publishes the
 * position as writing proceeds. The main thread opens, swaps and closes the files and starts or
 * stops the engine, while buffers arrive on the recording thread through take(); m_filesMutex
 * guards the files that both use. Files are exchanged as a whole set: openFiles() builds one,
 * exchangeFiles() puts it in place, and close() finishes the one taken out. Each set has a number,
 * by which late events of an earlier one are recognised and dropped.
 */
#include "SonveraShared/Audio/KTAVAudioRecorder.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/ThreadRules.h"

#include <algorithm>

namespace {
/// As long as somebody may need to turn to another file.
constexpr int SecondsToNotice = 60;
// The limits of isNewlySilent(): the first applies until a sound was heard, the second afterwards.
constexpr int MostSilentBuffers = 4;
constexpr double MostSecondsOfSilence = 10;
} // namespace

KTAVAudioRecorder::~KTAVAudioRecorder() {
    // Goes first, so that nothing below, nor the work that close() leaves on another queue, calls
    // the delegate for a recorder that is ending.
    m_delegate.reset();
    if (!m_engine)
        return;
    m_engine->pause();
    // The tap calls take() on this object, so it has to be gone before the files are closed.
    m_engine->setTap(nullptr);
    close(exchangeFiles({}));
    m_meteringEnabled = m_monitoringEnabled = m_recording = false;
    stopEngineUnlessNeeded();
}

bool KTAVAudioRecorder::setURL(const Url &url, const Url &backupURL,
    const std::optional<AudioFileSettings> &settings, const RecordingTapBlock &recordingTapBlock,
    Error *error) {
    // At least one channel is asked for, even if the input reports none.
    const AudioFileSettings chosen =
        settings ? *settings : audioSettingsForPreset(2, url, std::max(1, inputNumberOfChannels()));
    return setTarget(
        url, backupURL, chosen, recordingTapBlock,
        [&](Error *problem) { return RecorderFile::open(url, chosen, problem); }, false, error);
}

bool KTAVAudioRecorder::setNewURL(const Url &url, const Url &backupURL, const AudioFileSettings &settings,
    const RecordingTapBlock &recordingTapBlock, const std::function<void()> &before, Error *error) {
    return setTarget(
        url, backupURL, settings, recordingTapBlock,
        [&](Error *) {
            return RecorderFile::openLater(url, settings, RecorderFile::newFile(settings), before);
        },
        true, error);
}

bool KTAVAudioRecorder::setOpenedURL(const Url &url, const Url &backupURL, const AudioFileSettings &settings,
    const RecordingTapBlock &recordingTapBlock, std::unique_ptr<RecorderFile> file) {
    // The file can be moved out only once, which suffices as openFiles() calls the opener a single
    // time. A null file counts as a failed opening.
    return setTarget(
        url, backupURL, settings, recordingTapBlock, [&](Error *) { return std::move(file); }, true, nullptr);
}

void KTAVAudioRecorder::openURL(const Url &url, const AudioFileSettings &settings,
    const RecordingTapBlock &recordingTapBlock, const std::shared_ptr<DispatchQueue> &queue,
    std::function<void(const Error &)> completion) {
    // One file can't be open twice.
    close(exchangeFiles({}));
    // Only the opening itself runs on the queue. Until setTarget() has run on the main thread
    // there is no target, and take() writes nothing.
    queue->async([self = sharedFrom(this), url, settings, recordingTapBlock,
                     completion = std::move(completion)]() mutable {
        Error problem;
        // A function's copies share it.
        const auto file =
            std::make_shared<std::unique_ptr<RecorderFile>>(RecorderFile::open(url, settings, &problem));
        // Moved, since neither may end on this thread.
        MainLoop::shared().post([self = std::move(self), url, settings, recordingTapBlock,
                                    completion = std::move(completion), file, problem] {
            // Stands in for the opening: openFiles() receives the finished file or the problem
            // just as if it had opened the file itself.
            const auto take = [&](Error *error) {
                fail(error, problem);
                return std::move(*file);
            };
            Error error;
            self->setTarget(url, {}, settings, recordingTapBlock, take, false, &error);
            completion(error);
        });
    });
}

bool KTAVAudioRecorder::setTarget(const Url &url, const Url &backupURL, const AudioFileSettings &settings,
    const RecordingTapBlock &recordingTapBlock, const Opening &openTarget, bool areNew, Error *error) {
    recorderLogger()->debug("Setting URL %@, backupURL %@", url.toString(), backupURL.toString());
    bool isDone = false, isKept = false;
    {
        // One file can't be open twice. The recording thread waits until it's open again.
        const bool isOpen = url == m_url || (backupURL && backupURLs().contains(backupURL));
        std::unique_lock lock(m_filesMutex, std::defer_lock);
        // Held from closing to reopening. exchangeFiles() and backupURLs() lock it again on this
        // thread, so the mutex has to be recursive.
        if (m_recording && isOpen)
            lock.lock();
        // While another file is being recorded, the present set stays in use until the new one is
        // open. No buffer is lost in between, and a failed opening leaves that recording as it
        // was.
        if (!m_recording || isOpen)
            close(exchangeFiles({}));
        Files files = openFiles(url, backupURL, settings, openTarget, areNew, error);
        files.tapBlock = recordingTapBlock;
        isDone = files.target != nullptr;
        isKept = !isDone && m_recording && !isOpen;
        // If the old files were closed above, the set swapped out here is empty and close()
        // returns at once.
        if (isDone)
            close(exchangeFiles(std::move(files)));
    }
    if (isKept)
        return false;
    if (isDone) {
        takePosition();
    } else {
        setPosition({});
        m_startsAtEnd = true;
    }
    // Describes the file of the previous URL. If it stayed, prepareToRecord() would open the new
    // URL with another file's format and length.
    m_closedTarget.reset();
    m_url = url;
    m_backupURL = backupURL;
    m_settings = settings;
    // Reached while recording only if the file in use couldn't be opened again, so there is
    // nothing left to write to.
    if (!isDone)
        setRecording(false);
    if (!m_recording) {
        // An input that is in use would be opened anew, and a moment lost.
        Error problem;
        if (!m_session->setPreferredInputNumberOfChannels(m_settings.format.channels, &problem))
            recorderLogger()->errorWithError(problem);
    }
    return isDone;
}

bool KTAVAudioRecorder::setURL(const Url &url, const Url &backupURL, qint64 preset, Error *error) {
    return setURL(
        url, backupURL, audioSettingsForPreset(preset, url, std::max(1, inputNumberOfChannels())), {}, error);
}

KTAVAudioRecorder::Files KTAVAudioRecorder::openFiles(const Url &url, const Url &backupURL,
    const AudioFileSettings &settings, const Opening &openTarget, bool areNew, Error *error) {
    // A failed attempt uses up a number too; they only have to differ.
    Files files{.number = ++m_lastNumber};
    Error problem;
    files.target = openTarget(&problem);
    if (!files.target) {
        // Only a file that exists gets the message that it can't be modified, with the cause
        // attached. For one that doesn't exist yet, the problem is passed on unchanged.
        const bool isForbidden =
            KT_fileExistsAtURL(url) && (problem.is(CocoaErrorDomain, CocoaError::FileWriteNoPermission) ||
                                           problem.is(CocoaErrorDomain, CocoaError::FileReadNoPermission));
        fail(error, isForbidden ? errorFor(KTAVAudioRecorderError::CannotModifyFile,
                                      ::format(localizedText(u"Error-CannotModifyFile"_s), url.toString()))
                                      .withUnderlying(problem)
                                : problem);
    } else if (backupURL) {
        // The backup shares the target's preset and channels, but its settings are worked out for
        // its own URL. It is made only after the target has opened, so a failed opening creates
        // none.
        const qint64 preset = presetForAudioSettings(settings);
        files.backup = std::make_shared<RecorderBackup>(
            backupURL, audioSettingsForPreset(preset, backupURL, settings.format.channels), areNew);
    }
    if (!files.target)
        return files;
    // Copied for the events, which can arrive when this set has long been replaced.
    const int number = files.number;
    const int sampleRate = files.target->format().sampleRate;
    // Nothing here keeps the recorder: it can only end on the main thread.
    files.target->setEvents({
        .written = postedWhileAlive(this,
            [=](KTAVAudioRecorder &self, const RecorderFile::Place &place) {
                // Drops what was posted by an earlier set or before the last takePosition(). With
                // m_lastPiece at 5, a late report of piece 5 would move the position back, while
                // piece 6 counts.
                if (self.m_files.number == number && place.piece > self.m_lastPiece)
                    self.setPosition({place.position, place.length, sampleRate});
            }),
        .failed = postedWhileAlive(this,
            [=](KTAVAudioRecorder &self, const Error &problem) {
                if (self.m_files.number == number)
                    self.targetDidFail(problem);
            }),
        .makesRoom =
            [backup = files.backup, makesRoom = m_makesRoom] {
                // The backup is asked first; the recorder's own way to make room is tried only if
                // the backup had nothing to discard. Both are copies, so this needs no access to
                // the recorder.
                return (backup && backup->discard()) || (makesRoom && makesRoom());
            },
    });
    return files;
}

/// Answers the files so far, to be closed.
KTAVAudioRecorder::Files KTAVAudioRecorder::exchangeFiles(Files files) {
    const std::lock_guard lock(m_filesMutex);
    if (m_files.target) {
        // Ends the stretch under the mutex, so that no buffer of the recording thread slips in
        // between this and the swap.
        m_files.target->endStretch();
        m_formerDuration = secondsFromFramePosition(m_files.target->length(), m_files.target->format());
    }
    // The parameter now holds the former set. The caller has to pass it to close(), unless there
    // was no target.
    std::swap(m_files, files);
    m_lastPiece = 0;
    return files;
}

void KTAVAudioRecorder::close(Files files, bool tellsFailure) {
    // An empty set is ordinary, such as on a second stop(), and leaves the notes on the former
    // files untouched.
    if (!files.target)
        return;
    m_formerFiles = {};
    // An empty one may not count as empty.
    m_closedTarget.reset();
    if (files.target->length() > 0)
        m_closedTarget = files.target->former();
    if (files.backup) {
        files.backup->endStretch();
        files.backup->finish();
        m_formerFiles.backup = files.backup->closing();
        m_formerFiles.backupURLs = files.backup->urls();
    }
    files.target->finish(m_formerFiles.target);
    // The failure is already known to the caller here, so it only matters how much of the file can
    // be read.
    if (!tellsFailure) {
        measureClosedTarget();
        return;
    }
    // Waiting may take long and so happens off the main thread. The URL is copied, as m_url can
    // change meanwhile, and the delegate is held weakly, so it may end before the answer.
    DispatchQueue::global()->async([weak = m_delegate, url = m_url, closing = m_formerFiles.target] {
        Error error = closing->waitUntilClosed();
        if (!error)
            error = closing->waitUntilStored();
        if (!error)
            return;
        MainLoop::shared().post([weak, url, error] {
            if (const auto delegate = weak.lock())
                delegate->audioRecorderFormerTargetDidFail(url, error);
        });
    });
}

/// A recording that broke off may be shorter than it seemed.
void KTAVAudioRecorder::measureClosedTarget() {
    const auto tell = postedWhileAlive(
        this, [url = m_url](KTAVAudioRecorder &self, const std::optional<RecorderFile::Former> &found) {
            // The answer is dropped if the recorder has turned to another URL or opened a target,
            // which has a position of its own.
            if (self.m_url != url || self.m_files.target)
                return;
            self.m_closedTarget = found;
            // Position 48000 in a file that turns out to have 40000 frames becomes 40000 of 40000.
            // For an unreadable file the position stays, and without m_closedTarget the next
            // prepareToRecord() really opens it.
            if (found)
                self.setPosition({std::min(self.m_position.frame, found->length), found->length,
                    found->format.sampleRate});
        });
    DispatchQueue::global()->async([tell, url = m_url, closing = m_formerFiles.target] {
        closing->waitUntilClosed();
        std::optional<RecorderFile::Former> found;
        if (const auto file = AudioFileReader::open(url.path()))
            found = {file->format(), file->length()};
        tell(found);
    });
}

/// As it will be when all that came is written.
void KTAVAudioRecorder::takePosition() {
    if (!m_files.target)
        return;
    RecorderFile::Place place;
    {
        const std::lock_guard lock(m_filesMutex);
        place = m_files.target->place();
    }
    // Reports up to this piece are older than the position set below and will be ignored.
    m_lastPiece = place.piece;
    m_startsAtEnd = false;
    setPosition({place.position, place.length, m_files.target->format().sampleRate});
}

void KTAVAudioRecorder::setPosition(const Position &position) {
    if (position == m_position)
        return;
    // All four values derive from m_position, so each is announced before the change and again
    // after it.
    const QString keys[] = {FramePositionKey, CurrentTimeKey, FrameLengthKey, DurationKey};
    for (const QString &key : keys)
        willChangeValueForKey(key);
    m_position = position;
    for (const QString &key : keys)
        didChangeValueForKey(key);
}

QList<Url> KTAVAudioRecorder::backupURLs() const {
    const std::lock_guard lock(m_filesMutex);
    // The former backup's URLs stay available after closing, until another set is closed.
    return m_files.backup ? m_files.backup->urls() : m_formerFiles.backupURLs;
}

bool KTAVAudioRecorder::isTargetBehind() const {
    const std::lock_guard lock(m_filesMutex);
    // A missing target counts as behind.
    return !m_files.target || m_files.target->secondsWaiting() > 1;
}

AudioFormat KTAVAudioRecorder::format() const {
    return m_files.target ? m_files.target->format() : m_settings.format;
}

bool KTAVAudioRecorder::prepareToRecord() {
    if (m_files.target)
        return true;
    // Both are read now because takePosition() and setFramePosition() overwrite them.
    const qint64 position = m_position.frame;
    const bool startsAtEnd = m_startsAtEnd;
    Error error;
    const auto open = [this](Error *problem) {
        // A target closed earlier has a known format and length, which openLater() is given.
        // Otherwise the file is opened at once, and its error can be told here.
        return m_closedTarget ? RecorderFile::openLater(m_url, m_settings, *m_closedTarget)
                              : RecorderFile::open(m_url, m_settings, problem);
    };
    Files files = openFiles(m_url, m_backupURL, m_settings, open, false, &error);
    if (!files.target) {
        notifyOfError(error);
        return false;
    }
    // There was no target, so the set swapped out holds nothing to close.
    exchangeFiles(std::move(files));
    // After a failed setTarget() recording goes on at the end of the file; otherwise at the
    // position kept from before or chosen while the file was closed.
    if (startsAtEnd)
        takePosition();
    else
        setFramePosition(position);
    return true;
}

bool KTAVAudioRecorder::record() {
    return m_recording || (prepareToRecord() && setRecording(true) && m_engine->isRunning());
}

void KTAVAudioRecorder::pause() {
    setRecording(false);
}

void KTAVAudioRecorder::stop() {
    setRecording(false);
    recorderLogger()->debug("Closing files %@, %@", m_url.toString(), m_backupURL.toString());
    close(exchangeFiles({}));
    if (const auto delegate = m_delegate.lock(); delegate && m_url)
        delegate->audioRecorderDidFinishRecording(this, true);
}

/// A failure is told before this answers false.
bool KTAVAudioRecorder::setRecording(bool recording) {
    expectMainThread();
    // Noted before the early return, so that a call that doesn't change the state still counts
    // here.
    m_interruptedUses.recording = recording;
    if (recording == m_recording)
        return true;
    m_recording = recording;
    if (recording) {
        {
            // take() uses both on the recording thread. Each recording starts as if no sound had
            // been heard, so the short limit applies again.
            const std::lock_guard lock(m_filesMutex);
            m_secondsOfSilence = 0;
            m_hasHeardSound = false;
        }
        // In place before the engine starts, so that the first buffers aren't missed. If the start
        // fails, flag and tap are taken back and the delegate hears of no change.
        m_engine->setTap([this](const AudioBuffer &buffer) { take(buffer); });
        if (!startEngineIfNeeded()) {
            m_recording = false;
            m_engine->setTap(nullptr);
            return false;
        }
        recorderLogger()->info("Recording enabled");
    } else {
        // The order matters: without the tap no buffer can follow the end of the stretch, and the
        // position taken below is final.
        m_engine->setTap(nullptr);
        {
            const std::lock_guard lock(m_filesMutex);
            if (m_files.target)
                m_files.target->endStretch();
            if (m_files.backup)
                m_files.backup->endStretch();
        }
        takePosition();
        recorderLogger()->info("Recording disabled");
        stopEngineUnlessNeeded();
    }
    if (const auto delegate = m_delegate.lock())
        delegate->audioRecorderRecordingStateDidChange(this, recording);
    return true;
}

// Runs on the recording thread. What has to be told is gathered under the mutex and called after
// its release, so that neither the tap block nor the delegate runs while the files are locked.
void KTAVAudioRecorder::take(const AudioBuffer &buffer) {
    RecordingTapBlock tapBlock;
    AudioTime time{0, double(buffer.format().sampleRate)};
    std::vector<std::function<void(KTAVAudioRecorder &)>> notices;
    {
        const std::lock_guard lock(m_filesMutex);
        if (isNewlySilent(buffer)) {
            notices.push_back([](KTAVAudioRecorder &recorder) {
                recorder.notifyOfError(errorFor(KTAVAudioRecorderError::EmptyAudioInput,
                    localizedText(u"Error-EmptyAudioInputMessage"_s)));
            });
        }
        if (m_files.target) {
            m_files.target->write(buffer);
            // Whole seconds, rounded down: at 48000 frames a second, 2880000 frames give 60 and no
            // notice, one frame fewer gives 59. The flag belongs to the set of files, so each set
            // warns once.
            const qint64 room = m_files.target->room() / m_files.target->format().sampleRate;
            if (room < SecondsToNotice && !std::exchange(m_files.isNearlyFull, true)) {
                notices.push_back([](KTAVAudioRecorder &recorder) {
                    if (const auto delegate = recorder.m_delegate.lock())
                        delegate->audioRecorderTargetIsNearlyFull(&recorder);
                });
            }
            time.sampleTime = m_files.target->position();
            // Copied, as the main thread may replace the set once the mutex is free. Without a
            // target no tap block is called.
            tapBlock = m_files.tapBlock;
        }
        if (m_files.backup)
            m_files.backup->write(buffer);
    }
    if (tapBlock)
        tapBlock(buffer, time);
    if (notices.empty())
        return;
    // Nothing here keeps the recorder: it can't end on this thread, for which its end waits.
    onMainWhileAlive(this, [notices = std::move(notices)](KTAVAudioRecorder &self) {
        for (const auto &notice : notices)
            notice(self);
    });
}

/// Once in each silence. Some microphones give nothing between two words, so that one after sound has to
/// last.
bool KTAVAudioRecorder::isNewlySilent(const AudioBuffer &buffer) {
    const float *const samples = buffer.samples();
    // Only exact zeros in all channels count, so faint noise is sound.
    const bool isSilent = std::all_of(samples, samples + buffer.frames() * buffer.format().channels,
        [](float sample) { return sample == 0; });
    if (!isSilent) {
        m_secondsOfSilence = 0;
        m_hasHeardSound = true;
        return false;
    }
    const double length = double(buffer.frames()) / buffer.format().sampleRate;
    // Buffers of 12000 frames at 48000 last 0.25 seconds. Before any sound the limit is 1 second,
    // so the fifth silent buffer, reaching 1.25, is reported; the sixth starts beyond the limit
    // and isn't.
    const double longest = m_hasHeardSound ? MostSecondsOfSilence : MostSilentBuffers * length;
    const double before = std::exchange(m_secondsOfSilence, m_secondsOfSilence + length);
    return before <= longest && m_secondsOfSilence > longest;
}

void KTAVAudioRecorder::targetDidFail(const Error &error) {
    // Stops the buffers before the files go. close() is told to keep quiet, as the error is
    // reported just below, ahead of the unsuccessful finish.
    setRecording(false);
    close(exchangeFiles({}), false);
    notifyOfError(error);
    if (const auto delegate = m_delegate.lock())
        delegate->audioRecorderDidFinishRecording(this, false);
}

void KTAVAudioRecorder::notifyOfError(const Error &error) {
    recorderLogger()->errorWithError(error);
    // Stored first, so that the delegate can already read it when called.
    m_error = error;
    if (const auto delegate = m_delegate.lock())
        delegate->audioRecorderErrorDidOccur(this, error);
}

bool KTAVAudioRecorder::setCurrentTime(double seconds, Error *error) {
    return setFramePosition(framePositionFromSeconds(seconds, format()), error);
}

bool KTAVAudioRecorder::setFramePosition(qint64 framePosition, Error *error) {
    if (framePosition == std::numeric_limits<qint64>::max())
        return fail(error, Error::cocoa(CocoaError::FileWriteOutOfSpace));
    // A negative position means the start: -100 becomes 0.
    framePosition = std::max<qint64>(framePosition, 0);
    // Without an open file the position is only remembered; prepareToRecord() seeks to it later,
    // since m_startsAtEnd is now false.
    if (!m_files.target) {
        m_startsAtEnd = false;
        setPosition({framePosition, m_position.length, m_position.sampleRate});
        return true;
    }
    {
        const std::lock_guard lock(m_filesMutex);
        m_files.target->seek(framePosition);
        // The backup follows the position that the target reports after seeking, not the one
        // requested, and gets the target's format along with it, as the two files may differ.
        if (m_files.backup)
            m_files.backup->seek(m_files.target->position(), m_files.target->format());
    }
    takePosition();
    return true;
}

double KTAVAudioRecorder::currentTime() const {
    // The position carries its own sample rate, so the time stays right after the file is closed:
    // 96000 frames at 48000 are 2 seconds.
    return secondsFromFramePosition(m_position.frame, {m_position.sampleRate, 1});
}

double KTAVAudioRecorder::duration() const {
    return secondsFromFramePosition(m_position.length, {m_position.sampleRate, 1});
}

QVariant KTAVAudioRecorder::valueForKey(const QString &key) const {
    // Answers the four keys that setPosition() announces, so observers read values that match the
    // change.
    return key == FramePositionKey ? framePosition()
           : key == FrameLengthKey ? frameLength()
           : key == CurrentTimeKey ? QVariant(currentTime())
           : key == DurationKey    ? QVariant(duration())
                                   : Object::valueForKey(key);
}
