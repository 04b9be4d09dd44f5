#include "Platform/Files/CloudContainer.h"

#include "Platform/Files/FileCoordinator.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/Paths.h"

#include <condition_variable>

namespace {
std::mutex sharedMutex;

std::shared_ptr<CloudContainer> &current() {
    static auto &container = *new std::shared_ptr<CloudContainer>([]() -> std::shared_ptr<CloudContainer> {
        const QString folder = qEnvironmentVariable("SONVERA_CLOUD");
        return folder.startsWith('/') ? make<CloudContainer>(Url::fromFilePath(folder, true)) : nullptr;
    }());
    return container;
}

/// Those who wait for a download look again whenever the count has changed.
struct Waiting {
    std::mutex mutex;
    std::condition_variable changed;
    quint64 count = 0;
};

Waiting &waiting() {
    static Waiting &waiting = *new Waiting;
    return waiting;
}
} // namespace

std::shared_ptr<CloudContainer> CloudContainer::shared() {
    const std::lock_guard lock(sharedMutex);
    return current();
}

void CloudContainer::setShared(const std::shared_ptr<CloudContainer> &container) {
    {
        const std::lock_guard lock(sharedMutex);
        current() = container;
    }
    NotificationCenter::defaultCenter().post(NSUbiquityIdentityDidChangeNotification);
}

QString CloudContainer::identityToken() const {
    bool isFolder = false;
    return FileManager::defaultManager().fileExists(m_folder.path(), &isFolder) && isFolder ? m_folder.path()
                                                                                            : QString();
}

Url CloudContainer::containerURL(const QString &identifier) const {
    const bool isOurs = identifier.isEmpty() || identifier == "iCloud." + Identity::bundleIdentifier;
    return isOurs && !identityToken().isNull() ? m_folder : Url();
}

Url CloudContainer::documentsURL() const {
    const Url folder = containerURL();
    return folder ? folder.appendingPathComponent("Documents", true) : Url();
}

bool CloudContainer::isUbiquitous(const Url &url) const {
    return url.isFileUrl() && Paths::leadsInside(url.path(), m_folder.path());
}

bool CloudContainer::startDownloading(const Url &url, Error *error) {
    if (identityToken().isNull())
        return fail(error, Error::cocoa(CocoaError::UbiquityServerNotAvailable, url.path()));
    return FileManager::defaultManager().fileExists(url.path()) ||
           fail(error, Error::cocoa(CocoaError::FileReadNoSuchFile, url.path()));
}

bool CloudContainer::waitForDownload(const Url &url, const std::atomic<bool> &isCancelled, Error *error) {
    if (isDownloadedAndCurrent(url))
        return true;
    if (!startDownloading(url, error))
        return false;
    for (;;) {
        std::unique_lock lock(waiting().mutex);
        const quint64 seen = waiting().count;
        lock.unlock();
        const CloudTransfer transfer = download(url);
        if (transfer.isDone)
            return true;
        if (isCancelled)
            return fail(error, Error::cocoa(CocoaError::UserCancelled, url.path()));
        if (transfer.error && !transfer.isRunning)
            return fail(error, transfer.error);
        lock.lock();
        waiting().changed.wait(lock, [&] { return waiting().count != seen; });
    }
}

bool CloudContainer::waitForTree(const Url &item, const std::atomic<bool> &isCancelled, Error *error) {
    const QStringList below = FileManager::defaultManager().subpaths(item.path());
    return waitForDownload(item, isCancelled, error) &&
           std::all_of(below.begin(), below.end(), [&](const QString &path) {
               return waitForDownload(Url::fromFilePath(item.path() + '/' + path, false), isCancelled, error);
           });
}

void CloudContainer::wakeWaiting() {
    const std::lock_guard lock(waiting().mutex);
    ++waiting().count;
    waiting().changed.notify_all();
}

void CloudContainer::transfersDidChange() {
    wakeWaiting();
    ChangeScope(this, u"transfers"_s);
}

bool CloudContainer::setUbiquitous(bool ubiquitous, const Url &item, const Url &destination, Error *error,
    const std::shared_ptr<FilePresenter> &presenter) {
    constexpr double longestWait = 5;
    if (identityToken().isNull())
        return fail(error, Error::cocoa(CocoaError::UbiquityServerNotAvailable, item.path()));
    FileCoordinator coordinator(presenter);
    coordinator.limitWaits(longestWait);
    bool hasMoved = false;
    Error reason;
    const bool isGranted = coordinator.writeBoth(
        item, FileCoordinator::WritingForMoving, destination, FileCoordinator::WritingForReplacing,
        [&](const Url &from, const Url &to) {
            hasMoved = (ubiquitous || waitForTree(from, false, &reason)) &&
                       FileManager::defaultManager().moveItem(from.path(), to.path(), &reason);
            if (hasMoved)
                coordinator.itemMoved(from, to);
        },
        &reason);
    // It can be moved later, which no disk says that refuses it.
    if (!isGranted)
        reason = Error::cocoa(CocoaError::UserCancelled, item.path());
    return hasMoved || fail(error, reason);
}
