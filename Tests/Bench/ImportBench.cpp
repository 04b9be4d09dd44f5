// Files imported as memos, against `cp` of as many files, and what that leaves in memory, against what a list
// of as many memos takes that was opened anew.

#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Linux/FreedMemory.h"
#include "Sonvera/Import/MemoImport.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Bench/Hour.h"
#include "Tests/Bench/Memory.h"

#include <QDir>
#include <QTemporaryDir>

namespace {
const QString database = u"/recordingsdb.sql"_s;

void settle() {
    MainLoop::shared().runUntil([] { return false; }, 1);
    MemoWork::fileOperationQueue()->drain();
    MainLoop::shared().runUntil([] { return false; }, 1);
}

/// Copies of five seconds of noise, which nobody has just written, as most that people import.
QList<Url> makeFiles(const QTemporaryDir &folder, int count) {
    const QString first = folder.filePath(u"Memo 0.m4a"_s);
    const AudioFormat format{44100, 1};
    std::vector<float> noise(size_t(format.sampleRate) * 5);
    std::minstd_rand random;
    for (float &sample : noise)
        sample = float(random()) / float(random.max()) - 0.5f;
    const auto writer =
        AudioFileWriter::create(first, {.format = format}, AudioFileWriter::Placement::WhenFinished);
    writer->write(noise.data(), qint64(noise.size()));
    writer->finish();
    QList<Url> files{Url::fromFilePath(first, false)};
    for (int number = 1; number < count; ++number) {
        const QString path = folder.filePath(u"Memo %1.m4a"_s.arg(number));
        QFile::copy(first, path);
        files.append(Url::fromFilePath(path, false));
    }
    const QVariant anHourAgo = QVariant::fromValue(Date::now().addingSeconds(-3600));
    for (const Url &file : std::as_const(files))
        FileManager::defaultManager().setAttributes(
            {{FileAttribute::modificationDate, anHourAgo}}, file.path());
    settle();
    return files;
}

void measure(int count, const QString &program) {
    const QTemporaryDir home, other, copies;
    qputenv("SONVERA_HOME", home.path().toUtf8());
    Containers::reset();
    const QList<Url> files = makeFiles(other, count);
    const auto list = make<RecordingListWithDBStorage>(home.path() + database);
    const qint64 before = memoryInKilobytes();
    const double own = secondsFor([&] {
        bool isDone = false;
        MemoImport::importFiles(list, files, [&](const auto &) { isDone = true; });
        MainLoop::shared().runUntil([&] { return isDone; }, 10'000);
        MemoWork::fileOperationQueue()->drain();
    });
    if (list->count() != count)
        std::abort();
    const double cp = secondsFor([&] { QProcess::execute(u"cp"_s, {u"-r"_s, other.path(), copies.path()}); });
    std::printf("%d files: %.2f s, cp %.2f s, ratio %.1f; ", count, own, cp, own / cp);
    settle();
    std::printf("%lld MB more, ", (long long)(memoryInKilobytes() - before) / 1024);
    std::fflush(stdout);
    list->closeDatabase();
    QProcess::execute(program, {home.path()});
}

/// What the memos of a folder take, once they are loaded.
void measureLoaded(const QString &home) {
    qputenv("SONVERA_HOME", home.toUtf8());
    const qint64 before = memoryInKilobytes();
    const auto list = make<RecordingListWithDBStorage>(home + database);
    settle();
    std::printf("when opened anew %lld MB\n", (long long)(memoryInKilobytes() - before) / 1024);
    list->closeDatabase();
}
} // namespace

int main(int argc, char **argv) {
    giveFreedMemoryBack();
    qputenv("QT_QPA_PLATFORM", "offscreen");
    if (argc > 1 && !QString::fromUtf8(argv[1]).toInt()) {
        measureLoaded(QString::fromUtf8(argv[1]));
        return 0;
    }
    // As in the program, which hears what happens in the memos' folder.
    AppLifecycle::shared()->setState(AppLifecycle::State::Active);
    for (const int count : {argc > 1 ? QString::fromUtf8(argv[1]).toInt() : 1'000})
        measure(count, QString::fromUtf8(argv[0]));
}
