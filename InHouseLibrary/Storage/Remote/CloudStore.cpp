/*
 * Runs requests against a cloud service with a client kept for each account. Uploads and downloads
 * are first recorded for the next launch, then go through the same path as other requests: leave
 * the main thread, find the client, run, and translate the error. The table of clients is shared
 * between threads and guarded by the monitor. A client is reused as long as the account's token is
 * one it has had; a refused login removes both the client and the stored login.
 */
#include "InHouseLibrary/Storage/Remote/CloudStore.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Storage/Remote/OperationStep.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"

#include <QScopeGuard>

using Restoration = KTNSURLSessionRestorationManager;

std::shared_ptr<CloudClient> CloudStore::clientForURL(const Url &url, Error *error) {
    const auto accounts = CloudAccounts::shared();
    const CloudAccount account = accounts ? accounts->accountWithServiceURL(url) : CloudAccount();
    if (!account.login) {
        fail(error, account.error ? account.error : accountNotLinkedError());
        return nullptr;
    }
    const std::lock_guard lock(monitor());
    KnownClient &known = m_clients[account.identifier];
    // An unknown token means that the account was linked anew, and the old client is replaced
    // below.
    if (known.client && known.accessTokens.contains(account.login->accessToken))
        return known.client;
    // The client keeps this block and the store keeps the client, so a strong reference to the
    // store would be a cycle. The former login is shared because copies of the block must see the
    // same one.
    const auto store = [self = std::weak_ptr(sharedFrom(this)), identifier = account.identifier,
                           former = std::make_shared<CloudLogin>(*account.login)](const CloudLogin &login) {
        if (const auto manager = self.lock()) {
            const std::lock_guard storeLock(manager->monitor());
            QStringList &tokens = manager->m_clients[identifier].accessTokens;
            // The account may have been linked anew since.
            if (tokens.contains(former->accessToken))
                tokens.append(login.accessToken);
        }
        // Each new login is passed with the one it replaces and then becomes the former one: for
        // the logins A, B and C, the calls are (A, B) and (B, C).
        if (const auto present = CloudAccounts::shared())
            present->replaceLogin(std::exchange(*former, login), login);
    };
    // The provider can't be null here, since without it there would be no login.
    const CloudKeys keys = accounts->keysForAccountType(
        account.accountType.isNull() ? m_service.accountTypes.first() : account.accountType);
    known.client =
        CloudClient::create(m_service.clientClass, {keys, *account.login, store, account.addresses});
    known.accessTokens = {account.login->accessToken};
    // A null client stays in the table, but the check for a known one fails on it, so the next
    // call tries again.
    if (!known.client)
        fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
    return known.client;
}

void CloudStore::forgetRefusedLogin(const Error &refusal, const Url &url) {
    const auto accounts = CloudAccounts::shared();
    if (!accounts || !refusal.is(CloudClientErrorDomain, CloudClientLoginRefused))
        return;
    const CloudAccount account = accounts->accountWithServiceURL(url);
    {
        const std::lock_guard lock(monitor());
        // Reads a copy and makes no entry. When several requests are refused together, the first
        // removes the entry; the others then find no tokens and leave, unless a new client has
        // been made.
        const KnownClient known = m_clients.value(account.identifier);
        // A login that the user has given meanwhile stays.
        if (!account.login || !known.accessTokens.contains(account.login->accessToken))
            return;
        m_clients.remove(account.identifier);
    }
    // Called after the lock is released, and with the login that was compared above.
    accounts->replaceLogin(*account.login, std::nullopt);
}

Error CloudStore::errorFromRefusal(const Error &refusal, const Url &url) const {
    if (refusal.domain() != CloudClientErrorDomain)
        return refusal;
    switch (refusal.code()) {
    // Callers see both codes as the same error, but a plain 401 doesn't make forgetRefusedLogin
    // drop the login.
    case CloudClientLoginRefused:
    case 401:
        return accountNotLinkedError().withUnderlying(refusal);
    case 404:
        return Error::cocoa(CocoaError::FileNoSuchFile, url.path()).withUnderlying(refusal);
    default:
        return refusal;
    }
}

bool CloudStore::runBesideMainLoop(
    const Url &url, Error *error, const Progress &progress, const Request &request) {
    bool isDone = false;
    std::atomic<bool> hasEnded = false;
    // The block works on this call's local variables, so the call must not return before the block
    // has ended. The result is written before the atomic flag is set, which makes it visible to
    // whoever sees the flag.
    DispatchQueue::global()->async([&] {
        isDone = run(url, error, progress, request);
        hasEnded = true;
    });
    constexpr double longSeconds = 3600;
    // When an hour passes without an end, the waiting simply begins again.
    while (!MainLoop::shared().runUntil([&] { return hasEnded.load(); }, longSeconds)) {
    }
    return isDone;
}

bool CloudStore::run(const Url &url, Error *error, const Progress &progress, const Request &request) {
    if (MainLoop::shared().isMainThread()) {
        // The request moves to a background queue and calls this method again from there, where
        // the check for the main thread lets it through.
        if (m_blocksMainThread)
            return runBesideMainLoop(url, error, progress, request);
        progress->cancel();
        return fail(error, Error::cocoa(CocoaError::UserCancelled, url.path()));
    }
    const auto client = clientForURL(url, error);
    if (!client)
        return false;
    const ClientStep step(progress);
    Error refusal;
    request(*client, &refusal, step.progress);
    if (!refusal)
        return true;
    // Comes before the return, so a caller that tries again at once doesn't meet the refused
    // client.
    forgetRefusedLogin(refusal, url);
    return fail(error, errorFromRefusal(refusal, url));
}

bool CloudStore::runRecorded(
    const BackgroundTransfer &transfer, const QString &lastingAddress, Error *error, const Request &request) {
    const QString identifier = Restoration::sessionIdentifierForTransfer(transfer);
    Restoration::sessionWillStartWithIdentifier(identifier);
    // Ends the session on every way out, and only after the request, since run waits for it.
    const auto ended = qScopeGuard([&] { Restoration::sessionDidStopWithIdentifier(identifier); });
    // Without an address, the next launch knows that it didn't end, and can't begin it anew. Without this, it
    // would take it for finished.
    TransferJournal::add(
        identifier, {.method = u"PUT"_s, .address = lastingAddress, .bodyFile = transfer.localURL});
    Restoration::taskWillStart(transfer);
    return run(transfer.remoteURL, error, transfer.progress, request);
}

QVariantMap CloudStore::send(const Url &url, const Url &contentsFromURL, const CloudUpload &upload,
    Error *error, const Progress &progress) {
    // A file that a cloud manages may vanish during the upload, so a copy is sent in its place.
    const bool isCopied = KT_isUbiquitous(contentsFromURL);
    const Url source = isCopied ? Restoration::temporaryCopyOfItemAtURL(contentsFromURL) : contentsFromURL;
    // Declared before the file, so it runs after the file's destructor. Only a copy made here is
    // removed, never the caller's own file.
    const auto removing = qScopeGuard([&] {
        if (isCopied && source)
            FileManager::defaultManager().removeItem(source.path());
    });
    DiskFile file;
    if (!source || !file.open(source.path(), DiskFile::Mode::Reading, error)) {
        if (!source)
            fail(error, Error::cocoa(CocoaError::FileReadUnknown, contentsFromURL.path()));
        return {};
    }
    const auto size = file.size(error);
    if (!size)
        return {};
    CloudUpload sent = upload;
    sent.file = file.lastingPath();
    // Needed here already, for the lasting address that the journal gets. The run below looks the
    // client up again by itself.
    const auto client = clientForURL(url, error);
    if (!client)
        return {};
    // The block may write to this local, for the request has ended when runRecorded returns. If it
    // never ran, the item stays empty.
    QVariantMap item;
    runRecorded({.className = m_service.transferClass,
                    .operationType = BackgroundTransfer::Upload,
                    .localURL = source,
                    .originalLocalURL = isCopied ? contentsFromURL : Url(),
                    .remoteURL = url,
                    .user = url.user(),
                    .progress = progress},
        client->lastingUploadAddress(sent, static_cast<qint64>(*size)), error,
        [&](CloudClient &sender, Error *reason, const Step &step) {
            item = sender.upload(sent, reason, step);
        });
    return item;
}

MappedFile CloudStore::receive(const Url &url, const QString &item, const QString &mimeType,
    QString *cacheAbsolutePath, Error *error, const Progress &progress) {
    // A download passes no lasting address, so after a crash the journal tells only that it didn't
    // end. The block's answer tells fetch whether the file was written without an error.
    return fetch(url, cacheAbsolutePath, error, [&](const QString &file) {
        return runRecorded({.className = m_service.transferClass,
                               .operationType = BackgroundTransfer::Download,
                               .localURL = Url::fromFilePath(file, false),
                               .remoteURL = url,
                               .user = url.user(),
                               .progress = progress},
            {}, error, [&](CloudClient &client, Error *reason, const Step &step) {
                client.download(item, file, mimeType, reason, step);
            });
    });
}
