#include "Platform/Kernel/Format.h"
#include "SonveraShared/Transcription/SVTranscription.h"

#include <QRegularExpression>

namespace {
// What stands for an empty line of a text, since a real one ends the cue.
const QString emptyLine = u"<br/>"_s;
const QString arrow = u"-->"_s;

/// What WebVTT would take for its own.
QString escaped(QString text) {
    return text.replace(u'&', u"&amp;"_s).replace(u'<', u"&lt;"_s).replace(u'>', u"&gt;"_s);
}

/// Files of older versions hold the letters themselves, which stay as they are.
QString unescaped(QString text) {
    return text.replace(u"&nbsp;"_s, u"\u00a0"_s)
        .replace(u"&lt;"_s, u"<"_s)
        .replace(u"&gt;"_s, u">"_s)
        .replace(u"&amp;"_s, u"&"_s);
}

QString timeText(double seconds) {
    qint64 milliseconds = std::max<qint64>(wholeMilliseconds(seconds), 0);
    return format("%02d:%02d:%02d.%03d", milliseconds / 3'600'000, milliseconds / 60'000 % 60,
        milliseconds / 1000 % 60, milliseconds % 1000);
}

/// Hours may be missing. Anything that isn't a time reads 0.
double timeIn(const QString &text) {
    static const QRegularExpression pattern(
        u"^\\s*(?:(\\d+):)?(\\d+):(\\d+)(?:[.,](\\d{1,3})\\d*)?(?:\\s|$)"_s);
    auto match = pattern.match(text);
    if (!match.hasMatch())
        return 0;
    return match.capturedView(1).toDouble() * 3600 + match.capturedView(2).toDouble() * 60 +
           match.capturedView(3).toDouble() + match.captured(4).leftJustified(3, u'0').toDouble() / 1000;
}
} // namespace

QString SVTranscription::VTTString() const {
    QString text = u"WEBVTT\n\n"_s;
    for (const SVTranscriptionSegment &segment : segments()) {
        if (segment.substring.isEmpty())
            continue;
        QStringList lines = segment.substring.split(u'\n');
        for (QString &line : lines) {
            line = lines.size() > 1 && line.trimmed().isEmpty() ? emptyLine : escaped(line);
        }
        text += format("%@ --> %@\n", timeText(segment.timestamp),
                    timeText(segment.timestamp + segment.duration)) +
                lines.join(u'\n') + u"\n\n"_s;
    }
    return text;
}

SVTranscription SVTranscription::transcriptionForVTTString(const QString &text) {
    static const QRegularExpression lineBreak(u"\r\n|\n|\r"_s);
    QList<SVTranscriptionSegment> segments;
    bool isInCue = false;
    QStringList lines;
    auto finishCue = [&] {
        if (isInCue)
            segments.last().substring = lines.join(u'\n');
        isInCue = false;
        lines.clear();
    };
    for (const QString &line : text.split(lineBreak)) {
        QString trimmed = line.trimmed();
        if (isInCue && !trimmed.isEmpty()) {
            lines.append(trimmed == emptyLine ? QString() : unescaped(trimmed));
            continue;
        }
        finishCue();
        if (trimmed.count(arrow) != 1)
            continue;
        qsizetype middle = trimmed.indexOf(arrow);
        double start = timeIn(trimmed.first(middle));
        double end = timeIn(trimmed.sliced(middle + arrow.size()));
        segments.append({start, std::max(end - start, 0.0), {}});
        isInCue = true;
    }
    finishCue();
    return SVTranscription(segments);
}
