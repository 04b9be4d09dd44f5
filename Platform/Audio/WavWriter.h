#pragma once

#include "Platform/Audio/NewFile.h"
#include "Platform/Audio/Riff.h"

/// PCM in a WAV file. While it grows, its header says that it's unfinished.
class WavWriter final : public AudioFileWriter {
public:
    ~WavWriter() override;
    bool open(const QString &path, const AudioFileSettings &settings, Placement placement, Error *error);

    qint64 length() const override { return m_dataSize / m_format.bytesPerFrame; }
    bool write(const float *samples, qint64 frames, Error *error) override;
    bool finish(Error *error) override;

private:
    bool writeHeader(qint64 dataSize, qint64 chunksSize, Error *error);
    bool takeBackChunks(Error *error);

    NewFile m_target;
    RiffFormat m_format;
    qint64 m_dataSize = 0;
    /// Chunks that others have put behind the audio while it was growing.
    QByteArray m_chunks;
    Error m_failure;
    bool m_isOpen = false;
};
