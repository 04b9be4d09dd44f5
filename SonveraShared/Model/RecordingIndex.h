#pragma once

#include "SonveraShared/Model/Recording.h"

#include <QHash>

/// Who belongs to a memo list, found by uid and by the names of files. Any thread may ask; every answer is
/// right at its moment.
class RecordingIndex {
public:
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
    /// All that use a file of this name, in either Unicode form, wherever it lies.
    QList<Recording::Pointer> recordingsForFileName(const QString &name) const;

private:
    struct Entry {
        Recording::Pointer recording;
        QString uid;
        QStringList names;
    };
    // With the mutex held.
    void insertKeys(const Entry &entry);
    void removeKeys(const Entry &entry);

    mutable std::mutex m_mutex;
    QHash<const Recording *, Entry> m_entries;
    QMultiHash<QString, const Recording *> m_byUid, m_byName;
};
