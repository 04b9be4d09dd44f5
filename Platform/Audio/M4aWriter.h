#pragma once

#include "Platform/Audio/AacFile.h"
#include "Platform/Audio/AudioConverter.h"

/// AAC in an MPEG-4 file.
class M4aWriter final : public AudioFileWriter {
public:
    ~M4aWriter() override;
    bool open(const QString &path, const AudioFileSettings &settings, Placement placement, Error *error);

    AudioFormat format() const override { return m_format; }
    qint64 length() const override { return m_length; }
    bool write(const float *samples, qint64 frames, Error *error) override;
    bool finish(Error *error) override;

private:
    bool encode(const float *samples, qint64 frames, Error *error);

    AacFile m_file;
    AudioFormat m_format;
    std::unique_ptr<AacEncoder> m_encoder;
    /// For sample rates that AAC doesn't know.
    std::unique_ptr<AudioConverter> m_converter;
    Error m_failure;
    qint64 m_length = 0;
    bool m_isOpen = false;
};
