#pragma once

#include "InHouseLibrary/Storage/Archives/ZipEntryIndex.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "Platform/Optional/ZipArchive.h"

// Values of KTNSFileEncryptionKey, beside KTNSFileEncryptionTypeNone.
inline constexpr int KTNSFileManagerZipEncryptionTypeTraditional = 65537;
inline constexpr int KTNSFileManagerZipEncryptionTypeAES256 = 3;

/// One zip archive on disk as a store, to which items can only be added.
///
/// Item URLs have the scheme "zip" and may carry the password of the operation; without one, that of the
/// archive's own URL counts. Entries with ".." in their names are not there for this store, and what an entry
/// that is a link points to can't be read. May be used from several threads.
///
/// One local copy is kept of each entry that was read with a path; that of an encrypted entry goes with the
/// store.
class KTNSFileManagerZip : public KTNSFileManager {
public:
    using Header = std::shared_ptr<ZipEntry>;

    /// Null: there is no store without an archive.
    static std::shared_ptr<KTNSFileManager> defaultManager() { return nullptr; }
    static std::shared_ptr<KTNSFileManagerZip> managerForArchiveAtURL(const Url &url) {
        return make<KTNSFileManagerZip>(url);
    }
    /// The file is made with its first entry, if need be.
    void init(const Url &archiveURL);
    ~KTNSFileManagerZip() override;
    /// Unpacks everything but what is named "__…" into a folder, and answers the first item there whose name
    /// begins neither with "_" nor with ".". Null, without an error, for a file that is no zip archive.
    /// Links, and names that the folder can't hold, are left out; the error tells of the first, though there
    /// is an answer. What was unpacked before a failure stays.
    static Url unzipFileAtURL(
        const Url &url, const Url &toFolderURL, const QString &password = {}, Error *error = nullptr);

    /// Null when the file is no readable archive, or when this program can't read any: then everything fails.
    const std::shared_ptr<ZipArchive> &archive() const { return m_archive; }
    /// That of the first encrypted entry; nothing for an unknown one.
    std::optional<int> firstEncryptionType() const;

    /// The entries right inside a folder, or that of one item. Folders without an entry of their own get one.
    static QList<Header> headersForArchive(
        const std::shared_ptr<ZipArchive> &archive, const Url &realtiveURL, bool isDirectory);
    static Header headerForArchive(
        const std::shared_ptr<ZipArchive> &archive, const Url &realtiveURL, Error *error = nullptr);
    static quint64 firstEncryptionTypeInArchive(const std::shared_ptr<ZipArchive> &archive);
    static QVariantMap attributesForQlcdHeader(const Header &header);
    /// For a ZipArchive::Result; no error for Done.
    static Error errorFromReturnCode(int code, const Progress &progress);

protected:
    Url doCreateDirectory(const Url &url, bool withIntermediateDirectories, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    /// A name that is taken gets a number, as in "name 2.m4a": nothing in an archive can be replaced.
    Url doCreateFileFromURL(const Url &url, const Url &contentsFromURL, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCopyItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) override;
    Url doMoveItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) override;
    bool doRemoveItem(const Url &url, Error *error, const Progress &progress) override;
    std::optional<QStringList> doContentsOfDirectory(
        const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) override;
    QVariantMap doAttributesOfItem(const Url &url, Error *error, const Progress &progress) override;
    MappedFile doContents(
        const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) override;
    Progress newProgress(Transfer transfer, const Url &url) const override;

private:
    using Work = std::function<ZipArchive::Result(const ZipArchive::Handler &handler)>;

    Error unreadable() const { return Error::cocoa(CocoaError::FileReadCorruptFile, m_archivePath); }
    QString passwordFor(const Url &url) const;
    static QList<Header> headersIn(const ZipEntryIndex &index, const Url &url, bool isDirectory);
    // What the two above answer for this archive, but quick in a large one, too.
    QList<Header> headersFor(const Url &url, bool isDirectory) const;
    Header headerFor(const Url &url, Error *error = nullptr) const;
    std::unique_lock<std::recursive_mutex> lockArchive() const;
    /// In a folder that goes with the store. Null on failure.
    QString newTemporaryPath(Error *error);
    /// Where the copy of an entry belongs that is given to callers.
    QString localCopyPath(const Header &header, const Url &url) const;
    /// Runs the archive's work, whose course the progress shows and whose end it may bring about.
    Error run(const Progress &progress, const Work &work);
    Url urlForCreatingFileOrDirectoryAtURL(const Url &url, const Url &contentsFromURL,
        const QVariantMap &attributes, Error *error, const Progress &progress);
    /// The path of a new file with the entry's contents. Null on failure.
    QString extract(const Header &header, const Url &url, Error *error, const Progress &progress);
    /// Says in `leftOut` what couldn't be unpacked, though all else was.
    bool unpackFolder(
        const Url &url, const QString &folder, const QString &topFolder, Error *error, Error &leftOut);

    std::shared_ptr<ZipArchive> m_archive;
    /// Guarded by the archive's monitor.
    mutable ZipEntryIndex m_index;
    QString m_archivePath;
    // Guarded by the monitor.
    QString m_temporaryFolder;
    quint64 m_temporaryCount = 0;
};
