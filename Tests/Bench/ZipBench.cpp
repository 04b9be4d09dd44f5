// Packs and unpacks a sound recording, and lets zip, unzip and 7z do the same. Processor time counts, since
// the other programs may use several threads.

#include "Quillar/QLFileArchive.h"

#include <QDir>
#include <QElapsedTimer>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>

#include <cmath>
#include <cstdio>
#include <random>

#include <sys/resource.h>

namespace {
// Also the size that all speeds are worked out from, so the recording must really be that long.
constexpr int megabytes = 64;

// User and system time together. With RUSAGE_CHILDREN, the kernel counts just those children that
// have ended and been waited for.
double processorSeconds(int who) {
    rusage usage;
    getrusage(who, &usage);
    const auto seconds = [](const timeval &time) {
        return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
    };
    return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

// The least of three rounds, as other load on the machine can only add to the time. Starting from
// infinity lets the first round always count.
double best(int who, const std::function<void()> &work) {
    double result = INFINITY;
    for (int round = 0; round < 3; ++round) {
        const double start = processorSeconds(who);
        work();
        result = std::min(result, processorSeconds(who) - start);
    }
    return result;
}

/// Two tones and some noise, in 16 bits.
void writeRecording(const QString &path) {
    // A fixed seed gives the same noise, and so the same work, in each run.
    std::mt19937 random(1);
    QByteArray sound;
    // 64 << 19 is 33,554,432 frames, which at two bytes each make 64 MB.
    for (int frame = 0; frame < megabytes << 19; ++frame) {
        const double tone = 6000 * std::sin(frame * 0.031) + 3000 * std::sin(frame * 0.0071);
        // At most 6000 + 3000 + 31 = 9031, well within 16 bits.
        const auto sample = static_cast<qint16>(tone + static_cast<int>(random() % 32));
        sound.append(reinterpret_cast<const char *>(&sample), sizeof sample);
    }
    QFile file(path);
    if (!file.open(QIODevice::WriteOnly) || file.write(sound) != sound.size())
        std::exit(1);
}
} // namespace

int main() {
    QTemporaryDir folder;
    const QString source = folder.filePath("memo.wav");
    writeRecording(source);

    // Measures this process and returns the seconds, for theirs() to compare with.
    const auto ours = [&](const char *name, const std::function<bool()> &work) {
        const double seconds = best(RUSAGE_SELF, [&] {
            if (!work())
                std::exit(1);
        });
        std::printf("%-34s %6.1f MB/s\n", name, megabytes / seconds);
        return seconds;
    };
    // Below 1 in the last column means that we are quicker: 2 s of ours against 4 s of theirs
    // print as 0.50.
    const auto theirs = [&](const QStringList &command, double compared) {
        const double seconds = best(RUSAGE_CHILDREN, [&] {
            // zip would update an archive that is there already, which is other work than making
            // one.
            QFile::remove(folder.filePath("other.zip"));
            QProcess process;
            process.setWorkingDirectory(folder.path());
            process.start(command.first(), command.mid(1));
            // The wait also makes the child's time show up in RUSAGE_CHILDREN.
            if (!process.waitForFinished(-1) || process.exitCode() != 0)
                std::exit(1);
        });
        std::printf("%-34s %6.1f MB/s   we take %.2f of its time\n",
            command.join(' ').left(34).toUtf8().constData(), megabytes / seconds, compared / seconds);
    };
    // The archive of the last round stays in the folder, where the extractions further down need
    // it.
    const auto pack = [&](const QString &name, ZipArchive::EncryptionType type) {
        QFile::remove(folder.filePath(name));
        return QLFileArchive::archiveWithArchivePath(folder.filePath(name), "secret")
                   ->deflateFile(source, "memo.wav", false, {}, type) == ZipArchive::Done;
    };
    // Takes the first entry, the one that pack() has written. The archive must not be empty, as
    // front() doesn't check.
    const auto unpack = [&](const QString &name) {
        const auto archive = QLFileArchive::archiveWithArchivePath(folder.filePath(name), "secret");
        return archive->inflateFile(archive->centralDirectory().front(), folder.filePath("out.wav")) ==
               ZipArchive::Done;
    };

    const double deflate = ours("deflate", [&] { return pack("plain.zip", ZipArchive::NoEncryption); });
    theirs({"zip", "-q", "-9", "other.zip", "memo.wav"}, deflate);
    theirs({"zip", "-q", "other.zip", "memo.wav"}, deflate);
    // -mmt1 keeps 7z to one thread.
    theirs({"7z", "a", "-mmt1", "-tzip", "other.zip", "memo.wav"}, deflate);
    const double aes = ours("deflate, AES-256", [&] { return pack("aes.zip", ZipArchive::AESEncryption); });
    // 2.0 s without and 2.2 s with encryption print as +10.0 %.
    std::printf("%-34s %+5.1f %%\n", "AES on top", 100 * (aes / deflate - 1));
    theirs({"7z", "a", "-mmt1", "-tzip", "-mem=AES256", "-psecret", "other.zip", "memo.wav"}, aes);

    const double inflate = ours("extract", [&] { return unpack("plain.zip"); });
    // -o overwrites without asking, as -y does for 7z. Otherwise the second round would stop at a
    // question about the file from the first.
    theirs({"unzip", "-qo", "plain.zip"}, inflate);
    theirs({"7z", "x", "-mmt1", "-y", "plain.zip"}, inflate);
    const double decrypt = ours("extract, AES-256", [&] { return unpack("aes.zip"); });
    theirs({"7z", "x", "-mmt1", "-y", "-psecret", "aes.zip"}, decrypt);

    // Notes beside memos, say.
    constexpr int count = 10'000;
    QDir(folder.path()).mkdir("many");
    // The number at the end makes each file differ from the others.
    for (int number = 0; number < count; ++number) {
        QFile file(folder.filePath("many/" + QString::number(number)));
        if (!file.open(QIODevice::WriteOnly) ||
            file.write(QByteArray(500, 'x') + QByteArray::number(number)) < 0)
            return 1;
    }
    // By the clock, not in processor time as above, so waiting for the disk counts here.
    const auto secondsOf = [](const std::function<bool()> &work) {
        QElapsedTimer timer;
        timer.start();
        if (!work())
            std::exit(1);
        return static_cast<double>(timer.nsecsElapsed()) / 1e9;
    };
    double own = INFINITY, zip = INFINITY;
    for (int round = 0; round < 3; ++round) {
        // Both must start from nothing in each round, and other.zip is still there from the
        // comparisons above.
        for (const QString &name : {"own.zip", "other.zip"})
            QFile::remove(folder.filePath(name));
        own = std::min(own, secondsOf([&] {
            return QLFileArchive::archiveWithArchivePath(folder.filePath("own.zip"))
                       ->deflateDirectoryRelativeToPath(folder.filePath("many"), folder.path(), false) ==
                   ZipArchive::Done;
        }));
        // Changing the folder first makes zip store the names as many/0 and so on, relative like
        // ours.
        zip = std::min(zip, secondsOf([&] {
            return QProcess::execute("sh", {"-c", "cd " + folder.path() + " && zip -qr other.zip many"}) == 0;
        }));
    }
    std::printf("%d small files: %.2f s, zip %.2f s, ratio %.2f\n", count, own, zip, own / zip);

    // Each addition writes the directory again.
    QFile(folder.filePath("small")).open(QIODevice::WriteOnly);
    // One archive object serves all 1,000 additions, so the directory to be written grows from one
    // entry to 1,000.
    const auto archive = QLFileArchive::archiveWithArchivePath(folder.filePath("many.zip"));
    std::vector<double> microseconds;
    for (int number = 0; number < 1000; ++number) {
        QElapsedTimer timer;
        timer.start();
        archive->deflateFile(folder.filePath("small"), QString::number(number), false);
        microseconds.push_back(static_cast<double>(timer.nsecsElapsed()) / 1000);
    }
    // The median of 21 additions, with ten on either side of index 10. From 979 on, these are the
    // last ones, as 979 + 21 = 1000.
    const auto median = [&](int from) {
        std::vector<double> some(microseconds.begin() + from, microseconds.begin() + from + 21);
        std::nth_element(some.begin(), some.begin() + 10, some.end());
        return some[10];
    };
    std::printf("add a small file: the first ones %.0f us, the 1,000th %.0f us\n", median(0), median(979));
}
