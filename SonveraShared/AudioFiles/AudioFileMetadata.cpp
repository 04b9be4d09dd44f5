#include "SonveraShared/AudioFiles/AudioFileMetadata.h"

#include "SonveraShared/AudioFiles/RecordingFile.h"

AudioFileMetadata AudioFileMetadata::metadataWithTitle(const QString &title) {
    return {title, Date::now(), Bookmark::generateUID(), nullptr};
}

AudioFileMetadata AudioFileMetadata::metadataWithURL(const Url &url, Error *error) {
    return RecordingFile::recordingFileWithURL(url)->readMetadataAndReturnError(error);
}

AudioFileMetadata AudioFileMetadata::metadataByChangingTitle(const QString &title) const {
    return {title, date, uid, bookmarkList};
}

AudioFileMetadata AudioFileMetadata::metadataByChangingDate(std::optional<Date> date) const {
    return {title, date, uid, bookmarkList};
}

AudioFileMetadata AudioFileMetadata::metadataByChangingUID(const QString &uid) const {
    return {title, date, uid, bookmarkList};
}

AudioFileMetadata AudioFileMetadata::metadataByChangingBookmarkList(
    const std::shared_ptr<BookmarkList> &bookmarkList) const {
    return {title, date, uid, bookmarkList};
}

AudioFileMetadata AudioFileMetadata::metadataByNilingFieldsEqualTo(const AudioFileMetadata &other) const {
    AudioFileMetadata changed;
    // An empty title is one, a null one isn't.
    if (title != other.title || title.isNull() != other.title.isNull())
        changed.title = title;
    if (date != other.date)
        changed.date = date;
    if (bookmarkList && !(other.bookmarkList && bookmarkList->isEqual(*other.bookmarkList)))
        changed.bookmarkList = bookmarkList;
    return changed;
}

AudioFileMetadata AudioFileMetadata::metadataBySettingFields(const AudioFileMetadata &other) const {
    return {other.title.isNull() ? title : other.title, other.date ? other.date : date, {},
        other.bookmarkList ? other.bookmarkList : bookmarkList};
}
