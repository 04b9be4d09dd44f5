#include "SonveraShared/Audio/AudioFileConverter.h"
#include "Tests/Bench/Hour.h"

#include <QFileInfo>
#include <QTemporaryDir>
#include <QTemporaryFile>

#include <algorithm>

namespace {
/// For ffmpeg, with the coder that exports use, too.
const QStringList toM4a{u"-b:a"_s, u"64k"_s, u"-aac_coder"_s, u"fast"_s};

SoundPart piece(const QString &path, double from = 0, std::optional<double> length = {}) {
    return {Url::fromFilePath(path, false), from, length};
}

void write(const QList<SoundPart> &list, const QString &path, AudioFileSettings::Type type) {
    Error error;
    const auto composition = AudioFileConverter::compositionFromSourceFileDescription(list, false, &error);
    require(bool(composition), error);
    bool isWritten = false;
    AudioFileConverter::consolidateComposition(*composition, Url::fromFilePath(path, false), {.type = type},
        false,
        [&](bool result, const Error &reason) {
            isWritten = result;
            error = reason;
        })
        ->waitForFinishWithTimeout();
    require(isWritten, error);
}

void runFfmpeg(const QList<SoundPart> &list, const QStringList &options, const QString &path) {
    QTemporaryFile file(QFileInfo(path).path() + u"/list"_s);
    file.open();
    file.write("ffconcat version 1.0\n");
    for (const SoundPart &piece : list) {
        file.write("file " + piece.file.lastPathComponent().toUtf8() + '\n');
        if (piece.length)
            file.write("inpoint " + QByteArray::number(piece.from) + "\noutpoint " +
                       QByteArray::number(piece.from + *piece.length) + '\n');
    }
    file.close();
    run(QStringList{u"-i"_s, file.fileName()} + options + QStringList{path});
}

/// Copies sound that has the file's format already. The file is on the disk then, as ours is.
void writeWithFfmpeg(QList<SoundPart> list, const QStringList &encoding, const QString &path) {
    const QString format = list.first().file.pathExtension();
    for (SoundPart &part : list) {
        // It would leave out whatever has another format than the first.
        if (part.file.pathExtension() == format)
            continue;
        const QString encoded = path + u'.' + format;
        runFfmpeg({part}, toM4a, encoded);
        part = piece(encoded);
    }
    const bool isCopied = path.endsWith(u'.' + format);
    runFfmpeg(list, isCopied ? QStringList{u"-c"_s, u"copy"_s} : encoding, path);
    QProcess::execute(u"sync"_s, {path});
}
} // namespace

// An hour of sound, whole, in 200 pieces in another order, and with a minute more, to files of each kind,
// against ffmpeg doing the same at the same priority.
int main() {
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    QTemporaryDir folder;
    const QString wave = folder.filePath(u"hour.wav"_s), hour = folder.filePath(u"hour.m4a"_s),
                  minute = folder.filePath(u"minute.wav"_s);
    makeHour(wave, {.type = AudioFileSettings::Type::Wav});
    write({piece(wave)}, hour, AudioFileSettings::Type::M4a);
    write({piece(wave, 0, 60)}, minute, AudioFileSettings::Type::Wav);

    constexpr int Cuts = 200, Seconds = 3600 / Cuts;
    QList<SoundPart> cut;
    for (int place = 0; place < Cuts; ++place)
        cut.append(piece(hour, place * Seconds, Seconds));
    std::shuffle(cut.begin(), cut.end(), std::minstd_rand());

    const struct {
        const char *name;
        QList<SoundPart> list;
    } sources[] = {{"an hour of WAV", {piece(wave)}}, {"an hour of M4A", {piece(hour)}},
        {"an hour in 200 pieces", cut}, {"an hour and a minute", {piece(hour), piece(minute)}}};
    const struct {
        const char *name;
        AudioFileSettings::Type type;
        QStringList options;
    } targets[] = {
        {"m4a", AudioFileSettings::Type::M4a, toM4a},
        {"mp3", AudioFileSettings::Type::Mp3, {u"-q:a"_s, u"4"_s}},
        {"wav", AudioFileSettings::Type::Wav, {}},
    };
    for (const auto &source : sources) {
        for (const auto &target : targets) {
            const QString end = QString::fromLatin1(target.name);
            const double own =
                secondsFor([&] { write(source.list, folder.filePath(u"own."_s + end), target.type); });
            const double other = secondsFor(
                [&] { writeWithFfmpeg(source.list, target.options, folder.filePath(u"other."_s + end)); });
            std::printf("%s to %s: %.1f s, ffmpeg %.1f s, ratio %.2f\n", source.name, target.name, own, other,
                own / other);
        }
    }
}
