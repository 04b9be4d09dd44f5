#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Audio/AudioBuffer.h"
#include "Platform/Audio/AudioSource.h"
#include "Platform/Audio/PacketCodec.h"

#include <future>

/// Writes all of a sound to a new file of compressed sound, encoded in stretches side by side. Packets of
/// source files are taken over where they hold the very same sound.
class PacketExport {
public:
    /// Packets from `first` up to, not including, `end` that a file has, too: there their number is larger by
    /// `offset`. The sound before `first` and from `end` on is another.
    struct Copy {
        std::shared_ptr<PacketSource> file;
        qint64 first = 0, end = 0, offset = 0;
    };
    /// Shorter ones aren't worth their joints.
    static constexpr qint64 LeastCopiedPackets = 64;

    /// `priming` is how many frames of the file's packets precede the sound: the codec's, unless the first
    /// packets are copied. The copies are in order and don't meet.
    PacketExport(
        AudioSource &source, const PacketCodec &codec, qint64 priming, std::vector<Copy> copies = {});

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
        std::future<QList<QByteArray>> encoding;
        QList<QByteArray> packets;
    };

    std::vector<Stretch> plan() const;
    bool render(Stretch &stretch, Error *error);
    QByteArray packet(Stretch &stretch, qint64 index, Error *error) const;
    bool join(Stretch &before, Stretch &after, Error *error) const;
    bool write(Stretch &stretch, Error *error);

    AudioSource &m_source;
    const AudioFormat m_format;
    const PacketCodec &m_codec;
    const qint64 m_packetFrames;
    const qint64 m_priming;
    const std::vector<Copy> m_copies;
    /// In frames and in packets.
    const qint64 m_end, m_packetCount;
    KTNSProgress *m_progress = nullptr;
    std::unique_ptr<PacketFile> m_file;
    /// The sound rendered last: the next stretch begins with some of it.
    std::shared_ptr<AudioBuffer> m_recent;
    qint64 m_recentStart = 0;
};
