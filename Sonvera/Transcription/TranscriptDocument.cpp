#include "Sonvera/Transcription/TranscriptDocument.h"

#include "Platform/Interface/TextScale.h"
#include "SonveraShared/Transcription/SpokenPart.h"

#include <QSet>
#include <QTextBlock>
#include <QTextCursor>
#include <QTextDocument>

#include <algorithm>
#include <utility>

namespace {
constexpr int SegmentProperty = QTextFormat::UserProperty + 1;
/// Of a line end where the transcript has a blank: the segment that begins there. One that the user adds may
/// take it over, and comes second.
constexpr int BreakProperty = QTextFormat::UserProperty + 2;
/// Of the words behind it: whoever joins the two paragraphs leaves them apart.
constexpr int ParagraphProperty = QTextFormat::UserProperty + 3;

constexpr qsizetype ShortParagraph = 200, LongParagraph = 600, LongestParagraph = 2000;
/// In seconds. Whoever pauses for so long begins something new.
constexpr double LongPause = 2;
constexpr int LineHeight = 26, ParagraphSpacing = 12;

bool endsSentence(QStringView text) {
    while (!text.isEmpty() && QStringView(u"\"'”’»)]").contains(text.back()))
        text.chop(1);
    return !text.isEmpty() && QStringView(u".!?…。！？").contains(text.back());
}

QTextBlockFormat paragraphFormat() {
    QTextBlockFormat format;
    format.setLineHeight(LineHeight * std::max(1.0, Theme::textScale()), QTextBlockFormat::MinimumHeight);
    format.setBottomMargin(ParagraphSpacing);
    return format;
}

/// Whether the user has written all of a line.
bool isTyped(const QTextBlock &line, const QList<SVTranscriptionSegment> &segments) {
    for (auto it = line.begin(); !it.atEnd(); ++it) {
        const auto segment = segments.value(it.fragment().charFormat().intProperty(SegmentProperty));
        if (!spokenPartOf(it.fragment().text().trimmed(), segment.substring.trimmed()).isEmpty())
            return false;
    }
    return line.length() > 1;
}

/// Whether the line end is the transcript's now that only the screen had there.
bool isKept(const QTextBlock &line, const QList<SVTranscriptionSegment> &segments) {
    const QString speaker = speakerIn(line.text());
    const auto words = segments.value(line.charFormat().intProperty(BreakProperty)).substring;
    return (!speaker.isEmpty() && speakerIn(words) != speaker) || isTyped(line, segments) ||
           isTyped(line.previous(), segments);
}
} // namespace

void appendTranscription(
    QTextDocument &document, const SVTranscription &transcription, qsizetype firstSegment) {
    const SegmentedText joined = SVTranscription::attributedStringForTranscription(transcription);
    const QStringView text(joined.text);
    document.setUndoRedoEnabled(false);
    QTextCursor cursor(&document);
    cursor.movePosition(QTextCursor::End);
    cursor.beginEditBlock();
    if (document.isEmpty())
        cursor.setBlockFormat(paragraphFormat());
    qsizetype length = cursor.positionInBlock();
    const auto segments = transcription.segments();
    double spokenUntil = 0;
    for (const SegmentedText::Run &run : joined.runs) {
        const SVTranscriptionSegment &segment = segments[run.segment];
        const double pause =
            segment.timestamp - std::exchange(spokenUntil, segment.timestamp + segment.duration);
        if (run.segment < firstSegment)
            continue;
        QStringView words = text.sliced(run.start, run.length);
        QTextCharFormat format;
        format.setProperty(SegmentProperty, int(run.segment));
        const bool isParagraphOver = length >= LongestParagraph ||
                                     (length >= ShortParagraph && pause >= LongPause) ||
                                     (length >= LongParagraph && endsSentence(text.first(run.start)));
        if (words.front() == u' ' && isParagraphOver) {
            QTextCharFormat lineEnd = format;
            lineEnd.setProperty(BreakProperty, int(run.segment));
            cursor.insertBlock(paragraphFormat(), lineEnd);
            format.setProperty(ParagraphProperty, true);
            words = words.sliced(1);
            length = 0;
        }
        cursor.insertText(words.toString(), format);
        length += words.size();
        if (const qsizetype lineEnd = words.lastIndexOf(u'\n'); lineEnd >= 0)
            length = words.size() - (lineEnd + 1);
    }
    cursor.endEditBlock();
    document.setUndoRedoEnabled(true);
    document.setModified(false);
}

int placeOfWords(const QTextDocument &document, const SVTranscription &transcription, double seconds) {
    const auto segments = transcription.segments();
    for (QTextBlock block = document.begin(); block.isValid(); block = block.next()) {
        for (auto it = block.begin(); !it.atEnd(); ++it) {
            const QTextFragment words = it.fragment();
            const auto segment = segments.value(words.charFormat().intProperty(SegmentProperty));
            if (segment.timestamp + segment.duration > seconds)
                return words.position() + (words.text().front() == u' ' ? 1 : 0);
        }
    }
    return 0;
}

SegmentedText textOfTranscription(const QTextDocument &document, const SVTranscription &transcription) {
    const auto segments = transcription.segments();
    SegmentedText edited;
    const auto add = [&edited](const QString &text, const QTextCharFormat &format) {
        if (format.hasProperty(SegmentProperty))
            edited.runs.append({edited.text.size(), text.size(), format.intProperty(SegmentProperty)});
        edited.text += text;
    };
    QSet<int> breaks, paragraphs;
    for (QTextBlock block = document.begin(); block.isValid(); block = block.next()) {
        if (block.blockNumber() > 0) {
            const QTextCharFormat format = block.charFormat();
            const int segment = format.intProperty(BreakProperty);
            const bool isOurs = format.hasProperty(BreakProperty) && !breaks.contains(segment);
            if (isOurs)
                breaks.insert(segment);
            if (!isOurs || isKept(block, segments))
                add(u"\n"_s, format);
            else if (!edited.text.isEmpty() && !edited.text.back().isSpace())
                add(u" "_s, format);
        }
        for (auto it = block.begin(); !it.atEnd(); ++it) {
            const QString text = it.fragment().text().replace(QChar::LineSeparator, u'\n');
            const QTextCharFormat format = it.fragment().charFormat();
            const int segment = format.intProperty(SegmentProperty);
            if (format.hasProperty(ParagraphProperty) && !paragraphs.contains(segment)) {
                paragraphs.insert(segment);
                if (!edited.text.isEmpty() && !edited.text.back().isSpace() && !text.front().isSpace())
                    add(u" "_s, format);
            }
            add(text, format);
        }
    }
    return edited;
}
