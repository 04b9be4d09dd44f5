/*
 * Sends calls to the desktop portal and turns their outcome into one Error for the caller. send
 * creates a request object, listens for its Response signal and then makes the call. The signal,
 * an error reply, the loss of the service and cancelAll all end in finish, which answers once and
 * deletes the object. The list of open requests serves cancelAll.
 */
#include "Platform/Linux/PortalRequest.h"

#include "Platform/Linux/DBusSignal.h"

#include <QDBusMessage>
#include <QDBusServiceWatcher>
#include <QGuiApplication>
#include <QUuid>
#include <QWindow>

namespace {
const QString portal = u"org.freedesktop.portal.Desktop"_s;
const QString portalPath = u"/org/freedesktop/portal/desktop"_s;

QString fullName(const QString &interface) {
    return u"org.freedesktop.portal."_s + interface;
}

QList<PortalRequest *> &openRequests() {
    static QList<PortalRequest *> requests;
    return requests;
}

/// As the portal names the window in front of which its dialog stands. Wayland gives a window no such name.
QString windowName() {
    const auto *window = QGuiApplication::focusWindow();
    return window && QGuiApplication::platformName() == QLatin1String("xcb")
               ? u"x11:"_s + QString::number(window->winId(), 16)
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
    const QString token = u"sonvera"_s + QUuid::createUuid().toString(QUuid::Id128);
    // The portal derives the same path from the caller's bus name and the token, so it's known
    // before the call: the name :1.42 gives /org/freedesktop/portal/desktop/request/1_42/ and the
    // token.
    const QString path =
        portalPath + u"/request/"_s + bus.baseService().mid(1).replace(u'.', u'_') + u'/' + token;
    auto *request = new PortalRequest(path, std::move(answer));
    openRequests() << request;
    // The answer may come before that of the call.
    bus.connect({}, path, fullName(u"Request"_s), u"Response"_s, request, SLOT(respond(uint, QVariantMap)));
    QVariantMap allOptions = options;
    allOptions.insert(u"handle_token"_s, token);
    sendDBus(bus, portal, portalPath, fullName(interface), method,
        QVariantList{windowName()} + arguments + QVariantList{allOptions},
        [request = QPointer(request)](const QDBusMessage &reply) {
            // A normal reply only means that the portal has taken the request up; the user's
            // answer follows as a Response. The request may be finished and deleted by now, hence
            // the QPointer.
            if (!request || reply.type() == QDBusMessage::ReplyMessage)
                return;
            const bool isRefused = reply.errorName().endsWith(QLatin1String(".InvalidArgument"));
            request->finish(isRefused ? Error::posix(EINVAL) : Error::cocoa(CocoaError::FeatureUnsupported));
        });
}

void PortalRequest::ask(const QString &interface, std::function<void(bool)> answer) {
    // Reads the interface's version property; one without a version to read counts as missing.
    callDBus(QDBusConnection::sessionBus(), portal, portalPath, u"org.freedesktop.DBus.Properties"_s,
        u"Get"_s, {fullName(interface), u"version"_s},
        [answer](const QVariant &version) { answer(version.isValid()); });
}

void PortalRequest::respond(uint response, const QVariantMap &) {
    constexpr uint done = 0, cancelled = 1;
    finish(response == done ? Error()
                            : Error::cocoa(response == cancelled ? CocoaError::UserCancelled
                                                                 : CocoaError::FeatureUnsupported));
}

void PortalRequest::finish(const Error &error) {
    // Whichever outcome comes first takes the answer out, and later ones find it empty.
    // deleteLater, because this may run inside a slot of the object itself.
    if (const auto answer = std::exchange(m_answer, nullptr)) {
        openRequests().removeOne(this);
        deleteLater();
        answer(error);
    }
}

void PortalRequest::cancelAll() {
    // A copy, since finish takes each request out of the list during the loop.
    const auto requests = openRequests();
    for (PortalRequest *request : requests) {
        // The portal answers no more then.
        callDBus(
            QDBusConnection::sessionBus(), portal, request->m_path, fullName(u"Request"_s), u"Close"_s, {});
        request->finish(Error::cocoa(CocoaError::UserCancelled));
    }
}
