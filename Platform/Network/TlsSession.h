#pragma once

#include "Platform/Network/TlsIdentity.h"

#include <openssl/ssl.h>

/// What all TLS sessions of a server share. Null when the identity can't be used.
std::shared_ptr<SSL_CTX> tlsServerContext(const TlsIdentity &identity);

/// A server's session over the socket, which stays the caller's. Nothing that it does ends the program when
/// the client has gone.
std::unique_ptr<SSL, decltype(&SSL_free)> tlsSession(SSL_CTX *context, int socket);
