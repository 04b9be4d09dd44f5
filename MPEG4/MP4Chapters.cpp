#include "MPEG4/ChapterList.h"
#include "MPEG4/MP4File.h"
#include "MPEG4/MP4Subtitle.h"
#include "MPEG4/TextTrack.h"
#include "MPEG4/Track.h"
#include "Platform/Formats/ForeignPicture.h"
#include "Platform/Kernel/SystemLog.h"

#include <QImage>

namespace {
// The title that fills the time before the first chapter, and the text of a gap between subtitles.
const QByteArray nothing = " ";
constexpr qsizetype longestText = 0xffff;
// With the bookmark that becomes of it, in the list, in the store and on the screen.
constexpr quint64 chapterCost = 4096;

quint64 toMilliseconds(double seconds) {
    return seconds > 0 ? static_cast<quint64>(seconds * 1000 + 0.5) : 0;
}

/// Other programs also write Latin-1.
QString textOf(const QByteArray &bytes) {
    return bytes.isValidUtf8() ? QString::fromUtf8(bytes) : QString::fromLatin1(bytes);
}

/// That of its samples, in the movie's timescale.
quint64 playedDuration(const Box &movie, const Box &track) {
    const quint64 duration = sampleTableOf(track) ? durationOfSamples(*sampleTableOf(track)) : 0;
    const quint32 timescale = std::max<quint32>(trackTimescale(track), 1);
    return static_cast<quint64>(static_cast<long double>(duration) * movieTimescale(movie) / timescale);
}

/// In the movie's timescale.
quint64 longestTrackOf(const Box &movie) {
    quint64 longest = 0;
    for (const Box *track : tracksOf(movie)) {
        const quint64 duration = trackDuration(*track);
        longest = std::max(longest, duration ? duration : playedDuration(movie, *track));
    }
    return longest ? longest : movieDuration(movie);
}

/// Whole ones, so that texts of this length don't reach behind the end.
quint64 millisecondsOf(const Box &movie, quint64 duration) {
    quint32 timescale = movieTimescale(movie);
    return timescale ? static_cast<quint64>(static_cast<long double>(duration) * 1000 / timescale) : 0;
}

/// Texts and pictures behind the end of the sound stay in the file, but with them every player would take the
/// memo for longer than it is.
void endAt(Box &movie, quint64 end) {
    for (Box *track : tracksOf(movie)) {
        if (end == 0 || trackDuration(*track) <= end)
            continue;
        setEdits(*track, {{.duration = end}});
        setTrackDuration(*track, end);
    }
    setMovieDuration(movie, end);
}

QByteArray fittingTitle(const QString &title) {
    QByteArray text = title.toUtf8();
    QByteArray fitting = cutAtCharacter(text, longestText);
    if (fitting.size() < text.size()) {
        systemLog("WARNING: Shortening text to first %d characters. Losing:\n%@", longestText,
            QString::fromUtf8(text.sliced(fitting.size())));
    }
    return fitting;
}

/// Whole milliseconds from one rounded position to the next, so that a long list doesn't drift.
std::vector<MP4Chapter_s> chapterListOf(const QList<MP4Chapter> &chapters, quint64 total) {
    std::vector<MP4Chapter_s> list;
    if (chapters.front().position > 0)
        list.push_back({toMilliseconds(chapters.front().position), nothing});
    for (qsizetype i = 0; i < chapters.size(); ++i) {
        quint64 start = toMilliseconds(chapters[i].position);
        quint64 end = i + 1 < chapters.size() ? toMilliseconds(chapters[i + 1].position) : total;
        list.push_back({end > start ? end - start : 0, fittingTitle(chapters[i].title)});
        // It would be taken for what precedes the chapters.
        if (list.back().title == nothing)
            list.back().title.clear();
    }
    return list;
}

/// The pieces of a text that fit into samples: as many characters and as many bytes as their length can say.
/// They end after a blank, where there is one: readers put one between two words.
QList<QByteArray> piecesOf(const QString &text) {
    QList<QByteArray> pieces;
    qsizetype start = 0;
    do {
        qsizetype length = std::min(text.size() - start, longestText);
        QByteArray piece;
        for (;;) {
            if (start + length < text.size() && text[start + length].isLowSurrogate())
                --length;
            piece = QStringView(text).sliced(start, length).toUtf8();
            if (piece.size() <= longestText)
                break;
            length = length * longestText / piece.size();
        }
        if (start + length < text.size()) {
            const QStringView fitting = QStringView(text).sliced(start, length);
            const auto blank =
                std::find_if(fitting.rbegin(), fitting.rend(), [](QChar c) { return c.isSpace(); });
            if (blank != fitting.rend()) {
                length = fitting.rend() - blank;
                piece = fitting.first(length).toUtf8();
            }
        }
        pieces.append(piece);
        start += length;
    } while (start < text.size());
    return pieces;
}
} // namespace

QByteArray MP4File::defaultImageDataForSize(QSize size) {
    QImage image(size, QImage::Format_RGB32);
    if (image.isNull())
        return {};
    image.fill(QColor::fromRgbF(0.5f, 0.5f, 0.5f));
    return jpegOf(image);
}

QByteArray MP4File::chapterPictureOf(const QByteArray &picture) {
    return picture.startsWith("\xff\xd8") ? picture : jpegOf(pictureIn(picture));
}

std::optional<QList<MP4Chapter>> MP4File::chapters() const {
    std::vector<MP4Chapter_s> list;
    if (MP4GetChapters(&m_document, &list, MP4ChapterTypeAny) == MP4ChapterTypeNone)
        return {};
    if (!m_document.budget().take(list.size(), chapterCost)) {
        m_document.refuse();
        return {};
    }
    QList<MP4Chapter> chapters;
    quint64 start = 0;
    for (const MP4Chapter_s &entry : list) {
        if (start > 0 || entry.title != nothing || !chapters.isEmpty())
            chapters.append({static_cast<double>(start) / 1000, textOf(entry.title), {}});
        start += entry.duration;
    }
    const Box *pictures = trackWithID(m_document.movie(), MP4FindChapterImageTrack(&m_document));
    auto samples = pictures ? m_document.samplesOf(*pictures) : std::nullopt;
    if (!samples || !isSelfContained(*pictures))
        return chapters;
    auto placeholders = static_cast<qsizetype>(list.size()) - chapters.size();
    // Many chapters may show one picture, which is kept once.
    QHash<quint64, QByteArray> pictureAt;
    for (size_t i = 0; i < samples->size() && i < list.size(); ++i) {
        const Mpeg4Sample &sample = (*samples)[i];
        qsizetype chapter = static_cast<qsizetype>(i) - placeholders;
        // The other samples hold the plain picture.
        if (!sample.isSync || chapter < 0 || chapter >= chapters.size())
            continue;
        QByteArray &data = pictureAt[sample.offset];
        if (data.isNull() || quint64(data.size()) != sample.size) {
            if (!m_document.budget().take(1, sample.size)) {
                m_document.refuse();
                return {};
            }
            data = m_document.readMedia(sample.offset, sample.size);
        }
        if (data.isNull())
            break;
        chapters[chapter].imageData = data;
    }
    return chapters;
}

bool MP4File::setChapters(const QList<MP4Chapter> &chapters) {
    setChanged();
    MP4DeleteChapterImageTrack(&m_document);
    // Other programs keep a second list, which would bring back what is deleted here.
    MP4DeleteChapters(&m_document, MP4ChapterTypeAny);
    Box &movie = m_document.movie();
    quint64 end = longestTrackOf(movie);
    bool isSet = chapters.isEmpty() || addChapters(chapters, millisecondsOf(movie, end));
    endAt(movie, end);
    return isSet;
}

bool MP4File::addChapters(const QList<MP4Chapter> &chapters, quint64 total) {
    auto list = chapterListOf(chapters, total);
    if (!MP4SetChapters(&m_document, list, MP4ChapterTypeQt))
        return false;
    QSize size(0, 0);
    for (const MP4Chapter &chapter : chapters) {
        if (!chapter.imageData.isEmpty())
            size = size.expandedTo(sizeOfPictureIn(chapter.imageData));
    }
    if (size.isEmpty())
        return true;
    quint32 trackID = MP4AddChapterImageTrack(&m_document, size);
    if (trackID == 0)
        return true;
    QByteArray plainPicture = defaultImageDataForSize(size);
    // Stored once, however many chapters show it.
    quint64 plainOffset = m_document.addMedia(plainPicture);
    std::vector<Mpeg4Sample> samples;
    auto add = [&](const QByteArray &picture, quint64 offset, bool isSync) {
        samples.push_back({.offset = offset,
            .size = static_cast<quint32>(picture.size()),
            .duration = static_cast<quint32>(list[samples.size()].duration),
            .isSync = isSync});
    };
    if (list.size() > static_cast<size_t>(chapters.size()))
        add(plainPicture, plainOffset, false);
    struct StoredPicture {
        QByteArray bytes;
        quint64 offset;
    };
    // Audiobooks show their cover with each of hundreds of chapters.
    QHash<QByteArray, StoredPicture> stored;
    for (const MP4Chapter &chapter : chapters) {
        if (chapter.imageData.isEmpty()) {
            add(plainPicture, plainOffset, false);
            continue;
        }
        auto picture = stored.constFind(chapter.imageData);
        if (picture == stored.cend()) {
            const QByteArray bytes = chapterPictureOf(chapter.imageData);
            picture = stored.insert(chapter.imageData, {bytes, m_document.addMedia(bytes)});
        }
        add(picture->bytes, picture->offset, true);
    }
    setTrackSamples(m_document.movie(), *trackWithID(m_document.movie(), trackID), samples);
    MP4CopyTrackEditsToTrack(&m_document, MP4FindChapterTrack(&m_document), trackID);
    return true;
}

MP4Subtitle MP4File::subtitle() const {
    quint32 trackID = firstSubtitleTrack();
    const Box *track = trackWithID(m_document.movie(), trackID);
    auto samples = MP4ReadTextSamples(m_document, trackID);
    if (samples.empty() || trackTimescale(*track) == 0)
        return {};
    double timescale = trackTimescale(*track);
    QList<MP4SubtitleSegment> segments;
    for (const MP4TextSample &sample : samples) {
        if (sample.text == nothing)
            continue;
        segments.append({static_cast<double>(sample.start) / timescale,
            static_cast<double>(sample.duration) / timescale, textOf(sample.text)});
    }
    return MP4Subtitle(segments);
}

bool MP4File::setSubtitle(const MP4Subtitle &subtitle) {
    setChanged();
    Box &movie = m_document.movie();
    const quint32 former = firstSubtitleTrack();
    const auto formerPlace = std::find_if(movie.children.begin(), movie.children.end(),
                                 [=](const Box &child) {
                                     return child.type == fourCharCode("trak") && trackIDOf(child) == former;
                                 }) -
                             movie.children.begin();
    if (former)
        removeTrack(movie, former);
    quint64 end = longestTrackOf(movie);
    bool isSet = subtitle.segments().isEmpty() || addSubtitle(subtitle, millisecondsOf(movie, end));
    // Files of other programs may have more of them, in other languages. The first is the memo's.
    if (former && isSet && !subtitle.segments().isEmpty()) {
        auto added = movie.children.end();
        while ((--added)->type != fourCharCode("trak"))
            continue;
        std::rotate(movie.children.begin() + formerPlace, added, added + 1);
    }
    endAt(movie, end);
    return isSet;
}

bool MP4File::addSubtitle(const MP4Subtitle &subtitle, quint64 total) {
    const auto segments = subtitle.segments();
    quint64 written = 0;
    std::vector<MP4TextSample> samples;
    auto add = [&](const QByteArray &text, quint64 duration) {
        samples.push_back({.duration = duration, .text = text});
        written += duration;
    };
    for (qsizetype i = 0; i < segments.size(); ++i) {
        const MP4SubtitleSegment &segment = segments[i];
        if (quint64 start = toMilliseconds(segment.timestamp); start > written)
            add(nothing, start - written);
        double next = i + 1 < segments.size() ? segments[i + 1].timestamp : static_cast<double>(total) / 1000;
        // Words may be of sound that is still to come into the file.
        if (next <= segment.timestamp && i + 1 == segments.size())
            next = segment.timestamp + segment.duration;
        quint64 length = toMilliseconds(std::min(segment.duration, next - segment.timestamp));
        auto pieces = piecesOf(segment.substring);
        auto count = static_cast<quint64>(pieces.size());
        for (const QByteArray &piece : pieces)
            add(piece, count > length ? 1 : length / count);
    }
    if (total > written)
        add(nothing, total - written);
    return MP4AddTextSamples(m_document, MP4AddSubtitleTrack(m_document), samples);
}
