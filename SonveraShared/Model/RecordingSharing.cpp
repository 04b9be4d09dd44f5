/*
 * Turns a memo into what can be given away, and takes in what another memo object brings. For
 * sharing, the texts, pictures and transcript become temporary files whose URLs can go out behind
 * the memo's own; for the pasteboard, the whole file is read into a map under its type. In the
 * other direction, bookmarks of another memo are merged without overwriting any text or picture,
 * its row is only compared, and the names of what differs are returned.
 */
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/PortableName.h"
#include "Platform/Formats/ForeignPicture.h"
#include "SonveraShared/AudioFiles/BookmarkArchive.h"
#include "SonveraShared/AudioFiles/MemoFormats.h"
#include "SonveraShared/Model/MemoResources.h"

#include <algorithm>

namespace {

/// Bytes of the largest file that is copied whole.
constexpr quint64 pasteboardLimit = 29'999'999;

} // namespace

QList<Url> temporaryResourcesOf(Recording &recording, Error *error) {
    QList<Url> files;
    // A file that fails sets the error and is left out while the others are still written, so a
    // list can come together with an error. Empty content makes no file and is no error.
    const auto add = [&](const QString &name, const QString &extension, const QByteArray &content) {
        if (content.isEmpty())
            return;
        const Url url =
            KT_sharedTemporaryFileURLWithName(fittingFileName(portableFileName(name), {}, extension));
        if (!url)
            fail(error, Error::cocoa(CocoaError::FileWriteUnknown));
        else if (FileManager::defaultManager().writeFile(content, url.path(), error))
            files.append(url);
    };
    // Off the main thread this reads the file if it must. On the main thread a transcription that
    // isn't known yet is null here, and no transcript file is made.
    const SVTranscription transcription = recording.transcription();
    const bool hasText = !transcription.isNull() && !transcription.isEmpty();
    const auto bookmarks = recording.bookmarks();
    // A memo "Talk" with a timed transcript and bookmark texts gives "Talk_.vtt" for the bookmarks
    // and "Talk.vtt" for the transcript. Without the underscore both would ask for the same name.
    const QString title = recording.title();
    // Only their texts stand there.
    if (!bookmarks->joinedText().isEmpty())
        add(hasText ? title + u'_' : title, u"vtt"_s,
            bookmarks->VTTStringForDuration(recording.duration()).toUtf8());
    for (const auto &bookmark : bookmarks->bookmarks())
        if (bookmark->isImageAvailable())
            add(title + u'-' + bookmark->HTMLDescriptionIncludingMilliseconds(false), u"jpg"_s,
                jpegOf(bookmark->imageWithText()));
    if (transcription.hasTimes())
        add(title, u"vtt"_s, transcription.VTTString().toUtf8());
    else if (hasText)
        add(title, u"txt"_s, transcription.formattedString().toUtf8());
    return files;
}

// Takes what could be written and drops the errors of the rest. The memo's own file comes first,
// but is missing when there is no current URL, even if it was asked for.
QList<Url> Recording::URLsForResourcesIncludingRecording(bool includingRecording) {
    QList<Url> files = temporaryResourcesOf(*this, nullptr);
    if (const Url url = currentURL(); url && includingRecording)
        files.prepend(url);
    return files;
}

// The last condition makes sure that dictionaryForPasteboard() has a type to put the content
// under.
bool Recording::isCopyable() const {
    return containsAudio() && !containsSourceFileDescriptions() && !hasReadPreventingProgress() &&
           !MemoFormats::UTIForFileExtension(format()).isNull();
}

// Not just a question: changes that wait are committed here, because dictionaryForPasteboard()
// reads the file and not the memo object. Ask this first; it's also the place where the size limit
// is applied.
bool Recording::hasDictionaryForPasteboard() {
    if (!isCopyable() || fileSize() > pasteboardLimit)
        return false;
    // The copy should say what the memo says.
    if (isFileDirty() || areBookmarksDirty())
        commit();
    return true;
}

QVariantMap Recording::dictionaryForPasteboard() {
    const MemoFileAccess file = isCopyable() ? coordinateReadingURLError() : MemoFileAccess();
    const QByteArray content =
        file ? FileManager::defaultManager().contentsOfFile(file.url().path()) : QByteArray();
    // Null content, as without access to the file, gives an empty map. Content that is empty but
    // not null would still be put under its type.
    return content.isNull() ? QVariantMap()
                            : QVariantMap{{MemoFormats::UTIForFileExtension(format()), content}};
}

// Fills gaps and overwrites nothing. If the own text is empty and the other is "B", "B" is taken;
// if they are "A" and "B", "A" stays and the result is false. An empty text or null picture on the
// other side is no conflict.
bool Recording::mergeBookmarks(const BookmarkList &others) {
    bool areAllMerged = true;
    // Changing a bookmark gives a new object, so the key is the old one that has to make room for
    // it.
    QHash<const Object *, Bookmark::Pointer> changed;
    QVariantList added;
    const auto own = bookmarks()->bookmarks();
    for (const auto &other : others.bookmarks()) {
        const auto found = std::find_if(
            own.begin(), own.end(), [&](const auto &bookmark) { return bookmark->uid() == other->uid(); });
        if (found == own.end()) {
            added.append(variantOf(other));
            continue;
        }
        Bookmark::Pointer merged = *found;
        if (merged->text().isEmpty() && !other->text().isEmpty())
            merged = merged->bookmarkByChangingText(other->text());
        else if (!other->text().isEmpty())
            areAllMerged &= merged->text() == other->text();
        // Works on `merged`, not on the bookmark found, so that a text filled in just before is
        // kept when a picture is added.
        const QByteArray picture = merged->imageData(), otherPicture = other->imageData();
        if (picture.isNull() && !otherPicture.isNull())
            merged = merged->bookmarkByChangingImageData(otherPicture);
        else if (!otherPicture.isNull())
            areAllMerged &= picture == otherPicture;
        if (merged != *found)
            changed.insert(found->get(), merged);
    }
    // Merging the same bookmarks a second time ends here, without announcing a change.
    if (changed.isEmpty() && added.isEmpty())
        return areAllMerged;
    m_bookmarks.replace(changed, added);
    bookmarksDidChange();
    showBookmarks();
    return areAllMerged;
}

QStringList Recording::updateInfoUsingRecording(const Pointer &other) {
    const auto bookmarks = other->bookmarks();
    other->hydrate();
    RecordingRow theirs;
    {
        // Only the copying happens under the other memo's lock. It's released before updateInfo()
        // works on this memo, so two memos that update from each other can't block one another
        // here.
        const std::lock_guard lock(other->m_valuesLock);
        theirs = other->m_row;
    }
    return updateInfo(theirs, *bookmarks);
}

// Title, date, downloaded, star and reminder aren't taken over, only compared. "Bookmarks" is
// named only for a conflict, not for bookmarks that could be merged; an empty list means that no
// difference is left.
QStringList Recording::updateInfo(const RecordingRow &theirs, const BookmarkList &bookmarks) {
    hydrate();
    QStringList names;
    const auto add = [&](bool isSame, const QString &key) {
        if (!isSame)
            names.append(localizedText(key));
    };
    add(mergeBookmarks(bookmarks), u"Bookmarks"_s);
    add(title() == theirs.title, u"RecordingIdName"_s);
    // Files keep milliseconds.
    const auto one = date(), another = theirs.date;
    // Dates 0.4 ms apart are the same, dates 2 ms apart aren't. Two missing dates are the same,
    // one missing date is a difference.
    const bool isSameDate = one && another ? std::abs(one->secondsSince(*another)) < 0.001 : one == another;
    add(isSameDate, u"RecordingIdDate"_s);
    add(downloaded() == theirs.downloaded, u"RecordingIdDownloaded"_s);
    add(star() == theirs.star, u"RecordingIdStar"_s);
    add(reminderDate() == theirs.reminderDate, u"RecordingIdReminder"_s);
    return names;
}
