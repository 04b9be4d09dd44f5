#pragma once

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "Platform/Audio/AudioConverter.h"
#include "Platform/Audio/AudioFileWriter.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Kernel/Url.h"

#include <QList>

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>

const std::shared_ptr<KTNSLogger> &recorderLogger();

/// Files that a recording has left, and that are closed in the background. Any thread may ask.
class RecorderClosing {
public:
    /// Waits until the files are whole for everybody who reads them. Not for the main thread, like the next.
    Error waitUntilClosed();
    /// Waits until the disk has them.
    Error waitUntilStored();
    /// Waits for one that is just being closed, whoever left it.
    static void waitUntilClosed(const QString &path);
    /// Whether no file at all is just being closed.
    static bool areAllClosed();

private:
    friend class RecorderFile;
    void begin(const QString &path);
    void didClose(const QString &path, const Error &error);
    void didStore(const Error &error);

    std::mutex m_mutex;
    std::condition_variable m_changed;
    int m_open = 0, m_unstored = 0;
    Error m_closingError, m_storingError;
};

/// A file that takes sound in whatever format it comes. One thread at a time, which never waits for the disk
/// once the file is open: what is written and sought follows in the background.
class RecorderFile {
public:
    /// In frames.
    struct Place {
        qint64 position = 0, length = 0;
        /// Grows with every piece of sound.
        quint64 piece = 0;
    };
    /// Both come in the background.
    struct Events {
        /// The file holds the sound up to there.
        std::function<void(const Place &place)> written;
        /// Once. What was written before is in the file.
        std::function<void(const Error &error)> failed;
        /// The disk is full. Whether something was removed, after which it's tried again.
        std::function<bool()> makesRoom;
    };

    /// A file that exists is gone on with, in its own format.
    static std::unique_ptr<RecorderFile> open(
        const Url &url, const AudioFileSettings &settings, Error *error = nullptr);
    /// What one file must know of another to go on with it.
    struct Former {
        AudioFormat format;
        qint64 length = 0;
    };
    Former former() const { return {m_format, m_place.length}; }
    /// Of a file that isn't there yet.
    static Former newFile(const AudioFileSettings &settings);
    /// Goes on with a file that was finished, or makes a new one, without waiting for it. Where it isn't as
    /// it was, writing fails. Begins with setEvents(), and with the file once `before` has returned, in the
    /// background.
    static std::unique_ptr<RecorderFile> openLater(const Url &url, const AudioFileSettings &settings,
        const Former &former, const std::function<void()> &before = {});
    /// Before anything is written.
    void setEvents(Events events);

    const AudioFormat &format() const { return m_format; }
    // What the file has when all that it got is written.
    qint64 position() const { return m_place.position; }
    qint64 length() const { return m_place.length; }
    const Place &place() const { return m_place; }
    /// Frames that still fit.
    qint64 room() const;
    /// How much sound isn't written yet.
    double secondsWaiting() const;
    /// False once a failure is known, after which nothing more is written. What a disk that doesn't answer
    /// leaves waiting is a failure, too, when it gets too much.
    bool write(const AudioBuffer &buffer, Error *error = nullptr);
    /// Between two buffers that don't belong together, and at the end: writes what the conversion held back.
    void endStretch();
    void seek(qint64 frame);
    /// Nothing may follow.
    void finish(const std::shared_ptr<RecorderClosing> &closing);

private:
    struct Work;
    bool add(AudioBuffer sound, Error *error);

    std::shared_ptr<Work> m_work;
    AudioFormat m_format;
    Place m_place;
    std::unique_ptr<AudioConverter> m_converter;
};

/// A second copy of what is recorded, which goes on in a further file when one is full. Whatever happens to
/// it is logged, and disturbs nobody. Any thread.
class RecorderBackup {
public:
    /// A new file is made in the background; for one that exists, this waits.
    RecorderBackup(const Url &url, const AudioFileSettings &settings, bool isNew);
    /// All its files.
    QList<Url> urls() const;
    void write(const AudioBuffer &buffer);
    void endStretch();
    /// To the same moment as a file of that format. One that is in an earlier file is left as it is.
    void seek(qint64 frame, AudioFormat format);
    void finish();
    /// Removes all its files, and writes no more. Whether there were any. Waits for the disk.
    bool discard();
    /// Of all its files.
    const std::shared_ptr<RecorderClosing> &closing() const { return m_closing; }

private:
    void open(const Url &url, bool isNew);
    void check(bool isDone, const Error &error);

    mutable std::recursive_mutex m_mutex;
    AudioFileSettings m_settings;
    QList<Url> m_urls;
    std::unique_ptr<RecorderFile> m_file;
    const std::shared_ptr<RecorderClosing> m_closing = std::make_shared<RecorderClosing>();
    /// Of the earlier files together.
    double m_secondsBefore = 0;
};
