#pragma once

#include "SonveraShared/Bookmarks/Bookmark.h"

/// The bookmarks of one memo in the order of time.
///
/// A bookmark at exactly the time asked for is neither before nor after it. One class stands for the list and
/// for what others expect of a list.
class BookmarkList : public KTNSSortedArray, public XMLWriting {
public:
    using Pointer = std::shared_ptr<BookmarkList>;

    /// Sorts the bookmarks.
    static Pointer listWithBookmarks(const QList<Bookmark::Pointer> &bookmarks);
    QString objectsClass() const override { return u"Bookmark"_s; }
    Bookmark::Pointer bookmarkAtIndex(qint64 index) const { return objectAtIndex<Bookmark>(index); }
    QList<Bookmark::Pointer> bookmarks() const;
    bool isEqual(const BookmarkList &other) const;

    // Copies; this list stays as it is.
    Pointer bookmarkListByAddingBookmark(const Bookmark::Pointer &bookmark) const;
    Pointer bookmarkListByAddingBookmarksFromList(const BookmarkList &list) const;
    /// Without the bookmark; if it isn't here, without the first one at its time.
    Pointer bookmarkListByRemovingBookmark(const Bookmark::Pointer &bookmark) const;

    /// Adds one with the default text; a negative position counts as 0.
    Bookmark::Pointer addBookmarkAtPosition(double position);
    /// Takes over edited bookmarks. One that was here with the same text, less than a second later, stays
    /// what it was.
    void replaceAndReuseBookmarksWithList(const BookmarkList &list);

    // NotFound or null when there is none.
    qint64 indexOfBookmarkBeforeTime(const MediaTime &time) const;
    qint64 indexOfBookmarkAfterTime(const MediaTime &time) const;
    qint64 indexOfBookmarkNearestToTime(const MediaTime &time) const;
    Bookmark::Pointer bookmarkBeforeTime(const MediaTime &time) const;
    Bookmark::Pointer bookmarkAfterTime(const MediaTime &time) const;
    /// The limit when there is none within it.
    MediaTime timeBeforeTime(const MediaTime &time, const MediaTime &minTime) const;
    MediaTime timeAfterTime(const MediaTime &time, const MediaTime &maxTime) const;
    Pointer bookmarksBeforeTime(const MediaTime &time) const;
    Pointer bookmarksAfterTime(const MediaTime &time) const;

    // The same in seconds. Single bookmarks must be further away than 0.01 s, so that a jump never ends where
    // it began.
    Bookmark::Pointer bookmarkBeforePosition(double position) const;
    Bookmark::Pointer bookmarkAfterPosition(double position) const;
    double positionBeforePosition(double position, double minPosition) const;
    double positionAfterPosition(double position, double maxPosition) const;
    Pointer bookmarksBeforePosition(double position) const;
    Pointer bookmarksAfterPosition(double position) const;

    /// The texts alone, with an empty line between them: for searching.
    QString joinedText() const;
    QString description() const override;

    /// A line for each bookmark, with "<br/>" between them.
    QString HTMLDescriptionIncludingMilliseconds(bool withMilliseconds) const;
    /// A line for each bookmark.
    QString textRepresentationIncludingMilliseconds(bool withMilliseconds) const;
    /// Reads the lines, or WebVTT.
    static Pointer bookmarkListWithTextRepresentation(const QString &text);
    QString VTTStringForDuration(double duration) const;
    static Pointer bookmarkListWithVTT(const QString &text);

    QString archivedClassName() const override { return u"BookmarkList"_s; }
    bool KT_initWithDictionary(const QVariantMap &dictionary) override;
    /// Null when the node is no list.
    static Pointer bookmarkListWithXMLTreeNode(const KTNSXMLTreeNode &node);
    QString XMLString() const override;

protected:
    std::shared_ptr<KTNSSortedArray> newInstance() const override { return make<BookmarkList>(); }

private:
    Pointer copied() const { return std::static_pointer_cast<BookmarkList>(copy()); }
    static OrderingBlock comparatorWithTime(const MediaTime &time);
};
