#pragma once

#include "SonveraShared/AudioFiles/RecordingFile.h"

class RiffFile;

/// Memos as linear PCM in WAV files. The memo's dictionary, its bookmarks and its transcript are chunks of
/// their own; the bookmarks are the file's markers, too, so that other programs show them and may add to
/// them.
class RecordingFileWAV : public RecordingFile {
public:
    QVariantMap loadMetadataAndReturnError(Error *error = nullptr) override;
    bool saveMetadata(const QVariantMap &metadata, Error *error = nullptr) override;
    std::shared_ptr<BookmarkList> loadBookmarksAndReturnError(Error *error = nullptr) override;
    bool saveBookmarks(const BookmarkList &bookmarks, Error *error = nullptr) override;
    MP4Subtitle loadTranscriptionAndReturnError(Error *error = nullptr) override;
    bool saveTranscription(const MP4Subtitle &transcription, Error *error = nullptr) override;
    bool needsRepair() const override;

protected:
    bool repairFileAtURL(const Url &url, Error *error) override;

private:
    bool open(RiffFile &file, bool writing, Error *error) const;
};
