/*
 * Finds the samples in raw media data without an index, by parsing frames of sound, chapter text
 * and pictures one after another. A single place is judged by trying the parser of each
 * description in turn; a checker runs this over a range, notes offsets and sizes in the
 * descriptions and counts the bytes it had to skip. The search for sound properties runs the
 * checker on short probes and prefers the rate and channels that skip least. With these properties
 * the whole media is then read, and durations and bit rates are worked out from the collected
 * sizes.
 */
#include "SonveraShared/AudioFiles/Repair/RawMediaScan.h"

#include "SonveraShared/AudioFiles/Repair/AACFrame.h"
#include "SonveraShared/AudioFiles/Repair/AACTables.h"
#include "SonveraShared/AudioFiles/Repair/ChapterTextFrame.h"
#include "SonveraShared/AudioFiles/Repair/PictureFrame.h"

#include <algorithm>
#include <numeric>

// In bytes; what parses as something longer is refused.
static constexpr int longestFrame = 800000;

// Parses from the reader's position and returns the length in bytes, or -1. The reader is left
// where parsing ended, so set its position again before another try. A picture also leaves its
// width and height in `description`.
int lengthOfFrame(BitReader &reader, MediaDescription &description) {
    const quint64 start = reader.position();
    // Stays false for kinds that have no parser here.
    bool isFrame = false;
    switch (description.kind) {
    case MediaKind::Picture: {
        PictureSize context;
        isFrame = readPicture(reader, &context);
        if (isFrame && context.width && context.height) {
            description.width = context.width;
            description.height = context.height;
        }
        break;
    }
    case MediaKind::ChapterText:
        isFrame = readChapterText(reader);
        break;
    case MediaKind::Sound: {
        // The frame itself doesn't tell its object type, rate or channels, so a wrong description
        // makes good sound fail or end at the wrong place. The search in findSoundProperties rests
        // on this.
        AACContext context{.objectType = description.objectType,
            .channelConfiguration = description.channels,
            .samplingFrequencyIndex = sampleRateIndexOf(description.sampleRate)};
        isFrame = readAACFrame(reader, &context);
        // Noise passes for frames without any channel: every eighth byte of it says that a frame ends before
        // it began.
        if (context.channelElementCount < channelElementCountOf(description.channels) ||
            (context.hasProgramConfiguration && description.channels != 0))
            isFrame = false;
        break;
    }
    default:
        break;
    }
    // A frame may end within a byte, and the next one starts at a whole one: 1001 bits take 126
    // bytes.
    const quint64 length = (reader.position() - start + 7) / 8;
    return isFrame && length <= longestFrame ? int(length) : -1;
}

namespace {

// Serves one run over one range. Samples are appended to the caller's descriptions as they are
// found, even if the run fails in the end.
class RawStreamChecker {
public:
    RawStreamChecker(RepairStream &stream, quint64 end, bool isStrict,
        std::vector<MediaDescription> &descriptions, const RepairProgress &progress)
        : m_reader(stream)
        , m_end(end)
        , m_isStrict(isStrict)
        , m_descriptions(descriptions)
        , m_progress(progress) {}

    // Returns the number of bytes that belonged to no frame, or nothing when there were more than
    // `maximumSkipped` or the user stopped it. `position` must not lie behind the end.
    std::optional<quint64> run(quint64 position, quint64 maximumSkipped) {
        quint64 skipped = 0;
        const auto skipTo = [&](quint64 next) {
            skipped += next - position;
            position = next;
        };
        skipTo(findFrames(position, maximumSkipped));
        while (position < m_end && skipped <= maximumSkipped) {
            // Right behind a frame, a single further one is enough. The stricter test of
            // startsFrames is for places reached by searching.
            if (const Frame frame = frameAt(position); frame.length) {
                frame.description->sampleOffsets.push_back(position);
                frame.description->sampleSizes.push_back(frame.length);
                position += frame.length;
            } else {
                // Nothing starts at `position` itself, so the search begins one byte later. If it
                // finds nothing near enough it gives the end, and counting all up to there can
                // exceed the limit and end the loop.
                skipTo(findFrames(position + 1, maximumSkipped - skipped));
            }
            if (!m_progress.report(position, m_end))
                return {};
        }
        return skipped <= maximumSkipped ? std::optional(skipped) : std::nullopt;
    }

private:
    struct Frame {
        MediaDescription *description = nullptr;
        quint32 length = 0;
    };

    /// The first description's that has one there; a length of 0 when none has.
    Frame frameAt(quint64 offset) {
        // The order of the descriptions decides where two parsers would accept the same bytes.
        for (MediaDescription &description : m_descriptions) {
            // Needed for each description, since the parser before has moved the reader.
            m_reader.setPosition(offset * 8);
            const int length = lengthOfFrame(m_reader, description);
            // A length of 0 is refused, or run() would stay at the same place for good.
            if (length > 0 && (!m_isStrict || quint64(length) <= m_end - offset))
                return {&description, quint32(length)};
        }
        return {};
    }

    /// The first place from `offset` on where the media data goes on, or the end. What is farther away than
    /// `distance` isn't looked for.
    quint64 findFrames(quint64 offset, quint64 distance) {
        constexpr quint32 lookahead = 70000; // More than the longest chapter title.
        // The smaller of the two is added, so a huge `distance` can't overflow.
        const quint64 last = offset + std::min(distance, m_end - offset);
        for (quint64 buffered = offset; offset <= last && offset < m_end; ++offset) {
            if (offset >= buffered) {
                m_reader.setPosition(offset * 8);
                // Asks for 140000 bytes and again after 70000 places, so each place has 70000
                // bytes ahead of it, except near the end. There less is available, and the result
                // is therefore not looked at.
                m_reader.ensure(2 * lookahead * 8);
                buffered = offset + lookahead;
                if (!m_progress.report(offset, m_end))
                    break;
            }
            if (startsFrames(offset))
                return offset;
        }
        // Also returned after a stop.
        return m_end;
    }

    /// Noise passes for a frame of sound now and then, but not twice in a row.
    bool startsFrames(quint64 offset) {
        // A sound frame of 300 bytes at 500 needs another frame at 800, or the media must end
        // exactly there. Text and pictures convince alone.
        constexpr int convincingCount = 2;
        for (int count = 0; count < convincingCount; ++count) {
            const Frame frame = offset < m_end ? frameAt(offset) : Frame();
            if (!frame.length)
                return count > 0 && offset == m_end;
            if (frame.description->kind != MediaKind::Sound)
                return true;
            offset += frame.length;
        }
        return true;
    }

    BitReader m_reader;
    const quint64 m_end;
    // When set, a frame must end within the range. The probes of findSoundProperties leave it off,
    // because their end may cut through a good frame.
    const bool m_isStrict;
    std::vector<MediaDescription> &m_descriptions;
    const RepairProgress &m_progress;
};

} // namespace

// Adds to the samples already in `descriptions`, which lets describeMedia go through several
// ranges; pass fresh ones for an independent try.
std::optional<quint64> checkRawStream(RepairStream &stream, quint64 start, quint64 end, bool isStrict,
    quint64 maximumSkipped, std::vector<MediaDescription> &descriptions, const RepairProgress &progress) {
    return RawStreamChecker(stream, end, isStrict, descriptions, progress).run(start, maximumSkipped);
}

// Sound has to stay first, as describeMedia takes the front one for it. Without known properties
// it assumes one channel and 44100. The buffer size and bit rates hold only until describeSound
// replaces them.
static std::vector<MediaDescription> supportedDescriptions(
    const M4AFile &file, const SoundProperties &properties) {
    return {
        {.kind = MediaKind::Sound,
            .trackID = 1,
            .creationTime = file.creationTime,
            .channels = std::max<quint16>(properties.channels, 1),
            .sampleRate = properties.sampleRate ? properties.sampleRate : 44100,
            .bufferSize = 560,
            .maximumBitRate = 60000,
            .averageBitRate = 30000},
        {.kind = MediaKind::ChapterText, .trackID = 3, .creationTime = file.creationTime, .sampleRate = 1000},
        {.kind = MediaKind::Picture, .trackID = 4, .creationTime = file.creationTime, .sampleRate = 1000},
    };
}

// Two rates with the same band tables divide a frame alike, so probing can't tell them apart and
// trying both would be wasted.
static bool hasSameBands(quint32 firstRate, quint32 secondRate) {
    const int first = sampleRateIndexOf(firstRate), second = sampleRateIndexOf(secondRate);
    return AACSWBOffset1024[first].offsets == AACSWBOffset1024[second].offsets &&
           AACSWBOffset128[first].offsets == AACSWBOffset128[second].offsets;
}

bool findSoundProperties(M4AFile &file, std::span<const SoundProperties> known, SoundProperties *properties,
    const RepairProgress &progress) {
    // In bytes, for each place that is probed.
    constexpr quint64 probeSize = 300000;
    std::vector<quint32> sampleRates;
    std::vector<quint16> channelCounts{1, 2};
    for (const SoundProperties &sound : known) {
        sampleRates.push_back(sound.sampleRate);
        // Added only when greater than the last one, so that no count is tried twice.
        if (sound.channels > channelCounts.back())
            channelCounts.push_back(sound.channels);
    }
    // 15 means that there is no index, and hasSameBands uses the index to look into tables.
    std::erase_if(sampleRates, [](quint32 sampleRate) { return sampleRateIndexOf(sampleRate) == 15; });
    // The known rates stay in front. For the same number of channels they win over a common rate
    // that skips just as much.
    sampleRates.insert(sampleRates.end(), {11025, 44100, 22050, 8000, 16000, 48000});
    // Where the sound is the same at two rates, the first is taken anyway.
    for (size_t i = 0; i < sampleRates.size(); ++i)
        sampleRates.erase(std::remove_if(sampleRates.begin() + qsizetype(i) + 1, sampleRates.end(),
                              [first = sampleRates[i]](quint32 other) { return hasSameBands(first, other); }),
            sampleRates.end());

    const quint64 start = file.mdat.contentOffset();
    // A damaged atom may claim more than the file holds.
    const quint64 end = std::min(file.mdat.end(), file.stream.size());
    if (start >= end)
        return false;
    // The beginning tells, unless it is damaged.
    const quint64 places = end - start > probeSize ? 8 : 1;
    // Each try gets an equal share of the progress: 8 places, 2 channel counts and 3 rates make
    // 48.
    const double probes = double(places * channelCounts.size() * sampleRates.size());
    double probe = 0;
    for (quint64 place = 0; place < places; ++place) {
        // With 8000000 bytes the probes start at 0, 1000000, 2000000 and so on from the start of
        // the media.
        const quint64 from = start + (end - start) * place / places;
        const quint64 to = std::min(end, from + probeSize);
        // Up to seven tenths may be noise, 210000 of 300000 bytes. A wrong candidate usually
        // breaks off when it exceeds this.
        quint64 maximumSkipped = (to - from) / 10 * 7;
        bool isFound = false;
        for (quint16 channels : channelCounts) {
            for (quint32 sampleRate : sampleRates) {
                const SoundProperties candidate{sampleRate, channels};
                auto descriptions = supportedDescriptions(file, candidate);
                const auto skipped = checkRawStream(file.stream, from, to, false, maximumSkipped,
                    descriptions, progress.part(probe / probes, (probe + 1) / probes));
                ++probe;
                // Asked before `skipped` is used, since an interrupted run says nothing about the
                // candidate.
                if (progress.isStopped())
                    return false;
                if (!skipped)
                    continue;
                *properties = candidate;
                isFound = true;
                // Nothing can skip less, so the other candidates needn't be tried.
                if (*skipped == 0)
                    return true;
                // A later candidate has to be better, not equal: after 500 skipped bytes it may
                // skip 499. This also ends poor tries sooner.
                maximumSkipped = *skipped - 1;
            }
        }
        // The next place is probed only if no candidate passed at this one.
        if (isFound)
            return true;
    }
    return false;
}

// Cuts the frames into windows that follow each other and takes the fullest, in bits. Both
// durations are in the same unit. A frame must not last longer than a window, because at most one
// window is taken off for each. An empty list gives 0.
quint32 highestBitRate(const std::vector<quint32> &sizes, quint32 frameDuration, quint32 window) {
    double mostBytes = 0, bytes = 0;
    quint32 duration = 0;
    for (quint32 size : sizes) {
        bytes += size;
        duration += frameDuration;
        if (duration < window)
            continue;
        // What of this frame lies behind the window belongs to the next one.
        duration -= window;
        // With frames of 1024 and a window of 44100, the 44th frame reaches 45056, 956 too far. If
        // it has 500 bytes, about 467 of them count for the next window.
        const double excess = double(size) * duration / frameDuration;
        mostBytes = std::max(mostBytes, bytes - excess);
        bytes = excess;
    }
    // The unfinished last window is scaled up: half a window with 5000 bytes counts as 10000. This
    // is also what gives sound shorter than one window a value.
    if (duration > 0)
        mostBytes = std::max(mostBytes, bytes * window / duration);
    return quint32(mostBytes * 8);
}

static void describeSound(MediaDescription &sound) {
    constexpr quint32 frameDuration = 1024;
    const std::vector<quint32> &sizes = sound.sampleSizes;
    const quint64 totalSize = std::accumulate(sizes.begin(), sizes.end(), quint64(0));
    sound.duration = quint64(sizes.size()) * frameDuration;
    // totalSize makes this a 64-bit product, which it has to be: 100 frames with 20000 bytes at
    // 44100 give 7056000000, and divided by 102400 a rate of 68906.
    sound.averageBitRate = sound.duration ? quint32(sound.sampleRate * totalSize * 8 / sound.duration) : 0;
    // A window of sampleRate units is one second, so the result is in bits a second.
    sound.maximumBitRate = highestBitRate(sizes, frameDuration, sound.sampleRate);
    // The field has 16 bits, so a larger frame is entered as 0xFFFF instead of being cut to its
    // lower bits.
    sound.bufferSize =
        quint16(std::min<quint32>(sizes.empty() ? 0 : *std::ranges::max_element(sizes), 0xFFFF));
}

bool describeMedia(M4AFile &file, const SoundProperties &properties,
    std::vector<MediaDescription> *descriptions, const RepairProgress &progress) {
    *descriptions = supportedDescriptions(file, properties);
    // The main atom goes first, and the samples are listed in the order in which the atoms are
    // read.
    std::vector<AtomPlace> media = file.laterMdats;
    media.insert(media.begin(), file.mdat);
    for (const AtomPlace &mdat : media) {
        const quint64 end = std::min(mdat.end(), file.stream.size());
        // Such an atom has nothing within the file, and the checker needs a start that isn't
        // behind the end.
        if (mdat.contentOffset() >= end)
            continue;
        const double size = double(file.stream.size());
        // No gap can exceed `end`, so noise doesn't make this fail; it fails when the user stops
        // it. Frames that would run past the atom are refused.
        if (!checkRawStream(file.stream, mdat.contentOffset(), end, true, end, *descriptions,
                progress.part(double(mdat.offset) / size, double(end) / size)))
            return false;
    }

    MediaDescription &sound = descriptions->front();
    if (sound.sampleOffsets.empty())
        return false;
    // Has to come before the loop, which derives the other durations from that of the sound.
    describeSound(sound);
    // Chapters and pictures last as long as the sound, in their own units: 441000 at 44100 become
    // 10000 at 1000.
    for (MediaDescription &description : *descriptions)
        if (description.kind != MediaKind::Sound)
            description.duration = sound.duration * description.sampleRate / sound.sampleRate;
    return true;
}
