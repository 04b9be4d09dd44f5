#include "SonveraShared/AudioFiles/Repair/M4ARepair.h"
#include "Tests/Bench/Memory.h"

#include <QFile>
#include <QProcess>
#include <QTemporaryDir>

#include <chrono>
#include <cstdio>

namespace {

double seconds(const std::function<void()> &call) {
    const auto start = std::chrono::steady_clock::now();
    call();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void ffmpeg(const QStringList &arguments) {
    if (QProcess::execute("ffmpeg", QStringList{"-nostdin", "-v", "error", "-y"} + arguments) != 0)
        std::exit(1);
}

} // namespace

// Repairing a recording of 100 MB, or as many as are given, that was interrupted, against ffmpeg copying and
// decoding the intact one.
int main(int argc, char **argv) {
    const qint64 megabytes = argc > 1 ? QByteArray(argv[1]).toLongLong() : 100;
    QTemporaryDir folder;
    const QString minute = folder.filePath("minute.m4a"), memo = folder.filePath("memo.m4a");
    ffmpeg(
        {"-f", "lavfi", "-i", "anoisesrc=color=pink:d=60:r=44100,tremolo=f=3:d=0.9", "-b:a", "128k", minute});
    const qint64 repeats = megabytes * 1'000'000 / QFile(minute).size();
    ffmpeg({"-stream_loop", QString::number(repeats), "-i", minute, "-c", "copy", memo});
    const double frames = double(repeats + 1) * 60 * 44100 / 1024;

    const QString copy = folder.filePath("copy.m4a");
    const double copying = seconds([&] { ffmpeg({"-i", memo, "-c", "copy", copy}); });
    QFile::remove(copy);
    const double decoding = seconds([&] { ffmpeg({"-i", memo, "-f", "null", "-"}); });
    // What a crash leaves: no size of the media data, and no movie behind it.
    QFile file(memo);
    if (!file.open(QFile::ReadWrite))
        return 1;
    const qint64 media = file.read(100).indexOf("mdat") - 4;
    file.seek(media);
    file.write(QByteArray(4, '\0'));
    file.resize(file.size() - file.size() / 50);
    file.close();
    const qint64 memory = memoryInKilobytes();
    bool isRepaired = false;
    const double repairing = seconds([&] { isRepaired = M4ARepair(memo); });
    std::printf(
        "%s in %.2f s, %.1f times as long as ffmpeg copies the file; %.0f frames measured each second, "
        "%.1f times as many as ffmpeg decodes; at most %lld MB more in memory\n",
        isRepaired ? "repaired" : "NOT REPAIRED", repairing, repairing / copying, frames / repairing,
        decoding / repairing, (long long)(memoryInKilobytes("VmHWM:") - memory) / 1024);
}
