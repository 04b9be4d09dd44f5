/*
 * Runs a search of a cloud service in the background and hands the addresses found to the caller's
 * block. start() makes the progress that the caller gets and queues runSearch(), which fetches
 * page after page until one names no next page. Pausing takes effect between pages; cancelling is
 * noticed after a fetch and after an item.
 */
#include "InHouseLibrary/Foundation/Progress/ProgressExtensions.h"
#include "InHouseLibrary/Storage/Remote/CloudStore.h"
#include "Platform/Kernel/DispatchQueue.h"

Error CloudStore::runSearch(const ServiceSearch &search, const Url &url,
    const EnumerationBlock &enumerationBlock, const std::shared_ptr<PlatformProgress> &progress) {
    const Error cancelled = Error::cocoa(CocoaError::UserCancelled);
    Error error;
    const auto client = clientForURL(url, &error);
    if (!client)
        return error;
    const auto step = make<PlatformProgress>(-1);
    progress->setCancellationHandler([step] { step->cancel(); });
    // One more page is expected to be as long as the last.
    qint64 expected = -1;
    quint64 count = 0;
    QString next;
    do {
        KT_waitWhilePaused(progress);
        const auto page = search.fetchPage(*client, next, &error, step);
        // Comes before the look at the page, so that a fetch broken off by cancelling is reported
        // as cancelled and not as a failure of the service.
        if (progress->isCancelled())
            return cancelled;
        if (!page) {
            forgetRefusedLogin(error, url);
            return errorFromRefusal(error, url);
        }
        next = page->next;
        const qint64 size = page->items.size();
        // Both numbers start at -1 and cancel out: a first page of 50 with another to come makes
        // -1 + 50 + 1 + 50 = 100. If the second is the last and has 30, the total becomes 100 + 30
        // - 50 = 80.
        progress->setTotalUnitCount(
            progress->totalUnitCount() + size - expected + (next.isNull() ? 0 : size));
        expected = next.isNull() ? 0 : size;
        for (const QVariantMap &item : page->items) {
            progress->setCompletedUnitCount(progress->completedUnitCount() + 1);
            bool isStopped = false;
            // An item without an address counts as done but uses up no index.
            if (const Url found = search.urlOfItem(item))
                enumerationBlock(found, count++, &isStopped);
            if (isStopped)
                return {};
            if (progress->isCancelled())
                return cancelled;
        }
    } while (!next.isNull());
    return {};
}

std::shared_ptr<PlatformProgress> CloudStore::start(const ServiceSearch &search, const Url &url,
    const EnumerationBlock &enumerationBlock, const CompletionHandler &completionHandler) {
    const auto progress = make<PlatformProgress>(-1);
    progress->setCancellable(true);
    progress->setPausable(true);
    DispatchQueue::global()->async([=, self = sharedFrom(this)] {
        const Error error = self->runSearch(search, url, enumerationBlock, progress);
        completionHandler(error);
        KT_setFinishedWithError(progress, error);
    });
    return progress;
}
