/*
 * Splits the server's first line at spaces into three ports: http, https and store, in that order.
 */
#include "Tests/Support/WebDavServer.h"

#include <QStringList>

#include <gtest/gtest.h>

WebDavServer::WebDavServer() {
    qputenv("no_proxy", "*");
    const QStringList ports = m_server.firstLine().split(u' ');
    EXPECT_EQ(ports.size(), 3);
    http = "127.0.0.1:" + ports.first();
    https = "127.0.0.1:" + ports.value(1);
    store = "127.0.0.1:" + ports.last();
}
