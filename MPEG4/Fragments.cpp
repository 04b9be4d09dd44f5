#include "MPEG4/Fragments.h"

#include "MPEG4/SampleTable.h"
#include "MPEG4/Track.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Formats/BigEndian.h"

#include <map>

namespace {
constexpr quint64 largestFragment = 1 << 26;
constexpr quint32 notSync = 0x10000;

enum HeaderFlag { BaseOffset = 1, Description = 2, DefaultDuration = 8, DefaultSize = 16, DefaultFlags = 32 };
enum RunFlag {
    DataOffset = 1,
    FirstFlags = 4,
    Duration = 0x100,
    Size = 0x200,
    Flags = 0x400,
    RenderingOffset = 0x800
};

struct Defaults {
    quint32 description = 1, duration = 0, size = 0, flags = 0;
};

struct JoinedTrack {
    Box *track = nullptr;
    Defaults defaults;
    std::vector<Mpeg4Sample> samples = {};
    /// In the track's timescale.
    quint64 end = 0;
};

/// Adds the samples of a run and moves `offset` behind them.
bool addRun(const Box &run, const Defaults &defaults, quint64 base, quint64 &offset, ReadingBudget &budget,
    JoinedTrack &track) {
    BigEndianReader reader(run.content);
    const quint32 flags = reader.u32();
    const quint32 count = reader.u32();
    if (flags & DataOffset)
        offset = base + quint64(qint64(qint32(reader.u32())));
    const quint32 firstFlags = flags & FirstFlags ? reader.u32() : defaults.flags;
    if (!reader.ok() || !budget.take(count, sizeof(Mpeg4Sample)))
        return false;
    for (quint32 i = 0; i < count && reader.ok(); ++i) {
        Mpeg4Sample sample{.offset = offset, .description = defaults.description};
        sample.duration = flags & Duration ? reader.u32() : defaults.duration;
        sample.size = flags & Size ? reader.u32() : defaults.size;
        const quint32 own = flags & Flags ? reader.u32() : i == 0 ? firstFlags : defaults.flags;
        sample.isSync = !(own & notSync);
        sample.renderingOffset = flags & RenderingOffset ? qint32(reader.u32()) : 0;
        offset += sample.size;
        track.end += sample.duration;
        track.samples.push_back(sample);
    }
    return reader.ok();
}

/// `implicitBase` is where a part's samples lie that doesn't tell.
bool addTrackFragment(const Box &fragment, quint64 start, quint64 &implicitBase, ReadingBudget &budget,
    std::map<quint32, JoinedTrack> &tracks) {
    const Box *header = fragment.find("tfhd");
    BigEndianReader reader(header ? QByteArrayView(header->content) : QByteArrayView());
    const quint32 flags = reader.u32();
    const auto found = tracks.find(reader.u32());
    if (!reader.ok() || found == tracks.end() || fragment.find("senc"))
        return false;
    JoinedTrack &track = found->second;
    constexpr quint32 fragmentIsBase = 0x20000;
    const quint64 base = flags & BaseOffset ? reader.u64() : flags & fragmentIsBase ? start : implicitBase;
    Defaults defaults = track.defaults;
    if (flags & Description)
        defaults.description = reader.u32();
    if (flags & DefaultDuration)
        defaults.duration = reader.u32();
    if (flags & DefaultSize)
        defaults.size = reader.u32();
    if (flags & DefaultFlags)
        defaults.flags = reader.u32();
    // What was left out in between is silence; a stream may begin anywhere.
    if (const Box *time = fragment.find("tfdt")) {
        const quint64 begin = time->version() == 1 ? time->u64At(4) : time->u32At(4);
        const quint64 gap = track.samples.empty() ? 0 : std::max(begin, track.end) - track.end;
        if (gap > 0 && gap <= UINT32_MAX - track.samples.back().duration)
            track.samples.back().duration += quint32(gap);
        track.end = std::max(begin, track.end);
    }
    quint64 offset = base;
    const bool isAdded =
        std::all_of(fragment.children.begin(), fragment.children.end(), [&](const Box &child) {
            return child.type != fourCharCode("trun") || addRun(child, defaults, base, offset, budget, track);
        });
    implicitBase = offset;
    return reader.ok() && isAdded;
}
} // namespace

bool isOfFragments(BoxType type) {
    return type == fourCharCode("moof") || type == fourCharCode("mfra") || type == fourCharCode("sidx") ||
           type == fourCharCode("ssix") || type == fourCharCode("styp");
}

bool joinFragments(Box &movie, const DiskFile &file, ReadingBudget &budget, Error *error) {
    const auto size = file.size(error);
    const auto boxes = size ? readBoxHeaders(file, error) : std::nullopt;
    // More than can be read would be lost.
    if (!boxes || boxes->size() >= mostBoxes)
        return false;
    const quint64 fileSize = *size;
    Box joined = movie;
    std::map<quint32, JoinedTrack> tracks;
    for (Box *track : tracksOf(joined)) {
        auto samples = sampleTableOf(*track) ? readSamples(*sampleTableOf(*track), budget) : std::nullopt;
        if (!samples || !isSelfContained(*track))
            return false;
        JoinedTrack &added = tracks[trackIDOf(*track)];
        added = {.track = track, .samples = std::move(*samples)};
        for (const Mpeg4Sample &sample : added.samples)
            added.end += sample.duration;
    }
    for (const Box &child : joined.find("mvex")->children) {
        const auto track = tracks.find(child.u32At(4));
        if (child.type == fourCharCode("trex") && track != tracks.end())
            track->second.defaults = {child.u32At(8), child.u32At(12), child.u32At(16), child.u32At(20)};
    }

    for (const BoxHeader &header : *boxes) {
        if (header.type != fourCharCode("moof"))
            continue;
        const auto fragment = header.size <= largestFragment
                                  ? Box::parse(file.readAt(header.offset, header.size, error))
                                  : std::nullopt;
        quint64 implicitBase = header.offset;
        if (!fragment ||
            !std::all_of(fragment->children.begin(), fragment->children.end(), [&](const Box &child) {
                return child.type != fourCharCode("traf") ||
                       addTrackFragment(child, header.offset, implicitBase, budget, tracks);
            }))
            return false;
    }

    joined.removeChildren(fourCharCode("mvex"));
    for (auto &[trackID, added] : tracks) {
        // A file that was cut off names more than it has.
        while (!added.samples.empty() && added.samples.back().offset + added.samples.back().size > fileSize)
            added.samples.pop_back();
        auto edits = editsOf(*added.track);
        setTrackSamples(joined, *added.track, added.samples);
        // Without a length, an edit reaches to the end.
        if (edits.empty() || edits.back().duration != 0)
            continue;
        const quint64 start = quint64(std::max<qint64>(edits.back().mediaStart, 0));
        const quint64 length = mediaDuration(*added.track);
        edits.back().duration = quint64(static_cast<long double>(length - std::min(start, length)) *
                                        movieTimescale(joined) / std::max(trackTimescale(*added.track), 1U));
        setEdits(*added.track, edits);
        quint64 shown = 0;
        for (const Mpeg4Edit &edit : edits)
            shown += edit.duration;
        setTrackDuration(*added.track, shown);
    }
    quint64 longest = 0;
    for (const Box *track : tracksOf(joined))
        longest = std::max(longest, trackDuration(*track));
    setMovieDuration(joined, longest);
    movie = std::move(joined);
    return true;
}
