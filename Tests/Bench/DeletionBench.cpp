// Memos with their files into the trash, all at once, against `gio trash` of as many files.

#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Files/Containers.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "SonveraShared/Model/RowSync.h"
#include "Tests/Bench/Hour.h"
#include "Tests/Bench/Memory.h"

#include <QDir>
#include <QTemporaryDir>

#include <thread>

namespace {
/// Copies of a second of sound.
void fill(const QString &folder, int count) {
    QDir().mkpath(folder);
    const QString first = folder + u"/Memo 0.m4a"_s;
    const AudioFormat format{44100, 1};
    const std::vector<float> second(size_t(format.sampleRate));
    const auto writer =
        AudioFileWriter::create(first, {.format = format}, AudioFileWriter::Placement::WhenFinished);
    writer->write(second.data(), format.sampleRate);
    writer->finish();
    for (int number = 1; number < count; ++number)
        QFile::copy(first, folder + u"/Memo %1.m4a"_s.arg(number));
}

int threads() {
    return int(QDir(u"/proc/self/task"_s).entryList(QDir::Dirs | QDir::NoDotAndDotDot).size());
}

void measure(int count) {
    const QTemporaryDir home, other;
    qputenv("SONVERA_HOME", home.path().toUtf8());
    Containers::reset();
    KTNSFileManagerTrash::setupDefaultManagerWithBaseURL(
        KTNSFileManager::appLibraryURL().appendingPathComponent(u"KTTrash"_s, true));
    fill(MemoFolders::documentsReferencePath(), count);
    fill(other.filePath(u"files"_s), count);
    const auto list = make<RecordingListWithDBStorage>(home.filePath(u"recordingsdb.sql"_s));
    QList<Recording::Pointer> memos;
    for (int number = 0; number < count; ++number) {
        const auto memo = list->addRecording();
        memo->setFileName(u"Memo %1.m4a"_s.arg(number), false);
        memos.append(memo);
    }
    MemoWork::fileOperationQueue()->sync([&] {
        RowSync rows;
        const RowSync::Use use(rows);
        for (const auto &memo : std::as_const(memos))
            memo->commitSynchronously(true);
    });
    MemoWork::fileOperationQueue()->drain();

    const qint64 before = memoryInKilobytes();
    qint64 memory = 0;
    int most = 0;
    std::atomic<bool> isDone = false;
    std::thread watcher([&] {
        for (; !isDone; std::this_thread::sleep_for(std::chrono::milliseconds(20))) {
            most = std::max(most, threads());
            memory = std::max(memory, memoryInKilobytes());
        }
    });
    const double own = secondsFor([&] {
        list->eraseAndRemoveRecordings(memos, [&](const auto &) { isDone = true; });
        MainLoop::shared().runUntil([&] { return bool(isDone); }, 1000);
        MemoWork::fileOperationQueue()->drain();
    });
    watcher.join();
    if (!QDir(MemoFolders::documentsReferencePath()).entryList(QDir::Files).isEmpty())
        std::abort();
    qputenv("XDG_DATA_HOME", other.path().toUtf8());
    const double gio = secondsFor([&] {
        QProcess::execute(
            u"sh"_s, {u"-c"_s, u"find %1/files -type f -print0 | xargs -0 gio trash"_s.arg(other.path())});
    });
    std::printf("%d memos into the trash: %.2f s, gio trash %.2f s, ratio %.1f; %d threads, %lld MB more\n",
        count, own, gio, own / gio, most, (long long)(memory - before) / 1024);
}
} // namespace

int main(int argc, char **argv) {
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    // As in the program, which hears what happens in the memos' folder.
    AppLifecycle::shared()->setState(AppLifecycle::State::Active);
    for (const int count : argc > 1 ? QList{atoi(argv[1])} : QList{1'000, 10'000})
        measure(count);
}
