#include "InHouseLibrary/Foundation/Values/KTNSNumberFormatter.h"
#include "Platform/Kernel/Format.h"
#include "SonveraShared/Bookmarks/BookmarkList.h"
#include "SonveraShared/Transcription/SVTranscription.h"

#include <QLocale>
#include <QRegularExpression>

#include <cmath>

namespace {
/// The digits at the start, with their sign; 0 without any.
double leadingInteger(QStringView text) {
    static const QRegularExpression pattern(u"^\\s*([+-]?\\d+)"_s);
    return pattern.match(text.toString()).captured(1).toDouble();
}

/// "1:02:03.5" as seconds. The point may be another separator.
double positionIn(const QString &time) {
    QStringList fields = time.split(u':');
    static const QRegularExpression point(u"[.,٫]"_s);
    QStringList seconds = fields.takeLast().split(point);
    double position = 0;
    for (const QString &field : fields)
        position = position * 60 + leadingInteger(field);
    position = position * 60 + leadingInteger(seconds.first());
    if (seconds.size() > 1)
        position += leadingInteger(seconds.last()) / std::pow(10, seconds.last().size());
    return position;
}

Bookmark::Pointer bookmarkInLine(const QString &line) {
    // Spreadsheets put a tab between two columns.
    static const QRegularExpression blank(u" |(?<!^)\t"_s);
    const qsizetype space = line.indexOf(blank);
    QString time = space < 0 ? line : line.first(space);
    if (time.isEmpty())
        return nullptr;
    // Who writes no time has written text.
    if (std::none_of(time.begin(), time.end(), [](QChar letter) { return letter.isDigit(); }))
        return Bookmark::bookmarkWithPosition(0, line);
    QString text = space < 0 ? QString() : line.sliced(space + 1);
    return Bookmark::bookmarkWithPosition(positionIn(time), text.isEmpty() ? QString() : text);
}

QStringList linesOf(const BookmarkList &list, bool withMilliseconds) {
    QStringList lines;
    for (const auto &bookmark : list.bookmarks())
        lines.append(bookmark->HTMLDescriptionIncludingMilliseconds(withMilliseconds));
    return lines;
}
} // namespace

QString inOneLine(const QString &text) {
    static const QRegularExpression lineBreak(u"\r\n|[\n\r\\x{2028}\\x{2029}]"_s);
    return QString(text).replace(lineBreak, u" "_s);
}

QString Bookmark::HTMLDescriptionIncludingMilliseconds(bool withMilliseconds) const {
    QString line = KTNSNumberFormatter::stringFromTimeInterval(position());
    qint64 milliseconds = std::abs(wholeMilliseconds(position()) % 1000);
    if (withMilliseconds && milliseconds > 0) {
        // Others are read back by hardly any program.
        const QString point = QLocale().decimalPoint() == u"," ? u","_s : u"."_s;
        line = format("%@%@%03d", line, point, milliseconds);
    }
    return m_text.isNull() ? line : line + u' ' + inOneLine(m_text);
}

QString BookmarkList::HTMLDescriptionIncludingMilliseconds(bool withMilliseconds) const {
    return linesOf(*this, withMilliseconds).join(u"<br/>"_s);
}

QString BookmarkList::textRepresentationIncludingMilliseconds(bool withMilliseconds) const {
    return linesOf(*this, withMilliseconds).join(u'\n');
}

BookmarkList::Pointer BookmarkList::bookmarkListWithTextRepresentation(const QString &text) {
    for (const char16_t *start : {u"WEBVTT", u" WEBVTT", u"\nWEBVTT"}) {
        if (text.startsWith(QStringView(start)))
            return bookmarkListWithVTT(text);
    }
    QList<Bookmark::Pointer> bookmarks;
    for (QString line : text.split(u'\n')) {
        if (line.endsWith(u'\r'))
            line.chop(1);
        if (auto bookmark = bookmarkInLine(line))
            bookmarks.append(bookmark);
    }
    return listWithBookmarks(bookmarks);
}

QString BookmarkList::VTTStringForDuration(double duration) const {
    QList<SVTranscriptionSegment> segments;
    const auto list = bookmarks();
    for (qsizetype i = 0; i < list.size(); ++i) {
        double end = i + 1 < list.size() ? list[i + 1]->position() : duration;
        segments.append({list[i]->position(), end - list[i]->position(), list[i]->text()});
    }
    return SVTranscription(segments).VTTString();
}

BookmarkList::Pointer BookmarkList::bookmarkListWithVTT(const QString &text) {
    QList<Bookmark::Pointer> bookmarks;
    for (const SVTranscriptionSegment &segment : SVTranscription::transcriptionForVTTString(text).segments())
        bookmarks.append(Bookmark::bookmarkWithPosition(segment.timestamp, segment.substring));
    return listWithBookmarks(bookmarks);
}
