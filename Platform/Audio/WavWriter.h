#pragma once

#include "Platform/Audio/NewFile.h"
#include "Platform/Audio/Riff.h"

#include <limits>

/// PCM in a WAV file. While a new one grows, its header says that it's unfinished. One that has more than
/// audio is whole at every moment: filler keeps the rest ahead of the audio until it's finished.
class WavWriter final : public AudioFileWriter {
public:
    /// In bytes. Room for what belongs to the memo stays below the format's limit of 4 GiB.
    static constexpr qint64 LargestDataSize = std::numeric_limits<quint32>::max() - (64 << 20);

    ~WavWriter() override;
    bool open(const QString &path, const AudioFileSettings &settings, Placement placement, Error *error);
    /// Goes on with an existing file, as a recording, from its end. Whatever else is in the file stays.
    bool openExisting(const QString &path, Error *error = nullptr);

    AudioFormat format() const override { return {int(m_format.sampleRate), m_format.channels}; }
    qint64 length() const override { return m_dataSize / m_format.bytesPerFrame; }
    qint64 maximumLength() const override;
    qint64 position() const override { return m_position / m_format.bytesPerFrame; }
    bool seek(qint64 frame) override;
    bool write(const float *samples, qint64 frames, Error *error) override;
    bool finish(Error *error) override;
    /// Appends samples that another file keeps in the very form of this one. For exports.
    bool copy(const DiskFile &source, qint64 offset, qint64 frames, Error *error);

private:
    bool grow(const QByteArray &bytes, Error *error);
    bool makeRoom(qint64 end, qint64 *room, Error *error);
    void closeGap();
    qint64 padded(qint64 offset) const;
    qint64 audioEnd() const;
    qint64 fillerEnd();
    bool readMark(bool *isMarked, Error *error);
    bool readChunks(QByteArray *chunks, qint64 *end, Error *error);
    bool writeSize(qint64 offset, qint64 size, Error *error);

    NewFile m_target;
    RiffFormat m_format;
    // In bytes; the position is counted from the start of the audio.
    qint64 m_dataOffset = 0, m_dataSize = 0, m_position = 0;
    /// What the file said last about the size of its audio.
    qint64 m_storedSize = 0;
    Error m_failure;
    bool m_isOpen = false;
};
