#pragma once

#include "InHouseLibrary/Foundation/Network/KTNSSocketAddress.h"
#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Object.h"
#include "Platform/Network/LocalServices.h"

/// With the codes of LocalServiceError.
inline const QString KTNSNetServiceErrorDomain = u"KTNSNetServiceErrorDomain"_s;

/// A service that announces itself in the local network, and where it is. From any thread.
class KTNSNetService : public Object {
public:
    using Pointer = std::shared_ptr<KTNSNetService>;
    /// The service, or null with the error; null without one when another resolve() took its place.
    using Completion = std::function<void(const Pointer &, const Error &)>;

    void init(const QString &domain, const QString &type, const QString &name, int port = -1);

    const QString &domain() const { return m_service.domain; }
    const QString &type() const { return m_service.type; }
    const QString &name() const { return m_service.name; }
    /// Without a "." at its end; null until it is known.
    QString hostName() const;
    /// -1 until it is known.
    int port() const;
    /// Of the host that offers the service, without the port.
    QList<KTNSSocketAddress> addresses() const;

    /// The completion comes once, on the main thread. 0 seconds stand for no limit.
    void resolveWithTimeout(double seconds, const Completion &completion);
    /// The completion doesn't come any more, if called on the main thread.
    void cancel();

private:
    void finish(const Error &error);

    LocalService m_service;
    QString m_hostName;
    int m_port = -1;
    QList<KTNSSocketAddress> m_addresses;
    Completion m_completion;
    LocalServiceTask m_task;
    Timer m_timeout;
};

/// Finds the services of one type. For the main thread, on which its handlers come.
class KTNSNetServiceBrowser : public Object {
public:
    using FindHandler = std::function<void(const KTNSNetService::Pointer &, const Error &)>;
    using LoseHandler = std::function<void(const KTNSNetService::Pointer &)>;

    /// An empty domain is the local one.
    void init(const QString &type, const QString &domain);
    const QString &type() const { return m_type; }
    const QString &domain() const { return m_domain; }

    /// Each service is told once, however many interfaces lead to it; a lost one is another object with the
    /// same name. An error, with a null service, ends the search. So does a second search.
    void search(const FindHandler &didFindHandler, const LoseHandler &didLoseHandler);
    void cancel() { stop({}); }

private:
    void stop(const Error &error);

    QString m_type, m_domain;
    FindHandler m_didFindHandler;
    LoseHandler m_didLoseHandler;
    LocalServiceTask m_task;
};
