#pragma once

#include "SonveraShared/AudioFiles/RecordingFile.h"

class MP4File;

/// Memos as AAC in MPEG-4 files. Title, date and the memo's dictionary are metadata items, bookmarks are
/// chapters with pictures, the transcript is a subtitle track.
class RecordingFileM4A : public RecordingFile {
public:
    QVariantMap loadMetadataAndReturnError(Error *error = nullptr) override;
    bool saveMetadata(const QVariantMap &metadata, Error *error = nullptr) override;
    std::shared_ptr<BookmarkList> loadBookmarksAndReturnError(Error *error = nullptr) override;
    bool saveBookmarks(const BookmarkList &bookmarks, Error *error = nullptr) override;
    MP4Subtitle loadTranscriptionAndReturnError(Error *error = nullptr) override;
    bool saveTranscription(const MP4Subtitle &transcription, Error *error = nullptr) override;

    /// Whether the first track refers to chapters that aren't there.
    bool needsUpdateFormat() const override;
    bool updateFormatAndReturnError(Error *error = nullptr) override;
    bool needsRepair() const override;

protected:
    bool repairFileAtURL(const Url &url, Error *error) override;

private:
    std::shared_ptr<MP4File> fileForReading(Error *error) const;
    std::shared_ptr<MP4File> fileForUpdating(Error *error) const;
};

/// Other MPEG-4 files, of which only title and date are read. All that a memo has of its own lies beside
/// them, as the error says that comes with both.
class RecordingFileMP4 : public RecordingFile {
public:
    QVariantMap loadMetadataAndReturnError(Error *error = nullptr) override;
};
