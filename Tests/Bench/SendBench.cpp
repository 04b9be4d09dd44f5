// Sends 1,000 memos of 44 KB and 100 of 10 MB to Apache with WebDAV on this machine, and lets one curl send
// the same files, many at once. Run it in the project's folder, where the server's script is found; TMPDIR
// has to be open to the server's user.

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

namespace {
QList<Url> makeSounds(const QTemporaryDir &files, int count, size_t frames) {
    const AudioFormat format{44100, 1};
    std::vector<float> noise(frames);
    std::minstd_rand random;
    for (float &sample : noise)
        sample = float(random()) / float(random.max()) - 0.5f;
    const QString first = files.filePath(u"Memo 1.wav"_s);
    const auto writer = AudioFileWriter::create(first,
        {.type = AudioFileSettings::Type::Wav, .format = format}, AudioFileWriter::Placement::WhenFinished);
    writer->write(noise.data(), qint64(noise.size()));
    writer->finish();
    QList<Url> sounds{Url::fromFilePath(first, false)};
    for (int number = 2; number <= count; ++number) {
        sounds << Url::fromFilePath(files.filePath(u"Memo %1.wav"_s.arg(number)), false);
        QFile::copy(first, sounds.last().path());
    }
    return sounds;
}
} // namespace

int main() {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    qputenv("no_proxy", "*");
    constexpr int rounds = 3;
    const QTemporaryDir home, webFolder;
    qputenv("SONVERA_HOME", home.path().toUtf8());
    QProcess server;
    const QString place =
        u"http://ann:a%20b@127.0.0.1:%1/"_s.arg(startPeer(server, u"webdav-server"_s, webFolder.path())[2]);
    AudioSession::setShared(make<AudioSession>(std::make_shared<SimulatedAudioDevices>()));
    const auto list = make<RecordingListWithDBStorage>(home.path() + u"/recordingsdb.sql"_s);
    const auto coordinator = make<RecordingAudioManager>();
    coordinator->setRecordingList(list);
    const auto account = KTACAccount::accountForServiceURL(Url::fromString(place));
    auto &loop = MainLoop::shared();

    const struct {
        int count;
        int frames;
    } sets[] = {{1000, 22'000}, {100, 5'000'000}};
    for (const auto &set : sets) {
        const QTemporaryDir files;
        const QList<Url> sounds = makeSounds(files, set.count, set.frames);
        QList<Recording::Pointer> memos;
        MemoImport::importFiles(list, sounds, [&](const auto &imported) { memos = imported; });
        loop.runUntil([&] { return !memos.isEmpty(); }, 1000);
        MemoWork::fileOperationQueue()->drain();

        const auto send = [&] {
            const auto progresses = KTUISendSelectorViewController::sendToServer(
                {.account = account, .items = MemoSending::itemsForMemos(coordinator, memos)}, nullptr);
            const auto haveEnded = [&] {
                return std::ranges::all_of(
                    progresses, [](const auto &progress) { return progress->isStopped(); });
            };
            loop.runUntil(haveEnded, 1000);
            for (const auto &progress : progresses)
                require(progress->isComplete(), progress->error());
        };
        for (int round = 0; round < rounds; ++round) {
            const qint64 before = memoryInKilobytes();
            const double ours = secondsFor(send);
            const qint64 most = memoryInKilobytes("VmHWM:");
            run(u"rm -r %1/store/*"_s.arg(webFolder.path()));
            const double curls = secondsFor([&] {
                run(u"curl --no-progress-meter -fZ --fail-early --anyauth -T '%1/Memo [1-%2].wav' %3 > /dev/null"_s
                        .arg(files.path(), QString::number(set.count), place));
            });
            run(u"rm -r %1/store/*"_s.arg(webFolder.path()));
            std::printf(
                "%d memos of %d KB in %.2f s, curl %.2f s: %.2f times; %lld MB before, %lld MB at most\n",
                int(memos.size()), set.frames * 2 / 1000, ours, curls, ours / curls, (long long)before / 1024,
                (long long)most / 1024);
            std::fflush(stdout);
        }
    }
    list->closeDatabase();
    stopPeer(server);
}
