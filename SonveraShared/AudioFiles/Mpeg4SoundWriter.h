#pragma once

#include "Platform/Audio/AacEncoder.h"
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Audio/AudioFileWriter.h"
#include "Platform/Files/DiskFile.h"

#include <optional>

/// Goes on inside the sound of an existing M4A file, from its end or any other frame.
///
/// Packets that the new sound doesn't reach stay as they are, but for a few at its edges. The file plays at
/// every moment. All but the last second survives a crash, or a little less on a slow disk. Whatever else is
/// in the file stays, and others may rename the file and change that meanwhile.
class Mpeg4SoundWriter final : public AudioFileWriter {
public:
    /// The settings tell how good the new sound is, not its format. Null for files that hold anything but
    /// plain AAC packets without gaps.
    static std::unique_ptr<AudioFileWriter> open(
        const QString &path, const AudioFileSettings &settings = {}, Error *error = nullptr);
    ~Mpeg4SoundWriter() override;

    AudioFormat format() const override { return m_format; }
    qint64 length() const override { return m_length; }
    qint64 position() const override { return m_position; }
    bool seek(qint64 frame) override;
    bool write(const float *samples, qint64 frames, Error *error) override;
    bool finish(Error *error) override;

private:
    bool readFile(Error *error);
    bool begin(Error *error);
    bool end(Error *error);
    bool encodeOld(qint64 from, qint64 to, Error *error);
    bool dropLeadIn(Error *error);
    bool cutAtJoint(qint64 earliest, Error *error);
    double mismatch(const QByteArray &before, const QByteArray &after, qint64 packet) const;
    bool store(bool isEnd, Error *error);

    /// Kept to find the file again when it was renamed.
    DiskFile m_place;
    AudioFormat m_format;
    int m_bitRate = 0;
    qint64 m_length = 0, m_storedLength = 0;
    qint64 m_position = 0;
    /// How many frames of the first packets aren't part of the sound.
    qint64 m_priming = 0;
    Error m_failure;
    bool m_isFinished = false;

    // While a stretch is written.
    std::unique_ptr<AacEncoder> m_encoder;
    /// The sound as it was before.
    std::unique_ptr<AudioFileReader> m_old;
    QList<AacEncoder::Packet> m_packets;
    /// Where the first of m_packets goes.
    qint64 m_next = 0;
    /// The last packet that may be the first new one, until it's decided.
    std::optional<qint64> m_latestJoint;
    static constexpr double ShortestPause = 0.5;
    /// Seconds of sound that wait in memory before they are stored.
    double m_pause = ShortestPause;
};
