#pragma once

#include "Platform/Audio/Mp3Encoder.h"
#include "Platform/Audio/NewFile.h"

/// What the encoder calls a quality from 0 to 127.
int mp3VariableQuality(int quality);

class Mp3Writer final : public AudioFileWriter {
public:
    ~Mp3Writer() override;
    bool open(const QString &path, const AudioFileSettings &settings, Placement placement, Error *error);

    AudioFormat format() const override { return m_format; }
    qint64 length() const override { return m_length; }
    bool write(const float *samples, qint64 frames, Error *error) override;
    bool finish(Error *error) override;

private:
    bool append(const QByteArray &bytes);

    NewFile m_target;
    AudioFormat m_format;
    std::unique_ptr<Mp3Encoder> m_encoder;
    Error m_failure;
    qint64 m_length = 0;
    quint64 m_size = 0;
    bool m_isOpen = false;
};
