#include "MPEG4/TextTrack.h"

#include "MPEG4/Track.h"
#include "Platform/Formats/BigEndian.h"

#include <QStringDecoder>

namespace {
constexpr quint32 millisecondsPerSecond = 1000;
constexpr qsizetype longestText = 0xffff;
// What becomes of a text in a memo, beside its letters.
constexpr quint64 textCost = 256;
// In the movie, its preview and its poster, but not enabled: players list the titles and don't draw them.
constexpr quint32 chapterTrackFlags = 14;

QByteArray textSample(const QByteArray &text) {
    QByteArray fitting = cutAtCharacter(text, longestText);
    // The value 256 stands for UTF-8.
    return BigEndianWriter()
        .u16(static_cast<quint16>(fitting.size()))
        .bytes(fitting)
        .u32(12)
        .u32(fourCharCode("encd"))
        .u32(256);
}

QByteArray textOf(const QByteArray &sample) {
    BigEndianReader reader(sample);
    qsizetype length = reader.u16();
    const QByteArray text = reader.bytes(std::min(length, reader.left())).toByteArray();
    // Other programs also write UTF-16, which begins with the order of its bytes.
    const bool isWide = text.startsWith("\xfe\xff") || text.startsWith("\xff\xfe");
    return isWide ? QString(QStringDecoder(QStringDecoder::Utf16)(text)).toUtf8() : text;
}

/// What both kinds of sample description begin with.
BigEndianWriter sampleDescription() {
    BigEndianWriter content;
    content.zeros(6).u16(1);
    return content;
}
} // namespace

QByteArray cutAtCharacter(const QByteArray &text, qsizetype size) {
    if (text.size() <= size)
        return text;
    while (size > 0 && (text[size] & 0xc0) == 0x80)
        --size;
    return text.first(size);
}

std::vector<MP4TextSample> MP4ReadTextSamples(const Mpeg4Document &document, quint32 trackID) {
    std::vector<MP4TextSample> texts;
    const Box *track = trackWithID(document.movie(), trackID);
    auto samples = track ? document.samplesOf(*track) : std::nullopt;
    if (!samples || !isSelfContained(*track))
        return texts;
    quint64 start = 0;
    for (const Mpeg4Sample &sample : *samples) {
        const quint64 size = std::min<quint64>(sample.size, longestText + 2);
        if (!document.budget().take(1, textCost + size)) {
            document.refuse();
            return {};
        }
        QByteArray bytes = document.readMedia(sample.offset, size);
        texts.push_back({start, sample.duration, bytes.isNull() ? bytes : textOf(bytes)});
        start += sample.duration;
    }
    return texts;
}

bool MP4AddTextSamples(Mpeg4Document &document, quint32 trackID, const std::vector<MP4TextSample> &texts) {
    Box *track = trackWithID(document.movie(), trackID);
    auto samples = track ? document.samplesOf(*track) : std::nullopt;
    if (!samples)
        return false;
    for (const MP4TextSample &text : texts) {
        QByteArray bytes = textSample(text.text);
        samples->push_back({.offset = document.addMedia(bytes),
            .size = static_cast<quint32>(bytes.size()),
            .duration = static_cast<quint32>(std::min<quint64>(text.duration, UINT32_MAX))});
    }
    setTrackSamples(document.movie(), *track, *samples);
    return true;
}

quint32 MP4AddSubtitleTrack(Mpeg4Document &document) {
    Box mediaHeader{.type = fourCharCode("nmhd"), .content = QByteArray(4, '\0')};
    // Display flags, justification, background, text box, a style with font 1, and the list of fonts: one,
    // unnamed.
    Box description{.type = fourCharCode("tx3g"),
        .content = sampleDescription()
                       .u32(0)
                       .u8(1)
                       .u8(0xff)
                       .zeros(4 + 8)
                       .zeros(4)
                       .u16(1)
                       .u8(0)
                       .u8(18)
                       .u32(0xffffffff)
                       .u32(13)
                       .u32(fourCharCode("ftab"))
                       .u16(1)
                       .u16(1)
                       .u8(0)};
    return addTrack(document.movie(), fourCharCode("sbtl"), millisecondsPerSecond, mediaHeader, description);
}

quint32 MP4AddChapterTextTrack(Mpeg4Document &document, quint32 referencingTrackID) {
    // A base header that copies with a neutral colour, and the unity matrix.
    Box mediaHeader{.type = fourCharCode("gmhd"),
        .children = {
            {.type = fourCharCode("gmin"),
                .content = BigEndianWriter().u32(0).u16(0x40).u16(0x8000).u16(0x8000).u16(0x8000).u32(0)},
            {.type = fourCharCode("text"), .content = unityMatrix()}}};
    // Display flags, justification, colours, text box, font and face, all plain, and a font name of no
    // letters.
    Box description{.type = fourCharCode("text"),
        .content = sampleDescription().u32(1).u32(1).zeros(6 + 8 + 8 + 2 + 2 + 1 + 2 + 6 + 1)};
    quint32 trackID =
        addTrack(document.movie(), fourCharCode("text"), millisecondsPerSecond, mediaHeader, description);
    setTrackFlags(*trackWithID(document.movie(), trackID), chapterTrackFlags);
    if (Box *referencing = trackWithID(document.movie(), referencingTrackID))
        addReference(*referencing, fourCharCode("chap"), trackID);
    return trackID;
}
