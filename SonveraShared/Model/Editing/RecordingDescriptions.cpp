/*
 * Works out what a list of memo ranges, played one after another, consists of: the pieces of sound
 * files, the bookmarks, and the transcription, cut and moved to fit. Sound and notes are worked
 * out separately, yet both walk the ranges in their order; for the notes, the lengths so far add
 * up to the place where the next range begins. The playback rate is applied to the notes after
 * that sum, so ranges stay in the time of their memos. One cache of bookmarks and words serves a
 * whole call, and can be given notes that take precedence over a memo's own. Sound may be handed
 * out as temporary copies, which the caller has to remove.
 */
#include "SonveraShared/Model/Editing/RecordingDescriptions.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Audio/AudioFileReader.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/Audio/RecorderFiles.h"
#include "SonveraShared/AudioFiles/BookmarkArchive.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Recording.h"
#include "SonveraShared/Transcription/SpokenPart.h"

#include <QRegularExpression>
#include <QTextBoundaryFinder>

#include <algorithm>
#include <limits>

namespace {

/// A line end between two segments may belong to either. Here it's the second one's, like who speaks there.
QList<SVTranscriptionSegment> withLineEndsInFront(QList<SVTranscriptionSegment> words) {
    for (qsizetype index = 1; index < words.size(); ++index) {
        SVTranscriptionSegment &former = words[index - 1], &word = words[index];
        if (word.substring.isEmpty() || isWithoutTimes(former) || isWithoutTimes(word))
            continue;
        // Moved one at a time, so their number stays: "a\n\n" and "b" become "a" and "\n\nb".
        for (; former.substring.endsWith(u'\n'); former.substring.chop(1))
            word.substring.prepend(u'\n');
    }
    return words;
}

/// Bookmarks and words of memos, each read once: a memo may be there in thousands of pieces.
class NotesOfMemos {
public:
    // The reference holds until another memo is asked for: a hash that grows moves its values.
    // Loops over it must not ask for a second memo meanwhile.
    const QList<Bookmark::Pointer> &bookmarksOf(const Recording::Pointer &recording) {
        auto &known = m_bookmarks[recording];
        if (!known)
            known = recording->bookmarks()->bookmarks();
        return *known;
    }
    const QList<SVTranscriptionSegment> &wordsOf(const Recording::Pointer &recording) {
        auto &known = m_words[recording];
        if (!known)
            known = withLineEndsInFront(recording->transcription().segments());
        return *known;
    }
    qint64 originOf(const Recording::Pointer &recording) const {
        return m_origins.value(recording, recording->transcriptionType());
    }
    /// These notes count, whatever the memo has by now.
    void set(const Recording::Pointer &recording, const MemoNotes &notes) {
        m_bookmarks.insert(recording, bookmarkListOf(notes.bookmarks)->bookmarks());
        // Treated like words read by wordsOf, so that both kinds look alike to transcriptionIn.
        m_words.insert(recording, withLineEndsInFront(notes.words.segments()));
        m_origins.insert(recording, notes.origin);
    }

private:
    // The optional tells a memo that wasn't read yet from one that has nothing, which isn't read
    // again.
    QHash<Recording::Pointer, std::optional<QList<Bookmark::Pointer>>> m_bookmarks;
    QHash<Recording::Pointer, std::optional<QList<SVTranscriptionSegment>>> m_words;
    QHash<Recording::Pointer, qint64> m_origins;
};

// A range without a length goes on to the memo's end: from 45 in a memo of 60 seconds it has 15.
// Where it begins behind the end, this is below zero.
double lengthOf(const MemoRange &range) {
    return range.length.value_or(range.memo->duration() - range.from);
}

// A bookmark moves by what plays before its range. With ranges 10 to 20 and 30 to 40, one at 32
// lands at 10 + 32 - 30 = 12, or at 6 with a rate of 2. Null when no bookmark is left.
BookmarkList::Pointer bookmarksIn(const QList<MemoRange> &ranges, double playbackRate, NotesOfMemos &notes) {
    // Who cuts at a bookmark means what it marks, which follows. Places may be a little off.
    constexpr double margin = 0.01;
    // A rate of zero counts as normal speed; dividing by it would give no usable place.
    const double rate = playbackRate == 0 ? 1 : playbackRate;
    QList<Bookmark::Pointer> moved;
    QSet<QString> uids;
    double start = 0;
    for (const MemoRange &range : ranges) {
        // Both bounds are moved forward by the margin, so where 0 to 10 and 10 to 20 meet, a
        // bookmark at 9.995 goes to the second range and not to both. At the end of the memo there
        // is no upper bound, or the last bookmarks would get lost. A duration of zero says nothing
        // about where that end is.
        const double end = range.from + lengthOf(range), duration = range.memo->duration();
        const bool isEndOfMemo = !range.length || (duration > 0 && end >= duration - margin);
        for (const auto &bookmark : notes.bookmarksOf(range.memo))
            if (bookmark->position() >= range.from - margin &&
                (isEndOfMemo || bookmark->position() < end - margin)) {
                // One just before the first range would otherwise come out below zero.
                moved.append(bookmark->bookmarkByChangingPosition(
                    std::max(start + bookmark->position() - range.from, 0.0) / rate));
                // Where sound plays twice, each has its own.
                if (uids.contains(bookmark->uid()))
                    moved.last()->setUid(Bookmark::generateUID());
                // It's the source's uid that is noted, so the first copy keeps it.
                // notesForRecordingDescriptions finds pictures by that.
                uids.insert(bookmark->uid());
            }
        start += end - range.from;
    }
    return moved.isEmpty() ? nullptr : BookmarkList::listWithBookmarks(moved);
}

// Decides whether text without times needs enough of its memo's sound to come along: a new memo
// asks for half of it, the same memo keeps the text in any case.
enum class Target { NewMemo, SameMemo };

/// The text without times of its own in each range, by the range's index: whole and once, with the first
/// piece of its memo that plays its moment or what followed. Its times count from there. Most of it doesn't
/// belong to a clip, which may be for somebody else.
QHash<qsizetype, QList<SVTranscriptionSegment>> textsWithoutTimesIn(
    const QList<MemoRange> &ranges, Target target, NotesOfMemos &notes) {
    QHash<qsizetype, QList<SVTranscriptionSegment>> texts;
    QHash<Recording::Pointer, double> lengths;
    // Added up over all pieces first, since the question is how much of the memo plays in total,
    // not in one piece. Of a memo of 60 seconds, a new one needs 30 for the text to come along.
    for (const MemoRange &range : ranges)
        lengths[range.memo] += lengthOf(range);
    QSet<Recording::Pointer> known;
    for (qsizetype first = 0; first < ranges.size(); ++first) {
        const auto &memo = ranges[first].memo;
        if (known.contains(memo) || (target == Target::NewMemo && lengths.value(memo) < memo->duration() / 2))
            continue;
        known.insert(memo);
        for (SVTranscriptionSegment text : notes.wordsOf(memo)) {
            if (!isWithoutTimes(text))
                continue;
            // With ranges 0 to 10 and 30 to 40, a text at 20 goes to the second one, at its start;
            // one at 50 finds no range that ends later and stays with the last, at its end.
            qsizetype place = first;
            for (qsizetype index = first; index < ranges.size(); ++index)
                if (ranges[index].memo == memo) {
                    place = index;
                    if (text.timestamp < ranges[index].from + lengthOf(ranges[index]))
                        break;
                }
            const MemoRange &range = ranges[place];
            // The upper bound may not be below the lower one, which std::clamp requires; a range
            // behind the memo's end has a negative length.
            text.timestamp = std::clamp(text.timestamp - range.from, 0.0, std::max(lengthOf(range), 0.0));
            texts[place].append(text);
        }
    }
    return texts;
}

enum class Edge { Start, End };

/// Where memos are cut, whatever order their ranges have.
class Cuts {
public:
    explicit Cuts(const QList<MemoRange> &ranges) {
        for (const MemoRange &range : ranges) {
            m_edges[range.memo].starts.append(range.from);
            m_edges[range.memo].ends.append(range.from + lengthOf(range));
        }
        // Sorted because the lookups below are binary searches, and starts and ends each on their
        // own: they are compared as moments, not as pairs.
        for (Edges &edges : m_edges) {
            std::ranges::sort(edges.starts);
            std::ranges::sort(edges.ends);
        }
    }
    /// Whether a part of the memo is left out there that lies between kept ones.
    bool isAt(Edge edge, const MemoRange &range) const {
        // The range has to be one of those given to the constructor, or the lists are empty. With
        // 0 to 10 and 12 to 20, there is a cut at the end of the first and at the start of the
        // second. With 0 to 10 and 10 to 20 there is none, nor at the outer edges, where nothing
        // is kept beyond.
        const auto [starts, ends] = m_edges.value(range.memo);
        const double end = range.from + lengthOf(range);
        return edge == Edge::Start ? starts.first() < range.from && !isAmong(ends, range.from)
                                   : ends.last() > end && !isAmong(starts, end);
    }
    /// Where the kept part before it ends.
    double endBefore(const MemoRange &range) const {
        // The last end that lies before the range's start: for 12 to 20 after 0 to 10, it's 10.
        // Without one, the stretch between is empty.
        const auto ends = m_edges.value(range.memo).ends;
        const auto next = std::ranges::lower_bound(ends, range.from);
        return next == ends.begin() ? range.from : next[-1];
    }

private:
    struct Edges {
        QList<double> starts, ends;
    };
    static bool isAmong(const QList<double> &sorted, double moment) {
        // Files may be that much shorter than their memos say.
        constexpr double margin = 0.05;
        // The first moment that isn't too early is also the nearest candidate, so one comparison
        // with the upper limit is enough.
        const auto next = std::ranges::lower_bound(sorted, moment - margin);
        return next != sorted.end() && *next < moment + margin;
    }
    QHash<Recording::Pointer, Edges> m_edges;
};

// "Anna called" becomes "called" at the start, "call Anna" becomes "call" at the end. Blanks
// around the text go, too.
QString withoutWordAt(Edge edge, const QString &text) {
    // Line ends stay.
    static const QRegularExpression first(uR"(^\S+(?:\h*(?=\n)|\h+))"_s), last(uR"((?:(?<=\n)|\h+)\S+$)"_s);
    const QString words = text.trimmed();
    const QString rest = QString(words).remove(edge == Edge::Start ? first : last);
    if (rest != words)
        return rest;
    // A single word, or letters without blanks between words.
    QTextBoundaryFinder letters(QTextBoundaryFinder::Line, words);
    // Where no line could be broken within the word, the boundary is its far end and nothing is
    // left. In scripts that break between letters, one step takes away just the outermost piece.
    // The finder gives -1 when there is no boundary, hence the lower limit.
    if (edge == Edge::Start)
        return words.sliced(std::max<qsizetype>(letters.toNextBoundary(), 0));
    letters.toEnd();
    return words.first(std::max<qsizetype>(letters.toPreviousBoundary(), 0));
}

bool isSpoken(const SVTranscriptionSegment &word) {
    return !isAside(word) && !QString(word.substring).remove(unspokenText()).isEmpty();
}

/// Without the word beside a part that was cut out there, such as a name. When each word was said is
/// estimated, so this one may be the name.
SVTranscription withoutWordAt(Edge edge, const SVTranscription &piece, double length) {
    constexpr double farthest = 0.1;
    QList<SVTranscriptionSegment> words = piece.segments();
    // Has to come first: the search below relies on finding a word, and its result is used
    // unchecked.
    if (std::ranges::none_of(words, isSpoken))
        return piece;
    // The base of a reverse iterator points one behind its element, so one is taken off to get the
    // word itself.
    const auto word = edge == Edge::Start ? std::ranges::find_if(words, isSpoken)
                                          : std::find_if(words.rbegin(), words.rend(), isSpoken).base() - 1;
    // Times count from the start of the piece. In one of 5 seconds, a last word that ends at 4.85
    // stays, one that ends at 4.95 goes.
    if (edge == Edge::Start ? word->timestamp > farthest
                            : word->timestamp + word->duration < length - farthest)
        return piece;
    const QString text = word->substring;
    // What isn't spoken at either end of the segment, such as a speaker's name or line ends, is
    // set aside and put back around the shortened words. Something spoken lies between, as
    // isSpoken has found, so begin doesn't pass end.
    qsizetype begin = 0, end = text.size();
    for (const auto &unspoken : unspokenText().globalMatch(text)) {
        if (unspoken.capturedStart() == 0)
            begin = unspoken.capturedEnd();
        else if (unspoken.capturedEnd() == text.size())
            end = unspoken.capturedStart();
    }
    word->substring =
        text.first(begin) + withoutWordAt(edge, text.sliced(begin, end - begin)) + text.sliced(end);
    if (word->substring.isEmpty())
        words.erase(word);
    return SVTranscription(words);
}

/// What their first line begins with, such as who speaks; null where they go on in another one's.
QString lineBegunBy(const SVTranscription &piece) {
    // The first text that isn't an aside decides. Null and empty differ here: withLineBegunIn adds
    // a beginning where this is null.
    for (const SVTranscriptionSegment &word : piece.segments())
        if (!word.substring.isEmpty() && !isAside(word)) {
            const auto line = unspokenText().match(word.substring);
            return line.capturedStart() == 0 ? line.captured() : QString();
        }
    return {};
}

/// With the beginning of their line, such as who speaks, when that was cut out with the words before.
SVTranscription withLineBegunIn(const SVTranscription &cut, const SVTranscription &piece) {
    // Later matches replace earlier ones: when two people speak within the cut, the second is the
    // one whose line goes on behind it.
    QString line;
    for (const SVTranscriptionSegment &word : cut.segments())
        for (const auto &unspoken : unspokenText().globalMatch(word.substring))
            line = unspoken.captured();
    QList<SVTranscriptionSegment> words = piece.segments();
    const auto first = std::ranges::find_if(words, isSpoken);
    if (first != words.end() && lineBegunBy(piece).isNull())
        first->substring.prepend(line);
    return SVTranscription(words);
}

/// With what was typed beside them. Only who cuts out more than a name cuts that out, too.
SVTranscription withAsidesIn(const SVTranscription &cut, const SVTranscription &piece) {
    constexpr double longestName = 3;
    QList<SVTranscriptionSegment> asides;
    // They get time 0, the start of the piece, as their own moment is gone. A longer cut gives
    // none.
    for (const SVTranscriptionSegment &text : cut.segments())
        if (isAside(text) && cut.duration() < longestName)
            asides.append({0, text.duration, text.substring});
    return asides.isEmpty() ? piece : SVTranscription(asides + piece.segments());
}

/// What was typed above or below a memo's words has lines of its own, also beside another memo's.
void endLineBefore(const QList<SVTranscriptionSegment> &next, QList<SVTranscriptionSegment> &former) {
    const auto hasText = [](const auto &segment) { return !segment.substring.isEmpty(); };
    // Segments without text are passed over, as they can't show whether a line has ended. One line
    // end is added, to the former text, and not where either side has it already.
    const auto last = std::find_if(former.rbegin(), former.rend(), hasText);
    const auto first = std::ranges::find_if(next, hasText);
    if (last != former.rend() && (isWithoutTimes(*last) || isWithoutTimes(*first)) &&
        !last->substring.endsWith(u'\n') && !first->substring.startsWith(u'\n'))
        last->substring += u'\n';
}

// Takes effect when the match at the very end has more than blanks and line ends; those alone
// stay.
void removeSpeakerAtEnd(QString &text) {
    static const QRegularExpression atEnd(
        unspokenText().pattern() + u"\\z"_s, unspokenText().patternOptions());
    const auto line = atEnd.match(text);
    if (!line.captured().trimmed().isEmpty())
        text.truncate(line.capturedStart());
}

// Each range goes through the same steps: its words are cut out, words beside a gap removed, the
// line's beginning and asides fetched from that gap, texts without times merged in, and all of it
// moved behind what is there already. The order matters, as the gap is judged by the ranges, while
// the edge words are judged by times within the piece.
SVTranscription transcriptionIn(const QList<MemoRange> &ranges, double playbackRate, Target target,
    qint64 *transcriptionType, NotesOfMemos &notes) {
    const auto texts = textsWithoutTimesIn(ranges, target, notes);
    const Cuts cuts(ranges);
    QList<SVTranscriptionSegment> joined;
    Recording::Pointer former;
    qint64 origin = 0;
    double start = 0;
    for (qsizetype index = 0; index < ranges.size(); ++index) {
        const MemoRange &range = ranges[index];
        const double position = range.from, length = lengthOf(range);
        // Words that touch the stretch are picked out first, so that splitting doesn't go through
        // the whole memo for each piece. What follows takes times to count from the stretch's
        // start, so the end, still a time of the memo, is cut off before the start.
        const auto heardIn = [&](double from, double end) {
            QList<SVTranscriptionSegment> heard;
            for (const SVTranscriptionSegment &word : notes.wordsOf(range.memo))
                if (!isWithoutTimes(word) && word.timestamp < end && word.timestamp + word.duration >= from)
                    heard.append(word);
            return SVTranscription(heard)
                .transcriptionBySplittingAtTimestamp(from)
                .transcriptionBySplittingAtTimestamp(end)
                .subtranscriptionToTimestamp(end)
                .subtranscriptionFromTimestamp(from);
        };
        SVTranscription words = heardIn(position, position + length);
        for (const Edge edge : {Edge::Start, Edge::End})
            if (cuts.isAt(edge, range))
                words = withoutWordAt(edge, words, length);
        // With 0 to 10 and 12 to 20, this reads what was said from 10 to 12, to learn whose line
        // goes on at 12.
        if (cuts.isAt(Edge::Start, range)) {
            const SVTranscription cut = heardIn(cuts.endBefore(range), position);
            words = withAsidesIn(cut, withLineBegunIn(cut, words));
        }
        const SVTranscription piece =
            SVTranscription(texts.value(index)).transcriptionByMergingTranscription(words);
        if (!piece.isEmpty()) {
            // Such a one only said how long the piece before is.
            if (!joined.isEmpty() && joined.last().substring.isEmpty())
                joined.removeLast();
            // Compares with the memo of the former piece and notes this one in the same step.
            // Pieces without any text don't get here and so don't count as a change.
            if (std::exchange(former, range.memo) != range.memo)
                endLineBefore(piece.segments(), joined);
            // Nothing is left of what they said.
            else if (cuts.isAt(Edge::Start, range) && !isWithoutTimes(joined.last()) &&
                     !lineBegunBy(words).trimmed().isEmpty())
                removeSpeakerAtEnd(joined.last().substring);
            joined += piece.transcriptionAddingToTimestamp(start).segments();
            // Origins are joined as bits, so 1 and 2 give 3. Memos that contribute no text don't
            // count.
            origin |= notes.originOf(range.memo);
        }
        // Also for a range without words, or all later ones would come too early for their sound.
        start += length;
    }
    if (transcriptionType)
        *transcriptionType = origin;
    return joined.isEmpty() ? SVTranscription()
                            : SVTranscription(joined).transcriptionByChangingRate(playbackRate);
}

/// What of the parts plays in that range. Nothing when a file can't be read whose length has to be known.
std::optional<QList<SoundPart>> partsInRange(
    const QList<SoundPart> &parts, double position, const std::optional<double> &length, Error *error) {
    constexpr double endless = std::numeric_limits<double>::infinity();
    QList<SoundPart> range;
    // With parts of 10 and 20 seconds, position 15 and length 8: the first part takes 10 off what
    // is to be skipped, the second loses its first 5 seconds and gives the next 8.
    double toSkip = position, toTake = length.value_or(endless);
    for (qsizetype index = 0; index < parts.size() && toTake > 0; ++index) {
        SoundPart part = parts[index];
        std::unique_ptr<AudioFileReader> file;
        // Opened when first needed and at most once for each part; many ranges can do without
        // reading the file.
        const auto open = [&] {
            if (!file)
                file = AudioFileReader::open(part.file.path(), error);
            return bool(file);
        };
        // The length tells where the next part begins, so the last one may go without and play to
        // the end of its file. What lies before the part's own start doesn't count: 10 seconds of
        // file from 4 on are 6.
        if (!part.length && index + 1 < parts.size()) {
            if (!open())
                return {};
            part.length = double(file->length()) / file->format().sampleRate - part.from;
        }
        const double available = part.length.value_or(endless) - toSkip;
        if (available <= 0) {
            // A part without a length is endless and doesn't get here, so there is one to read. A
            // negative one, from a start behind the file's end, must not add to what is to be
            // skipped.
            toSkip -= std::max(*part.length, 0.0);
            continue;
        }
        // Skipping is done with the first part that plays; the ones after it begin at their own
        // start. The file is opened for its sample rate if the part has frames without boost,
        // otherwise the rate is passed as 0.
        if (toSkip > 0)
            part.cutStart(std::exchange(toSkip, 0),
                part.framesWithoutBoost > 0 && open() ? file->format().sampleRate : 0);
        const double taken = std::min(available, toTake);
        toTake -= taken;
        part.length = taken < endless ? std::optional(taken) : std::nullopt;
        range.append(part);
    }
    return range;
}

/// In a folder of its own. Null on failure.
Url temporaryCopy(const Url &source, Error *error) {
    // A deleted memo has none.
    if (!source) {
        fail(error, Error::cocoa(CocoaError::FileReadNoSuchFile));
        return {};
    }
    auto &files = FileManager::defaultManager();
    const QString folder = files.createTemporaryFolder(MemoFolders::localReferenceURL().path(), error);
    if (folder.isNull())
        return {};
    const Url copy = Url::fromFilePath(folder, true).appendingPathComponent(source.lastPathComponent());
    // Stays false also when coordination fails before the block runs, and then the folder goes as
    // well.
    bool isCopied = false;
    FileCoordinator().read(
        source, 0,
        // A link would point nowhere from there.
        [&](const Url &place) {
            isCopied = files.copyItem(place.resolvingSymlinks().path(), copy.path(), error);
        },
        error);
    if (!isCopied)
        files.removeItem(folder);
    return isCopied ? copy : Url();
}

/// The same parts of temporary copies. Without those that can't be read, if the rest may be had; the error
/// then names them.
std::optional<QList<MemoPart>> withCopiedFiles(const QList<MemoPart> &parts, bool canLeaveOut, Error *error) {
    // Also holds a null copy for a source that failed, so that each file is tried once. Parts of
    // the same file share one copy: removing it for one part takes it from the others.
    QHash<Url, Url> copies;
    QHash<Url, QByteArray> states;
    QList<MemoPart> copied;
    QVariantList unreadable;
    for (MemoPart part : parts) {
        const Url source = part.sound.file;
        if (!copies.contains(source)) {
            Error problem;
            // A recording that has just been stopped may still be on its way to the disk.
            RecorderClosing::waitUntilClosed(source.path());
            // Taken before copying. A change while the copy is made then shows as a different
            // state later; taken afterwards, it would pass for the state of the copy.
            states.insert(source, stateOfFile(source));
            copies.insert(source, temporaryCopy(source, &problem));
            if (problem) {
                unreadable.append(QVariant::fromValue(source));
                // Set anew with the whole list at each failure, so the last error names all of
                // them.
                fail(error, problem.withUserInfo(AudioFileConverterUnreadableURLsKey, unreadable));
            }
            // A full disk says nothing against the source.
            if (problem && (!canLeaveOut || problem.is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace))) {
                // The list may have null copies of failed sources, which removeTemporaryCopy
                // passes over.
                std::for_each(copies.begin(), copies.end(), removeTemporaryCopy);
                return {};
            }
        }
        part.sound.file = copies.value(source);
        part.source = source;
        part.sourceState = states.value(source);
        if (part.sound.file)
            copied.append(part);
    }
    // Can be an empty list, where no source could be read and leaving out was allowed. An error
    // may be set beside a result, so callers have to look at the result to know whether this
    // failed.
    return copied;
}

} // namespace

// A length of zero or less means up to the end of the memo.
QList<MemoRange> Recording::recordingDescriptionsChangingPosition(
    double position, double length, bool normalize) const {
    return {{sharedFrom(&loading()), position, length > 0 ? std::optional(length) : std::nullopt, normalize}};
}

QList<MemoRange> Recording::recordingDescriptionsRemovingPosition(
    double position, double length, bool normalize) const {
    const double end = position + length;
    QList<MemoRange> rest;
    // Without this check, a position of 0 would be passed on as a length of 0, which means the
    // whole memo; the same goes for the end below. Cutting 10 to 15 out of 60 seconds leaves 0 to
    // 10 and 15 to 60; cutting out everything leaves an empty list.
    if (position > 0)
        rest += recordingDescriptionsChangingPosition(0, position, normalize);
    if (duration() > end)
        rest += recordingDescriptionsChangingPosition(end, duration() - end, normalize);
    return rest;
}

std::optional<QList<MemoPart>> effectiveRecordingDescriptionsForDescriptions(
    const QList<MemoRange> &ranges, FileOperation fileOperation, Error *error) {
    QList<MemoPart> resolved;
    for (const MemoRange &range : ranges) {
        const auto &memo = range.memo;
        QList<SoundPart> parts = memo->soundParts();
        if (parts.isEmpty()) {
            fail(error, Error::cocoa(CocoaError::FileReadInvalidFileName));
            return {};
        }
        // A whole memo keeps its parts as they are, so no file has to be opened for its length.
        if (range.from > 0 || range.length) {
            const auto inRange = partsInRange(parts, range.from, range.length, error);
            if (!inRange)
                return {};
            parts = *inRange;
        }
        // Runs in the memo's own time, so that each part tells which stretch of the memo it plays.
        double position = range.from;
        for (SoundPart &part : parts) {
            // A part's own boost goes before the memo's volume. A range that isn't normalized
            // plays without either.
            const double boost = part.boost.value_or(memo->volume());
            part.boost = range.isNormalized ? boost : 0;
            resolved.append({part, {memo, position, part.length, boost > 0}});
            position += part.length.value_or(0);
        }
    }
    return fileOperation == FileOperation::None
               ? std::optional(resolved)
               : withCopiedFiles(resolved, fileOperation == FileOperation::CopyWhatCanBeRead, error);
}

// Deletes the folder around the file, with everything in it. To be called with copies made by
// temporaryCopy, which have a folder to themselves; for any other file, its neighbours would go,
// too.
void removeTemporaryCopy(const Url &copy) {
    if (copy)
        FileManager::defaultManager().removeItem(copy.deletingLastPathComponent().path());
}

BookmarkList::Pointer bookmarksForRecordingDescriptions(const QList<MemoRange> &ranges, double playbackRate) {
    NotesOfMemos notes;
    return bookmarksIn(ranges, playbackRate, notes);
}

SVTranscription transcriptionForRecordingDescriptions(
    const QList<MemoRange> &ranges, double playbackRate, qint64 *transcriptionType) {
    NotesOfMemos notes;
    return transcriptionIn(ranges, playbackRate, Target::NewMemo, transcriptionType, notes);
}

MemoNotes notesForRecordingDescriptions(const QList<MemoRange> &ranges, double playbackRate,
    const Recording::Pointer &memo, const MemoNotes &notes) {
    NotesOfMemos known;
    // Has to be set before anything is read: the cache then answers with the given notes for this
    // memo, while other memos in the ranges are still asked for theirs.
    known.set(memo, notes);
    MemoNotes moved;
    // A picture that stays keeps its file, which may be out of reach just now.
    QHash<QString, QString> pictures;
    for (const auto &bookmark : bookmarkListOf(notes.bookmarks)->bookmarks())
        pictures.insert(bookmark->uid(), bookmark->imageFileName());
    if (const auto bookmarks = bookmarksIn(ranges, playbackRate, known)) {
        // Found by uid: the first copy of a bookmark gets the file name back and drops its data.
        // Where sound plays twice, further copies have new uids, aren't found here and keep the
        // data they came with.
        for (const auto &bookmark : bookmarks->bookmarks())
            if (const QString picture = pictures.value(bookmark->uid()); !picture.isEmpty()) {
                bookmark->setImageFileName(picture);
                bookmark->setImageData({});
            }
        moved.bookmarks = bookmarks->array();
    }
    moved.words = transcriptionIn(ranges, playbackRate, Target::SameMemo, &moved.origin, known);
    return moved;
}

// Follows the same sum as the notes do. With ranges 0 to 10 and 30 to 40, position 35 becomes 15,
// and 20, which was cut out, becomes 10, where the sound goes on. A position behind all ranges of
// the memo gives the total length.
double positionInRecordingDescriptions(const QList<MemoRange> &ranges, double playbackRate,
    const std::shared_ptr<Recording> &memo, double position) {
    double start = 0;
    for (const MemoRange &range : ranges) {
        if (range.memo == memo && position < range.from + lengthOf(range)) {
            start += std::max(position - range.from, 0.0);
            break;
        }
        start += lengthOf(range);
    }
    return start / (playbackRate == 0 ? 1 : playbackRate);
}
