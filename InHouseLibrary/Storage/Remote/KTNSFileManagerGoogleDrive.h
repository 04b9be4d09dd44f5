#pragma once

#include "InHouseLibrary/Storage/Remote/CloudStore.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerGoogleDriveItem.h"

inline const QString KTNSFileManagerGoogleDriveErrorDomain = u"Google Drive Error"_s;
/// The code where an address lacks a name.
inline constexpr int KTNSFileManagerGoogleDriveNameRequired = 100;

/// Google Drive as a store; googledrive URLs whose paths are made of identifiers, each of a folder and then
/// of what lies in it. Only the last one counts. Where something is made, the last is its name, and the
/// answer has its identifier instead. Folders may have several items of one name, but no second file is made
/// of one.
///
/// May be used from any thread but the main one, where every operation is cancelled at once.
class KTNSFileManagerGoogleDrive : public CloudStore {
public:
    static std::shared_ptr<KTNSFileManagerGoogleDrive> defaultManager();
    static QVariantMap attributesFromFile(const QVariantMap &file);

    KTNSFileManagerGoogleDrive();
    bool areFileNamesGloballyUnique() const override { return true; }

protected:
    Url doCreateDirectory(const Url &url, bool withIntermediateDirectories, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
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
    bool doSetAttributes(const QVariantMap &attributes, const Url &ofItemAtURL, Error *error,
        const Progress &progress) override;
    /// The path may be made of readable names, too.
    bool doFileExists(const Url &url, Error *error, const Progress &progress) override;
    std::shared_ptr<PlatformProgress> doSearch(const Url &url, const QString &itemsMatchingName,
        const QString &type, const QString &contains, const EnumerationBlock &enumerationBlock,
        const CompletionHandler &completionHandler) override;

    Error errorFromRefusal(const Error &refusal, const Url &url) const override;

private:
    using Folder = KTNSFileManagerGoogleDriveItem;
    using FolderTree = std::shared_ptr<Folder::Tree>;
    struct KnownFolders {
        FolderTree tree;
        /// On the main loop's clock.
        double scanTime = 0;
    };
    struct Search;

    /// The service's item; null, with an error, when there is none. With `isPartial`, it may know no more
    /// than that there is one: the service shows some programs only what they have made themselves, but lists
    /// it.
    std::optional<QVariantMap> fileForURL(
        const Url &url, bool isPartial, Error *error, const Progress &progress);
    /// The address of identifiers; null, with an error, when there is no such item.
    Url existingItem(const Url &url, Error *error, const Progress &progress);
    /// A folder with all that is in it. `made` gets the first copy's identifier, which isn't copied again.
    QVariantMap copyItem(CloudClient &client, const QVariantMap &source, const CloudItem &to,
        const QString &account, QString *made, Error *error, const Step &step);

    // The folders that searches know, by account; the monitor guards them and their trees.

    static QString accountOf(const Url &url);
    /// Null when they weren't asked for lately.
    FolderTree knownFolders(const QString &account);
    void addKnownFolder(const QString &account, const QVariantMap &folder);
    /// Asks for them where they aren't known, or lack the folder.
    FolderTree findFolders(
        const QString &account, const QString &folder, CloudClient &client, Error *error, const Step &step);
    Url urlOfFoundItem(const QVariantMap &file, const Url &root, const Folder::Tree &folders) const;

    QHash<QString, KnownFolders> m_folders;
};
