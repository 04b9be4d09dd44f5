#include "Sonvera/Transcription/TranscriptDrafts.h"

#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "Platform/Kernel/DispatchQueue.h"

namespace {

const QString wordsKey = u"words"_s;

WorkNotes folder() {
    return WorkNotes(u"Transcript Drafts"_s, u".plist"_s);
}

} // namespace

void TranscriptDrafts::keep(const SVTranscription &transcription, const QString &uid) {
    WorkNotes::queue()->async([transcription, uid] {
        folder().write(uid, {{wordsKey, transcription.VTTString()}}, WorkNotes::Outlives::PowerLoss);
    });
}

void TranscriptDrafts::drop(const QString &uid) {
    WorkNotes::queue()->async([uid] { folder().remove(uid); });
}

void TranscriptDrafts::dropUnknown(const RecordingList::Pointer &list) {
    WorkNotes::queue()->async([list] {
        if (!list->knowsItsRecordings())
            return;
        for (const QString &uid : folder().keys())
            if (!list->recordingForUid(uid))
                folder().remove(uid);
    });
}

std::optional<SVTranscription> TranscriptDrafts::find(const QString &uid) {
    std::optional<SVTranscription> draft;
    WorkNotes::queue()->sync([&] {
        if (const auto note = folder().read(uid))
            draft = SVTranscription::transcriptionForVTTString(note->value(wordsKey).toString());
    });
    return draft;
}
