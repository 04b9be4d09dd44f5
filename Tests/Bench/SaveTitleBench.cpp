// Saves a title into a small and a large memo, and lets AtomicParsley do the same.

#include "MPEG4/MP4File.h"
#include "Tests/Bench/Times.h"

#include <QFileInfo>
#include <QProcess>
#include <QTemporaryDir>

#include <cstdio>

int main() {
    QTemporaryDir folder(u"titles-XXXXXX"_s);
    QString piece = folder.filePath("piece.m4a");
    QProcess::execute("ffmpeg",
        {"-v", "error", "-f", "lavfi", "-i", "anoisesrc=d=60:r=44100", "-ac", "2", "-b:a", "256k", piece});
    double saving[2] = {};
    int number = 0;
    for (int repeats : {2, 260}) {
        QString path = folder.filePath(QString::number(repeats) + ".m4a");
        QProcess::execute("ffmpeg",
            {"-v", "error", "-stream_loop", QString::number(repeats), "-i", piece, "-c", "copy", path});
        double &ours = saving[repeats > 2];
        ours = medianMilliseconds([&] {
            auto file = MP4File::fileForUpdatingURL(Url::fromFilePath(path, false));
            auto items = file->metadata();
            items.append({"@nam", "itsk", u"Title %1"_s.arg(++number)});
            file->setMetadata(MP4File::metadataMakingUniqueKeysInMetadata(items));
            file->setOptimizeNeeded(false);
            if (!file->close())
                std::puts("failed");
        });
        double theirs = medianMilliseconds([&] {
            QProcess process;
            process.start("AtomicParsley", {path, "--title", u"Title %1"_s.arg(++number), "--overWrite"});
            process.waitForFinished(-1);
        });
        std::printf("%4lld MB: %.1f ms, AtomicParsley %.1f ms, %.2f of its time\n",
            QFileInfo(path).size() / 1'000'000, ours, theirs, ours / theirs);
    }
    std::printf("The large file takes %.2f times as long as the small one\n", saving[1] / saving[0]);
}
