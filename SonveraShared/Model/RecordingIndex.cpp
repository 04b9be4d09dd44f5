/*
 * Keeps one entry per memo, beside three lookup tables of raw pointers by uid, folded file name
 * and fingerprint. An entry remembers the values its memo was filed under, so its keys can be
 * taken out even after the memo has changed. Adding, removing and updating change entries and
 * tables together under one mutex, and lookups turn raw pointers back into shared ones through the
 * entries. A changed memo is found by its new values only after update().
 */
#include "SonveraShared/Model/RecordingIndex.h"

namespace {

/// Some disks take names in other cases for the same.
QString keyForName(const QString &name) {
    // Folded first and composed second, so "É" as one character and "E" with a separate accent
    // both end as the single "é".
    return name.toCaseFolded().normalized(QString::NormalizationForm_C);
}

} // namespace

RecordingIndex::Entry RecordingIndex::entryOf(const Recording::Pointer &recording) {
    Entry entry{recording, recording->uid(), {}, recording->fingerprint()};
    for (const QString &name : recording->usedFileNames())
        entry.names.append(name);
    return entry;
}

void RecordingIndex::insertKeys(const Entry &entry) {
    if (entry.fingerprint)
        m_byFingerprint.emplace(entry.fingerprint, entry.recording.get());
    if (!entry.uid.isEmpty())
        m_byUid.insert(entry.uid, entry.recording.get());
    for (const QString &name : entry.names) {
        m_byName.insert(keyForName(name), entry.recording.get());
        noteFileNameOfMemo(name);
    }
}

void RecordingIndex::removeKeys(const Entry &entry) {
    // A fingerprint of 0 or an empty uid was never filed, so taking it out finds nothing and needs
    // no check.
    m_byFingerprint.erase({entry.fingerprint, entry.recording.get()});
    m_byUid.remove(entry.uid, entry.recording.get());
    for (const QString &name : entry.names) {
        m_byName.remove(keyForName(name), entry.recording.get());
        forgetFileNameOfMemo(name);
    }
}

// The tables would go by themselves, but the names noted outside this class have to be given back.
RecordingIndex::~RecordingIndex() {
    for (const Entry &entry : std::as_const(m_entries))
        removeKeys(entry);
}

bool RecordingIndex::add(const Recording::Pointer &recording, Recording::Pointer *taken) {
    const std::lock_guard lock(m_mutex);
    // `taken` stays untouched here, which tells a repeated add from a clash of uids.
    if (m_entries.contains(recording.get()))
        return false;
    // Read in here, so that the latest change is what stays; MemoLock allows it.
    const Entry entry = entryOf(recording);
    if (const Recording *other = entry.uid.isEmpty() ? nullptr : m_byUid.value(entry.uid)) {
        if (taken)
            *taken = m_entries.value(other).recording;
        return false;
    }
    insertKeys(entry);
    m_entries.insert(recording.get(), entry);
    return true;
}

bool RecordingIndex::remove(const Recording &recording) {
    // Goes after the lock, perhaps as the memo's last pointer.
    Entry entry;
    const std::lock_guard lock(m_mutex);
    entry = m_entries.take(&recording);
    if (!entry.recording)
        return false;
    removeKeys(entry);
    return true;
}

void RecordingIndex::update(const Recording &recording) {
    const std::lock_guard lock(m_mutex);
    const auto entry = m_entries.find(&recording);
    if (entry == m_entries.end())
        return;
    // Must come before the entry is read anew: with the new values the old keys wouldn't be found,
    // and their raw pointers would stay behind.
    removeKeys(*entry);
    *entry = entryOf(entry->recording);
    insertKeys(*entry);
}

bool RecordingIndex::contains(const Recording &recording) const {
    const std::lock_guard lock(m_mutex);
    return m_entries.contains(&recording);
}

QList<Recording::Pointer> RecordingIndex::recordings() const {
    const std::lock_guard lock(m_mutex);
    QList<Recording::Pointer> recordings;
    recordings.reserve(m_entries.size());
    for (const Entry &entry : m_entries)
        recordings.append(entry.recording);
    return recordings;
}

Recording::Pointer RecordingIndex::recordingForUid(const QString &uid) const {
    if (uid.isEmpty())
        return nullptr;
    const std::lock_guard lock(m_mutex);
    // An unknown uid gives a null key, which has no entry, so the answer is null.
    return m_entries.value(m_byUid.value(uid)).recording;
}

QList<Recording::Pointer> RecordingIndex::recordingsForFingerprint(quint64 fingerprint) const {
    const std::lock_guard lock(m_mutex);
    QList<Recording::Pointer> recordings;
    // The null pointer starts the search ahead of this fingerprint's memos; the walk ends at the
    // first other number.
    for (auto found = m_byFingerprint.lower_bound({fingerprint, nullptr});
         found != m_byFingerprint.end() && found->first == fingerprint; ++found)
        recordings.append(m_entries.value(found->second).recording);
    return recordings;
}

QList<Recording::Pointer> RecordingIndex::recordingsForFileName(const QString &name) const {
    if (name.isEmpty())
        return {};
    const std::lock_guard lock(m_mutex);
    QList<Recording::Pointer> recordings;
    for (const Recording *recording : m_byName.values(keyForName(name)))
        recordings.append(m_entries.value(recording).recording);
    return recordings;
}
