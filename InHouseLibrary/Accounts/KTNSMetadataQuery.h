#pragma once

#include "InHouseLibrary/Storage/KTNSMetadataItem.h"
#include "Platform/Files/MetadataQuery.h"
#include "Platform/Kernel/Predicate.h"

class PlatformProgress;

inline const QString NSMetadataQueryDidStartGatheringNotification =
    u"NSMetadataQueryDidStartGatheringNotification"_s;
/// In the user info of notices: a list of objects.
inline const QString NSMetadataQueryUpdateAddedItemsKey = u"NSMetadataQueryUpdateAddedItemsKey"_s;

/// A search in storage accounts, one after the other. May be used from any thread.
///
/// A notice tells of its beginning and one of its end, with the query as their object; they come on the
/// operation queue, or else on whatever thread causes them. Results stay as they were found.
class KTNSMetadataQuery : public Object {
public:
    using Items = QList<std::shared_ptr<KTNSMetadataItem>>;

    std::optional<Predicate> predicate() const;
    /// A query that was started begins anew; so it does with other scopes.
    void setPredicate(const std::optional<Predicate> &predicate);
    QList<Url> searchScopes() const;
    /// Service URLs of accounts, or of folders in them.
    void setSearchScopes(const QList<Url> &scopes);
    void setOperationQueue(const std::shared_ptr<DispatchQueue> &queue);

    /// False without a predicate, and while it gathers.
    bool startQuery();
    /// Ends with what was found so far.
    void stopQuery();
    bool isStarted() const;
    bool isGathering() const;

    /// Of the last search that has ended.
    Items results() const;
    qsizetype resultCount() const { return results().size(); }
    /// The index is below the count.
    std::shared_ptr<KTNSMetadataItem> resultAtIndex(qsizetype index) const { return results().at(index); }
    /// NotFound for one that isn't among them.
    qsizetype indexOfResult(const std::shared_ptr<KTNSMetadataItem> &item) const {
        const qsizetype index = results().indexOf(item);
        return index < 0 ? NotFound : index;
    }
    QVariant valueOfAttribute(const QString &key, qsizetype index) const {
        return resultAtIndex(index)->valueForAttribute(key);
    }
    /// Until `stop` is set.
    using Enumeration = std::function<void(const std::shared_ptr<KTNSMetadataItem> &, qsizetype, bool *stop)>;
    void enumerateResultsUsingBlock(const Enumeration &block) const {
        enumerateResultsWithOptions(Order::Forward, block);
    }
    enum class Order { Forward, Reverse };
    void enumerateResultsWithOptions(Order order, const Enumeration &block) const;
    /// Results never change but by a new search, so there is nothing to hold back.
    void disableUpdates() const {}
    void enableUpdates() const {}

    /// Gets what was found, and the last error of a scope. On whatever thread a store uses.
    using CompletionHandler = std::function<void(const Items &items, const Error &error)>;
    /// The answer can be cancelled, and paused, which holds back the next folder or scope.
    static std::shared_ptr<PlatformProgress> startQueryForScopes(
        const QList<Url> &scopes, const Predicate &predicate, const CompletionHandler &completionHandler);

private:
    void restartIfStarted();
    void didGather(quint64 round, const Items &items);
    void post(const QString &name, const Items &added) const;

    // Guarded by the monitor.
    std::optional<Predicate> m_predicate;
    QList<Url> m_scopes;
    std::shared_ptr<DispatchQueue> m_queue;
    std::shared_ptr<PlatformProgress> m_progress;
    Items m_results;
    bool m_isStarted = false, m_isGathering = false;
    quint64 m_round = 0;
};
