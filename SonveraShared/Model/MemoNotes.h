#pragma once

#include "SonveraShared/Transcription/SVTranscription.h"

#include <QVariantList>

/// What a memo says of moments of its sound, at one time: a value.
struct MemoNotes {
    /// As BookmarkList::array() answers them.
    QVariantList bookmarks;
    SVTranscription words;
    /// A Recording::TranscriptionType.
    qint64 origin = 0;
};
