#pragma once

#include "Tests/Support/PeerServer.h"

/// The server of Tests/Peers/webdav-server, while it lives.
class WebDavServer {
public:
    WebDavServer();

    /// Host and port.
    QString http, https, store;
    /// Where its files are.
    QString folder() const { return m_server.folder().filePath(QStringLiteral("www")); }
    QString storeFolder() const { return m_server.folder().filePath(QStringLiteral("store")); }
    QString clientCertificateFile() const { return m_server.folder().filePath(QStringLiteral("client.p12")); }

private:
    PeerServer m_server{QStringLiteral("webdav-server")};
};
