#include "Tests/Support/WebDavServer.h"

#include "Tests/Support/TestFiles.h"

#include <gtest/gtest.h>

WebDavServer::WebDavServer() {
    qputenv("no_proxy", "*");
    m_process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    m_process.start(sourceFile("Tests/Peers/webdav-server"), {m_folder.path()});
    while (!m_process.canReadLine() && m_process.waitForReadyRead(30000)) {
    }
    const QStringList ports = QString::fromUtf8(m_process.readLine()).trimmed().split(u' ');
    EXPECT_EQ(ports.size(), 2);
    http = "127.0.0.1:" + ports.first();
    https = "127.0.0.1:" + ports.last();
}

WebDavServer::~WebDavServer() {
    m_process.closeWriteChannel();
    m_process.waitForFinished();
}
