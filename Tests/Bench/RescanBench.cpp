#include "Platform/Files/Containers.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/RecordingList.h"
#include "Tests/Bench/Times.h"

#include <QFile>
#include <QProcess>
#include <QTemporaryDir>

#include <cstdio>

#include <sys/inotify.h>
#include <unistd.h>

// A scan of the recordings folder in which nothing has changed, against `ls -l` of it. Says how many of its
// files were opened.

namespace {

/// How many files were opened since the last call.
int opened(int watch) {
    int count = 0;
    alignas(inotify_event) char buffer[65536];
    for (ssize_t size; (size = read(watch, buffer, sizeof buffer)) > 0;)
        for (ssize_t at = 0; at < size;) {
            const auto event = reinterpret_cast<const inotify_event *>(buffer + at);
            count += event->len > 0;
            at += ssize_t(sizeof(inotify_event)) + event->len;
        }
    return count;
}

void measure(int count) {
    const QTemporaryDir home;
    qputenv("SONVERA_HOME", home.path().toUtf8());
    Containers::reset();
    const auto list = make<RecordingList>();
    const QString folder = MemoFolders::documentsReferencePath();
    for (int i = 0; i < count; ++i) {
        QFile file(MemoFolders::absoluteFilePathFor(u"Memo %1.m4a"_s.arg(i)));
        if (!file.open(QFile::WriteOnly) || file.write(QByteArray(100, 'x')) != 100)
            std::abort();
    }
    QList<Recording::Pointer> recordings;
    const auto files = FileManager::defaultManager().filesInFolder(folder);
    for (const FolderFile &file : *files) {
        const RecordingRow row{.uid = file.name,
            .title = file.name,
            .fileName = file.name,
            .fileModified = file.modificationDate};
        recordings.append(make<Recording>(row, RecordingDatabase::Pointer(), list));
    }
    list->addRecordings(recordings);

    const int watch = inotify_init1(IN_NONBLOCK);
    inotify_add_watch(watch, folder.toUtf8().constData(), IN_OPEN);
    double best = 1e9, rival = 1e9;
    int openedCount = 0;
    for (int round = 0; round < 5; ++round) {
        opened(watch);
        best = std::min(best, milliseconds([&] {
            const auto progress = list->updateAndAddRecordingsForReferenceLocations();
            RecordingList::listOperationQueue()->drain();
        }));
        openedCount += opened(watch);
        rival = std::min(rival, milliseconds([&] {
            QProcess ls;
            ls.setStandardOutputFile(QProcess::nullDevice());
            ls.start(u"ls"_s, {u"-l"_s, folder});
            ls.waitForFinished();
        }));
        MainLoop::shared().runPending();
    }
    if (list->count() != count)
        std::abort();
    std::printf("%d files: scanned in %.1f ms, %d opened; ls -l: %.1f ms\n", count, best, openedCount, rival);
    close(watch);
}

} // namespace

int main() {
    for (const int count : {1'000, 10'000})
        measure(count);
}
