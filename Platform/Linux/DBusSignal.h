#pragma once

#include <QDBusConnection>

#include <functional>
#include <memory>

class QDBusMessage;
class QObject;

/// Calls the block when the signal comes: with true, or, where it says a boolean, whenever that changes. Ends
/// with the answer. On the main thread.
std::shared_ptr<QObject> listenToDBusSignal(const QDBusConnection &bus, const QString &service,
    const QString &path, const QString &interface, const QString &signal, bool hasBoolean,
    std::function<void(bool)> block);

/// Calls a method without waiting; the block gets the first value of the answer, or an invalid one on
/// failure.
void callDBus(const QDBusConnection &bus, const QString &service, const QString &path,
    const QString &interface, const QString &method, const QVariantList &arguments,
    std::function<void(const QVariant &)> block = {});

/// The same with the whole answer, which tells a failure from an answer without a value.
void sendDBus(const QDBusConnection &bus, const QString &service, const QString &path,
    const QString &interface, const QString &method, const QVariantList &arguments,
    std::function<void(const QDBusMessage &)> block = {});
