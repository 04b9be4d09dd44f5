#include "Platform/Settings/RsaKey.h"

#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

namespace {
Error lastError() {
    const unsigned long code = ERR_peek_last_error();
    const char *reason = ERR_reason_error_string(code);
    ERR_clear_error();
    return {u"RsaKeyErrorDomain"_s, qint64(ERR_GET_REASON(code)),
        reason ? QString::fromLatin1(reason) : u"The key can’t be used."_s};
}

std::shared_ptr<void> owned(EVP_PKEY *key, Error *error) {
    if (!key || EVP_PKEY_get_base_id(key) != EVP_PKEY_RSA) {
        fail(error, lastError());
        EVP_PKEY_free(key);
        return nullptr;
    }
    return {key, [](void *owned) { EVP_PKEY_free(static_cast<EVP_PKEY *>(owned)); }};
}

EVP_PKEY *native(const std::shared_ptr<void> &key) {
    return static_cast<EVP_PKEY *>(key.get());
}
} // namespace

RsaKey RsaKey::generate(int bits, Error *error) {
    return {owned(EVP_RSA_gen(size_t(bits)), error), true};
}

RsaKey RsaKey::fromPrivateData(const QByteArray &data, Error *error) {
    const auto *bytes = reinterpret_cast<const unsigned char *>(data.constData());
    return {owned(d2i_PrivateKey(EVP_PKEY_RSA, nullptr, &bytes, data.size()), error), true};
}

RsaKey RsaKey::fromPublicData(const QByteArray &data, Error *error) {
    const auto *bytes = reinterpret_cast<const unsigned char *>(data.constData());
    return {owned(d2i_PublicKey(EVP_PKEY_RSA, nullptr, &bytes, data.size()), error), false};
}

RsaKey RsaKey::publicKey() const {
    return {m_key, false};
}

QByteArray RsaKey::data(Error *error) const {
    unsigned char *bytes = nullptr;
    const int size = !m_key        ? -1
                     : m_isPrivate ? i2d_PrivateKey(native(m_key), &bytes)
                                   : i2d_PublicKey(native(m_key), &bytes);
    if (size <= 0) {
        fail(error, lastError());
        return {};
    }
    const QByteArray result(reinterpret_cast<const char *>(bytes), size);
    OPENSSL_clear_free(bytes, size_t(size));
    return result;
}

QByteArray RsaKey::signature(const QByteArray &message, Error *error) const {
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), &EVP_MD_CTX_free);
    const auto *bytes = reinterpret_cast<const unsigned char *>(message.constData());
    size_t size = 0;
    QByteArray result;
    // The padding of PKCS #1 1.5 is what OpenSSL takes unless told otherwise.
    if (m_isPrivate && m_key &&
        EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, native(m_key)) == 1 &&
        EVP_DigestSign(context.get(), nullptr, &size, bytes, size_t(message.size())) == 1) {
        result.resize(qsizetype(size));
        if (EVP_DigestSign(context.get(), reinterpret_cast<unsigned char *>(result.data()), &size, bytes,
                size_t(message.size())) == 1)
            return result.left(qsizetype(size));
    }
    fail(error, lastError());
    return {};
}
