#pragma once

#include "InHouseLibrary/Watch/KTNSSharedObjectSync.h"

// What a message consists of.
inline const QString KTNSSharedObjectSyncLocalSenderIdentifierKey = u"sid"_s;
inline const QString KTNSSharedObjectSyncLocalCommandKey = u"cmd"_s;
/// Identifiers of a request; the JSON text of a list of objects for an update; of a date otherwise.
inline const QString KTNSSharedObjectSyncLocalCommandParametersKey = u"param"_s;
/// Numbers a process's messages. A "pong" has none, so that nobody acknowledges it.
inline const QString KTNSSharedObjectSyncLocalSequenceNumberKey = u"seq"_s;
/// The number that is acknowledged, and to whom.
inline const QString KTNSSharedObjectSyncLocalAcknowledgeNumberKey = u"ack"_s;
inline const QString KTNSSharedObjectSyncLocalAcknowledgeIdentifierKey = u"aid"_s;

inline const QString KTNSSharedObjectSyncLocalCommandRequestObjects = u"request"_s;
inline const QString KTNSSharedObjectSyncLocalCommandUpdateObjects = u"update"_s;
inline const QString KTNSSharedObjectSyncLocalCommandPing = u"ping"_s;
inline const QString KTNSSharedObjectSyncLocalCommandPong = u"pong"_s;

/// Carries shared objects between the processes of one group on this device.
///
/// Each process has a file in the group's folder for its last message, and a notification tells the others to
/// look; a common file names who sent last. A process waits up to two seconds for somebody to acknowledge a
/// message before it replaces it.
class KTNSSharedObjectSyncLocal : public KTNSSharedObjectSync {
public:
    /// Removes what former processes have left in the group's folder.
    static void removeFilesOfGroup(const QString &groupIdentifier);

    KTNSSharedObjectSyncLocal();
    /// To be set before start(). Removes all messages of the group.
    void setGroupIdentifier(const QString &identifier);
    const QString &groupIdentifier() const { return m_groupIdentifier; }

    bool start(Error *error = nullptr) override;
    void stop() override;
    void requestObjectsWithIdentifiers(const QStringList &identifiers) override;
    void transmitObjects(const QList<KTNSSharedObject::Pointer> &objects) override;
    void sendPingCommand();

private:
    QString uniqueIdentifier() const;
    QString notificationName() const;
    QString notificationPath(const QString &identifier = {}) const;
    void send(const QString &command, const QVariant &parameters);
    void sendNow(QVariantMap message);
    void waitForAcknowledgement() const;
    void didReceiveNotification();
    void receive();
    void take(const QVariantMap &message);
    void execute(const QString &command, const QVariant &parameters);

    const std::shared_ptr<DispatchQueue> m_sendingQueue, m_receivingQueue;
    QString m_groupIdentifier;
    /// Of the sending queue.
    qint64 m_nextSequenceNumber = 0;
    std::atomic<qint64> m_receivedAcknowledgeNumber = -1;
    /// Of the receiving queue: the last one in each file.
    QHash<QString, QByteArray> m_receivedMessages;
    // Guarded by the monitor.
    Observation m_observation;
    bool m_isObserving = false;
    QString m_nextAcknowledgeIdentifier;
    qint64 m_nextAcknowledgeNumber = -1;
};
