#pragma once

#include <QProcess>
#include <QTemporaryDir>

/// The server of Tests/Peers/webdav-server, while it lives.
class WebDavServer {
public:
    WebDavServer();
    ~WebDavServer();

    /// Host and port.
    QString http, https;
    /// Where its files are.
    QString folder() const { return m_folder.filePath(QStringLiteral("www")); }

private:
    QTemporaryDir m_folder;
    QProcess m_process;
};
