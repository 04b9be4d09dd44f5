#pragma once

#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Url.h"
#include "SonveraShared/Bookmarks/BookmarkList.h"

#include <optional>

/// What every kind of memo file can hold at once. A field that is null is not known, or not to be changed.
struct AudioFileMetadata {
    QString title;
    std::optional<Date> date;
    QString uid;
    std::shared_ptr<BookmarkList> bookmarkList;

    /// With the date of now and a new identifier.
    static AudioFileMetadata metadataWithTitle(const QString &title);
    static AudioFileMetadata metadataWithURL(const Url &url, Error *error = nullptr);

    AudioFileMetadata metadataByChangingTitle(const QString &title) const;
    AudioFileMetadata metadataByChangingDate(std::optional<Date> date) const;
    AudioFileMetadata metadataByChangingUID(const QString &uid) const;
    AudioFileMetadata metadataByChangingBookmarkList(const std::shared_ptr<BookmarkList> &bookmarkList) const;

    // Both leave out the identifier, so that a file's own is never rewritten.
    /// Only the fields that differ from the other's.
    AudioFileMetadata metadataByNilingFieldsEqualTo(const AudioFileMetadata &other) const;
    /// With the other's fields where it has them.
    AudioFileMetadata metadataBySettingFields(const AudioFileMetadata &other) const;
};
