#pragma once

#include "InHouseLibrary/Foundation/Collections/KTNSThreadSafeCollections.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Optional/WatchSession.h"

#include <QSet>

class AnsweredCommands;
class KTWCSessionManager;

inline const QString KTWCSessionManagerErrorDomain = u"KTWCSessionManagerErrorDomain"_s;

// What a message consists of.
/// Always there in a message made here.
inline const QString KTWCSessionManagerCommandKey = u"cmd"_s;
inline const QString KTWCSessionManagerParametersKey = u"param"_s;
/// A UUID. A command that is sent again keeps it, so that it runs once.
inline const QString KTWCSessionManagerIdKey = u"id"_s;
/// The identifier of the request that the message answers.
inline const QString KTWCSessionManagerReplyToIdKey = u"rid"_s;
/// Whether the sender of a queued message waits for an answer.
inline const QString KTWCSessionManagerRequestReplyKey = u"req"_s;
/// Why a command failed, in replies.
inline const QString KTWCSessionManagerErrorMessageKey = u"error"_s;

// In the application context.
inline const QString KTWCSessionManagerContextSettingsKey = u"settings"_s;
/// The keys of settings that have no value, since property lists know no null value.
inline const QString KTWCSessionManagerContextUnsetKey = u"unset"_s;

/// Knows the commands that arrive, and the files. Every operation is optional, and but for the last two they
/// are called on the session's thread.
class KTWCSessionManagerDelegate {
public:
    using Manager = std::shared_ptr<KTWCSessionManager>;
    /// Gets either a reply, which may be empty, or an error.
    using Reply = std::function<void(const QVariantMap &reply, const Error &error)>;

    virtual ~KTWCSessionManagerDelegate() = default;
    /// Answers false for a command that it doesn't know, and then leaves the reply alone. That one is empty
    /// when the sender waits for nothing.
    virtual bool sessionManagerProcessCommand(const Manager &, const QString & /*command*/,
        const QVariant & /*parameters*/, const Reply & /*reply*/) {
        return false;
    }
    /// The file goes after this call, unless it was moved away. Answers false when it has no use for it, and
    /// then leaves the reply alone. That one is empty when the sender waits for nothing.
    virtual bool sessionManagerProcessFile(
        const Manager &, const Url & /*file*/, const QVariantMap & /*metadata*/, const Reply & /*reply*/) {
        return false;
    }
    /// The whole context, after its settings were taken over.
    virtual void sessionManagerProcessContext(const Manager &, const QVariantMap & /*context*/) {}
    /// Answers false to take a message away from the manager, and then answers it itself.
    virtual bool sessionManagerShouldProcessMessage(
        const Manager &, const QVariantMap & /*message*/, const WatchSession::Reply & /*reply*/) {
        return true;
    }
    /// The settings to push, in place of those under transferableUserDefaultsKeys(). A null value stands for
    /// a setting that has none.
    virtual std::optional<QVariantMap> sessionManagerTransferableUserDefaultsDictionary(const Manager &) {
        return std::nullopt;
    }
    /// What is reported when the other device can't be reached.
    virtual Error sessionManagerCannotConnectError(const Manager &, const Error &error) { return error; }
};

/// Carries named commands to the application on the paired device and brings their replies back, transfers
/// files, and keeps settings alike on both sides.
///
/// It becomes the session's delegate with activate(). Until then, and while there is no watch, whatever is
/// sent fails with cannotConnectError(). What is under way or awaits its answer is known only as long as the
/// process lives. All functions may be called from any thread.
class KTWCSessionManager : public Object, public WatchSessionDelegate {
public:
    using Pointer = std::shared_ptr<KTWCSessionManager>;
    using Reply = KTWCSessionManagerDelegate::Reply;
    using Block = std::function<void(const Pointer &)>;

    static Pointer sharedManager();
    /// With another session than the program's own.
    void init(const std::shared_ptr<WatchSession> &session = nullptr);

    /// Null when this program has none.
    std::shared_ptr<WatchSession> sharedSession() const;
    void activate();
    /// Whether the session is activated and the other device has the application.
    bool isAvailable() const { return m_available; }
    bool isPaired() const;
    /// Called once: now when the session is activated already, else once it is.
    void addActivationHandler(const Block &handler);

    /// Held weakly.
    std::shared_ptr<KTWCSessionManagerDelegate> delegate() const;
    void setDelegate(const std::shared_ptr<KTWCSessionManagerDelegate> &delegate);

    /// Now or not at all. The reply comes on the main thread, but at once when the other device can't be
    /// reached. After an error the command may have run all the same.
    void sendForegroundCommand(const QString &command, const QVariant &parameters, const Reply &withReply);
    void sendForegroundCommand(const QString &command, const QVariant &parameters,
        const std::function<void(const Error &)> &withSimpleReply);
    /// Whenever the other device can be reached. The progress ends with the delivery; cancelling it takes the
    /// command back where that is still possible.
    ///
    /// `requestReplyId` asks for an answer to the identifier that it gets; one that it holds already is kept.
    KTNSProgress::Pointer sendBackgroundCommand(const QString &command, const QVariant &parameters,
        QString *requestReplyId = nullptr, const QString &inReplyTo = {});
    /// Now if possible, else whenever it is. It runs once at most, and the reply comes once, on the main
    /// thread, however long that takes. The progress ends after it; cancelling ends the wait with an error
    /// that isCancelled().
    KTNSProgress::Pointer sendCommand(const QString &command, const QVariant &parameters,
        const Reply &withReply, const std::shared_ptr<DispatchQueue> &replyQueue = DispatchQueue::main());
    /// The file must stay as it is until the progress has ended, which it does with the delivery.
    KTNSProgress::Pointer transferFile(const Url &file, const QVariantMap &metadata);
    /// The same, for those who must know what became of the file there. The progress ends after the reply.
    KTNSProgress::Pointer transferFile(const Url &file, const QVariantMap &metadata, const Reply &withReply,
        const std::shared_ptr<DispatchQueue> &replyQueue = DispatchQueue::main());

    /// The settings that this side pushes, and the only ones that it takes over from the other.
    QStringList transferableUserDefaultsKeys() const;
    void setTransferableUserDefaultsKeys(const QStringList &keys);
    QVariantMap transferableUserDefaultsDictionary() const;
    /// Pushes them, over `baseContext`, when the other side doesn't know them yet; with keys, only if one of
    /// those is among them.
    void transferUserDefaultsIfNeeded(
        const std::optional<QSet<QString>> &modifiedKeys = {}, const QVariantMap &baseContext = {});

    /// See sendBackgroundCommand() for the last two.
    static QVariantMap infoForCommand(const QString &command, const QVariant &parameters,
        QString *requestReplyId = nullptr, const QString &inReplyTo = {});
    static QVariantMap infoForError(const Error &error);
    /// Empty when the message tells of none.
    static Error errorForSendInfo(const QVariantMap &message);
    static QString commandFromSendInfo(const QVariantMap &message);
    static QVariant parametersFromSendInfo(const QVariantMap &message);
    Error cannotConnectError();

    void processMessage(const QVariantMap &message, const WatchSession::Reply &reply);
    void processUserInfo(const QVariantMap &userInfo);
    void processUserInfoMessage(const QVariantMap &message, const Reply &reply);
    void processCommand(const QString &command, const QVariant &parameters, const Reply &reply);
    void processFile(const Url &file, const QVariantMap &metadata);
    void processContext(const QVariantMap &context);

    void sessionActivationDidComplete(State state, const Error &error) override;
    void sessionDidDeactivate() override;
    void sessionWatchStateDidChange() override;
    void sessionDidReceiveMessage(const QVariantMap &message, const WatchSession::Reply &reply) override;
    void sessionDidReceiveUserInfo(const QVariantMap &userInfo) override;
    void sessionDidReceiveApplicationContext(const QVariantMap &context) override;
    void sessionDidReceiveFile(const Url &file, const QVariantMap &metadata) override;
    void sessionDidFinishUserInfoTransfer(
        const std::shared_ptr<WatchTransfer> &transfer, const Error &error) override;
    void sessionDidFinishFileTransfer(
        const std::shared_ptr<WatchFileTransfer> &transfer, const Error &error) override;

    KTWCSessionManager();
    ~KTWCSessionManager() override;

private:
    using Progresses = KTNSThreadSafeMutableDictionary<const WatchTransfer *, KTNSProgress::Pointer>;

    /// Null unless something can be sent, now or later.
    std::shared_ptr<WatchSession> availableSession() const;
    std::shared_ptr<WatchSession> reachableSession() const;
    void expectReply(const QString &identifier, const KTNSProgress::Pointer &progress, const Reply &reply,
        const std::shared_ptr<DispatchQueue> &replyQueue);
    void endRequest(const QString &identifier, const QVariantMap &answer, const Error &error);
    void endWithTransfer(const QString &identifier, const KTNSProgress::Pointer &request,
        const KTNSProgress::Pointer &transfer);
    static void followTransfer(
        const KTNSProgress::Pointer &progress, const std::shared_ptr<WatchTransfer> &transfer);
    static void endTransfer(const KTNSProgress::Pointer &progress, const Error &error);
    Reply replyToRequest(const QVariantMap &request);
    bool isFirst(const QVariantMap &request, Reply &reply);
    QVariantMap settingsToTransfer();

    std::shared_ptr<WatchSession> m_session;
    std::atomic<bool> m_available = false;
    KTNSThreadSafeMutableArray<Block> m_activationHandlers;
    Progresses m_fileTransferProgresses, m_infoTransferProgresses;
    /// The requests that await their answer, by identifier.
    KTNSThreadSafeMutableDictionary<QString, Reply> m_transferHandlers;
    const std::shared_ptr<AnsweredCommands> m_answeredCommands;
    // Guarded by the monitor.
    std::weak_ptr<KTWCSessionManagerDelegate> m_delegate;
    QStringList m_transferableUserDefaultsKeys;
};
