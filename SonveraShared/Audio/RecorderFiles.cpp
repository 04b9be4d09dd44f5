/*
 * Records sound into files without making the recording thread wait for the disk. A RecorderFile
 * shares its Work with a serial queue: the caller's side advances the place at once, and queued
 * jobs write, seek and close in the order of the calls. The first failure is kept in the Work, and
 * later writes report it. finish() leaves the Work to a last job, which tells a RecorderClosing
 * first that the file is closed, then that the sync is done. RecorderBackup builds a second copy
 * on this, under its own lock, and begins another file when one is full.
 */
#include "SonveraShared/Audio/RecorderFiles.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Audio/AacBitRates.h"
#include "Platform/Files/FileWrites.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/NamesAtWork.h"
#include "SonveraShared/AudioFiles/SoundWriter.h"

#include <QFile>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cmath>
#include <limits>
#include <mutex>

const std::shared_ptr<KTNSLogger> &recorderLogger() {
    static const auto &logger = *new std::shared_ptr<KTNSLogger>(
        KTNSLogger::loggerForIdentifier(u"KTAVFramework"_s)->loggerWithSubCategory(u"KTAVAudioRecorder"_s));
    return logger;
}

namespace {
/// So much sound may wait for the disk.
constexpr int MostSecondsWaiting = 60;

/// The paths of files that are being closed, maybe until the very end.
NamesAtWork &closings() {
    static auto &closings = *new NamesAtWork;
    return closings;
}
} // namespace

Error RecorderClosing::waitUntilClosed() {
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [this] { return !m_open; });
    return m_closingError;
}

Error RecorderClosing::waitUntilStored() {
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [this] { return !m_unstored; });
    return m_storingError;
}

void RecorderClosing::waitUntilClosed(const QString &path) {
    closings().wait(path);
}

bool RecorderClosing::areAllClosed() {
    return closings().isEmpty();
}

// Called by whoever finishes the file, before the closing job is queued, so a wait that follows
// finish() can't miss it.
void RecorderClosing::begin(const QString &path) {
    closings().begin(path);
    const std::lock_guard lock(m_mutex);
    ++m_open;
    ++m_unstored;
}

void RecorderClosing::didClose(const QString &path, const Error &error) {
    // The path is released before the count drops: whoever wakes from waitUntilClosed() no longer
    // finds this closing listed.
    closings().end(path);
    const std::lock_guard lock(m_mutex);
    --m_open;
    if (error)
        m_closingError = error;
    m_changed.notify_all();
}

void RecorderClosing::didStore(const Error &error) {
    const std::lock_guard lock(m_mutex);
    --m_unstored;
    if (error)
        m_storingError = error;
    m_changed.notify_all();
}

/// What the queue works on.
struct RecorderFile::Work {
    explicit Work(const QString &path)
        : path(path) {}
    const QString path;
    /// This file may be finished before it's open.
    const quint64 latestClosingBefore = closings().latest();
    const std::shared_ptr<DispatchQueue> queue = DispatchQueue::serial(u"Recorder file"_s);
    std::unique_ptr<AudioFileWriter> writer;
    /// Others may rename the file.
    DiskFile place;
    Events events;

    /// The writer's failure, after which it takes nothing. The queue's own.
    bool isBroken = false;
    /// Compressed sound that is gone on with is put into a new file now and then. The queue's own.
    bool mayBeNewFile = false;

    std::atomic<qint64> framesWaiting = 0;
    /// Known when it's open.
    std::atomic<qint64> maximumLength = std::numeric_limits<qint64>::max();
    // Guards failure, which both the queue and the recording thread read and set.
    std::mutex mutex;
    Error failure;

    Error knownFailure() {
        const std::lock_guard lock(mutex);
        return failure;
    }
    bool open(const AudioFileSettings &settings, Error *error) {
        // finish() lists the same path, perhaps before this runs. Waiting for that entry would
        // hang, since only a later job on this very queue removes it.
        closings().wait(path, latestClosingBefore);
        writer = openSoundWriter(path, settings, error);
        if (writer)
            maximumLength = writer->maximumLength();
        // A second handle besides the writer's: bringBack() copies from it when the path is lost,
        // and finish() syncs through it.
        if (!writer || !place.open(path, DiskFile::Mode::Reading, error))
            return false;
        mayBeNewFile = writer->length() > 0 && isCompressed();
        return true;
    }
    /// Not when that can't be told: better a copy too many than none.
    bool isCompressed() const {
        // Wave files begin with RIFF. A null result counts as not compressed.
        const QByteArray start = place.readAt(0, 4);
        return !start.isNull() && start != "RIFF";
    }
    /// Others have deleted the file, or put another, or a disk, in its place: what was recorded gets a name
    /// again.
    bool bringBack(Error *error) {
        // With mayBeNewFile set, the writer may have replaced the file itself, so a missing name
        // proves nothing.
        if (!place.isOpen() || place.hasName() || mayBeNewFile)
            return true;
        recorderLogger()->warn("%@ has gone while it was recorded into", path);
        auto &files = FileManager::defaultManager();
        const QString copy = files.createTemporaryFile(path, error);
        DiskFile file;
        // Each step runs only if the one before succeeded, so the error is that of the first to
        // fail. The copy is synced before it gets its final name.
        const auto size = copy.isNull() ? std::nullopt : place.size(error);
        bool isBack = size && file.open(copy, DiskFile::Mode::Writing, error) &&
                      file.copyFrom(place, 0, *size, 0, error) && file.sync(error);
        file.close();
        // The old path is tried first. If something is there, a unique name is tried, and another
        // if that has been taken meanwhile; any other error ends the loop.
        for (Url url = Url::fromFilePath(path, false); isBack;
             url = KT_uniqueFileURLWithName(url.deletingPathExtension().lastPathComponent(),
                 url.pathExtension(), url.deletingLastPathComponent())) {
            Error problem;
            if (files.moveItem(copy, url.path(), &problem))
                return true;
            isBack = problem.is(CocoaErrorDomain, CocoaError::FileWriteFileExists) || ::fail(error, problem);
        }
        files.removeItem(copy);
        return false;
    }
    void fail(const Error &error) {
        {
            const std::lock_guard lock(mutex);
            if (failure)
                return;
            failure = error;
        }
        // Called outside the lock, so that a handler may write to the file, which takes the same
        // mutex. It runs on the thread that met the failure, which in add() is the caller's own.
        if (events.failed)
            events.failed(error);
    }
};

std::unique_ptr<RecorderFile> RecorderFile::open(
    const Url &url, const AudioFileSettings &settings, Error *error) {
    recorderLogger()->debug("Opening file %@", url.toString());
    const auto work = std::make_shared<Work>(url.path());
    if (!work->open(settings, error))
        return nullptr;
    auto file = std::make_unique<RecorderFile>();
    file->m_format = work->writer->format();
    file->m_place = {work->writer->position(), work->writer->length()};
    file->m_work = work;
    return file;
}

RecorderFile::Former RecorderFile::newFile(const AudioFileSettings &settings) {
    AudioFormat format = settings.format;
    // openLater() compares this format with the one the writer reports, so the rate must already
    // be the one adjusted for AAC.
    if (settings.type == AudioFileSettings::Type::M4a)
        format.sampleRate = aacSampleRate(format.sampleRate);
    return {format, 0};
}

std::unique_ptr<RecorderFile> RecorderFile::openLater(const Url &url, const AudioFileSettings &settings,
    const Former &former, const std::function<void()> &before) {
    auto file = std::make_unique<RecorderFile>();
    file->m_work = std::make_shared<Work>(url.path());
    file->m_format = former.format;
    file->m_place = {former.length, former.length};
    // Who goes on with it wants to hear of failures.
    file->m_work->queue->suspend();
    file->m_work->queue->async([work = file->m_work, settings, former, before] {
        const RoomMaker maker(work->events.makesRoom);
        if (before)
            before();
        Error error;
        // Sound queued meanwhile was converted to former.format and counted from former.length, so
        // it wouldn't fit a file that differs in either.
        const bool isSame = work->open(settings, &error) && work->writer->format() == former.format &&
                            work->writer->length() == former.length;
        if (isSame)
            return;
        work->isBroken = true;
        work->fail(error ? error : Error::cocoa(CocoaError::FileWriteUnknown, work->path));
    });
    return file;
}

// Practically unlimited until the file is open, as maximumLength starts at the largest qint64.
qint64 RecorderFile::room() const {
    return m_work->maximumLength - m_place.position;
}

double RecorderFile::secondsWaiting() const {
    return double(m_work->framesWaiting) / m_format.sampleRate;
}

void RecorderFile::setEvents(Events events) {
    m_work->events = std::move(events);
    m_work->queue->resume();
}

bool RecorderFile::write(const AudioBuffer &buffer, Error *error) {
    // What the old converter held back must go in before sound of another format.
    if (m_converter && m_converter->from() != buffer.format())
        endStretch();
    if (buffer.format() == m_format)
        return add(buffer, error);
    if (!m_converter) {
        recorderLogger()->info("Setting up sample rate conversion from %.0f Hz (%d) to %.0f Hz (%d)",
            double(buffer.format().sampleRate), buffer.format().channels, double(m_format.sampleRate),
            m_format.channels);
        m_converter = std::make_unique<AudioConverter>(buffer.format(), m_format);
    }
    return add(m_converter->convert(buffer), error);
}

bool RecorderFile::add(AudioBuffer sound, Error *error) {
    const qint64 frames = sound.frames();
    // At 44100 Hz, more than 2646000 frames must be waiting already; this piece isn't counted yet.
    if (frames && m_work->framesWaiting > MostSecondsWaiting * m_format.sampleRate)
        m_work->fail(Error(PosixErrorDomain, EIO, localizedText(u"Failure-DiskSilent"_s),
            Error::fromErrno(EIO, m_work->path, true).userInfo()));
    if (const Error failure = m_work->knownFailure())
        return fail(error, failure);
    // Comes after the failure check, so that a conversion that yields nothing yet still reports a
    // failure.
    if (!frames)
        return true;
    // Overwriting keeps the length: 100 frames at position 200 of 1000 lead to position 300, with
    // the length still 1000.
    m_place.position += frames;
    m_place.length = std::max(m_place.length, m_place.position);
    ++m_place.piece;
    m_work->framesWaiting += frames;
    // The place is copied now, so the event tells how far this piece reaches, even if more has
    // been queued since.
    m_work->queue->async([work = m_work, sound = std::move(sound), place = m_place] {
        const RoomMaker maker(work->events.makesRoom);
        Error problem;
        if (!work->isBroken && !work->writer->write(sound.samples(), sound.frames(), &problem)) {
            work->isBroken = true;
            work->fail(problem);
        }
        // Counts down even when broken, or secondsWaiting() would never get back to 0.
        work->framesWaiting -= sound.frames();
        if (!work->isBroken && work->events.written)
            work->events.written(place);
    });
    return true;
}

void RecorderFile::endStretch() {
    // Taken out first, so the next write() makes a fresh converter. A failure here shows in the
    // write that follows.
    if (const auto converter = std::move(m_converter))
        add(converter->drain(), nullptr);
}

void RecorderFile::seek(qint64 frame) {
    // Sound held back belongs to the old position, and may lengthen the file before the frame is
    // clamped.
    endStretch();
    frame = std::clamp<qint64>(frame, 0, m_place.length);
    if (frame == m_place.position)
        return;
    m_place.position = frame;
    m_work->queue->async([work = m_work, frame] {
        const RoomMaker maker(work->events.makesRoom);
        work->mayBeNewFile |= work->isCompressed();
        if (work->isBroken || work->writer->seek(frame))
            return;
        work->isBroken = true;
        work->fail(Error::cocoa(CocoaError::FileWriteUnknown, work->path));
    });
}

void RecorderFile::finish(const std::shared_ptr<RecorderClosing> &closing) {
    endStretch();
    closing->begin(m_work->path);
    // From here on the job keeps the Work alive; this object has none left, so no other call may
    // follow.
    const auto work = std::move(m_work);
    work->queue->async([work, closing] {
        const RoomMaker maker(work->events.makesRoom);
        Error failure = work->knownFailure(), problem;
        // Whatever happened, it's closed with all that it got.
        if (work->writer && !work->writer->finish(&problem) && !failure)
            failure = problem;
        work->writer.reset();
        problem = {};
        if (!work->bringBack(&problem) && !failure)
            failure = problem;
        // Readers needn't wait for the sync, which may take long; only waitUntilStored() does.
        closing->didClose(work->path, failure);
        problem = {};
        if (work->place.isOpen())
            work->place.sync(&problem);
        closing->didStore(problem);
        for (const Error &error : {failure, problem})
            if (error)
                recorderLogger()->errorWithError(error);
    });
}

RecorderBackup::RecorderBackup(const Url &url, const AudioFileSettings &settings, bool isNew)
    : m_settings(settings) {
    open(url, isNew);
}

void RecorderBackup::open(const Url &url, bool isNew) {
    Error error;
    if (isNew) {
        m_file = RecorderFile::openLater(url, m_settings, RecorderFile::newFile(m_settings));
        // openLater() leaves the queue suspended until this call, even if there are no events to
        // hear of.
        m_file->setEvents({});
    } else {
        m_file = RecorderFile::open(url, m_settings, &error);
    }
    if (m_file)
        m_urls << url;
    check(m_file != nullptr, error);
}

void RecorderBackup::check(bool isDone, const Error &error) {
    if (isDone)
        return;
    recorderLogger()->error("The recording goes on without its backup");
    recorderLogger()->errorWithError(error);
    if (const auto file = std::move(m_file))
        file->finish(m_closing);
}

void RecorderBackup::write(const AudioBuffer &buffer) {
    const std::lock_guard lock(m_mutex);
    if (!m_file)
        return;
    // Room is compared at the backup's own rate: 4800 frames at 48000 Hz last 0.1 s, and with the
    // 0.1 s to spare need 8820 frames at 44100 Hz.
    const double seconds = double(buffer.frames()) / buffer.format().sampleRate;
    // What a conversion held back comes on top.
    if (double(m_file->room()) < (seconds + 0.1) * m_file->format().sampleRate) {
        // seek() takes this off again, as its frames count from the start of the first file.
        m_secondsBefore += double(m_file->position()) / m_file->format().sampleRate;
        finish();
        const Url &first = m_urls.first();
        open(KT_uniqueFileURLWithName(first.deletingPathExtension().lastPathComponent(),
                 first.pathExtension(), first.deletingLastPathComponent()),
            true);
    }
    Error error;
    if (m_file)
        check(m_file->write(buffer, &error), error);
}

void RecorderBackup::endStretch() {
    const std::lock_guard lock(m_mutex);
    if (m_file)
        m_file->endStretch();
}

void RecorderBackup::seek(qint64 frame, AudioFormat format) {
    const std::lock_guard lock(m_mutex);
    if (!m_file)
        return;
    // Frame 480000 at 48000 Hz is at 10 s; with 4 s in earlier files, that's 6 s into this one,
    // frame 264600 at 44100 Hz.
    const double seconds = double(frame) / format.sampleRate - m_secondsBefore;
    const qint64 own = std::llround(seconds * m_file->format().sampleRate);
    // A negative result lies in an earlier file, so writing goes on at the end of this one.
    m_file->seek(own < 0 ? m_file->length() : own);
}

void RecorderBackup::finish() {
    const std::lock_guard lock(m_mutex);
    if (const auto file = std::move(m_file))
        file->finish(m_closing);
}

QList<Url> RecorderBackup::urls() const {
    const std::lock_guard lock(m_mutex);
    return m_urls;
}

bool RecorderBackup::discard() {
    QList<Url> urls;
    {
        // finish() locks again, which the recursive mutex allows. The wait below comes after
        // unlocking, so that write() isn't held up by the disk.
        const std::lock_guard lock(m_mutex);
        finish();
        urls = std::exchange(m_urls, {});
    }
    if (urls.isEmpty())
        return false;
    recorderLogger()->warn("The disk is full: the recording goes on without its backup");
    m_closing->waitUntilClosed();
    for (const Url &url : std::as_const(urls)) {
        // A file that somebody still has open would keep its room.
        QFile::resize(url.path(), 0);
        FileManager::defaultManager().removeItem(url.path());
    }
    return true;
}
