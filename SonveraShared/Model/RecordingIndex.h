#pragma once

#include "SonveraShared/Model/Recording.h"

#include <QHash>

#include <set>

/// Who belongs to a memo list, found by uid and by what is known of files. Any thread may ask; every answer
/// is right at its moment.
class RecordingIndex {
public:
    RecordingIndex() = default;
    ~RecordingIndex();
    RecordingIndex(const RecordingIndex &) = delete;
    RecordingIndex &operator=(const RecordingIndex &) = delete;

    /// False when it's there already, or when another memo has its uid; `taken` is that one.
    bool add(const Recording::Pointer &recording, Recording::Pointer *taken = nullptr);
    /// False when it wasn't there.
    bool remove(const Recording &recording);
    /// After the memo got another uid or other files; does nothing for one that isn't there.
    void update(const Recording &recording);

    bool contains(const Recording &recording) const;
    /// In no order.
    QList<Recording::Pointer> recordings() const;
    /// Null for an unknown or empty uid.
    Recording::Pointer recordingForUid(const QString &uid) const;
    /// Memos whose files, which don't name them, had this content.
    QList<Recording::Pointer> recordingsForFingerprint(quint64 fingerprint) const;
    /// All that use a file of this name, in either Unicode form and whatever its cases, wherever it lies.
    QList<Recording::Pointer> recordingsForFileName(const QString &name) const;

private:
    struct Entry {
        Recording::Pointer recording;
        QString uid;
        QStringList names;
        quint64 fingerprint = 0;
    };
    // With the mutex held.
    static Entry entryOf(const Recording::Pointer &recording);
    void insertKeys(const Entry &entry);
    void removeKeys(const Entry &entry);

    mutable MemoMutex<MemoLock::Index> m_mutex;
    QHash<const Recording *, Entry> m_entries;
    QMultiHash<QString, const Recording *> m_byUid, m_byName;
    /// Thousands may be copies of one file.
    std::set<std::pair<quint64, const Recording *>> m_byFingerprint;
};
