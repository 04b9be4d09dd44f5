#include "SonveraShared/Transcription/SVTranscription.h"

#include <QRegularExpression>
#include <QTextBoundaryFinder>

#include <algorithm>
#include <cmath>

namespace {
/// Where a segment of that text falls into two when this part of it was said. 0 or less: nowhere.
qsizetype placeBetweenWords(const QString &text, double part) {
    // Lines may also break between the letters of scripts that put no blanks between words.
    QTextBoundaryFinder words(QTextBoundaryFinder::Line, text);
    words.setPosition(qsizetype(std::ceil(double(text.size()) * part)));
    const qsizetype cut = words.isAtBoundary() ? words.position() : words.toNextBoundary();
    // Who speaks stays with the words that follow. The letters stand for the pause before these.
    for (const auto &unspoken : unspokenText().globalMatch(text))
        if (unspoken.capturedStart() < cut && cut <= unspoken.capturedEnd() && cut < text.size())
            return unspoken.capturedStart() > 0 ? unspoken.capturedStart() : unspoken.capturedEnd();
    return cut;
}
} // namespace

const QRegularExpression &unspokenText() {
    // Up to three words, none in small letters: "He said: " is spoken. Georgian has no others. No blank
    // follows a wide colon.
    static const QRegularExpression unspoken(
        uR"(\s*\n(?:\s*(?:(?:\p{Georgian}|[^\s\p{Ll}:：])[^\s:：]*\h+){0,2}(?:\p{Georgian}|[^\s\p{Ll}:：])[^\s:：]*(?::(?:\s+|$)|：\s*))?)"_s,
        QRegularExpression::UseUnicodePropertiesOption);
    return unspoken;
}

QString speakerIn(const QString &line) {
    return unspokenText().match(u'\n' + line).captured().trimmed();
}

bool isWithoutTimes(const SVTranscriptionSegment &segment) {
    constexpr double shortestWord = 0.005;
    return segment.duration < shortestWord && !segment.substring.isEmpty();
}

bool SVTranscription::hasTimes() const {
    const auto segments = this->segments();
    return std::ranges::any_of(segments,
        [](const auto &segment) { return !segment.substring.isEmpty() && !isWithoutTimes(segment); });
}

double SVTranscription::duration() const {
    return segments().isEmpty() ? 0 : segments().last().timestamp + segments().last().duration;
}

SegmentedText SVTranscription::attributedStringForTranscription(const SVTranscription &transcription) {
    return joinSegments(transcription.segments(), u' ');
}

SVTranscription SVTranscription::subtranscriptionToTimestamp(double timestamp) const {
    QList<SVTranscriptionSegment> kept;
    for (const SVTranscriptionSegment &segment : segments()) {
        if (segment.timestamp < timestamp)
            kept.append(segment);
    }
    double end = kept.isEmpty() ? 0 : kept.last().timestamp + kept.last().duration;
    if (end > timestamp)
        kept.last().duration = timestamp - kept.last().timestamp;
    else if (end < timestamp)
        kept.append({timestamp, 0, {}});
    return SVTranscription(kept);
}

SVTranscription SVTranscription::subtranscriptionFromTimestamp(double timestamp) const {
    QList<SVTranscriptionSegment> kept;
    for (SVTranscriptionSegment segment : segments()) {
        if (segment.timestamp < timestamp)
            continue;
        segment.timestamp -= timestamp;
        kept.append(segment);
    }
    return SVTranscription(kept);
}

SVTranscription SVTranscription::transcriptionBySplittingAtTimestamp(double timestamp) const {
    // Times are rounded, in files and by those who cut.
    constexpr double hardlyBegun = 0.03;
    if (isNull())
        return *this;
    QList<SVTranscriptionSegment> split;
    for (const SVTranscriptionSegment &segment : segments()) {
        split.append(segment);
        const double before = timestamp - segment.timestamp;
        if (before <= 0 || before >= segment.duration)
            continue;
        if (before < std::min(hardlyBegun, segment.duration / 2)) {
            split.last() = {timestamp, segment.duration - before, segment.substring};
            continue;
        }
        const QString &text = segment.substring;
        const qsizetype cut = placeBetweenWords(text, before / segment.duration);
        if (cut <= 0 || cut >= text.size())
            continue;
        split.last() = {segment.timestamp, before, text.first(cut)};
        split.append({timestamp, segment.duration - before, text.sliced(cut)});
    }
    return SVTranscription(split);
}

SVTranscription SVTranscription::transcriptionAddingToTimestamp(double seconds) const {
    if (seconds == 0 || isNull())
        return *this;
    auto moved = segments();
    for (SVTranscriptionSegment &segment : moved)
        segment.timestamp += seconds;
    return SVTranscription(moved);
}

SVTranscription SVTranscription::transcriptionByAppendingTranscription(const SVTranscription &other) const {
    auto joined = segments();
    if (!other.isEmpty() && !joined.isEmpty() && joined.last().substring.isEmpty())
        joined.removeLast();
    return SVTranscription(joined + other.transcriptionAddingToTimestamp(duration()).segments());
}

SVTranscription SVTranscription::transcriptionByInsertingTranscription(
    const SVTranscription &other, double timestamp) const {
    return subtranscriptionToTimestamp(timestamp)
        .transcriptionByAppendingTranscription(other)
        .transcriptionByAppendingTranscription(subtranscriptionFromTimestamp(timestamp));
}

SVTranscription SVTranscription::transcriptionByMergingTranscription(const SVTranscription &other) const {
    auto merged = segments() + other.segments();
    std::stable_sort(merged.begin(), merged.end(),
        [](const SVTranscriptionSegment &left, const SVTranscriptionSegment &right) {
            return left.timestamp < right.timestamp;
        });
    return SVTranscription(merged);
}

SVTranscription SVTranscription::transcriptionByKeepingChangesOfOthers(
    const SVTranscription &theirs, const SVTranscription &former) const {
    // Files may break a text elsewhere.
    const auto lettersOf = [](const SVTranscription &transcription) {
        QString text = transcription.formattedString();
        text.removeIf([](QChar letter) { return letter.isSpace(); });
        return text;
    };
    const QString mine = lettersOf(*this), other = lettersOf(theirs), old = lettersOf(former);
    if (other == old || mine.contains(other))
        return *this;
    if (mine == old || other.contains(mine))
        return theirs;
    // Who corrects recognised words leaves most of them as they are.
    if (const auto words = segments(), others = theirs.segments(), olds = former.segments();
        words.size() > 1 && words.size() == others.size() && words.size() == olds.size()) {
        QList<SVTranscriptionSegment> all = words;
        for (qsizetype i = 0; i < words.size(); ++i) {
            QString &text = all[i].substring;
            if (text == olds[i].substring)
                text = others[i].substring;
            else if (others[i].substring != olds[i].substring && others[i].substring != text)
                text += u' ' + others[i].substring;
        }
        return SVTranscription(all);
    }
    return SVTranscription(
        segments() + QList<SVTranscriptionSegment>{{duration(), 0, u"\n\n"_s + theirs.formattedString()}});
}

SVTranscription SVTranscription::transcriptionByChangingRate(double rate) const {
    if (rate == 0 || rate == 1 || isNull())
        return *this;
    auto changed = segments();
    for (SVTranscriptionSegment &segment : changed) {
        segment.timestamp /= rate;
        segment.duration /= rate;
    }
    return SVTranscription(changed);
}

SVTranscription SVTranscription::transcriptionWithMP4Subtitle(const MP4Subtitle &subtitle) {
    SVTranscription transcription;
    transcription.m_subtitle = subtitle;
    return transcription;
}

qint64 wholeMilliseconds(double seconds) {
    constexpr double longest = 1e12;
    return static_cast<qint64>(
        std::trunc(std::clamp(seconds, -longest, longest) * 1000 + std::copysign(1e-4, seconds)));
}
