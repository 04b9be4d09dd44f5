#include "Platform/Network/TlsIdentity.h"

#include <openssl/x509.h>

TlsIdentity TlsIdentity::create(const RsaKey &privateKey, const QByteArray &certificate, Error *error) {
    const auto *bytes = reinterpret_cast<const unsigned char *>(certificate.constData());
    const std::unique_ptr<X509, decltype(&X509_free)> parsed(
        d2i_X509(nullptr, &bytes, certificate.size()), &X509_free);
    const QByteArray keyData = privateKey.data();
    const auto *keyBytes = reinterpret_cast<const unsigned char *>(keyData.constData());
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(
        d2i_PrivateKey(EVP_PKEY_RSA, nullptr, &keyBytes, keyData.size()), &EVP_PKEY_free);
    TlsIdentity identity;
    if (!parsed || !key || X509_check_private_key(parsed.get(), key.get()) != 1) {
        fail(error, Error::url(UrlError::SecureConnectionFailed));
        return identity;
    }
    identity.m_privateKey = privateKey;
    identity.m_certificate = certificate;
    return identity;
}
