#include "Sonvera/Coordinator/MissingWords.h"

#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "Sonvera/Coordinator/GoneMemos.h"

namespace {
WorkNotes folder() {
    return WorkNotes(u"Missing Words"_s, u".plist"_s);
}

MissingWords::Note noteFrom(const QVariantMap &dictionary, const QString &identifier) {
    MissingWords::Note note = {identifier, dictionary.value(u"recording"_s).toString(),
        dictionary.value(u"service"_s).toString(), dictionary.value(u"isWholeMemo"_s).toBool(), {},
        dictionary.value(u"isDownloading"_s).toBool()};
    const QVariantList numbers = dictionary.value(u"stretches"_s).toList();
    double heard = 0;
    for (qsizetype index = 0; index + 1 < numbers.size(); index += 2) {
        note.stretches.append({heard, numbers[index].toDouble(), numbers[index + 1].toDouble()});
        heard += note.stretches.last().length;
    }
    return note;
}
} // namespace

QList<HeardStretch> stretchesAfter(const RecordingEdit &edit, const QList<HeardStretch> &stretches) {
    QList<HeardStretch> kept;
    const double removedEnd = edit.position + edit.removedLength;
    const double shift = edit.insertedLength - edit.removedLength;
    for (const HeardStretch &stretch : stretches) {
        if (stretch.position < edit.position)
            kept.append({stretch.heardFrom, stretch.position,
                std::min(stretch.end(), edit.position) - stretch.position});
        if (const double from = std::max(stretch.position, removedEnd); stretch.end() > from)
            kept.append({stretch.heardFrom + from - stretch.position, from + shift, stretch.end() - from});
    }
    return kept;
}

void MissingWords::write(const Note &note) {
    QVariantList numbers;
    for (const HeardStretch &stretch : note.stretches)
        numbers << stretch.position << stretch.length;
    const QVariantMap dictionary = {{u"recording"_s, note.recordingUid},
        {u"service"_s, note.serviceIdentifier}, {u"isWholeMemo"_s, note.isWholeMemo},
        {u"stretches"_s, numbers}, {u"isDownloading"_s, note.isDownloading}};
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
        if (note.identifier == take.wordsNote && edit.insertedLength > 0)
            note.stretches.append({0, edit.position, edit.insertedLength});
        write(note);
    }
}
