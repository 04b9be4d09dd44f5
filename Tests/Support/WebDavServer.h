#pragma once

#include "Tests/Support/PeerServer.h"

/// The server of Tests/Peers/webdav-server, while it lives.
class WebDavServer {
public:
    WebDavServer();

    /// Host and port.
    QString http, https, store;
    /// Where its files are.
    QString folder() const { return m_server.folder().filePath(u"www"_s); }
    QString storeFolder() const { return m_server.folder().filePath(u"store"_s); }
    QString clientCertificateFile() const { return m_server.folder().filePath(u"client.p12"_s); }

private:
    PeerServer m_server{u"webdav-server"_s};
};
