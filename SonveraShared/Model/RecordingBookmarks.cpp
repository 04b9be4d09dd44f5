#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/AudioFiles/BookmarkArchive.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingList.h"

BookmarkList::Pointer Recording::bookmarks() {
    if (!MainLoop::shared().isMainThread()) {
        const auto loaded = loadedBookmarks();
        return bookmarkListOf(loaded ? *loaded : m_bookmarks.state().elements);
    }
    if (!m_bookmarks.shown()) {
        m_bookmarks.beginShowing(whileAlive(this, &Recording::shownBookmarksDidChange));
        showBookmarks();
    }
    if (!m_bookmarks.state().areLoaded)
        MemoWork::fileOperationQueue()->async([self = sharedFrom(this)] {
            self->hydrateBookmarks();
            self->transcription();
        });
    return m_bookmarks.shown();
}

void Recording::bookmarksDidChange() {
    markRowChanged();
    noteSoon();
}

void Recording::shownBookmarksDidChange() {
    if (m_bookmarks.takeShown())
        bookmarksDidChange();
}

void Recording::showBookmarks() {
    if (!m_bookmarks.isShownBehind())
        return;
    if (!MainLoop::shared().isMainThread()) {
        MainLoop::shared().post([self = sharedFrom(this)] { self->showBookmarks(); });
        return;
    }
    m_bookmarks.show();
    // Whoever heard of it may have changed the list.
    shownBookmarksDidChange();
}

void Recording::setBookmarks(const BookmarkList::Pointer &bookmarks) {
    hydrate();
    m_bookmarks.set(bookmarks ? *bookmarks : *make<BookmarkList>());
    bookmarksDidChange();
    showBookmarks();
}

void Recording::loadBookmarks(bool anew) {
    {
        const std::lock_guard loading(m_loadingLock);
        if (anew)
            m_bookmarks.loadAnew();
        if (!m_bookmarks.canLoad())
            return;
        const QByteArray state = stateOfFile(currentURL());
        // Bookmarks that can't be read now are read later, and until then none are saved over them.
        const auto stored = storedBookmarks();
        const bool isFileBehind = stored && m_bookmarks.load(*stored, state);
        // Rows of earlier versions have none.
        const auto kept = stored && !stored->elements.isEmpty() ? keptNotes() : std::nullopt;
        if (isFileBehind || (kept && kept->bookmarks.isNull()))
            markRowChanged();
    }
    showBookmarks();
}

std::optional<QVariantList> Recording::loadedBookmarks() {
    for (int attempt = 0; attempt < 3; ++attempt) {
        hydrateBookmarks();
        if (const auto now = m_bookmarks.state(); now.areLoaded)
            return now.elements;
    }
    return {};
}

bool Recording::takeBookmarksOfOthers(const Url &place, Error *error) {
    const QByteArray state = stateOfFile(place);
    if (!m_bookmarks.mayFileHaveOthers(state))
        return true;
    Error problem;
    const auto present = RecordingFile::recordingFileWithURL(place)->loadBookmarksAndReturnError(&problem);
    // A program that keeps none has taken none away.
    if (!present)
        return !problem || problem.domain() == RecordingFileErrorDomain || problem.isNoSuchFile() ||
               fail(error, problem);
    if (m_bookmarks.takeChangesOfOthers(*present, state)) {
        bookmarksDidChange();
        showBookmarks();
    }
    return true;
}

void Recording::moveBookmarks(const QStringList &uids, const RecordingEdit &insertion) {
    const bool areSomeUnread = m_bookmarks.move(uids, insertion);
    if (insertion.insertedLength == 0)
        return;
    markRowChanged();
    showBookmarks();
    if (areSomeUnread)
        MemoWork::fileOperationQueue()->async([self = sharedFrom(this)] {
            self->hydrateBookmarks();
            self->commitSynchronously(false);
        });
}

std::optional<MemoBookmarks::Stored> Recording::storedBookmarks() {
    const Url url = currentURL();
    if (!url)
        return MemoBookmarks::Stored();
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
        return MemoBookmarks::Stored{list->array()};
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
    if (!list && hasRoom) {
        const auto kept = notesLeftOutByOthers();
        if (!kept)
            return {};
        list = keptBookmarks(kept->bookmarks, &problem);
        if (problem)
            return {};
    }
    return list ? MemoBookmarks::Stored{list->array(), false, hasRoom} : MemoBookmarks::Stored();
}

std::optional<QStringList> Recording::bookmarkPictureFileNames() {
    const auto known = m_bookmarks.state();
    QVariantList elements = known.elements;
    if (!known.areLoaded) {
        const auto stored = storedBookmarks();
        // A memo with sound has a file, wherever that is just now.
        if (!stored || (stored->elements.isEmpty() && duration() > 0 && !KT_fileExistsAtURL(currentURL())))
            return {};
        elements += stored->elements;
    }
    return picturesOf(elements);
}

void Recording::removeBookmarksBesideFile() {
    const MemoFileLock::Hold hold = m_fileLock->takeIfFree();
    if (!hold) {
        m_fileLock->whenFree([self = sharedFrom(this)] { self->removeBookmarksBesideFile(); });
        return;
    }
    // New ones may be kept there by now.
    if (areBookmarksDirty())
        return;
    QStringList pictures = picturesOf(m_bookmarks.state().elements);
    const bool areRemoved = withExtrasOf({}, [&](const QString &name) {
        // The memo may have read its file anew since, and names none of them any more.
        if (const auto kept = MemoExtras::bookmarksForFileNamed(name, nullptr))
            pictures += picturesOf(kept->array());
        return MemoExtras::deleteAllBookmarksForFileNamed(name, false);
    });
    if (!areRemoved || pictures.isEmpty())
        return;
    // Most files have the pictures, too. Bookmarks that still name those beside it would lose them.
    loadBookmarks(true);
    // Whoever changes one just now may do so in the former list.
    MainLoop::shared().post([self = sharedFrom(this), pictures] {
        const auto now = self->m_bookmarks.state();
        QStringList unused = now.areLoaded ? pictures : QStringList();
        unused.removeIf(
            [used = picturesOf(now.elements)](const QString &picture) { return used.contains(picture); });
        if (unused.isEmpty())
            return;
        MemoWork::fileOperationQueue()->async([self, unused] {
            // What the row keeps of the bookmarks still names them.
            self->markRowChanged();
            if (self->database() && !self->commitRow())
                return;
            for (const QString &picture : unused)
                FileManager::defaultManager().removeItem(
                    Bookmark::absoluteImageFilePathFromFileName(picture));
        });
    });
}

void Recording::upgradeDBAddingBookmarksText() {
    hydrateBookmarks();
    markRowChanged();
    commitRow();
}
