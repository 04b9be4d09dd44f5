#pragma once

#include "SonveraShared/AudioFiles/RecordingFile.h"

/// Memos as MP3 files: title, date and the memo's dictionary in their tags. They hold no bookmarks and no
/// transcript.
class RecordingFileMP3 : public RecordingFile {
public:
    QVariantMap loadMetadataAndReturnError(Error *error = nullptr) override;
    bool saveMetadata(const QVariantMap &metadata, Error *error = nullptr) override;
};
