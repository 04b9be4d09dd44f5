#pragma once

#include "Platform/Audio/NewFile.h"
#include "Platform/Audio/Riff.h"

/// PCM in a WAV file. While it grows, its header says that it's unfinished.
class WavWriter final : public AudioFileWriter {
public:
    ~WavWriter() override;
    bool open(const QString &path, const AudioFileSettings &settings, Placement placement, Error *error);

    bool openExisting(const QString &path, Error *error);

    qint64 length() const override { return m_dataSize / m_format.bytesPerFrame; }
    qint64 position() const override { return m_position / m_format.bytesPerFrame; }
    bool seek(qint64 frame) override;
    bool write(const float *samples, qint64 frames, Error *error) override;
    bool finish(Error *error) override;

private:
    bool makeRoom(qint64 dataSize, Error *error);
    bool takeChunks(Error *error);
    bool writeSizes(qint64 dataSize, qint64 chunksSize, Error *error);

    NewFile m_target;
    RiffFormat m_format;
    // In bytes; the position is counted from the start of the audio.
    qint64 m_dataOffset = 0, m_dataSize = 0, m_position = 0;
    /// What follows the audio once the file is finished.
    QByteArray m_chunks;
    qint64 m_reserved = 0;
    Error m_failure;
    bool m_isOpen = false;
    /// Whether the header says that it's unfinished.
    bool m_isMarked = false;
};
