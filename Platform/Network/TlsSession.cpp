#include "Platform/Network/TlsSession.h"

#include <sys/socket.h>

#include <cerrno>

namespace {
int socketOf(BIO *bio) {
    return int(reinterpret_cast<intptr_t>(BIO_get_data(bio)));
}

template <typename Call>
int transfer(BIO *bio, int retryFlag, const Call &call) {
    BIO_clear_retry_flags(bio);
    ssize_t size;
    do
        size = call();
    while (size < 0 && errno == EINTR);
    if (size < 0 && (errno == EAGAIN || errno == EWOULDBLOCK))
        BIO_set_flags(bio, retryFlag | BIO_FLAGS_SHOULD_RETRY);
    return int(size);
}

/// OpenSSL's own sockets write with write(), which raises a signal when the client has gone.
BIO_METHOD *quietSocket() {
    static BIO_METHOD *const method = [] {
        BIO_METHOD *made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "quiet socket");
        BIO_meth_set_write(made, [](BIO *bio, const char *bytes, int size) {
            return transfer(bio, BIO_FLAGS_WRITE,
                [&] { return ::send(socketOf(bio), bytes, size_t(size), MSG_NOSIGNAL); });
        });
        BIO_meth_set_read(made, [](BIO *bio, char *bytes, int size) {
            return transfer(
                bio, BIO_FLAGS_READ, [&] { return ::recv(socketOf(bio), bytes, size_t(size), 0); });
        });
        BIO_meth_set_ctrl(
            made, [](BIO *, int command, long, void *) { return long(command == BIO_CTRL_FLUSH); });
        return made;
    }();
    return method;
}
} // namespace

std::shared_ptr<SSL_CTX> tlsServerContext(const TlsIdentity &identity) {
    std::shared_ptr<SSL_CTX> context(SSL_CTX_new(TLS_server_method()), &SSL_CTX_free);
    if (!context)
        return nullptr;
    SSL_CTX_set_min_proto_version(context.get(), TLS1_2_VERSION);
    SSL_CTX_set_mode(context.get(), SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
    if (!identity)
        return context;
    const QByteArray &certificate = identity.certificate(), key = identity.privateKey().data();
    const auto bytes = [](const QByteArray &data) {
        return reinterpret_cast<const uchar *>(data.constData());
    };
    return SSL_CTX_use_certificate_ASN1(context.get(), int(certificate.size()), bytes(certificate)) == 1 &&
                   SSL_CTX_use_PrivateKey_ASN1(EVP_PKEY_RSA, context.get(), bytes(key), key.size()) == 1
               ? context
               : nullptr;
}

std::unique_ptr<SSL, decltype(&SSL_free)> tlsSession(SSL_CTX *context, int socket) {
    std::unique_ptr<SSL, decltype(&SSL_free)> session(SSL_new(context), &SSL_free);
    BIO *bio = BIO_new(quietSocket());
    BIO_set_data(bio, reinterpret_cast<void *>(intptr_t(socket)));
    BIO_set_init(bio, 1);
    SSL_set_bio(session.get(), bio, bio);
    SSL_set_accept_state(session.get());
    return session;
}
