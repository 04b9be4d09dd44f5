#pragma once

#include "InHouseLibrary/Watch/KTNSSharedObjectSyncWatch.h"

#include <QSet>

inline constexpr int KTNSSharedObjectSharingTypeLocal = 0;
inline constexpr int KTNSSharedObjectSharingTypeWatchConnectivity = 1;

/// Knows the objects that this process shares, and has their changes carried to the others.
///
/// Nothing but a subclass of the object decides which side is right: a received copy overwrites the one here.
/// Any thread may call it. Changes of one object travel together, and the object always as a whole.
class KTNSSharedObjectManager : public Object, public KTNSSharedObjectObservingDelegate {
public:
    using Pointer = std::shared_ptr<KTNSSharedObjectManager>;
    using Objects = QList<KTNSSharedObject::Pointer>;

    static Pointer sharedManager();

    /// Names this process to others of its group.
    const QString &uniqueIdentifier() const { return m_uniqueIdentifier; }
    /// A manager that isn't enabled starts no sharing.
    bool isEnabled() const { return m_enabled; }
    void setEnabled(bool enabled) { m_enabled = enabled; }

    /// Once for each manager; later calls answer the same object. Null while this one isn't enabled. The
    /// session, the program's own without one, must have its delegate before.
    KTNSSharedObjectSyncWatch::Pointer startWatchConnectivitySharing(
        const std::shared_ptr<WatchSession> &session = nullptr);
    /// With the other processes of the group, once for each manager.
    void startLocalSharingWithGroupIdentifier(const QString &groupIdentifier);
    /// True also where the start failed.
    bool isSharingTypeStarted(int type) const;

    KTNSSharedObject::Pointer existingSharedObjectWithIdentifier(const QString &identifier) const;
    /// In the place of another one with this identifier. The others are asked for their copies. Without an
    /// identifier nothing happens.
    void addSharedObject(const KTNSSharedObject::Pointer &object);
    void removeSharedObject(const KTNSSharedObject::Pointer &object);
    void updateOrAddSharedObject(
        const KTNSSharedObject::Pointer &object, const KTNSSharedObjectSync::Pointer &fromSyncManager);
    void requestObjectsWithIdentifiers(const QStringList &identifiers);
    void transmitObjects(const Objects &objects);

    void sharedObjectDidChangeValuesForKeys(
        const KTNSSharedObject::Pointer &object, const QStringList &keys) override;

    KTNSSharedObjectManager();
    ~KTNSSharedObjectManager() override;

private:
    void registerObject(const KTNSSharedObject::Pointer &object);
    void start(int type, const KTNSSharedObjectSync::Pointer &syncManager);
    QList<KTNSSharedObjectSync::Pointer> syncManagers() const;
    void setNeedsNotifyUpdate();
    void askNotifyUpdateIfNeeded();
    void notifyUpdateIfNeeded();

    const QString m_uniqueIdentifier;
    std::atomic<bool> m_enabled = true;
    std::atomic<bool> m_needsNotifyUpdate = false;
    /// Serial, so that no older state overtakes a newer one.
    const std::shared_ptr<DispatchQueue> m_updatingQueue;
    // Guarded by the monitor.
    QSet<int> m_sharingTypes;
    QHash<QString, KTNSSharedObject::Pointer> m_sharedObjects;
    Objects m_updatedObjects;
    QList<KTNSSharedObjectSync::Pointer> m_syncManagers;
    KTNSSharedObjectSyncWatch::Pointer m_syncWatch;
};
