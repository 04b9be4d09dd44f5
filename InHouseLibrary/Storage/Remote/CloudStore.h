#pragma once

#include "InHouseLibrary/Storage/CloudServices.h"
#include "InHouseLibrary/Storage/Remote/CloudAccounts.h"
#include "InHouseLibrary/Storage/Remote/RemoteStore.h"

struct BackgroundTransfer;

/// What the stores do alike that reach a service by its client: find the account behind a URL and its client,
/// run requests and wait for them, and forget a login that the service takes no more.
class CloudStore : public RemoteStore {
protected:
    /// Calls on the main thread wait for the service, while its loop goes on, or else are cancelled at once.
    explicit CloudStore(const CloudService &service, bool blocksMainThread = false)
        : m_service(service)
        , m_blocksMainThread(blocksMainThread) {}

    using Step = CloudClient::Progress;
    using Request = std::function<void(CloudClient &client, Error *error, const Step &step)>;
    /// Runs requests with the client of the URL's account; true if they set no error. They end when the
    /// operation is cancelled, and its progress shows the bytes that they move.
    bool run(const Url &url, Error *error, const Progress &progress, const Request &request);
    /// Sends a file of this device, a copy of it where a cloud could take it away meanwhile. Answers the
    /// service's item.
    QVariantMap send(const Url &url, const Url &contentsFromURL, const CloudUpload &upload, Error *error,
        const Progress &progress);
    /// `item` and `mimeType` are the client's.
    MappedFile receive(const Url &url, const QString &item, const QString &mimeType,
        QString *cacheAbsolutePath, Error *error, const Progress &progress);

    /// Null, with an error, when the account has to be linked, or nobody here knows the service.
    std::shared_ptr<CloudClient> clientForURL(const Url &url, Error *error);
    /// What a client's error means to the store's callers. This one knows that a login is needed (401) and
    /// that there is no such item (404).
    virtual Error errorFromRefusal(const Error &refusal, const Url &url) const;

    /// A search that the service does, in pages.
    struct ServiceSearch {
        /// Gets the `next` of the page before.
        std::function<std::optional<CloudClient::Page>(
            CloudClient &client, const QString &next, Error *error, const Step &step)>
            fetchPage;
        /// With the attributes; null for an item that isn't wanted.
        std::function<Url(const QVariantMap &item)> urlOfItem;
    };
    /// Answers at once; the blocks come on a background queue. Cancelling ends it with an error that says so.
    std::shared_ptr<PlatformProgress> start(const ServiceSearch &search, const Url &url,
        const EnumerationBlock &enumerationBlock, const CompletionHandler &completionHandler);

private:
    struct KnownClient {
        std::shared_ptr<CloudClient> client;
        /// All that it has had so far: who has looked up the account before the last change comes with an
        /// older one.
        QStringList accessTokens;
    };

    bool runBesideMainLoop(const Url &url, Error *error, const Progress &progress, const Request &request);
    void forgetRefusedLogin(const Error &refusal, const Url &url);
    Error runSearch(const ServiceSearch &search, const Url &url, const EnumerationBlock &enumerationBlock,
        const std::shared_ptr<PlatformProgress> &progress);
    bool runRecorded(const BackgroundTransfer &transfer, const QString &lastingAddress, Error *error,
        const Request &request);

    const CloudService &m_service;
    const bool m_blocksMainThread;
    // Guarded by the monitor. By account; those that aren't stored share the empty name.
    QHash<QString, KnownClient> m_clients;
};
