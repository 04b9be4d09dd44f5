#pragma once

#include <QByteArray>
#include <QList>
#include <QString>

#include <compare>
#include <functional>
#include <memory>

/// A service that announces itself in the local network: what people call it, its kind, as "_http._tcp", and
/// "local".
struct LocalService {
    QString name, type, domain;

    std::strong_ordering operator<=>(const LocalService &) const = default;
};

/// Why looking for services failed: the codes of DNS service discovery.
namespace LocalServiceError {
enum Code : int {
    Unknown = -65537,
    BadParameter = -65540,
    NotRunning = -65563,
    TimedOut = -65568,
};
}

/// What runs until it goes. Ended on the main thread, none of its calls comes any more.
using LocalServiceTask = std::shared_ptr<void>;

// All talk with the machine's Avahi daemon and return at once. Without a daemon they wait for one; they go on
// when it is started anew. The calls come on the main thread.

/// Announces a service under the machine's name, on one interface or, for a null name, on all. Told are the
/// name by which it can be found, and a null one whenever it no longer can.
[[nodiscard]] LocalServiceTask announceLocalService(const QString &type, quint16 port,
    const QString &interface, std::function<void(const QString &name)> changed);

struct LocalServiceSearch {
    /// Once for each service, however many ways lead to it.
    std::function<void(const LocalService &)> found;
    std::function<void(const LocalService &)> lost;
    /// Last.
    std::function<void(int code)> failed;
};
[[nodiscard]] LocalServiceTask searchLocalServices(
    const QString &type, const QString &domain, LocalServiceSearch calls);

struct LocalServicePlace {
    /// Without a "." at its end.
    QString host;
    quint16 port = 0;
    /// Socket addresses of the host, with port 0.
    QList<QByteArray> addresses;
};
/// Calls once. With the code 0 it was found. It never gives up by itself.
[[nodiscard]] LocalServiceTask locateLocalService(
    const LocalService &service, std::function<void(int code, const LocalServicePlace &)> located);
