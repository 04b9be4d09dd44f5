#pragma once

#include "Platform/Settings/RsaKey.h"

/// What a server proves itself with: its certificate and the key that belongs to it.
class TlsIdentity {
public:
    /// Null.
    TlsIdentity() = default;
    /// From the DER form. Null, with an error, when TLS can't use it, or the key isn't the certificate's.
    static TlsIdentity create(
        const RsaKey &privateKey, const QByteArray &certificate, Error *error = nullptr);

    explicit operator bool() const { return !m_certificate.isNull(); }
    const RsaKey &privateKey() const { return m_privateKey; }
    const QByteArray &certificate() const { return m_certificate; }

    bool operator==(const TlsIdentity &other) const { return m_certificate == other.m_certificate; }

private:
    RsaKey m_privateKey;
    QByteArray m_certificate;
};
