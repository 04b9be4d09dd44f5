#include "Sonvera/Transcription/TranscriptDrafts.h"

#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Sonvera/Coordinator/GoneMemos.h"

#include <QFileInfo>

namespace {

const QString wordsKey = u"words"_s, formerKey = u"former"_s;

std::optional<SVTranscription> wordsIn(const QVariantMap &note, const QString &key) {
    const QVariant words = note.value(key);
    return words.isValid() ? std::optional(SVTranscription::transcriptionForVTTString(words.toString()))
                           : std::nullopt;
}

WorkNotes folder() {
    return WorkNotes(u"Transcript Drafts"_s, u".plist"_s);
}

} // namespace

void TranscriptDrafts::keep(
    const Draft &draft, const QString &uid, const std::function<void(const Error &)> &completion) {
    WorkNotes::queue()->async([draft, uid, completion] {
        QVariantMap note = {{wordsKey, draft.words.VTTString()}};
        if (draft.former)
            note.insert(formerKey, draft.former->VTTString());
        Error error;
        folder().write(uid, note, WorkNotes::Outlives::PowerLoss, &error);
        if (completion)
            completion(error);
    });
}

void TranscriptDrafts::drop(const QString &uid) {
    WorkNotes::queue()->async([uid] { folder().remove(uid); });
}

void TranscriptDrafts::dropUnknown(const RecordingList::Pointer &list) {
    findGoneMemos(list, [](const auto &isGone) {
        // Until then, memos may come back from the trash, or from where other programs have put them.
        const auto trash = KTNSFileManagerTrash::defaultManager()->recentList();
        const double secondsToReturn = trash->itemExpirationTime();
        const Date now = trash->dateForExpiration();
        for (const QString &uid : folder().keys()) {
            const auto date = Date::fromDateTime(QFileInfo(folder().pathOf(uid)).lastModified());
            if (isGone(uid) && now.secondsSince(date) > secondsToReturn)
                drop(uid);
        }
    });
}

std::optional<TranscriptDrafts::Draft> TranscriptDrafts::find(const QString &uid) {
    std::optional<Draft> draft;
    WorkNotes::queue()->sync([&] {
        if (const auto note = folder().read(uid))
            draft = {wordsIn(*note, wordsKey).value_or(SVTranscription()), wordsIn(*note, formerKey)};
    });
    return draft;
}
