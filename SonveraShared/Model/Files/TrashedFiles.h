#pragma once

#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Editing/EditList.h"
#include "SonveraShared/Model/RecordingDatabase.h"

/// What lay in the trash when this was made, and which files belong together: a memo may have been deleted
/// with several. Reads files; not for the main thread.
class TrashedFiles {
public:
    TrashedFiles();
    /// Why nothing is known of the trash; none if it could be read.
    const Error &error() const { return m_error; }
    /// As the trash lists them.
    const KTNSFileManager::AttributesList &items() const { return m_items; }
    /// Where a file lay before; empty when that isn't known.
    QString formerPathOf(const Url &trashed) const { return m_files.value(trashed).formerPath; }
    /// Files with the other parts of that memo's sound, by the paths where they lay before. The edit list is
    /// the memo's, where somebody has it already; else it's found out.
    QHash<QString, Url> partsOf(const Url &trashed, const EditList &editList = {}) const;
    /// The uids of all memos that have files there; nothing when some can't be read now.
    std::optional<QSet<QString>> memos() const { return notesOf(RecordingFileMetadataKeyUID); }
    /// The same for their titles.
    std::optional<QSet<QString>> titles() const;
    /// Null when it isn't there, or that can't be told. After a crash, the trash may not know where it lay.
    Url placeOf(const FileRemoval &removed) const;

private:
    /// What all memos there say for that key.
    std::optional<QSet<QString>> notesOf(const QString &key) const;
    struct File {
        Url url;
        QString formerPath;
        double date = 0;
    };
    Error m_error;
    KTNSFileManager::AttributesList m_items;
    QHash<Url, File> m_files;
    QMultiHash<QString, File> m_byFormerPath;
    /// Those whose former places aren't known.
    QHash<quint64, Url> m_byNumber;
    /// The same ones. Reading them all takes a while, and is rarely needed.
    mutable QHash<QString, Url> m_byUid;
};
