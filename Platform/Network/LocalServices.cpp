#include "Platform/Network/LocalServices.h"

#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"

#include <avahi-client/client.h>
#include <avahi-client/lookup.h>
#include <avahi-client/publish.h>
#include <avahi-common/alternative.h>
#include <avahi-common/error.h>
#include <avahi-common/malloc.h>
#include <avahi-common/thread-watch.h>

#include <net/if.h>
#include <netinet/in.h>

#include <atomic>
#include <cstring>
#include <map>
#include <set>

namespace {
/// The thread on which Avahi makes all its calls, with its lock held.
AvahiThreadedPoll *avahiThread() {
    static AvahiThreadedPoll *const thread = [] {
        AvahiThreadedPoll *made = avahi_threaded_poll_new();
        avahi_threaded_poll_start(made);
        return made;
    }();
    return thread;
}

class AvahiLock {
public:
    AvahiLock() { avahi_threaded_poll_lock(avahiThread()); }
    ~AvahiLock() { avahi_threaded_poll_unlock(avahiThread()); }
    AvahiLock(const AvahiLock &) = delete;
    AvahiLock &operator=(const AvahiLock &) = delete;
};

/// Avahi's functions wait for the daemon's answers.
const std::shared_ptr<DispatchQueue> &avahiQueue() {
    static const auto queue = DispatchQueue::serial(u"avahi"_s);
    return queue;
}

int codeFor(int avahiError) {
    switch (avahiError) {
    case AVAHI_ERR_TIMEOUT:
        return LocalServiceError::TimedOut;
    case AVAHI_ERR_NO_DAEMON:
    case AVAHI_ERR_DISCONNECTED:
    case AVAHI_ERR_DBUS_ERROR:
        return LocalServiceError::NotRunning;
    case AVAHI_ERR_INVALID_SERVICE_NAME:
    case AVAHI_ERR_INVALID_SERVICE_TYPE:
    case AVAHI_ERR_INVALID_DOMAIN_NAME:
    case AVAHI_ERR_INVALID_PORT:
    case AVAHI_ERR_INVALID_ARGUMENT:
        return LocalServiceError::BadParameter;
    default:
        return LocalServiceError::Unknown;
    }
}

/// Avahi writes names without the "." at their end.
QByteArray plainName(const QString &name) {
    return (name.endsWith(u'.') ? name.chopped(1) : name).toUtf8();
}

/// Null stands for the default domain.
const char *domainOrDefault(const QByteArray &domain) {
    return domain.isEmpty() ? nullptr : domain.constData();
}

/// One connection to the daemon, with what runs there. Apart from open() and close(), all of it happens under
/// Avahi's lock.
class Session : public std::enable_shared_from_this<Session> {
public:
    virtual ~Session() = default;

    LocalServiceTask open() {
        avahiQueue()->async([self = shared_from_this()] {
            const AvahiLock lock;
            self->connect();
        });
        return {this, [self = shared_from_this()](void *) { self->close(); }};
    }

protected:
    /// The daemon runs, or runs anew.
    virtual void begin(AvahiClient *client) = 0;
    /// What was begun is gone, or is no longer true.
    virtual void interrupt() {}
    virtual void fail(int code) = 0;

    /// On the main thread, unless this was closed there before.
    void tell(std::function<void()> call) {
        MainLoop::shared().post([self = shared_from_this(), call = std::move(call)] {
            if (!self->m_isClosed)
                call();
        });
    }

private:
    void connect() {
        if (m_isClosed)
            return;
        int error = 0;
        m_client = avahi_client_new(avahi_threaded_poll_get(avahiThread()), AVAHI_CLIENT_NO_FAIL,
            &Session::stateChanged, this, &error);
        if (!m_client)
            fail(codeFor(error));
    }

    void disconnect() {
        if (m_client)
            avahi_client_free(std::exchange(m_client, nullptr));
    }

    void close() {
        m_isClosed = true;
        avahiQueue()->async([self = shared_from_this()] {
            const AvahiLock lock;
            self->disconnect();
        });
    }

    static void stateChanged(AvahiClient *client, AvahiClientState state, void *data) {
        auto &self = *static_cast<Session *>(data);
        switch (state) {
        case AVAHI_CLIENT_S_RUNNING:
            return self.begin(client);
        case AVAHI_CLIENT_S_REGISTERING:
        case AVAHI_CLIENT_S_COLLISION:
            return self.interrupt();
        case AVAHI_CLIENT_CONNECTING:
            return;
        case AVAHI_CLIENT_FAILURE:
            if (avahi_client_errno(client) != AVAHI_ERR_DISCONNECTED)
                return self.fail(codeFor(avahi_client_errno(client)));
            self.interrupt();
            // The client is in use right now.
            avahiQueue()->async([session = self.shared_from_this()] {
                const AvahiLock lock;
                session->disconnect();
                session->connect();
            });
        }
    }

    AvahiClient *m_client = nullptr;
    std::atomic<bool> m_isClosed = false;
};

class Announcement final : public Session {
public:
    Announcement(const QString &type, quint16 port, const QString &interface,
        std::function<void(const QString &)> changed)
        : m_type(plainName(type))
        , m_port(port)
        , m_interface(interface)
        , m_changed(std::move(changed)) {}

private:
    void begin(AvahiClient *client) override {
        if (m_name.isEmpty())
            m_name = avahi_client_get_host_name(client);
        m_group = avahi_entry_group_new(client, &Announcement::groupChanged, this);
        if (!m_group)
            return fail(codeFor(avahi_client_errno(client)));
        publish();
    }

    void publish() {
        const unsigned index =
            m_interface.isNull() ? 0 : if_nametoindex(m_interface.toLocal8Bit().constData());
        for (;;) {
            const int result = avahi_entry_group_add_service(m_group,
                index ? AvahiIfIndex(index) : AVAHI_IF_UNSPEC, AVAHI_PROTO_UNSPEC, {}, m_name.constData(),
                m_type.constData(), nullptr, nullptr, m_port, nullptr);
            if (result == AVAHI_ERR_COLLISION) {
                takeOtherName();
                continue;
            }
            if (result < 0 || avahi_entry_group_commit(m_group) < 0)
                fail(codeFor(result));
            return;
        }
    }

    void takeOtherName() {
        char *name = avahi_alternative_service_name(m_name.constData());
        m_name = name;
        avahi_free(name);
    }

    static void groupChanged(AvahiEntryGroup *group, AvahiEntryGroupState state, void *data) {
        auto &self = *static_cast<Announcement *>(data);
        if (state == AVAHI_ENTRY_GROUP_ESTABLISHED) {
            self.setKnownName(QString::fromUtf8(self.m_name));
        } else if (state == AVAHI_ENTRY_GROUP_COLLISION) {
            self.m_group = group;
            self.takeOtherName();
            avahi_entry_group_reset(group);
            self.publish();
        } else if (state == AVAHI_ENTRY_GROUP_FAILURE) {
            self.fail(LocalServiceError::Unknown);
        }
    }

    void interrupt() override {
        // The machine gets another name, or the daemon is gone, and the group with it.
        if (m_group)
            avahi_entry_group_free(std::exchange(m_group, nullptr));
        m_name.clear();
        setKnownName({});
    }

    void fail(int) override { setKnownName({}); }

    void setKnownName(const QString &name) {
        if (std::exchange(m_knownName, name) != name)
            tell([changed = m_changed, name] { changed(name); });
    }

    const QByteArray m_type;
    const quint16 m_port;
    const QString m_interface;
    const std::function<void(const QString &)> m_changed;
    QByteArray m_name;
    QString m_knownName;
    AvahiEntryGroup *m_group = nullptr;
};

class Search final : public Session {
public:
    Search(const QString &type, const QString &domain, LocalServiceSearch calls)
        : m_type(plainName(type))
        , m_domain(plainName(domain))
        , m_calls(std::move(calls)) {}

private:
    void begin(AvahiClient *client) override {
        if (m_browser)
            return;
        m_browser = avahi_service_browser_new(client, AVAHI_IF_UNSPEC, AVAHI_PROTO_UNSPEC, m_type.constData(),
            domainOrDefault(m_domain), {}, &Search::changed, this);
        if (!m_browser)
            fail(codeFor(avahi_client_errno(client)));
    }

    void interrupt() override {
        if (m_browser)
            avahi_service_browser_free(std::exchange(m_browser, nullptr));
        for (const auto &[service, ways] : std::exchange(m_ways, {}))
            tell([calls = m_calls, service = service] { calls.lost(service); });
    }

    void fail(int code) override {
        tell([calls = m_calls, code] { calls.failed(code); });
    }

    static void changed(AvahiServiceBrowser *browser, AvahiIfIndex interface, AvahiProtocol protocol,
        AvahiBrowserEvent event, const char *name, const char *type, const char *domain,
        AvahiLookupResultFlags, void *data) {
        auto &self = *static_cast<Search *>(data);
        if (event == AVAHI_BROWSER_FAILURE)
            return self.fail(codeFor(avahi_client_errno(avahi_service_browser_get_client(browser))));
        if (event != AVAHI_BROWSER_NEW && event != AVAHI_BROWSER_REMOVE)
            return;
        const LocalService service{
            QString::fromUtf8(name), QString::fromUtf8(type), QString::fromUtf8(domain)};
        auto &ways = self.m_ways[service];
        if (event == AVAHI_BROWSER_NEW) {
            if (ways.empty())
                self.tell([calls = self.m_calls, service] { calls.found(service); });
            ways.insert({interface, protocol});
            return;
        }
        const bool wasKnown = ways.erase({interface, protocol}) > 0;
        if (!ways.empty())
            return;
        self.m_ways.erase(service);
        if (wasKnown)
            self.tell([calls = self.m_calls, service] { calls.lost(service); });
    }

    const QByteArray m_type, m_domain;
    const LocalServiceSearch m_calls;
    AvahiServiceBrowser *m_browser = nullptr;
    /// The interfaces and protocols by which each service is reached.
    std::map<LocalService, std::set<std::pair<AvahiIfIndex, AvahiProtocol>>> m_ways;
};

QByteArray socketAddress(const AvahiAddress &address, AvahiIfIndex interface) {
    if (address.proto == AVAHI_PROTO_INET) {
        sockaddr_in four{.sin_family = AF_INET};
        std::memcpy(&four.sin_addr, &address.data.ipv4, sizeof four.sin_addr);
        return {reinterpret_cast<const char *>(&four), sizeof four};
    }
    sockaddr_in6 six{.sin6_family = AF_INET6};
    std::memcpy(&six.sin6_addr, &address.data.ipv6, sizeof six.sin6_addr);
    if (IN6_IS_ADDR_LINKLOCAL(&six.sin6_addr))
        six.sin6_scope_id = unsigned(interface);
    return {reinterpret_cast<const char *>(&six), sizeof six};
}

/// Asks for an address of each family at the same time, since Avahi answers only one to a question.
class Location final : public Session {
public:
    Location(const LocalService &service, std::function<void(int, const LocalServicePlace &)> located)
        : m_name(service.name.toUtf8())
        , m_type(plainName(service.type))
        , m_domain(plainName(service.domain))
        , m_located(std::move(located)) {}

private:
    void begin(AvahiClient *client) override {
        for (const AvahiProtocol protocol : {AVAHI_PROTO_INET, AVAHI_PROTO_INET6})
            if (!m_resolvers[protocol])
                ask(client, protocol);
    }

    void ask(AvahiClient *client, AvahiProtocol protocol) {
        m_resolvers[protocol] =
            avahi_service_resolver_new(client, AVAHI_IF_UNSPEC, protocol, m_name.constData(),
                m_type.constData(), domainOrDefault(m_domain), protocol, {}, &Location::answered, this);
        if (!m_resolvers[protocol])
            fail(codeFor(avahi_client_errno(client)));
    }

    void interrupt() override {
        for (auto &[protocol, resolver] : m_resolvers)
            if (resolver)
                avahi_service_resolver_free(std::exchange(resolver, nullptr));
    }

    void fail(int code) override { finish(code); }

    void finish(int code) {
        if (!std::exchange(m_isFinished, true))
            tell([located = m_located, code, place = m_place] { located(code, place); });
    }

    static void answered(AvahiServiceResolver *resolver, AvahiIfIndex interface, AvahiProtocol protocol,
        AvahiResolverEvent event, const char *, const char *, const char *, const char *host,
        const AvahiAddress *address, uint16_t port, AvahiStringList *, AvahiLookupResultFlags, void *data) {
        auto &self = *static_cast<Location *>(data);
        if (self.m_isFinished)
            return;
        if (event == AVAHI_RESOLVER_FOUND) {
            self.m_place.host = QString::fromUtf8(host);
            self.m_place.port = port;
            self.m_place.addresses.append(socketAddress(*address, interface));
            // Most services have an address of the older family, and it is the one that others want.
            if (address->proto == AVAHI_PROTO_INET)
                self.finish(0);
            return;
        }
        if (!self.m_place.addresses.isEmpty())
            return self.finish(0);
        AvahiClient *client = avahi_service_resolver_get_client(resolver);
        if (const int error = avahi_client_errno(client); error != AVAHI_ERR_TIMEOUT)
            return self.finish(codeFor(error));
        // The caller tells how long to try.
        avahi_service_resolver_free(resolver);
        self.ask(client, protocol);
    }

    const QByteArray m_name, m_type, m_domain;
    const std::function<void(int, const LocalServicePlace &)> m_located;
    std::map<AvahiProtocol, AvahiServiceResolver *> m_resolvers;
    LocalServicePlace m_place;
    bool m_isFinished = false;
};
} // namespace

LocalServiceTask announceLocalService(const QString &type, quint16 port, const QString &interface,
    std::function<void(const QString &name)> changed) {
    return std::make_shared<Announcement>(type, port, interface, std::move(changed))->open();
}

LocalServiceTask searchLocalServices(const QString &type, const QString &domain, LocalServiceSearch calls) {
    return std::make_shared<Search>(type, domain, std::move(calls))->open();
}

LocalServiceTask locateLocalService(
    const LocalService &service, std::function<void(int code, const LocalServicePlace &)> located) {
    return std::make_shared<Location>(service, std::move(located))->open();
}
