#pragma once

#include <QTemporaryDir>

#include <sys/types.h>

/// The server of Tests/Peers/webdav-server, while it lives.
class WebDavServer {
public:
    WebDavServer();
    ~WebDavServer();

    /// Host and port.
    QString http, https;
    /// Where its files are.
    QString folder() const { return m_folder.filePath(QStringLiteral("www")); }
    QString clientCertificateFile() const { return m_folder.filePath(QStringLiteral("client.p12")); }

private:
    QTemporaryDir m_folder;
    // It ends when this pipe is closed.
    int m_input = -1;
    pid_t m_process = -1;
};
