#pragma once

#include "SonveraShared/Transcription/SVTranscription.h"

/// For what somebody wrote into a memo whose file another device has deleted meanwhile: puts it as a text
/// into the user's documents, and says so. Not for the main thread.
void keepWordsOfDeletedMemo(const QString &title, const SVTranscription &words);
