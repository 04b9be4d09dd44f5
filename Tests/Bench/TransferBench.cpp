// Sends 2 GB to a server on this machine and fetches them back, and lets curl do the same. Run it in the
// project's folder, where the server's script is found.

#include "InHouseLibrary/Storage/Transfers/KTNSURLDownload.h"

#include <QElapsedTimer>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>

#include <cstdio>

namespace {
constexpr int megabytes = 2048;

/// What this process takes of the memory at most, since the last call.
double peakMegabytes() {
    // The kernel gives VmHWM, the peak of the resident memory, in kilobytes, hence the division by
    // 1024.
    QFile status("/proc/self/status");
    double result = 0;
    if (status.open(QIODevice::ReadOnly))
        for (const QByteArray &line : status.readAll().split('\n'))
            if (line.startsWith("VmHWM:"))
                result = line.mid(6).trimmed().split(' ').first().toDouble() / 1024;
    // Writing 5 here sets the peak back to what is resident now, so the next call tells about the
    // time in between.
    QFile reset("/proc/self/clear_refs");
    if (reset.open(QIODevice::WriteOnly))
        reset.write("5");
    return result;
}

// Ends the whole program if the work fails, so that a broken transfer can't pass for a fast one.
double secondsOf(const std::function<bool()> &work) {
    QElapsedTimer timer;
    timer.start();
    if (!work())
        std::exit(1);
    return static_cast<double>(timer.nsecsElapsed()) / 1e9;
}
} // namespace

int main() {
    // curl inherits this and goes to the local server directly, even where a proxy is set.
    qputenv("no_proxy", "*");
    QTemporaryDir folder, files;
    // Declared after the folders and so destroyed before them: the server is gone when its folder
    // is removed.
    QProcess server;
    server.start("Tests/Peers/webdav-server", {folder.path()});
    if (!server.waitForReadyRead(60000))
        return 1;
    // The first word that the server prints is its port.
    const QString address =
        "http://127.0.0.1:" + QString::fromUtf8(server.readLine()).split(' ').first() + "/open/";
    const QString source = files.filePath("source"), target = files.filePath("target");
    QFile file(source);
    if (!file.open(QIODevice::WriteOnly))
        return 1;
    // Blocks of 1 MB, each filled with one byte value that wraps after 256 blocks: block 256 holds
    // zeros again, as block 0 does.
    for (int index = 0; index < megabytes; ++index)
        file.write(QByteArray(1 << 20, static_cast<char>(index)));
    file.close();

    const auto send = [&] {
        const auto transfer =
            make<KTNSURLDownload>(HttpRequest{.url = Url::fromString(address + "ours"), .method = "PUT"},
                Url::fromFilePath(source, false), QString(), nullptr, nullptr);
        transfer->getSynchronousData();
        return !transfer->error();
    };
    // Fetches what send() has put there, so it must come after it.
    const auto fetch = [&] {
        const auto transfer = make<KTNSURLDownload>(HttpRequest{.url = Url::fromString(address + "ours")});
        transfer->startDownloadToDestination(Url::fromFilePath(target, false), KTNSURLDownload::Always, true);
        return !transfer->error();
    };
    const auto run = [](const QString &command) { return QProcess::execute("sh", {"-c", command}) == 0; };
    for (int round = 0; round < 3; ++round) {
        // Mainly sets the peak back before sending. curl's memory never counts, as it runs in a
        // process of its own.
        const double before = peakMegabytes();
        const double sent = secondsOf(send);
        const double sending = peakMegabytes();
        // With -f, curl ends with an error code when the server refuses, which run() turns into
        // false.
        const double curlSent =
            secondsOf([&] { return run("curl -sfo /dev/null -T " + source + ' ' + address + "curl"); });
        const double fetched = secondsOf(fetch);
        const double fetching = peakMegabytes();
        // A file that has arrived is on the disk, so curl's must be, too.
        const double curlFetched = secondsOf([&] {
            return run("curl -sfo " + target + ".curl " + address + "curl && sync " + target + ".curl");
        });
        std::printf("%d MB sent in %.1f s, %.2f times curl; fetched in %.1f s, %.2f times curl; "
                    "memory %.0f MB before, %.0f and %.0f MB at most\n",
            megabytes, sent, sent / curlSent, fetched, fetched / curlFetched, before, sending, fetching);
    }
    // The end of its input is the server's sign to stop. If it still runs after the default wait
    // of 30 s, the destructor of QProcess kills it.
    server.closeWriteChannel();
    server.waitForFinished();
}
