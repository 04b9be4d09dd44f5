/*
 * Turns a sound into a new compressed file, partly by encoding, partly by taking over packets of
 * other files. The packet numbers are divided into stretches; those to encode get their sound on
 * the calling thread and are encoded through std::async while the next are prepared. A short queue
 * holds them until each in turn is joined to its successor and written. Joining moves the border
 * between two neighbours, so a stretch can't be written before the next one is there.
 */
#include "SonveraShared/Audio/PacketExport.h"

#include "Platform/Audio/PacketJoint.h"

#include <algorithm>
#include <deque>
#include <thread>

namespace {
/// Packets encoded in one go. Longer ones take memory, shorter ones more joints.
constexpr qint64 StretchPackets = 600;
/// An encoder looks ahead.
constexpr qint64 LookAhead = 2;
} // namespace

// With 1024 frames to a packet, a priming of 2112 and 44100 frames of sound, m_end is 46212 and
// the count rounds up to 46 packets.
PacketExport::PacketExport(
    AudioSource &source, const PacketCodec &codec, qint64 priming, std::vector<Copy> copies)
    : m_source(source)
    , m_format(source.format())
    , m_codec(codec)
    , m_packetFrames(codec.packetFrames())
    , m_priming(priming)
    , m_copies(std::move(copies))
    , m_end(priming + source.length())
    , m_packetCount((m_end + m_packetFrames - 1) / m_packetFrames) {}

std::vector<PacketExport::Stretch> PacketExport::plan() const {
    std::vector<Stretch> plan;
    qint64 next = 0;
    const auto encodeUpTo = [&](qint64 end) {
        // Rounds to the nearest number of stretches: 0 to 1500 gives 3, which end at 500, 1000 and
        // 1500. At least one keeps the division below valid for a short span.
        const qint64 count = std::max<qint64>((end - next + StretchPackets / 2) / StretchPackets, 1);
        const qint64 first = next;
        for (qint64 index = 0; next < end; ++index) {
            const qint64 stretchEnd = first + (end - first) * (index + 1) / count;
            plan.push_back({.first = next, .end = stretchEnd});
            next = stretchEnd;
        }
    };
    for (const Copy &copy : m_copies) {
        encodeUpTo(copy.first);
        // At a joint its sound must still go on for all the places that are tried.
        next = copy.end < m_packetCount ? copy.end - PacketJoint::Places : m_packetCount;
        // Since the next stretch starts before the copy's end, an encoded one lies between two
        // copies, and join() has sound to compare with.
        plan.push_back({.first = copy.first, .end = next, .copy = &copy});
    }
    encodeUpTo(m_packetCount);
    return plan;
}

bool PacketExport::run(const QString &path, KTNSProgress &progress, Error *error) {
    m_progress = &progress;
    m_file = m_codec.create(path, m_priming, error);
    if (!m_file)
        return false;

    std::deque<Stretch> waiting;
    const auto writeFirst = [&] {
        if (waiting.size() > 1 && !join(waiting[0], waiting[1], error))
            return false;
        const bool isWritten = write(waiting.front(), error);
        waiting.pop_front();
        return isWritten;
    };
    // hardware_concurrency() may return 0; the 2 added still ensures that a stretch written inside
    // the loop has a successor to join.
    const size_t most = std::thread::hardware_concurrency() + 2;
    bool isWritten = true;
    for (Stretch &stretch : plan()) {
        if (isWritten && !stretch.copy)
            isWritten = render(stretch, error);
        waiting.push_back(std::move(stretch));
        if (isWritten && waiting.size() > most)
            isWritten = writeFirst();
        if (!isWritten)
            break;
    }
    while (isWritten && !waiting.empty())
        isWritten = writeFirst();
    // What still goes on ends here, since it can't be broken off.
    waiting.clear();
    return isWritten && m_file->finish(error);
}

/// Gets the sound of a stretch, with what its joints need, and has it encoded.
bool PacketExport::render(Stretch &stretch, Error *error) {
    const qint64 firstPacket = std::max<qint64>(stretch.first - PacketJoint::WarmUp - 1, 0);
    // Encoding puts the codec's priming in front, so sound taken from here makes the first encoded
    // packet fall on firstPacket.
    stretch.soundStart = firstPacket * m_packetFrames + m_codec.priming();
    const qint64 end = std::min((stretch.end + PacketJoint::Places + LookAhead) * m_packetFrames, m_end);
    const auto sound = std::make_shared<AudioBuffer>(m_format, std::max<qint64>(end - stretch.soundStart, 0));
    const auto placeOf = [&](qint64 frame) { return sound->samples(frame - stretch.soundStart); };

    qint64 next = stretch.soundStart;
    const qint64 recentEnd = m_recent ? m_recentStart + m_recent->frames() : 0;
    // Neighbouring stretches overlap. Copying the shared frames lets the source go on from where
    // it stands, without seeking back.
    if (next >= m_recentStart && next < recentEnd) {
        const qint64 count = std::min(recentEnd, end) - next;
        std::copy_n(m_recent->samples(next - m_recentStart), count * m_format.channels, placeOf(next));
        next += count;
    }
    // What precedes the first frame is silent.
    next = std::max(next, m_priming);
    if (next < end && m_source.position() != next - m_priming)
        m_source.seek(next - m_priming);
    while (next < end) {
        if (m_progress->isCanceled())
            return fail(error, Error::cocoa(CocoaError::UserCancelled));
        const qint64 count = std::min<qint64>(end - next, m_format.sampleRate);
        // Fewer than asked for come before a place that can't be read.
        const qint64 read = m_source.read(placeOf(next), count, error);
        // A negative count is taken to mean that read() has set the error; 0 before the expected
        // end gets one here.
        if (read <= 0)
            return read == 0 && fail(error, Error::cocoa(CocoaError::FileReadUnknown));
        next += read;
    }
    m_recent = stretch.sound = sound;
    m_recentStart = stretch.soundStart;
    // The task shares ownership of the sound, since m_recent may move on before it ends. The codec
    // is only referenced.
    stretch.encoding = std::async([sound, &codec = m_codec] { return codec.encode(*sound); });
    return true;
}

QByteArray PacketExport::packet(Stretch &stretch, qint64 index, Error *error) const {
    if (stretch.copy)
        return stretch.copy->file->packet(index + stretch.copy->offset, error);
    // The first request waits for the encoder; get() leaves the future invalid, so later requests
    // use the packets kept.
    if (stretch.encoding.valid())
        stretch.packets = stretch.encoding.get();
    // If encoding began at packet 480, packet 500 is found at place 20.
    const qint64 place = index - (stretch.soundStart - m_codec.priming()) / m_packetFrames;
    if (place >= 0 && place < stretch.packets.size())
        return stretch.packets[place];
    fail(error, Error::cocoa(CocoaError::FileWriteUnknown));
    return {};
}

/// Finds the packet from which on the one follows the other best.
bool PacketExport::join(Stretch &before, Stretch &after, Error *error) const {
    // Each try only hands back a number, so failures to get a packet gather here and are looked at
    // after the search.
    Error failure;
    const Stretch &heard = before.copy ? after : before;
    const qint64 end = std::min(after.first + PacketJoint::Places, m_packetCount);
    const qint64 joint = PacketJoint::best(after.first, end, [&](qint64 index) {
        // Behind the end it's silent.
        AudioBuffer expected(m_format, m_packetFrames);
        const qint64 frame = index * m_packetFrames - heard.soundStart;
        const qint64 count = std::min(m_packetFrames, heard.sound->frames() - frame);
        std::copy_n(heard.sound->samples(frame), count * m_format.channels, expected.samples());
        return m_codec.mismatch(
            packet(before, index - 1, &failure), packet(after, index, &failure), expected.samples());
    });
    // One number for both, so that no packet is left out or written twice.
    before.end = after.first = joint;
    return !failure || fail(error, failure);
}

bool PacketExport::write(Stretch &stretch, Error *error) {
    for (qint64 index = stretch.first; index < stretch.end; ++index) {
        const QByteArray data = packet(stretch, index, error);
        // The last packet may be partly filled: of 46 packets with m_end at 46212, number 45 has
        // 46212 - 46080 = 132 frames.
        const qint64 frames = std::min(m_packetFrames, m_end - index * m_packetFrames);
        if (data.isNull() || !m_file->append(data, int(frames), error))
            return false;
        if (index % StretchPackets != 0 && index + 1 != stretch.end)
            continue;
        if (m_progress->isCanceled())
            return fail(error, Error::cocoa(CocoaError::UserCancelled));
        // Priming and padding don't count: with a priming of 2112, the first 1024 frames give
        // -1088, which becomes 0.
        const qint64 written =
            std::clamp<qint64>((index + 1) * m_packetFrames - m_priming, 0, m_source.length());
        m_progress->setCurrentProgress(float(double(written) / m_format.sampleRate));
    }
    return true;
}
