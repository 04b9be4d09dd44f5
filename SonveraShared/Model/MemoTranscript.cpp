/*
 * Keeps what is known of a memo's transcript between its row and its file. A transcript that is
 * set stays in m_unsaved until wasSaved() is told of it; edits of one that isn't at hand wait in
 * m_edits until load() applies them. The change number lets set(), load() and moveToFile() turn
 * down results that are out of date. note() writes the present state into a row, and wasNoted()
 * then drops the text that the row has taken over.
 */
#include "SonveraShared/Model/MemoTranscript.h"

MemoTranscript::State MemoTranscript::state() const {
    const std::lock_guard lock(m_mutex);
    return {m_changes.areThere() ? std::optional(m_unsaved) : std::nullopt, m_former, m_isKnownEmpty,
        !m_edits.isEmpty(), m_changes.current()};
}

void MemoTranscript::takeNotes(RecordingRow &row) {
    const QString unsaved = std::exchange(row.unsavedTranscription, {});
    const std::lock_guard lock(m_mutex);
    m_edits = std::exchange(row.transcriptionEdits, {});
    m_hasRowNotes = !unsaved.isNull() || !m_edits.isEmpty();
    if (unsaved.isNull())
        return;
    // Empty but not null means that the transcript was removed: m_unsaved stays null, yet counts
    // as a change.
    if (!unsaved.isEmpty())
        m_unsaved = SVTranscription::transcriptionForVTTString(unsaved);
    m_changes.mark();
}

QString MemoTranscript::note(RecordingRow &row) const {
    std::optional<SVTranscription> kept;
    SVTranscription unsaved, read;
    QString text;
    {
        const std::lock_guard lock(m_mutex);
        row.transcriptionEdits = m_edits;
        unsaved = m_unsaved;
        kept = m_changes.areThere() ? std::optional(m_unsaved) : m_ofFormerFile;
        text = m_isKnownEmpty ? u""_s : m_text;
        read = m_isKnownEmpty ? SVTranscription() : m_read;
    }
    // Never null once there is something to keep, because takeNotes() takes null for nothing
    // unsaved.
    if (kept)
        row.unsavedTranscription = u""_s.append(kept->isNull() ? QString() : kept->VTTString());
    if (!unsaved.isNull())
        text = unsaved.formattedString();
    const SVTranscription &latest = unsaved.isNull() ? read : unsaved;
    // A null text means that the words aren't known, so those in the row are left alone.
    if (!text.isNull())
        row.keptWords = wordsToKeep(latest);
    return text;
}

QByteArray MemoTranscript::wordsToKeep(const SVTranscription &transcription) {
    return transcription.isNull() ? QByteArray("") : qCompress(transcription.VTTString().toUtf8());
}

SVTranscription MemoTranscript::keptIn(const QByteArray &words) {
    return words.isEmpty()
               ? SVTranscription()
               : SVTranscription::transcriptionForVTTString(QString::fromUtf8(qUncompress(words)));
}

void MemoTranscript::wasNoted(const RecordingRow &row, const QString &text) {
    const std::lock_guard lock(m_mutex);
    m_hasRowNotes = !row.unsavedTranscription.isNull() || !row.transcriptionEdits.isEmpty();
    // If a newer text has come since note(), it stays for the next row.
    if (m_text == text) {
        m_text = {};
        m_read = {};
    }
}

bool MemoTranscript::isRowBehind() const {
    const std::lock_guard lock(m_mutex);
    return m_changes.areThere() && m_hasRowNotes;
}

std::optional<quint64> MemoTranscript::set(const SVTranscription &transcription,
    const std::optional<SVTranscription> &former, std::optional<quint64> changes) {
    const std::lock_guard lock(m_mutex);
    if (changes && *changes != m_changes.current())
        return {};
    // Set with the first unsaved change alone, so later ones don't replace it with a transcript
    // that was never saved.
    if (!m_changes.areThere())
        m_former = former;
    m_unsaved = transcription;
    m_isKnownEmpty = transcription.isNull();
    // The new transcript replaces the one that these edits were meant for.
    m_edits.clear();
    m_text = {};
    m_changes.mark();
    return m_changes.current();
}

void MemoTranscript::saveAgain(const SVTranscription &transcription) {
    const std::lock_guard lock(m_mutex);
    if (transcription.isNull() || m_changes.areThere())
        return;
    m_unsaved = transcription;
    m_changes.mark();
}

bool MemoTranscript::edit(const RecordingEdit &edit) {
    const std::lock_guard lock(m_mutex);
    if (m_isKnownEmpty)
        return false;
    // An unsaved transcript is at hand and can be edited now; otherwise the edit waits for load().
    if (m_changes.areThere()) {
        m_unsaved = transcriptionAfterEdits(m_unsaved, {edit});
        m_isKnownEmpty = m_unsaved.isNull();
        m_changes.mark();
    } else {
        m_edits.append(edit);
    }
    return true;
}

SVTranscription MemoTranscript::following(const SVTranscription &saved) const {
    const std::lock_guard lock(m_mutex);
    return transcriptionAfterEdits(saved, m_edits);
}

std::optional<MemoTranscript::Loaded> MemoTranscript::load(
    const std::optional<SVTranscription> &saved, quint64 changes) {
    const std::lock_guard lock(m_mutex);
    if (m_changes.areThere())
        return Loaded{m_unsaved, m_changes.current()};
    // Something was set and saved while the file was being read, so what was read is out of date.
    if (changes != m_changes.current())
        return {};
    // What can't be read now isn't nothing.
    m_isKnownEmpty = saved && saved->isNull();
    if (!saved || m_edits.isEmpty())
        return Loaded{saved.value_or(SVTranscription()), changes};
    // The edits are taken out, so a second load() can't apply them again.
    const SVTranscription edited = transcriptionAfterEdits(*saved, std::exchange(m_edits, {}));
    if (edited != *saved) {
        m_unsaved = edited;
        m_former = saved;
        m_isKnownEmpty = edited.isNull();
        m_changes.mark();
    }
    return Loaded{edited, m_changes.current(), true};
}

void MemoTranscript::setRead(const SVTranscription &transcription) {
    const QString text = u""_s.append(transcription.formattedString());
    const std::lock_guard lock(m_mutex);
    m_read = transcription;
    m_text = text;
}

void MemoTranscript::wasSaved(const SVTranscription &transcription, quint64 changes) {
    // Formatted before the lock is taken, which is to be held for a moment only.
    const QString text = u""_s.append(transcription.formattedString());
    const std::lock_guard lock(m_mutex);
    m_changes.wereSaved(changes);
    m_former.reset();
    // The transcript changed again during the save. What was saved now becomes the former one, and
    // m_unsaved stays.
    if (m_changes.areThere()) {
        m_former = transcription;
        return;
    }
    m_unsaved = {};
    // The row may not have it yet.
    m_read = transcription;
    m_text = text;
}

void MemoTranscript::beginTakingFile() {
    const std::lock_guard lock(m_mutex);
    // Lets note() go on writing this transcript into the row even after a save has cleared
    // m_unsaved, until the change of files ends.
    if (m_changes.areThere())
        m_ofFormerFile = m_unsaved;
}

void MemoTranscript::endTakingFile() {
    const std::lock_guard lock(m_mutex);
    m_ofFormerFile.reset();
}

void MemoTranscript::tookFile() {
    const std::lock_guard lock(m_mutex);
    m_ofFormerFile.reset();
    m_former.reset();
    m_edits.clear();
}

bool MemoTranscript::moveToFile(const SVTranscription &moved, quint64 changes) {
    const std::lock_guard lock(m_mutex);
    if (changes != m_changes.current())
        return false;
    // With nothing unsaved, m_unsaved stays as it is, and just the knowledge of whether there are
    // words is renewed.
    if (m_changes.areThere())
        m_unsaved = moved;
    m_isKnownEmpty = moved.isNull();
    return true;
}
