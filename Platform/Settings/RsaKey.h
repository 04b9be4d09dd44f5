#pragma once

#include "Platform/Kernel/Error.h"

#include <QByteArray>

#include <memory>

/// An RSA key: the pair, or its public half alone. Copies share it. May be used from any thread.
class RsaKey {
public:
    /// Null.
    RsaKey() = default;
    static RsaKey generate(int bits, Error *error = nullptr);
    /// From the PKCS #1 form that data() answers; null if it isn't one.
    static RsaKey fromPrivateData(const QByteArray &data, Error *error = nullptr);
    static RsaKey fromPublicData(const QByteArray &data, Error *error = nullptr);

    explicit operator bool() const { return m_key != nullptr; }
    RsaKey publicKey() const;
    /// PKCS #1: RSAPrivateKey, or RSAPublicKey for the public half. Null, with an error, for a null key.
    QByteArray data(Error *error = nullptr) const;
    /// Of the message's SHA-256 digest, with PKCS #1 1.5 padding. Null, with an error, on failure.
    QByteArray signature(const QByteArray &message, Error *error = nullptr) const;

private:
    RsaKey(std::shared_ptr<void> key, bool isPrivate)
        : m_key(std::move(key))
        , m_isPrivate(isPrivate) {}

    std::shared_ptr<void> m_key;
    bool m_isPrivate = false;
};
