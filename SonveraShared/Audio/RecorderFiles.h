#pragma once

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "Platform/Audio/AudioConverter.h"
#include "Platform/Audio/AudioFileWriter.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Kernel/Url.h"

#include <QList>

#include <functional>
#include <memory>

const std::shared_ptr<KTNSLogger> &recorderLogger();

/// A file that takes sound in whatever format it comes. One thread at a time.
class RecorderFile {
public:
    /// A file that exists is gone on with, in its own format.
    static std::unique_ptr<RecorderFile> open(
        const Url &url, const AudioFileSettings &settings, Error *error = nullptr);

    AudioFormat format() const { return m_writer->format(); }
    qint64 position() const { return m_writer->position(); }
    qint64 length() const { return m_writer->length(); }
    /// Frames that still fit.
    qint64 room() const { return m_writer->maximumLength() - m_writer->position(); }
    /// After a failure nothing more is written.
    bool write(const AudioBuffer &buffer, Error *error = nullptr);
    /// Between two buffers that don't belong together, and at the end: writes what the conversion held back.
    bool endStretch(Error *error = nullptr);
    bool seek(qint64 frame, Error *error = nullptr);
    /// Nothing may follow. The disk may take its time afterwards; what it then refuses is logged and given to
    /// `refused`, on any thread.
    bool finish(Error *error = nullptr, const std::function<void(const Error &)> &refused = {});

private:
    bool writeConverted(const AudioBuffer &buffer, Error *error);

    /// Others may rename the file.
    DiskFile m_place;

    std::unique_ptr<AudioFileWriter> m_writer;
    std::unique_ptr<AudioConverter> m_converter;
    Error m_failure;
};

/// A second copy of what is recorded, which goes on in a further file when one is full. Whatever happens to
/// it is logged, and disturbs nobody.
class RecorderBackup {
public:
    RecorderBackup(const Url &url, const AudioFileSettings &settings);
    /// All its files.
    const QList<Url> &urls() const { return m_urls; }
    void write(const AudioBuffer &buffer);
    void endStretch();
    /// To the same moment as a file of that format. One that is in an earlier file is left as it is.
    void seek(qint64 frame, AudioFormat format);
    void finish();

private:
    void open(const Url &url);
    void check(bool isDone, const Error &error);

    AudioFileSettings m_settings;
    QList<Url> m_urls;
    std::unique_ptr<RecorderFile> m_file;
    /// Of the earlier files together.
    double m_secondsBefore = 0;
};
