// Sends 1 GB to each cloud service, or to the one that is named, and fetches it back, with a made-up service
// at the other end; rclone does the same. Then sends ten files at once, and tells how much memory all that
// took. Run it in the project's folder as root: it has to trust the services' own authority, which nobody
// else does.

#include "InHouseLibrary/Storage/Remote/KTNSFileManagerBox.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerDropbox.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerGoogleDrive.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerOneDrive.h"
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

struct Service {
    const char *scheme;
    std::shared_ptr<KTNSFileManager> store;
    /// Of the folder that the files go to.
    const char *path;
    /// With its options.
    const char *nameForRclone;
};

void require(bool isDone) {
    if (!isDone)
        std::exit(1);
}

void compare(const Service &service, const Url &folder, const QString &source, const QString &server) {
    const QString target = source + ".fetched";
    const QString rclone = "rclone --config /dev/null copyto ";
    const QString remote =
        u"\":%1,token='{\\\"access_token\\\":\\\"t\\\",\\\"token_type\\\":\\\"bearer\\\","
        "\\\"expiry\\\":\\\"2099-01-01T00:00:00Z\\\"}':file\""_s.arg(service.nameForRclone);
    // It keeps all files in memory.
    const QString clear = "curl -sfo /dev/null -d {} " + server + "/control/clear";
    const Url from = Url::fromFilePath(source), file = folder.appendingPathComponent("file");
    double sent = 1e9, fetched = 1e9, rcloneSent = 1e9, rcloneFetched = 1e9;
    for (int round = 0; round < rounds; ++round) {
        Url made;
        QString copy;
        sent =
            std::min(sent, milliseconds([&] { made = service.store->urlForCreatingFileAtURL(file, from); }));
        fetched = std::min(fetched,
            milliseconds([&] { require(!service.store->contentsAtURL(made, nullptr, &copy).isNull()); }));
        run(u"cmp %1 %2 && rm %2 && %3"_s.arg(source, copy, clear));
        rcloneSent = std::min(rcloneSent, milliseconds([&] { run(rclone + source + ' ' + remote); }));
        rcloneFetched = std::min(rcloneFetched, milliseconds([&] { run(rclone + remote + ' ' + target); }));
        run(u"cmp %1 %2 && rm %2 && %3"_s.arg(source, target, clear));
    }
    std::printf("%-11s 1 GB sent    %.0f ms, rclone %.0f ms: %.2f times\n", service.scheme, sent, rcloneSent,
        sent / rcloneSent);
    std::printf("%-11s 1 GB fetched %.0f ms, rclone %.0f ms: %.2f times\n", service.scheme, fetched,
        rcloneFetched, fetched / rcloneFetched);

    const QString part = source + ".part";
    run(u"head -c 100M %1 > %2"_s.arg(source, part));
    const auto queue = DispatchQueue::concurrent("files");
    const double ten = milliseconds([&] {
        for (int number = 0; number < 10; ++number)
            queue->async([&, number] {
                require(service.store->createFileAtURL(
                    folder.appendingPathComponent(QString::number(number)), Url::fromFilePath(part)));
            });
        queue->drain();
    });
    run(clear);
    std::printf("%-11s ten files of 100 MB sent at once in %.0f ms\n", service.scheme, ten);
    std::fflush(stdout);
}
} // namespace

int main(int argc, char **argv) {
    QTemporaryDir home, folder;
    qputenv("SONVERA_HOME", home.path().toUtf8());
    QProcess server;
    const QString address = "http://127.0.0.1:" + startPeer(server, "cloud-server", folder.path())[0];
    const QByteArray authority = (folder.path() + "/ca.pem").toUtf8();
    // For this process and its children only.
    require(::unshare(CLONE_NEWNS) == 0 && ::mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
            ::mount(authority.constData(), authorities, nullptr, MS_BIND, nullptr) == 0);
    qputenv("HTTPS_PROXY", address.toUtf8());
    qputenv("https_proxy", address.toUtf8());
    registerServiceClients();
    const SimulatedAccounts accounts;
    const Service services[] = {
        {"dropbox", KTNSFileManagerDropbox::defaultManager(), "", "dropbox"},
        {"googledrive", KTNSFileManagerGoogleDrive::defaultManager(), "", "drive,scope=drive"},
        {"onedrive", KTNSFileManagerOneDrive::defaultManager(), "users/me/drive/",
            "onedrive,drive_id=d1,drive_type=personal"},
        {"box", KTNSFileManagerBox::defaultManager(), "", "box"},
    };

    const QString source = folder.filePath("source");
    run("head -c 1G /dev/urandom > " + source + "; sync");
    const qint64 before = memoryInKilobytes();
    DispatchQueue::global()->async([&] {
        for (const Service &service : services) {
            if (argc > 1 && qstrcmp(argv[1], service.scheme) != 0)
                continue;
            const Url account = accounts.add(service.scheme, "ann", {"t", "r", std::nullopt});
            compare(service, Url::fromString(account.toString() + service.path), source, address);
        }
        std::printf("Memory: at most %lld KB more\n", (long long)(memoryInKilobytes("VmHWM:") - before));
        MainLoop::shared().quit();
    });
    MainLoop::shared().run();
    stopPeer(server);
}
