/*
 * Keeps an index from model names to files in the Whisper folder, shared between threads behind
 * one mutex. update() reads the folder without the lock and then replaces the index in one go, so
 * names() and path() answer from memory and find nothing until it has run once. leaveOut()
 * remembers a file by its time of writing and has update() rebuild the index without it.
 */
#include "SonveraShared/Transcription/WhisperModels.h"

#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"

#include <QDateTime>
#include <QFileInfo>
#include <QMap>

#include <mutex>

namespace {
struct Known {
    std::mutex mutex;
    QMap<QString, QString> paths;
    /// With the time when the file was written.
    QMap<QString, QDateTime> unreadable;
};

Known &known() {
    // Never destroyed, so a thread that still asks while the program exits finds the mutex intact.
    static auto &known = *new Known;
    return known;
}

/// Whether it's what remains of a download that nobody has gone on with for a month.
bool isAbandoned(const QString &folder, const QString &file) {
    constexpr int days = 30;
    for (const QString &ending : {u".bin.part"_s, u".bin.whole"_s, u".bin.unpacked"_s}) {
        // "ggml-tiny.bin.part" loses its first 5 and last 9 characters, which leaves "tiny" for
        // runningDownload(). A file whose time can't be read gives 0 days and stays.
        if (file.startsWith(u"ggml-") && file.endsWith(ending))
            return !WhisperModels::runningDownload(file.sliced(5).chopped(ending.size())) &&
                   QFileInfo(folder + u'/' + file).lastModified().daysTo(QDateTime::currentDateTime()) > days;
    }
    return false;
}
} // namespace

QString WhisperModels::folder() {
    return Containers::caches() + u"/Whisper"_s;
}

const QList<WhisperModel> &WhisperModels::downloadable() {
    static const QList<WhisperModel> models = {
        {u"tiny"_s, 77'700'000, "bd577a113a864445d4c299885e0cb97d4ba92b5f"},
        {u"base"_s, 148'000'000, "465707469ff3a37a2b9b8d8f89f2f99de7299dac"},
        {u"small"_s, 488'000'000, "55356645c2b361a969dfd0ef2c5a50d530afd8d5"},
        {u"medium"_s, 1'534'000'000, "fd9727b6e1217c2f614f9b698455c4ffd82463b4"},
        {u"large-v3"_s, 3'095'000'000, "ad82bf6a9043ceed055076d0fd39f5f186ff8062"},
    };
    return models;
}

QStringList WhisperModels::names() {
    const std::lock_guard lock(known().mutex);
    return known().paths.keys();
}

QString WhisperModels::path(const QString &name) {
    const std::lock_guard lock(known().mutex);
    return known().paths.value(name);
}

void WhisperModels::update() {
    const QString folder = WhisperModels::folder();
    QMap<QString, QString> paths;
    for (const QString &file : FileManager::defaultManager().contentsOfFolder(folder)) {
        if (isAbandoned(folder, file))
            FileManager::defaultManager().removeItem(folder + u'/' + file);
        QString name = file;
        if (file.startsWith(u'.') || !name.endsWith(u".bin"))
            continue;
        name.chop(4);
        // "ggml-tiny.bin" and "tiny.bin" both become "tiny"; the one listed later wins.
        if (name.startsWith(u"ggml-"))
            name.remove(0, 5);
        if (!name.isEmpty())
            paths.insert(name, folder + u'/' + file);
    }
    const std::lock_guard lock(known().mutex);
    // The same time of writing means the file that whisper refused. One with another time at that
    // path is listed again.
    paths.removeIf([](const auto &model) {
        const auto found = known().unreadable.constFind(model.value());
        return found != known().unreadable.constEnd() && *found == QFileInfo(model.value()).lastModified();
    });
    known().paths = paths;
}

void WhisperModels::leaveOut(const QString &path) {
    {
        // update() takes the same mutex, which isn't recursive, so this lock has to be gone before
        // the call.
        const std::lock_guard lock(known().mutex);
        known().unreadable.insert(path, QFileInfo(path).lastModified());
    }
    update();
}
