/*
 * Turns stretches of memos into lists of descriptions, each a map that names a memo or a file with
 * a start and a length, and resolves these into files that can be read.
 * effectiveRecordingDescriptionsForDescriptions() and recordingDescriptionsForDescriptions() call
 * each other, so that a memo made of pieces of other memos comes apart down to its files.
 * Bookmarks and transcripts follow the same lists: bookmarksIn() and transcriptionIn() add up the
 * lengths to find where each piece starts in the result. Temporary copies, where asked for, belong
 * to the caller, who gives them to removeTemporaryCopy().
 */
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Audio/AudioFileReader.h"
#include "SonveraShared/Audio/RecorderFiles.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Recording.h"
#include "SonveraShared/Model/SourceDescriptions.h"

namespace {

using namespace SourceDescription;

// The length is stored as it comes, so a 0 keeps its meaning of "up to the end" for knownLength()
// and for the code that opens the files.
QVariant rangeOf(const Recording::Pointer &recording, double position, double length, bool normalize) {
    QVariant description = QVariantMap{{Recording::descriptionRecordingKey, variantOf(recording)},
        {AudioFileConverterSourceDescriptionLength, length}};
    if (normalize) {
        set(description, AudioFileConverterSourceDescriptionVolume, recording->volume());
        set(description, AudioFileConverterSourceDescriptionVolumeBoostPosition,
            recording->volumeBoostPosition());
    }
    cutStart(description, position, recording->sampleRate());
    return description;
}

// Null for a description that names only a file; callers have to check.
Recording::Pointer recordingOf(const QVariant &description) {
    return objectOf<Recording>(description.toMap().value(Recording::descriptionRecordingKey));
}

/// 0 stands for "up to the memo's end".
double knownLength(const QVariant &description, const Recording::Pointer &recording) {
    // With a memo of 60 seconds, a start of 20 and a length of 0, this gives 40. Without a memo
    // there is nothing to ask, and 0 stays 0.
    const double known = length(description);
    return known == 0 && recording ? recording->duration() - from(description) : known;
}

/// Bookmarks and words of memos, each read once: a memo may be there in thousands of pieces.
class NotesOfMemos {
public:
    // The reference points into the hash. Use it before asking for another memo, as an insertion
    // may move the entries.
    const QList<Bookmark::Pointer> &bookmarksOf(const Recording::Pointer &recording) {
        // A new entry is an empty optional, which differs from a memo that was read and has no
        // bookmarks; that one isn't read again.
        auto &known = m_bookmarks[recording];
        if (!known)
            known = recording->bookmarks()->bookmarks();
        return *known;
    }
    const QList<SVTranscriptionSegment> &wordsOf(const Recording::Pointer &recording) {
        auto &known = m_words[recording];
        if (!known)
            known = recording->transcription().segments();
        return *known;
    }

private:
    // The shared pointers used as keys keep the memos alive, so an address can't come to stand for
    // another memo while the notes are in use.
    QHash<Recording::Pointer, std::optional<QList<Bookmark::Pointer>>> m_bookmarks;
    QHash<Recording::Pointer, std::optional<QList<SVTranscriptionSegment>>> m_words;
};

// Positions are moved from the memo's time to that of the result. A bookmark at 12 in a piece from
// 10, with 5 seconds of other pieces before it and a rate of 2, lands at (5 + 12 - 10) / 2 = 3.5.
// Null, not an empty list, when no bookmark is left.
BookmarkList::Pointer bookmarksIn(
    const QVariantList &descriptions, double playbackRate, NotesOfMemos &notes) {
    // What plays exactly at a cut belongs to neither side. A memo's own beginning and end are no cuts, nor is
    // a place where it plays on.
    constexpr double margin = 0.01;
    // 0 means that no rate was given, as from attachExtras(), and must not become a divisor.
    const double rate = playbackRate == 0 ? 1 : playbackRate;
    const auto endOf = [](const QVariant &description) {
        return from(description) + knownLength(description, recordingOf(description));
    };
    // Whether the piece at the index goes over into the next one without a gap. The index may be
    // -1 or the last one, which have no such neighbour.
    const auto playsOnAfter = [&](qsizetype index) {
        if (index < 0 || index + 1 >= descriptions.size())
            return false;
        const QVariant &one = descriptions[index], &next = descriptions[index + 1];
        return recordingOf(one) == recordingOf(next) && std::abs(endOf(one) - from(next)) < margin;
    };
    QList<Bookmark::Pointer> moved;
    double start = 0;
    for (qsizetype i = 0; i < descriptions.size(); ++i) {
        const QVariant &description = descriptions[i];
        const auto recording = recordingOf(description);
        const double position = from(description), end = endOf(description);
        if (recording) {
            const double duration = recording->duration();
            // There is no upper limit then, so that a bookmark at the memo's very end, or slightly
            // behind it, isn't lost.
            const bool isEndOfMemo = length(description) == 0 || (duration > 0 && end >= duration);
            // A piece cut out from 10 takes bookmarks from 10.01 on; if the piece before ends
            // there in the same memo, from 10 on.
            const double first = position <= 0 || playsOnAfter(i - 1) ? position : position + margin;
            // Where the memo plays on, the limit is the start of the next piece, which is also the
            // first place that one accepts. So a bookmark at 10 in a memo of 30 seconds, cut into
            // 0 to 10 and 10 to 20, is found once, in the second piece.
            const double last = playsOnAfter(i) ? from(descriptions[i + 1]) : end - margin;
            for (const auto &bookmark : notes.bookmarksOf(recording))
                if (bookmark->position() >= first && (isEndOfMemo || bookmark->position() < last))
                    moved.append(bookmark->bookmarkByChangingPosition(
                        (start + bookmark->position() - position) / rate));
        }
        // Pieces without a memo count as well, or all later bookmarks would come too early. The
        // rate is left out here, since the sum is divided by it above.
        start += end - position;
    }
    return moved.isEmpty() ? nullptr : BookmarkList::listWithBookmarks(moved);
}

// Pieces are joined in unscaled time, and the rate is applied once at the end. The type combines
// the bits of those memos that contributed text; it is 0 when none did, and the pointer may be
// null.
SVTranscription transcriptionIn(
    const QVariantList &descriptions, double playbackRate, qint64 *transcriptionType, NotesOfMemos &notes) {
    QList<SVTranscriptionSegment> joined;
    qint64 origin = 0;
    double start = 0;
    for (const QVariant &description : descriptions) {
        const auto recording = recordingOf(description);
        const double position = from(description), length = knownLength(description, recording);
        // Only words that touch the piece are handed on, so that a memo in thousands of pieces
        // doesn't have its whole transcript split for each of them.
        QList<SVTranscriptionSegment> heard;
        if (recording)
            for (const SVTranscriptionSegment &word : notes.wordsOf(recording))
                if (word.timestamp < position + length && word.timestamp + word.duration >= position)
                    heard.append(word);
        // The splits use the memo's time, and the third step makes times count from the piece's
        // start. That is why the last one takes the length alone: for 5 seconds from 10, it splits
        // at 10 and 15, then ends at 5.
        const SVTranscription piece = SVTranscription(heard)
                                          .transcriptionBySplittingAtTimestamp(position)
                                          .transcriptionBySplittingAtTimestamp(position + length)
                                          .subtranscriptionFromTimestamp(position)
                                          .subtranscriptionToTimestamp(length);
        if (!piece.isEmpty()) {
            // Such a one only said how long the piece before is.
            if (!joined.isEmpty() && joined.last().substring.isEmpty())
                joined.removeLast();
            joined += piece.transcriptionAddingToTimestamp(start).segments();
            origin |= recording->transcriptionType();
        }
        // Also for a piece without words, which still takes up its time.
        start += length;
    }
    if (transcriptionType)
        *transcriptionType = origin;
    return joined.isEmpty() ? SVTranscription()
                            : SVTranscription(joined).transcriptionByChangingRate(playbackRate);
}

/// What the memo has to say of its pieces, on memos of their own that only carry it: their positions are
/// those of the pieces' files.
void attachExtras(
    QVariantList &pieces, const Recording::Pointer &recording, double position, NotesOfMemos &notes) {
    // Bookmarks at the very end of a piece belong to it, too.
    constexpr double overlap = 0.02;
    for (qint64 i = 0; i < pieces.size(); ++i) {
        QVariant &piece = pieces[i];
        // The pieces follow each other in the memo from the given position: at 5, with lengths of
        // 3 and 4, they start at 5 and 8. This comes before anything is skipped, so that the
        // skipped ones count, and it needs pieces whose lengths are set.
        const double start = std::exchange(position, position + length(piece));
        // A memo that is already there has notes of its own, which a carrier would replace.
        if (recordingOf(piece))
            continue;
        const bool isLast = i == pieces.size() - 1;
        // bookmarksIn() stops 0.01 before the end and begins 0.01 after the start. With the
        // overlap, a piece from 5 to 8 takes bookmarks before 8.01, just where the next one
        // begins. The last piece gets none, so as not to reach beyond what was asked for.
        const QVariantList range{rangeOf(recording, start, length(piece) + (isLast ? 0 : overlap), false)};
        const auto bookmarks = bookmarksIn(range, 0, notes);
        qint64 origin = 0;
        const SVTranscription transcription = transcriptionIn(range, 0, &origin, notes);
        if (!bookmarks && origin == 0)
            continue;
        // What was found counts from the piece's start, but the carrier stands for the file. For a
        // piece that plays its file from 100, a bookmark 2 seconds in is put at 102, and
        // bookmarksIn() later takes the 100 off again.
        const auto carrier = make<Recording>();
        if (bookmarks) {
            QList<Bookmark::Pointer> moved;
            for (const auto &bookmark : bookmarks->bookmarks())
                moved.append(bookmark->bookmarkByChangingPosition(bookmark->position() + from(piece)));
            carrier->setBookmarks(BookmarkList::listWithBookmarks(moved));
        }
        carrier->setTranscription(transcription.transcriptionAddingToTimestamp(from(piece)));
        carrier->setTranscriptionType(origin);
        set(piece, Recording::descriptionRecordingKey, variantOf(carrier));
    }
}

/// In a folder of its own. Null on failure.
Url temporaryCopy(const Url &source, Error *error) {
    auto &files = FileManager::defaultManager();
    const QString folder = files.createTemporaryFolder(Recording::localReferenceURL().path(), error);
    if (folder.isNull())
        return {};
    // The folder of its own lets the copy keep the source's name without meeting another copy of
    // that name.
    const Url copy = Url::fromFilePath(folder, true).appendingPathComponent(source.lastPathComponent());
    // Stays false also when the coordinator fails without ever calling the block.
    bool isCopied = false;
    FileCoordinator().read(
        source, 0,
        // A link would point nowhere from there.
        [&](const Url &place) {
            isCopied = files.copyItem(place.resolvingSymlinks().path(), copy.path(), error);
        },
        error);
    // The folder exists by now even if the copy doesn't, and would be left behind.
    if (!isCopied)
        Recording::removeTemporaryCopy(copy);
    return isCopied ? copy : Url();
}

/// The same stretches of temporary copies. Without those that can't be read, if the rest may be had; the
/// error then names them.
std::optional<QVariantList> withCopiedFiles(
    const QVariantList &descriptions, bool canLeaveOut, Error *error) {
    // A source is copied once, however many descriptions name it. A null copy marks one that
    // failed, which isn't tried again.
    QHash<Url, Url> copies;
    QHash<Url, QByteArray> states;
    QVariantList copied, unreadable;
    for (const QVariant &description : descriptions) {
        const Url source = url(description);
        if (!copies.contains(source)) {
            Error problem;
            // A recording that has just been stopped may still be on its way to the disk.
            RecorderClosing::waitUntilClosed(source.path());
            // Taken before the copy is made. If the file changes meanwhile, the noted state is the
            // older one, and the difference can be seen later.
            states.insert(source, stateOfFile(source));
            copies.insert(source, temporaryCopy(source, &problem));
            if (problem) {
                // The error is set anew with the longer list each time. It may be set although
                // descriptions are returned, so callers must go by the result.
                unreadable.append(QVariant::fromValue(source));
                fail(error, problem.withUserInfo(AudioFileConverterUnreadableURLsKey, unreadable));
            }
            // A full disk says nothing against the source.
            if (problem && (!canLeaveOut || problem.is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace))) {
                // Nobody would learn of the copies made so far. The null ones among them are
                // ignored.
                std::for_each(copies.begin(), copies.end(), Recording::removeTemporaryCopy);
                return {};
            }
        }
        // Stretches of a source without a copy are dropped here. The others keep the source and
        // its state under keys of their own, as the copy takes the place of the URL.
        if (const Url copy = copies.value(source)) {
            copied.append(description);
            setUrl(copied.last(), copy);
            set(copied.last(), Recording::descriptionSourceKey, QVariant::fromValue(source));
            set(copied.last(), Recording::descriptionSourceStateKey, states.value(source));
        }
    }
    // Several descriptions may share a copy, so it may only be removed when all of them are done
    // with. The list is empty if no source could be read and all could be left out.
    return copied;
}

} // namespace

QVariantList Recording::recordingDescriptionsChangingPosition(
    double position, double length, bool normalize) const {
    return {rangeOf(sharedFrom(&loading()), position, length, normalize)};
}

// Without 20 seconds from 10, a memo of 60 leaves 0 to 10 and 30 to 60. A length of 0 takes
// nothing away here and just splits the memo; nothing is left when the stretch covers all of it.
QVariantList Recording::recordingDescriptionsRemovingPosition(
    double position, double length, bool normalize) const {
    const auto self = sharedFrom(&loading());
    const double end = position + length;
    QVariantList rest;
    // A first part of length 0 must not be added: it would mean the whole memo.
    if (position > 0)
        rest.append(rangeOf(self, 0, position, normalize));
    if (duration() > end)
        rest.append(rangeOf(self, end, duration() - end, normalize));
    return rest;
}

// Cuts a range out of the time that the pieces play one after another. With pieces of 10, 20 and
// 30 seconds, a position of 15 and a length of 20, the first is skipped, the second gives its last
// 15 seconds and the third its first 5.
std::optional<QVariantList> Recording::recordingDescriptionsForDescriptions(
    const QVariantList &descriptions, double position, double length, Error *error) {
    const auto resolved =
        effectiveRecordingDescriptionsForDescriptions(descriptions, FileOperation::None, error);
    if (!resolved)
        return {};
    QVariantList range;
    double toSkip = position, toTake = length;
    for (QVariant piece : *resolved) {
        double available = SourceDescription::length(piece);
        std::unique_ptr<AudioFileReader> file;
        // Opens the file at most once for each piece, and only where its length or sample rate is
        // needed.
        const auto open = [&] {
            if (!file)
                file = AudioFileReader::open(url(piece).path(), error);
            return bool(file);
        };
        if (available == 0) {
            if (!open())
                return {};
            available = double(file->length()) / file->format().sampleRate - from(piece);
        }
        // Its start lies at or behind the file's end. With a length of 0 it would play up to the
        // end instead of not at all.
        if (available <= 0)
            continue;
        if (toSkip > 0) {
            if (available <= toSkip) {
                toSkip -= available;
                continue;
            }
            // The sample rate matters only where there's a volume boost to cut as well; other
            // files needn't be opened for it.
            const bool hasBoost =
                piece.toMap().value(AudioFileConverterSourceDescriptionVolumeBoostPosition).toDouble() > 0;
            cutStart(piece, toSkip, hasBoost && open() ? file->format().sampleRate : 0);
            // The pieces that follow are taken from their own start.
            available -= std::exchange(toSkip, 0);
        }
        if (length != 0) {
            // Has to come before the piece is added, since a remainder of 0 would be read as "up
            // to the end".
            if (toTake <= 0)
                break;
            available = std::min(available, toTake);
            toTake -= available;
        }
        // Every piece leaves with a length of its own, on which attachExtras() relies.
        setLength(piece, available);
        range.append(piece);
    }
    return range;
}

// A description that names a file stays as it is, a memo with an edit list is replaced by its
// pieces, and another memo gets its current file. The first one that can't be resolved ends it
// all, with nothing returned.
std::optional<QVariantList> Recording::effectiveRecordingDescriptionsForDescriptions(
    const QVariantList &descriptions, FileOperation fileOperation, Error *error) {
    QVariantList resolved;
    NotesOfMemos notes;
    for (const QVariant &description : descriptions) {
        if (url(description)) {
            resolved.append(description);
            continue;
        }
        const auto recording = recordingOf(description);
        const QVariantList editList = recording ? recording->sourceFileDescriptions() : QVariantList();
        if (!editList.isEmpty()) {
            // An edit list may name memos that have edit lists themselves; this call resolves
            // those, too.
            auto pieces =
                recordingDescriptionsForDescriptions(editList, from(description), length(description), error);
            if (!pieces)
                return {};
            attachExtras(*pieces, recording, from(description), notes);
            resolved += *pieces;
            continue;
        }
        const Url file = recording ? recording->currentURL() : Url();
        if (!file) {
            fail(error, Error::cocoa(CocoaError::FileReadInvalidFileName));
            return {};
        }
        // The memo stays in the description next to the file, so that its bookmarks and words can
        // still be found.
        resolved.append(description);
        setUrl(resolved.last(), file);
    }
    return fileOperation == FileOperation::None
               ? std::optional(resolved)
               : withCopiedFiles(resolved, fileOperation == FileOperation::CopyWhatCanBeRead, error);
}

// Removes the folder around the copy, too. Only for what temporaryCopy() has made: with a memo's
// own file, all its neighbours would go. Null is ignored.
void Recording::removeTemporaryCopy(const Url &copy) {
    if (copy)
        FileManager::defaultManager().removeItem(copy.deletingLastPathComponent().path());
}

// What was read is kept for this call only, so the next one sees changed bookmarks.
BookmarkList::Pointer Recording::bookmarksForRecordingDescriptions(
    const QVariantList &descriptions, double playbackRate) {
    NotesOfMemos notes;
    return bookmarksIn(descriptions, playbackRate, notes);
}

// Moves the notes that are given, not those that the memo has now. A carrier holding them takes
// this memo's place in the descriptions, and the memo itself isn't changed.
Recording::Notes Recording::movedNotes(const Notes &notes, const NewFile &file) const {
    if (file.descriptions.isEmpty())
        return notes;
    const auto carrier = make<Recording>();
    // Needed for stretches that go up to the end, and to tell whether one reaches it.
    carrier->setDuration(duration());
    carrier->setBookmarks(bookmarkListOf(notes.bookmarks));
    carrier->setTranscription(notes.transcription);
    carrier->setTranscriptionType(notes.transcriptionType);
    QVariantList descriptions = file.descriptions;
    // Pieces of other memos keep bringing their own notes.
    for (QVariant &description : descriptions)
        if (recordingOf(description).get() == this)
            set(description, descriptionRecordingKey, variantOf(carrier));

    Notes moved;
    // A picture that stays keeps its file, which may be out of reach just now.
    QHash<QString, QString> pictures;
    // Moved bookmarks are matched by uid, so a bookmark must keep it when its position changes.
    for (const auto &bookmark : carrier->bookmarks()->bookmarks())
        pictures.insert(bookmark->uid(), bookmark->imageFileName());
    if (const auto bookmarks = bookmarksForRecordingDescriptions(descriptions, file.playbackRate)) {
        for (const auto &bookmark : bookmarks->bookmarks())
            if (const QString picture = pictures.value(bookmark->uid()); !picture.isEmpty()) {
                bookmark->setImageFileName(picture);
                bookmark->setImageData({});
            }
        moved.bookmarks = bookmarks->array();
    }
    moved.transcription =
        transcriptionForRecordingDescriptions(descriptions, file.playbackRate, &moved.transcriptionType);
    return moved;
}

SVTranscription Recording::transcriptionForRecordingDescriptions(
    const QVariantList &descriptions, double playbackRate, qint64 *transcriptionType) {
    NotesOfMemos notes;
    return transcriptionIn(descriptions, playbackRate, transcriptionType, notes);
}
