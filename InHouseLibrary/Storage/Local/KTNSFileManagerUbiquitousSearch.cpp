/*
 * Answers a search below a folder in the cloud container with one gathering of a metadata query;
 * other folders go to the local store's search. The results reach the caller one by one under the
 * URL it asked with, and the progress counts them. The end of the results, the time limit,
 * cancelling and a query that won't start all lead to the same ending step, which lets just the
 * first of them through and calls completion on the search's own serial queue.
 */
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Progress/ProgressExtensions.h"
#include "InHouseLibrary/Storage/KTNSMetadataItem.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerUbiquitous.h"
#include "Platform/Files/MetadataQuery.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/PlatformProgress.h"

namespace {
constexpr double longestSearchSeconds = 180;

/// One search. Its observation keeps it until it has ended, which it does once; all blocks are called on its
/// queue.
class CloudSearch : public Object {
public:
    /// The folder's URL as the caller gave it, and where the folder is.
    Url url, folder;
    KTNSFileManager::EnumerationBlock found;
    KTNSFileManager::CompletionHandler completion;
    // The total stays -1 until tellResults() knows the number of results.
    const std::shared_ptr<PlatformProgress> progress = make<PlatformProgress>(-1);

    void start(const Predicate &predicate) {
        const auto self = sharedFrom(this);
        m_query->setOperationQueue(m_queue);
        m_query->setSearchScopes({folder});
        m_query->setPredicate(predicate);
        // The block holds the search and the search holds the observation, so it outlives
        // doSearchMatching(). finish() breaks this ring. The timer and the cancellation handler
        // use whileAlive() and so don't prolong it.
        m_gathering = NotificationCenter::defaultCenter().addObserver(
            NSMetadataQueryDidFinishGatheringNotification,
            [self](const Notification &) { self->tellResults(); }, m_query);
        m_timeout = MainLoop::shared().after(longestSearchSeconds,
            whileAlive(this, [](auto &search) { search.finish(Error::url(UrlError::TimedOut)); }));
        progress->setCancellable(true);
        progress->setPausable(true);
        progress->setCancellationHandler(
            whileAlive(this, [](auto &search) { search.finish(Error::cocoa(CocoaError::UserCancelled)); }));
        if (!m_query->start())
            finish(Error::cocoa(CocoaError::UbiquityServerNotAvailable, folder.path()));
    }

private:
    // Updates stay disabled, since one gathering is the whole search and finish() stops the query.
    // A timeout or cancelling on another thread sets m_hasEnded, which ends the loop after the
    // current item.
    void tellResults() {
        m_query->disableUpdates();
        const auto results = m_query->results();
        progress->setTotalUnitCount(results.size());
        bool stop = false;
        for (qsizetype index = 0; index < results.size() && !stop && !m_hasEnded; ++index) {
            const MetadataItem &item = *results.at(index);
            const Url file = item.valueForAttribute(NSMetadataItemURLKey).value<Url>();
            // Rebuilds the path on the caller's URL: for "a/b.txt" below the folder, "a" is
            // appended as a folder and "b.txt" as whatever the file's own URL says it is.
            const QStringList names = KT_relativePathInBaseURL(file, folder).split('/');
            Url itemURL = url;
            for (qsizetype place = 0; place < names.size(); ++place)
                itemURL = itemURL.appendingPathComponent(
                    names.at(place), place < names.size() - 1 || file.hasFolderPath());
            // Must come before found(), so that the block gets the URL with its attributes already
            // set.
            KT_setTemporaryResourceValuesFromAttributes(
                itemURL, KTNSMetadataItem::fileAttributesFromMetadataItem(item));
            found(itemURL, static_cast<quint64>(index), &stop);
            progress->setCompletedUnitCount(index + 1);
        }
        // Also reached when the block asked to stop, which counts as success. After a timeout or
        // cancelling it does nothing.
        finish({});
    }

    void finish(const Error &error) {
        if (m_hasEnded.exchange(true))
            return;
        // The queue is serial and tellResults() runs on it too, so completion never overtakes an
        // item still being handed over. The block's own reference keeps the search alive once the
        // observation has let go of it.
        m_queue->async([self = sharedFrom(this), error] {
            self->m_gathering.end();
            self->m_timeout.invalidate();
            self->m_query->stop();
            self->completion(error);
            KT_setFinishedWithError(self->progress, error);
        });
    }

    const std::shared_ptr<MetadataQuery> m_query = make<MetadataQuery>();
    const std::shared_ptr<DispatchQueue> m_queue = DispatchQueue::serial("Cloud search");
    Observation m_gathering;
    Timer m_timeout;
    std::atomic<bool> m_hasEnded = false;
};
} // namespace

std::shared_ptr<PlatformProgress> KTNSFileManagerUbiquitous::doSearchMatching(const Url &url,
    const Predicate &itemsMatching, const EnumerationBlock &enumerationBlock,
    const CompletionHandler &completionHandler) {
    const Url folder = ubiquitousURLForURL(url);
    // A folder that the user picked is searched locally even if it lies in the cloud. The local
    // search gets the caller's URL, not the resolved one.
    if (isBaseURLSecurityScoped() || !KT_isUbiquitous(folder))
        return KTNSFileManagerLocal::doSearchMatching(
            url, itemsMatching, enumerationBlock, completionHandler);
    const auto search = make<CloudSearch>();
    search->url = url;
    search->folder = folder;
    search->found = enumerationBlock;
    search->completion = completionHandler;
    search->start(itemsMatching);
    return search->progress;
}
