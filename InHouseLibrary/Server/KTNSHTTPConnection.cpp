#include "InHouseLibrary/Server/KTNSHTTPConnection.h"

#include "InHouseLibrary/Foundation/Network/KTUINetworkActivityManager.h"
#include "Platform/Formats/HttpDate.h"
#include "Platform/Kernel/ThreadPool.h"

#include <QScopeGuard>

#include <algorithm>
#include <array>

namespace {
constexpr qsizetype longestHead = 64 * 1024;
// There is room for only so many clients. One that was sent away between two requests just connects anew.
constexpr std::chrono::seconds patienceForHead(30), patienceBetweenRequests(60);
/// For the next bytes of a body, which a network drive sends as its user's program writes them.
constexpr std::chrono::minutes patienceInBody(10);
/// What fits into memory before anybody has looked at it. As a tree of XML it takes a hundred times the room.
constexpr qsizetype longestFullBody = 64 * 1024;
/// Handlers get pieces of this size at least, apart from the first and the last one.
constexpr qsizetype smallestPiece = 100'000;
constexpr quint64 replyPiece = 0x50000;

const char *reasonPhrase(int code) {
    switch (code) {
    case 200:
        return "OK";
    case 201:
        return "Created";
    case 204:
        return "No Content";
    case 206:
        return "Partial Content";
    case 207:
        return "Multi-Status";
    case 303:
        return "See Other";
    case 304:
        return "Not Modified";
    case 400:
        return "Bad Request";
    case 401:
        return "Unauthorized";
    case 403:
        return "Forbidden";
    case 404:
        return "Not Found";
    case 405:
        return "Method Not Allowed";
    case 409:
        return "Conflict";
    case 412:
        return "Precondition Failed";
    case 413:
        return "Content Too Large";
    case 415:
        return "Unsupported Media Type";
    case 416:
        return "Range Not Satisfiable";
    case 423:
        return "Locked";
    case 429:
        return "Too Many Requests";
    case 431:
        return "Request Header Fields Too Large";
    case 500:
        return "Internal Server Error";
    case 501:
        return "Not Implemented";
    case 503:
        return "Service Unavailable";
    case 507:
        return "Insufficient Storage";
    default:
        return "Unknown";
    }
}

/// Behind the empty line that ends a head; -1 while there is none.
qsizetype endOfHead(const QByteArray &input, qsizetype from) {
    for (qsizetype line = input.indexOf('\n', from); line >= 0; line = input.indexOf('\n', line + 1)) {
        const QByteArrayView next = QByteArrayView(input).sliced(line + 1);
        if (next.startsWith('\n'))
            return line + 2;
        if (next.startsWith("\r\n"))
            return line + 3;
    }
    return -1;
}

void appendField(QByteArray &head, const QString &name, const QString &value) {
    // A line break would begin another field.
    head += name.toUtf8() + ": " + value.toUtf8().replace('\r', ' ').replace('\n', ' ') + "\r\n";
}
} // namespace

void KTNSHTTPConnection::init(
    std::shared_ptr<ServerSocket> socket, const std::shared_ptr<KTNSHTTPConnectionDelegate> &delegate) {
    m_socket = std::move(socket);
    m_delegate = delegate;
}

KTNSHTTPConnection::~KTNSHTTPConnection() = default;

void KTNSHTTPConnection::open() {
    m_isClosed = false;
    ThreadPool::shared().run([self = sharedFrom(this)] { self->serve(); });
}

void KTNSHTTPConnection::closeWithError(const Error &error) {
    {
        const std::lock_guard lock(monitor());
        const bool isUsual = error.is(PosixErrorDomain, ECONNRESET) || error.is(PosixErrorDomain, EPIPE);
        if (!m_firstError && !isUsual && !m_isClosed)
            m_firstError = error;
    }
    if (!m_isClosed.exchange(true))
        m_socket->disconnect();
}

Error KTNSHTTPConnection::error() const {
    const std::lock_guard lock(monitor());
    return m_firstError;
}

void KTNSHTTPConnection::serve() {
    while (serveRequest())
        m_hasServed = true;
    m_request = nullptr;
    if (!m_isClosed)
        m_socket->finish();
    m_isClosed = true;
    if (const auto delegate = m_delegate.lock())
        delegate->connectionDidClose(sharedFrom(this), error());
}

/// False when there is no next one.
bool KTNSHTTPConnection::serveRequest() {
    m_request = nullptr;
    const QByteArray head = readHead();
    const KTNSHTTPRequest::Pointer request =
        head.isNull() ? nullptr : KTNSHTTPRequest::fromHead(head, sharedFrom(this));
    const auto delegate = m_delegate.lock();
    if (!request || !delegate)
        return false;
    m_request = request;
    // The device doesn't fall asleep meanwhile.
    const auto &activities = KTUINetworkActivityManager::sharedNetworkActivityManager();
    activities->activityDidStart(sharedFrom(this));
    const auto end = qScopeGuard([&] { activities->activityDidStop(this); });
    if (request->refusal()) {
        refuse(request->refusal());
        return false;
    }
    m_chunks = {};
    m_bodyLeft = request->bodyLength();
    QByteArray body;
    takeBody(request, body);
    request->setBodyData(body);
    delegate->connectionDidReceiveRequest(sharedFrom(this), request);
    if (!request->isBodyComplete())
        serveBody(request);
    return request->isBodyComplete() && !request->closesConnection() && !m_closesAfterRequest && !m_isClosed;
}

void KTNSHTTPConnection::serveBody(const KTNSHTTPRequest::Pointer &request) {
    if (request->expectsContinue()) {
        // Whether the client still sends the body of a request that was refused, nobody knows.
        if (request->isAnswered())
            return;
        static const QByteArray goOn("HTTP/1.1 100 Continue\r\n\r\n");
        request->setExpectsContinue(false);
        m_socket->write(goOn.constData(), size_t(goOn.size()));
    }
    while (!request->isBodyComplete() && !m_isClosed) {
        const bool isWanted = !request->isAnswered(), isWhole = isWanted && request->waitsForFullBody();
        if (!isWhole)
            request->setBodyData({});
        if (!readBody(request, isWhole ? longestFullBody + 1 : smallestPiece))
            return;
        if (isWhole && request->bodyData().size() > longestFullBody)
            return refuse(413);
        if (const auto delegate = m_delegate.lock(); delegate && isWanted)
            delegate->connectionDidContinueRequest(sharedFrom(this), request);
    }
}

/// Adds to the request's body until it has so many bytes or is complete. False when the client has gone.
bool KTNSHTTPConnection::readBody(const KTNSHTTPRequest::Pointer &request, qsizetype wanted) {
    QByteArray body = request->bodyData();
    request->setBodyData({});
    // The body of a refused request is only in the way of the next one.
    const std::chrono::seconds patience = request->isAnswered() ? patienceBetweenRequests : patienceInBody;
    while (body.size() < wanted && !request->isBodyComplete()) {
        if (m_input.isEmpty() && !readMore(QDeadlineTimer(patience)))
            return false;
        takeBody(request, body);
        if (m_isClosed)
            return false;
    }
    request->setBodyData(body);
    return true;
}

/// Moves what has been read of the request's body there. The rest belongs to the next request.
void KTNSHTTPConnection::takeBody(const KTNSHTTPRequest::Pointer &request, QByteArray &body) {
    if (request->isBodyComplete())
        return;
    if (request->isChunked()) {
        const qsizetype used = m_chunks.decode(m_input, body);
        if (used < 0)
            return closeWithError(Error::url(UrlError::CannotDecodeContentData));
        m_input.remove(0, used);
        request->setBodyComplete(m_chunks.isFinished());
        return;
    }
    const qsizetype size = qsizetype(std::min(m_bodyLeft, quint64(m_input.size())));
    if (body.isEmpty() && size == m_input.size()) {
        body = std::exchange(m_input, {});
    } else {
        body.append(m_input.constData(), size);
        m_input.remove(0, size);
    }
    m_bodyLeft -= quint64(size);
    request->setBodyComplete(m_bodyLeft == 0);
}

/// With the empty line at its end; null when none comes.
QByteArray KTNSHTTPConnection::readHead() {
    if (m_hasServed && m_input.isEmpty() && !readMore(QDeadlineTimer(patienceBetweenRequests), true))
        return {};
    const QDeadlineTimer deadline(patienceForHead);
    for (qsizetype searched = 0;;) {
        // Some clients send an empty line behind a body.
        while (searched == 0 && (m_input.startsWith('\r') || m_input.startsWith('\n')))
            m_input.remove(0, 1);
        if (const qsizetype end = endOfHead(m_input, std::max<qsizetype>(searched - 3, 0)); end >= 0) {
            if (end > longestHead)
                break;
            const QByteArray head = m_input.left(end);
            m_input.remove(0, end);
            return head;
        }
        if (m_input.size() > longestHead)
            break;
        searched = m_input.size();
        if (!readMore(deadline))
            return {};
    }
    refuse(431);
    return {};
}

/// False when the client has gone, or is too slow, which is no failure of one that owes nothing.
bool KTNSHTTPConnection::readMore(const QDeadlineTimer &deadline, bool isIdle) {
    std::array<char, 128 * 1024> buffer;
    Error error;
    const std::optional<size_t> size = m_socket->read(buffer.data(), buffer.size(), deadline, &error);
    if (!size && !(isIdle && error.is(PosixErrorDomain, ETIMEDOUT)))
        closeWithError(error);
    if (!size || *size == 0)
        return false;
    m_input.append(buffer.data(), qsizetype(*size));
    return true;
}

void KTNSHTTPConnection::refuse(int code) {
    m_closesAfterRequest = true;
    replyWithStatusCode(code, QString::fromLatin1(reasonPhrase(code)));
}

bool KTNSHTTPConnection::replyWithStatusCode(int code, const QString &message) {
    return replyWithStatusCode(code, {}, KTNSData64::dataWithData(message.toUtf8()));
}

bool KTNSHTTPConnection::replyWithData(const QByteArray &data, const QString &mimeType) {
    HttpHeaders headers;
    headers.set(u"Content-Type"_s, mimeType);
    return replyWithStatusCode(200, headers, KTNSData64::dataWithData(data));
}

bool KTNSHTTPConnection::replyWithStatusCode(int code, const HttpHeaders &headers, const KTNSData64 &body) {
    if (m_isClosed)
        return false;
    const KTNSHTTPRequest::Pointer request = m_request;
    if (request) {
        const auto delegate = m_delegate.lock();
        if (!delegate ||
            !delegate->connectionShouldReplyRequest(sharedFrom(this), request, code, body.length()))
            return false;
        request->setRepliedWithCode(code);
        if (request->closesConnection() || request->expectsContinue())
            m_closesAfterRequest = true;
    }
    QByteArray head = "HTTP/1.1 " + QByteArray::number(code) + ' ' + reasonPhrase(code) + "\r\n";
    head.reserve(512);
    appendField(head, u"Date"_s, httpDateText(Date::now()));
    // These two codes tell by themselves that no body follows.
    const bool hasBody = code != 204 && code != 304;
    if (hasBody)
        appendField(head, u"Content-Length"_s, QString::number(body.length()));
    if (!headers.contains(u"Connection"_s))
        appendField(head, u"Connection"_s, m_closesAfterRequest ? u"close"_s : u"Keep-Alive"_s);
    for (const auto &[name, value] : headers)
        appendField(head, name, value);
    head += "\r\n";
    const bool sendsBody =
        hasBody && (!request || request->method().compare(u"HEAD", Qt::CaseInsensitive) != 0);
    return sendBody(head, sendsBody ? body : KTNSData64::data());
}

bool KTNSHTTPConnection::sendBody(QByteArray head, const KTNSData64 &body) {
    for (quint64 sent = 0; !m_isClosed;) {
        const quint64 size = std::min(replyPiece, body.length() - sent);
        const qsizetype headSize = head.size();
        head.resize(headSize + qsizetype(size));
        // A file that has changed meanwhile arrives as what it is: cut off, and not as a whole one.
        if (!body.getBytes(head.data() + headSize, {sent, size}) ||
            (sent + size == body.length() && body.hasChanged())) {
            closeWithError(Error::cocoa(CocoaError::FileReadCorruptFile));
            return false;
        }
        Error error;
        if (!m_socket->write(head.constData(), size_t(head.size()), &error)) {
            closeWithError(error);
            return false;
        }
        sent += size;
        if (sent == body.length())
            return true;
        head.resize(0);
    }
    return false;
}
