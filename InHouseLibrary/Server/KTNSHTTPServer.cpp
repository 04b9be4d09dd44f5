/*
 * Opens a listener on one port and keeps it in step with settings, the network and the app's
 * lifecycle. A start passes through startWithMaxRetries and startWithCompletion to startOnQueue,
 * which picks an address with findPlace, opens the listener and announces it by Bonjour. The
 * announced name is resolved to a host name, which may renew the certificate and so restart the
 * server. Port, interface and identity are changed between a stop and a new start. The monitor
 * guards what several threads read, and is released before the delegate is told or the queue is
 * waited for.
 */
#include "InHouseLibrary/Server/KTNSHTTPServer.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Network/KTNSCertificate.h"
#include "InHouseLibrary/Foundation/Network/KTNSNetUtilities.h"
#include "InHouseLibrary/Usage/CrashReports.h"
#include "InHouseLibrary/Usage/MakerServices.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Network/NetworkRoute.h"

namespace {
constexpr int usualRetries = 5;
constexpr double secondsBeforeRetry = 5;
constexpr double secondsForOwnName = 60;

const QString stateKey = u"state"_s;
const QString hostNameKey = u"hostName"_s;

/// The kinds of addresses by which nobody in the local network gets here. Loopback is one, unless the owner
/// wants nothing else.
unsigned unfitAddresses(const QString &interface) {
    return KTNSSocketAddress::LinkLocal | KTNSSocketAddress::External |
           (interface == u"lo" ? 0 : KTNSSocketAddress::Loopback);
}
} // namespace

std::shared_ptr<KTNSLogger> KTNSHTTPServer::logger() {
    static const auto logger = KTNSLogger::loggerForIdentifier(u"KTNSHTTPServer"_s);
    return logger;
}

void KTNSHTTPServer::init(quint16 port, const std::shared_ptr<KTNSHTTPServerDelegate> &delegate) {
    // m_port moves with the retries and takes on what the listener got. m_initialPort keeps the
    // wished one, to which stopAndUpdateState and networkDidChange go back.
    m_port = m_initialPort = port;
    m_delegate = delegate;
    m_queue = DispatchQueue::serial(u"com.vexmora.ktlibrary.httpserver"_s);
    m_authenticationManager = make<KTNSHTTPAuthenticationManager>();
    m_discoveryFileName = u"is_iphone.js"_s;
    if (const Url services = KT_servicesURLWithPath(u"/"_s))
        m_discoveryOrigin = KT_URLReplacingPath(services, {}).toString().section(u'/', 0, 2);
    const auto observe = [this](const QString &notification, void (KTNSHTTPServer::*call)()) {
        m_lifecycle.push_back(NotificationCenter::defaultCenter().addObserver(notification,
            whileAlive(this, [call](KTNSHTTPServer &self, const Notification &) { self.onQueue(call); })));
    };
    observe(AppLifecycle::didEnterBackground, &KTNSHTTPServer::enterBackground);
    observe(AppLifecycle::willEnterForeground, &KTNSHTTPServer::enterForeground);
}

KTNSHTTPServer::~KTNSHTTPServer() {
    // The listener goes first, so that no client is accepted while the others are being closed.
    // Connections live until they are closed, so dropping the list wouldn't end them.
    m_listener = nullptr;
    for (const Connection &connection : m_connections)
        connection->close();
}

// Settings

void KTNSHTTPServer::changeAndRestart(const std::function<void()> &change) {
    // Must be found out before the stop, which drops a pending retry. A server that failed but is
    // about to try again counts as wanted; a stopped or suspended one only takes the new value.
    bool wasWanted = m_state == Starting || m_state == Running;
    {
        const std::lock_guard lock(monitor());
        wasWanted |= m_retry.isValid();
    }
    // The state is left as it was, so observers see no Stopped in the middle of a restart.
    stopAndUpdateState(false);
    {
        const std::lock_guard lock(monitor());
        change();
    }
    if (wasWanted)
        onQueue([](KTNSHTTPServer &self) { self.startWithMaxRetries(usualRetries, true); });
}

quint16 KTNSHTTPServer::port() const {
    const std::lock_guard lock(monitor());
    return m_port;
}

void KTNSHTTPServer::setPort(quint16 port) {
    {
        const std::lock_guard lock(monitor());
        // Compared with the wish, not with the port in use. If 8080 was wished and retries led to
        // 8081, setting 8080 does nothing, while setting 8081 restarts.
        if (port == m_initialPort)
            return;
    }
    changeAndRestart([&] { m_port = m_initialPort = port; });
}

QString KTNSHTTPServer::interface() const {
    const std::lock_guard lock(monitor());
    return m_interface;
}

void KTNSHTTPServer::setInterface(const QString &interface) {
    if (interface != this->interface())
        changeAndRestart([&] { m_interface = interface; });
}

TlsIdentity KTNSHTTPServer::identity() const {
    const std::lock_guard lock(monitor());
    return m_identity;
}

void KTNSHTTPServer::setIdentity(const TlsIdentity &identity) {
    if (!(identity == this->identity()))
        changeAndRestart([&] { m_identity = identity; });
}

void KTNSHTTPServer::setAutomaticIdentityFromHostName(bool automatic) {
    {
        const std::lock_guard lock(monitor());
        // Set before a name is asked for, because setHostName looks at it to decide whether a
        // certificate is due.
        m_hasAutomaticIdentity = automatic;
    }
    if (!automatic)
        return;
    if (!hostName().isNull())
        return onQueue(&KTNSHTTPServer::renewIdentity);
    KTNSNetUtilities::requestHostNameAllowingLocalNetworkRequest(
        true, whileAlive(this, [](KTNSHTTPServer &self, const QString &name) {
            // A certificate for this name would fit no address that other devices use.
            if (name != u"localhost")
                self.provideHostNameHint(name);
        }));
}

bool KTNSHTTPServer::isHTTPS() const {
    const std::lock_guard lock(monitor());
    // An automatic identity counts from the moment it is wanted, even while m_identity is still
    // empty. The announced type and the listener's TLS option both follow this.
    return m_identity || m_hasAutomaticIdentity;
}

QString KTNSHTTPServer::serviceType() const {
    return isHTTPS() ? u"_https._tcp."_s : u"_http._tcp."_s;
}

QString KTNSHTTPServer::hostName() const {
    const std::lock_guard lock(monitor());
    return m_hostName;
}

void KTNSHTTPServer::provideHostNameHint(const QString &hostName) {
    onQueue([hostName](KTNSHTTPServer &self) {
        // Looked up on the queue and not by the caller, so a name that was set in the meantime
        // wins over the hint.
        if (self.hostName().isNull())
            self.setHostName(hostName);
    });
}

QString KTNSHTTPServer::serviceName() const {
    const std::lock_guard lock(monitor());
    return m_serviceName;
}

void KTNSHTTPServer::setBonjourEnabled(bool enabled) {
    {
        const std::lock_guard lock(monitor());
        m_isBonjourEnabled = enabled;
    }
    onQueue(enabled ? &KTNSHTTPServer::startBonjour : &KTNSHTTPServer::stopBonjour);
}

void KTNSHTTPServer::setDelegate(const std::shared_ptr<KTNSHTTPServerDelegate> &delegate) {
    const std::lock_guard lock(monitor());
    m_delegate = delegate;
}

std::shared_ptr<KTNSHTTPServerDelegate> KTNSHTTPServer::delegate() const {
    const std::lock_guard lock(monitor());
    // The delegate is held weakly; the pointer returned keeps it alive for the length of a call.
    return m_delegate.lock();
}

void KTNSHTTPServer::setDiscoveryFileName(const QString &name) {
    const std::lock_guard lock(monitor());
    m_discoveryFileName = name;
}

void KTNSHTTPServer::setDiscoveryFileOriginDomain(const QString &origin) {
    const std::lock_guard lock(monitor());
    m_discoveryOrigin = origin;
}

// What others see

void KTNSHTTPServer::setState(State state) {
    // Setting the same state again tells observers nothing.
    if (m_state == state)
        return;
    const ChangeScope change(this, stateKey);
    m_state = state;
}

QVariant KTNSHTTPServer::valueForKey(const QString &key) const {
    return key == stateKey      ? QVariant(int(m_state.load()))
           : key == hostNameKey ? QVariant(hostName())
                                : Object::valueForKey(key);
}

Error KTNSHTTPServer::failureError() const {
    const std::lock_guard lock(monitor());
    return m_failureError;
}

QList<KTNSHTTPServer::Connection> KTNSHTTPServer::allConnections() const {
    const std::lock_guard lock(monitor());
    return m_connections;
}

QString KTNSHTTPServer::preferredIPAddressString() const {
    const std::lock_guard lock(monitor());
    const auto addresses = KTNSSocketAddress::sortAddresses(m_addresses, unfitAddresses(m_interface));
    return addresses.isEmpty() ? QString() : addresses.first().numericAddressString();
}

void KTNSHTTPServer::report(ErrorCode code, const Error &underlying) {
    const Error error(KTNSHTTPServerErrorDomain, code, underlying.localizedDescription());
    if (const auto delegate = this->delegate())
        delegate->serverDidFailWithError(
            sharedFrom(this), underlying ? error.withUnderlying(underlying) : error);
}

// Starting and stopping

void KTNSHTTPServer::startWithCompletion(const Completion &completion) {
    // Taken before it is overwritten: startOnQueue needs it to tell a second start of a running
    // server from a fresh one.
    const State former = m_state;
    setState(Starting);
    {
        const std::lock_guard lock(monitor());
        m_failureError = {};
    }
    onQueue([former, completion](KTNSHTTPServer &self) { self.startOnQueue(former, completion); });
}

void KTNSHTTPServer::startWithMaxRetries(
    int maxRetries, bool incrementingPort, const Completion &completion) {
    // With 5 retries from port 8080, the first failure waits five seconds and tries 8080 again.
    // The next ones go on at once with 8081, 8082, 8083 and 8084, after which RetriesSpent is
    // reported: six attempts in all. Each count of 5 or more waits and keeps the port, so 7 would
    // wait three times. Without incrementingPort the quick attempts repeat the same port.
    startWithCompletion(whileAlive(this, [=](KTNSHTTPServer &self, const Error &error) {
        const auto again = [=](KTNSHTTPServer &again) {
            again.startWithMaxRetries(maxRetries - 1, incrementingPort, completion);
        };
        // Without a network no port is better than another; the server starts by itself when there is one.
        if (!error || self.m_waitsForNetwork) {
            if (completion)
                completion(error);
        } else if (maxRetries >= usualRetries) {
            // changeAndRestart looks at the retry from other threads.
            const std::lock_guard lock(self.monitor());
            self.m_retry = MainLoop::shared().after(secondsBeforeRetry, whileAlive(&self, again));
        } else {
            if (incrementingPort) {
                const std::lock_guard lock(self.monitor());
                ++self.m_port;
            }
            if (maxRetries >= 1)
                return again(self);
            self.report(RetriesSpent);
            if (completion)
                completion(error);
        }
    }));
}

std::optional<KTNSHTTPServer::Place> KTNSHTTPServer::findPlace() const {
    QString interface = this->interface();
    // An empty place stands for all interfaces, and no place at all for a wished interface that
    // has no usable address now. Callers must keep the two apart: only the second means waiting
    // for a network.
    if (interface.isNull())
        return Place();
    // Looked up anew on each call, so networkDidChange notices when the local network has moved to
    // another interface.
    if (interface == localNetwork)
        interface = localNetworkInterface();
    if (interface.isNull())
        return {};
    QList<KTNSSocketAddress> addresses;
    for (const KTNSSocketAddress &one :
        KTNSSocketAddress::addressesForInterface(interface).value_or(QList<KTNSSocketAddress>()))
        if (one.isIPv4() || one.isIPv6())
            addresses.append(one);
    addresses = KTNSSocketAddress::sortAddresses(addresses, unfitAddresses(interface));
    return addresses.isEmpty() ? std::nullopt : std::optional(Place{interface, addresses.first()});
}

void KTNSHTTPServer::startOnQueue(State former, const Completion &completion) {
    // Opening anew would cut off the clients, so a listener that has some is kept. Coming from
    // Suspended this doesn't apply: the listener is replaced and its connections are closed.
    if (m_listener && (former == Starting || former == Running) && !allConnections().isEmpty()) {
        setState(Running);
        if (completion)
            completion({});
        return;
    }
    stopListening();
    // Made once and kept when the server stops listening, since a server that waits for a network
    // has to hear of it.
    if (!m_network)
        m_network = std::make_unique<NetworkMonitor>(
            whileAlive(this, [](KTNSHTTPServer &self) { self.onQueue(&KTNSHTTPServer::networkDidChange); }));
    const std::optional<Place> place = findPlace();
    // Must be set before startFailed calls the completion: there startWithMaxRetries reads it and
    // doesn't retry. networkDidChange starts the server later.
    m_waitsForNetwork = !place;
    if (!place)
        return startFailed(Error::url(UrlError::CannotFindHost), completion);

    m_place = *place;
    {
        // When bound to one address, only that one is offered to others; otherwise those of all
        // interfaces.
        const std::lock_guard lock(monitor());
        m_addresses = place->address
                          ? QList{place->address}
                          : KTNSSocketAddress::addressesForInterface({}).value_or(QList<KTNSSocketAddress>());
    }
    Error error;
    m_listener = ServerListener::open(
        {.address = place->address.data(), .port = port(), .usesTls = isHTTPS(), .identity = identity()},
        whileAlive(this,
            [](KTNSHTTPServer &self, const std::shared_ptr<ServerSocket> &socket) { self.accept(socket); }),
        &error);
    if (!m_listener) {
        logger()->error("Server error: %@", error.localizedDescription());
        logger()->error("Failed to start server: %@", error.localizedDescription());
        // Tells the delegate of each failed attempt, also when a retry follows.
        report(error.is(PosixErrorDomain, EADDRINUSE) ? PortInUse : ListenerFailed, error);
        return startFailed(error, completion);
    }
    {
        const std::lock_guard lock(monitor());
        // The listener may have got another port than it was asked for, as with 0, where the
        // system chooses. The announcement below needs the real one.
        m_port = m_listener->port();
    }
    logger()->info("---------------- Server started %p ----------------", static_cast<const void *>(this));
    logger()->info("Listening on port %d", port());
    startBonjour();
    setState(Running);
    if (const auto delegate = this->delegate())
        delegate->serverDidStart(sharedFrom(this));
    if (completion)
        completion({});
}

void KTNSHTTPServer::startFailed(const Error &error, const Completion &completion) {
    {
        const std::lock_guard lock(monitor());
        // Stored before the state changes, so whoever observes Failed finds the reason.
        m_failureError = error;
    }
    setState(Failed);
    if (completion)
        completion(error);
}

void KTNSHTTPServer::stopAndUpdateState(bool updateState) {
    // Waits for the serial queue, so it mustn't be called on that queue, which would wait for
    // itself, nor with the monitor held, which the work inside takes. Hence the setters that
    // restart can't be called from queued work.
    m_queue->sync([this, updateState] {
        stopListening();
        m_waitsForNetwork = false;
        {
            const std::lock_guard lock(monitor());
            m_port = m_initialPort;
        }
        // A failed server stays Failed, and its failureError keeps matching the state.
        if (updateState && m_state != Failed)
            setState(Stopped);
    });
}

void KTNSHTTPServer::stopListening() {
    // The announcement goes before the listener, and the listener before the connections, so no
    // new client comes in while the old ones are closed.
    stopBonjour();
    const bool wasListening = m_listener != nullptr;
    m_listener = nullptr;
    {
        const std::lock_guard lock(monitor());
        m_retry = {};
    }
    // Goes through a copy, so the monitor isn't held while connections close.
    for (const Connection &connection : allConnections())
        connection->close();
    // startOnQueue comes here before each new listener; the delegate hears of a stop only if there
    // was one.
    if (!wasListening)
        return;
    logger()->info("---------------- Server stopped %p ----------------", static_cast<const void *>(this));
    if (const auto delegate = this->delegate())
        delegate->serverDidStop(sharedFrom(this));
}

void KTNSHTTPServer::networkDidChange() {
    const std::optional<Place> place = findPlace();
    // A waiting server cares only whether there is a place now. Otherwise nothing happens without
    // a listener or when the place is the same. If a listening server has lost its place, the
    // comparison is false, and the restart ends in waiting.
    if (m_waitsForNetwork ? !place : !m_listener || place == m_place)
        return;
    const auto addresses = KTNSSocketAddress::addressesForInterface({}).value_or(QList<KTNSSocketAddress>());
    // Connected clients keep the address that works for them.
    if (m_listener && addresses.contains(m_place.address) && !allConnections().isEmpty())
        return;
    stopListening();
    {
        const std::lock_guard lock(monitor());
        // Drops the steps of former retries, so the wished port is tried first in the new network.
        m_port = m_initialPort;
    }
    startWithMaxRetries(usualRetries, true);
}

void KTNSHTTPServer::enterBackground() {
    if (m_state != Starting && m_state != Running)
        return;
    // With clients the listener stays and only the announcement ends, so what they are
    // transferring can go on.
    if (allConnections().isEmpty())
        stopListening();
    else
        stopBonjour();
    setState(Suspended);
}

void KTNSHTTPServer::enterForeground() {
    // Only enterBackground sets this state, so a server that was stopped or has failed isn't
    // started by the app's return.
    if (m_state == Suspended)
        startWithMaxRetries(usualRetries, true);
}

// The name in the local network, and what belongs to it

void KTNSHTTPServer::startBonjour() {
    {
        const std::lock_guard lock(monitor());
        // Comes from startOnQueue and from setBonjourEnabled, in either order; the announcement is
        // made by whichever call finds both conditions met.
        if (!m_listener || !m_isBonjourEnabled)
            return;
    }
    KTNSNetUtilities::setHasAccessedLocalNetwork(true);
    m_announcement = announceLocalService(serviceType(), port(), m_place.interface,
        whileAlive(this, [](KTNSHTTPServer &self, const QString &name) {
            self.onQueue([name](KTNSHTTPServer &server) {
                // The name may arrive after stopBonjour, and mustn't bring back what that has
                // cleared.
                if (server.m_announcement)
                    server.setServiceName(name);
            });
        }));
}

void KTNSHTTPServer::stopBonjour() {
    m_announcement = nullptr;
    setServiceName({});
}

void KTNSHTTPServer::setServiceName(const QString &name) {
    {
        const std::lock_guard lock(monitor());
        // The old name is compared with the new one in one step. If they are equal, a resolver at
        // work isn't disturbed.
        if (std::exchange(m_serviceName, name) == name)
            return;
    }
    if (m_resolver)
        m_resolver->cancel();
    m_resolver = nullptr;
    if (name.isNull())
        return;
    // The server looks up its own announcement to learn the host name that others see.
    m_resolver = make<KTNSNetService>(u"local."_s, serviceType(), name);
    m_resolver->resolveWithTimeout(secondsForOwnName,
        whileAlive(
            this, [](KTNSHTTPServer &self, const KTNSNetService::Pointer &service, const Error &error) {
                if (service)
                    self.onQueue([service](KTNSHTTPServer &server) {
                        server.setHostName(service->hostName());
                        const std::lock_guard lock(server.monitor());
                        // Addresses found by startOnQueue take precedence.
                        if (server.m_addresses.isEmpty())
                            server.m_addresses = service->addresses();
                    });
                else if (error)
                    self.report(NameNotResolved, error);
            }));
}

void KTNSHTTPServer::setHostName(const QString &hostName) {
    // Ends a circle: a new name renews the identity, which restarts the server, which announces
    // and resolves itself again. The second time the name is the same, and nothing more follows.
    const bool isNew = hostName.compare(this->hostName(), Qt::CaseInsensitive) != 0;
    bool hasAutomaticIdentity = false;
    {
        // Opened before the lock and so closed after it: the change ends without the monitor held,
        // which valueForKey takes to read the name.
        const ChangeScope change(this, hostNameKey);
        const std::lock_guard lock(monitor());
        m_hostName = hostName;
        hasAutomaticIdentity = m_hasAutomaticIdentity;
    }
    if (isNew && hasAutomaticIdentity)
        renewIdentity();
}

void KTNSHTTPServer::renewIdentity() {
    // Whoever stops the server waits for its queue, and not for the user to unlock the secrets.
    DispatchQueue::global()->async(whileAlive(this, [host = hostName()](KTNSHTTPServer &self) {
        Error error;
        // Off the queue, setIdentity may wait for the server to stop. It restarts only for an
        // identity that differs.
        if (const TlsIdentity identity = KTNSCertificate::selfSignedIdentityForHost(host, &error))
            return self.setIdentity(identity);
        logger()->error("WebDAVFileServer failed to get HTTPS identity: %@", error.localizedDescription());
        // The former identity, if there was one, stays in use.
        self.report(NoIdentity, error);
        KT_sendReportForException(
            Exception(format("Could not generate SSL identity (%@:%ld)", error.domain(), error.code()),
                error.localizedDescription()));
    }));
}
