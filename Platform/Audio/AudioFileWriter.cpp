/*
 * Picks the writer for the type in the settings, opens it and hands it out only if that succeeded.
 */
#include "Platform/Audio/AudioFileWriter.h"

#include "Platform/Audio/M4aWriter.h"
#include "Platform/Audio/Mp3Writer.h"
#include "Platform/Audio/WavWriter.h"

// Needs a Writer with a default constructor and an open() that takes these four arguments. When
// open() fails, the writer is destroyed here and the caller gets null.
template <typename Writer>
static std::unique_ptr<AudioFileWriter> opened(const QString &path, const AudioFileSettings &settings,
    AudioFileWriter::Placement placement, Error *error) {
    auto writer = std::make_unique<Writer>();
    return writer->open(path, settings, placement, error) ? std::move(writer) : nullptr;
}

std::unique_ptr<AudioFileWriter> AudioFileWriter::create(
    const QString &path, const AudioFileSettings &settings, Placement placement, Error *error) {
    switch (settings.type) {
    case AudioFileSettings::Type::M4a:
        return opened<M4aWriter>(path, settings, placement, error);
    case AudioFileSettings::Type::Wav:
        return opened<WavWriter>(path, settings, placement, error);
    case AudioFileSettings::Type::Mp3:
        return opened<Mp3Writer>(path, settings, placement, error);
    }
    // Each type returns above, so a new one needs its own case.
    Q_UNREACHABLE();
}
