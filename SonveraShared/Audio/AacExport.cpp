/*
 * Encodes a sound in stretches on other threads and writes them in order as one sequence of
 * packets. plan() lays out what is encoded and what is copied, render() reads the sound on the
 * calling thread and starts the encoding, join() picks the packet at which one stretch hands over
 * to the next, and write() appends the result. A stretch may be written only after it was joined
 * with the one behind it, since that settles its end. Packets and frames are counted from the
 * file's first packet, priming included.
 */
#include "SonveraShared/Audio/AacExport.h"

#include "Platform/Audio/AacJoint.h"

#include <algorithm>
#include <deque>
#include <thread>

namespace {
constexpr qint64 PacketFrames = AacEncoder::FramesInPacket;
/// Packets encoded in one go. Longer ones take memory, shorter ones more joints.
constexpr qint64 StretchPackets = 600;
/// An encoder looks ahead.
constexpr qint64 LookAhead = 2;

/// Empty on failure.
QList<AacEncoder::Packet> encoded(const AudioBuffer &sound, int bitRate) {
    QList<AacEncoder::Packet> packets;
    const auto encoder = AacEncoder::create(sound.format(), bitRate);
    const bool isEncoded =
        encoder && encoder->encode(sound.samples(), sound.frames(), packets) && encoder->drain(packets);
    return isEncoded ? packets : QList<AacEncoder::Packet>();
}
} // namespace

// Rounds up to whole packets: 100000 frames need 98 packets of 1024. m_packetCount is computed
// from m_end, which therefore must stay declared before it.
AacExport::AacExport(AudioSource &source, int bitRate, qint64 priming, std::vector<Copy> copies)
    : m_source(source)
    , m_format(source.format())
    , m_bitRate(bitRate)
    , m_priming(priming)
    , m_copies(std::move(copies))
    , m_end(priming + source.length())
    , m_packetCount((m_end + PacketFrames - 1) / PacketFrames) {}

std::vector<AacExport::Stretch> AacExport::plan() const {
    std::vector<Stretch> plan;
    qint64 next = 0;
    const auto encodeUpTo = [&](qint64 end) {
        // The nearest number of stretches of about equal length: 1000 packets become two of 500,
        // while 800 stay together. An empty range adds none, since the loop isn't entered.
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
        next = copy.end < m_packetCount ? copy.end - AacJoint::Places : m_packetCount;
        plan.push_back({.first = copy.first, .end = next, .copy = &copy});
    }
    encodeUpTo(m_packetCount);
    return plan;
}

bool AacExport::run(const QString &path, KTNSProgress &progress, Error *error) {
    const auto encoder = AacEncoder::create(m_format, m_bitRate, error);
    if (!encoder)
        return false;
    m_configuration = encoder->configuration();
    m_progress = &progress;
    if (!m_file.open(path, {m_format, m_configuration, m_bitRate, m_priming},
            AudioFileWriter::Placement::WhenFinished, error))
        return false;

    std::deque<Stretch> waiting;
    const auto writeFirst = [&] {
        // This also sets where the second stretch begins, so it must happen before the first is
        // written and dropped.
        if (waiting.size() > 1 && !join(waiting[0], waiting[1], error))
            return false;
        const bool isWritten = write(waiting.front(), error);
        waiting.pop_front();
        return isWritten;
    };
    // hardware_concurrency() may return 0. Even then the 2 leaves a second stretch in the queue,
    // which the front one can be joined with.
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
    // After a failure the error already says why, so finish() gets no place for another.
    return m_file.finish(!isWritten, isWritten ? error : nullptr);
}

/// Gets the sound of a stretch, with what its joints need, and has it encoded.
bool AacExport::render(Stretch &stretch, Error *error) {
    // The encoder's first packet stands before the first frame that it gets.
    stretch.soundStart = std::max<qint64>(stretch.first - AacJoint::WarmUp, 1) * PacketFrames;
    // join() may let this stretch go on for some packets beyond its planned end, so these are
    // encoded too. There is no sound behind m_end.
    const qint64 end = std::min((stretch.end + AacJoint::Places + LookAhead) * PacketFrames, m_end);
    const auto sound = std::make_shared<AudioBuffer>(m_format, std::max<qint64>(end - stretch.soundStart, 0));
    const auto placeOf = [&](qint64 frame) { return sound->samples(frame - stretch.soundStart); };

    qint64 next = stretch.soundStart;
    const qint64 recentEnd = m_recent ? m_recentStart + m_recent->frames() : 0;
    // Encoded neighbours overlap. What the last buffer already holds is taken from there, and the
    // source, which stands at that buffer's end, needn't go back.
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
        if (m_source.read(placeOf(next), count, error) < 0)
            return false;
        next += count;
    }
    m_recent = stretch.sound = sound;
    m_recentStart = stretch.soundStart;
    // The job shares the buffer, whose samples don't change from here on. Without a launch policy
    // it may also run as late as packet() calls get().
    stretch.encoding = std::async([sound, bitRate = m_bitRate] { return encoded(*sound, bitRate); });
    return true;
}

QByteArray AacExport::packet(Stretch &stretch, qint64 index, Error *error) const {
    if (stretch.copy)
        return stretch.copy->file->storedPacket(index + stretch.copy->offset, error);
    // Waits for the job if need be. get() works only once, so the packets move into the stretch
    // for later calls.
    if (stretch.encoding.valid())
        stretch.packets = stretch.encoding.get();
    // The first encoded packet is the one before soundStart. If soundStart is at packet 5, the
    // list begins with number 4, and index 10 is at place 6. A failed encoding left the list empty
    // and so ends in the error below.
    const qint64 place = index - (stretch.soundStart / PacketFrames - 1);
    if (place >= 0 && place < stretch.packets.size())
        return stretch.packets[place].data;
    fail(error, Error::cocoa(CocoaError::FileWriteUnknown));
    return {};
}

/// Finds the packet from which on the one follows the other best.
bool AacExport::join(Stretch &before, Stretch &after, Error *error) const {
    Error failure;
    // At least one of the two was encoded, as copies don't meet, and only an encoded one has the
    // sound to compare with.
    const Stretch &heard = before.copy ? after : before;
    const qint64 end = std::min(after.first + AacJoint::Places, m_packetCount);
    const qint64 joint = AacJoint::best(after.first, end, [&](qint64 index) {
        // Behind the end it's silent.
        AudioBuffer expected(m_format, PacketFrames);
        const qint64 frame = index * PacketFrames - heard.soundStart;
        const qint64 count = std::min(PacketFrames, heard.sound->frames() - frame);
        std::copy_n(heard.sound->samples(frame), count * m_format.channels, expected.samples());
        return AacJoint::mismatch(m_configuration, packet(before, index - 1, &failure),
            packet(after, index, &failure), m_format, expected.samples());
    });
    before.end = after.first = joint;
    // The comparison can't stop the search when a packet is missing, so the failure was collected
    // on the way and counts only now.
    return !failure || fail(error, failure);
}

bool AacExport::write(Stretch &stretch, Error *error) {
    QList<AacEncoder::Packet> packets;
    for (qint64 index = stretch.first; index < stretch.end; ++index) {
        const QByteArray data = packet(stretch, index, error);
        if (data.isNull())
            return false;
        // The last packet counts only as far as the sound goes: with m_end at 100000 and 1024
        // frames to a packet, number 97 has 672.
        packets.append({data, int(std::min(PacketFrames, m_end - index * PacketFrames))});
        const bool isLast = index + 1 == stretch.end;
        if (packets.size() < StretchPackets && !isLast)
            continue;
        if (!m_file.append(packets, error))
            return false;
        packets.clear();
        if (m_progress->isCanceled())
            return fail(error, Error::cocoa(CocoaError::UserCancelled));
        const qint64 frames =
            std::clamp<qint64>((index + 1) * PacketFrames - m_priming, 0, m_source.length());
        m_progress->setCurrentProgress(float(double(frames) / m_format.sampleRate));
    }
    return true;
}
