// How an edited text becomes a transcript again. Recognised words keep their time, and what was typed beside,
// between or in place of them shares it. Headings and notes have none: they stand on lines of their own above
// or below all that was said.

#include "SonveraShared/Transcription/SVTranscription.h"
#include "SonveraShared/Transcription/SpokenPart.h"

#include <algorithm>

namespace {
double endOf(const SVTranscriptionSegment &segment) {
    return segment.timestamp + segment.duration;
}

bool isBlank(QStringView text) {
    return text.trimmed().isEmpty();
}

QList<QString> textsOfSegments(const SegmentedText &text, qsizetype count) {
    QList<QString> texts(count);
    qsizetype position = 0;
    qsizetype current = text.runs.isEmpty() ? 0 : text.runs.first().segment;
    auto take = [&](qsizetype end) {
        if (current >= 0 && current < texts.size())
            texts[current] += QStringView(text.text).sliced(position, end - position);
        position = end;
    };
    for (const SegmentedText::Run &run : text.runs) {
        take(std::clamp(run.start, position, text.text.size()));
        current = run.segment;
        take(std::clamp(run.start + run.length, position, text.text.size()));
    }
    take(text.text.size());
    return texts;
}

qsizetype startOfLastLine(const QString &text) {
    const qsizetype start = text.lastIndexOf(u'\n') + 1;
    // Who speaks stays with the words, also on a line above them.
    const QString above = text.first(start).trimmed();
    const QString former = above.sliced(above.lastIndexOf(u'\n') + 1);
    return !former.isEmpty() && speakerIn(former) == former ? text.lastIndexOf(former) : start;
}

/// Whether that can have been said together with the words, which then share their time with it.
bool canBeSaid(const TypedPart &typed, const SVTranscriptionSegment &words) {
    constexpr double mostLettersPerSecond = 18;
    const qsizetype added = typed.end - typed.start - typed.lost;
    // A correction shares the time of what it corrects, however fast that was said.
    return added <= typed.lost ||
           double(words.substring.size() + added) <= mostLettersPerSecond * words.duration;
}

/// Where the last line begins if it's only a name: who speaks, or what wasn't recognised. Else the end.
qsizetype startOfName(const QString &text) {
    const QString words = text.trimmed(), line = words.sliced(words.lastIndexOf(u'\n') + 1);
    const auto isSpeaker = [](const QString &name) { return speakerIn(name) == name; };
    return isSpeaker(line) || isSpeaker(line + u':') ? text.lastIndexOf(line) : text.size();
}

/// Puts texts behind one another, so that they read as they were edited.
class EditedSegments {
public:
    void add(QString text, double start, double end) {
        if (text.isEmpty())
            return;
        const bool isApart = m_isApart || text.front().isSpace();
        m_isApart = text.back().isSpace();
        // The blank between two segments stands in the text only.
        if (text.front() == u' ' && !m_endsInSpace)
            text.remove(0, 1);
        if (text.isEmpty())
            return;
        m_endsInSpace = m_isApart;
        const SVTranscriptionSegment segment{start, end - start, text};
        if (isApart) {
            // It takes the place of words from before a silence, too. Files keep times in their order.
            while (!m_segments.isEmpty() && m_segments.last().substring.isEmpty() &&
                   m_segments.last().timestamp > start)
                m_segments.removeLast();
            m_last = m_segments.size();
            m_segments.append(segment);
            return;
        }
        // Two segments would get their blank back.
        m_segments.resize(m_last + 1);
        SVTranscriptionSegment &joined = m_segments.last();
        const bool hasTimes = !isWithoutTimes(text.size() > joined.substring.size() ? segment : joined);
        joined.substring += text;
        joined.duration = hasTimes ? std::max(endOf(joined), end) - joined.timestamp : 0;
    }
    void addSilence(const SVTranscriptionSegment &silence) { m_segments.append(silence); }
    const QList<SVTranscriptionSegment> &all() const { return m_segments; }

private:
    QList<SVTranscriptionSegment> m_segments;
    /// The latest with words.
    qsizetype m_last = -1;
    /// Whether a blank follows them, and whether it's theirs. It may have belonged to a word that was
    /// deleted.
    bool m_isApart = true, m_endsInSpace = true;
};

/// Goes through the segments in the order of time, and finds a time for what was typed between them.
class Editing {
public:
    Editing(const QList<SVTranscriptionSegment> &segments, const SegmentedText &text)
        : m_segments(segments)
        , m_texts(textsOfSegments(text, segments.size()))
        , m_parts(segments.size()) {
        findSpokenParts();
    }

    QList<SVTranscriptionSegment> result() {
        for (qsizetype i = 0; i < m_segments.size(); ++i) {
            const SVTranscriptionSegment &segment = m_segments[i];
            if (isWithoutTimes(segment)) {
                placeTyped(i > m_last);
                m_edited.add(m_texts[i], segment.timestamp, endOf(segment));
            } else if (!m_parts[i].isEmpty()) {
                addSpoken(i);
            } else if (!segment.substring.isEmpty() || !m_texts[i].isEmpty()) {
                m_typed += m_texts[i];
                m_start = replacesWords() ? m_start : segment.timestamp;
                m_end = endOf(segment);
            } else if (isBlank(m_typed)) {
                m_edited.addSilence(segment);
            }
        }
        placeTyped(true);
        return m_edited.all();
    }

private:
    bool hasSpeech(qsizetype index) const {
        return !m_segments[index].substring.isEmpty() && !isWithoutTimes(m_segments[index]);
    }

    void findSpokenParts() {
        qsizetype known = 0, left = 0;
        for (qsizetype i = 0; i < m_segments.size(); ++i) {
            if (!hasSpeech(i))
                continue;
            ++known;
            // A heading may have the first words in it, and a note the last ones.
            m_parts[i] = spokenPartOf(m_texts[i], m_segments[i].substring.trimmed(),
                m_first < 0 ? Occurrence::Last : Occurrence::First);
            if (m_parts[i].isEmpty())
                continue;
            ++left;
            m_first = m_first < 0 ? i : m_first;
            m_last = i;
        }
        if (left != 1 || known == 1)
            return;
        // Who writes all of it anew uses some of the same words.
        SpokenPart &part = m_parts[m_last];
        const QString &text = m_texts[m_last];
        const qsizetype lineEnd = text.indexOf(u'\n', part.end);
        const qsizetype line =
            (lineEnd < 0 ? text.size() : lineEnd) - (text.first(part.start).lastIndexOf(u'\n') + 1);
        if (line > 2 * part.size()) {
            part = {};
            m_first = m_last = -1;
        }
    }

    bool replacesWords() const { return m_end > m_start; }

    bool isReplacedBehind(qsizetype index) const {
        // What was typed above a note isn't about the words below it.
        while (++index < m_segments.size() && !isWithoutTimes(m_segments[index]))
            if (hasSpeech(index))
                return m_parts[index].isEmpty();
        return false;
    }

    /// What was typed in place of words, or below all of them.
    void placeTyped(bool isBelow) {
        // Where in a longer text each word was said can't even be estimated.
        constexpr double longestReplaced = 60;
        const qsizetype line = isBelow && m_last >= 0 ? m_typed.indexOf(u'\n') : -1;
        const QString notes = line < 0 || isBlank(m_typed.sliced(line)) ? QString() : m_typed.sliced(line);
        m_typed.chop(notes.size());
        const bool hasTimes = m_last >= 0 && m_end - m_start <= longestReplaced;
        m_edited.add(m_typed, m_start, hasTimes ? m_end : m_start);
        if (!notes.isEmpty())
            m_edited.add(notes, endOf(m_edited.all().last()), endOf(m_edited.all().last()));
        m_typed.clear();
        m_start = m_end = 0;
    }

    void placeHeading() {
        const QString heading = m_typed.first(startOfLastLine(m_typed));
        if (isBlank(heading))
            return;
        const double place = m_edited.all().isEmpty() ? 0 : m_edited.all().last().timestamp;
        const double start = replacesWords() ? std::min(place, m_start) : place;
        m_edited.add(heading, start, start);
        m_typed.remove(0, heading.size());
    }

    /// What was typed before and behind its words may take the place of its neighbours.
    void addSpoken(qsizetype index) {
        const SVTranscriptionSegment &segment = m_segments[index];
        const SpokenPart &part = m_parts[index];
        const QString &text = m_texts[index];
        qsizetype start = index == m_first ? startOfLastLine(text.first(part.start)) : 0;
        if (replacesWords() && text.sliced(start, part.start - start).trimmed().size() > part.lostBefore)
            for (start = part.start; start > 0 && !text[start].isSpace() && !text[start - 1].isSpace();)
                --start;
        m_typed += text.first(start);
        if (index == m_first)
            placeHeading();
        if (replacesWords() && !isBlank(m_typed))
            placeTyped(false);

        qsizetype end = text.size();
        if (const qsizetype line = text.indexOf(u'\n', part.end);
            index == m_last && line >= 0 && !isBlank(text.sliced(line)))
            end = line;
        if (isReplacedBehind(index) && end - part.end > part.lostBehind)
            for (end = part.end; end < text.size() && !text[end].isSpace() && !text[end - 1].isSpace();)
                ++end;
        addWords(m_typed + text.sliced(start, end - start), segment);
        m_typed = text.sliced(end);
        m_start = m_end = 0;
    }

    /// A long question or note between them would take their time, and a cut would leave words that aren't
    /// heard any more.
    void addWords(const QString &text, const SVTranscriptionSegment &segment) {
        double start = segment.timestamp;
        qsizetype done = 0;
        for (const TypedPart &part : typedPartsOf(text, segment.substring)) {
            QString typed = text.sliced(part.start, part.end - part.start);
            // A name shares the time of the words beside it.
            typed.truncate(startOfName(typed));
            // A word by itself was corrected, or missed.
            if (isAside(segment) || !typed.trimmed().contains(u' ') || canBeSaid(part, segment))
                continue;
            const double said = double(part.saidBefore) / double(segment.substring.size());
            // A name behind it needs some time, too: no cut takes away what has none.
            const double place = std::max(start,
                std::min(segment.timestamp + segment.duration * said, endOf(segment) - 2 * AsideSeconds));
            m_edited.add(text.sliced(done, part.start - done), start, place);
            m_edited.add(typed, place, place + AsideSeconds);
            start = place + AsideSeconds;
            done = part.start + typed.size();
        }
        m_edited.add(text.sliced(done), start, std::max(start, endOf(segment)));
    }

    const QList<SVTranscriptionSegment> m_segments;
    const QList<QString> m_texts;
    /// What is left of each segment's words, and the first and the last segment that has any left.
    QList<SpokenPart> m_parts;
    qsizetype m_first = -1, m_last = -1;
    EditedSegments m_edited;
    /// What was typed since the last words, and the time of those that it takes the place of.
    QString m_typed;
    double m_start = 0, m_end = 0;
};
} // namespace

SVTranscription SVTranscription::transcriptionForAttributedString(
    const SegmentedText &text, const SVTranscription &initial) {
    if (initial.segments().isEmpty())
        return text.text.isEmpty() ? initial : SVTranscription({{0, 0, text.text}});
    return SVTranscription(Editing(initial.segments(), text).result());
}
