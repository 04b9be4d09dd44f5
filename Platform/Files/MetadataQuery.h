#pragma once

#include "Platform/Files/MetadataItem.h"
#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Predicate.h"
#include "Platform/Kernel/Url.h"

class CloudContainer;
class DispatchQueue;

// Further properties of the cloud container's items. Percentages go to 100.
inline const QString NSMetadataUbiquitousItemDownloadingStatusKey =
    u"NSMetadataUbiquitousItemDownloadingStatusKey"_s;
inline const QString NSMetadataUbiquitousItemDownloadingStatusCurrent =
    u"NSMetadataUbiquitousItemDownloadingStatusCurrent"_s;
inline const QString NSMetadataUbiquitousItemDownloadingStatusNotDownloaded =
    u"NSMetadataUbiquitousItemDownloadingStatusNotDownloaded"_s;
inline const QString NSMetadataUbiquitousItemPercentDownloadedKey =
    u"NSMetadataUbiquitousItemPercentDownloadedKey"_s;
inline const QString NSMetadataUbiquitousItemIsDownloadingKey = u"NSMetadataUbiquitousItemIsDownloadingKey"_s;
inline const QString NSMetadataUbiquitousItemDownloadingErrorKey =
    u"NSMetadataUbiquitousItemDownloadingErrorKey"_s;
inline const QString NSMetadataUbiquitousItemIsUploadedKey = u"NSMetadataUbiquitousItemIsUploadedKey"_s;
inline const QString NSMetadataUbiquitousItemPercentUploadedKey =
    u"NSMetadataUbiquitousItemPercentUploadedKey"_s;
inline const QString NSMetadataUbiquitousItemIsUploadingKey = u"NSMetadataUbiquitousItemIsUploadingKey"_s;
inline const QString NSMetadataUbiquitousItemUploadingErrorKey =
    u"NSMetadataUbiquitousItemUploadingErrorKey"_s;

inline const QString NSMetadataQueryDidFinishGatheringNotification =
    u"NSMetadataQueryDidFinishGatheringNotification"_s;
inline const QString NSMetadataQueryDidUpdateNotification = u"NSMetadataQueryDidUpdateNotification"_s;

/// A search among the items of the cloud container, whether they are on this device or not. Hidden files are
/// other files' unfinished forms and are never found.
///
/// Once all are gathered, NSMetadataQueryDidFinishGatheringNotification comes, with the query as its object;
/// NSMetadataQueryDidUpdateNotification follows whenever transfers have gone on. Both come on the operation
/// queue, or else on the main thread. Everything else may be called from any thread. A query that nobody
/// keeps stops.
class MetadataQuery : public Object {
public:
    void setPredicate(const Predicate &predicate);
    /// Folders, for all that is in them, or single files. None for what the user sees of the container.
    void setSearchScopes(const QList<Url> &scopes);
    void setOperationQueue(const std::shared_ptr<DispatchQueue> &queue);
    /// Updates come that many seconds after a change, all changes until then in one.
    void setNotificationBatchingInterval(double seconds);

    /// False when there is no cloud container, or nobody is signed in.
    bool start();
    /// What is being gathered is dropped.
    void stop();
    /// Until as many calls of enableUpdates(), the results stay as they are and no notice comes.
    void disableUpdates();
    void enableUpdates();
    QList<std::shared_ptr<MetadataItem>> results() const;

    /// What a query would find in the folder itself, without those below it, and at once.
    static QList<std::shared_ptr<MetadataItem>> itemsInFolder(
        const CloudContainer &container, const Url &folder, Error *error = nullptr);

private:
    void gather();
    void scheduleUpdate();
    void deliver(quint64 round, const QList<std::shared_ptr<MetadataItem>> &results);

    // Guarded by the monitor.
    Predicate m_predicate;
    QList<Url> m_scopes;
    std::shared_ptr<DispatchQueue> m_queue;
    double m_interval = 0;
    std::shared_ptr<CloudContainer> m_container;
    Observation m_transfers;
    Timer m_update;
    quint64 m_lastRound = 0;
    /// Results of this round and of older ones don't count any more.
    quint64 m_deliveredRound = 0;
    bool m_hasGathered = false;
    int m_disabled = 0;
    bool m_missedUpdate = false;
    QList<std::shared_ptr<MetadataItem>> m_results;
};
