#include "InHouseLibrary/Watch/KTNSSharedObjectManager.h"

#include "InHouseLibrary/Watch/KTNSSharedObjectSyncLocal.h"
#include "InHouseLibrary/Watch/NotificationPass.h"

#include <QUuid>

KTNSSharedObjectManager::Pointer KTNSSharedObjectManager::sharedManager() {
    static const Pointer manager = make<KTNSSharedObjectManager>();
    return manager;
}

KTNSSharedObjectManager::KTNSSharedObjectManager()
    : m_uniqueIdentifier(QUuid::createUuid().toString(QUuid::WithoutBraces).toUpper())
    , m_updatingQueue(DispatchQueue::serial(u"KTNSSharedObjectManager updating queue"_s)) {}

KTNSSharedObjectManager::~KTNSSharedObjectManager() {
    for (const auto &syncManager : std::as_const(m_syncManagers))
        syncManager->stop();
}

// Sharing

KTNSSharedObjectSyncWatch::Pointer KTNSSharedObjectManager::startWatchConnectivitySharing(
    const std::shared_ptr<WatchSession> &session) {
    if (!m_enabled)
        return nullptr;
    std::lock_guard lock(monitor());
    if (!m_syncWatch) {
        m_syncWatch = make<KTNSSharedObjectSyncWatch>(session);
        start(KTNSSharedObjectSharingTypeWatchConnectivity, m_syncWatch);
    }
    return m_syncWatch;
}

void KTNSSharedObjectManager::startLocalSharingWithGroupIdentifier(const QString &groupIdentifier) {
    std::lock_guard lock(monitor());
    if (!m_enabled || m_sharingTypes.contains(KTNSSharedObjectSharingTypeLocal))
        return;
    const auto sync = make<KTNSSharedObjectSyncLocal>();
    sync->setGroupIdentifier(groupIdentifier);
    start(KTNSSharedObjectSharingTypeLocal, sync);
}

void KTNSSharedObjectManager::start(int type, const KTNSSharedObjectSync::Pointer &syncManager) {
    syncManager->setManager(sharedFrom(this));
    m_sharingTypes.insert(type);
    m_syncManagers.append(syncManager);
    syncManager->start();
}

bool KTNSSharedObjectManager::isSharingTypeStarted(int type) const {
    std::lock_guard lock(monitor());
    return m_sharingTypes.contains(type);
}

QList<KTNSSharedObjectSync::Pointer> KTNSSharedObjectManager::syncManagers() const {
    std::lock_guard lock(monitor());
    return m_syncManagers;
}

void KTNSSharedObjectManager::requestObjectsWithIdentifiers(const QStringList &identifiers) {
    for (const auto &syncManager : syncManagers())
        syncManager->requestObjectsWithIdentifiers(identifiers);
}

void KTNSSharedObjectManager::transmitObjects(const Objects &objects) {
    for (const auto &syncManager : syncManagers())
        syncManager->transmitObjects(objects);
}

// Objects

KTNSSharedObject::Pointer KTNSSharedObjectManager::existingSharedObjectWithIdentifier(
    const QString &identifier) const {
    std::lock_guard lock(monitor());
    return m_sharedObjects.value(identifier);
}

void KTNSSharedObjectManager::addSharedObject(const KTNSSharedObject::Pointer &object) {
    if (!object || object->identifier().isNull())
        return;
    registerObject(object);
    requestObjectsWithIdentifiers({object->identifier()});
}

void KTNSSharedObjectManager::registerObject(const KTNSSharedObject::Pointer &object) {
    const auto self = sharedFrom(this);
    std::lock_guard lock(monitor());
    // The object that this one replaces would overwrite it at the others with its next change.
    const auto replaced = std::exchange(m_sharedObjects[object->identifier()], object);
    if (replaced && replaced != object)
        replaced->removeObservingDelegate(self);
    object->addObservingDelegate(self);
}

void KTNSSharedObjectManager::removeSharedObject(const KTNSSharedObject::Pointer &object) {
    if (!object)
        return;
    object->removeObservingDelegate(sharedFrom(this));
    std::lock_guard lock(monitor());
    m_sharedObjects.removeIf([&](const auto &entry) { return entry.value() == object; });
}

void KTNSSharedObjectManager::updateOrAddSharedObject(
    const KTNSSharedObject::Pointer &object, const KTNSSharedObjectSync::Pointer &) {
    const QString identifier = object->identifier();
    if (identifier.isNull())
        return;
    {
        std::lock_guard lock(monitor());
        if (const auto existing = m_sharedObjects.value(identifier)) {
            existing->setValuesFromSharedObject(*object);
            return;
        }
        registerObject(object);
    }
    requestObjectsWithIdentifiers({identifier});
}

// Changes

void KTNSSharedObjectManager::sharedObjectDidChangeValuesForKeys(
    const KTNSSharedObject::Pointer &object, const QStringList &) {
    {
        std::lock_guard lock(monitor());
        if (!m_updatedObjects.contains(object))
            m_updatedObjects.append(object);
    }
    setNeedsNotifyUpdate();
}

void KTNSSharedObjectManager::setNeedsNotifyUpdate() {
    if (!m_needsNotifyUpdate.exchange(true))
        schedulePass(whileAlive(this, &KTNSSharedObjectManager::askNotifyUpdateIfNeeded));
}

void KTNSSharedObjectManager::askNotifyUpdateIfNeeded() {
    m_updatingQueue->async(whileAlive(this, &KTNSSharedObjectManager::notifyUpdateIfNeeded));
}

void KTNSSharedObjectManager::notifyUpdateIfNeeded() {
    if (!m_needsNotifyUpdate.exchange(false))
        return;
    Objects objects;
    {
        std::lock_guard lock(monitor());
        objects.swap(m_updatedObjects);
        // An object that was removed or replaced meanwhile isn't shared any more.
        objects.removeIf([this](const KTNSSharedObject::Pointer &object) {
            return m_sharedObjects.value(object->identifier()) != object;
        });
    }
    if (!objects.isEmpty())
        transmitObjects(objects);
}
