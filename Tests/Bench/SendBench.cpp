// Sends 100 memos of 10 MB to Apache with WebDAV on this machine, and lets curl send the same files one after
// the other. Run it in the project's folder, where the server's script is found; TMPDIR has to be open to the
// server's user.

#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Sonvera/Import/MemoImport.h"
#include "Sonvera/Sending/MemoSending.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Bench/Hour.h"
#include "Tests/Bench/Memory.h"
#include "Tests/Bench/Peers.h"

#include <QTemporaryDir>

int main() {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    qputenv("no_proxy", "*");
    constexpr int memos = 100, rounds = 3;
    const QTemporaryDir home, files, webFolder;
    qputenv("SONVERA_HOME", home.path().toUtf8());
    QProcess server;
    const QString host = u"127.0.0.1:"_s + startPeer(server, u"webdav-server"_s, webFolder.path())[2];
    AudioSession::setShared(make<AudioSession>(std::make_shared<SimulatedAudioDevices>()));

    const AudioFormat format{44100, 1};
    std::vector<float> noise(5'000'000);
    std::minstd_rand random;
    for (float &sample : noise)
        sample = float(random()) / float(random.max()) - 0.5f;
    const QString first = files.filePath(u"Memo 1.wav"_s);
    const auto writer = AudioFileWriter::create(first,
        {.type = AudioFileSettings::Type::Wav, .format = format}, AudioFileWriter::Placement::WhenFinished);
    writer->write(noise.data(), qint64(noise.size()));
    writer->finish();
    QList<Url> sounds{Url::fromFilePath(first, false)};
    for (int number = 2; number <= memos; ++number) {
        sounds << Url::fromFilePath(files.filePath(u"Memo %1.wav"_s.arg(number)), false);
        QFile::copy(first, sounds.last().path());
    }
    const auto list = make<RecordingListWithDBStorage>(home.path() + u"/recordingsdb.sql"_s);
    const auto coordinator = make<RecordingAudioManager>();
    coordinator->setRecordingList(list);
    auto &loop = MainLoop::shared();
    bool isDone = false;
    MemoImport::importFiles(list, sounds, [&](const auto &) { isDone = true; });
    loop.runUntil([&] { return isDone; }, 1000);
    MemoWork::fileOperationQueue()->drain();

    const auto account =
        KTACAccount::accountForServiceURL(Url::fromString(u"http://ann:a%20b@%1/"_s.arg(host)));
    const auto send = [&] {
        const auto progresses = KTUISendSelectorViewController::sendToServer(
            {.account = account, .items = MemoSending::itemsForMemos(coordinator, list->arrayCopy())},
            nullptr);
        const auto haveEnded = [&] {
            return std::ranges::all_of(
                progresses, [](const auto &progress) { return progress->isStopped(); });
        };
        loop.runUntil(haveEnded, 1000);
        for (const auto &progress : progresses)
            require(progress->isComplete(), progress->error());
    };
    const QString place = u"http://ann:a%20b@%1/"_s.arg(host);
    for (int round = 0; round < rounds; ++round) {
        const qint64 before = memoryInKilobytes();
        const double ours = secondsFor(send);
        const qint64 most = memoryInKilobytes("VmHWM:");
        run(u"rm -r %1/store/*"_s.arg(webFolder.path()));
        const double curls = secondsFor([&] {
            run(u"for n in $(seq %1); do curl -sf --anyauth -T \"%2/Memo $n.wav\" %3$n.wav >/dev/null "
                "|| exit 1; done"_s.arg(QString::number(memos), files.path(), place));
        });
        run(u"rm -r %1/store/*"_s.arg(webFolder.path()));
        std::printf("%d memos in %.2f s, curl %.2f s: %.2f times; %lld MB before, %lld MB at most\n", memos,
            ours, curls, ours / curls, (long long)before / 1024, (long long)most / 1024);
        std::fflush(stdout);
    }
    list->closeDatabase();
    stopPeer(server);
}
