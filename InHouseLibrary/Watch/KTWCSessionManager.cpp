/*
 * Sends commands, files and settings to the counterpart app through a watch session, and hands
 * what arrives to a delegate. A request that wants an answer gets an identifier and a block in
 * m_transferHandlers; the answer comes as a message's reply or as queued data that names the
 * identifier, and takes the block out. Incoming requests pass isFirst(), so that one sent twice
 * for a reply is carried out once. activate() has to come before sending, because m_available is
 * set only from the session's callbacks.
 */
#include "InHouseLibrary/Watch/KTWCSessionManager.h"

#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "InHouseLibrary/Watch/AnsweredCommands.h"
#include "InHouseLibrary/Watch/ProgressSteps.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/SystemLog.h"
#include "Platform/Settings/Defaults.h"

#include <QUuid>

namespace {
// Beside the text of a failure, so that callers can tell a missing file from others. Older ones lack them.
const QString errorDomainKey = u"errorDomain"_s;
const QString errorCodeKey = u"errorCode"_s;

Error failure(const QString &text) {
    return {KTWCSessionManagerErrorDomain, 0, text};
}

// Both sides compare identifiers as plain strings, so their form has to stay the same along the
// way.
QString newIdentifier() {
    return QUuid::createUuid().toString(QUuid::WithoutBraces).toUpper();
}

} // namespace

KTWCSessionManager::Pointer KTWCSessionManager::sharedManager() {
    static const Pointer manager = make<KTWCSessionManager>();
    return manager;
}

KTWCSessionManager::KTWCSessionManager()
    : m_answeredCommands(make<AnsweredCommands>()) {}

KTWCSessionManager::~KTWCSessionManager() = default;

void KTWCSessionManager::init(const std::shared_ptr<WatchSession> &session) {
    m_session = session;
}

std::shared_ptr<WatchSession> KTWCSessionManager::sharedSession() const {
    return m_session ? m_session : WatchSession::defaultSession();
}

// The delegate is held weakly, so somebody else has to own it. Callers take the strong pointer
// once and keep it while they use it, since a second call might give null.
std::shared_ptr<KTWCSessionManagerDelegate> KTWCSessionManager::delegate() const {
    std::lock_guard lock(monitor());
    return m_delegate.lock();
}

void KTWCSessionManager::setDelegate(const std::shared_ptr<KTWCSessionManagerDelegate> &delegate) {
    std::lock_guard lock(monitor());
    m_delegate = delegate;
}

// Activation

void KTWCSessionManager::activate() {
    const auto session = sharedSession();
    if (!session || !session->isSupported())
        return;
    // The delegate is set before activation starts, so that this object hears of its end.
    session->setDelegate(sharedFrom(this));
    session->activate();
}

bool KTWCSessionManager::isPaired() const {
    const auto session = sharedSession();
    return session && session->isPaired();
}

// Calls the handler at once, on the caller's thread, if the session is active already. Otherwise
// the handler waits for sessionActivationDidComplete().
void KTWCSessionManager::addActivationHandler(const Block &handler) {
    const bool isKept = m_activationHandlers.getInternalArrayUsingBlock([&](QList<Block> &handlers) {
        // Inside the lock: the activation that ends meanwhile finds the handler.
        const auto session = sharedSession();
        if (session && session->activationState() == State::Activated)
            return false;
        handlers.append(handler);
        return true;
    });
    // Called outside the lock, so that a handler may itself add another.
    if (!isKept)
        handler(sharedFrom(this));
}

// State and error aren't looked at, so waiting handlers run after a failed activation too and have
// to check for themselves. The availability is brought up to date first, because a handler may
// want to send.
void KTWCSessionManager::sessionActivationDidComplete(State, const Error &) {
    sessionWatchStateDidChange();
    // Emptying the list under the lock makes each handler run once, even if activation completes
    // again later.
    const auto handlers = m_activationHandlers.getInternalArrayUsingBlock(
        [](QList<Block> &waiting) { return std::exchange(waiting, {}); });
    for (const Block &handler : handlers)
        handler(sharedFrom(this));
}

void KTWCSessionManager::sessionWatchStateDidChange() {
    const auto session = sharedSession();
    m_available = session && session->activationState() == State::Activated && session->isWatchAppInstalled();
}

std::shared_ptr<WatchSession> KTWCSessionManager::availableSession() const {
    return m_available ? sharedSession() : nullptr;
}

// Queued transfers need only an available session, but a message that is answered live needs the
// other app within reach. That is asked anew on each call and not kept in a flag.
std::shared_ptr<WatchSession> KTWCSessionManager::reachableSession() const {
    const auto session = availableSession();
    return session && session->isReachable() ? session : nullptr;
}

// A session is deactivated when, for example, the user changes to another watch, and has to be
// activated again to serve the new one. Until that has completed, m_available stays false and new
// sends fail or are skipped.
void KTWCSessionManager::sessionDidDeactivate() {
    m_available = false;
    if (const auto session = sharedSession())
        session->activate();
}

// Messages

QVariantMap KTWCSessionManager::infoForCommand(
    const QString &command, const QVariant &parameters, QString *requestReplyId, const QString &inReplyTo) {
    const QString identifier =
        requestReplyId && !requestReplyId->isEmpty() ? *requestReplyId : newIdentifier();
    QVariantMap message = {{KTWCSessionManagerCommandKey, command}, {KTWCSessionManagerIdKey, identifier}};
    if (parameters.isValid())
        message.insert(KTWCSessionManagerParametersKey, parameters);
    if (!inReplyTo.isEmpty())
        message.insert(KTWCSessionManagerReplyToIdKey, inReplyTo);
    if (requestReplyId) {
        message.insert(KTWCSessionManagerRequestReplyKey, true);
        *requestReplyId = identifier;
    }
    return message;
}

QVariantMap KTWCSessionManager::infoForError(const Error &error) {
    return {{KTWCSessionManagerErrorMessageKey, error.localizedDescription()},
        {KTWCSessionManagerIdKey, newIdentifier()}, {errorDomainKey, error.domain()},
        {errorCodeKey, error.code()}};
}

// The reverse of infoForError(). A message without an error text gives an empty error, which means
// success. One with a text but no domain gets this class's own domain and code 0.
Error KTWCSessionManager::errorForSendInfo(const QVariantMap &message) {
    const QVariant text = message.value(KTWCSessionManagerErrorMessageKey);
    if (!isText(text))
        return {};
    const QString domain = message.value(errorDomainKey).toString();
    return domain.isEmpty() ? failure(text.toString())
                            : Error(domain, message.value(errorCodeKey).toLongLong(), text.toString());
}

QString KTWCSessionManager::commandFromSendInfo(const QVariantMap &message) {
    return message.value(KTWCSessionManagerCommandKey).toString();
}

QVariant KTWCSessionManager::parametersFromSendInfo(const QVariantMap &message) {
    return message.value(KTWCSessionManagerParametersKey);
}

// The delegate may put an error of its own in place of the general one.
Error KTWCSessionManager::cannotConnectError() {
    const Error error = Error::url(UrlError::CannotConnectToHost);
    const auto delegate = this->delegate();
    return delegate ? delegate->sessionManagerCannotConnectError(sharedFrom(this), error) : error;
}

// Sending

void KTWCSessionManager::sendForegroundCommand(
    const QString &command, const QVariant &parameters, const Reply &withReply) {
    const auto session = reachableSession();
    // Out of reach, the reply is called before this method returns, on the caller's thread. In the
    // other cases it comes through the main loop.
    if (!session) {
        withReply({}, cannotConnectError());
        return;
    }
    session->sendMessage(
        infoForCommand(command, parameters),
        [withReply](const QVariantMap &answer) {
            // The other side reports a failed command in an ordinary answer, so a delivered
            // message may still mean an error. The caller then gets an empty map with it.
            const Error error = errorForSendInfo(answer);
            MainLoop::shared().post([=] { withReply(error ? QVariantMap() : answer, error); });
        },
        [withReply](const Error &error) { MainLoop::shared().post([=] { withReply({}, error); }); });
}

void KTWCSessionManager::sendForegroundCommand(const QString &command, const QVariant &parameters,
    const std::function<void(const Error &)> &withSimpleReply) {
    sendForegroundCommand(command, parameters,
        Reply([withSimpleReply](const QVariantMap &, const Error &error) { withSimpleReply(error); }));
}

// The progress follows the transfer only: it ends when the data has been delivered or has failed,
// not when the other side has answered.
KTNSProgress::Pointer KTWCSessionManager::sendBackgroundCommand(
    const QString &command, const QVariant &parameters, QString *requestReplyId, const QString &inReplyTo) {
    const auto session = availableSession();
    if (!session)
        return KTNSProgress::finishedProgressWithError(cannotConnectError());
    const auto progress = KTNSProgress::progress();
    const QVariantMap message = infoForCommand(command, parameters, requestReplyId, inReplyTo);
    m_infoTransferProgresses.getInternalDictionaryUsingBlock([&](auto &progresses) {
        // Inside the lock: the end may be reported before this call returns.
        const auto transfer = session->transferUserInfo(message);
        followTransfer(progress, transfer);
        // The address of the transfer is the key by which sessionDidFinishUserInfoTransfer() finds
        // the progress again.
        progresses.insert(transfer.get(), progress);
    });
    return progress;
}

// Tries a live message first and queues the command if the other app is out of reach or the
// message fails. Both carry the same identifier, so a receiver that gets both carries the command
// out once.
KTNSProgress::Pointer KTWCSessionManager::sendCommand(const QString &command, const QVariant &parameters,
    const Reply &withReply, const std::shared_ptr<DispatchQueue> &replyQueue) {
    const auto progress = KTNSProgress::progress();
    // This message has no mark that asks for a reply, because a live one is answered through its
    // reply handler. Only the queued form asks by mark.
    const QVariantMap message = infoForCommand(command, parameters);
    const QString identifier = message.value(KTWCSessionManagerIdKey).toString();
    // Registered before sending, since the answer may come before sendMessage() returns.
    expectReply(identifier, progress, withReply, replyQueue);

    const auto sendLater = whileAlive(this, [=](KTWCSessionManager &manager) {
        // The request may have ended while the message was on its way, by a cancel for instance.
        // Then nothing is queued.
        if (!manager.m_transferHandlers.containsKey(identifier))
            return;
        // Being filled, it makes infoForCommand() keep the identifier under which the reply block
        // is registered, and ask for a reply.
        QString sameIdentifier = identifier;
        manager.endWithTransfer(
            identifier, progress, manager.sendBackgroundCommand(command, parameters, &sameIdentifier));
    });
    if (const auto session = reachableSession())
        session->sendMessage(message,
            whileAlive(this,
                [identifier](KTWCSessionManager &manager, const QVariantMap &answer) {
                    manager.endRequest(identifier, answer, errorForSendInfo(answer));
                }),
            sendLater);
    else
        sendLater();
    return progress;
}

KTNSProgress::Pointer KTWCSessionManager::transferFile(const Url &file, const QVariantMap &metadata) {
    const auto progress = KTNSProgress::uploadingURLProgress(file);
    const auto session = availableSession();
    if (!session) {
        progress->setProgressFinishedWithError(cannotConnectError());
        return progress;
    }
    m_fileTransferProgresses.getInternalDictionaryUsingBlock([&](auto &progresses) {
        const auto transfer = session->transferFile(file, metadata);
        followTransfer(progress, transfer);
        showStep(progress, KTNSProgress::progressWithNSProgress(transfer->progress()));
        progresses.insert(transfer.get(), progress);
    });
    return progress;
}

// Ends with the answer to the file and not with its delivery, unlike the form without a reply.
KTNSProgress::Pointer KTWCSessionManager::transferFile(const Url &file, const QVariantMap &metadata,
    const Reply &withReply, const std::shared_ptr<DispatchQueue> &replyQueue) {
    const auto progress = KTNSProgress::uploadingURLProgress(file);
    const QString identifier = newIdentifier();
    expectReply(identifier, progress, withReply, replyQueue);
    QVariantMap request = metadata;
    // A file has no message of its own, so identifier and mark travel in its metadata, where
    // replyToRequest() looks for them. Entries of the caller under these keys are overwritten.
    request.insert(KTWCSessionManagerIdKey, identifier);
    request.insert(KTWCSessionManagerRequestReplyKey, true);
    endWithTransfer(identifier, progress, transferFile(file, request));
    return progress;
}

/// Whoever takes the block out of the table has the answer: a message's reply, a queued one, or a failure.
void KTWCSessionManager::expectReply(const QString &identifier, const KTNSProgress::Pointer &progress,
    const Reply &reply, const std::shared_ptr<DispatchQueue> &replyQueue) {
    // Runs on the reply queue, first the reply and then the end of the progress. Whoever waits for
    // the progress thus finds what the reply has stored; the other order would let them look too
    // early.
    const Reply end = [=](const QVariantMap &answer, const Error &error) {
        replyQueue->async([=] {
            reply(error ? QVariantMap() : answer, error);
            progress->setProgressFinishedWithError(error);
        });
    };
    m_transferHandlers.setObject(end, identifier);
    progress->setCancelable(true);
    progress->setProgressProcessorBlock(whileAlive(this, [identifier](KTWCSessionManager &manager) {
        manager.endRequest(identifier, {}, Error::cocoa(CocoaError::UserCancelled));
    }));
}

void KTWCSessionManager::endRequest(
    const QString &identifier, const QVariantMap &answer, const Error &error) {
    // Removing the block decides who ends the request. If the user cancels and the answer comes
    // afterwards, the answer finds an empty function and nothing happens.
    if (const Reply end = m_transferHandlers.removeObjectForKey(identifier))
        end(answer, error);
}

/// The request ends with its transfer only where that fails, and takes it back when it is cancelled.
void KTWCSessionManager::endWithTransfer(
    const QString &identifier, const KTNSProgress::Pointer &request, const KTNSProgress::Pointer &transfer) {
    showStep(request, transfer);
    // Replaces the block from expectReply(), which knew of no transfer. The request is ended
    // before the transfer is cancelled, so that it reports the user's cancel and not the failure
    // that the transfer may report in turn.
    request->setProgressProcessorBlock(whileAlive(this, [identifier, transfer](KTWCSessionManager &manager) {
        manager.endRequest(identifier, {}, Error::cocoa(CocoaError::UserCancelled));
        transfer->cancel();
    }));
    // A cancel that came before the new block was set has ended the request but couldn't stop the
    // transfer, so that is made up for here.
    if (request->isCanceled())
        transfer->cancel();
    transfer->addProgressListeningBlock(
        whileAlive(this, [identifier](KTWCSessionManager &manager, const KTNSProgress::Pointer &ended) {
            // A transfer that went well has only been delivered. The request then goes on waiting
            // for its answer.
            if (const Error error = failureOf(ended))
                manager.endRequest(identifier, {}, error);
        }));
}

void KTWCSessionManager::followTransfer(
    const KTNSProgress::Pointer &progress, const std::shared_ptr<WatchTransfer> &transfer) {
    progress->setCancelable(true);
    // Cancelling only asks the transfer to stop. The progress is finished by endTransfer(), when
    // the session reports the end.
    progress->setProgressProcessorBlock([transfer](const auto &) { transfer->cancel(); });
}

void KTWCSessionManager::endTransfer(const KTNSProgress::Pointer &progress, const Error &error) {
    // Null for a transfer that isn't in the table, such as one queued by an earlier run of the
    // program.
    if (progress)
        progress->setProgressFinishedWithError(error);
}

void KTWCSessionManager::sessionDidFinishUserInfoTransfer(
    const std::shared_ptr<WatchTransfer> &transfer, const Error &error) {
    endTransfer(m_infoTransferProgresses.removeObjectForKey(transfer.get()), error);
}

void KTWCSessionManager::sessionDidFinishFileTransfer(
    const std::shared_ptr<WatchFileTransfer> &transfer, const Error &error) {
    endTransfer(m_fileTransferProgresses.removeObjectForKey(transfer.get()), error);
}

// Receiving

void KTWCSessionManager::sessionDidReceiveMessage(
    const QVariantMap &message, const WatchSession::Reply &reply) {
    const auto delegate = this->delegate();
    // A delegate that answers false has taken the message over, and the reply with it.
    if (!delegate || delegate->sessionManagerShouldProcessMessage(sharedFrom(this), message, reply))
        processMessage(message, reply);
}

// Folds answer and error into the single map that a live reply can carry. errorForSendInfo() takes
// them apart again on the other side.
void KTWCSessionManager::processMessage(const QVariantMap &message, const WatchSession::Reply &reply) {
    processUserInfoMessage(message, [reply](const QVariantMap &answer, const Error &error) {
        reply(error ? infoForError(error) : answer);
    });
}

void KTWCSessionManager::sessionDidReceiveUserInfo(const QVariantMap &userInfo) {
    processUserInfo(userInfo);
}

void KTWCSessionManager::processUserInfo(const QVariantMap &userInfo) {
    // Queued data is either a request or the answer to one. An answer names the request it belongs
    // to, and is never treated as a command.
    const QVariant answered = userInfo.value(KTWCSessionManagerReplyToIdKey);
    if (!answered.isValid()) {
        processUserInfoMessage(userInfo, replyToRequest(userInfo));
        return;
    }
    // The table lives in memory only, so this happens when the request was cancelled or the
    // program has been restarted since.
    if (!m_transferHandlers.containsKey(answered.toString())) {
        systemLog("KTLibrary: KTWCSessionManager received unknown reply");
        return;
    }
    // replyToRequest() sends the answer as the parameters of a message, so it is unpacked here.
    // Live replies are the answer itself.
    const QVariantMap answer = parametersFromSendInfo(userInfo).toMap();
    const Error error = errorForSendInfo(userInfo);
    // The answer of a command that failed tells so among its parameters.
    endRequest(answered.toString(), answer, error ? error : errorForSendInfo(answer));
}

/// Empty when the sender of what was queued waits for nothing.
KTWCSessionManager::Reply KTWCSessionManager::replyToRequest(const QVariantMap &request) {
    if (!request.value(KTWCSessionManagerRequestReplyKey).toBool())
        return {};
    const QString identifier = request.value(KTWCSessionManagerIdKey).toString();
    // The answer is queued like the request was, so the sender needn't be within reach when it is
    // ready.
    return whileAlive(
        this, [identifier](KTWCSessionManager &manager, const QVariantMap &answer, const Error &error) {
            // The null pointer means that the answer asks for no answer itself. Otherwise the two
            // sides would go on replying to each other.
            manager.sendBackgroundCommand(u""_s, error ? infoForError(error) : answer, nullptr, identifier);
        });
}

void KTWCSessionManager::processUserInfoMessage(const QVariantMap &message, const Reply &reply) {
    const QVariant command = message.value(KTWCSessionManagerCommandKey);
    if (!isText(command))
        return;
    // A copy, because isFirst() may put another reply in its place, and that one has to be passed
    // on.
    Reply firstReply = reply;
    if (isFirst(message, firstReply))
        processCommand(command.toString(), parametersFromSendInfo(message), firstReply);
}

/// False for a request that came before, whose sender gets the reply of the first.
bool KTWCSessionManager::isFirst(const QVariantMap &request, Reply &reply) {
    // Requests that want no reply aren't recorded, so they count as first each time.
    if (!reply)
        return true;
    // Gives an empty function for a repeated identifier. If a live message arrives but its reply
    // is lost, the sender queues the command under the same identifier; the second arrival then
    // ends here and isn't carried out again.
    reply = m_answeredCommands->replyForCommand(request.value(KTWCSessionManagerIdKey).toString(), reply);
    return bool(reply);
}

void KTWCSessionManager::processCommand(
    const QString &command, const QVariant &parameters, const Reply &reply) {
    KTAKAnalyticsHelper::logEvent(u"Misc/WatchKit command"_s, u"Command"_s, command);
    const auto delegate = this->delegate();
    // A delegate that answers true takes on the duty to call the reply, at once or later. If it
    // answers false or there is none, the sender gets a failure and doesn't wait in vain.
    if ((!delegate ||
            !delegate->sessionManagerProcessCommand(sharedFrom(this), command, parameters, reply)) &&
        reply)
        reply({}, failure(u"Command not processed"_s));
}

void KTWCSessionManager::sessionDidReceiveFile(const Url &file, const QVariantMap &metadata) {
    processFile(file, metadata);
}

void KTWCSessionManager::processFile(const Url &file, const QVariantMap &metadata) {
    // The metadata plays the part of the request: it holds the identifier and the mark that
    // sendCommand() puts into a message when it queues one.
    Reply reply = replyToRequest(metadata);
    if (!isFirst(metadata, reply))
        return;
    const auto delegate = this->delegate();
    if ((!delegate || !delegate->sessionManagerProcessFile(sharedFrom(this), file, metadata, reply)) && reply)
        reply({}, failure(u"File not processed"_s));
}

// Settings

QStringList KTWCSessionManager::transferableUserDefaultsKeys() const {
    std::lock_guard lock(monitor());
    return m_transferableUserDefaultsKeys;
}

void KTWCSessionManager::setTransferableUserDefaultsKeys(const QStringList &keys) {
    std::lock_guard lock(monitor());
    m_transferableUserDefaultsKeys = keys;
}

QVariantMap KTWCSessionManager::transferableUserDefaultsDictionary() const {
    QVariantMap settings;
    for (const QString &key : transferableUserDefaultsKeys()) {
        const QVariant value = Defaults::standard().value(key);
        // An unset key stays in the map with a null value. Without it, the other side wouldn't
        // learn that the setting was removed, and processContext() wouldn't accept the key, since
        // it goes by the keys of this map.
        settings.insert(key, value.isValid() ? value : nullValue());
    }
    return settings;
}

QVariantMap KTWCSessionManager::settingsToTransfer() {
    const auto delegate = this->delegate();
    const auto settings = delegate
                              ? delegate->sessionManagerTransferableUserDefaultsDictionary(sharedFrom(this))
                              : std::nullopt;
    // No value from the delegate means the listed keys; an empty map from it means that there are
    // no settings to transfer.
    return settings ? *settings : transferableUserDefaultsDictionary();
}

void KTWCSessionManager::transferUserDefaultsIfNeeded(
    const std::optional<QSet<QString>> &modifiedKeys, const QVariantMap &baseContext) {
    QVariantMap settings = settingsToTransfer();
    const QStringList keys = settings.keys();
    // Without modifiedKeys the settings are looked at in any case. With them, a change that
    // touches none of the transferable keys ends here.
    if (modifiedKeys && !modifiedKeys->intersects({keys.cbegin(), keys.cend()}))
        return;
    const auto session = availableSession();
    if (!session)
        return;
    // An application context takes property list values, which have no null, so removed settings
    // travel as a list of keys. From a = 1 and b = null come the settings a = 1 and the unset list
    // b.
    QStringList unset;
    for (const QString &key : keys) {
        if (isNullValue(settings.value(key))) {
            unset.append(key);
            settings.remove(key);
        }
    }
    // An update replaces the whole context, so whatever else is to stay in it has to come with
    // baseContext.
    QVariantMap context = baseContext;
    context.insert(KTWCSessionManagerContextSettingsKey, settings);
    if (!unset.isEmpty())
        context.insert(KTWCSessionManagerContextUnsetKey, unset);
    // A failure is mended by the next change.
    if (!valuesEqual(context, session->applicationContext()))
        session->updateApplicationContext(context);
}

void KTWCSessionManager::sessionDidReceiveApplicationContext(const QVariantMap &context) {
    processContext(context);
}

void KTWCSessionManager::processContext(const QVariantMap &context) {
    // Settings and unset keys are joined into one map again, with null for the latter: a = 1 and
    // the unset list b become a = 1 and b = null.
    QVariantMap settings = context.value(KTWCSessionManagerContextSettingsKey).toMap();
    for (const QVariant &key : context.value(KTWCSessionManagerContextUnsetKey).toList())
        settings.insert(key.toString(), nullValue());
    // The other side doesn't decide which settings it may change.
    for (const QString &key : settingsToTransfer().keys()) {
        // There are three cases: null removes the setting, a value replaces it, and a key that the
        // context doesn't mention leaves it as it is.
        if (const QVariant value = settings.value(key); isNullValue(value))
            Defaults::standard().remove(key);
        else if (value.isValid())
            Defaults::standard().set(key, value);
    }
    // Comes last, so that the delegate finds the new settings stored. It gets the whole context,
    // including what the sender added through baseContext.
    if (const auto delegate = this->delegate())
        delegate->sessionManagerProcessContext(sharedFrom(this), context);
}
