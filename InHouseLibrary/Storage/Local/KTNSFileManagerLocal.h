#pragma once

#include "InHouseLibrary/Storage/KTNSFileManager.h"

/// A folder of this device as a store. Item URLs count by their path only, below the base folder; a path that
/// would leave it names nothing. Without a base folder, item URLs are file URLs as they are.
class KTNSFileManagerLocal : public KTNSFileManager {
public:
    /// Without a base folder.
    static std::shared_ptr<KTNSFileManagerLocal> defaultManager();

    virtual Url baseURL() const;
    virtual void setBaseURL(const Url &url);
    /// Where the item is on the device. Null when its path leaves the base folder.
    virtual Url localURLForURL(const Url &url) const;

protected:
    /// The file whose path from the folder is the item's. Null without a folder, or when the path leaves it.
    static Url fileBelow(const Url &folder, const Url &url);
    /// Whether the folder may be on a disk that is unplugged as soon as a copy counts as done.
    virtual bool syncsCopies() const { return false; }

    Url doCreateDirectory(const Url &url, bool withIntermediateDirectories, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCreateFileWithContents(const Url &url, const MappedFile &contents, const QVariantMap &attributes,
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
    bool doFileExists(const Url &url, Error *error, const Progress &progress) override;
    QVariantMap doAttributesOfFileSystem(const Url &url, Error *error, const Progress &progress) override;

private:
    Url m_baseURL;
};
