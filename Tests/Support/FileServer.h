#pragma once

#include "Platform/Kernel/Url.h"
#include "Tests/Support/PeerServer.h"

/// The server of Tests/Peers/file-server, while it lives: FTP, FTPS and SSH, all for one folder.
class FileServer {
public:
    /// Only root can have it take other users in.
    static bool canStart();
    FileServer();

    /// With the login; they end in "/".
    Url ftp, ftps, sftp;
    QString folder() const { return m_server.folder().filePath(u"home"_s); }
    /// As if it had crashed while it serves; it takes new clients.
    void killSessions() const;
    QString certificateFile() const { return m_server.folder().filePath(u"certificate.pem"_s); }

private:
    PeerServer m_server{u"file-server"_s};
};
