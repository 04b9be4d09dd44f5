/*
 * Searches storage scopes one after the other on a background queue and keeps what was found as
 * the results of a query object. startQuery copies scopes and predicate under the monitor, gives
 * the run a round number and hands it to the static startQueryForScopes, which needs no query
 * object. The run's end comes back through didGather, which takes it up only if its round is still
 * the current one. The fields are guarded by the monitor, which is released before a notice goes
 * out, so observers may call the query.
 */
#include "InHouseLibrary/Accounts/KTNSMetadataQuery.h"

#include "InHouseLibrary/Accounts/KTACAccountStore.h"
#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Progress/ProgressExtensions.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/NotificationCenter.h"

namespace {
constexpr qint64 unitsPerScope = 1000;

// An account that the store already has is preferred to one made from the URL. Null if there is no
// account or no type; the caller then skips the scope.
std::shared_ptr<KTNSFileManager> storeFor(const Url &scope) {
    auto account = KTACAccountStore::sharedStore()->accountWithServiceURL(scope);
    if (!account)
        account = KTACAccount::accountForServiceURL(scope);
    const auto type = account ? account->accountType() : nullptr;
    return type ? type->fileManagerForAccount(account) : nullptr;
}
} // namespace

std::shared_ptr<PlatformProgress> KTNSMetadataQuery::startQueryForScopes(
    const QList<Url> &scopes, const Predicate &predicate, const CompletionHandler &completionHandler) {
    const auto whole = make<PlatformProgress>(unitsPerScope * scopes.size());
    whole->setCancellable(true);
    whole->setPausable(true);
    DispatchQueue::global()->async([=] {
        Items items;
        Error lastError;
        for (const Url &scope : scopes) {
            KT_waitWhilePaused(whole);
            if (whole->isCancelled())
                break;
            const auto store = storeFor(scope);
            if (!store) {
                // A scope without a store counts as done and gives no error: with three scopes of
                // 1000 units, the total of 3000 can still be reached.
                whole->setCompletedUnitCount(whole->completedUnitCount() + unitsPerScope);
                continue;
            }
            // The callbacks write to locals of this stack, so the loop waits for the search before
            // it goes on. The store has to report an end even for a cancelled search, or this
            // thread waits for ever.
            Semaphore end;
            const auto found = [&](const Url &url, quint64, bool *) {
                items << make<KTNSMetadataItem>(url, KT_attributesFromResourceValuesAndReturnError(url));
            };
            const auto search = store->searchAtURL(scope, predicate, found, [&](const Error &error) {
                // A later scope that succeeds doesn't clear it: items of one scope and the error
                // of another can arrive together.
                if (error)
                    lastError = error;
                end.signal();
            });
            whole->addChild(search, unitsPerScope);
            end.wait();
        }
        KT_setFinishedWithError(whole, lastError);
        completionHandler(items, lastError);
    });
    return whole;
}

std::optional<Predicate> KTNSMetadataQuery::predicate() const {
    const std::lock_guard lock(monitor());
    return m_predicate;
}

void KTNSMetadataQuery::setPredicate(const std::optional<Predicate> &predicate) {
    {
        const std::lock_guard lock(monitor());
        m_predicate = predicate;
    }
    restartIfStarted();
}

QList<Url> KTNSMetadataQuery::searchScopes() const {
    const std::lock_guard lock(monitor());
    return m_scopes;
}

void KTNSMetadataQuery::setSearchScopes(const QList<Url> &scopes) {
    {
        const std::lock_guard lock(monitor());
        m_scopes = scopes;
    }
    restartIfStarted();
}

void KTNSMetadataQuery::setOperationQueue(const std::shared_ptr<DispatchQueue> &queue) {
    const std::lock_guard lock(monitor());
    m_queue = queue;
}

void KTNSMetadataQuery::restartIfStarted() {
    if (!isStarted())
        return;
    stopQuery();
    startQuery();
}

bool KTNSMetadataQuery::startQuery() {
    quint64 round;
    QList<Url> scopes;
    std::optional<Predicate> predicate;
    {
        const std::lock_guard lock(monitor());
        // A search that was stopped may still be about to end; it has nothing to say any more then.
        if (!m_predicate || (m_isStarted && m_isGathering))
            return false;
        m_isStarted = m_isGathering = true;
        // If round 1 is stopped and round 2 begun, the late end of round 1 finds 2 here and is
        // dropped.
        round = ++m_round;
        scopes = m_scopes;
        predicate = m_predicate;
    }
    post(NSMetadataQueryDidStartGatheringNotification, {});
    const auto progress = startQueryForScopes(
        scopes, *predicate, [self = sharedFrom(this), round](const Items &items, const Error &) {
            self->didGather(round, items);
        });
    // Another thread may have stopped or restarted the query before there was a progress to store.
    // stopQuery had nothing to cancel then, so it is done here.
    const std::lock_guard lock(monitor());
    if (m_round != round || !m_isStarted)
        progress->cancel();
    else
        m_progress = progress;
    return true;
}

// Leaves the round as it is, so the cancelled run still ends in didGather and its items become the
// results.
void KTNSMetadataQuery::stopQuery() {
    std::shared_ptr<PlatformProgress> progress;
    {
        const std::lock_guard lock(monitor());
        m_isStarted = false;
        progress = std::exchange(m_progress, nullptr);
    }
    if (progress)
        progress->cancel();
}

void KTNSMetadataQuery::didGather(quint64 round, const Items &items) {
    {
        const std::lock_guard lock(monitor());
        if (m_round != round)
            return;
        m_isGathering = false;
        m_results = items;
    }
    post(NSMetadataQueryDidFinishGatheringNotification, items);
}

void KTNSMetadataQuery::post(const QString &name, const Items &added) const {
    QVariantMap userInfo;
    if (!added.isEmpty()) {
        QVariantList objects;
        for (const auto &item : added)
            objects << variantOf(item);
        userInfo.insert(NSMetadataQueryUpdateAddedItemsKey, objects);
    }
    std::shared_ptr<DispatchQueue> queue;
    {
        const std::lock_guard lock(monitor());
        queue = m_queue;
    }
    // The notice holds the query, which therefore lives until a queued notice has been posted.
    const auto notify = [name, userInfo, self = std::const_pointer_cast<Object>(shared_from_this())] {
        NotificationCenter::defaultCenter().post(name, self, userInfo);
    };
    if (queue)
        queue->async(notify);
    else
        notify();
}

bool KTNSMetadataQuery::isStarted() const {
    const std::lock_guard lock(monitor());
    return m_isStarted;
}

bool KTNSMetadataQuery::isGathering() const {
    const std::lock_guard lock(monitor());
    return m_isGathering;
}

KTNSMetadataQuery::Items KTNSMetadataQuery::results() const {
    const std::lock_guard lock(monitor());
    return m_results;
}

void KTNSMetadataQuery::enumerateResultsWithOptions(Order order, const Enumeration &block) const {
    const Items items = results();
    bool stop = false;
    for (qsizetype i = 0; i < items.size() && !stop; ++i) {
        // The block gets the index within the results: three items in reverse give 2, 1, 0.
        const qsizetype index = order == Order::Forward ? i : items.size() - 1 - i;
        block(items[index], index, &stop);
    }
}
