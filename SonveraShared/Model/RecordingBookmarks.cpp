#include "SonveraShared/Model/Recording.h"

BookmarkList::Pointer Recording::bookmarks() {
    return make<BookmarkList>();
}

void Recording::setBookmarks(const BookmarkList::Pointer &) {}

void Recording::hydrateBookmarks() {}

void Recording::deleteAllBookmarks() {}

bool Recording::areBookmarksDirty() const {
    const std::lock_guard lock(monitor());
    return m_bookmarkChanges.areUnsaved();
}

BookmarkList::Pointer Recording::bookmarksForFileNamed(const QString &) {
    return nullptr;
}

bool Recording::setBookmarks(const BookmarkList::Pointer &, const QString &) {
    return false;
}

bool Recording::deleteAllBookmarksForFileNamed(const QString &, bool) {
    return false;
}

void Recording::moveStoredBookmarks(const QString &, const QString &) {}

void Recording::upgradeDBAddingBookmarksText() {}

bool Recording::audioFileStillExists() const {
    return true;
}
