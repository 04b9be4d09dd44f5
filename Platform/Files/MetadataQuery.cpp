#include "Platform/Files/MetadataQuery.h"

#include "Platform/Files/CloudContainer.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Files/TypeRegistry.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/Paths.h"

namespace {
QVariantMap valuesOf(const Url &url, const QVariantMap &attributes, const CloudContainer &container) {
    const bool isFolder = FileAttribute::isFolder(attributes);
    const QString known = TypeRegistry::typeForExtension(url.pathExtension());
    const QString type = isFolder ? TypeIdentifier::folder : known.isEmpty() ? TypeIdentifier::data : known;
    const CloudTransfer download = container.download(url);
    const CloudTransfer upload = container.upload(url);
    QVariantMap values = {
        {NSMetadataItemURLKey, QVariant::fromValue(url)},
        {NSMetadataItemPathKey, url.path()},
        {NSMetadataItemFSNameKey, url.lastPathComponent()},
        {NSMetadataItemDisplayNameKey, url.lastPathComponent()},
        {NSMetadataItemContentTypeKey, type},
        {NSMetadataItemContentTypeTreeKey, TypeRegistry::typeTree(type)},
        {NSMetadataUbiquitousItemDownloadingStatusKey,
            download.isDone ? NSMetadataUbiquitousItemDownloadingStatusCurrent
                            : NSMetadataUbiquitousItemDownloadingStatusNotDownloaded},
        {NSMetadataUbiquitousItemIsDownloadingKey, download.isRunning},
        {NSMetadataUbiquitousItemIsUploadedKey, upload.isDone},
        {NSMetadataUbiquitousItemIsUploadingKey, upload.isRunning},
    };
    const auto add = [&](const QString &key, const QVariant &value) {
        if (value.isValid())
            values.insert(key, value);
    };
    const auto addTransfer = [&](const CloudTransfer &transfer, const QString &percent,
                                 const QString &error) {
        add(percent, transfer.percent ? QVariant(*transfer.percent) : QVariant());
        add(error, transfer.error ? QVariant::fromValue(transfer.error) : QVariant());
    };
    addTransfer(
        download, NSMetadataUbiquitousItemPercentDownloadedKey, NSMetadataUbiquitousItemDownloadingErrorKey);
    addTransfer(
        upload, NSMetadataUbiquitousItemPercentUploadedKey, NSMetadataUbiquitousItemUploadingErrorKey);
    if (!isFolder)
        add(NSMetadataItemFSSizeKey, attributes.value(FileAttribute::size));
    add(NSMetadataItemFSCreationDateKey, attributes.value(FileAttribute::creationDate));
    add(NSMetadataItemFSContentChangeDateKey, attributes.value(FileAttribute::modificationDate));
    return values;
}

/// Null when there is none that fits.
std::shared_ptr<MetadataItem> itemAt(
    const QString &path, const CloudContainer &container, const Predicate &predicate) {
    const QVariantMap attributes = FileManager::defaultManager().attributesOfItem(path);
    if (attributes.isEmpty())
        return nullptr;
    const bool isFolder = FileAttribute::isFolder(attributes);
    const auto item = make<MetadataItem>(valuesOf(Url::fromFilePath(path, isFolder), attributes, container));
    return predicate.evaluate(variantOf(item)) ? item : nullptr;
}

/// The items that fit, of these paths below the folder. Hidden files never do.
QList<std::shared_ptr<MetadataItem>> itemsBelow(const Url &folder, const QStringList &paths,
    const CloudContainer &container, const Predicate &predicate) {
    QList<std::shared_ptr<MetadataItem>> items;
    for (const QString &path : paths) {
        const auto item = itemAt(folder.path() + '/' + path, container, predicate);
        if (item && (!Paths::lastPathComponent(path).startsWith('.') ||
                        item->valueForAttribute(NSMetadataItemContentTypeKey) == TypeIdentifier::folder))
            items.append(item);
    }
    return items;
}

/// An item is of a type when the type is one of its tree.
Predicate forMetadata(const Predicate &predicate) {
    using Kind = Predicate::Kind;
    const QList<Predicate> &parts = predicate.subpredicates();
    switch (predicate.kind()) {
    case Kind::Constant:
        return predicate;
    case Kind::Comparison: {
        const bool isOfType = predicate.comparisonOperator() == Predicate::Operator::Equal &&
                              predicate.left().kind() == Expression::Kind::KeyPath &&
                              predicate.left().keyPath() == NSMetadataItemContentTypeTreeKey;
        return isOfType ? Predicate::comparison(predicate.left(), Predicate::Operator::Contains,
                              predicate.right(), predicate.options())
                        : predicate;
    }
    case Kind::Not:
        return !forMetadata(parts.first());
    case Kind::And:
    case Kind::Or:
        break;
    }
    Predicate result = predicate.kind() == Kind::And;
    for (const Predicate &part : parts)
        result = predicate.kind() == Kind::And ? result && forMetadata(part) : result || forMetadata(part);
    return result;
}
} // namespace

void MetadataQuery::setPredicate(const Predicate &predicate) {
    const std::lock_guard lock(monitor());
    m_predicate = forMetadata(predicate);
}

void MetadataQuery::setSearchScopes(const QList<Url> &scopes) {
    const std::lock_guard lock(monitor());
    m_scopes = scopes;
}

void MetadataQuery::setOperationQueue(const std::shared_ptr<DispatchQueue> &queue) {
    const std::lock_guard lock(monitor());
    m_queue = queue;
}

void MetadataQuery::setNotificationBatchingInterval(double seconds) {
    const std::lock_guard lock(monitor());
    m_interval = seconds;
}

bool MetadataQuery::start() {
    const auto container = CloudContainer::shared();
    if (!container || container->identityToken().isNull())
        return false;
    Observation transfers =
        container->observe(u"transfers"_s, whileAlive(this, &MetadataQuery::scheduleUpdate));
    {
        const std::lock_guard lock(monitor());
        if (m_container)
            return false;
        m_container = container;
        std::swap(m_transfers, transfers);
        m_hasGathered = false;
    }
    gather();
    return true;
}

void MetadataQuery::stop() {
    Observation transfers;
    Timer update;
    const std::lock_guard lock(monitor());
    m_container = nullptr;
    m_deliveredRound = m_lastRound;
    std::swap(m_transfers, transfers);
    std::swap(m_update, update);
}

void MetadataQuery::disableUpdates() {
    const std::lock_guard lock(monitor());
    ++m_disabled;
}

void MetadataQuery::enableUpdates() {
    {
        const std::lock_guard lock(monitor());
        if (--m_disabled > 0 || !std::exchange(m_missedUpdate, false))
            return;
    }
    scheduleUpdate();
}

QList<std::shared_ptr<MetadataItem>> MetadataQuery::results() const {
    const std::lock_guard lock(monitor());
    return m_results;
}

QList<std::shared_ptr<MetadataItem>> MetadataQuery::itemsInFolder(
    const CloudContainer &container, const Url &folder, Error *error) {
    return itemsBelow(
        folder, FileManager::defaultManager().contentsOfFolder(folder.path(), error), container, true);
}

void MetadataQuery::scheduleUpdate() {
    const std::lock_guard lock(monitor());
    if (!m_container || m_update.isValid())
        return;
    m_update = MainLoop::shared().after(m_interval, whileAlive(this, &MetadataQuery::gather));
}

void MetadataQuery::gather() {
    const std::lock_guard lock(monitor());
    if (!m_container)
        return;
    const auto deliver = whileAlive(this, &MetadataQuery::deliver);
    const auto work = [deliver, round = ++m_lastRound, container = m_container, scopes = m_scopes,
                          predicate = m_predicate, queue = m_queue ? m_queue : DispatchQueue::main()] {
        QList<std::shared_ptr<MetadataItem>> found;
        const FileManager &files = FileManager::defaultManager();
        for (const Url &scope : scopes.isEmpty() ? QList<Url>{container->documentsURL()} : scopes) {
            bool isFolder = false;
            if (files.fileExists(scope.path(), &isFolder) && isFolder)
                found += itemsBelow(scope, files.subpaths(scope.path()), *container, predicate);
            else if (const auto item = itemAt(scope.path(), *container, predicate))
                found.append(item);
        }
        queue->async([deliver, round, found] { deliver(round, found); });
    };
    DispatchQueue::global()->async(work);
}

void MetadataQuery::deliver(quint64 round, const QList<std::shared_ptr<MetadataItem>> &results) {
    bool isFirst;
    {
        const std::lock_guard lock(monitor());
        if (round <= m_deliveredRound)
            return;
        if (m_disabled > 0) {
            m_missedUpdate = true;
            return;
        }
        m_deliveredRound = round;
        m_results = results;
        isFirst = !std::exchange(m_hasGathered, true);
    }
    NotificationCenter::defaultCenter().post(
        isFirst ? NSMetadataQueryDidFinishGatheringNotification : NSMetadataQueryDidUpdateNotification,
        shared_from_this());
}
