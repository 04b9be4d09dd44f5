/*
 * Exchanges shared objects with the watch as dictionaries sent over a session, in both directions.
 * Incoming messages pass through executeCommand(), whose result is the reply; outgoing ones are
 * built by sendCommand(). Objects travel as one text, which updateObjectsFromText() takes in on
 * arrival. start() has to come after the session has got its delegate, and the enabled flag it
 * sets decides whether commands and changes are acted on.
 */
#include "InHouseLibrary/Watch/KTNSSharedObjectSyncWatch.h"

#include "Platform/Kernel/Values.h"

namespace {
QVariantMap failure(const char *text) {
    return {{KTNSSharedObjectSyncWatchErrorKey, QString::fromLatin1(text)}};
}
} // namespace

void KTNSSharedObjectSyncWatch::init(const std::shared_ptr<WatchSession> &session) {
    m_session = session;
}

std::shared_ptr<WatchSession> KTNSSharedObjectSyncWatch::defaultWCSession() const {
    return m_session ? m_session : WatchSession::defaultSession();
}

bool KTNSSharedObjectSyncWatch::start(Error *) {
    if (!isEnabled())
        return false;
    const auto session = defaultWCSession();
    const bool isPossible = session && session->isSupported() && session->delegate();
    setEnabled(isPossible);
    return isPossible;
}

// Messages of the watch

bool KTNSSharedObjectSyncWatch::processSharedObjectSyncWatchMessage(
    const QVariantMap &message, const WatchSession::Reply &replyHandler) {
    if (!message.value(KTNSSharedObjectSyncWatchKey).toBool())
        return false;
    // While disabled, the message is still claimed and answered with an empty map, so that the
    // session's delegate doesn't treat it as one of its own and the sender gets its reply.
    const QVariantMap reply = isEnabled() ? executeCommand(message) : QVariantMap();
    if (replyHandler)
        replyHandler(reply);
    return true;
}

QVariantMap KTNSSharedObjectSyncWatch::executeCommand(const QVariantMap &message) {
    const QVariant command = message.value(KTNSSharedObjectSyncWatchCommandKey);
    if (!isText(command))
        return failure("Malformed command");
    if (command == KTNSSharedObjectSyncWatchCommandRequestObjects)
        return executeRequestCommand(message);
    if (command != KTNSSharedObjectSyncWatchCommandUpdateObjects)
        return failure("Unknown command");
    updateObjectsFromText(message.value(KTNSSharedObjectSyncWatchCommandParametersKey));
    return {};
}

QVariantMap KTNSSharedObjectSyncWatch::executeRequestCommand(const QVariantMap &message) {
    const QVariant identifiers = message.value(KTNSSharedObjectSyncWatchCommandParametersKey);
    if (!isList(identifiers))
        return failure("Malformed command");
    const auto objects = existingObjects(identifiers.toList());
    // A null text means that there is nothing to send. Where no object is found, the reply is an
    // empty map without an error.
    const QString text = objects.isEmpty() ? QString() : textOfObjects(objects);
    return text.isNull() ? QVariantMap() : QVariantMap{{KTNSSharedObjectSyncWatchCommandParametersKey, text}};
}

// Messages to the watch

void KTNSSharedObjectSyncWatch::sendCommand(
    const QString &command, const QVariant &parameters, const Reply &withReply) {
    const auto session = defaultWCSession();
    if (!session || !session->isPaired() || !session->isWatchAppInstalled() || !session->isReachable())
        return;
    QVariantMap message = {
        {KTNSSharedObjectSyncWatchKey, true}, {KTNSSharedObjectSyncWatchCommandKey, command}};
    // Without parameters the entry is left out altogether, as for an update whose text is null.
    if (parameters.isValid())
        message.insert(KTNSSharedObjectSyncWatchCommandParametersKey, parameters);
    // Both outcomes share one callback: a reply comes with an empty error, a failure with an empty
    // map.
    session->sendMessage(
        message, [withReply](const QVariantMap &reply) { withReply(reply, {}); },
        [withReply](const Error &error) { withReply({}, error); });
}

void KTNSSharedObjectSyncWatch::requestObjectsWithIdentifiers(const QStringList &identifiers) {
    if (!isEnabled())
        return;
    sendCommand(KTNSSharedObjectSyncWatchCommandRequestObjects, identifiers,
        whileAlive(this, [](KTNSSharedObjectSyncWatch &sync, const QVariantMap &reply, const Error &) {
            sync.updateObjectsFromText(reply.value(KTNSSharedObjectSyncWatchCommandParametersKey));
        }));
}

void KTNSSharedObjectSyncWatch::transmitObjects(const QList<KTNSSharedObject::Pointer> &objects) {
    // Checked before the objects are turned into text, which would be wasted without a watch app.
    // sendCommand() checks again and also wants the watch to be reachable.
    const auto session = defaultWCSession();
    if (!isEnabled() || !session || !session->isPaired() || !session->isWatchAppInstalled())
        return;
    const QString text = textOfObjects(objects);
    sendCommand(KTNSSharedObjectSyncWatchCommandUpdateObjects, text.isNull() ? QVariant() : text,
        [](const QVariantMap &, const Error &) {});
}
