#pragma once

#include "InHouseLibrary/Watch/KTNSSharedObjectSync.h"

// What a message consists of.
inline const QString KTNSSharedObjectSyncLocalSenderIdentifierKey = QStringLiteral("sid");
inline const QString KTNSSharedObjectSyncLocalCommandKey = QStringLiteral("cmd");
/// Identifiers of a request; the JSON text of a list of objects for an update; of a date otherwise.
inline const QString KTNSSharedObjectSyncLocalCommandParametersKey = QStringLiteral("param");
/// Numbers a process's messages. A "pong" has none, so that nobody acknowledges it.
inline const QString KTNSSharedObjectSyncLocalSequenceNumberKey = QStringLiteral("seq");
/// The number that is acknowledged, and to whom.
inline const QString KTNSSharedObjectSyncLocalAcknowledgeNumberKey = QStringLiteral("ack");
inline const QString KTNSSharedObjectSyncLocalAcknowledgeIdentifierKey = QStringLiteral("aid");

inline const QString KTNSSharedObjectSyncLocalCommandRequestObjects = QStringLiteral("request");
inline const QString KTNSSharedObjectSyncLocalCommandUpdateObjects = QStringLiteral("update");
inline const QString KTNSSharedObjectSyncLocalCommandPing = QStringLiteral("ping");
inline const QString KTNSSharedObjectSyncLocalCommandPong = QStringLiteral("pong");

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
