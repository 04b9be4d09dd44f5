#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/SystemPath.h"
#include "Platform/Kernel/Values.h"
#include "SonveraShared/AudioFiles/BookmarkArchive.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingList.h"

#include <algorithm>

namespace {

QSet<const Object *> objectsIn(const QVariantList &elements) {
    QSet<const Object *> objects;
    for (const QVariant &element : elements)
        objects.insert(objectOf(element).get());
    return objects;
}

/// Those of the first list that aren't in the second.
QVariantList difference(const QVariantList &one, const QVariantList &other) {
    QVariantList rest = one;
    rest.removeIf([others = objectsIn(other)](
                      const QVariant &element) { return others.contains(objectOf(element).get()); });
    return rest;
}

/// A picture that has a file keeps it.
Bookmark::Pointer movedTo(const Bookmark &bookmark, double position) {
    const bool hasFile = !bookmark.imageFileName().isEmpty();
    const auto moved = Bookmark::bookmarkWithPosition(
        position, bookmark.text(), hasFile ? QByteArray() : bookmark.imageData(), bookmark.uid());
    if (hasFile)
        moved->setImageFileName(bookmark.imageFileName());
    return moved;
}

QString uidOf(const QVariant &element) {
    const auto bookmark = objectOf<Bookmark>(element);
    return bookmark ? bookmark->uid() : QString();
}

bool isSame(const Bookmark &one, const Bookmark &other) {
    // Files keep milliseconds, or frames.
    constexpr double sameMoment = 0.002;
    return std::abs(one.position() - other.position()) < sameMoment &&
           (one.text() == other.text() || (one.text().isEmpty() && other.text().isEmpty()));
}

/// Those of the first list that the second one lacks. Other programs don't keep their uids.
QList<Bookmark::Pointer> without(const QList<Bookmark::Pointer> &one, const QList<Bookmark::Pointer> &other) {
    QList<Bookmark::Pointer> rest = one;
    rest.removeIf([&](const auto &bookmark) {
        return std::any_of(
            other.begin(), other.end(), [&](const auto &kept) { return isSame(*bookmark, *kept); });
    });
    return rest;
}

} // namespace

BookmarkList::Pointer Recording::bookmarks() {
    if (!MainLoop::shared().isMainThread()) {
        if (const auto elements = loadedBookmarks())
            return bookmarkListOf(*elements);
        QVariantList elements;
        {
            const std::lock_guard lock(monitor());
            elements = m_bookmarkElements;
        }
        return bookmarkListOf(elements);
    }
    if (!m_bookmarks) {
        const auto list = make<BookmarkList>();
        m_bookmarksObservation =
            list->observe(KTNSSortedArrayArrayKey, [weak = std::weak_ptr(sharedFrom(this))](const Change &) {
                if (const auto self = weak.lock())
                    self->shownBookmarksDidChange();
            });
        {
            const std::lock_guard lock(monitor());
            m_bookmarks = list;
            m_areShownBookmarksBehind = true;
        }
        showBookmarks();
    }
    bool areHydrated = false;
    {
        const std::lock_guard lock(monitor());
        areHydrated = m_areBookmarksHydrated;
    }
    if (!areHydrated)
        MemoWork::fileOperationQueue()->async([self = sharedFrom(this)] {
            self->hydrateBookmarks();
            self->transcription();
        });
    return m_bookmarks;
}

void Recording::shownBookmarksDidChange() {
    if (m_isShowingBookmarks)
        return;
    const QVariantList now = m_bookmarks->array();
    const QVariantList before = std::exchange(m_shownBookmarks, now);
    const QVariantList removed = difference(before, now), added = difference(now, before);
    if (removed.isEmpty() && added.isEmpty())
        return;
    const std::lock_guard lock(monitor());
    // Others may have loaded or set bookmarks that aren't shown yet.
    changeBookmarks(m_areShownBookmarksBehind
                        ? bookmarkListOf(difference(m_bookmarkElements, removed) + added)->array()
                        : now);
}

void Recording::changeBookmarks(const QVariantList &elements) {
    const QVariantList before = std::exchange(m_bookmarkElements, elements);
    for (const QVariant &element : difference(before, elements))
        if (const auto bookmark = objectOf<Bookmark>(element);
            bookmark && !bookmark->imageFileName().isEmpty())
            m_unusedPictures.append(bookmark->imageFileName());
    m_bookmarkChanges.mark();
    markChanged(Row);
    noteSoon();
}

void Recording::showBookmarks() {
    if (!MainLoop::shared().isMainThread()) {
        const std::lock_guard lock(monitor());
        if (m_bookmarks)
            MainLoop::shared().post([self = sharedFrom(this)] { self->showBookmarks(); });
        return;
    }
    {
        const std::lock_guard lock(monitor());
        if (!m_bookmarks || !std::exchange(m_areShownBookmarksBehind, false))
            return;
        m_shownBookmarks = m_bookmarkElements;
    }
    if (objectsIn(m_bookmarks->array()) != objectsIn(m_shownBookmarks)) {
        m_isShowingBookmarks = true;
        m_bookmarks->setPreSortedArray(m_shownBookmarks);
        m_isShowingBookmarks = false;
    }
    // Whoever heard of it may have changed the list.
    shownBookmarksDidChange();
}

void Recording::releaseBookmarks() {
    const std::lock_guard lock(monitor());
    if (!m_areBookmarksHydrated || m_bookmarkChanges.areUnsaved() || m_bookmarks.use_count() > 1)
        return;
    m_bookmarksObservation.end();
    m_bookmarks = nullptr;
    m_shownBookmarks.clear();
    m_bookmarkElements.clear();
    m_fileBookmarks = {};
    m_areBookmarksHydrated = false;
}

void Recording::setBookmarks(const BookmarkList::Pointer &bookmarks) {
    hydrate();
    const auto list = bookmarks ? bookmarks : make<BookmarkList>();
    {
        const std::lock_guard lock(monitor());
        const bool isOther = !bookmarkListOf(m_bookmarkElements)->isEqual(*list);
        m_areShownBookmarksBehind |= isOther;
        m_areBookmarksHydrated = true;
        changeBookmarks(isOther ? list->array() : m_bookmarkElements);
    }
    showBookmarks();
}

void Recording::hydrateBookmarks() {
    {
        const std::lock_guard loading(m_bookmarksLoadingLock);
        {
            const std::lock_guard lock(monitor());
            if (m_areBookmarksHydrated || m_areUnreadBookmarksHeldBack)
                return;
        }
        bool areMoved = false;
        const QByteArray state = stateOfFile(currentURL());
        const auto stored = storedBookmarks();
        const std::lock_guard lock(monitor());
        // Bookmarks that can't be read now are read later, and until then none are saved over them.
        if (!stored || m_areBookmarksHydrated || m_areUnreadBookmarksHeldBack)
            return;
        QVariantList elements = stored->elements;
        m_fileBookmarks = {state, stored->areInFile ? elements : QVariantList()};
        const QList<RecordingEdit> edits = std::exchange(m_row.bookmarkEdits, {});
        for (QVariant &element : elements) {
            const auto bookmark = objectOf<Bookmark>(element);
            if (!bookmark)
                continue;
            // A place that is known holds, also when the file has it already.
            const QVariant known = m_row.movedBookmarks.value(bookmark->uid());
            double position = known.isValid() ? known.toDouble() : bookmark->position();
            for (const RecordingEdit &edit : known.isValid() ? QList<RecordingEdit>() : edits)
                position += position > edit.position ? edit.insertedLength : 0;
            if (position == bookmark->position())
                continue;
            element = variantOf(movedTo(*bookmark, position));
            m_row.movedBookmarks.insert(bookmark->uid(), position);
            areMoved = true;
        }
        if (m_bookmarkChanges.areUnsaved()) {
            // The user was faster.
            QSet<QString> changed;
            for (const QVariant &element : std::as_const(m_bookmarkElements))
                changed.insert(uidOf(element));
            elements.removeIf([&](const QVariant &element) { return changed.contains(uidOf(element)); });
            elements = bookmarkListOf(elements + m_bookmarkElements)->array();
        }
        m_bookmarkElements = elements;
        m_areBookmarksHydrated = true;
        if (areMoved || stored->isFileBehind || !edits.isEmpty()) {
            m_bookmarkChanges.mark();
            markChanged(Row);
        }
        m_areBookmarksInFile = stored->areInFile;
        m_areShownBookmarksBehind = true;
    }
    showBookmarks();
}

std::optional<QVariantList> Recording::loadedBookmarks() {
    for (int attempt = 0; attempt < 3; ++attempt) {
        hydrateBookmarks();
        const std::lock_guard lock(monitor());
        if (m_areBookmarksHydrated)
            return m_bookmarkElements;
    }
    return {};
}

bool Recording::takeBookmarksOfOthers(const Url &place, Error *error) {
    const QByteArray state = stateOfFile(place);
    {
        const std::lock_guard lock(monitor());
        if (!m_areBookmarksHydrated || m_fileBookmarks.state.isEmpty() || m_fileBookmarks.state == state)
            return true;
    }
    Error problem;
    const auto present = RecordingFile::recordingFileWithURL(place)->loadBookmarksAndReturnError(&problem);
    // A program that keeps none has taken none away.
    if (!present)
        return !problem || problem.domain() == RecordingFileErrorDomain || problem.isNoSuchFile() ||
               fail(error, problem);
    {
        const std::lock_guard lock(monitor());
        const auto former = bookmarkListOf(m_fileBookmarks.elements)->bookmarks();
        const auto removed = without(former, present->bookmarks());
        QList<Bookmark::Pointer> own = bookmarkListOf(m_bookmarkElements)->bookmarks();
        const auto unknown = without(present->bookmarks(), former);
        const auto added =
            without(without(unknown, bookmarkListOf(m_fileBookmarks.savedPerhaps)->bookmarks()), own);
        m_fileBookmarks = {state, present->array()};
        // One that was changed here, too, stays.
        const qsizetype isLess = own.removeIf([&](const auto &bookmark) {
            return std::any_of(removed.begin(), removed.end(),
                [&](const auto &gone) { return gone->uid() == bookmark->uid() && isSame(*gone, *bookmark); });
        });
        if (isLess == 0 && added.isEmpty())
            return true;
        QSet<QString> uids;
        for (const auto &bookmark : std::as_const(own))
            uids.insert(bookmark->uid());
        for (const auto &bookmark : added)
            own.append(uids.contains(bookmark->uid())
                           ? bookmark->bookmarkByChangingUID(Bookmark::generateUID())
                           : bookmark);
        changeBookmarks(BookmarkList::listWithBookmarks(own)->array());
        m_areShownBookmarksBehind = true;
    }
    showBookmarks();
    return true;
}

bool Recording::holdBackUnreadBookmarks() {
    const std::lock_guard lock(monitor());
    return m_areUnreadBookmarksHeldBack = !m_areBookmarksHydrated;
}

void Recording::moveBookmarks(const QStringList &uids, const RecordingEdit &insertion) {
    bool areUnread = false;
    {
        const std::lock_guard lock(monitor());
        m_areUnreadBookmarksHeldBack = false;
        areUnread = !m_areBookmarksHydrated;
        if (insertion.insertedLength == 0)
            return;
        if (areUnread)
            for (QVariant &position : m_row.movedBookmarks)
                if (position.toDouble() > insertion.position)
                    position = position.toDouble() + insertion.insertedLength;
        for (QVariant &element : m_bookmarkElements) {
            const auto bookmark = objectOf<Bookmark>(element);
            const bool isMoved = uids.contains(bookmark->uid());
            const double position = bookmark->position() + (isMoved ? insertion.insertedLength : 0);
            if (isMoved)
                element = variantOf(movedTo(*bookmark, position));
            if (isMoved || areUnread)
                m_row.movedBookmarks.insert(bookmark->uid(), position);
        }
        m_bookmarkElements = bookmarkListOf(m_bookmarkElements)->array();
        m_areShownBookmarksBehind = true;
        if (areUnread)
            m_row.bookmarkEdits.append(insertion);
        if (!uids.isEmpty())
            m_bookmarkChanges.mark();
        markChanged(Row);
    }
    showBookmarks();
    if (areUnread)
        MemoWork::fileOperationQueue()->async([self = sharedFrom(this)] {
            self->hydrateBookmarks();
            self->commitSynchronously(false);
        });
}

std::optional<Recording::StoredBookmarks> Recording::storedBookmarks() {
    const Url url = currentURL();
    if (!url)
        return StoredBookmarks();
    BookmarkList::Pointer list;
    Error problem;
    FileCoordinator coordinator(filePresenter());
    coordinator.read(
        url, 0,
        [&](const Url &place) {
            list = RecordingFile::recordingFileWithURL(place)->loadBookmarksAndReturnError(&problem);
        },
        &problem);
    if (list)
        return StoredBookmarks{list->array()};
    // A new memo's file may not be there yet; one that was there is out of reach.
    const bool isNew =
        problem.isNoSuchFile() && !fileModificationDateWhenHydrated() && value(&RecordingRow::duration) <= 0;
    if (problem && problem.domain() != RecordingFileErrorDomain && !isNew)
        return {};
    const bool hasRoom = !problem;
    problem = {};
    list = withExtrasOf(
        {}, [&](const QString &name) { return MemoExtras::bookmarksForFileNamed(name, &problem); });
    if (problem)
        return {};
    return list ? StoredBookmarks{list->array(), false, hasRoom} : StoredBookmarks();
}

std::optional<QStringList> Recording::bookmarkPictureFileNames() {
    QVariantList elements;
    bool areHydrated = false;
    {
        const std::lock_guard lock(monitor());
        elements = m_bookmarkElements;
        areHydrated = m_areBookmarksHydrated;
    }
    if (!areHydrated) {
        const auto stored = storedBookmarks();
        // A memo with sound has a file, wherever that is just now.
        if (!stored || (stored->elements.isEmpty() && duration() > 0 && !KT_fileExistsAtURL(currentURL())))
            return {};
        elements += stored->elements;
    }
    QStringList names;
    for (const QVariant &element : std::as_const(elements))
        if (const auto bookmark = objectOf<Bookmark>(element);
            bookmark && !bookmark->imageFileName().isEmpty())
            names.append(bookmark->imageFileName());
    return names;
}

void Recording::removeCutPictures(const QVariantList &formerBookmarks, const QString &formerFileName) {
    // A WAV file names its pictures itself, and may come back from the trash.
    if (formerFileName.endsWith(QStringLiteral(".wav"), Qt::CaseInsensitive) &&
        KTNSFileManagerTrash::defaultManager()->trashEnabled())
        return;
    QStringList pictures;
    for (const auto &bookmark : bookmarkListOf(formerBookmarks)->bookmarks())
        if (!bookmark->imageFileName().isEmpty())
            pictures.append(bookmark->imageFileName());
    const auto list = recordingList();
    if (pictures.isEmpty() || !list)
        return;
    // The list is loaded there, too, so that it's complete.
    RecordingList::listOperationQueue()->async([list, pictures] {
        const auto used = list->usedPictureFileNames();
        for (const QString &picture : pictures)
            if (used && !used->contains(picture))
                FileManager::defaultManager().removeItem(
                    Bookmark::absoluteImageFilePathFromFileName(picture));
    });
}

void Recording::deleteAllBookmarks() {
    setBookmarks(nullptr);
}

bool Recording::areBookmarksDirty() const {
    const std::lock_guard lock(monitor());
    return m_bookmarkChanges.areUnsaved();
}

void Recording::upgradeDBAddingBookmarksText() {
    hydrateBookmarks();
    {
        const std::lock_guard lock(monitor());
        markChanged(Row);
    }
    commitRow();
}

bool Recording::audioFileStillExists() const {
    // What is recorded into it comes back when that ends.
    if (m_askedWriteCoordinations > 0)
        return true;
    const Url current = currentURL();
    QList<Url> files = usedURLs();
    {
        const std::lock_guard lock(monitor());
        // In a cloud that is out of reach, or about to be made.
        if (!m_row.fileName.isEmpty() && (!current || (!m_row.fileModified && !m_reservedNames.isEmpty())))
            return true;
    }
    if (current)
        files.append(current);
    // A file of the same name in the other Unicode form may be another memo's.
    const auto list = recordingList();
    const auto isOthers = [&](const Url &url) {
        const QString found = textOf(systemPath(url.path())), name = found.mid(found.lastIndexOf(u'/') + 1);
        const auto owner =
            list && name != url.lastPathComponent() ? list->recordingForFileName(name) : nullptr;
        return owner && owner.get() != this && owner->fileName() == name;
    };
    return files.isEmpty() || !std::all_of(files.begin(), files.end(),
                                  [&](const Url &url) { return hasMemoFileGone(url) || isOthers(url); });
}
