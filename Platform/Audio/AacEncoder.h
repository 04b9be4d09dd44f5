#pragma once

#include "Platform/Audio/AudioFormat.h"
#include "Platform/Kernel/Error.h"

#include <QByteArray>
#include <QList>

#include <memory>

/// Encodes samples as the packets of an AAC stream, to be put into whatever holds them.
///
/// Decoded, the sound starts `Priming` frames into the first packet.
class AacEncoder {
public:
    static constexpr int FramesInPacket = 1024;
    static constexpr int Priming = 1024;

    struct Packet {
        QByteArray data;
        /// FramesInPacket, but for the last one, which says where the sound ends.
        int frames = 0;
    };

    /// `bitRate` in kbit/s for all channels; in the long run the packets take at most a tenth more. Null when
    /// there is no encoder for the format.
    static std::unique_ptr<AacEncoder> create(AudioFormat format, int bitRate, Error *error = nullptr);
    static bool isAvailable();
    ~AacEncoder();

    /// What a decoder must know: the AudioSpecificConfig.
    QByteArray configuration() const;
    /// Appends what is ready to `packets`.
    bool encode(const float *samples, qint64 frames, QList<Packet> &packets, Error *error = nullptr);
    /// Appends the rest. Nothing may follow.
    bool drain(QList<Packet> &packets, Error *error = nullptr);

private:
    struct Private;
    explicit AacEncoder(std::unique_ptr<Private> d);
    std::unique_ptr<Private> d;
};
