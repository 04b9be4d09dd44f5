// Serves a folder beside Apache, plain and with TLS, and times the same clients with both: 2 GB each way, a
// list of 5,000 files, and 20,000 small requests over 50 connections. Run it in the project's folder, where
// Apache's script is found.

#include "InHouseLibrary/Server/KTNSWebDAVFileServer.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerLocal.h"
#include "Platform/Kernel/MainLoop.h"
#include "Tests/Bench/Peers.h"
#include "Tests/Bench/Times.h"

#include <QFile>
#include <QTemporaryDir>

#include <cstdio>

namespace {
/// The best one counts.
constexpr int rounds = 3;

/// Exits when the server doesn't come up.
std::shared_ptr<KTNSWebDAVFileServer> newServer(const QString &folder, bool usesTls) {
    const auto store = make<KTNSFileManagerLocal>();
    store->setBaseURL(Url::fromFilePath(folder, true));
    const auto server = make<KTNSWebDAVFileServer>(0);
    server->setFileManager(store);
    server->authenticationManager()->setUsesDigestAuthentication(false);
    server->setInterface(u"lo"_s);
    server->setBonjourEnabled(false);
    if (usesTls) {
        server->provideHostNameHint(u"localhost"_s);
        server->setAutomaticIdentityFromHostName(true);
    }
    server->startWithCompletion();
    if (!MainLoop::shared().runUntil(
            [&] { return server->state() == KTNSHTTPServer::Running && (!usesTls || server->identity()); },
            60))
        std::exit(1);
    return server;
}

double peakMegabytes() {
    QFile status(u"/proc/self/status"_s);
    if (status.open(QIODevice::ReadOnly))
        for (const QByteArray &line : status.readAll().split('\n'))
            if (line.startsWith("VmHWM:"))
                return line.mid(6).trimmed().split(' ').first().toDouble() / 1024;
    return 0;
}
} // namespace

int main() {
    qputenv("no_proxy", "*");
    QTemporaryDir home, folder;
    qputenv("SONVERA_HOME", home.path().toUtf8());
    QProcess apache;
    const QStringList ports = startPeer(apache, u"webdav-server"_s, folder.path());
    // Set up to serve files fast. It takes signals only when it says that it's running.
    run(format(
        "cd %@ && isRunning() { until [ $(grep -c resuming error.log) = $1 ]; do sleep 0.1; done; } && "
        "isRunning 1 && printf 'EnableSendfile On\\nMaxKeepAliveRequests 0\\n' >> httpd.conf && "
        "kill -HUP $(cat pid) && isRunning 2",
        folder.path()));
    const QString files = folder.path() + u"/www/open"_s, big = folder.filePath("big");
    run(format(
        "cd %@ && mkdir list && cd list && seq -f 'memo %%g.m4a' 5000 | tr '\\n' '\\0' | xargs -0 touch && "
        "head -c 2G /dev/zero > %@ && ln %@ %@/big && chmod -R a+rwX %@ && echo x > %@/small",
        files, big, big, files, files, files));
    const auto plain = newServer(files, false), secure = newServer(files, true);
    const struct {
        const char *what, *command;
    } clients[] = {
        {"GET of 2 GB", "curl -kfso /dev/null $address/big"},
        {"PUT of 2 GB", "curl -kfso /dev/null -T $big $address/new"},
        {"list of 5,000", "curl -kfso /dev/null -X PROPFIND -H 'Depth: 1' $address/list/"},
        {"20,000 requests", "ab -q -k -n 20000 -c 50 $address/small > /dev/null"},
    };
    for (const auto &client : clients)
        for (const bool usesTls : {false, true}) {
            const auto at = [&](int port, const char *path) {
                return milliseconds([&] {
                    run(format("big=%@; address=%@://127.0.0.1:%d%@; %@", big, usesTls ? "https" : "http",
                        port, path, client.command));
                }) / 1000;
            };
            double ours = 1e9, theirs = 1e9;
            for (int round = 0; round < rounds; ++round) {
                ours = std::min(ours, at((usesTls ? secure : plain)->port(), ""));
                theirs = std::min(theirs, at(ports[usesTls].toInt(), "/open"));
            }
            std::printf("%-16s %-5s %6.2f s, Apache %6.2f s: %.2f times; memory %.0f MB at most\n",
                client.what, usesTls ? "TLS" : "", ours, theirs, ours / theirs, peakMegabytes());
        }
    stopPeer(apache);
}
