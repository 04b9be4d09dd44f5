#pragma once

#include "Platform/Audio/Mp3Stream.h"
#include "Platform/Audio/NewFile.h"

/// A new MP3 file, filled with packets. Its first frame tells players how long the sound is and where it
/// starts.
class Mp3File {
public:
    /// What a decoder gives before the first frame that an encoder got.
    static constexpr qint64 DecoderDelay = 529;

    /// `priming` is how many frames of the first packets aren't part of the sound.
    bool open(const QString &path, qint64 priming, Error *error = nullptr);
    /// `frames` is how many of the packet's are part of the file.
    bool append(const QByteArray &packet, qint64 frames, Error *error = nullptr);
    bool finish(bool hasFailed, Error *error = nullptr);

private:
    bool write(const QByteArray &bytes, Error *error);
    QByteArray firstFrame() const;

    NewFile m_target;
    Mp3Packer m_packer;
    qint64 m_priming = 0;
    /// The first packet's header: all have the same kind.
    QByteArray m_header;
    qint64 m_packets = 0, m_frames = 0;
    quint64 m_size = 0;
    quint16 m_checksum = 0;
    /// The size of the file after every few packets.
    QList<quint64> m_places;
};
