#pragma once

#include <QByteArray>
#include <QCryptographicHash>
#include <QList>

#include <optional>

/// A server's demand for a login by Digest. It can be answered for one request after another.
class DigestChallenge {
public:
    /// The first one in the values of "WWW-Authenticate" that can be answered.
    static std::optional<DigestChallenge> among(const QList<QByteArray> &fields);

    /// The value of "Authorization" for one request; `target` stands in its first line.
    QByteArray answer(const QByteArray &user, const QByteArray &password, const QByteArray &method,
        const QByteArray &target);

private:
    /// As they were given, with backslashes before quotes.
    QByteArray m_realm, m_nonce, m_opaque, m_algorithm;
    QCryptographicHash::Algorithm m_hash = QCryptographicHash::Md5;
    bool m_isForSession = false;
    /// Whether the answers are counted.
    bool m_isCounted = false;
    int m_count = 0;
};
