/*
 * Turns the asynchronous requests of a session manager into blocking file operations on the other
 * device. The operations wrap their request in a function for perform(), which checks the names,
 * starts the request, ties it to the caller's progress and waits for its end or the timeout.
 * Listings, attributes and contents arrive in callbacks that write to shared storage, which is
 * read only after perform() has succeeded.
 */
#include "InHouseLibrary/Watch/KTWCFileManager.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Files/KTNSFileAttributes.h"
#include "InHouseLibrary/Storage/LocalCopy.h"
#include "InHouseLibrary/Storage/Remote/OperationStep.h"
#include "InHouseLibrary/Watch/KTWCSessionManagerWithFileManager.h"
#include "InHouseLibrary/Watch/ProgressSteps.h"
#include "Platform/Kernel/MainLoop.h"

std::shared_ptr<KTWCFileManager> KTWCFileManager::defaultManager() {
    static const auto manager = make<KTWCFileManager>();
    return manager;
}

void KTWCFileManager::init(const std::shared_ptr<KTWCSessionManagerWithFileManager> &wcmanager) {
    m_wcmanager = wcmanager;
}

std::shared_ptr<KTWCSessionManagerWithFileManager> KTWCFileManager::wcmanager() const {
    return m_wcmanager ? m_wcmanager : KTWCSessionManagerWithFileManager::sharedManager();
}

bool KTWCFileManager::perform(const QList<Url> &urls, const std::function<Progress()> &startRequest,
    const Progress &informProgress, Error *error) const {
    // All names are checked before anything is started, so a copy with a bad target asks nothing
    // of the other device.
    for (const Url &url : urls) {
        if (hasSlashInName(url))
            return fail(error, Error::cocoa(CocoaError::FileNoSuchFile, url.path()));
    }
    // For the main loop's wait, a timeout of 0 becomes 1e9 seconds, some 31 years. The other
    // branch passes the 0 on.
    constexpr double anyLength = 1e9;
    // Read once, since another thread may set it during the operation.
    const double timeout = m_timeoutSeconds;
    const Progress request = startRequest();
    informProgress->setCancelable(true);
    // Passes a cancel of the caller's progress on to the request. The hook is local, so it lasts
    // until this call returns.
    const CancelHook cancelling(informProgress, [request] { request->cancel(); });
    showStep(informProgress, request);
    // A plain wait on the main thread would stop the loop to which replies may be posted, so the
    // loop keeps running here until the request has stopped.
    if (MainLoop::shared().isMainThread()) {
        // So that the loop looks at once.
        request->addProgressListeningBlock([](const auto &) { MainLoop::shared().post([] {}); });
        MainLoop::shared().runUntil([&] { return request->isStopped(); }, timeout > 0 ? timeout : anyLength);
    } else {
        request->waitForFinishWithTimeout(timeout);
    }
    // Still unfinished after the wait: the request is cancelled so that it doesn't go on without
    // its caller.
    if (!request->isStopped()) {
        request->cancel();
        return fail(
            error, {KTWCFileManagerErrorDomain, 0, localizedText(u"ErrorMsg-AppMustBeRunningOnWatch"_s)});
    }
    // Having stopped isn't success: the request may have failed or been cancelled, which only its
    // reason tells.
    const Error reason = failureOf(request);
    return !reason || fail(error, reason);
}

Url KTWCFileManager::doCreateDirectory(
    const Url &url, bool, const QVariantMap &, Error *error, const Progress &progress) {
    // Capturing by reference is enough here, because perform() calls this function before it
    // returns.
    const auto request = [&] { return wcmanager()->createRemoteFolderAtPath(url.path()); };
    if (!perform({url}, request, progress, error))
        return {};
    // The result is always a folder URL: /a/b comes back as /a/b/.
    return url.hasFolderPath() ? url : url.appendingPathComponent({});
}

Url KTWCFileManager::doCreateFileFromURL(
    const Url &url, const Url &contentsFromURL, const QVariantMap &, Error *error, const Progress &progress) {
    const auto request = [&] { return wcmanager()->sendFileAtFileURL(contentsFromURL, url.path()); };
    // Only the target is checked, because the source is a local file and not a name on the other
    // device.
    return perform({url}, request, progress, error) ? url : Url();
}

Url KTWCFileManager::doCopyItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const auto request = [&] { return wcmanager()->copyRemoteFileAtPath(url.path(), toURL.path()); };
    return perform({url, toURL}, request, progress, error) ? toURL : Url();
}

Url KTWCFileManager::doMoveItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const auto request = [&] { return wcmanager()->moveRemoteFileAtPath(url.path(), toURL.path()); };
    return perform({url, toURL}, request, progress, error) ? toURL : Url();
}

bool KTWCFileManager::doRemoveItem(const Url &url, Error *error, const Progress &progress) {
    return perform(
        {url}, [&] { return wcmanager()->deleteRemoteFileAtPath(url.path()); }, progress, error);
}

// What an answer brings outlives a call that gave up waiting for it.

std::optional<QStringList> KTWCFileManager::doContentsOfDirectory(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
    const auto items = std::make_shared<AttributesList>();
    const auto request = [&] {
        // The callback drops the error, since perform() takes it from the request itself.
        return wcmanager()->requestFileListForPath(
            url.path(), [items](const AttributesList &received, const Error &) { *items = received; });
    };
    if (!perform({url}, request, progress, error))
        return std::nullopt;
    QStringList names;
    // One name for each entry, in the same order, so that names and attributes match by index.
    for (const QVariantMap &item : std::as_const(*items))
        names.append(item.value(KTNSFileName).toString());
    if (contentsAttributes)
        *contentsAttributes = *items;
    return names;
}

QVariantMap KTWCFileManager::doAttributesOfItem(const Url &url, Error *error, const Progress &progress) {
    const auto attributes = std::make_shared<QVariantMap>();
    const auto request = [&] {
        return wcmanager()->requestAttributesForPath(
            url.path(), [attributes](const QVariantMap &received, const Error &) { *attributes = received; });
    };
    return perform({url}, request, progress, error) ? *attributes : QVariantMap();
}

MappedFile KTWCFileManager::doContents(
    const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) {
    const auto receive = [&](const QString &newPath, Error *reason) {
        // Takes the error of the move, which happens in the callback and is therefore unknown to
        // perform().
        const auto moving = std::make_shared<Error>();
        const auto request = [&] {
            return wcmanager()->requestContentsForPath(
                url.path(), [newPath, moving](const Url &file, const Error &) {
                    if (file)
                        FileManager::defaultManager().moveItem(file.path(), newPath, moving.get());
                });
        };
        // The contents count as received only if both the request and the move went well. A failed
        // request is reported first.
        return perform({url}, request, progress, reason) && (!*moving || fail(reason, *moving));
    };
    return contentsOfLocalCopy(tempPathForURL(url), receive, error, cacheAbsolutePath);
}
