#pragma once

#include "Tests/Support/PeerServer.h"

#include <QStringList>
#include <QVariantMap>

/// The server of Tests/Peers/cloud-server, while it lives, which tells what its services can do.
class CloudServer {
public:
    CloudServer();

    /// Where a client finds the host instead: "http://127.0.0.1:…/api.dropboxapi.com".
    QString address(const QString &host) const { return m_address + '/' + host; }
    /// One of the commands for the host "control".
    void control(const QString &command, const QVariantMap &arguments = {}) const;
    /// What was asked since the last call, if the text is in it.
    QStringList requests(const QString &with = {}) const;

private:
    QByteArray ask(const QString &command, const QByteArray &body) const;

    PeerServer m_server{u"cloud-server"_s};
    QString m_address;
};
