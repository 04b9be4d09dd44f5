#include "SonveraShared/Bookmarks/BookmarkList.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Format.h"
#include "SonveraShared/Settings/TitleFormat.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <cmath>

namespace {
constexpr qint32 millisecondsPerSecond = 1000;
constexpr double tolerance = 0.01;

MediaTime timeOf(double position) {
    return MediaTime::fromSeconds(position, millisecondsPerSecond);
}
} // namespace

BookmarkList::Pointer BookmarkList::listWithBookmarks(const QList<Bookmark::Pointer> &bookmarks) {
    QVariantList elements;
    for (const auto &bookmark : bookmarks)
        elements.append(variantOf(bookmark));
    auto list = make<BookmarkList>();
    list->setArray(elements);
    return list;
}

QList<Bookmark::Pointer> BookmarkList::bookmarks() const {
    QList<Bookmark::Pointer> bookmarks;
    for (const QVariant &element : array())
        bookmarks.append(objectOf<Bookmark>(element));
    return bookmarks;
}

bool BookmarkList::isEqual(const BookmarkList &other) const {
    auto left = bookmarks(), right = other.bookmarks();
    return std::equal(left.begin(), left.end(), right.begin(), right.end(),
        [](const auto &left, const auto &right) { return left->isEqualToBookmark(*right); });
}

BookmarkList::Pointer BookmarkList::bookmarkListByAddingBookmark(const Bookmark::Pointer &bookmark) const {
    auto list = copied();
    list->addObject(variantOf(bookmark));
    return list;
}

BookmarkList::Pointer BookmarkList::bookmarkListByAddingBookmarksFromList(const BookmarkList &other) const {
    auto list = copied();
    list->addObjectsFromSortedArray(other);
    return list;
}

BookmarkList::Pointer BookmarkList::bookmarkListByRemovingBookmark(const Bookmark::Pointer &bookmark) const {
    auto list = copied();
    list->removeObject(variantOf(bookmark));
    return list;
}

Bookmark::Pointer BookmarkList::addBookmarkAtPosition(double position) {
    const QString format = UserDefaults::defaultBookmarkDescription();
    auto bookmark = Bookmark::bookmarkWithPosition(
        std::max(position, 0.0), format.isEmpty() ? QString() : titleFromFormat(format));
    addObject(variantOf(bookmark));
    return bookmark;
}

void BookmarkList::replaceAndReuseBookmarksWithList(const BookmarkList &list) {
    const auto old = bookmarks();
    QHash<QString, QList<qsizetype>> byLine;
    for (qsizetype i = 0; i < old.size(); ++i)
        byLine[inOneLine(old[i]->text())].append(i);
    const auto liesBeforeEndOfSecond = [&](qsizetype index, const Bookmark::Pointer &second) {
        return index < old.size() && old[index]->position() - second->position() < 1;
    };
    IndexSet kept;
    QList<Bookmark::Pointer> added;
    qsizetype cursor = 0;
    for (const auto &bookmark : list.bookmarks()) {
        while (cursor < old.size() && old[cursor]->time() < bookmark->time())
            ++cursor;
        // Of several, one that nobody took yet: lines that were written from one second belong to different
        // ones.
        qsizetype found = -1;
        const QList<qsizetype> same = byLine.value(inOneLine(bookmark->text()));
        for (auto i = std::ranges::lower_bound(same, cursor);
             i != same.end() && liesBeforeEndOfSecond(*i, bookmark); ++i) {
            if (found < 0 || !kept.contains(*i))
                found = *i;
            if (!kept.contains(*i))
                break;
        }
        if (found < 0)
            added.append(bookmark);
        else if (kept.contains(found))
            added.append(old[found]);
        else
            kept.insert(found);
    }
    // A line whose text was corrected is still the bookmark of its time.
    const QSet<Bookmark::Pointer> known(old.begin(), old.end());
    QHash<qint64, QVariant> corrected;
    IndexSet places;
    cursor = 0;
    added.removeIf([&](const auto &bookmark) {
        if (known.contains(bookmark))
            return false;
        while (
            cursor < old.size() && (kept.contains(cursor) || old[cursor]->position() < bookmark->position()))
            ++cursor;
        if (!liesBeforeEndOfSecond(cursor, bookmark))
            return false;
        corrected.insert(cursor, variantOf(old[cursor]->bookmarkByChangingText(bookmark->text())));
        places.insert(cursor);
        kept.insert(cursor);
        return true;
    });
    // And one whose time was corrected is still that of its text.
    for (auto &bookmark : added) {
        QList<qsizetype> &same = byLine[inOneLine(bookmark->text())];
        while (!same.isEmpty() && kept.contains(same.first()))
            same.removeFirst();
        if (same.isEmpty() || known.contains(bookmark))
            continue;
        bookmark = old[same.takeFirst()]->bookmarkByChangingPosition(bookmark->position());
    }
    // Whoever follows the list looks at all of it after each change, so there are few.
    replaceObjectsAtIndexes(
        &places, [&](const QVariant &, qint64 index, bool *) { return corrected.value(index); });
    // Who observes the list removes the pictures of bookmarks that leave it, so those that stay never leave.
    IndexSet removed;
    for (qsizetype i = 0; i < old.size(); ++i) {
        if (!kept.contains(i))
            removed.insert(i);
    }
    removeObjectsAtIndexes(removed);
    addObjectsFromSortedArray(*listWithBookmarks(added));
}

KTNSSortedArray::OrderingBlock BookmarkList::comparatorWithTime(const MediaTime &time) {
    return [time](const QVariant &element) {
        auto bookmark = objectOf<Bookmark>(element);
        auto order = time <=> (bookmark ? bookmark->time() : MediaTime::zero());
        return order < 0 ? -1 : order > 0 ? 1 : 0;
    };
}

qint64 BookmarkList::indexOfBookmarkBeforeTime(const MediaTime &time) const {
    return indexOfObjectBeforeBlock(comparatorWithTime(time));
}

qint64 BookmarkList::indexOfBookmarkAfterTime(const MediaTime &time) const {
    return indexOfObjectAfterBlock(comparatorWithTime(time));
}

qint64 BookmarkList::indexOfBookmarkNearestToTime(const MediaTime &time) const {
    return indexOfObjectNearestToBlock([position = time.seconds()](const QVariant &element) {
        auto bookmark = objectOf<Bookmark>(element);
        return position - (bookmark ? bookmark->doubleValue() : 0);
    });
}

Bookmark::Pointer BookmarkList::bookmarkBeforeTime(const MediaTime &time) const {
    qint64 index = indexOfBookmarkBeforeTime(time);
    return index == NotFound ? nullptr : bookmarkAtIndex(index);
}

Bookmark::Pointer BookmarkList::bookmarkAfterTime(const MediaTime &time) const {
    qint64 index = indexOfBookmarkAfterTime(time);
    return index == NotFound ? nullptr : bookmarkAtIndex(index);
}

MediaTime BookmarkList::timeBeforeTime(const MediaTime &time, const MediaTime &minTime) const {
    auto bookmark = bookmarkBeforeTime(time);
    return bookmark && bookmark->time() >= minTime ? bookmark->time() : minTime;
}

MediaTime BookmarkList::timeAfterTime(const MediaTime &time, const MediaTime &maxTime) const {
    auto bookmark = bookmarkAfterTime(time);
    return bookmark && bookmark->time() <= maxTime ? bookmark->time() : maxTime;
}

BookmarkList::Pointer BookmarkList::bookmarksBeforeTime(const MediaTime &time) const {
    qint64 index = indexOfBookmarkBeforeTime(time);
    return std::static_pointer_cast<BookmarkList>(
        objectsAtIndexes(IndexSet::range(0, index == NotFound ? 0 : index + 1)));
}

BookmarkList::Pointer BookmarkList::bookmarksAfterTime(const MediaTime &time) const {
    qint64 index = indexOfBookmarkAfterTime(time);
    if (index == NotFound)
        index = count();
    return std::static_pointer_cast<BookmarkList>(objectsAtIndexes(IndexSet::range(index, count() - index)));
}

Bookmark::Pointer BookmarkList::bookmarkBeforePosition(double position) const {
    return bookmarkBeforeTime(timeOf(position - tolerance));
}

Bookmark::Pointer BookmarkList::bookmarkAfterPosition(double position) const {
    return bookmarkAfterTime(timeOf(position + tolerance));
}

double BookmarkList::positionBeforePosition(double position, double minPosition) const {
    return timeBeforeTime(timeOf(position - tolerance), timeOf(minPosition)).seconds();
}

double BookmarkList::positionAfterPosition(double position, double maxPosition) const {
    return timeAfterTime(timeOf(position + tolerance), timeOf(maxPosition)).seconds();
}

BookmarkList::Pointer BookmarkList::bookmarksBeforePosition(double position) const {
    return bookmarksBeforeTime(timeOf(position));
}

BookmarkList::Pointer BookmarkList::bookmarksAfterPosition(double position) const {
    return bookmarksAfterTime(timeOf(position));
}

QString BookmarkList::joinedText() const {
    QStringList texts;
    for (const auto &bookmark : bookmarks()) {
        if (!bookmark->text().isNull())
            texts.append(bookmark->text());
    }
    return texts.isEmpty() ? QString("") : texts.join(u"\n\n"_s);
}

QString BookmarkList::description() const {
    QStringList descriptions;
    for (const auto &bookmark : bookmarks())
        descriptions.append(bookmark->description());
    return format("<%@: %p; (%@)>", archivedClassName(), quintptr(this), descriptions.join(u", "_s));
}
