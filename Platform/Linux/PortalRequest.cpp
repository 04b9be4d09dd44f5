#include "Platform/Linux/PortalRequest.h"

#include "Platform/Linux/DBusSignal.h"

#include <QDBusMessage>
#include <QDBusServiceWatcher>
#include <QGuiApplication>
#include <QUuid>
#include <QWindow>

namespace {
const QString portal = QStringLiteral("org.freedesktop.portal.Desktop");
const QString portalPath = QStringLiteral("/org/freedesktop/portal/desktop");

QString fullName(const QString &interface) {
    return QStringLiteral("org.freedesktop.portal.") + interface;
}

QList<PortalRequest *> &openRequests() {
    static QList<PortalRequest *> requests;
    return requests;
}

/// As the portal names the window in front of which its dialog stands. Wayland gives a window no such name.
QString windowName() {
    const auto *window = QGuiApplication::focusWindow();
    return window && QGuiApplication::platformName() == QLatin1String("xcb")
               ? QStringLiteral("x11:") + QString::number(window->winId(), 16)
               : QString();
}
} // namespace

PortalRequest::PortalRequest(const QString &path, Answer answer)
    : m_path(path)
    , m_answer(std::move(answer))
    , m_watcher(new QDBusServiceWatcher(
          portal, QDBusConnection::sessionBus(), QDBusServiceWatcher::WatchForUnregistration, this)) {
    connect(m_watcher, &QDBusServiceWatcher::serviceUnregistered, this,
        [this] { finish(Error::cocoa(CocoaError::ServiceInterrupted)); });
}

void PortalRequest::send(const QString &interface, const QString &method, const QVariantList &arguments,
    const QVariantMap &options, Answer answer) {
    auto bus = QDBusConnection::sessionBus();
    const QString token = QStringLiteral("sonvera") + QUuid::createUuid().toString(QUuid::Id128);
    const QString path = portalPath + QStringLiteral("/request/") +
                         bus.baseService().mid(1).replace(u'.', u'_') + u'/' + token;
    auto *request = new PortalRequest(path, std::move(answer));
    openRequests() << request;
    // The answer may come before that of the call.
    bus.connect({}, path, fullName(QStringLiteral("Request")), QStringLiteral("Response"), request,
        SLOT(respond(uint, QVariantMap)));
    QVariantMap allOptions = options;
    allOptions.insert(QStringLiteral("handle_token"), token);
    sendDBus(bus, portal, portalPath, fullName(interface), method,
        QVariantList{windowName()} + arguments + QVariantList{allOptions},
        [request = QPointer(request)](const QDBusMessage &reply) {
            if (!request || reply.type() == QDBusMessage::ReplyMessage)
                return;
            const bool isRefused = reply.errorName().endsWith(QLatin1String(".InvalidArgument"));
            request->finish(isRefused ? Error::posix(EINVAL) : Error::cocoa(CocoaError::FeatureUnsupported));
        });
}

void PortalRequest::ask(const QString &interface, std::function<void(bool)> answer) {
    callDBus(QDBusConnection::sessionBus(), portal, portalPath,
        QStringLiteral("org.freedesktop.DBus.Properties"), QStringLiteral("Get"),
        {fullName(interface), QStringLiteral("version")},
        [answer](const QVariant &version) { answer(version.isValid()); });
}

void PortalRequest::respond(uint response, const QVariantMap &) {
    constexpr uint done = 0, cancelled = 1;
    finish(response == done ? Error()
                            : Error::cocoa(response == cancelled ? CocoaError::UserCancelled
                                                                 : CocoaError::FeatureUnsupported));
}

void PortalRequest::finish(const Error &error) {
    if (const auto answer = std::exchange(m_answer, nullptr)) {
        openRequests().removeOne(this);
        deleteLater();
        answer(error);
    }
}

void PortalRequest::cancelAll() {
    const auto requests = openRequests();
    for (PortalRequest *request : requests) {
        // The portal answers no more then.
        callDBus(QDBusConnection::sessionBus(), portal, request->m_path, fullName(QStringLiteral("Request")),
            QStringLiteral("Close"), {});
        request->finish(Error::cocoa(CocoaError::UserCancelled));
    }
}
