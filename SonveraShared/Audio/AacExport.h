#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Audio/AacFile.h"
#include "Platform/Audio/AudioBuffer.h"
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Audio/AudioSource.h"

#include <future>

/// Writes all of a sound to a new M4A file, encoded in stretches side by side. Packets of source files are
/// taken over where they hold the very same sound.
class AacExport {
public:
    /// Packets from `first` up to, not including, `end` that a file has, too: there their number is larger by
    /// `offset`. The sound before `first` and from `end` on is another.
    struct Copy {
        std::shared_ptr<AudioFileReader> file;
        qint64 first = 0, end = 0, offset = 0;
    };
    /// Shorter ones aren't worth their joints.
    static constexpr qint64 LeastCopiedPackets = 64;

    /// `priming` is how many frames of the file's packets precede the sound: at least a packet's, unless the
    /// first packets are copied. The copies are in order and don't meet.
    AacExport(AudioSource &source, int bitRate, qint64 priming = AacEncoder::Priming,
        std::vector<Copy> copies = {});

    /// `progress` follows the seconds of sound written, and cancels. Without success there is no file.
    bool run(const QString &path, KTNSProgress &progress, Error *error);

private:
    /// Successive packets of one origin. They go on for a little beyond the next stretch's first.
    struct Stretch {
        qint64 first = 0, end = 0;
        const Copy *copy = nullptr;

        // Where it's encoded: the sound from soundStart on, counted in frames of the packets, and what became
        // of it.
        std::shared_ptr<AudioBuffer> sound;
        qint64 soundStart = 0;
        std::future<QList<AacEncoder::Packet>> encoding;
        QList<AacEncoder::Packet> packets;
    };

    std::vector<Stretch> plan() const;
    bool render(Stretch &stretch, Error *error);
    QByteArray packet(Stretch &stretch, qint64 index, Error *error) const;
    bool join(Stretch &before, Stretch &after, Error *error) const;
    bool write(Stretch &stretch, Error *error);

    AudioSource &m_source;
    const AudioFormat m_format;
    const int m_bitRate;
    const qint64 m_priming;
    const std::vector<Copy> m_copies;
    /// In frames and in packets.
    const qint64 m_end, m_packetCount;
    KTNSProgress *m_progress = nullptr;
    QByteArray m_configuration;
    AacFile m_file;
    /// The sound rendered last: the next stretch begins with some of it.
    std::shared_ptr<AudioBuffer> m_recent;
    qint64 m_recentStart = 0;
};
