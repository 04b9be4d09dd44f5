#include "InHouseLibrary/Foundation/Network/KTNSNetService.h"

#include "InHouseLibrary/Foundation/Network/KTNSNetUtilities.h"

namespace {
QString endingInDot(const QString &name) {
    return name.endsWith(u'.') ? name : name + u'.';
}

Error serviceError(int code) {
    return code ? Error(KTNSNetServiceErrorDomain, code) : Error();
}
} // namespace

void KTNSNetService::init(const QString &domain, const QString &type, const QString &name, int port) {
    m_service = {name, type, domain};
    m_port = port;
}

QString KTNSNetService::hostName() const {
    const std::lock_guard lock(monitor());
    return m_hostName;
}

int KTNSNetService::port() const {
    const std::lock_guard lock(monitor());
    return m_port;
}

QList<KTNSSocketAddress> KTNSNetService::addresses() const {
    const std::lock_guard lock(monitor());
    return m_addresses;
}

void KTNSNetService::resolveWithTimeout(double seconds, const Completion &completion) {
    KTNSNetUtilities::setHasAccessedLocalNetwork(true);
    const std::lock_guard lock(monitor());
    if (m_completion)
        MainLoop::shared().post(
            [abandoned = std::exchange(m_completion, nullptr)] { abandoned(nullptr, {}); });
    m_completion = completion;
    m_task = locateLocalService(
        m_service, whileAlive(this, [](KTNSNetService &self, int code, const LocalServicePlace &place) {
            {
                const std::lock_guard lock(self.monitor());
                if (code == 0) {
                    self.m_hostName = place.host;
                    self.m_port = place.port;
                    self.m_addresses.clear();
                    for (const QByteArray &address : place.addresses)
                        self.m_addresses.append(KTNSSocketAddress(address));
                }
            }
            self.finish(serviceError(code));
        }));
    m_timeout = {};
    if (seconds > 0)
        m_timeout = MainLoop::shared().after(seconds, whileAlive(this, [](KTNSNetService &self) {
            self.finish(serviceError(LocalServiceError::TimedOut));
        }));
}

void KTNSNetService::cancel() {
    const std::lock_guard lock(monitor());
    m_completion = nullptr;
    m_task = nullptr;
    m_timeout = {};
}

void KTNSNetService::finish(const Error &error) {
    Completion completion;
    {
        const std::lock_guard lock(monitor());
        completion = std::exchange(m_completion, nullptr);
        cancel();
    }
    if (completion)
        completion(error ? nullptr : sharedFrom(this), error);
}

void KTNSNetServiceBrowser::init(const QString &type, const QString &domain) {
    m_type = endingInDot(type);
    m_domain = domain.isEmpty() ? domain : endingInDot(domain);
}

void KTNSNetServiceBrowser::search(const FindHandler &didFindHandler, const LoseHandler &didLoseHandler) {
    if (m_task)
        return stop(serviceError(LocalServiceError::Unknown));
    m_didFindHandler = didFindHandler;
    m_didLoseHandler = didLoseHandler;
    KTNSNetUtilities::setHasAccessedLocalNetwork(true);
    const auto serviceOf = [](const LocalService &found) {
        return make<KTNSNetService>(found.domain, found.type, found.name);
    };
    m_task = searchLocalServices(m_type, m_domain,
        {.found = whileAlive(this,
             [serviceOf](KTNSNetServiceBrowser &self, const LocalService &found) {
                 // The handler may end the search.
                 if (const FindHandler handler = self.m_didFindHandler)
                     handler(serviceOf(found), {});
             }),
            .lost = whileAlive(this,
                [serviceOf](KTNSNetServiceBrowser &self, const LocalService &lost) {
                    if (const LoseHandler handler = self.m_didLoseHandler)
                        handler(serviceOf(lost));
                }),
            .failed = whileAlive(
                this, [](KTNSNetServiceBrowser &self, int code) { self.stop(serviceError(code)); })});
}

void KTNSNetServiceBrowser::stop(const Error &error) {
    m_task = nullptr;
    const FindHandler didFindHandler = std::exchange(m_didFindHandler, nullptr);
    m_didLoseHandler = nullptr;
    if (error && didFindHandler)
        didFindHandler(nullptr, error);
}
