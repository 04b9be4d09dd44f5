// Sends 1 GB to the watch and fetches it back, beside "cp". Both ends are in this process, joined by a
// socket.

#include "InHouseLibrary/Storage/Local/KTNSFileManagerLocal.h"
#include "InHouseLibrary/Watch/KTWCFileManager.h"
#include "InHouseLibrary/Watch/KTWCSessionManagerWithFileManager.h"
#include "Platform/Kernel/MainLoop.h"
#include "Tests/Bench/Memory.h"
#include "Tests/Bench/Peers.h"
#include "Tests/Bench/Times.h"
#include "Tests/Support/SocketWatchSession.h"

#include <cstdio>

int main() {
    QTemporaryDir folder;
    qputenv("SONVERA_HOME", folder.filePath("home").toUtf8());
    const auto end = [&](SocketWatchSession::End kind) {
        return make<KTWCSessionManagerWithFileManager>(
            make<KTWCSessionManager>(make<SocketWatchSession>(folder.filePath("watch"), kind)));
    };
    const auto here = end(SocketWatchSession::End::Answers), there = end(SocketWatchSession::End::Calls);
    there->setFileManager(KTNSFileManagerLocal::defaultManager());
    there->setFileManagerBaseURL(Url::fromFilePath(folder.filePath("served"), true));
    FileManager::defaultManager().createFolder(folder.filePath("served"), true);
    here->activate();
    there->activate();
    MainLoop::shared().runUntil(
        [&] {
            return here->sharedSessionManager()->isAvailable() &&
                   there->sharedSessionManager()->isAvailable();
        },
        10);

    const QString source = folder.filePath("source");
    run("head -c 1G /dev/urandom > " + source + "; sync");
    const auto store = here->remoteFileManager();
    const Url remote = Url::fromString("watchconnectivity:///file");
    // The best of some rounds: what else the machine writes counts for much.
    double copying = 1e9, sending = 1e9, fetching = 1e9;
    Error error;
    for (int round = 0; round < 6; ++round) {
        // Else the other end would serve the copy that it has made the round before.
        run("touch " + source);
        copying = std::min(copying, milliseconds([&] { run("cp " + source + ' ' + source + ".copy"); }));
        sending = std::min(sending,
            milliseconds([&] { store->createFileAtURL(remote, Url::fromFilePath(source), {}, &error); }));
        QString copy;
        fetching = std::min(fetching, milliseconds([&] { store->contentsAtURL(remote, &error, &copy); }));
        run("cmp " + source + ' ' + copy + " && rm -f " + source + ".copy " + copy + " && sync");
        store->removeItemAtURL(remote, &error);
    }
    std::printf("1 GB: cp %.0f ms; sent in %.1f, fetched in %.1f times that; at most %lld MB of memory; %s\n",
        copying, sending / copying, fetching / copying, memoryInKilobytes("VmHWM:") / 1024,
        error ? qPrintable(error.localizedDescription()) : "no error");
}
