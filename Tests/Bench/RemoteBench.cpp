// Sends 1 GB to an FTP server on this machine and fetches it back, lists 10,000 files by FTP and WebDAV, and
// sends 100 files of 10 MB by WebDAV, with and without a login; curl does the same. Run it in the project's
// folder as root, where the servers' scripts are found.

#include "InHouseLibrary/Storage/Remote/KTNSFileManagerFTP.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerWebDAV.h"
#include "Tests/Bench/Peers.h"
#include "Tests/Bench/Times.h"

#include <QTemporaryDir>

#include <cstdio>

namespace {
/// The best one counts.
constexpr int rounds = 5;

void compare(const char *what, const std::function<bool()> &work, const QString &command) {
    double ours = 1e9, curls = 1e9;
    for (int round = 0; round < rounds; ++round) {
        ours = std::min(ours, milliseconds([&] {
            if (!work())
                std::exit(1);
        }));
        curls = std::min(curls, milliseconds([&] { run(command); }));
    }
    std::printf("%-22s %.0f ms, curl %.0f ms: %.2f times\n", what, ours, curls, ours / curls);
}
} // namespace

int main() {
    qputenv("no_proxy", "*");
    QTemporaryDir home, files, ftpFolder, webFolder;
    qputenv("SONVERA_HOME", home.path().toUtf8());
    QProcess ftpServer, webServer;
    const QString source = files.filePath("source"), target = files.filePath("target");
    const QString ftp =
        "ftp://ann:a%3Ab%252F%201@localhost:" + startPeer(ftpServer, "file-server", ftpFolder.path())[0];
    const QString web =
        "http://127.0.0.1:" + startPeer(webServer, "webdav-server", webFolder.path())[0] + "/open";
    for (const QString &place : {ftpFolder.path() + "/home", webFolder.path() + "/www/open"})
        run("cd " + place +
            " && mkdir list && cd list && seq -f 'memo %g.m4a' 10000 | tr '\\n' '\\0' | "
            "xargs -0 touch && chmod a+rwx .");
    run("head -c 1G /dev/zero > " + source);

    const auto ftpStore = KTNSFileManagerFTP::defaultManager();
    const auto webStore = KTNSFileManagerWebDAV::defaultManager();
    const Url ours = Url::fromString(ftp + "/ours");
    const auto lists = [](const auto &store, const QString &folder) {
        return [store, url = Url::fromString(folder + "/list/")] {
            KTNSFileManager::AttributesList attributes;
            const auto names = store->contentsOfDirectoryAtURL(url, nullptr, &attributes);
            return names && names->size() == 10000;
        };
    };
    compare(
        "FTP, 1 GB sent",
        [&] {
            return ftpStore->createFileAtURL(
                ours, Url::fromFilePath(source, false), {{KTNSFileVersion, 1}}, nullptr);
        },
        "curl -sfT " + source + ' ' + ftp + "/curls");
    compare(
        "FTP, 1 GB fetched", [&] { return !ftpStore->contentsAtURL(ours, nullptr).isNull(); },
        "curl -sfo " + target + ' ' + ftp + "/curls");
    compare("FTP, 10,000 listed", lists(ftpStore, ftp), "curl -sfo /dev/null " + ftp + "/list/");
    compare("WebDAV, 10,000 listed", lists(webStore, web),
        "curl -sfo /dev/null -X PROPFIND -H 'Depth: 1' " + web + "/list/");

    run("cd " + files.path() + " && for n in $(seq 100); do head -c 10M /dev/urandom > $n; done");
    const QString address = web.chopped(u"open"_s.size());
    int sent = 0;
    for (const QString &place : {address + "open/", QString(address).insert(7, "ann:a%20b@") + "digest/"})
        compare(
            place.endsWith("open/") ? "WebDAV, 100 sent" : "WebDAV, 100 by login",
            [&] {
                // The store refuses names that are taken.
                const QString round = place + QString::number(++sent) + '-';
                for (int n = 1; n <= 100; ++n)
                    if (!webStore->createFileAtURL(Url::fromString(round + QString::number(n)),
                            Url::fromFilePath(files.filePath(QString::number(n)), false), {}, nullptr))
                        return false;
                return true;
            },
            "for n in $(seq 100); do curl -sfo /dev/null --anyauth -T " + files.path() + "/$n " + place +
                "curl-$n-$$ || exit 1; done");
    stopPeer(ftpServer);
    stopPeer(webServer);
}
