#include "MPEG4/ChapterList.h"

#include "MPEG4/TextTrack.h"
#include "MPEG4/Track.h"
#include "Platform/Formats/BigEndian.h"
#include "Platform/Kernel/SystemLog.h"

#include <set>

namespace {
// Nero's list counts in 100 ns.
constexpr quint64 neroUnitsPerMillisecond = 10'000;
constexpr qsizetype longestNeroTitle = 255;

bool isMediaTrack(const Box &track) {
    BoxType type = trackTypeOf(track);
    return type == fourCharCode("soun") || type == fourCharCode("vide");
}

/// 0 when there is none.
quint32 firstMediaTrackID(const Box &movie) {
    for (const Box *track : tracksOf(movie)) {
        if (isMediaTrack(*track))
            return trackIDOf(*track);
    }
    return 0;
}

template <typename Fits>
quint32 findReferencedChapterTrack(const Box &movie, const Fits &fits) {
    std::set<quint32> referenced;
    for (const Box *track : tracksOf(movie)) {
        const auto ids = referencesOf(*track, fourCharCode("chap"));
        referenced.insert(ids.begin(), ids.end());
    }
    for (const Box *track : tracksOf(movie)) {
        if (fits(*track) && referenced.contains(trackIDOf(*track)))
            return trackIDOf(*track);
    }
    return 0;
}

quint64 toMilliseconds(quint64 units, quint32 timescale) {
    return timescale ? static_cast<quint64>(static_cast<long double>(units) * 1000 / timescale) : 0;
}

void warn(const char *function, const Mpeg4Document &document, const char *message) {
    systemLog("%s: \"%@\": %s", function, document.path(), message);
}

std::vector<MP4Chapter_s> readNeroChapters(const Mpeg4Document &document, const Box &box) {
    BigEndianReader reader(box.content);
    reader.skip(4);
    quint32 count = 0;
    if (box.version() == 0) {
        count = reader.u8();
    } else {
        reader.skip(1);
        count = reader.u32();
    }
    if (!reader.ok() || count == 0) {
        warn("GetChapters", document,
            reader.ok() ? "No Nero chapters available" : "Nero chapter count does not exist");
        return {};
    }
    std::vector<quint64> starts;
    std::vector<MP4Chapter_s> chapters;
    while (count-- > 0 && reader.left() > 0) {
        starts.push_back(reader.u64());
        chapters.push_back({0, reader.bytes(reader.u8()).toByteArray()});
        if (!reader.ok()) {
            warn("GetChapters", document, "List of Chapter titles does not exist");
            return {};
        }
    }
    if (chapters.empty())
        warn("GetChapters", document, "Nero chapter list does not exist");
    quint64 previousEnd = 0;
    for (size_t i = 0; i < chapters.size(); ++i) {
        quint64 end = i + 1 < chapters.size()
                          ? starts[i + 1] / neroUnitsPerMillisecond
                          : toMilliseconds(movieDuration(document.movie()), movieTimescale(document.movie()));
        chapters[i].duration = end > previousEnd ? end - previousEnd : 0;
        previousEnd = std::max(end, previousEnd);
    }
    return chapters;
}

void writeNeroChapters(Mpeg4Document &document, const std::vector<MP4Chapter_s> &chapters) {
    BigEndianWriter content;
    content.u32(0x01000000).u8(0).u32(static_cast<quint32>(chapters.size()));
    quint64 start = 0;
    for (const MP4Chapter_s &chapter : chapters) {
        QByteArray title = cutAtCharacter(chapter.title, longestNeroTitle);
        content.u64(start).u8(static_cast<quint8>(title.size())).bytes(title);
        start += chapter.duration * neroUnitsPerMillisecond;
    }
    document.movie().findOrAdd("udta.chpl").content = content;
}
} // namespace

MP4ChapterType MP4GetChapters(
    const Mpeg4Document *document, std::vector<MP4Chapter_s> *chapters, MP4ChapterType type) {
    chapters->clear();
    if (!document)
        return MP4ChapterTypeNone;
    if (type == MP4ChapterTypeAny || type == MP4ChapterTypeQt) {
        quint32 trackID = MP4FindChapterTrack(document);
        const Box *track = trackWithID(document->movie(), trackID);
        for (const MP4TextSample &sample : MP4ReadTextSamples(*document, trackID))
            chapters->push_back({toMilliseconds(sample.duration, trackTimescale(*track)), sample.text});
        if (!chapters->empty())
            return MP4ChapterTypeQt;
    }
    if (type == MP4ChapterTypeAny || type == MP4ChapterTypeNero) {
        if (const Box *box = document->movie().find("udta.chpl"))
            *chapters = readNeroChapters(*document, *box);
        if (!chapters->empty())
            return MP4ChapterTypeNero;
    }
    return MP4ChapterTypeNone;
}

MP4ChapterType MP4SetChapters(
    Mpeg4Document *document, const std::vector<MP4Chapter_s> &chapters, MP4ChapterType type) {
    if (!document)
        return MP4ChapterTypeNone;
    MP4DeleteChapters(document, type);
    MP4ChapterType written = MP4ChapterTypeNone;
    if (type == MP4ChapterTypeAny || type == MP4ChapterTypeNero) {
        writeNeroChapters(*document, chapters);
        written = MP4ChapterTypeNero;
    }
    if (type == MP4ChapterTypeAny || type == MP4ChapterTypeQt) {
        quint32 mediaTrackID = firstMediaTrackID(document->movie());
        if (mediaTrackID == 0)
            return written;
        quint32 trackID = MP4AddChapterTextTrack(*document, mediaTrackID);
        std::vector<MP4TextSample> samples;
        for (const MP4Chapter_s &chapter : chapters)
            samples.push_back({.duration = chapter.duration, .text = chapter.title});
        MP4AddTextSamples(*document, trackID, samples);
        written = type;
    }
    return written;
}

MP4ChapterType MP4ConvertChapters(Mpeg4Document *document, MP4ChapterType type) {
    if (!document || (type != MP4ChapterTypeQt && type != MP4ChapterTypeNero))
        return MP4ChapterTypeNone;
    bool fromNero = type == MP4ChapterTypeQt;
    std::vector<MP4Chapter_s> chapters;
    if (!MP4GetChapters(document, &chapters, fromNero ? MP4ChapterTypeNero : MP4ChapterTypeQt)) {
        warn("ConvertChapters", *document,
            fromNero ? "Could not find Nero chapter markers" : "Could not find QuickTime chapter markers");
        return MP4ChapterTypeNone;
    }
    MP4SetChapters(document, chapters, type);
    return type;
}

MP4ChapterType MP4DeleteChapters(Mpeg4Document *document, MP4ChapterType type) {
    int deleted = MP4ChapterTypeNone;
    if (!document)
        return MP4ChapterTypeNone;
    if (type == MP4ChapterTypeAny || type == MP4ChapterTypeNero) {
        Box *userData = document->movie().find("udta");
        if (userData && userData->removeChildren(fourCharCode("chpl")))
            deleted = MP4ChapterTypeNero;
    }
    if (type == MP4ChapterTypeAny || type == MP4ChapterTypeQt) {
        while (quint32 trackID = MP4FindChapterTrack(document)) {
            removeTrack(document->movie(), trackID);
            deleted = deleted == MP4ChapterTypeNero ? MP4ChapterTypeAny : MP4ChapterTypeQt;
        }
        // References that lead to no chapters make players look for them in vain. Pictures have their own.
        for (Box *track : tracksOf(document->movie())) {
            for (quint32 trackID : referencesOf(*track, fourCharCode("chap"))) {
                const Box *target = trackWithID(document->movie(), trackID);
                if (!target || sampleFormatOf(*target) != fourCharCode("jpeg"))
                    removeReference(*track, fourCharCode("chap"), trackID);
            }
        }
    }
    return static_cast<MP4ChapterType>(deleted);
}

bool MP4AddChapter(
    Mpeg4Document *document, quint32 chapterTrackID, quint64 duration, const QByteArray &title) {
    const Box *track = document ? trackWithID(document->movie(), chapterTrackID) : nullptr;
    if (!track || !sampleTableOf(*track)) {
        systemLog("AddChapter: No chapter track given");
        return false;
    }
    QByteArray text = title;
    if (text.isNull())
        text =
            "Chapter " + QByteArray::number(sampleCount(*sampleTableOf(*track)) + 1).rightJustified(3, '0');
    return MP4AddTextSamples(*document, chapterTrackID, {{.duration = duration, .text = text}});
}

quint32 MP4FindChapterTrack(const Mpeg4Document *document) {
    if (!document)
        return 0;
    return findReferencedChapterTrack(
        document->movie(), [](const Box &track) { return trackTypeOf(track) == fourCharCode("text"); });
}

quint32 MP4FindChapterImageTrack(const Mpeg4Document *document) {
    if (!document)
        return 0;
    return findReferencedChapterTrack(
        document->movie(), [](const Box &track) { return sampleFormatOf(track) == fourCharCode("jpeg"); });
}

bool MP4DeleteChapterImageTrack(Mpeg4Document *document) {
    if (!document)
        return false;
    if (quint32 trackID = MP4FindChapterImageTrack(document))
        removeTrack(document->movie(), trackID);
    return true;
}

quint32 MP4AddChapterImageTrack(Mpeg4Document *document, QSize size) {
    if (!MP4DeleteChapterImageTrack(document))
        return 0;
    Box &movie = document->movie();
    const Box *titles = trackWithID(movie, MP4FindChapterTrack(document));
    quint32 referencingID = 0;
    bool hasVideo = false;
    for (const Box *track : tracksOf(movie)) {
        // Players read the references of one track alone.
        const auto chapters = referencesOf(*track, fourCharCode("chap"));
        if (titles && std::count(chapters.begin(), chapters.end(), trackIDOf(*titles)))
            referencingID = trackIDOf(*track);
        hasVideo |= trackTypeOf(*track) == fourCharCode("vide");
    }
    if (!titles || referencingID == 0)
        return 0;

    Box mediaHeader{.type = fourCharCode("vmhd"), .content = BigEndianWriter().u32(1).zeros(8)};
    // 72 dots in an inch, one picture in a sample, no compressor name, 24 bits of colour, no colour table.
    Box description{.type = fourCharCode("jpeg"),
        .content = BigEndianWriter()
                       .zeros(6)
                       .u16(1)
                       .zeros(16)
                       .u16(static_cast<quint16>(size.width()))
                       .u16(static_cast<quint16>(size.height()))
                       .u32(72 << 16)
                       .u32(72 << 16)
                       .zeros(4)
                       .u16(1)
                       .zeros(32)
                       .u16(24)
                       .u16(0xffff)};
    quint32 trackID =
        addTrack(movie, fourCharCode("vide"), trackTimescale(*titles), mediaHeader, description, size);
    Box &track = *trackWithID(movie, trackID);
    // Behind a real video it must not be shown by itself.
    setTrackFlags(track, hasVideo ? 2 : 3);
    if (hasVideo)
        setTrackLayer(track, 1);
    addReference(*trackWithID(movie, referencingID), fourCharCode("chap"), trackID);
    return trackID;
}

bool MP4ActivateChapterTrack(Mpeg4Document *document, quint32 trackID) {
    Box *track = document ? trackWithID(document->movie(), firstMediaTrackID(document->movie())) : nullptr;
    if (!track || trackIDOf(*track) == 0)
        return false;
    addReference(*track, fourCharCode("chap"), trackID);
    return true;
}

bool MP4SetDuration(Mpeg4Document *document, quint64 duration) {
    if (!document)
        return false;
    setMovieDuration(document->movie(), duration);
    return true;
}

bool MP4CopyTrackEditsToTrack(Mpeg4Document *document, quint32 sourceTrackID, quint32 destinationTrackID) {
    const Box *source = document ? trackWithID(document->movie(), sourceTrackID) : nullptr;
    Box *destination = document ? trackWithID(document->movie(), destinationTrackID) : nullptr;
    if (!source || !destination)
        return false;
    auto edits = editsOf(*source);
    if (edits.empty()) {
        const auto samples = document->samplesOf(*destination);
        qint64 start = samples && !samples->empty() ? samples->front().renderingOffset : 0;
        edits = editsOf(*destination);
        edits.push_back({trackDuration(*source), start, false});
        setEdits(*destination, edits);
        return true;
    }
    quint64 duration = 0;
    for (const Mpeg4Edit &edit : edits)
        duration += edit.duration;
    setEdits(*destination, edits);
    setTrackDuration(*destination, duration);
    return true;
}

std::optional<MP4SampleData> MP4ReadSampleData(
    const Mpeg4Document *document, quint32 trackID, quint32 sampleID) {
    const Box *track = document ? trackWithID(document->movie(), trackID) : nullptr;
    const auto samples = track ? document->samplesOf(*track) : std::nullopt;
    const char *problem = !samples                     ? "no such track"
                          : sampleID == 0              ? "sample id can't be zero"
                          : sampleID > samples->size() ? "no such sample"
                          : !isSelfContained(*track)   ? "sample is located in an inaccessible file"
                                                       : nullptr;
    if (problem) {
        systemLog("MP4ReadSampleData: %s", problem);
        return {};
    }
    const Mpeg4Sample &sample = (*samples)[sampleID - 1];
    MP4SampleData data{document->readMedia(sample.offset, sample.size), 0, sample.duration,
        sample.renderingOffset, sample.isSync};
    if (data.bytes.isNull())
        return {};
    for (quint32 i = 0; i + 1 < sampleID; ++i)
        data.start += (*samples)[i].duration;
    return data;
}
