#pragma once

#include "InHouseLibrary/Foundation/Network/KTNSNetService.h"
#include "InHouseLibrary/Server/KTNSHTTPAuthenticationManager.h"
#include "InHouseLibrary/Server/KTNSHTTPConnection.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Linux/NetworkMonitor.h"

class KTNSHTTPServer;
class KTNSLogger;

/// Hears of a server, on whatever thread it happens.
class KTNSHTTPServerDelegate {
public:
    using Server = std::shared_ptr<KTNSHTTPServer>;
    using Connection = std::shared_ptr<KTNSHTTPConnection>;
    using Request = KTNSHTTPRequest::Pointer;

    virtual ~KTNSHTTPServerDelegate() = default;
    /// False hangs up without an answer.
    virtual bool serverShouldProcessRequest(const Server &, const Connection &, const Request &) {
        return true;
    }
    virtual void serverDidFailWithError(const Server &, const Error &) {}
    virtual bool serverShouldAcceptConnection(const Server &, const Connection &) { return true; }
    virtual void serverConnectionDidClose(const Server &, const Connection &, const Error &) {}
    virtual void serverDidStart(const Server &) {}
    virtual void serverDidStop(const Server &) {}
};

inline const QString KTNSHTTPServerErrorDomain = u"KTNSHTTPServerErrorDomain"_s;

/// Serves the local network by HTTP or HTTPS: listens, announces itself there and lets in whoever may come.
/// What it serves is a subclass's. May be used from any thread.
///
/// Observable keys: "state" and "hostName".
class KTNSHTTPServer : public Object, public KTNSHTTPConnectionDelegate {
public:
    using Pointer = std::shared_ptr<KTNSHTTPServer>;
    enum State { Stopped = 0, Starting = 1, Running = 2, Failed = 3, Suspended = 4 };
    enum ErrorCode {
        ListenerFailed = 1,
        RetriesSpent = 2,
        NotEnabled = 3,
        AuthenticationFailed = 4,
        NoIdentity = 5,
        NameNotResolved = 6,
        PortInUse = 7,
    };
    /// Gets an empty error when the server runs. Comes at most once.
    using Completion = std::function<void(const Error &)>;
    /// Stands for whatever interface leads into the local network.
    static inline const QString localNetwork = u"en0"_s;

    void init(quint16 port = 8080, const std::shared_ptr<KTNSHTTPServerDelegate> &delegate = nullptr);
    ~KTNSHTTPServer() override;

    // A change of these three starts a running server anew.
    /// Where it is now: a start may have gone on to another one than it was given.
    quint16 port() const;
    void setPort(quint16 port);
    QString interface() const;
    /// A null name listens on all of them.
    void setInterface(const QString &interface);
    TlsIdentity identity() const;
    void setIdentity(const TlsIdentity &identity);
    /// HTTPS with an identity of its own, which belongs to the host name.
    void setAutomaticIdentityFromHostName(bool automatic);
    bool isHTTPS() const;
    QString serviceType() const;

    QString hostName() const;
    /// For a server that doesn't know its name yet.
    void provideHostNameHint(const QString &hostName);
    QString serviceName() const;
    void setBonjourEnabled(bool enabled);
    /// A server that isn't enabled hangs up on every request.
    bool isEnabled() const { return m_isEnabled; }
    void setEnabled(bool enabled) { m_isEnabled = enabled; }
    void setDelegate(const std::shared_ptr<KTNSHTTPServerDelegate> &delegate);
    /// The name of a script by which a page of this origin finds the device; null for none.
    void setDiscoveryFileName(const QString &name);
    void setDiscoveryFileOriginDomain(const QString &origin);
    const std::shared_ptr<KTNSHTTPAuthenticationManager> &authenticationManager() const {
        return m_authenticationManager;
    }

    /// Does nothing to one that runs and has clients.
    void startWithCompletion(const Completion &completion = {});
    /// Tries again after five seconds, then at once, each time on the next port if it may.
    void startWithMaxRetries(int maxRetries, bool incrementingPort, const Completion &completion = {});
    /// Returns when nobody is served any more.
    void stop() { stopAndUpdateState(true); }
    void stopAndUpdateState(bool updateState);

    State state() const { return m_state; }
    Error failureError() const;
    QList<std::shared_ptr<KTNSHTTPConnection>> allConnections() const;
    /// Null when there is none.
    QString preferredIPAddressString() const;
    /// Where the server is, or why it isn't: for the user.
    QString connectionDescriptionString() const;
    QString discoveryFileContent() const;
    QVariant valueForKey(const QString &key) const override;

    static std::shared_ptr<KTNSLogger> logger();

protected:
    // What a subclass serves. Called on the connections' threads.

    using Connection = std::shared_ptr<KTNSHTTPConnection>;
    using Request = KTNSHTTPRequest::Pointer;
    /// In upper case.
    virtual QStringList allowedHTTPMethodsForRequest(const Request &) { return {}; }
    /// Methods whose request bodies are taken in pieces. Those of all others come at once.
    virtual QStringList continuableHTTPMethods() { return {}; }
    virtual void startProcessingRequest(const Request &request, const Connection &connection) {
        replyMethodNotAllowed(request, connection);
    }
    virtual void continueProcessingRequest(const Request &request, const Connection &connection) {
        replyMethodNotAllowed(request, connection);
    }
    virtual void replyMethodNotAllowed(const Request &request, const Connection &connection);

    void connectionDidReceiveRequest(const Connection &connection, const Request &request) override;
    void connectionDidContinueRequest(const Connection &connection, const Request &request) override;
    bool connectionShouldReplyRequest(
        const Connection &connection, const Request &request, int code, quint64 bodyLength) override;
    void connectionDidClose(const Connection &connection, const Error &error) override;

private:
    /// Where to listen.
    struct Place {
        QString interface;
        KTNSSocketAddress address;

        bool operator==(const Place &) const = default;
    };

    template <typename Call>
    void onQueue(Call call) {
        m_queue->async(whileAlive(this, std::move(call)));
    }
    void changeAndRestart(const std::function<void()> &change);
    std::optional<Place> findPlace() const;
    void setState(State state);
    void report(ErrorCode code, const Error &underlying = {});
    std::shared_ptr<KTNSHTTPServerDelegate> delegate() const;

    // On the queue.
    void startOnQueue(State former, const Completion &completion);
    void startFailed(const Error &error, const Completion &completion);
    void stopListening();
    void networkDidChange();
    void startBonjour();
    void stopBonjour();
    void setServiceName(const QString &name);
    void setHostName(const QString &hostName);
    void renewIdentity();
    void enterBackground();
    void enterForeground();

    void accept(const std::shared_ptr<ServerSocket> &socket);
    void serve(const Connection &connection, const Request &request, const std::function<void()> &work);
    void admit(const Connection &connection, const Request &request);
    bool isFromOwnPage(const Request &request) const;
    bool isAskedByOwnName(const Request &request) const;

    std::shared_ptr<DispatchQueue> m_queue;
    std::shared_ptr<KTNSHTTPAuthenticationManager> m_authenticationManager;
    std::vector<Observation> m_lifecycle;
    std::atomic<State> m_state = Stopped;
    std::atomic<bool> m_isEnabled = true;

    // Guarded by the monitor.
    std::weak_ptr<KTNSHTTPServerDelegate> m_delegate;
    quint16 m_port = 8080, m_initialPort = 8080;
    QString m_interface = localNetwork;
    TlsIdentity m_identity;
    bool m_hasAutomaticIdentity = false, m_isBonjourEnabled = true;
    QString m_hostName, m_serviceName, m_discoveryFileName, m_discoveryOrigin;
    QList<KTNSSocketAddress> m_addresses;
    QList<Connection> m_connections;
    Error m_failureError;
    Timer m_retry;

    // For the queue alone.
    std::unique_ptr<ServerListener> m_listener;
    Place m_place;
    bool m_waitsForNetwork = false;
    std::unique_ptr<NetworkMonitor> m_network;
    LocalServiceTask m_announcement;
    KTNSNetService::Pointer m_resolver;
};
