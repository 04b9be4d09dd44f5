#include "SonveraShared/AudioFiles/Mpeg4SoundWriter.h"

#include "MPEG4/Document.h"
#include "MPEG4/Track.h"
#include "Platform/Audio/AacBitRates.h"
#include "Platform/Audio/AudioBuffer.h"
#include "Platform/Audio/PacketJoint.h"

#include <algorithm>
#include <chrono>
#include <limits>

namespace {
constexpr qint64 packetFrames = AacEncoder::FramesInPacket;

/// The sound track, or null where packets of another kind or length make its times uncertain. `priming` is
/// what readers decode before the sound; a trimmed file has `*unread` packets before even that.
Box *plainSoundTrack(Mpeg4Document &document, int sampleRate, qint64 priming,
    std::vector<Mpeg4Sample> *samples, qint64 *unread) {
    Box &movie = document.movie();
    for (Box *track : tracksOf(movie)) {
        if (trackTypeOf(*track) != fourCharCode("soun"))
            continue;
        auto all = document.samplesOf(*track);
        auto edits = editsOf(*track);
        qint64 lead = edits.empty() || !all || all->empty() ? 0 : edits.front().mediaStart - priming;
        *unread = lead / packetFrames;
        bool isPlain = all && lead >= 0 && lead % packetFrames == 0 && !document.isFragmented() &&
                       isSelfContained(*track) && movieTimescale(movie) > 0 &&
                       trackTimescale(*track) == static_cast<quint32>(sampleRate) && edits.size() <= 1 &&
                       std::all_of(all->begin(), all->end(), [&](const Mpeg4Sample &sample) {
                           return sample.description == 1 &&
                                  (sample.duration == packetFrames || &sample == &all->back());
                       });
        if (isPlain)
            *samples = std::move(*all);
        return isPlain ? track : nullptr;
    }
    return nullptr;
}

bool failAsUnsupported(Error *error, const QString &path) {
    return fail(error, Error::cocoa(CocoaError::FeatureUnsupported, path));
}
} // namespace

std::unique_ptr<AudioFileWriter> Mpeg4SoundWriter::open(
    const QString &path, const AudioFileSettings &settings, Error *error) {
    auto writer = std::make_unique<Mpeg4SoundWriter>();
    if (!writer->m_place.open(path, DiskFile::Mode::Writing, error) || !writer->readFile(error))
        return nullptr;
    AudioFormat format = writer->m_format;
    writer->m_bitRate = aacBitRate(settings, format);
    writer->m_length = writer->m_storedLength = writer->m_position = writer->m_old->length();

    Mpeg4Document document;
    std::vector<Mpeg4Sample> samples;
    qint64 unread;
    if (!document.open(path, DiskFile::Mode::Reading, error))
        return nullptr;
    auto encoder = AacEncoder::create(format, writer->m_bitRate, error);
    if (!encoder)
        return nullptr;
    // The first two bytes tell all but extensions, which would show in the format.
    if (writer->m_old->decoderConfiguration().first(2) != encoder->configuration().first(2) ||
        !plainSoundTrack(document, format.sampleRate, writer->m_priming, &samples, &unread)) {
        failAsUnsupported(error, path);
        return nullptr;
    }
    return writer;
}

Mpeg4SoundWriter::~Mpeg4SoundWriter() {
    finish(nullptr);
}

bool Mpeg4SoundWriter::readFile(Error *error) {
    m_old = AudioFileReader::open(m_place.currentPath(), error);
    if (!m_old)
        return false;
    if (m_old->fileFormat().formatID != AudioFileFormat::Aac || m_old->decoderConfiguration().size() < 2)
        return failAsUnsupported(error, m_place.path());
    m_format = m_old->format();
    m_priming = m_old->length() ? -m_old->firstFrameOf(0) : qint64(AacEncoder::Priming);
    return true;
}

bool Mpeg4SoundWriter::seek(qint64 frame) {
    frame = std::clamp<qint64>(frame, 0, m_length);
    if (frame != m_position && !m_failure)
        end(&m_failure);
    m_position = frame;
    return true;
}

bool Mpeg4SoundWriter::write(const float *samples, qint64 frames, Error *error) {
    if (frames <= 0 || m_failure)
        return !m_failure || fail(error, m_failure);
    if ((m_encoder || begin(&m_failure)) && m_encoder->encode(samples, frames, m_packets, &m_failure) &&
        dropLeadIn(&m_failure)) {
        m_position += frames;
        m_length = std::max(m_length, m_position);
        double waiting = double(m_packets.size() * packetFrames) / m_format.sampleRate;
        if (!m_latestJoint && waiting > m_pause) {
            const auto start = std::chrono::steady_clock::now();
            store(false, &m_failure);
            const std::chrono::duration<double> taken = std::chrono::steady_clock::now() - start;
            // Less often where it takes long, on a slow disk or in a file of many hours: it never takes more
            // than this share of the time.
            constexpr double Share = 0.25;
            m_pause = std::max(ShortestPause, taken.count() / Share);
        }
    }
    return !m_failure || fail(error, m_failure);
}

bool Mpeg4SoundWriter::finish(Error *error) {
    if (!m_isFinished && !m_failure)
        end(&m_failure);
    m_isFinished = true;
    m_encoder.reset();
    m_old.reset();
    m_place.close();
    return !m_failure || fail(error, m_failure);
}

bool Mpeg4SoundWriter::begin(Error *error) {
    if (!readFile(error))
        return false;
    m_encoder = AacEncoder::create(m_format, m_bitRate, error);
    if (!m_encoder)
        return false;
    m_packets.clear();
    // A recording that got no sound leaves a packet all the same.
    if (m_old->length() == 0) {
        m_latestJoint.reset();
        m_next = 0;
        return true;
    }
    qint64 packet = (m_position + m_priming) / packetFrames;
    m_latestJoint = std::max<qint64>(packet - 1, 0);
    qint64 first = std::max<qint64>(packet - PacketJoint::Places - PacketJoint::WarmUp, 0);
    // The encoder's first packet stands before the first frame.
    m_next = first - 1;
    return encodeOld(first * packetFrames - m_priming, m_position, error);
}

/// Silent where there is no old sound.
bool Mpeg4SoundWriter::encodeOld(qint64 from, qint64 to, Error *error) {
    AudioBuffer sound(m_format, to - from);
    m_old->seek(from);
    qint64 silent = std::clamp<qint64>(-from, 0, to - from);
    return m_old->read(sound.samples(silent), to - from - silent, error) >= 0 &&
           m_encoder->encode(sound.samples(), sound.frames(), m_packets, error);
}

/// How far the packets `before` and `after` are from the old sound where they meet.
double Mpeg4SoundWriter::mismatch(const QByteArray &before, const QByteArray &after, qint64 packet) const {
    AudioBuffer expected(m_format, packetFrames);
    m_old->seek(packet * packetFrames - m_priming);
    if (before.isNull() || after.isNull() || m_old->read(expected.samples(), packetFrames) < 0)
        return std::numeric_limits<double>::max();
    return PacketJoint::mismatch(m_old->decoderConfiguration(), before, after, m_format, expected.samples());
}

/// Once the first new packets are there, finds the one that follows the old ones best.
bool Mpeg4SoundWriter::dropLeadIn(Error *error) {
    if (!m_latestJoint || m_next + m_packets.size() <= *m_latestJoint)
        return true;
    Error failure;
    const qint64 latest = *m_latestJoint, earliest = std::max<qint64>(latest - PacketJoint::Places + 1, 1);
    const auto mismatchAt = [&](qint64 packet) {
        return mismatch(m_old->storedPacket(packet - 1, &failure), m_packets[packet - m_next].data, packet);
    };
    const qint64 best = latest ? PacketJoint::best(earliest, latest + 1, mismatchAt) : 0;
    if (failure)
        return fail(error, failure);
    m_packets.remove(0, best - m_next);
    m_next = best;
    m_latestJoint.reset();
    return true;
}

/// Finds the old packet that follows the new ones best, and drops the new ones from there on.
bool Mpeg4SoundWriter::cutAtJoint(qint64 earliest, Error *error) {
    Error failure;
    const qint64 best = PacketJoint::best(earliest, earliest + PacketJoint::Places, [&](qint64 packet) {
        return mismatch(m_packets[packet - 1 - m_next].data, m_old->storedPacket(packet, &failure), packet);
    });
    if (failure)
        return fail(error, failure);
    m_packets.resize(best - m_next);
    return true;
}

bool Mpeg4SoundWriter::end(Error *error) {
    if (!m_encoder)
        return true;
    qint64 joint = (m_position + m_priming + packetFrames - 1) / packetFrames;
    // The encoder looks ahead, too.
    qint64 oldEnd = (joint + PacketJoint::Places + 2) * packetFrames - m_priming;
    bool isEnd = oldEnd >= m_old->length();
    bool isEncoded =
        m_position >= m_old->length() || encodeOld(m_position, std::min(oldEnd, m_old->length()), error);
    bool isStored = isEncoded && m_encoder->drain(m_packets, error) && dropLeadIn(error) &&
                    (isEnd || cutAtJoint(joint, error)) && store(isEnd, error);
    m_encoder.reset();
    return isStored;
}

/// Puts the packets into the file, in the place of those that are there. At the end nothing follows them.
bool Mpeg4SoundWriter::store(bool isEnd, Error *error) {
    Mpeg4Document document;
    QString path;
    Error problem;
    do {
        path = m_place.currentPath();
        if (!document.open(path, DiskFile::Mode::Writing, &problem) && path == m_place.currentPath())
            return fail(error, problem);
    } while (!document.isOpen());
    std::vector<Mpeg4Sample> samples;
    qint64 unread;
    Box *track = plainSoundTrack(document, m_format.sampleRate, m_priming, &samples, &unread);
    qint64 end = m_next + m_packets.size(), count = static_cast<qint64>(samples.size()) - unread;
    // Somebody else has changed the sound.
    if (!track || m_next > count)
        return fail(error, Error::cocoa(CocoaError::FileWriteUnknown, path));
    samples.resize(static_cast<size_t>(unread + (isEnd ? end : std::max(end, count))));
    for (qint64 i = 0; i < m_packets.size(); ++i) {
        const AacEncoder::Packet &packet = m_packets[i];
        samples[static_cast<size_t>(unread + m_next + i)] = {.offset = document.addMedia(packet.data),
            .size = static_cast<quint32>(packet.data.size()),
            .duration = static_cast<quint32>(packet.frames)};
    }
    Box &movie = document.movie();
    // So that the length is exact.
    setMovieTimescale(movie, static_cast<quint32>(m_format.sampleRate));
    setTrackSamples(movie, *track, samples);
    // Some programs note there how much sound there is, and play no more.
    if (Box *items = movie.find("udta.meta.ilst"))
        std::erase_if(items->children, [](const Box &item) {
            const Box *name = item.find("name");
            return name && name->content.endsWith("iTunSMPB");
        });

    m_storedLength = isEnd ? m_length : std::max(m_storedLength, end * packetFrames - m_priming);
    auto edits = editsOf(*track);
    if (count == 0)
        edits = {{.mediaStart = m_priming}};
    if (!edits.empty()) {
        auto shown = static_cast<quint64>(m_storedLength);
        edits.back().duration = shown;
        setEdits(*track, edits);
        setTrackDuration(*track, shown);
        setMovieDuration(movie, std::max(movieDuration(movie), shown));
    }
    if (!document.commit(error))
        return false;
    // Another file may be there now. If none is, the former was renamed in this moment and is still known.
    if (DiskFile place; place.open(path, DiskFile::Mode::Writing))
        m_place = std::move(place);
    m_next = end;
    m_packets.clear();
    return true;
}
