// Sends 1 GB to Box and fetches it back, with a made-up service at the other end; rclone does the same. Then
// sends ten files at once, and tells how much memory all that took. Run it in the project's folder as root:
// it has to trust the service's own authority, which nobody else does.

#include "InHouseLibrary/Storage/Remote/KTNSFileManagerBox.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/ServiceClients/RegisterServiceClients.h"
#include "Tests/Bench/Memory.h"
#include "Tests/Bench/Peers.h"
#include "Tests/Bench/Times.h"
#include "Tests/Support/SimulatedAccounts.h"

#include <QTemporaryDir>

#include <cstdio>
#include <sched.h>
#include <sys/mount.h>

namespace {
constexpr int rounds = 3;
constexpr auto authorities = "/etc/ssl/certs/ca-certificates.crt";

void require(bool isDone) {
    if (!isDone)
        std::exit(1);
}
} // namespace

int main() {
    QTemporaryDir home, folder;
    qputenv("SONVERA_HOME", home.path().toUtf8());
    QProcess server;
    const QString address = "http://127.0.0.1:" + startPeer(server, "cloud-server", folder.path())[0];
    const QByteArray authority = (folder.path() + "/ca.pem").toUtf8();
    // For this process and its children only.
    require(::unshare(CLONE_NEWNS) == 0 && ::mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
            ::mount(authority.constData(), authorities, nullptr, MS_BIND, nullptr) == 0);
    qputenv("HTTPS_PROXY", address.toUtf8());
    registerServiceClients();
    const SimulatedAccounts accounts;
    const Url root = accounts.add("box", "ann", {"t", "r", std::nullopt});
    const auto store = KTNSFileManagerBox::defaultManager();

    const QString source = folder.filePath("source"), target = folder.filePath("target");
    run("head -c 1G /dev/urandom > " + source);
    const QString rclone = "rclone --config /dev/null copyto ";
    const QString box = "\":box,token='{\\\"access_token\\\":\\\"t\\\",\\\"token_type\\\":\\\"bearer\\\","
                        "\\\"expiry\\\":\\\"2099-01-01T00:00:00Z\\\"}':file\"";
    const Url from = Url::fromFilePath(source), file = root.appendingPathComponent("file");
    double sent = 1e9, fetched = 1e9, rcloneSent = 1e9, rcloneFetched = 1e9;
    const qint64 before = memoryInKilobytes();
    DispatchQueue::global()->async([&] {
        for (int round = 0; round < rounds; ++round) {
            // It keeps all files in memory.
            const QString clear = "curl -sfo /dev/null -d {} " + address + "/control/clear";
            run(clear);
            Url made;
            sent = std::min(sent, milliseconds([&] { made = store->urlForCreatingFileAtURL(file, from); }));
            fetched = std::min(fetched, milliseconds([&] { require(!store->contentsAtURL(made).isNull()); }));
            run(clear);
            rcloneSent = std::min(rcloneSent, milliseconds([&] { run(rclone + source + ' ' + box); }));
            rcloneFetched = std::min(rcloneFetched, milliseconds([&] { run(rclone + box + ' ' + target); }));
            run(clear + " && rm " + target);
        }
        std::printf(
            "1 GB sent    %.0f ms, rclone %.0f ms: %.2f times\n", sent, rcloneSent, sent / rcloneSent);
        std::printf("1 GB fetched %.0f ms, rclone %.0f ms: %.2f times\n", fetched, rcloneFetched,
            fetched / rcloneFetched);
        run("truncate -s 100M " + source);
        const auto queue = DispatchQueue::concurrent("files");
        for (int number = 0; number < 10; ++number)
            queue->async([&, number] {
                require(store->createFileAtURL(root.appendingPathComponent(QString::number(number)), from));
            });
        const double ten = milliseconds([&] { queue->drain(); });
        std::printf("Ten files of 100 MB sent at once in %.0f ms\n", ten);
        std::printf("Memory: at most %lld KB more\n", (long long)(memoryInKilobytes("VmHWM:") - before));
        MainLoop::shared().quit();
    });
    MainLoop::shared().run();
    stopPeer(server);
}
