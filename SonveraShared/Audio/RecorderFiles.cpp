#include "SonveraShared/Audio/RecorderFiles.h"

#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "SonveraShared/AudioFiles/SoundWriter.h"

#include <cmath>

const std::shared_ptr<KTNSLogger> &recorderLogger() {
    static const auto &logger = *new std::shared_ptr<KTNSLogger>(
        KTNSLogger::loggerForIdentifier(u"KTAVFramework"_qs)->loggerWithSubCategory(u"KTAVAudioRecorder"_qs));
    return logger;
}

std::unique_ptr<RecorderFile> RecorderFile::open(
    const Url &url, const AudioFileSettings &settings, Error *error) {
    auto writer = openSoundWriter(url.path(), settings, error);
    if (!writer)
        return nullptr;
    auto file = std::make_unique<RecorderFile>();
    file->m_writer = std::move(writer);
    return file->m_place.open(url.path(), DiskFile::Mode::Reading, error) ? std::move(file) : nullptr;
}

bool RecorderFile::write(const AudioBuffer &buffer, Error *error) {
    if (m_converter && m_converter->from() != buffer.format() && !endStretch(error))
        return false;
    if (buffer.format() == format())
        return writeConverted(buffer, error);
    if (!m_converter) {
        recorderLogger()->info("Setting up sample rate conversion from %.0f Hz (%d) to %.0f Hz (%d)",
            double(buffer.format().sampleRate), buffer.format().channels, double(format().sampleRate),
            format().channels);
        m_converter = std::make_unique<AudioConverter>(buffer.format(), format());
    }
    return writeConverted(m_converter->convert(buffer), error);
}

bool RecorderFile::writeConverted(const AudioBuffer &buffer, Error *error) {
    if (!m_failure)
        m_writer->write(buffer.samples(), buffer.frames(), &m_failure);
    return !m_failure || fail(error, m_failure);
}

bool RecorderFile::endStretch(Error *error) {
    const auto converter = std::move(m_converter);
    return !converter || writeConverted(converter->drain(), error);
}

bool RecorderFile::seek(qint64 frame, Error *error) {
    if (!endStretch(error))
        return false;
    return frame == position() || m_writer->seek(frame) ||
           fail(error, Error::cocoa(CocoaError::FileWriteUnknown));
}

bool RecorderFile::finish(Error *error, const std::function<void(const Error &)> &refused) {
    const bool isWritten = endStretch(error);
    if (!m_writer->finish(isWritten ? error : nullptr) || !isWritten)
        return false;
    DispatchQueue::global()->async([place = std::make_shared<DiskFile>(std::move(m_place)), refused] {
        Error problem;
        if (place->sync(&problem))
            return;
        recorderLogger()->errorWithError(problem);
        if (refused)
            refused(problem);
    });
    return true;
}

RecorderBackup::RecorderBackup(const Url &url, const AudioFileSettings &settings)
    : m_settings(settings) {
    open(url);
}

void RecorderBackup::open(const Url &url) {
    Error error;
    m_file = RecorderFile::open(url, m_settings, &error);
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
        file->finish();
}

void RecorderBackup::write(const AudioBuffer &buffer) {
    if (!m_file)
        return;
    const double seconds = double(buffer.frames()) / buffer.format().sampleRate;
    // What a conversion held back comes on top.
    if (double(m_file->room()) < (seconds + 0.1) * m_file->format().sampleRate) {
        m_secondsBefore += double(m_file->position()) / m_file->format().sampleRate;
        finish();
        const Url &first = m_urls.first();
        open(KT_uniqueFileURLWithName(first.deletingPathExtension().lastPathComponent(),
            first.pathExtension(), first.deletingLastPathComponent()));
    }
    Error error;
    if (m_file)
        check(m_file->write(buffer, &error), error);
}

void RecorderBackup::endStretch() {
    Error error;
    if (m_file)
        check(m_file->endStretch(&error), error);
}

void RecorderBackup::seek(qint64 frame, AudioFormat format) {
    if (!m_file)
        return;
    const double seconds = double(frame) / format.sampleRate - m_secondsBefore;
    const qint64 own = std::llround(seconds * m_file->format().sampleRate);
    Error error;
    check(m_file->seek(own < 0 ? m_file->length() : own, &error), error);
}

void RecorderBackup::finish() {
    Error error;
    if (const auto file = std::move(m_file))
        check(file->finish(&error), error);
}
