#pragma once

#include "Platform/Kernel/Format.h"
#include "Platform/Network/HttpMessage.h"

class KTNSHTTPConnection;

/// One request to the server. Belongs to the thread of its connection.
///
/// A long body comes in pieces: the same request is then handed over again and again, with the next piece in
/// the place of the last one.
class KTNSHTTPRequest : public Object {
public:
    using Pointer = std::shared_ptr<KTNSHTTPRequest>;

    /// From all that stands before its body. Null for what isn't HTTP.
    static Pointer fromHead(const QByteArray &head, const std::shared_ptr<KTNSHTTPConnection> &connection);

    const QString &method() const { return m_method; }
    /// The path and query, as a relative address.
    const Url &url() const { return m_url; }
    /// What stands in the request line.
    const QString &target() const { return m_target; }
    const HttpHeaders &headers() const { return m_headers; }
    QString valueForHeaderName(const QString &name) const { return m_headers.value(name); }
    /// The path and query of an address as clients write it, whose server doesn't count. Null for one that
    /// names no item, or not the one that it seems to.
    static Url urlWithTarget(QByteArray target);
    /// One parameter of a field like "Authorization"; null when it is missing.
    static QString valueOfParameterName(const QString &name, const QString &fromHeader);
    std::shared_ptr<KTNSHTTPConnection> connection() const { return m_connection.lock(); }
    /// The status of the only answer that it can get, whatever it wants; 0 for a sound request.
    int refusal() const { return m_refusal; }

    /// The body, or the piece of it that has come now.
    const QByteArray &bodyData() const { return m_body; }
    void setBodyData(const QByteArray &body) { m_body = body; }
    bool isBodyComplete() const { return m_isBodyComplete; }
    void setBodyComplete(bool complete) { m_isBodyComplete = complete; }
    /// 0 when it isn't known before its end.
    quint64 bodyLength() const { return m_bodyLength; }
    bool isChunked() const { return m_isChunked; }
    /// The body is handed over only as a whole, if it isn't too long for that.
    bool waitsForFullBody() const { return m_waitsForFullBody; }
    void setWaitsForFullBody(bool waits) { m_waitsForFullBody = waits; }
    /// The client sends its body only when it is told to.
    bool expectsContinue() const { return m_expectsContinue; }
    void setExpectsContinue(bool expects) { m_expectsContinue = expects; }
    bool closesConnection() const { return m_closesConnection; }
    void setClosesConnection(bool closes) { m_closesConnection = closes; }

    /// The status of the last answer; 0 without one.
    int repliedWithCode() const { return m_repliedWithCode; }
    void setRepliedWithCode(int code) { m_repliedWithCode = code; }
    bool isAnswered() const { return m_repliedWithCode >= 200; }

    /// What the handler keeps from one piece to the next. It goes with the request.
    const ObjectPointer &work() const { return m_work; }
    void setWork(const ObjectPointer &work) { m_work = work; }

    QString description() const override;

private:
    void readField(const QByteArray &line);
    void readBodyLength();
    void refuse(int status) { m_refusal = m_refusal ? m_refusal : status; }

    QString m_method, m_target;
    Url m_url;
    HttpHeaders m_headers;
    std::weak_ptr<KTNSHTTPConnection> m_connection;
    int m_refusal = 0;
    QByteArray m_body;
    quint64 m_bodyLength = 0;
    int m_repliedWithCode = 0;
    ObjectPointer m_work;
    bool m_isBodyComplete = true, m_isChunked = false, m_waitsForFullBody = false, m_expectsContinue = false,
         m_closesConnection = false;
};
