// Imports 200 memos from a WebDAV, an FTP and an SFTP server on this machine; curl fetches the same files, as
// many at a time. Run it in the project's folder as root, where the servers' scripts are found; TMPDIR has to
// be open to the servers' users.

#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Files/Containers.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Linux/FreedMemory.h"
#include "Sonvera/Import/StorageImport.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Bench/Hour.h"
#include "Tests/Bench/Peers.h"

#include <QFileInfo>
#include <QTemporaryDir>

#include <algorithm>
#include <array>
#include <unistd.h>

namespace {
constexpr int memos = 200, rounds = 7;

struct Place {
    const char *type;
    QString host, folder, user, password;
    /// With the login, as curl takes it.
    QString address;
};

double import(const Place &place, quint64 sizeInBytes, const QString &home) {
    qputenv("SONVERA_HOME", home.toUtf8());
    Containers::reset();
    const auto account = KTACAccount::accountWithAccountTypeIdentifier(place.type);
    account->setServerAddress(place.host);
    account->setDisplayedPath(place.folder);
    account->setUsername(place.user);
    account->setCredential(KTACAccountCredential{.password = place.password});
    const auto progress = KTNSProgress::progress();
    require(account->validateAccount(progress), progress->error());
    QList<RemoteFile> files;
    for (int number = 1; number <= memos; ++number) {
        const QString name = u"Memo %1.m4a"_s.arg(number);
        files.append({account->serviceURL().appendingPathComponent(name), name, sizeInBytes, Date::now()});
    }
    const auto list = make<RecordingListWithDBStorage>(home + u"/recordingsdb.sql"_s);
    const double seconds = secondsFor([&] {
        bool isDone = false;
        StorageImport::importFiles(list, account, files, [&](const auto &) { isDone = true; });
        MainLoop::shared().runUntil([&] { return isDone; }, 600);
    });
    MemoWork::fileOperationQueue()->drain();
    if (list->count() != memos)
        std::abort();
    list->closeDatabase();
    return seconds;
}

/// Each round writes below `target`, and leaves it there: some file systems are slow to make files where
/// others have just been removed.
void compare(const Place &place, quint64 sizeInBytes, const QString &target) {
    const auto fetch = [&](const QString &folder) {
        run(u"curl -sfk -Z --parallel-max %4 --create-dirs '%1/Memo%20[1-%2].m4a' -o '%3/#1' 2>&-"_s.arg(
            place.address, QString::number(memos), folder,
            place.address.startsWith(u"http") ? u"6"_s : u"4"_s));
    };
    std::array<double, rounds> ours{}, curls{};
    for (size_t round = 0; round < rounds; ++round) {
        const QString folder = u"%1/%2%3"_s.arg(target, place.type).arg(round);
        ::sync();
        ours[round] = import(place, sizeInBytes, folder + u"/home"_s);
        ::sync();
        curls[round] = secondsFor([&] { fetch(folder + u"/curl"_s); });
    }
    std::ranges::sort(ours);
    std::ranges::sort(curls);
    for (const auto &[name, rank] : {std::pair("best", size_t(0)), {"median", rounds / 2}})
        std::printf("%-6s %-6s %.3f s, curl %.3f s: %.2f times\n", place.type, name, ours[rank], curls[rank],
            ours[rank] / curls[rank]);
    std::fflush(stdout);
}
} // namespace

int main(int argc, char **argv) {
    giveFreedMemoryBack();
    qputenv("QT_QPA_PLATFORM", "offscreen");
    qputenv("no_proxy", "*");
    const QTemporaryDir home, ftpFolder, webFolder;
    qputenv("SONVERA_HOME", home.path().toUtf8());
    QProcess ftpServer, webServer;
    const QStringList ports = startPeer(ftpServer, u"file-server"_s, ftpFolder.path());
    const QString webPort = startPeer(webServer, u"webdav-server"_s, webFolder.path())[0];

    const QString sound = home.filePath(u"sound.m4a"_s);
    const AudioFormat format{44100, 1};
    std::vector<float> noise(size_t(format.sampleRate) * 60);
    std::minstd_rand random;
    for (float &sample : noise)
        sample = float(random()) / float(random.max()) - 0.5f;
    const auto writer =
        AudioFileWriter::create(sound, {.format = format}, AudioFileWriter::Placement::WhenFinished);
    writer->write(noise.data(), qint64(noise.size()));
    writer->finish();
    for (const QString &folder : {ftpFolder.path() + u"/home"_s, webFolder.path() + u"/www/open"_s})
        run(u"for i in $(seq %1); do cp %2 \"%3/Memo $i.m4a\"; done; chmod -R a+rwX %3"_s.arg(
            QString::number(memos), sound, folder));
    const auto size = quint64(QFileInfo(sound).size());

    const QString user = u"ann"_s, password = u"a:b%2F 1"_s;
    const auto address = [](const char *scheme, const QString &host) {
        return QString::fromUtf8(scheme) + u"://ann:a%3Ab%252F%201@"_s + host;
    };
    const QString web = u"127.0.0.1:"_s + webPort, ftp = u"127.0.0.1:"_s + ports[0],
                  ssh = u"127.0.0.1:"_s + ports[2];
    const QList<Place> places{
        {"WebDAV", web + u"/open"_s, {}, {}, {}, u"http://%1/open"_s.arg(web)},
        {"FTP", ftp, {}, user, password, address("ftp", ftp)},
        {"SFTP", ssh, {}, user, password, address("sftp", ssh)},
    };
    for (const Place &place : places)
        if (argc < 2 || QString::fromUtf8(argv[1]) == QString::fromUtf8(place.type))
            compare(place, size, home.path());
    stopPeer(ftpServer);
    stopPeer(webServer);
}
