#pragma once

#include "Platform/Audio/AudioFormat.h"

#include <QByteArray>

#include <vector>

/// What an MPEG-4 file says about its packets of AAC, which lie one behind the other.
///
/// Grows by four bytes a packet, less than a megabyte an hour.
class AacIndex {
public:
    struct Track {
        AudioFormat format;
        /// What a decoder must know: the AudioSpecificConfig.
        QByteArray configuration;
        /// kbit/s for all channels.
        int bitRate = 0;
        /// How many frames of the first packets aren't part of the sound.
        qint64 priming = 0;
    };

    void append(qsizetype size, int frames);
    qint64 packets() const { return m_sizes.size() / qsizetype(sizeof(quint32)); }
    /// The movie box, for packets from `offset` on.
    QByteArray movie(const Track &track, quint64 offset) const;

private:
    QByteArray sampleTable(const Track &track, quint64 offset) const;

    struct Run {
        quint32 packets = 0, frames = 0;
    };
    /// As the file has them.
    QByteArray m_sizes;
    /// Successive packets of one length.
    std::vector<Run> m_runs;
    /// Where chunks begin, counted from the first packet.
    std::vector<quint64> m_chunks;
    quint64 m_bytes = 0, m_frames = 0;
};
