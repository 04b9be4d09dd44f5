/*
 * Takes accepted sockets through their life: each becomes a listed connection, its requests are
 * checked and handed to the subclass, and it leaves the list when it closes. Every step of a
 * request runs inside serve(), which turns work away while the server is disabled and catches
 * exceptions. The first step goes through admit(), whose checks run in a fixed order; later pieces
 * of a body skip them. The connection list and the discovery settings are touched under the
 * monitor, while delegates are called outside it.
 */
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Server/KTNSHTTPServer.h"
#include "InHouseLibrary/Usage/CrashReports.h"
#include "Platform/Network/NetworkRoute.h"

#include <QSysInfo>

#include <arpa/inet.h>
#include <cerrno>

namespace {
const void *address(const std::shared_ptr<KTNSHTTPConnection> &connection) {
    return connection.get();
}

/// "here" for "here.local".
QString firstLabel(const QString &hostName) {
    return hostName.section(u'.', 0, 0);
}

bool isAddress(const QString &host) {
    // Has room for either result of inet_pton(), 4 bytes for IPv4 or 16 for IPv6. Only the success
    // is used.
    in6_addr address;
    const QByteArray text = host.toLatin1();
    return inet_pton(AF_INET, text.constData(), &address) == 1 ||
           inet_pton(AF_INET6, text.constData(), &address) == 1;
}
} // namespace

// Connections

void KTNSHTTPServer::accept(const std::shared_ptr<ServerSocket> &socket) {
    const auto connection = make<KTNSHTTPConnection>(socket, sharedFrom(this));
    const auto delegate = this->delegate();
    if (delegate && !delegate->serverShouldAcceptConnection(sharedFrom(this), connection))
        return;
    {
        const std::lock_guard lock(monitor());
        // Listed before open(), so that a connection that closes at once is already there for
        // connectionDidClose() to remove.
        m_connections.append(connection);
        logger()->info(
            "-------- New connection %p (%lu) --------", address(connection), m_connections.size());
    }
    connection->open();
}

void KTNSHTTPServer::connectionDidClose(const Connection &connection, const Error &error) {
    if (error)
        logger()->error("Connection error (%p): %@", address(connection), error.localizedDescription());
    {
        const std::lock_guard lock(monitor());
        m_connections.removeOne(connection);
        logger()->info(
            "-------- Connection closed %p (%lu) --------", address(connection), m_connections.size());
    }
    if (const auto delegate = this->delegate())
        delegate->serverConnectionDidClose(sharedFrom(this), connection, error);
}

// Requests

void KTNSHTTPServer::connectionDidReceiveRequest(const Connection &connection, const Request &request) {
    serve(connection, request, [&] { admit(connection, request); });
}

void KTNSHTTPServer::connectionDidContinueRequest(const Connection &connection, const Request &request) {
    serve(connection, request, [&] {
        // A continuable method was already started by admit() and gets its next piece. Any other
        // was put off there until its body was complete, and so starts only now.
        if (continuableHTTPMethods().contains(request->method().toUpper()))
            continueProcessingRequest(request, connection);
        else
            startProcessingRequest(request, connection);
    });
}

/// Does one step of a request. What goes wrong in it ends the request, and nothing else.
void KTNSHTTPServer::serve(
    const Connection &connection, const Request &request, const std::function<void()> &work) {
    if (!isEnabled()) {
        report(NotEnabled);
        return connection->close();
    }
    try {
        work();
    } catch (const Exception &exception) {
        KT_sendReportForException(exception);
        // A request gets one answer. If it has one already, a 500 can't follow it, and closing is
        // the way left to end it.
        if (request->isAnswered())
            connection->close();
        else
            connection->replyWithStatusCode(500, u"Internal Server Error"_s);
    }
}

void KTNSHTTPServer::admit(const Connection &connection, const Request &request) {
    if (const auto delegate = this->delegate();
        delegate && !delegate->serverShouldProcessRequest(sharedFrom(this), connection, request))
        // Nor is the rest of its body anybody's.
        return connection->close();
    logger()->debug("%p: ---- Received %@ %@ ----", address(connection), request->method(), request->url());
    QString discoveryFileName, discoveryOrigin;
    {
        const std::lock_guard lock(monitor());
        discoveryFileName = m_discoveryFileName;
        discoveryOrigin = m_discoveryOrigin;
    }
    // Answered ahead of the checks below, since the page that loads this script has another origin
    // and may not know the password. The name is compared with a "/" before it: "find.js" answers
    // "/find.js".
    if (!discoveryFileName.isEmpty() && request->url().path() == u'/' + discoveryFileName) {
        HttpHeaders headers;
        headers.set(u"Content-Type"_s, u"text/javascript; charset=utf-8"_s);
        if (isHTTPS() && !discoveryOrigin.isEmpty())
            headers.set(u"Access-Control-Allow-Origin"_s, discoveryOrigin);
        connection->replyWithStatusCode(
            200, headers, KTNSData64::dataWithData(discoveryFileContent().toUtf8()));
        return;
    }
    if (!isFromOwnPage(request) || !isAskedByOwnName(request)) {
        connection->replyWithStatusCode(403);
        return;
    }
    // Any wait but zero ends here, before the password is looked at, so even the right one is
    // refused until the seconds are over.
    if (const int seconds = m_authenticationManager->secondsUntilNextLogin(request)) {
        HttpHeaders headers;
        headers.set(u"Retry-After"_s, QString::number(seconds));
        headers.set(u"Content-Type"_s, u"text/plain; charset=utf-8"_s);
        connection->replyWithStatusCode(429, headers,
            KTNSData64::dataWithData(format(localizedText(u"Serving-WrongLogins"_s), seconds).toUtf8()));
        return;
    }
    if (!m_authenticationManager->isValidAuthenticationForRequest(request)) {
        logger()->info("%p: Authentication failed", address(connection));
        report(AuthenticationFailed);
        return m_authenticationManager->replyUnauthorizedRequest(request);
    }
    const QString method = request->method().toUpper();
    // A method that isn't continuable waits for its whole body and is then started by
    // connectionDidContinueRequest(). With the body complete, or with a continuable method, it
    // starts here.
    if (!allowedHTTPMethodsForRequest(request).contains(method))
        replyMethodNotAllowed(request, connection);
    else if (request->isBodyComplete() || continuableHTTPMethods().contains(method))
        startProcessingRequest(request, connection);
    else
        request->setWaitsForFullBody(true);
}

/// Any page that a neighbour visits can send a form here. Its browser tells whose page it was.
bool KTNSHTTPServer::isFromOwnPage(const Request &request) const {
    const QString origin = request->valueForHeaderName(u"Origin"_s);
    if (origin.isNull() || request->method().compare(u"POST", Qt::CaseInsensitive) != 0)
        return true;
    const QString own = (isHTTPS() ? u"https://"_s : u"http://"_s) + request->valueForHeaderName(u"Host"_s);
    const Url ownUrl = Url::fromString(own), originUrl = Url::fromString(origin);
    // The origin has to match the scheme and Host by which the server was asked. An Origin of
    // "null", which browsers send when they won't name the page, has no host and so fails.
    return ownUrl && originUrl && !originUrl.host().isEmpty() && isSameServer(ownUrl, originUrl);
}

/// A page elsewhere can give this device's address to a name of its own, and then read what it answers under
/// that name. It doesn't have the password, though.
bool KTNSHTTPServer::isAskedByOwnName(const Request &request) const {
    // With a password in use the login does the guarding, and the name by which the server is
    // asked doesn't matter.
    if (m_authenticationManager->usesDigestAuthentication() ||
        m_authenticationManager->usesBasicAuthentication())
        return true;
    const QString field = request->valueForHeaderName(u"Host"_s);
    if (field.isNull())
        return true;
    const QString host = Url::fromString(u"http://"_s + field).host();
    // Another page's own name is neither an address nor localhost, so these pass. The section
    // drops an IPv6 zone, the part from "%" on, which inet_pton() doesn't take.
    if (isAddress(host.section(u'%', 0, 0)) || host.compare(u"localhost", Qt::CaseInsensitive) == 0)
        return true;
    const QString name = firstLabel(host);
    const bool isOwnName = name.compare(firstLabel(QSysInfo::machineHostName()), Qt::CaseInsensitive) == 0 ||
                           name.compare(firstLabel(hostName()), Qt::CaseInsensitive) == 0;
    // For "Here.local." the name is "Here" and the domain "local.", which loses its last dot and
    // passes as "local".
    QString domain = host.section(u'.', 1);
    if (domain.endsWith(u'.'))
        domain.chop(1);
    // The server's host name may be empty, and its first label would then equal an empty name; the
    // test for emptiness keeps that from passing.
    return !name.isEmpty() && isOwnName &&
           (domain.isEmpty() || domain.compare(u"local", Qt::CaseInsensitive) == 0 ||
               searchDomains().contains(domain, Qt::CaseInsensitive));
}

void KTNSHTTPServer::replyMethodNotAllowed(const Request &request, const Connection &connection) {
    HttpHeaders headers;
    headers.set(u"Allow"_s, allowedHTTPMethodsForRequest(request).join(u", "_s));
    connection->replyWithStatusCode(405, headers);
}

// Only writes to the log: a second answer is noted there, and every answer is let through.
bool KTNSHTTPServer::connectionShouldReplyRequest(
    const Connection &connection, const Request &request, int code, quint64 bodyLength) {
    if (request->isAnswered())
        logger()->debug("%p: ---- Warning: replying more than once (old code: %lu new code: %lu) ----",
            address(connection), request->repliedWithCode(), code);
    logger()->debug("%p: ---- Sending %lu (%lu bytes) ----", address(connection), code, bodyLength);
    return true;
}

// Texts

QString KTNSHTTPServer::discoveryFileContent() const {
    // Runs in the page that loaded it, which must define idTimer and
    // startConnectionForIPAndPort().
    return format(
        "clearInterval(idTimer);startConnectionForIPAndPort('%@',%d);", preferredIPAddressString(), port());
}

QString KTNSHTTPServer::connectionDescriptionString() const {
    const auto text = [](const char *name) {
        return localizedText(u"Label-WirelessDrive-"_s + QString::fromLatin1(name));
    };
    const QString address = preferredIPAddressString();
    switch (state()) {
    case Stopped:
    case Suspended:
        return text("Stopped");
    case Starting:
        return text("Starting");
    case Running:
    case Failed:
        break;
    }
    // The order decides what the user reads: being disabled comes first, then the missing network,
    // and a failure is told only when there is an address.
    if (state() == Running && !isEnabled())
        return text("Disabled");
    if (address.isNull())
        return text("NoLocalNetwork");
    if (state() == Failed && failureError().is(PosixErrorDomain, EADDRINUSE))
        return format(text("PortInUse"), port());
    if (state() == Failed)
        return format(text("Error~error"), failureError().localizedDescription());
    const bool isSecure = isHTTPS();
    const quint16 port = this->port();
    // HTTPS goes by host name where one is known, because an automatic identity belongs to the
    // name. The usual port is left out, 443 for HTTPS and 80 for HTTP, whereas 8080 ends as
    // ":8080".
    return format("%@://%@%@", isSecure ? "https" : "http",
        isSecure && !hostName().isNull() ? hostName() : address,
        port == (isSecure ? 443 : 80) ? QString() : format(":%d", port));
}
