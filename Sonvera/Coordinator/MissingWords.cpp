/*
 * Keeps notes of speech that is still to be recognised, and the arithmetic that keeps them in step
 * with their memo. A note lists stretches, each with its place in the memo and its place in the
 * heard sound, which runs through them one after the other. When a memo changes, its notes are
 * read from the folder, their stretches go through stretchesAfter, and they are written back.
 */
#include "Sonvera/Coordinator/MissingWords.h"

#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Coordinator/GoneMemos.h"

namespace {
WorkNotes folder() {
    return WorkNotes(u"Missing Words"_s, u".plist"_s);
}

MissingWords::Note noteFrom(const QVariantMap &dictionary, const QString &identifier) {
    MissingWords::Note note = {identifier, dictionary.value(u"recording"_s).toString(),
        dictionary.value(u"service"_s).toString(), dictionary.value(u"isWholeMemo"_s).toBool(), {},
        dictionary.value(u"isDownloading"_s).toBool(),
        {SVTranscription::transcriptionForVTTString(dictionary.value(u"words"_s).toString()),
            dictionary.value(u"heardUntil"_s).toDouble()}};
    const QVariantList numbers = dictionary.value(u"stretches"_s).toList();
    double heard = 0;
    // Only position and length are stored, in pairs; heardFrom is the sum of the lengths before.
    // The numbers 5, 2, 20, 3 become {0, 5, 2} and {2, 20, 3}. A last number without a partner is
    // ignored.
    for (qsizetype index = 0; index + 1 < numbers.size(); index += 2) {
        note.stretches.append({heard, numbers[index].toDouble(), numbers[index + 1].toDouble()});
        heard += note.stretches.last().length;
    }
    return note;
}
} // namespace

HeardWords HeardWords::followedBy(const SVSpeechRecognitionResult &rest) const {
    // The rest counts from its own start: after 40 s, a word at 3 s moves to 43 s, and 10 s more
    // heard make 50.
    return {SVTranscription(
                words.segments() + rest.bestTranscription.transcriptionAddingToTimestamp(until).segments()),
        until + rest.heardUntil};
}

bool isWithoutGaps(const QList<HeardStretch> &stretches) {
    constexpr double Nothing = 1e-6;
    double heard = 0;
    return std::ranges::all_of(stretches, [&](const HeardStretch &stretch) {
        // Each stretch must start where the lengths before it end. The tolerance takes up the
        // rounding of the sums.
        return std::abs(stretch.heardFrom - std::exchange(heard, heard + stretch.length)) < Nothing;
    });
}

QList<HeardStretch> stretchesBehind(double heardUntil, const QList<HeardStretch> &stretches) {
    QList<HeardStretch> rest;
    // When 3 s are heard, {0, 5, 2} is done and drops out, while {2, 20, 3} has 1 s behind it and
    // becomes {3, 21, 2}.
    for (const HeardStretch &stretch : stretches)
        if (const double heard = std::max(heardUntil - stretch.heardFrom, 0.0); heard < stretch.length)
            rest.append({stretch.heardFrom + heard, stretch.position + heard, stretch.length - heard});
    return rest;
}

QList<HeardStretch> stretchesAfter(const RecordingEdit &edit, const QList<HeardStretch> &stretches) {
    QList<HeardStretch> kept;
    const double removedEnd = edit.position + edit.removedLength;
    const double shift = edit.insertedLength - edit.removedLength;
    for (const HeardStretch &stretch : stretches) {
        // A stretch may leave a piece on either side of the edit. If 5 s replace the 3 s at 12,
        // {0, 10, 10} becomes {0, 10, 2} and {5, 17, 5}. heardFrom isn't shifted by what was
        // inserted, as it counts in the sound that was heard.
        if (stretch.position < edit.position)
            kept.append({stretch.heardFrom, stretch.position,
                std::min(stretch.end(), edit.position) - stretch.position});
        if (const double from = std::max(stretch.position, removedEnd); stretch.end() > from)
            kept.append({stretch.heardFrom + from - stretch.position, from + shift, stretch.end() - from});
    }
    return kept;
}

bool MissingWords::Note::hear(const HeardWords &soFar) {
    constexpr double SecondsBetween = 60;
    // The words are kept at each call, but true comes at most once a minute, so that the caller
    // needn't write the file for every new word.
    heard = soFar;
    const double now = MainLoop::shared().uptime();
    if (now - writtenAt < SecondsBetween)
        return false;
    writtenAt = now;
    return true;
}

void MissingWords::write(const Note &note) {
    QVariantList numbers;
    for (const HeardStretch &stretch : note.stretches)
        numbers << stretch.position << stretch.length;
    QVariantMap dictionary = {{u"recording"_s, note.recordingUid}, {u"service"_s, note.serviceIdentifier},
        {u"isWholeMemo"_s, note.isWholeMemo}, {u"stretches"_s, numbers},
        {u"isDownloading"_s, note.isDownloading}};
    // Reading rebuilds heardFrom from the lengths alone. After a cut inside the heard sound that
    // would give other times than those of the words, so they are left out and heardUntil is read
    // back as 0.
    if (note.heard.until > 0 && isWithoutGaps(note.stretches)) {
        dictionary.insert(u"words"_s, note.heard.words.VTTString());
        dictionary.insert(u"heardUntil"_s, note.heard.until);
    }
    folder().write(note.identifier, dictionary, WorkNotes::Outlives::PowerLoss);
}

void MissingWords::remove(const QString &identifier) {
    folder().remove(identifier);
}

void MissingWords::dropUnknown(const RecordingList::Pointer &list) {
    findGoneMemos(list, [](const auto &isGone) {
        for (const Note &note : all())
            if (isGone(note.recordingUid))
                remove(note.identifier);
    });
}

QList<MissingWords::Note> MissingWords::all() {
    QList<Note> notes;
    for (const QString &identifier : folder().keys())
        if (const auto note = folder().read(identifier))
            notes.append(noteFrom(*note, identifier));
    return notes;
}

bool MissingWords::isLasting(const Error &failure) {
    return failure.isCancelled() || failure.domain() == u"SVTranscriptionErrorDomain"_s ||
           failure.is(CocoaErrorDomain, CocoaError::FileReadCorruptFile);
}

void MissingWords::soundDidChange(
    const QString &recordingUid, const RecordingEdit &edit, const QSet<QString> &notesOfListeners) {
    for (Note &note : all()) {
        if (note.recordingUid != recordingUid || note.isWholeMemo ||
            notesOfListeners.contains(note.identifier))
            continue;
        // A mere insertion splits a stretch without a gap, so the heard words stay in the note.
        note.stretches = stretchesAfter(edit, note.stretches);
        write(note);
    }
}

void MissingWords::takeWasPlaced(const RecordingTake &take, const RecordingEdit &edit) {
    RecordingEdit change = edit;
    // What a memo's own file holds may have been noted before the crash.
    if (take.isOwnFile)
        change.removedLength = change.insertedLength;
    for (Note &note : all()) {
        if (note.recordingUid != take.recordingUid || note.isWholeMemo)
            continue;
        note.stretches = stretchesAfter(change, note.stretches);
        if (note.identifier == take.wordsNote && edit.insertedLength > 0) {
            const HeardStretch former = note.stretches.isEmpty() ? HeardStretch() : note.stretches.last();
            // The new sound is heard last, wherever it lies in the memo, so it joins on to the end
            // of the last stretch.
            note.stretches.append({former.heardFrom + former.length, edit.position, edit.insertedLength});
        }
        write(note);
    }
}
