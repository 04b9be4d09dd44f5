#pragma once

#include "InHouseLibrary/Server/KTNSHTTPRequest.h"

/// Decides who may use the server: one user with one password, or, with both schemes off, everybody.
///
/// Called on the connections' threads, and set from any. A nonce is accepted for ten minutes, by whatever
/// connection, and each count of it once; it says itself when it was made, so that nothing is kept for
/// clients that don't log in.
class KTNSHTTPAuthenticationManager : public Object {
public:
    KTNSHTTPAuthenticationManager();

    bool isValidAuthenticationForRequest(const KTNSHTTPRequest::Pointer &request);
    /// From the fourth wrong login on, the next one from there isn't looked at for so long. 0 for a request
    /// without a login.
    int secondsUntilNextLogin(const KTNSHTTPRequest::Pointer &request);
    /// Answers with what the client needs to log in.
    void replyUnauthorizedRequest(const KTNSHTTPRequest::Pointer &request);

    bool usesDigestAuthentication() const { return m_usesDigest; }
    void setUsesDigestAuthentication(bool uses) { m_usesDigest = uses; }
    /// Counts where Digest is off.
    bool usesBasicAuthentication() const { return m_usesBasic; }
    void setUsesBasicAuthentication(bool uses) { m_usesBasic = uses; }
    QString singleUser() const;
    void setSingleUser(const QString &user);
    QString singlePassword() const;
    /// With an empty one nobody gets in.
    void setSinglePassword(const QString &password);

protected:
    virtual bool shouldUseDigestAuthenticationForRequest(const KTNSHTTPRequest::Pointer &) {
        return m_usesDigest;
    }
    virtual bool shouldUseBasicAuthenticationForRequest(const KTNSHTTPRequest::Pointer &) {
        return m_usesBasic;
    }
    virtual QString realmForRequest(const KTNSHTTPRequest::Pointer &request);
    /// Null for an unknown user.
    virtual QString passwordForUser(const QString &user);

private:
    enum class Login { Refused, Outdated, Valid };
    bool hasLogin(const KTNSHTTPRequest::Pointer &request);
    Login digestLogin(const KTNSHTTPRequest::Pointer &request);
    bool isBasicLogin(const KTNSHTTPRequest::Pointer &request);
    QString newNonce() const;
    QString signature(const QString &made) const;
    bool isRecent(const QString &nonce) const;
    /// Whether nobody has used that count yet, or just now for the same request.
    bool takeCount(const QString &nonce, quint64 count, bool mayBeRepeated);

    struct Uses {
        /// When each count came first.
        QMap<quint64, double> byCount;
        /// This one and those below are used up.
        quint64 forgotten = 0;
    };

    /// Of this server alone.
    const QByteArray m_secret;
    std::atomic<bool> m_usesDigest = true, m_usesBasic = false;
    QString m_singleUser, m_singlePassword;
    /// By the nonces.
    QHash<QString, Uses> m_uses;
    struct WrongLogins {
        int count = 0;
        double last = 0;
    };
    /// By the clients' addresses, until a right one comes.
    QHash<QByteArray, WrongLogins> m_wrongLogins;
};
