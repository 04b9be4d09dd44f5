#pragma once

#include "InHouseLibrary/Storage/Remote/CloudStore.h"

inline const QString KTNSFileManagerOneDriveErrorDomain = u"KTNSFileManagerOneDriveErrorDomain"_s;
/// The URL doesn't lead as deep as the operation needs.
inline constexpr int KTNSFileManagerOneDriveMissingComponent = 100;

/// OneDrive and SharePoint as a store; onedrive URLs: /users/me/drive/folder/item, and /drive/folder/item
/// where the host names a site's own service. Items are named by their identifiers, new ones by their names.
/// May be used from any thread but the main one, where every operation is cancelled at once.
class KTNSFileManagerOneDrive : public CloudStore {
public:
    /// What a URL can lead to: the virtual folders of all that the service has, an owner of drives, a drive,
    /// and what lies in it.
    enum ResourceType { Unknown, Root, Users, Sites, Groups, Owner, Drive, Item };

    /// One for each user.
    static std::shared_ptr<KTNSFileManagerOneDrive> defaultManagerForUserId(const QString &userId);
    static std::shared_ptr<KTNSFileManagerOneDrive> defaultManager() { return defaultManagerForUserId({}); }
    /// Lets uploads begin anew that the program's end has broken off.
    static void registerTransferService();

    /// Whether the service's address is the one that knows all users, sites and groups, not a single site's.
    static bool isEndPointURLGraphRoot(const Url &endPoint);
    /// The same for the address that a service URL has as its host.
    static bool isEndPointInFileManagerURLGraphRoot(const Url &url);
    static ResourceType URLResourceType(const Url &url);

    KTNSFileManagerOneDrive();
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
    /// Takes readable names as well.
    bool doFileExists(const Url &url, Error *error, const Progress &progress) override;
    std::shared_ptr<PlatformProgress> doSearch(const Url &url, const QString &itemsMatchingName,
        const QString &type, const QString &contains, const EnumerationBlock &enumerationBlock,
        const CompletionHandler &completionHandler) override;

    Error errorFromRefusal(const Error &refusal, const Url &url) const override;

private:
    // What the client knows a URL's parts by; null, with an error, where it lacks them.
    static QString ownerAddress(const Url &url, Error *error);
    static QString driveAddress(const Url &url, Error *error);
    /// A drive is its root folder.
    static QString itemAddress(const Url &url, Error *error);
    /// Not for the drive itself.
    static QString innerItemAddress(const Url &url, Error *error);
    static CloudItem placeOfNewItem(const Url &url, Error *error);
    /// Of what lies in the URL.
    static QString listAddress(const Url &url, Error *error);

    /// The URL of what has come to lie there; null without one.
    static Url urlOfItem(const QVariantMap &item, const Url &place, bool isFolder);
    static Url urlOfFoundItem(const QVariantMap &item, const Url &drive);
    /// With the identifier in place of a readable name; null, without an error, if there is no such item.
    Url existingItem(const Url &url, Error *error, const Progress &progress);
    /// The service's JSON.
    QVariantMap information(const QString &address, const Url &url, Error *error, const Progress &progress);
};
