#pragma once

#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/PlatformProgress.h"
#include "Platform/Kernel/Url.h"

/// Something on its way to the watch, which waits as long as the watch can't be reached.
///
/// Observable key: "transferring", on any thread; its change to false comes once the transfer has ended.
class WatchTransfer : public Object {
public:
    enum class State { Waiting, Transferring, Ended };
    virtual State state() const = 0;
    bool isTransferring() const { return state() == State::Transferring; }
    /// The message, or what goes with the file.
    virtual QVariantMap userInfo() const = 0;
    /// Ends it with an error that isCancelled(); does nothing once it has ended.
    virtual void cancel() = 0;

    QVariant valueForKey(const QString &key) const override {
        return key == u"transferring"_s ? isTransferring() : Object::valueForKey(key);
    }
};

class WatchFileTransfer : public WatchTransfer {
public:
    /// The file of this device.
    virtual Url fileURL() const = 0;
    virtual std::shared_ptr<PlatformProgress> progress() const = 0;
};

/// Hears of the session. The calls come on a background thread, one at a time, and never inside a call to the
/// session.
class WatchSessionDelegate {
public:
    using Reply = std::function<void(const QVariantMap &reply)>;
    enum class State { NotActivated, Inactive, Activated };

    virtual ~WatchSessionDelegate() = default;
    virtual void sessionActivationDidComplete(State /*state*/, const Error & /*error*/) {}
    /// Another watch is being chosen: what is under way still arrives, but nothing more can be sent.
    virtual void sessionDidBecomeInactive() {}
    /// The other watch can be had by activating the session again.
    virtual void sessionDidDeactivate() {}
    /// Paired, application installed.
    virtual void sessionWatchStateDidChange() {}
    /// `reply` may be called once, at any time and from any thread. When the last copy of it goes unused, the
    /// sender gets an error.
    virtual void sessionDidReceiveMessage(const QVariantMap & /*message*/, const Reply & /*reply*/) {}
    virtual void sessionDidReceiveUserInfo(const QVariantMap & /*userInfo*/) {}
    virtual void sessionDidReceiveApplicationContext(const QVariantMap & /*context*/) {}
    /// The file goes after this call, unless it was moved away.
    virtual void sessionDidReceiveFile(const Url & /*file*/, const QVariantMap & /*metadata*/) {}
    virtual void sessionDidFinishUserInfoTransfer(
        const std::shared_ptr<WatchTransfer> & /*transfer*/, const Error & /*error*/) {}
    virtual void sessionDidFinishFileTransfer(
        const std::shared_ptr<WatchFileTransfer> & /*transfer*/, const Error & /*error*/) {}
};

/// The link with the application on the user's watch. The class registry knows it as "WCSession"; a program
/// that registers none has no watch.
///
/// It carries what property lists know. All functions may be called from any thread and return at once.
class WatchSession : public Object {
public:
    using Reply = WatchSessionDelegate::Reply;
    using State = WatchSessionDelegate::State;

    /// The same one each time; null when this program has none.
    static std::shared_ptr<WatchSession> defaultSession() {
        return ClassRegistry::shared().make<WatchSession>(u"WCSession"_s);
    }

    virtual bool isSupported() const = 0;
    /// Held weakly. There is one at a time, and it is set before activate().
    virtual std::shared_ptr<WatchSessionDelegate> delegate() const = 0;
    virtual void setDelegate(const std::shared_ptr<WatchSessionDelegate> &delegate) = 0;
    /// The delegate hears when it is done.
    virtual void activate() = 0;
    virtual State activationState() const = 0;

    // All false until the session is activated.

    virtual bool isPaired() const = 0;
    virtual bool isWatchAppInstalled() const = 0;
    /// Whether a message would arrive now.
    virtual bool isReachable() const = 0;

    /// Arrives at once or not at all. One of the two handlers is called, once, on a background thread. After
    /// an error the message may have arrived all the same.
    virtual void sendMessage(const QVariantMap &message, const Reply &reply,
        const std::function<void(const Error &)> &errorHandler) = 0;

    // What follows arrives in time, also when the watch can't be reached now.

    /// In the order of the calls.
    virtual std::shared_ptr<WatchTransfer> transferUserInfo(const QVariantMap &userInfo) = 0;
    /// The file must stay as it is until the transfer has ended.
    virtual std::shared_ptr<WatchFileTransfer> transferFile(const Url &file, const QVariantMap &metadata) = 0;
    // Transfers that haven't ended, in order.
    virtual QList<std::shared_ptr<WatchTransfer>> outstandingUserInfoTransfers() const = 0;
    virtual QList<std::shared_ptr<WatchFileTransfer>> outstandingFileTransfers() const = 0;

    /// The latest one that this side has set. Of several, the watch may get only the last.
    virtual QVariantMap applicationContext() const = 0;
    virtual bool updateApplicationContext(const QVariantMap &context, Error *error = nullptr) = 0;
};
