#pragma once

#include "InHouseLibrary/Server/FileUpload.h"
#include "InHouseLibrary/Server/KTNSData64.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "SonveraShared/Model/RecordingList.h"

#include <set>

/// The memos as files in one folder, each under the name of its sound file, for the network's other devices.
/// Beside them lies "Images" with the pictures of bookmarks, which can only be read. Folders can't be made. A
/// memo whose sound isn't one file yet counts as in use; left out, it would be deleted by who mirrors the
/// list.
class SVFileManager : public KTNSFileManager {
public:
    /// What became of a wish. The item is as it was unless it's Done.
    enum class Result { Done, Refused, InUse, NoSound, Exists, NoRoom, Failed };

    void init(const RecordingList::Pointer &list) { m_list = list; }
    /// Of memos that have gone, behind the scan that was asked for last.
    static void dropUnknownNames(const RecordingList::Pointer &list);

    /// Null when there is none.
    Recording::Pointer recordingForURL(const Url &url) const;
    /// Whether its file can't be read before that ends.
    static bool isBeingRecorded(const Recording::Pointer &recording);
    /// Null when there is no such file. Nobody has to wait for whoever reads it.
    KTNSData64 dataWithContentsOfURL(const Url &url) const;
    /// A client that fetches a memo may edit it: what it sends under that name then is the same memo.
    void noteFetched(const Recording::Pointer &recording);

    /// Whether a file of this name could become a memo now.
    Result canCreateFile(const Url &url, ExistingItem existing) const;
    /// Makes a memo of a complete file, which is moved. An empty one only keeps the name for a while.
    Result takeFile(const QString &path, const Url &url, ExistingItem existing);
    Result createPlaceholder(const Url &url);
    Result copyRecording(const Url &from, const Url &to, ExistingItem existing);
    /// Gives the memo a title and its file a name.
    Result renameRecording(const Url &from, const Url &to, ExistingItem existing);
    /// Deletes it as the user would.
    Result removeRecording(const Url &url);

protected:
    std::optional<QStringList> doContentsOfDirectory(
        const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) override;
    QVariantMap doAttributesOfItem(const Url &url, Error *error, const Progress &progress) override;
    bool doRemoveItem(const Url &url, Error *error, const Progress &progress) override;
    /// Only the date of a memo whose file doesn't name its own.
    bool doSetAttributes(const QVariantMap &attributes, const Url &ofItemAtURL, Error *error,
        const Progress &progress) override;
    QVariantMap doAttributesOfFileSystem(const Url &url, Error *error, const Progress &progress) override;

private:
    Recording::Pointer recordingNamed(const QString &name) const;
    static bool isInUse(const Recording::Pointer &recording);
    /// By whoever keeps its file for minutes or hours: nobody waits for that.
    static bool isBeingWritten(const Recording::Pointer &recording);
    /// While a memo is open, its file may lack what its user has just changed.
    static void saveIfUnused(const Recording::Pointer &recording);
    bool wasFetched(const Recording::Pointer &recording) const;
    Result erase(const Recording::Pointer &recording);
    /// Lets another memo have the name.
    Result makeWay(const Recording::Pointer &present, ExistingItem existing);
    /// A name that a client gave a memo whose file can't have it. It holds until the file gets a new name,
    /// also at later starts: who mirrors a folder here would send the memo again and delete this one.
    struct GivenName {
        /// Null when the name leads nowhere any more, or not yet: a scan may still find the memo. It may be
        /// one that isn't served just now.
        Recording::Pointer ownerIn(const RecordingList &list) const;

        QString uid, fileName;
    };
    /// By name. Needs the monitor.
    QHash<QString, GivenName> &namesByClients() const;
    void noteGivenName(const QString &name, const Recording::Pointer &recording);
    QHash<const Recording *, QString> givenNames() const;
    QStringList placeholders() const;
    bool hasPlaceholder(const QString &name) const;
    void removePlaceholder(const QString &name);

    RecordingList::Pointer m_list;
    // Guarded by the monitor.
    mutable QHash<QString, GivenName> m_givenNames;
    mutable bool m_areGivenNamesRead = false;
    /// Memos whose files came without dates of their own.
    std::set<std::weak_ptr<Recording>, std::owner_less<>> m_undated;
    std::set<std::weak_ptr<Recording>, std::owner_less<>> m_fetched;
    /// Names, with the moments at which they were taken.
    mutable QHash<QString, Date> m_placeholders;
};
