#pragma once

#include "InHouseLibrary/Server/ChunkDecoder.h"
#include "InHouseLibrary/Server/KTNSData64.h"
#include "InHouseLibrary/Server/KTNSHTTPRequest.h"
#include "Platform/Network/ServerSocket.h"

#include <atomic>

/// Serves the requests of a connection. Called on the connection's thread, one call after the other; those of
/// different connections come at the same time.
class KTNSHTTPConnectionDelegate {
public:
    using Connection = std::shared_ptr<KTNSHTTPConnection>;
    using Request = KTNSHTTPRequest::Pointer;

    virtual ~KTNSHTTPConnectionDelegate() = default;
    /// With the body as far as it has come.
    virtual void connectionDidReceiveRequest(const Connection &connection, const Request &request) = 0;
    /// With the next piece of its body. Not for requests that have been answered.
    virtual void connectionDidContinueRequest(const Connection &connection, const Request &request) = 0;
    /// False for an answer that isn't to be sent.
    virtual bool connectionShouldReplyRequest(
        const Connection &connection, const Request &request, int code, quint64 bodyLength) = 0;
    /// Last. The error is empty when the client hung up.
    virtual void connectionDidClose(const Connection &connection, const Error &error) = 0;
};

/// One client of the HTTP server. Its requests are handled in order, on a thread of its own: nothing is read
/// while a handler is at work, so a fast client fills no memory. One that stays silent is hung up on.
class KTNSHTTPConnection : public Object {
public:
    void init(
        std::shared_ptr<ServerSocket> socket, const std::shared_ptr<KTNSHTTPConnectionDelegate> &delegate);
    ~KTNSHTTPConnection() override;

    /// Begins to serve. The connection lives until it is closed.
    void open();
    /// From any thread. An answer that is being sent is cut off.
    void close() { closeWithError({}); }
    /// Of the device, or its network.
    QByteArray clientAddress() const { return m_socket->clientAddress(); }
    void closeWithError(const Error &error);
    /// After the current request.
    void closeAfterWriting() { m_closesAfterRequest = true; }
    bool isClosed() const { return m_isClosed; }
    /// The first one.
    Error error() const;

    // Answers to the current request, for its handler. They return when everything has been sent, and say
    // whether it was. The length of the body, the date and what becomes of the connection are filled in. The
    // answer to HEAD ends before its body.
    bool replyWithStatusCode(
        int code, const HttpHeaders &headers = {}, const KTNSData64 &body = KTNSData64::data());
    bool replyWithStatusCode(int code, const QString &message);
    bool replyWithData(const QByteArray &data, const QString &mimeType);

private:
    void serve();
    bool serveRequest();
    QByteArray readHead();
    bool readMore(const QDeadlineTimer &deadline, bool isIdle = false);
    void serveBody(const KTNSHTTPRequest::Pointer &request);
    bool readBody(const KTNSHTTPRequest::Pointer &request, qsizetype wanted);
    void takeBody(const KTNSHTTPRequest::Pointer &request, QByteArray &body);
    bool sendBody(QByteArray head, const KTNSData64 &body);
    void refuse(int code);

    std::shared_ptr<ServerSocket> m_socket;
    std::weak_ptr<KTNSHTTPConnectionDelegate> m_delegate;
    /// What was read and not used yet.
    QByteArray m_input;
    KTNSHTTPRequest::Pointer m_request;
    ChunkDecoder m_chunks;
    /// What is still to come of a body whose length is known.
    quint64 m_bodyLeft = 0;
    bool m_hasServed = false;
    /// Guarded by the monitor.
    Error m_firstError;
    std::atomic<bool> m_isClosed = true, m_closesAfterRequest = false;
};
