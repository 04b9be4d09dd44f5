/*
 * Deals with memo files that other programs have written. A changed file is read again, and a copy
 * of its bookmarks and words is kept in the database, to be had back when somebody writes the file
 * without them. A uid in the metadata is the sign that a file has all of the memo's values; where
 * it is absent, missing notes count as left out and not as deleted. If the file has grown at its
 * end, growOwnFile notes the added sound in m_addedSound, and moveNotesBehindAddedSound uses that
 * up once the new bookmarks are loaded.
 */
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Files/FileReading.h"
#include "Platform/Kernel/ThreadRules.h"
#include "Platform/Kernel/Values.h"
#include "SonveraShared/AudioFiles/BookmarkArchive.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/KeptPictures.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/MemoValues.h"
#include "SonveraShared/Model/Recording.h"

#include <cmath>

namespace {

/// In seconds. Formats differ by so much in what they say of the same sound.
constexpr double tolerance = 0.1;

} // namespace

void Recording::readChangesOfOthers() {
    expectOtherThread();
    const Url url = currentURL();
    const auto file = url ? FileManager::defaultManager().file(url.path()) : std::optional<FolderFile>();
    if (!file || !KT_isDownloadedAndCurrent(url))
        return;
    // A number of 0 means that none is known and doesn't count as a difference. The number also
    // finds a file that was replaced by one with the same date.
    const bool isOther = fileNumber() != 0 && fileNumber() != file->number;
    if (isOther || !isHydrated() || fileModificationDateWhenHydrated() != file->modificationDate)
        hydrateFromCurrentURLAndReturnError();
}

// A memo without a database or a row answers empty notes, not a missing value. A missing value
// comes from the database alone, and notesLeftOutByOthers passes it on.
std::optional<RecordingDatabase::KeptNotes> Recording::keptNotes() const {
    const auto database = this->database();
    const qint64 row = primaryKey();
    return database && row != 0 ? database->keptNotes(row) : RecordingDatabase::KeptNotes{"", ""};
}

// Has three outcomes: no value if it can't be told, empty notes if the file has its uid and so
// speaks for itself, and the kept ones if the uid is missing. Without kept notes the file isn't
// even opened.
std::optional<RecordingDatabase::KeptNotes> Recording::notesLeftOutByOthers() const {
    const auto kept = keptNotes();
    if (!kept || (kept->bookmarks.isEmpty() && kept->words.isEmpty()))
        return kept;
    Error problem;
    const bool isNamed = RecordingFile::recordingFileWithURL(currentURL())
                             ->loadMetadataAndReturnError(&problem)
                             .contains(RecordingFileMetadataKeyUID);
    return problem ? std::nullopt : isNamed ? std::optional(RecordingDatabase::KeptNotes()) : kept;
}

// Reads the notes from the file and saves them in the row. It gives up silently if the file isn't
// downloaded, isn't its turn to be read, or couldn't be read for a passing reason, so that a later
// call can try again.
void Recording::keepNotesOfFile() {
    expectOtherThread();
    const auto database = this->database();
    // What a scan has just read is still to be saved.
    if (database)
        commitRow();
    // Just what identifies the row and the state of the file is copied, under the lock. The slow
    // reading then goes on without it.
    RecordingRow row;
    {
        const std::lock_guard lock(m_valuesLock);
        row.primaryKey = m_row.primaryKey;
        row.uid = m_row.uid;
        row.fileModified = m_row.fileModified;
    }
    const Url url = currentURL();
    if (!database || row.primaryKey == 0 || !url || !KT_isDownloadedAndCurrent(url) ||
        FileReading::turnOf(url.path()) != FileReading::Turn::Now)
        return;
    Error problem;
    // One for each part, so that bookmarks can still be taken when the words fail, and the other
    // way round.
    std::array<Error, 3> reading;
    FileCoordinator coordinator(filePresenter());
    coordinator.read(
        url, 0,
        [&](const Url &place) {
            const auto file = RecordingFile::recordingFileWithURL(place);
            const auto bookmarks = file->loadBookmarksAndReturnError(&reading[0]);
            const MP4Subtitle words = file->loadTranscriptionAndReturnError(&reading[1]);
            // What another program has left out stays as it was kept before.
            const bool isNamed =
                file->loadMetadataAndReturnError(&reading[2]).contains(RecordingFileMetadataKeyUID);
            // An empty list from a file with its uid is kept as empty, since the bookmarks were
            // removed there. From a file without one, an empty list leaves the row's field unset.
            if (!reading[0] && (isNamed || (bookmarks && !bookmarks->isEmpty())))
                keepBookmarks(bookmarks ? *bookmarks : *make<BookmarkList>(), row);
            if (!reading[1] && (isNamed || !words.isNull()))
                row.keptWords =
                    MemoTranscript::wordsToKeep(SVTranscription::transcriptionWithMP4Subtitle(words));
        },
        &problem);
    // A damaged file, or a kind without room for them, is read again only once it has changed.
    const bool isRead = !problem && std::ranges::all_of(reading, [](const Error &error) {
        return !error || isDamage(error) || error.domain() == RecordingFileErrorDomain;
    });
    if (!isRead)
        return;
    // Keeps other saving of the row out. Pictures follow after the row is written, and just if
    // bookmarks were read, or those kept before would be replaced for nothing.
    const std::lock_guard commit(m_commitLock);
    if (database->keepNotes(row) && !row.keptBookmarks.isNull())
        KeptPictures::keep(row.uid, row.keptPictures);
}

// Answers null for an archive that is empty or can't be read. A bookmark whose kept picture isn't
// found stays in the list as it was archived.
BookmarkList::Pointer Recording::keptBookmarks(const QByteArray &archive, Error *error) const {
    const auto list = archive.isEmpty() ? nullptr : bookmarksInArchive(archive);
    if (!list)
        return nullptr;
    QList<Bookmark::Pointer> bookmarks = list->bookmarks();
    for (auto &bookmark : bookmarks)
        if (const auto picture = KeptPictures::find(uid(), bookmark->imageFileName(), error))
            bookmark = bookmark->bookmarkByChangingImageData(*picture);
    return BookmarkList::listWithBookmarks(bookmarks);
}

// Tells whether sound of the memo still lies in files of its own. With parts of 60 seconds in all
// and a file of 30, it does if one of the parts' files is still there; with a file of 60.05 it
// doesn't, as the difference is within the tolerance. A dictionary without a duration counts as 0
// seconds.
bool Recording::lacksPartsOf(const QVariantMap &dictionary) const {
    const EditList editList = value(&RecordingRow::editList);
    const double duration = dictionary.value(ownFileDurationKey).toDouble();
    // A file that is as long as all parts together has them inside.
    return std::any_of(editList.begin(), editList.end(), [](const SoundPart &part) {
        return part.file && !hasMemoFileGone(part.file);
    }) && std::abs(duration - editList.duration()) > tolerance;
}

// Takes the file's new length and, if the memo is put together from parts, lets its own part grow.
// From 30 to 42 seconds, 12 are inserted; from 30 to 30.05, just the length is noted. A shorter
// file doesn't reduce the length of a memo with parts. It changes the row without locking, so the
// caller has to hold m_valuesLock.
void Recording::growOwnFile(double duration) {
    const double former = m_row.ownFileDuration;
    m_row.ownFileDuration = m_row.editList.isEmpty() ? duration : std::max(former, duration);
    if (m_row.editList.isEmpty() || former <= 0 || duration <= former + tolerance)
        return;
    // The edit list answers where the sound was inserted, with nothing removed there. Bookmarks
    // from that position on are remembered by uid, because the list will be replaced before they
    // are moved.
    m_addedSound = {{m_row.editList.growOwnFile(former, duration), 0, duration - former}, {}};
    // The file's own aren't loaded yet.
    for (const QVariant &element : m_bookmarks.state().elements)
        if (const auto bookmark = objectOf<Bookmark>(element);
            bookmark->position() >= m_addedSound.edit.position)
            m_addedSound.bookmarksBehind.append(bookmark->uid());
    m_row.duration = m_row.editList.duration();
    markChanged(Row | File, sourceFileDescriptionsKey);
}

// Has to run after the bookmarks were loaded anew, with the list and the unsaved state from before
// the loading, as both are gone by then.
void Recording::moveNotesBehindAddedSound(
    const QVariantMap &dictionary, const QVariantList &formerBookmarks, bool wasTranscriptionUnsaved) {
    EditList editList;
    AddedSound added;
    {
        const std::lock_guard lock(m_valuesLock);
        editList = m_row.editList;
        // Emptied while it is taken, so that the same growth can't move the notes twice.
        added = std::exchange(m_addedSound, {});
    }
    if (editList.isEmpty())
        return;
    // Without a list of parts, the file can't speak for bookmarks that lie in other files. Former
    // ones that it lacks are added again if their place is in such a part.
    if (!isList(dictionary.value(sourceFileDescriptionsKey))) {
        QList<Bookmark::Pointer> all = bookmarks()->bookmarks();
        QSet<QString> known;
        for (const auto &bookmark : std::as_const(all))
            known.insert(bookmark->uid());
        const qsizetype count = all.size();
        for (const QVariant &element : formerBookmarks) {
            const auto bookmark = objectOf<Bookmark>(element);
            // The edit list has grown already, but the bookmarks haven't moved. One at 35 seconds,
            // with 12 inserted at 30, is looked up at 47. It is added with 35 all the same, and
            // moveBookmarks shifts it below.
            const double place =
                bookmark->position() +
                (added.bookmarksBehind.contains(bookmark->uid()) ? added.edit.insertedLength : 0);
            if (!known.contains(bookmark->uid()) && editList[editList.partAt(place)].file)
                all.append(bookmark);
        }
        if (all.size() > count)
            setBookmarks(BookmarkList::listWithBookmarks(all));
    }
    if (added.edit.insertedLength <= 0)
        return;
    // A transcription that was read has the file's own time.
    if (wasTranscriptionUnsaved)
        editTranscription(added.edit);
    moveBookmarks(added.bookmarksBehind, added.edit);
}
