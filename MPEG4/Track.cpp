/*
 * Reads and changes the boxes that describe a movie's tracks: headers, edit lists, references and
 * the tracks themselves. Track and movie durations and the lengths of edits count in the movie's
 * timescale, while samples, the media duration and the starts of edits count in the track's own;
 * setTrackSamples converts between them and keeps the headers in step. Headers come with 32-bit or
 * 64-bit times, so the version decides each offset, and setters widen a header when a value needs
 * it. Pointers to tracks point into the movie's list of children and don't outlast adding or
 * removing a track.
 */
#include "MPEG4/Track.h"

#include "MPEG4/SampleTable.h"
#include "Platform/Formats/BigEndian.h"

#include <set>

namespace {
constexpr quint32 inMovieAndEnabled = 3;
// The three letters of "und", five bits each.
constexpr quint16 undeterminedLanguage = 0x55c4;

/// All bits set stand for that.
bool isUnknown(quint64 duration, bool isWide) {
    return duration == (isWide ? UINT64_MAX : UINT32_MAX);
}

/// Timescale and duration stand behind the two dates in "mvhd" and "mdhd".
struct TimeFields {
    // A missing header is allowed and reads as 0 throughout.
    explicit TimeFields(const Box *header)
        : header(header)
        , isWide(header && header->version() == 1) {}
    // Four bytes of version and flags and two dates come first: 4 + 2 * 4 = 12, or 4 + 2 * 8 = 20
    // in the wide form.
    quint32 timescale() const { return header ? header->u32At(isWide ? 20 : 12) : 0; }
    quint64 duration() const {
        if (!header)
            return 0;
        quint64 value = isWide ? header->u64At(24) : header->u32At(16);
        // Callers calculate with this value, so an unknown duration becomes 0 rather than a huge
        // number.
        return isUnknown(value, isWide) ? 0 : value;
    }
    const Box *header;
    bool isWide;
};

/// Makes the dates and durations of a header 64 bits wide. `fixedFields` bytes stand between dates and
/// duration.
void widen(Box &header, qsizetype fixedFields) {
    // Version 1 replaces version 0 and the flags stay. Both dates and the duration grow by four
    // bytes each, so everything behind them moves by 12; offsets worked out before this call no
    // longer hold.
    BigEndianWriter wide;
    wide.u32(0x01000000 | (header.u32At(0) & 0xffffff)).u64(header.u32At(4)).u64(header.u32At(8));
    wide.bytes(QByteArrayView(header.content).sliced(12, fixedFields)).u64(header.u32At(12 + fixedFields));
    header.content = wide.bytes(QByteArrayView(header.content).sliced(16 + fixedFields));
}

void setDuration(Box *header, qsizetype fixedFields, quint64 duration) {
    // The shortest header that holds a 32-bit duration. A shorter one is left as it is, and
    // widen() relies on this check for its slices.
    if (!header || header->content.size() < 16 + fixedFields)
        return;
    // UINT32_MAX itself also needs the wide form, since in 32 bits it would read as unknown.
    if (header->version() == 0 && duration >= UINT32_MAX)
        widen(*header, fixedFields);
    // The version is asked again because widen() may just have changed it. With 4 fixed bytes the
    // duration stands at 16 or 24, with the 8 of a track header at 20 or 28.
    if (header->version() == 0)
        header->setU32At(12 + fixedFields, static_cast<quint32>(duration));
    else
        header->setU64At(20 + fixedFields, duration);
}

Box fullBox(const char (&type)[5], const QByteArray &content, quint32 flags = 0) {
    return {.type = fourCharCode(type), .content = BigEndianWriter().u32(flags).bytes(content)};
}
} // namespace

QByteArray unityMatrix() {
    return QByteArray::fromHex("000100000000000000000000000000000001000000000000000000000000000040000000");
}

quint32 movieTimescale(const Box &movie) {
    return TimeFields(movie.find("mvhd")).timescale();
}
quint64 movieDuration(const Box &movie) {
    return TimeFields(movie.find("mvhd")).duration();
}
void setMovieDuration(Box &movie, quint64 duration) {
    setDuration(movie.find("mvhd"), 4, duration);
}

void setMovieTimescale(Box &movie, quint32 timescale) {
    quint32 old = movieTimescale(movie);
    // An old timescale of 0 gives no ratio to convert by and would be the divisor below.
    if (old == timescale || old == 0)
        return;
    // Rounds to the nearest unit: from 1000 to 600, a duration of 1001 becomes 600.6 and then 601.
    auto converted = [&](quint64 duration) {
        return static_cast<quint64>(static_cast<long double>(duration) * timescale / old + 0.5L);
    };
    // This may widen the header and so move the timescale, which is why the version is looked at
    // only afterwards.
    setMovieDuration(movie, converted(movieDuration(movie)));
    Box &header = *movie.find("mvhd");
    header.setU32At(header.version() == 1 ? 20 : 12, timescale);
    for (Box *track : tracksOf(movie)) {
        setTrackDuration(*track, converted(trackDuration(*track)));
        // Only the lengths of edits count in the movie's timescale. Their `mediaStart` counts in
        // the track's and must not be converted.
        auto edits = editsOf(*track);
        for (Mpeg4Edit &edit : edits)
            edit.duration = converted(edit.duration);
        setEdits(*track, edits);
    }
}

std::vector<Box *> tracksOf(Box &movie) {
    std::vector<Box *> tracks;
    for (Box &child : movie.children) {
        if (child.type == fourCharCode("trak"))
            tracks.push_back(&child);
    }
    return tracks;
}

std::vector<const Box *> tracksOf(const Box &movie) {
    // The cast only saves a second loop; nothing is changed through it, and the pointers become
    // const again.
    auto tracks = tracksOf(const_cast<Box &>(movie));
    return {tracks.begin(), tracks.end()};
}

// Answers the first match when several tracks share an identifier.
Box *trackWithID(Box &movie, quint32 trackID) {
    for (Box *track : tracksOf(movie)) {
        if (trackIDOf(*track) == trackID)
            return track;
    }
    return nullptr;
}

const Box *trackWithID(const Box &movie, quint32 trackID) {
    return trackWithID(const_cast<Box &>(movie), trackID);
}

quint32 trackIDOf(const Box &track) {
    const Box *header = track.find("tkhd");
    // The identifier follows the two dates, where other headers have their timescale. A track
    // without a header answers 0, which addTrack never gives out.
    return header ? header->u32At(header->version() == 1 ? 20 : 12) : 0;
}

BoxType trackTypeOf(const Box &track) {
    const Box *handler = track.find("mdia.hdlr");
    if (!handler || handler->content.size() < 12)
        return 0;
    // Lower case lets callers compare with codes such as "soun" however the file spells them.
    return BigEndianReader(handler->content.sliced(8, 4).toLower()).u32();
}

BoxType sampleFormatOf(const Box &track) {
    const Box *descriptions = track.find("mdia.minf.stbl.stsd");
    return descriptions && !descriptions->children.empty() ? descriptions->children.front().type : 0;
}

quint32 trackTimescale(const Box &track) {
    return TimeFields(track.find("mdia.mdhd")).timescale();
}
quint64 mediaDuration(const Box &track) {
    return TimeFields(track.find("mdia.mdhd")).duration();
}

quint64 trackDuration(const Box &track) {
    const Box *header = track.find("tkhd");
    if (!header)
        return 0;
    const bool isWide = header->version() == 1;
    // The identifier and four reserved bytes stand before the duration, so it lies four bytes
    // further back than in "mvhd" and "mdhd".
    const quint64 duration = isWide ? header->u64At(28) : header->u32At(20);
    return isUnknown(duration, isWide) ? 0 : duration;
}

void setTrackDuration(Box &track, quint64 duration) {
    setDuration(track.find("tkhd"), 8, duration);
}

void setMediaDuration(Box &track, quint64 duration) {
    setDuration(track.find("mdia.mdhd"), 4, duration);
}

void setTrackFlags(Box &track, quint32 flags) {
    // The top byte is the version, which decides how the rest is read, so it must survive.
    if (Box *header = track.find("tkhd"))
        header->setU32At(0, (header->u32At(0) & 0xff000000) | flags);
}

void setTrackLayer(Box &track, qint16 layer) {
    Box *header = track.find("tkhd");
    if (!header)
        return;
    // Eight reserved bytes lie between the duration and the layer: 20 + 4 + 8 = 32, or 28 + 8 + 8
    // = 44 when wide. The layer is the upper half of this word, and the lower half belongs to
    // another field and is kept.
    qsizetype offset = header->version() == 1 ? 44 : 32;
    header->setU32At(offset, quint32(quint16(layer)) << 16 | (header->u32At(offset) & 0xffff));
}

Box *sampleTableOf(Box &track) {
    return track.find("mdia.minf.stbl");
}
const Box *sampleTableOf(const Box &track) {
    return track.find("mdia.minf.stbl");
}

bool isSelfContained(const Box &track) {
    const Box *references = track.find("mdia.minf.dinf.dref");
    if (!references)
        return true;
    // Each entry is a full box; flag 1 says "in this file".
    BigEndianReader reader(references->content);
    // Version, flags and the number of entries; the loop goes by the bytes left instead of that
    // number.
    reader.skip(8);
    while (reader.left() >= 12) {
        quint32 size = reader.u32();
        reader.skip(4);
        if (!(reader.u32() & 1))
            return false;
        // The entry's size includes the 12 bytes already read.
        reader.skip(qsizetype(size) - 12);
    }
    return true;
}

void setTrackSamples(Box &movie, Box &track, const std::vector<Mpeg4Sample> &samples) {
    // A missing or zero timescale counts as 1, because it is a divisor below.
    quint32 timescale = std::max<quint32>(trackTimescale(track), 1);
    auto inMovie = [&](quint64 duration) {
        return static_cast<qint64>(
            static_cast<long double>(duration) * movieTimescale(movie) / timescale + 0.5L);
    };
    // Must be taken before the media header gets its new duration, or the difference for the edit
    // list would be lost.
    qint64 before = inMovie(mediaDuration(track));
    quint64 duration = 0;
    for (const Mpeg4Sample &sample : samples)
        duration += sample.duration;
    writeSamples(track.findOrAdd("mdia.minf.stbl"), samples);
    setDuration(track.find("mdia.mdhd"), 4, duration);

    qint64 shown = inMovie(duration);
    // An edit list says what is shown; its end moves with the end of the samples.
    if (auto edits = editsOf(track); !edits.empty()) {
        // With a movie timescale of 600 and a track timescale of 1000, growing from 5000 to 8000
        // moves the end from 3000 to 4800, so a last edit of 2500 becomes 4300. Removing more than
        // the last edit holds stops at 0.
        qint64 last = static_cast<qint64>(edits.back().duration) + shown - before;
        edits.back().duration = static_cast<quint64>(std::max<qint64>(last, 0));
        setEdits(track, edits);
        // With edits the track lasts as long as they do together, whatever the length of its
        // samples.
        shown = 0;
        for (const Mpeg4Edit &edit : edits)
            shown += static_cast<qint64>(edit.duration);
    }
    setTrackDuration(track, static_cast<quint64>(shown));
    // The movie only grows here; another track may still need its present length.
    if (static_cast<quint64>(shown) > movieDuration(movie))
        setMovieDuration(movie, static_cast<quint64>(shown));
}

std::vector<Mpeg4Edit> editsOf(const Box &track) {
    std::vector<Mpeg4Edit> edits;
    const Box *list = track.find("edts.elst");
    if (!list)
        return edits;
    BigEndianReader reader(list->content);
    reader.skip(4);
    quint32 count = reader.u32();
    bool isWide = list->version() == 1;
    // The claimed count is bounded by the bytes left, at 12 bytes for an edit or 20 in the wide
    // form.
    while (count-- > 0 && reader.left() >= (isWide ? 20 : 12)) {
        Mpeg4Edit edit;
        edit.duration = isWide ? reader.u64() : reader.u32();
        // Going through qint32 keeps the sign, so 0xffffffff in a narrow list reads as -1, just as
        // its wide counterpart does.
        edit.mediaStart = isWide ? static_cast<qint64>(reader.u64()) : static_cast<qint32>(reader.u32());
        edit.isDwell = reader.u32() == 0;
        edits.push_back(edit);
    }
    return edits;
}

void setEdits(Box &track, const std::vector<Mpeg4Edit> &edits) {
    // The old list always goes first, so passing no edits removes the box altogether.
    track.removeChildren(fourCharCode("edts"));
    if (edits.empty())
        return;
    // One large value makes all rows wide. A start of -1 doesn't, as it fits into 32 bits.
    bool isWide = std::any_of(edits.begin(), edits.end(),
        [](const Mpeg4Edit &edit) { return edit.duration > UINT32_MAX || edit.mediaStart > INT32_MAX; });
    BigEndianWriter content;
    content.u32(isWide ? 0x01000000 : 0).u32(static_cast<quint32>(edits.size()));
    for (const Mpeg4Edit &edit : edits) {
        if (isWide)
            content.u64(edit.duration).u64(static_cast<quint64>(edit.mediaStart));
        else
            content.u32(static_cast<quint32>(edit.duration)).u32(static_cast<quint32>(edit.mediaStart));
        // The rate is a 16.16 fixed-point number: 0x10000 is normal speed, and 0 holds the
        // picture.
        content.u32(edit.isDwell ? 0 : 0x10000);
    }
    Box list{.type = fourCharCode("edts"), .children = {{.type = fourCharCode("elst"), .content = content}}};
    // Right behind the track header, where every reader looks for it.
    auto header = std::find_if(track.children.begin(), track.children.end(),
        [](const Box &child) { return child.type == fourCharCode("tkhd"); });
    // Without a track header the list goes to the end.
    track.children.insert(header == track.children.end() ? header : header + 1, std::move(list));
}

quint32 addTrack(Box &movie, BoxType type, quint32 timescale, const Box &mediaHeader,
    const Box &sampleDescription, QSize size) {
    std::set<quint32> taken;
    for (const Box *track : tracksOf(movie))
        taken.insert(trackIDOf(*track));
    // One more than the highest identifier, or 1 in a movie without tracks. If the highest is
    // 4294967295 the sum wraps to 0, and the loop looks for the lowest free one: with 1, 2 and
    // 4294967295 taken, that is 3.
    quint32 trackID = taken.empty() ? 1 : *taken.rbegin() + 1;
    for (quint32 free = 1; trackID == 0; ++free)
        trackID = taken.contains(free) ? 0 : free;

    Box track{.type = fourCharCode("trak")};
    // All durations begin at 0 and the header in version 0; setTrackSamples fills them in later.
    // Only sound gets a volume, 0x100 being 1.0 in 8.8 fixed point.
    track.children.push_back(fullBox("tkhd",
        BigEndianWriter()
            .zeros(8)
            .u32(trackID)
            .zeros(20)
            .u16(type == fourCharCode("soun") ? 0x100 : 0)
            .zeros(2)
            .bytes(unityMatrix())
            .u32(quint32(size.width()) << 16)
            .u32(quint32(size.height()) << 16),
        inMovieAndEnabled));
    Box media{.type = fourCharCode("mdia")};
    media.children.push_back(fullBox(
        "mdhd", BigEndianWriter().zeros(8).u32(timescale).zeros(4).u16(undeterminedLanguage).zeros(2)));
    media.children.push_back(fullBox("hdlr", BigEndianWriter().zeros(4).u32(type).zeros(13)));
    Box information{.type = fourCharCode("minf"), .children = {mediaHeader}};
    // Flag 1 says that the media is in this file, which is what isSelfContained looks for.
    QByteArray thisFile = fullBox("url ", {}, 1).toBytes();
    information.children.push_back({.type = fourCharCode("dinf"),
        .children = {fullBox("dref", BigEndianWriter().u32(1).bytes(thisFile))}});
    information.children.push_back({.type = fourCharCode("stbl"),
        .children = {{.type = fourCharCode("stsd"),
            .content = BigEndianWriter().u32(0).u32(1),
            .children = {sampleDescription}}}});
    // Gives the new track its tables of times, chunks, sizes and offsets with no rows, so that it
    // is complete before the first sample arrives.
    writeSamples(information.children.back(), {});
    media.children.push_back(std::move(information));
    track.children.push_back(std::move(media));

    // Tracks stand together, before the user's data.
    auto position = movie.children.end();
    for (auto child = movie.children.begin(); child != movie.children.end(); ++child) {
        if (child->type == fourCharCode("trak"))
            position = child + 1;
    }
    movie.children.insert(position, std::move(track));
    // The last four bytes of "mvhd" hold the next track identifier, so counting from the end suits
    // both versions. At the highest value it stays there instead of wrapping to 0.
    if (Box *header = movie.find("mvhd"); header && header->content.size() >= 4)
        header->setU32At(header->content.size() - 4, trackID == UINT32_MAX ? trackID : trackID + 1);
    return trackID;
}

bool removeTrack(Box &movie, quint32 trackID) {
    bool found = std::erase_if(movie.children, [&](const Box &child) {
        return child.type == fourCharCode("trak") && trackIDOf(child) == trackID;
    }) > 0;
    for (Box *track : tracksOf(movie)) {
        const Box *references = track->find("tref");
        // The types are collected first, because removeReference can erase the very lists, and the
        // box around them, that a direct loop would be walking through.
        std::vector<BoxType> types;
        for (const Box &list : references ? references->children : std::vector<Box>())
            types.push_back(list.type);
        for (BoxType type : types)
            removeReference(*track, type, trackID);
    }
    return found;
}

std::vector<quint32> referencesOf(const Box &track, BoxType type) {
    std::vector<quint32> ids;
    const Box *references = track.find("tref");
    if (!references)
        return ids;
    // Several lists of the same type are read as one, in their order.
    for (const Box &list : references->children) {
        BigEndianReader reader(list.content);
        while (list.type == type && reader.left() >= 4)
            ids.push_back(reader.u32());
    }
    return ids;
}

void addReference(Box &track, BoxType type, quint32 trackID) {
    Box &references = track.findOrAdd("tref");
    auto list = std::find_if(references.children.begin(), references.children.end(),
        [type](const Box &child) { return child.type == type; });
    // insert() answers the place of the new list, so `list` is valid below in either case.
    if (list == references.children.end())
        list = references.children.insert(list, {.type = type});
    list->content += BigEndianWriter().u32(trackID).result();
}

void removeReference(Box &track, BoxType type, quint32 trackID) {
    Box *references = track.find("tref");
    if (!references)
        return;
    for (Box &list : references->children) {
        if (list.type != type)
            continue;
        BigEndianWriter kept;
        BigEndianReader reader(list.content);
        while (reader.left() >= 4) {
            // Drops every occurrence of the identifier and keeps the others in their order.
            if (quint32 id = reader.u32(); id != trackID)
                kept.u32(id);
        }
        list.content = kept;
    }
    // Lists without identifiers go, and then "tref" itself once it has no lists left, so no empty
    // boxes remain.
    std::erase_if(references->children, [](const Box &list) { return list.content.isEmpty(); });
    if (references->children.empty())
        track.removeChildren(fourCharCode("tref"));
}
