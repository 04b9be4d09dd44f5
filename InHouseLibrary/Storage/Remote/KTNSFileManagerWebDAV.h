#pragma once

#include "InHouseLibrary/Storage/Remote/RemoteStore.h"
#include "InHouseLibrary/Storage/Remote/ServerNames.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLDownload.h"

class RecordedTransfer;

/// A WebDAV server as a store; http and https URLs with the login in them. May be used from any thread.
class KTNSFileManagerWebDAV : public RemoteStore {
public:
    /// One for each FileNameEncoding and UnicodeNormalization, as PathOptions reads them.
    static std::shared_ptr<KTNSFileManagerWebDAV> defaultManagerWithOptions(const QVariantMap &options);
    static std::shared_ptr<KTNSFileManagerWebDAV> defaultManager() { return defaultManagerWithOptions({}); }
    static const std::shared_ptr<KTNSLogger> &logger();

    void init(const PathOptions &options = {}) { m_options = options; }
    Url URLForNewItem(const Url &url, Error *error = nullptr) const override {
        return m_options.convert(url, error);
    }

    /// Hosts whose certificates are accepted unseen.
    QStringList trustedHosts() const;
    void setTrustedHosts(const QStringList &hosts);
    /// What the store proves its identity with, by host.
    QHash<QString, ClientCertificate> clientCredentials() const;
    void setClientCredentials(const QHash<QString, ClientCertificate> &credentials);

protected:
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
    bool doFetchContents(
        const Url &url, const QString &toFile, Error *error, const Progress &progress) override;
    bool doSetAttributes(const QVariantMap &attributes, const Url &ofItemAtURL, Error *error,
        const Progress &progress) override;
    bool doFileExists(const Url &url, Error *error, const Progress &progress) override;

private:
    struct Answer {
        int status = 0;
        /// Where it came from, after redirects.
        Url url;
        QByteArray data;
        /// As HttpResponse has it.
        bool wasSentTwice = false;
        /// Empty for a wanted status only.
        Error error;
    };
    struct Lock {
        /// In angle brackets; null without a lock.
        QString token;
        /// Whether there was nothing before.
        bool hasMadeFile = false;
    };

    std::shared_ptr<KTNSURLDownload> makeTransfer(const HttpRequest &request, const Url &bodyContentURL,
        const RecordedTransfer *record, const KTNSProgress::Pointer &step) const;
    /// That the server has no such item is an error of its own.
    static Error errorOf(const KTNSURLDownload &transfer);
    /// Runs it.
    static Answer finish(const std::shared_ptr<KTNSURLDownload> &transfer, const QList<int> &wantedStatuses);
    /// Cancelled with the progress, if there is one.
    Answer send(const HttpRequest &request, const QList<int> &wantedStatuses, const Progress &progress);
    Answer findProperties(const Url &url, const QString &depth, const Progress &progress);

    Lock lock(const Url &url, const Progress &progress);
    void unlock(const Url &url, const Lock &lock);
    bool removeMadeFile(const Url &url, const Lock &lock);
    /// Gives back the lock of an upload that has ended without that, such as with the connection or the
    /// program. True if all that it had made, an empty file, went with it.
    bool endLeftLock(const Url &url);
    /// Whether a new file may be put where the lock was asked for.
    bool isFreeFor(const Lock &lock, const Url &url, Error *error, const Progress &progress);
    /// Whether only the answer to an upload got lost.
    bool hasArrived(const Answer &answer, const Url &url, const Lock &lock, const MappedFile &sent);
    /// Learns whether the server lets itself be kept from replacing a file, with one that has just arrived.
    void tryCare(HttpRequest upload, const Url &contentsFromURL, const Progress &progress);
    /// What the server has there now.
    QVariantMap lookAndUnlock(const Url &url, const Lock &lock, Error *error, const Progress &progress);
    Answer put(const HttpRequest &request, const Url &contentsFromURL, const Progress &progress);
    bool download(const Url &url, const QString &toFile, const RecordedTransfer *record, Error *error,
        const Progress &progress);
    Url createFile(const Url &givenUrl, const Url &contentsFromURL, const QByteArray &contents,
        const QVariantMap &attributes, Error *error, const Progress &progress);
    Url copyOrMove(
        const QString &method, const Url &url, const Url &toURL, Error *error, const Progress &progress);

    PathOptions m_options;
    // Guarded by the monitor.
    QStringList m_trustedHosts;
    QHash<QString, ClientCertificate> m_clientCredentials;
};
