#pragma once

#include "Platform/Kernel/Url.h"

#include <QByteArray>

#include <map>

/// Header fields by name; the case of letters in names makes no difference.
class HttpHeaders {
public:
    QString value(const QString &name) const;
    bool contains(const QString &name) const { return m_fields.count(name) > 0; }
    /// Replaces the field.
    void set(const QString &name, const QString &value);
    /// Adds to the field, as one that comes more than once.
    void append(const QString &name, const QString &value);
    void remove(const QString &name) { m_fields.erase(name); }
    QVariantMap toMap() const;

    auto begin() const { return m_fields.begin(); }
    auto end() const { return m_fields.end(); }

private:
    struct Less {
        bool operator()(const QString &a, const QString &b) const {
            return a.compare(b, Qt::CaseInsensitive) < 0;
        }
    };
    std::map<QString, QString, Less> m_fields;
};

struct HttpRequest {
    /// How stored answers may be used. Nothing is stored, so that every request reaches the server.
    enum class CachePolicy { UseProtocol = 0, ReloadIgnoringLocal = 1, ReturnCachedElseLoad = 2 };

    Url url;
    QString method = u"GET"_s;
    HttpHeaders headers = {};
    QByteArray body = {};
    /// How long nothing may arrive or leave.
    double timeoutSeconds = 60;
    CachePolicy cachePolicy = CachePolicy::UseProtocol;
    /// Fails where isSafeServer() denies it, also when it is redirected there.
    bool isSafeOnly = false;
};

struct HttpResponse {
    Url url;
    /// 0 when there is no response.
    int status = 0;
    HttpHeaders headers = {};
    /// -1 when the server didn't tell.
    qint64 expectedContentLength = -1;
    /// Whether the whole body went out twice, as a kept connection broke before the first answer: what was
    /// asked for may have been done before.
    bool wasSentTwice = false;

    explicit operator bool() const { return status != 0; }
};

/// Without the user, the password and the fragment, and else as it stands.
QString addressInRequests(const Url &url);
/// Whether nobody on the way can read or change what is exchanged: it's https, or stays on this device.
bool isSafeServer(const Url &url);
/// Whether both addresses lead to one scheme, host and port.
bool isSameServer(const Url &a, const Url &b);

/// What a status means, in lower case: "not found".
QString localizedTextForHttpStatus(int status);
