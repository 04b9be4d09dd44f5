#include "Sonvera/Transcription/TranscriptDrafts.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Sonvera/Coordinator/NoteFolder.h"
#include "SonveraShared/Model/Files/MemoWork.h"

namespace {

const QString wordsKey = u"words"_s;

NoteFolder folder() {
    return NoteFolder(u"Transcript Drafts"_s);
}

} // namespace

void TranscriptDrafts::keep(const SVTranscription &transcription, const QString &uid) {
    NoteFolder::queue()->async([transcription, uid] {
        Error error;
        if (!folder().write(uid, {{wordsKey, transcription.VTTString()}}, &error))
            MemoWork::memosLogger()->errorWithError(error);
    });
}

void TranscriptDrafts::drop(const QString &uid) {
    NoteFolder::queue()->async([uid] { folder().remove(uid); });
}

void TranscriptDrafts::dropUnknown(const RecordingList::Pointer &list) {
    NoteFolder::queue()->async([list] {
        if (!list->knowsItsRecordings())
            return;
        for (const QString &uid : folder().identifiers())
            if (!list->recordingForUid(uid))
                folder().remove(uid);
    });
}

std::optional<SVTranscription> TranscriptDrafts::find(const QString &uid) {
    std::optional<SVTranscription> draft;
    NoteFolder::queue()->sync([&] {
        if (!folder().identifiers().contains(uid))
            return;
        if (const auto note = folder().read(uid))
            draft = SVTranscription::transcriptionForVTTString(note->value(wordsKey).toString());
    });
    return draft;
}
