#pragma once

#include "Platform/Kernel/Error.h"

#include <QImage>
#include <QString>

#include <functional>

/// What bookmarks need of the memo model and the interface, which fill it in when they start.
struct BookmarkEnvironment {
    static BookmarkEnvironment &shared();

    /// The local recordings folder; pictures are kept inside it.
    std::function<QString()> recordingsFolder;
    /// The text of a new bookmark, with its placeholders filled in for this moment. Null for none.
    std::function<QString()> defaultText;
    /// The picture with a white label near its upper right corner.
    std::function<QImage(const QImage &picture, const QString &label)> pictureWithLabel;
    /// Leaves every memo of the list without bookmarks. False when one of them keeps its own, or may do so.
    std::function<bool(Error *error)> removeBookmarksOfAllMemos;
};
