#pragma once

#include "InHouseLibrary/Storage/Remote/CloudStore.h"

inline const QString KTNSFileManagerBoxErrorDomain = u"KTNSFileManagerBoxErrorDomain"_s;
inline constexpr int KTNSFileManagerBoxNameRequired = 100;
/// What the service can't do.
inline constexpr int KTNSFileManagerBoxUnsupported = 101;

/// Box as a store; box URLs whose paths are made of numbers, each of a folder and then of what lies in it.
/// Where something is made, the last part is its name, and the answer has its number instead.
///
/// Files and folders are numbered apart. The number alone may thus mean another item: the folder before it
/// tells which one is meant, or, where both lie in that one, the "/" at the end of a folder's URL.
///
/// May be used from any thread. The main one goes on with its loop while it waits.
class KTNSFileManagerBox : public CloudStore {
public:
    /// One for each user.
    static std::shared_ptr<KTNSFileManagerBox> defaultManagerForUserId(const QString &userId);
    static std::shared_ptr<KTNSFileManagerBox> defaultManager() { return defaultManagerForUserId({}); }
    static QVariantMap attributesFromItem(const QVariantMap &item);

    KTNSFileManagerBox();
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
    /// Only the name: the service takes dates with new files alone.
    bool doSetAttributes(const QVariantMap &attributes, const Url &ofItemAtURL, Error *error,
        const Progress &progress) override;
    /// The path may be made of readable names, too.
    bool doFileExists(const Url &url, Error *error, const Progress &progress) override;
    std::shared_ptr<PlatformProgress> doSearch(const Url &url, const QString &itemsMatchingName,
        const QString &type, const QString &contains, const EnumerationBlock &enumerationBlock,
        const CompletionHandler &completionHandler) override;

    Error errorFromRefusal(const Error &refusal, const Url &url) const override;
    /// Of a folder's URL; else only the item tells.
    Error errorOfPlaces(const Url &from, const Url &to) const override {
        return from.hasFolderPath() ? CloudStore::errorOfPlaces(from, to) : Error();
    }

private:
    enum class Kind { File, Folder };
    /// The service's item of the URL's number that lies in the URL's folder. Where there are two and the URL
    /// may mean a file, the one of that kind. Empty, with an error, when there is none, or the service can't
    /// tell.
    QVariantMap itemForURL(
        const Url &url, Error *error, const Progress &progress, Kind preferred = Kind::File);
    /// The same of what is to be copied or moved.
    QVariantMap itemToPlace(const Url &url, const Url &toURL, Error *error, const Progress &progress);
    /// The address of numbers; null, with an error, when there is no such item.
    Url existingItem(const Url &url, Error *error, const Progress &progress);
};
