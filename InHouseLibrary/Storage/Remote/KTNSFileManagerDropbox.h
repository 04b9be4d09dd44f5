#pragma once

#include "InHouseLibrary/Storage/Remote/CloudStore.h"

/// The service's own refusals: 1 for what it says of the item, 0 for all others.
inline const QString KTNSFileManagerDropboxErrorDomain = u"KTNSFileManagerDropboxErrorDomain"_s;

/// Dropbox as a store; dropbox URLs whose paths are the service's. May be used from any thread but the main
/// one, where every operation is cancelled at once.
class KTNSFileManagerDropbox : public CloudStore {
public:
    /// One for each user.
    static std::shared_ptr<KTNSFileManagerDropbox> defaultManagerForUserId(const QString &userId);
    static std::shared_ptr<KTNSFileManagerDropbox> defaultManager() { return defaultManagerForUserId({}); }
    /// Empty for what is no item, and for a deleted one unless that is accepted.
    static QVariantMap attributesFromMetadata(const QVariantMap &metadata, bool acceptDeleted);

    KTNSFileManagerDropbox();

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
    std::shared_ptr<PlatformProgress> doSearch(const Url &url, const QString &itemsMatchingName,
        const QString &type, const QString &contains, const EnumerationBlock &enumerationBlock,
        const CompletionHandler &completionHandler) override;

    Error errorFromRefusal(const Error &refusal, const Url &url) const override;

private:
    /// False, with an error, for a place that would lie elsewhere, since a name in it holds a "/".
    static bool isNamed(const Url &url, Error *error);
    /// Runs requests that concern what is there; nothing can be where a name holds a "/".
    bool runForItem(const Url &url, Error *error, const Progress &progress, const Request &request);
    /// What the file to be replaced is to the service; null for a new one, and on failure.
    QString revisionToReplace(
        const Url &url, const QVariantMap &attributes, Error *error, const Progress &progress);
};
