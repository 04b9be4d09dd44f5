#pragma once

#include "InHouseLibrary/Foundation/Network/KTNSNetService.h"

/// A web server that announces itself in the local network.
struct LocalWebServer {
    enum class Access {
        Unknown, ///< It is being asked.
        None,    ///< It has no files for anybody.
        Open,
        Password,
    };

    /// As people call the device.
    QString name;
    /// As it stands in the addresses of accounts.
    QString address;
    Access access = Access::Unknown;
    KTNSNetService::Pointer service;
};

/// Finds the web servers of other devices in the local network and asks them for files. For the main thread.
class LocalWebServers : public Object {
public:
    /// The call comes after each change of servers(), until this stops.
    void start(std::function<void()> changed);
    void stop();

    /// By the names of their services.
    const QList<LocalWebServer> &servers() const { return m_servers; }

private:
    void didFind(const KTNSNetService::Pointer &service);
    void didLose(const KTNSNetService::Pointer &service);
    void didResolve(const KTNSNetService::Pointer &service);
    void didAnswer(const KTNSNetService::Pointer &service, LocalWebServer::Access access);

    std::function<void()> m_changed;
    std::shared_ptr<KTNSNetServiceBrowser> m_browser;
    QList<KTNSNetService::Pointer> m_resolving;
    QList<LocalWebServer> m_servers;
};
