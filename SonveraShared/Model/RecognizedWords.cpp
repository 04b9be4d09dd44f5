#include "SonveraShared/Model/RecognizedWords.h"

#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Recording.h"

#include <cmath>

bool hasWordsOfOtherSound(const Recording &memo, double duration) {
    // Formats differ by so much in what they say of the same sound.
    constexpr double tolerance = 0.2;
    return memo.transcriptionType() == Recording::AutomaticTranscription &&
           std::abs(duration - memo.duration()) > tolerance;
}

void dropWordsOfOtherSound(Recording &memo, const QVariantMap &fileSays) {
    // What this program does to the sound is in the row before the file is read again.
    const QVariant duration = fileSays.value(Recording::durationKey);
    if (!duration.isValid() || !memo.fileModificationDateWhenHydrated() ||
        memo.containsSourceFileDescriptions() || !hasWordsOfOtherSound(memo, duration.toDouble()))
        return;
    // Another device has cut them, too, if they are in the file.
    if (fileSays.contains(RecordingFileMetadataKeyUID)) {
        Error problem;
        memo.transcriptionFromURLCoordinately(memo.currentURL(), &problem);
        if (problem.domain() != RecordingFileErrorDomain)
            return;
    }
    memo.setTranscription({});
    memo.setTranscriptionType(0);
}
