/*
 * Turns sound into text by sending it, stretch by stretch, to a child process. A Sound cuts a file
 * or a live recording into stretches; the Task reads one ahead on its own queue, asks
 * TranscriptionTurns for a turn, and in takeTurn() has recognize() exchange samples for segments
 * with the process. The monitor guards what several threads touch, the segments belong to the
 * turns, and the handler is called on the deliveries queue. finish() is the way out for the end,
 * an error and a cancellation alike, and the cleared m_sound marks the task as finished.
 */
#include "SonveraShared/Transcription/WhisperRecognizer.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Linux/ChildProcess.h"
#include "Platform/Linux/SleepInhibitor.h"
#include "SonveraShared/Transcription/SpeechStretches.h"
#include "SonveraShared/Transcription/TranscriptionTurns.h"
#include "SonveraShared/Transcription/WhisperModels.h"
#include "Transcriber/Messages.h"

#include <QFile>

namespace {
const std::shared_ptr<KTNSLogger> &logger() {
    static const auto logger = KTNSLogger::loggerForIdentifier(u"Transcription"_s);
    return logger;
}

Error transcriptionError(const QString &key) {
    return Error(u"SVTranscriptionErrorDomain"_s, 1, localizedText(key));
}

/// Where a task gets its sound.
class Sound {
public:
    // With no stretch, no error and isLast false, nothing is ready yet, and the Task waits until
    // the block given to start() is called again.
    struct Next {
        std::optional<SpeechStretch> stretch;
        bool isLast = false;
        Error error;
        /// Seconds in all, as far as it's known.
        double duration = 0;
    };

    virtual ~Sound() = default;
    /// Calls the block, on any thread, whenever there is something to take.
    virtual void start(std::function<void()> isReady) = 0;
    /// Nobody takes any more.
    virtual void stop() {}
    /// May wait for files.
    virtual Next take() = 0;
};

class SourceSound : public Sound {
public:
    explicit SourceSound(const std::shared_ptr<SVSpeechSourceRecognitionRequest> &request)
        : m_request(request) {}

    // A file can be read at once, so a single call sets the reading going. After that, takeTurn()
    // asks for each further stretch.
    void start(std::function<void()> isReady) override { isReady(); }
    Next take() override {
        constexpr qint64 Portion = 1 << 16;
        Next next;
        // Opened at the first take(), which runs on the task's reading queue, so a slow file holds
        // up neither the caller nor other tasks.
        if (!m_source) {
            m_source = m_request->open(&next.error);
            if (!m_source) {
                if (!next.error)
                    next.error = Error::cocoa(CocoaError::FileReadUnknown);
                return next;
            }
        }
        // Feeds the source in until a stretch is complete. A read of 0 frames is the end of the
        // file. After end(), take() is asked once more before hasEnded() is looked at, so a
        // remainder that only the end releases isn't lost.
        while (!(next.stretch = m_stretches.take(&next.error)) && !next.error && !m_stretches.hasEnded()) {
            AudioBuffer buffer(m_source->format(), Portion);
            const qint64 frames = m_source->read(buffer.samples(), Portion, &next.error);
            if (frames < 0)
                return next;
            buffer.resize(frames);
            m_stretches.append(buffer);
            if (frames == 0)
                m_stretches.end();
        }
        // Also true after an error without a stretch, which is why read() looks at the error
        // first.
        next.isLast = !next.stretch;
        next.duration = double(m_source->length()) / m_source->format().sampleRate;
        return next;
    }

private:
    const std::shared_ptr<SVSpeechSourceRecognitionRequest> m_request;
    std::unique_ptr<AudioSource> m_source;
    SpeechStretches m_stretches;
};

class LiveSound : public Sound, public std::enable_shared_from_this<LiveSound> {
public:
    void append(const AudioBuffer &buffer) {
        change([buffer](SpeechStretches &stretches) { stretches.append(buffer); });
    }
    void end() {
        change([](SpeechStretches &stretches) { stretches.end(); });
    }
    void start(std::function<void()> isReady) override {
        {
            const std::lock_guard lock(m_mutex);
            m_isReady = std::move(isReady);
        }
        // Sound may have come before anybody listened, so a change that does nothing finds out
        // whether something is ready already.
        change([](SpeechStretches &) {});
    }
    void stop() override {
        const std::lock_guard lock(m_mutex);
        // The block holds the Task, which holds this sound until it finishes; dropping the block
        // breaks that circle. Changes still in the queue then do nothing.
        m_isWanted = false;
        m_isReady = nullptr;
    }
    Next take() override {
        const std::lock_guard lock(m_mutex);
        Next next;
        next.stretch = m_stretches.take(&next.error);
        next.isLast = !next.stretch && m_stretches.hasEnded();
        next.duration = m_stretches.duration();
        return next;
    }

private:
    /// The recording's thread only leaves its sound here.
    void change(std::function<void(SpeechStretches &)> change) {
        // The serial queue keeps the buffers in order, and the caller doesn't wait for the mutex
        // while take() or another change works. The captured pointer keeps the sound alive when
        // the request has gone.
        m_queue->async([self = shared_from_this(), change = std::move(change)] {
            std::function<void()> isReady;
            {
                const std::lock_guard lock(self->m_mutex);
                if (!self->m_isWanted)
                    return;
                change(self->m_stretches);
                if (self->m_stretches.isReady() || self->m_stretches.hasEnded())
                    isReady = self->m_isReady;
            }
            // Called from a copy after the lock is released, so that the block doesn't run under
            // the mutex. stop() may have come in between, so a call can still arrive just after
            // it.
            if (isReady)
                isReady();
        });
    }

    const std::shared_ptr<DispatchQueue> m_queue = DispatchQueue::serial(u"Sound to be transcribed"_s);
    std::mutex m_mutex;
    SpeechStretches m_stretches;
    bool m_isWanted = true;
    std::function<void()> m_isReady;
};

class BufferRequest : public SVSpeechAudioBufferRecognitionRequest {
public:
    // A request that is dropped without endAudio() still ends its sound, or the Task would wait
    // for more. The exchange lets end() through once, however often this is called.
    ~BufferRequest() override { endAudio(); }
    void appendAudioPCMBuffer(const AudioBuffer &buffer) override { m_sound->append(buffer); }
    void endAudio() override {
        if (!m_hasEnded.exchange(true))
            m_sound->end();
    }
    const std::shared_ptr<LiveSound> &sound() const { return m_sound; }

private:
    const std::shared_ptr<LiveSound> m_sound = std::make_shared<LiveSound>();
    std::atomic<bool> m_hasEnded = false;
};

/// One stretch after another, each in its turn among those of all tasks.
class Task : public SVSpeechRecognitionTask, public TranscriptionTurns::Taker {
public:
    // Not a constructor, since sharedFrom(this) needs an owner to exist. Everything else is set
    // before sound->start(), which may call readNext() before it returns.
    void init(const QString &modelPath, const QString &language, const std::shared_ptr<Sound> &sound,
        bool isLive, const SVSpeechRecognizer::ResultHandler &handler) {
        m_isLive = isLive;
        m_modelPath = modelPath;
        m_language = language;
        m_sound = sound;
        m_handler = handler;
        m_progress->setTag(progressTag);
        m_progress->setCancelable(true);
        m_progress->setProgressProcessorBlock(
            whileAlive(this, [](Task &self) { self.finish(Error::cocoa(CocoaError::UserCancelled)); }));
        sound->start([self = sharedFrom(this)] { self->readNext(); });
    }

    KTNSProgress::Pointer progress() const override { return m_progress; }
    Date startDate() const override { return m_startDate; }

    bool isLive() const override { return m_isLive; }
    void takeTurn() override {
        Sound::Next next;
        {
            const std::lock_guard lock(monitor());
            // A turn may come after finish() has cleared the sound, and then there is nothing to
            // do. Emptying m_read is what lets the read() set off below fill it again.
            if (!m_sound || !m_read)
                return;
            next = *std::exchange(m_read, std::nullopt);
        }
        if (next.isLast)
            return finish({});
        // So that it's there when this one is done.
        readNext();
        // A duration of 0 still gives a maximum above zero.
        m_progress->setMaxProgress(std::max(float(next.duration), 0.001F));
        if (const Error error = recognize(*next.stretch))
            return finish(error);
        if (m_isLive)
            restUntilMoreIsSaid();
        // The end of the stretch, not of its last words, so a stretch in which nothing was said
        // moves the progress on as well.
        const qint64 end = next.stretch->start + qint64(next.stretch->samples.size());
        m_progress->setCurrentProgress(float(end) / Transcriber::SampleRate);
        deliverPart(double(end) / Transcriber::SampleRate);
    }
    void rest() override {
        std::shared_ptr<ChildProcess> process;
        {
            const std::lock_guard lock(monitor());
            // Taken out under the lock and disconnected outside it. The task itself goes on: its
            // next recognize() finds no process and starts one.
            process.swap(m_process);
        }
        if (process)
            process->disconnect();
    }

private:
    /// A file may take its time, or hang, which is nobody else's business.
    void readNext() {
        m_reading->async([self = sharedFrom(this)] { self->read(); });
    }

    void read() {
        std::shared_ptr<Sound> sound;
        {
            const std::lock_guard lock(monitor());
            // What comes sooner than it's recognised waits where it is. Hours of it would fill the memory.
            if (m_read)
                return;
            sound = m_sound;
        }
        if (!sound)
            return;
        // The monitor isn't held here, since take() may wait for a file and a cancellation has to
        // get through meanwhile.
        const Sound::Next next = sound->take();
        if (next.error)
            return finish(next.error);
        if (!next.stretch && !next.isLast)
            return;
        {
            const std::lock_guard lock(monitor());
            // Only this serial queue fills m_read, so it is still empty since the check above. If
            // finish() came during take(), m_sound is null, and sleep must not be inhibited again,
            // as finish() won't release it a second time.
            m_read = next;
            if (m_sound && !m_wakefulness)
                m_wakefulness = inhibitSleep();
        }
        TranscriptionTurns::shared().ask(sharedFrom(this));
    }

    /// A recording may have been paused for the night.
    void restUntilMoreIsSaid() {
        // read() inhibits sleep again with the next stretch. If that one is already waiting in
        // m_read, nothing is released.
        const std::lock_guard lock(monitor());
        if (!m_read)
            m_wakefulness = nullptr;
    }

    Error recognize(const SpeechStretch &stretch) {
        std::shared_ptr<ChildProcess> process;
        {
            // Only now: most memos that are opened to be recorded into are left as they were.
            const std::lock_guard lock(monitor());
            // finish() clears m_sound and m_process under this same lock, so no process is started
            // for a task that has ended.
            if (!m_sound)
                return Error::cocoa(CocoaError::UserCancelled);
            Error error;
            if (!m_process)
                m_process = ChildProcess::start(whisperProgram(), {m_modelPath, m_language}, &error);
            if (!m_process)
                return error;
            // The process stays in m_process for the stretches that follow. This copy keeps it in
            // being when rest() or finish() takes it from there meanwhile.
            process = m_process;
        }
        const quint32 size = quint32(stretch.samples.size());
        const double start = double(stretch.start) / Transcriber::SampleRate;
        const double length = double(size) / Transcriber::SampleRate;
        Transcriber::Answer answer = {};
        // A request is the number of samples in 32 bits, then the samples in 16 bits each. The
        // answer is a row of Segment records, each followed by textSize bytes, until a record of
        // another kind closes it. isThere turns false at the first failed step, and the later
        // steps are skipped.
        bool isThere = process->write(&size, sizeof size) &&
                       process->write(stretch.samples.data(), size * sizeof(qint16));
        while ((isThere = isThere && process->read(&answer, sizeof answer)) &&
               answer.kind == Transcriber::Answer::Segment) {
            QByteArray text(qsizetype(answer.textSize), Qt::Uninitialized);
            isThere = process->read(text.data(), answer.textSize);
            const QString words = QString::fromUtf8(text).trimmed();
            // What it hears in the silence that it adds at the end has times of its own there.
            constexpr double shortestWord = 0.02;
            // The answer's times are milliseconds within the stretch. In one of 10 s, 9995 to
            // 10400 becomes 9.98 to 10.0: inside the stretch and 0.02 s long. A stretch of 0.01 s
            // gives 0 to 0.01. The max and min keep each lower bound from passing its upper one,
            // which std::clamp requires.
            const double from = std::clamp(answer.start / 1000.0, 0.0, std::max(length - shortestWord, 0.0));
            const double to = std::clamp(answer.end / 1000.0, std::min(from + shortestWord, length), length);
            if (isThere && !words.isEmpty())
                m_segments.append({start + from, to - from, words});
        }
        if (isThere)
            return {};
        // Reached when the exchange broke off. A process without an exit code is logged as -1 and
        // differs from UnreadableModel, so the model is left out only when the process has named
        // it as the cause.
        const std::optional<int> code = process->waitForExit();
        logger()->error("Whisper ended (%d) with %@", code.value_or(-1), m_modelPath);
        if (code != Transcriber::UnreadableModel)
            return transcriptionError(u"Error-TranscriptionEnded"_s);
        WhisperModels::leaveOut(m_modelPath);
        return transcriptionError(u"Error-TranscriptionModel"_s);
    }

    /// Only the first end counts.
    void finish(const Error &error) {
        std::shared_ptr<ChildProcess> process;
        std::shared_ptr<Sound> sound;
        {
            const std::lock_guard lock(monitor());
            process.swap(m_process);
            sound.swap(m_sound);
            m_wakefulness = nullptr;
        }
        // Whoever swapped m_sound out goes on. A later call, such as for the error of a
        // recognition that a cancellation cut short, finds null here and leaves.
        if (!sound)
            return;
        TranscriptionTurns::shared().leave(this);
        sound->stop();
        if (process)
            process->disconnect();
        // Only takeTurn() finishes without an error, so m_segments is read in a turn. A
        // cancellation or a failed read, which come on other threads, give an empty transcript and
        // don't touch the list.
        const SVSpeechRecognitionResult result = {
            error ? SVTranscription() : SVTranscription(m_segments), !error};
        // Letting go of a large program and of files takes its time.
        m_deliveries->async([self = sharedFrom(this), result, error, process, sound]() mutable {
            // Taking the handler out releases what it holds, and a part queued behind this finds
            // none, so the final result is the last one. The progress finishes after the handler
            // has returned.
            std::exchange(self->m_handler, nullptr)(result, error);
            process = nullptr;
            sound = nullptr;
            self->m_progress->setProgressFinishedWithError(error);
        });
    }

    void deliverPart(double heardUntil) {
        // The transcript is made here, in the turn, and carried along, so the queue doesn't read
        // m_segments while the next turn appends to it.
        m_deliveries->async([self = sharedFrom(this), words = SVTranscription(m_segments), heardUntil] {
            if (self->m_handler)
                self->m_handler({words, false, heardUntil}, {});
        });
    }

    QString m_modelPath, m_language;
    const KTNSProgress::Pointer m_progress = KTNSProgress::progress();
    const Date m_startDate = MainLoop::shared().now();
    bool m_isLive = false;
    const std::shared_ptr<DispatchQueue> m_reading = DispatchQueue::serial(u"Sound of a transcript"_s);
    // Used in its turns only.
    QList<SVTranscriptionSegment> m_segments;
    // Guarded by the monitor. No sound any more means that the task has finished.
    std::shared_ptr<Sound> m_sound;
    /// For the next turn.
    std::optional<Sound::Next> m_read;
    std::shared_ptr<ChildProcess> m_process;
    /// From the first stretch to the end, so that the machine transcribes all night.
    std::shared_ptr<const void> m_wakefulness;
    // Used on the queue.
    const std::shared_ptr<DispatchQueue> m_deliveries = DispatchQueue::serial(u"Transcripts"_s);
    SVSpeechRecognizer::ResultHandler m_handler;
};

class Recognizer : public SVSpeechRecognizer {
public:
    Recognizer(const QString &modelPath, const QString &language)
        : m_modelPath(modelPath)
        , m_language(language) {}

    SVSpeechAudioBufferRecognitionRequest::Pointer audioBufferRequest() override {
        return make<BufferRequest>();
    }
    SVSpeechRecognitionTask::Pointer recognitionTaskWithRequest(
        const SVSpeechRecognitionRequest::Pointer &request, const ResultHandler &resultHandler) override {
        std::shared_ptr<Sound> sound;
        // A request from audioBufferRequest() brings its LiveSound, which the Task then shares;
        // otherwise the sound is read from a source. The same cast decides whether the task is
        // live.
        const auto live = std::dynamic_pointer_cast<BufferRequest>(request);
        if (live)
            sound = live->sound();
        else
            sound = std::make_shared<SourceSound>(
                std::dynamic_pointer_cast<SVSpeechSourceRecognitionRequest>(request));
        return make<Task>(m_modelPath, m_language, sound, bool(live), resultHandler);
    }

private:
    const QString m_modelPath, m_language;
};
} // namespace

QString whisperProgram() {
    // The link leads to the running program's full path, so the current folder doesn't matter:
    // /opt/x/bin/app gives /opt/x/bin/SonveraTranscriber.
    const QString program = QFile::symLinkTarget(u"/proc/self/exe"_s);
    return program.left(program.lastIndexOf(u'/')) + u"/SonveraTranscriber"_s;
}

std::shared_ptr<SVSpeechRecognizer> whisperRecognizer(const QString &modelPath, const QString &language) {
    return make<Recognizer>(modelPath, language);
}
