#include "SonveraShared/AudioFiles/SoundWriter.h"

#include "Platform/Audio/AacBitRates.h"
#include "Platform/Audio/WavWriter.h"
#include "SonveraShared/AudioFiles/Mpeg4SoundWriter.h"

#include <algorithm>

namespace {
/// A new M4A file grows at its end only. To go elsewhere, it's finished and gone on with as an existing one.
class NewMpeg4SoundWriter final : public AudioFileWriter {
public:
    bool open(const QString &path, const AudioFileSettings &settings, Error *error) {
        m_settings = settings;
        m_writer = create(path, settings, Placement::AtOnce, error);
        return m_writer && m_place.open(path, DiskFile::Mode::Reading, error);
    }
    AudioFormat format() const override { return m_settings.format; }
    qint64 length() const override { return m_writer ? m_writer->length() : 0; }
    qint64 position() const override { return m_writer ? m_writer->position() : 0; }
    bool seek(qint64 frame) override {
        frame = std::clamp<qint64>(frame, 0, length());
        if (!m_writer || m_writer->seek(frame))
            return bool(m_writer);
        const bool isFinished = m_writer->finish(&m_failure);
        m_writer =
            isFinished ? Mpeg4SoundWriter::open(m_place.currentPath(), m_settings, &m_failure) : nullptr;
        m_place.close();
        return m_writer && m_writer->seek(frame);
    }
    bool write(const float *samples, qint64 frames, Error *error) override {
        return m_writer ? m_writer->write(samples, frames, error) : fail(error, m_failure);
    }
    bool finish(Error *error) override { return m_writer ? m_writer->finish(error) : fail(error, m_failure); }

private:
    AudioFileSettings m_settings;
    std::unique_ptr<AudioFileWriter> m_writer;
    /// Others may rename the file.
    DiskFile m_place;
    Error m_failure;
};
} // namespace

std::unique_ptr<AudioFileWriter> openSoundWriter(
    const QString &path, const AudioFileSettings &settings, Error *error) {
    using Type = AudioFileSettings::Type;
    DiskFile file;
    Error problem;
    if (!file.open(path, DiskFile::Mode::Reading, &problem) && !problem.isNoSuchFile()) {
        fail(error, problem);
        return nullptr;
    }
    // What isn't known to be empty mustn't be written from the start.
    const auto size = file.isOpen() ? file.size(error) : std::optional<quint64>(0);
    const QByteArray start = size && *size > 0 ? file.readAt(0, std::min<quint64>(*size, 4), error) : "";
    if (!size || start.isNull())
        return nullptr;
    if (*size > 0) {
        if (start != "RIFF")
            return Mpeg4SoundWriter::open(path, settings, error);
        auto writer = std::make_unique<WavWriter>();
        return writer->openExisting(path, error) ? std::move(writer) : nullptr;
    }
    if (settings.type != Type::M4a)
        return AudioFileWriter::create(path, settings, AudioFileWriter::Placement::AtOnce, error);
    AudioFileSettings possible = settings;
    possible.format.sampleRate = aacSampleRate(settings.format.sampleRate);
    auto writer = std::make_unique<NewMpeg4SoundWriter>();
    return writer->open(path, possible, error) ? std::move(writer) : nullptr;
}

bool isWithoutSound(const QString &path) {
    // Nobody needs more for its header.
    constexpr quint64 mostBytes = 4096;
    DiskFile file;
    const auto size = file.open(path, DiskFile::Mode::Reading) ? file.size() : std::nullopt;
    if (!size || *size > mostBytes)
        return false;
    const QByteArray content = file.readAt(0, *size);
    if (quint64(content.size()) != *size)
        return false;
    if (content.isEmpty())
        return true;
    // Both end with the header of the sound.
    const qsizetype header = content.size() - 8;
    return (content.startsWith("RIFF") && content.indexOf("data") == header) ||
           (content.indexOf("ftyp") == 4 && content.indexOf("mdat") == header + 4);
}
