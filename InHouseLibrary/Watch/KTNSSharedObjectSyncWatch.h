#pragma once

#include "InHouseLibrary/Watch/KTNSSharedObjectSync.h"
#include "Platform/Optional/WatchSession.h"

// What a message consists of.
/// Marks it as one about shared objects.
inline const QString KTNSSharedObjectSyncWatchKey = u"KTNSSharedObjectSyncWatchKey"_s;
inline const QString KTNSSharedObjectSyncWatchCommandKey = u"cmd"_s;
/// Identifiers of a request; else the JSON text of a list of objects.
inline const QString KTNSSharedObjectSyncWatchCommandParametersKey = u"param"_s;
/// In replies.
inline const QString KTNSSharedObjectSyncWatchErrorKey = u"error"_s;

inline const QString KTNSSharedObjectSyncWatchCommandRequestObjects = u"request"_s;
inline const QString KTNSSharedObjectSyncWatchCommandUpdateObjects = u"update"_s;

/// Carries shared objects to and from the watch. It isn't the session's delegate: whoever is offers it every
/// message first.
///
/// What can't be sent now isn't sent later; the next change sends the whole object.
class KTNSSharedObjectSyncWatch : public KTNSSharedObjectSync {
public:
    using Pointer = std::shared_ptr<KTNSSharedObjectSyncWatch>;
    using Reply = std::function<void(const QVariantMap &reply, const Error &error)>;

    /// With another session than the program's own.
    void init(const std::shared_ptr<WatchSession> &session = nullptr);
    /// Null when this program has none.
    std::shared_ptr<WatchSession> defaultWCSession() const;

    /// Fails, for good, unless the session has a delegate already.
    bool start(Error *error = nullptr) override;
    void requestObjectsWithIdentifiers(const QStringList &identifiers) override;
    void transmitObjects(const QList<KTNSSharedObject::Pointer> &objects) override;

    /// Answers false for a message that isn't about shared objects. Others are dealt with, and answered where
    /// there is a handler.
    bool processSharedObjectSyncWatchMessage(
        const QVariantMap &message, const WatchSession::Reply &replyHandler);
    /// The reply comes on the session's thread, and never when the watch can't be reached now.
    void sendCommand(const QString &command, const QVariant &parameters, const Reply &withReply);

private:
    QVariantMap executeCommand(const QVariantMap &message);
    QVariantMap executeRequestCommand(const QVariantMap &message);

    std::shared_ptr<WatchSession> m_session;
};
