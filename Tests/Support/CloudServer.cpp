#include "Tests/Support/CloudServer.h"

#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Network/HttpTransfer.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>

#include <gtest/gtest.h>

CloudServer::CloudServer() {
    qputenv("no_proxy", "*");
    m_address = "http://127.0.0.1:" + m_server.firstLine();
}

QByteArray CloudServer::ask(const QString &command, const QByteArray &body) const {
    QByteArray answer;
    Semaphore ended;
    const auto transfer =
        HttpTransfer::create({.request = {.url = Url::fromString(address("control/" + command)),
                                  .method = body.isNull() ? "GET" : "POST",
                                  .body = body}},
            {.finished = [&](const Error &error, const QByteArray &data) {
                EXPECT_FALSE(error) << error.localizedDescription().toStdString();
                answer = data;
                ended.signal();
            }});
    transfer->resume();
    ended.wait();
    return answer;
}

void CloudServer::control(const QString &command, const QVariantMap &arguments) const {
    ask(command, QJsonDocument(QJsonObject::fromVariantMap(arguments)).toJson());
}

QStringList CloudServer::requests(const QString &with) const {
    return QJsonDocument::fromJson(ask("requests", {})).toVariant().toStringList().filter(with);
}
