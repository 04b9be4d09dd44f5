#include "SonveraShared/Audio/AudioFileConverter.h"
#include "Tests/Bench/Hour.h"

#include <QFile>
#include <QTemporaryDir>

#include <algorithm>

namespace {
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
        // With the coder that exports use, too.
        {"m4a", AudioFileSettings::Type::M4a, {u"-b:a"_s, u"64k"_s, u"-aac_coder"_s, u"fast"_s}},
        {"mp3", AudioFileSettings::Type::Mp3, {u"-q:a"_s, u"4"_s}},
        {"wav", AudioFileSettings::Type::Wav, {}},
    };
    for (const auto &source : sources) {
        QFile list(folder.filePath(u"list"_s));
        list.open(QIODevice::WriteOnly);
        list.write("ffconcat version 1.0\n");
        for (const SoundPart &piece : source.list) {
            list.write("file " + piece.file.lastPathComponent().toUtf8() + '\n');
            if (piece.length)
                list.write("inpoint " + QByteArray::number(piece.from) + "\noutpoint " +
                           QByteArray::number(piece.from + *piece.length) + '\n');
        }
        list.close();
        for (const auto &target : targets) {
            const QString end = QString::fromLatin1(target.name);
            const double own =
                secondsFor([&] { write(source.list, folder.filePath(u"own."_s + end), target.type); });
            const double other = secondsFor([&] {
                run(QStringList{u"-i"_s, list.fileName()} + target.options +
                    QStringList{folder.filePath(u"other."_s + end)});
            });
            std::printf("%s to %s: %.1f s, ffmpeg %.1f s, ratio %.2f\n", source.name, target.name, own, other,
                own / other);
        }
    }
}
