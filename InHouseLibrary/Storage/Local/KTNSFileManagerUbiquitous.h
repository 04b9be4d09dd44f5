#pragma once

#include "InHouseLibrary/Storage/Local/KTNSFileManagerLocal.h"

class CloudContainer;

/// The cloud container as a store.
///
/// All work is coordinated with whoever else uses the files. Files that aren't on this device are listed and
/// described like all others; reading one waits until it is here, and cancelling the progress ends the wait.
/// Without anybody signed in, listing fails with UbiquityServerNotAvailable.
///
/// Where the base URL's host names a container, items lie in that one; else below the base URL's path.
/// Without a base URL, file URLs are taken as they are, and others name the container by their own host: none
/// for the usual one.
class KTNSFileManagerUbiquitous : public KTNSFileManagerLocal {
public:
    /// Without a base URL.
    static std::shared_ptr<KTNSFileManagerUbiquitous> defaultManager();

    /// Whether the base URL is an ordinary folder that the user picked. It needs no cloud.
    virtual bool isBaseURLSecurityScoped() const { return m_isBaseURLSecurityScoped; }
    void setBaseURLSecurityScoped(bool isSecurityScoped) { m_isBaseURLSecurityScoped = isSecurityScoped; }
    /// The file that the item stands for. Null when there is none, or when the path leaves the store.
    virtual Url ubiquitousURLForURL(const Url &url) const;
    /// The URL itself: what the local store's operations get here are files already.
    Url localURLForURL(const Url &url) const override { return url; }

protected:
    bool syncsCopies() const override { return isBaseURLSecurityScoped(); }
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
    /// Asks the container's index. A search ends after three minutes at the latest, with TimedOut; cancelling
    /// it ends it with UserCancelled.
    std::shared_ptr<PlatformProgress> doSearchMatching(const Url &url, const Predicate &itemsMatching,
        const EnumerationBlock &enumerationBlock, const CompletionHandler &completionHandler) override;

private:
    /// ubiquitousURLForURL(), with an error where it is null.
    Url fileFor(const Url &url, Error *error) const;
    /// Runs `work` on the item's file, alone with it. True when that answers true.
    bool write(const Url &url, unsigned options, Error *error, const Progress &progress,
        const std::function<bool(const Url &file)> &work) const;
    static std::optional<QStringList> namesInCloud(const CloudContainer &cloud, const Url &folder,
        Error *error, AttributesList *contentsAttributes, const Progress &progress);
    std::optional<QStringList> namesInFolder(
        const Url &folder, Error *error, AttributesList *contentsAttributes, const Progress &progress);

    std::atomic<bool> m_isBaseURLSecurityScoped = false;
};
