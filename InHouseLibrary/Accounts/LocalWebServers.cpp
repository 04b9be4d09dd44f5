/*
 * Browses the local network for HTTP services, resolves each one to an address, and finds out over
 * HTTP whether it offers files. A service goes from didFind() to m_resolving, then through
 * didResolve() into m_servers with its access still unknown, and didAnswer() fills that in later.
 * The requests block, so they run on a queue of their own, while the lists are only touched by the
 * methods of LocalWebServers. Since stop() empties both lists, a late resolve or answer finds
 * nothing to change.
 */
#include "InHouseLibrary/Accounts/LocalWebServers.h"

#include "InHouseLibrary/Foundation/Network/ServiceOrder.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLDownload.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"

namespace {
using Access = LocalWebServer::Access;

// The queue is concurrent so that a slow server doesn't hold up the tests of the others.
const std::shared_ptr<DispatchQueue> &testingQueue() {
    static const auto queue =
        DispatchQueue::concurrent(u"com.vexmora.KTUIAccountSelectorViewController.ServiceTesting"_s);
    return queue;
}

QString hostOf(const KTNSNetService &service) {
    const QString host = service.hostName();
    return host.isNull() ? service.name() : host;
}

QString addressOf(const KTNSNetService &service) {
    QString host = hostOf(service);
    // So it is looked for in the local network alone.
    if (host.endsWith(u".local"_s))
        host += u'.';
    // The port is left out where it is unknown or the default of HTTP. For example, "nas.local"
    // gives "nas.local." with port 80, and "nas.local.:8080" with port 8080.
    const int port = service.port();
    return port <= 0 || port == 80 ? host : format("%@:%ld", host, port);
}

// Addresses are compared as numeric text, since a device can announce itself under a name that
// differs from its own. If the interfaces can't be listed, only loopback addresses count as this
// device.
bool isOnThisDevice(const KTNSNetService &service) {
    QStringList own;
    for (const auto &address :
        KTNSSocketAddress::addressesForInterface({}).value_or(QList<KTNSSocketAddress>()))
        own << address.stringWithNumericHost(true, false);
    const auto addresses = service.addresses();
    return std::any_of(addresses.begin(), addresses.end(), [&own](const KTNSSocketAddress &address) {
        return address.isTypeLoopback() || own.contains(address.stringWithNumericHost(true, false));
    });
}

HttpResponse answerTo(const QString &method, const QString &address) {
    const auto request =
        make<KTNSURLDownload>(HttpRequest{.url = Url::fromString(format("http://%@/", address)),
            .method = method,
            .timeoutSeconds = 5,
            .cachePolicy = HttpRequest::CachePolicy::ReloadIgnoringLocal});
    request->setShowNetworkActivity(false);
    request->getSynchronousData();
    // A failed request gives an empty response, which accessAt() tests as false.
    return request->error() ? HttpResponse() : request->response();
}

// Blocks for up to three requests and a pause, so it must not run on the main thread.
Access accessAt(const QString &address) {
    HttpResponse root = answerTo(u"GET"_s, address);
    if (!root) {
        // A server that has just begun may be announced before it answers.
        MainLoop::shared().sleep(2);
        root = answerTo(u"GET"_s, address);
    }
    // Any status but 200 counts as Password, not just 401.
    if (root.status != 200)
        return Access::Password;
    const HttpResponse options = answerTo(u"OPTIONS"_s, address);
    // A header like "GET, PROPFIND" is split into "GET" and " PROPFIND", hence the trimming below.
    // Both this method and a DAV header are needed for Open.
    const QStringList allowed = options.headers.value(u"Allow"_s).split(u',');
    const bool isWebDav = options && options.headers.contains(u"DAV"_s) &&
                          std::any_of(allowed.begin(), allowed.end(),
                              [](const QString &method) { return method.trimmed() == u"PROPFIND"_s; });
    return isWebDav ? Access::Open : Access::None;
}
} // namespace

void LocalWebServers::start(std::function<void()> changed) {
    // A second start begins with empty lists and without the earlier callback.
    stop();
    m_changed = std::move(changed);
    m_browser = make<KTNSNetServiceBrowser>(u"_http._tcp"_s, u"local"_s);
    m_browser->search(whileAlive(this,
                          [](LocalWebServers &self, const KTNSNetService::Pointer &service, const Error &) {
                              if (service)
                                  self.didFind(service);
                          }),
        whileAlive(this, &LocalWebServers::didLose));
}

void LocalWebServers::stop() {
    // The list is emptied before the services are cancelled, so nothing that cancel() sets off can
    // find them in it.
    for (const auto &service : std::exchange(m_resolving, {}))
        service->cancel();
    if (m_browser)
        m_browser->cancel();
    m_browser.reset();
    m_servers.clear();
    m_changed = {};
}

void LocalWebServers::didFind(const KTNSNetService::Pointer &service) {
    m_resolving << service;
    service->resolveWithTimeout(
        0, whileAlive(this, [](LocalWebServers &self, const KTNSNetService::Pointer &resolved,
                                const Error &) { self.didResolve(resolved); }));
}

void LocalWebServers::didResolve(const KTNSNetService::Pointer &service) {
    // A service that is no longer in m_resolving was lost or stopped meanwhile. The removal comes
    // before the test for this device, so that its own services leave the list as well.
    if (!service || !m_resolving.removeOne(service) || isOnThisDevice(*service))
        return;
    const LocalWebServer server{
        .name = hostOf(*service).section(u'.', 0, 0), .address = addressOf(*service), .service = service};
    // The new server goes before the first one with a greater name, which keeps m_servers sorted.
    // Among equal names it comes last.
    const auto place = std::find_if(m_servers.begin(), m_servers.end(), [&](const LocalWebServer &other) {
        return localizedCaseInsensitiveCompareByName(*other.service, *service) > 0;
    });
    m_servers.insert(place, server);
    // The task gets copies of the service and the address and never reads m_servers, which may
    // change while it waits. The server is already shown as Unknown until didAnswer() is called.
    testingQueue()->async(
        [service, address = server.address, answer = postedWhileAlive(this, &LocalWebServers::didAnswer)] {
            answer(service, accessAt(address));
        });
    m_changed();
}

void LocalWebServers::didAnswer(const KTNSNetService::Pointer &service, Access access) {
    // Unless it has gone meanwhile.
    for (LocalWebServer &server : m_servers) {
        if (server.service != service)
            continue;
        server.access = access;
        m_changed();
        // It leaves the loop at once, because the callback may have changed the list, for instance
        // by calling stop().
        return;
    }
}

// Services are matched by name, so the one reported needn't be the same object as the one kept.
// One that is still being resolved goes silently, as it was never in servers().
void LocalWebServers::didLose(const KTNSNetService::Pointer &service) {
    const auto isLost = [&service](const KTNSNetService::Pointer &known) {
        if (known->name() != service->name())
            return false;
        known->cancel();
        return true;
    };
    m_resolving.removeIf(isLost);
    if (m_servers.removeIf([&](const LocalWebServer &server) { return isLost(server.service); }) > 0)
        m_changed();
}
