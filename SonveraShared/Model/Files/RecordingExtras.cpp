// What lies beside a memo's file: given away with the file, and taken back with it.

#include "Platform/Kernel/Values.h"
#include "SonveraShared/AudioFiles/BookmarkArchive.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Recording.h"
#include "SonveraShared/Model/RowSync.h"

namespace {
// Newer than what the file has.
const QString unsavedBookmarksKey = u"unsavedBookmarks"_s, unsavedWordsKey = u"unsavedWords"_s;

/// With the pictures that they have in files.
QByteArray wholeArchiveOf(const QVariantList &elements) {
    // The list's own bookmarks stay untouched, since each picture goes into a changed copy that
    // takes the place of the former one in this local list.
    QList<Bookmark::Pointer> bookmarks = bookmarkListOf(elements)->bookmarks();
    for (auto &bookmark : bookmarks) {
        Error error;
        // A bookmark without an image file name stays as it is. A picture file that no longer
        // exists counts as read, because looking for its name later wouldn't find it either.
        const QByteArray picture = bookmark->imageData(&error);
        // One that can't be read now is found by its name when the memo comes back.
        if (!bookmark->imageFileName().isEmpty() && (!error || error.isNoSuchFile()))
            bookmark = bookmark->bookmarkByChangingImageData(picture);
    }
    return archiveOf(*BookmarkList::listWithBookmarks(bookmarks));
}
} // namespace

// Collects the notes as they are now, unsaved ones first, for somebody who takes them along with
// the file. Whatever could be read is in extras even when a problem is reported, so a caller has
// to look at the answer before relying on it being whole.
bool Recording::readExtras(Unsaved &extras, Error *error) {
    hydrateBookmarks();
    Error problem;
    takeBookmarksOfOthers(currentURL(), &problem);
    extras.bookmarks = loadedBookmarks();
    if (!extras.bookmarks)
        problem = Error::cocoa(CocoaError::FileReadUnknown);
    extras.transcription = m_transcript.state().unsaved;
    // The file's own words are asked for just when none are unsaved, as unsaved ones are newer and
    // would be hidden by them.
    if (!extras.transcription)
        extras.transcription = m_transcript.following(savedTranscription(&problem));
    return !problem || fail(error, problem);
}

// Gathers what would be lost if the row went and the file stayed. Bookmarks count if they are
// loaded and unsaved, words if they are unsaved. A clean file without a fingerprint, with no such
// notes and position 0, gives an empty map.
QVariantMap Recording::whatOnlyRowKnows() const {
    QVariantMap information;
    if (fingerprint() || isFileDirty())
        information = infoDictionary();
    if (const auto bookmarks = m_bookmarks.state(); bookmarks.areLoaded && bookmarks.areUnsaved)
        information.insert(unsavedBookmarksKey, wholeArchiveOf(bookmarks.elements));
    if (const auto words = m_transcript.state().unsaved)
        information.insert(unsavedWordsKey, words->VTTString());
    // Inserted last, so that the present position replaces one that the dictionary may have
    // brought.
    if (const double position = lastPosition(); position > 0)
        information.insert(lastPositionKey, position);
    return information;
}

// First tries to put everything back beside the file. If that storing fails, the notes become
// unsaved changes of the memo itself. takeExtras works on its own copy of the map, so all entries
// are still there for the second attempt.
void Recording::takeExtrasFromTrash(const QVariantMap &extras) {
    if (!takeExtras(extras))
        takeNotesUnsaved(extras);
    const std::lock_guard lock(m_valuesLock);
    m_needsFileNameUpdateUsingTitle = true;
    markChanged(Row);
}

bool Recording::takeExtras(QVariantMap extras) {
    // Taken out before storeAll, which thus gets the other extras without the values. The position
    // and both kinds of unsaved notes are then taken out of the values, or a map with nothing but
    // a position would pass for changed values and mark the file as well.
    QVariantMap information = extras.take(MemoExtras::informationKey).toMap();
    const bool areStored = MemoExtras::storeAll(extras, fileName());
    const QVariant position = information.take(lastPositionKey), words = information.take(unsavedWordsKey);
    const auto bookmarks = bookmarksInArchive(information.take(unsavedBookmarksKey).toByteArray());
    if (!information.isEmpty()) {
        setRecordingInfoFromDictionary(information, true, true);
        // Without its uid, these aren't all of a memo's values, and the file has the others.
        const QStringList changed =
            information.contains(RecordingFileMetadataKeyUID) ? QStringList{QString()} : information.keys();
        const std::lock_guard lock(m_valuesLock);
        for (const QString &key : changed)
            markChanged(Row | File, key);
    }
    if (isNumber(position))
        setLastPosition(position.toDouble());
    // Values come first and unsaved notes after them. An entry that is absent leaves what the memo
    // has.
    if (bookmarks)
        setBookmarks(bookmarks);
    if (words.isValid())
        setTranscription(SVTranscription::transcriptionForVTTString(words.toString()));
    return areStored;
}

// What is already stored wins: bookmarks are taken when there are none or the stored list is
// empty, words when no saved ones are found. So a second call can't replace notes that are there.
void Recording::takeNotesUnsaved(const QVariantMap &extras) {
    const auto stored = storedBookmarks();
    if (const auto bookmarks = MemoExtras::bookmarksIn(extras);
        bookmarks && (!stored || stored->elements.isEmpty()))
        setBookmarks(bookmarks);
    Error error;
    if (const SVTranscription words = MemoExtras::transcriptionIn(extras);
        !words.isNull() && savedTranscription(&error).isNull())
        setTranscription(words);
}

bool Recording::keepExtrasOfLostFile() {
    const QString name = fileName();
    // Extras are kept by file name, so without one there is nothing to do, and that counts as
    // success.
    if (name.isEmpty())
        return true;
    // After a failure the later steps are skipped, and the file isn't noted as lost, since the
    // last line asks for all of them to have worked.
    bool areKept = true;
    if (const auto bookmarks = m_bookmarks.state(); bookmarks.areLoaded && bookmarks.areUnsaved)
        areKept = MemoExtras::setBookmarks(bookmarkListOf(bookmarks.elements), name);
    if (const auto transcription = m_transcript.state().unsaved)
        areKept = areKept && MemoExtras::storeTranscription(*transcription, name);
    // Nothing that the file says itself, or else it would be written when it's back.
    Error error;
    QVariantMap information =
        fingerprint() && isFileDirty() ? infoDictionary() : MemoExtras::storedInformation(name, &error);
    if (const double position = lastPosition(); position > 0)
        information.insert(lastPositionKey, position);
    // If the stored information couldn't be read, it isn't written either: a map with just the
    // position would replace it.
    if (!error && !information.isEmpty())
        areKept = areKept && MemoExtras::storeInformation(information, name);
    return areKept && !error && MemoExtras::keepExtrasOfLostFile(name, uid(), fingerprint());
}

// The counterpart of keepExtrasOfLostFile, for a file that has turned up again. The kept extras
// are forgotten after they were read without error, stored and saved with the row. If one of these
// fails, they stay and can be taken another time.
void Recording::takeExtrasOfLostFile(const QString &formerName) {
    if (!MemoExtras::mayBeLostFile(formerName))
        return;
    const MemoFile file(currentURL());
    Error error;
    const QVariantMap extras = MemoExtras::extrasOfLostFile(file, formerName, &error);
    if (!extras.isEmpty())
        RowSync::leave();
    // Later, they would be older than what the memo has, but until its row is saved, nobody else has them.
    if (!extras.isEmpty() && takeExtras(extras) && !error && commitRow())
        MemoExtras::forgetLostFile(file, formerName);
}
