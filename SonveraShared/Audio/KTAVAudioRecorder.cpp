#include "SonveraShared/Audio/KTAVAudioRecorder.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"

#include <algorithm>

namespace {
/// As long as somebody may need to turn to another file.
constexpr int SecondsToNotice = 60;
constexpr int MostSilentBuffers = 4;
} // namespace

KTAVAudioRecorder::~KTAVAudioRecorder() {
    m_delegate.reset();
    if (!m_engine)
        return;
    m_engine->pause();
    m_engine->setTap(nullptr);
    finish(exchangeFiles({}), nullptr);
    m_meteringEnabled = m_monitoringEnabled = m_recording = false;
    stopEngineUnlessNeeded();
}

bool KTAVAudioRecorder::setURL(const Url &url, const Url &backupURL,
    const std::optional<AudioFileSettings> &settings, const RecordingTapBlock &recordingTapBlock,
    Error *error) {
    recorderLogger()->debug("Setting URL %@, backupURL %@", url.toString(), backupURL.toString());
    const AudioFileSettings chosen =
        settings ? *settings : audioSettingsForPreset(2, url, std::max(1, inputNumberOfChannels()));
    Error closingError;
    bool isDone = false, isKept = false;
    {
        // One file can't be open twice. The recording thread waits until it's open again.
        const bool isOpen = url == m_url || (backupURL && backupURLs().contains(backupURL));
        std::unique_lock lock(m_filesMutex, std::defer_lock);
        if (m_recording && isOpen)
            lock.lock();
        if (!m_recording || isOpen)
            finish(exchangeFiles({}), &closingError);
        Files files = openFiles(url, backupURL, chosen, error);
        files.tapBlock = recordingTapBlock;
        isDone = files.target != nullptr;
        isKept = !isDone && m_recording && !isOpen;
        if (isDone)
            finish(exchangeFiles(std::move(files)), closingError ? nullptr : &closingError);
        else if (!isKept)
            forgetPosition();
    }
    if (isKept)
        return false;
    publishPosition();
    m_url = url;
    m_backupURL = backupURL;
    m_settings = chosen;
    if (!isDone)
        setRecording(false);
    if (!m_recording) {
        m_hasToldSilence = false;
        // An input that is in use would be opened anew, and a moment lost.
        Error problem;
        if (!m_session->setPreferredInputNumberOfChannels(m_settings.format.channels, &problem))
            recorderLogger()->errorWithError(problem);
    }
    if (closingError)
        notifyOfError(closingError);
    return isDone;
}

bool KTAVAudioRecorder::setURL(const Url &url, const Url &backupURL, qint64 preset, Error *error) {
    return setURL(
        url, backupURL, audioSettingsForPreset(preset, url, std::max(1, inputNumberOfChannels())), {}, error);
}

KTAVAudioRecorder::Files KTAVAudioRecorder::openFiles(
    const Url &url, const Url &backupURL, const AudioFileSettings &settings, Error *error) {
    const bool exists = KT_fileExistsAtURL(url);
    recorderLogger()->debug(exists ? "Opening file %@" : "Creating file %@", url.toString());
    Files files{.number = ++m_lastNumber};
    Error problem;
    files.target = RecorderFile::open(url, settings, &problem);
    if (!files.target) {
        const bool isForbidden =
            exists && (problem.is(CocoaErrorDomain, CocoaError::FileWriteNoPermission) ||
                          problem.is(CocoaErrorDomain, CocoaError::FileReadNoPermission));
        fail(error, isForbidden ? errorFor(KTAVAudioRecorderError::CannotModifyFile,
                                      ::format(localizedText(u"Error-CannotModifyFile"_qs), url.toString()))
                                      .withUnderlying(problem)
                                : problem);
    } else if (backupURL) {
        const qint64 preset = presetForAudioSettings(settings);
        files.backup = std::make_unique<RecorderBackup>(
            backupURL, audioSettingsForPreset(preset, backupURL, settings.format.channels));
    }
    return files;
}

/// Answers the files so far, to be finished.
KTAVAudioRecorder::Files KTAVAudioRecorder::exchangeFiles(Files files) {
    const std::lock_guard lock(m_filesMutex);
    // What goes wrong is told when they are finished.
    if (m_files.target)
        m_files.target->endStretch();
    if (m_files.backup)
        m_files.backup->endStretch();
    if (m_files.target)
        m_closedBackupURLs = m_files.backup ? m_files.backup->urls() : QList<Url>();
    notePosition();
    if (m_files.target)
        m_formerDuration = secondsFromFramePosition(m_files.target->length(), m_files.target->format());
    std::swap(m_files, files);
    notePosition();
    return files;
}

bool KTAVAudioRecorder::finish(Files files, Error *error) {
    if (files.backup)
        files.backup->finish();
    return !files.target || files.target->finish(error, [weak = weak_from_this()](const Error &problem) {
        MainLoop::shared().post([weak, problem] {
            const auto self = std::static_pointer_cast<KTAVAudioRecorder>(weak.lock());
            // Many stop at every error, and a recording that has begun meanwhile has nothing to do with it.
            if (self && !self->m_recording)
                self->notifyOfError(problem);
        });
    });
}

/// With the files' mutex taken.
void KTAVAudioRecorder::notePosition() {
    if (!m_files.target)
        return;
    const std::lock_guard lock(m_positionMutex);
    m_written = {m_files.target->position(), m_files.target->length(), m_files.target->format().sampleRate};
    m_startsAtEnd = false;
}

/// Shows others what the recording thread has done.
void KTAVAudioRecorder::publishPosition() {
    Position position;
    {
        const std::lock_guard lock(m_positionMutex);
        position = m_written;
    }
    if (position == m_position)
        return;
    const QString keys[] = {FramePositionKey, CurrentTimeKey, FrameLengthKey, DurationKey};
    for (const QString &key : keys)
        willChangeValueForKey(key);
    m_position = position;
    for (const QString &key : keys)
        didChangeValueForKey(key);
}

void KTAVAudioRecorder::forgetPosition() {
    const std::lock_guard lock(m_positionMutex);
    m_written = {};
    m_startsAtEnd = true;
}

QList<Url> KTAVAudioRecorder::backupURLs() const {
    const std::lock_guard lock(m_filesMutex);
    return m_files.backup ? m_files.backup->urls() : m_closedBackupURLs;
}

QList<Url> KTAVAudioRecorder::formerBackupURLs() const {
    const std::lock_guard lock(m_filesMutex);
    return m_closedBackupURLs;
}

AudioFormat KTAVAudioRecorder::format() const {
    return m_files.target ? m_files.target->format() : m_settings.format;
}

bool KTAVAudioRecorder::prepareToRecord() {
    if (m_files.target)
        return true;
    const qint64 position = m_position.frame;
    const bool startsAtEnd = m_startsAtEnd;
    Error error;
    Files files = openFiles(m_url, m_backupURL, m_settings, &error);
    if (!files.target) {
        notifyOfError(error);
        return false;
    }
    exchangeFiles(std::move(files));
    const bool isReady = startsAtEnd || setFramePosition(position, &error);
    publishPosition();
    if (isReady)
        return true;
    notifyOfError(error);
    return false;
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
    Error error;
    const bool isDone = finish(exchangeFiles({}), &error);
    if (!isDone)
        notifyOfError(error);
    if (const auto delegate = m_delegate.lock(); delegate && m_url)
        delegate->audioRecorderDidFinishRecording(this, isDone);
}

/// A failure is told before this answers false.
bool KTAVAudioRecorder::setRecording(bool recording) {
    m_interruptedUses.recording = recording;
    if (recording == m_recording)
        return true;
    m_recording = recording;
    if (recording) {
        m_engine->setTap([this](const AudioBuffer &buffer) { take(buffer); });
        if (!startEngineIfNeeded()) {
            m_recording = false;
            m_engine->setTap(nullptr);
            return false;
        }
        recorderLogger()->info("Recording enabled");
    } else {
        m_engine->setTap(nullptr);
        {
            const std::lock_guard lock(m_filesMutex);
            // A failure stays with the file, and is told when that is used again or finished.
            if (m_files.target)
                m_files.target->endStretch();
            if (m_files.backup)
                m_files.backup->endStretch();
            notePosition();
        }
        publishPosition();
        recorderLogger()->info("Recording disabled");
        stopEngineUnlessNeeded();
    }
    if (const auto delegate = m_delegate.lock())
        delegate->audioRecorderRecordingStateDidChange(this, recording);
    return true;
}

void KTAVAudioRecorder::take(const AudioBuffer &buffer) {
    RecordingTapBlock tapBlock;
    AudioTime time{0, double(buffer.format().sampleRate)};
    std::vector<std::function<void(KTAVAudioRecorder &)>> notices;
    {
        const std::lock_guard lock(m_filesMutex);
        if (isNewlySilent(buffer)) {
            notices.push_back([](KTAVAudioRecorder &recorder) {
                recorder.notifyOfError(errorFor(KTAVAudioRecorderError::EmptyAudioInput,
                    localizedText(u"Error-EmptyAudioInputMessage"_qs)));
            });
        }
        if (m_files.target) {
            Error error;
            if (!m_files.target->write(buffer, &error) && !std::exchange(m_files.hasFailed, true)) {
                notices.push_back([number = m_files.number, error](KTAVAudioRecorder &recorder) {
                    recorder.targetDidFail(number, error);
                });
            }
            notePosition();
            const qint64 room = m_files.target->room() / m_files.target->format().sampleRate;
            if (room < SecondsToNotice && !std::exchange(m_files.isNearlyFull, true)) {
                notices.push_back([](KTAVAudioRecorder &recorder) {
                    if (const auto delegate = recorder.m_delegate.lock())
                        delegate->audioRecorderTargetIsNearlyFull(&recorder);
                });
            }
            time.sampleTime = m_files.target->position();
            tapBlock = m_files.tapBlock;
        }
        if (m_files.backup)
            m_files.backup->write(buffer);
    }
    if (tapBlock)
        tapBlock(buffer, time);
    // Nothing here keeps the recorder: it can't end on this thread, for which its end waits.
    MainLoop::shared().post([weak = weak_from_this(), notices = std::move(notices)] {
        if (const auto self = std::static_pointer_cast<KTAVAudioRecorder>(weak.lock())) {
            self->publishPosition();
            for (const auto &notice : notices)
                notice(*self);
        }
    });
}

/// Once, until it's pointed at other files.
bool KTAVAudioRecorder::isNewlySilent(const AudioBuffer &buffer) {
    if (m_hasToldSilence)
        return false;
    const float *const samples = buffer.samples();
    const bool isSilent = std::all_of(samples, samples + buffer.frames() * buffer.format().channels,
        [](float sample) { return sample == 0; });
    m_silentBuffers = isSilent ? m_silentBuffers + 1 : 0;
    return m_hasToldSilence = m_silentBuffers > MostSilentBuffers;
}

void KTAVAudioRecorder::targetDidFail(int number, const Error &error) {
    if (m_files.number != number)
        return;
    setRecording(false);
    finish(exchangeFiles({}), nullptr);
    notifyOfError(error);
    if (const auto delegate = m_delegate.lock())
        delegate->audioRecorderDidFinishRecording(this, false);
}

void KTAVAudioRecorder::notifyOfError(const Error &error) {
    recorderLogger()->errorWithError(error);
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
    framePosition = std::max<qint64>(framePosition, 0);
    bool isDone = true;
    if (m_files.target) {
        const std::lock_guard lock(m_filesMutex);
        isDone = m_files.target->seek(framePosition, error);
        if (isDone && m_files.backup)
            m_files.backup->seek(framePosition, m_files.target->format());
        notePosition();
    } else {
        const std::lock_guard lock(m_positionMutex);
        m_written.frame = framePosition;
        m_startsAtEnd = false;
    }
    publishPosition();
    return isDone;
}

double KTAVAudioRecorder::currentTime() const {
    return secondsFromFramePosition(m_position.frame, {m_position.sampleRate, 1});
}

double KTAVAudioRecorder::duration() const {
    return secondsFromFramePosition(m_position.length, {m_position.sampleRate, 1});
}

QVariant KTAVAudioRecorder::valueForKey(const QString &key) const {
    return key == FramePositionKey ? framePosition()
           : key == FrameLengthKey ? frameLength()
           : key == CurrentTimeKey ? QVariant(currentTime())
           : key == DurationKey    ? QVariant(duration())
                                   : Object::valueForKey(key);
}
