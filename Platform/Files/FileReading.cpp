#include "Platform/Files/FileReading.h"

#include "Platform/Files/Containers.h"
#include "Platform/Kernel/SystemPath.h"

#include <QCryptographicHash>
#include <QDir>
#include <QHash>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <optional>

namespace {
constexpr qint64 MostEndings = 2;
constexpr FileReading::Library Libraries[] = {FileReading::Library::Sound, FileReading::Library::Tags};

struct Record {
    std::mutex mutex;
    /// Has a note for each file that is being read: as many dots as it has ended the program, one more, and
    /// its path.
    std::optional<QDir> folder;
    /// How often those that earlier runs have left did so, by the names of their notes.
    QHash<QString, qint64> endings;
    QStringList waiting;
    /// The notes of this run.
    QStringList present;
    /// Suspects are read one after the other. Nobody else waits for them, as one may take forever.
    std::mutex suspects;
};

Record &record() {
    static Record record;
    return record;
}

/// Whatever links lead there.
QString placeOf(const QString &path) {
    const std::unique_ptr<char, decltype(&std::free)> place(
        ::realpath(systemPath(path).constData(), nullptr), &std::free);
    return place ? textOf(place.get()) : path;
}

/// Of another one once the file has changed.
QString nameFor(const QString &place, FileReading::Library library) {
    struct stat status = {};
    isThere(systemPath(place), &status);
    QByteArray state = place.toUtf8();
    for (const qint64 value : {qint64(status.st_size), qint64(status.st_mtim.tv_sec),
             qint64(status.st_mtim.tv_nsec), qint64(library)})
        state += '\n' + QByteArray::number(value);
    return QString::fromLatin1(QCryptographicHash::hash(state, QCryptographicHash::Sha1).toHex());
}
} // namespace

void FileReading::keepRecord() {
    QDir folder(Containers::library() + u"/Files Being Read"_s);
    folder.mkpath(u"."_s);
    const std::lock_guard lock(record().mutex);
    record().endings.clear();
    record().waiting.clear();
    for (const QString &name : folder.entryList(QDir::Files)) {
        QFile file(folder.filePath(name));
        const QByteArray note = file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
        const qint64 endings = note.indexOf('/');
        const QString path = QString::fromUtf8(note.sliced(std::max<qint64>(endings, 0)));
        if (endings <= 0 || std::ranges::none_of(
                                Libraries, [&](Library library) { return nameFor(path, library) == name; })) {
            // The file has changed, or gone.
            file.remove();
            continue;
        }
        record().endings.insert(name, endings);
        if (endings < MostEndings && !record().waiting.contains(path))
            record().waiting << path;
    }
    record().folder = folder;
}

void FileReading::closeRecord() {
    const std::lock_guard lock(record().mutex);
    for (const QString &name : std::as_const(record().present))
        record().folder->remove(name);
    record().present.clear();
    record().folder.reset();
}

FileReading::Turn FileReading::turnOf(const QString &path) {
    const std::lock_guard lock(record().mutex);
    if (record().endings.isEmpty())
        return Turn::Now;
    const QString place = placeOf(path);
    qint64 endings = 0;
    for (const Library library : Libraries)
        endings = std::max(endings, record().endings.value(nameFor(place, library)));
    return endings >= MostEndings                            ? Turn::Never
           : endings > 0 && record().waiting.contains(place) ? Turn::AfterOthers
                                                             : Turn::Now;
}

QStringList FileReading::waiting() {
    const std::lock_guard lock(record().mutex);
    return record().waiting;
}

void FileReading::stopWaiting(const QString &path) {
    const std::lock_guard lock(record().mutex);
    record().waiting.removeAll(path);
}

void FileReading::allow(const QString &path) {
    const std::lock_guard lock(record().mutex);
    if (record().endings.isEmpty())
        return;
    const QString place = placeOf(path);
    for (const Library library : Libraries)
        if (const QString name = nameFor(place, library); record().endings.remove(name))
            record().folder->remove(name);
}

FileReading::FileReading(const QString &path, Library library) {
    {
        const std::lock_guard lock(record().mutex);
        if (!record().folder)
            return;
    }
    const QString place = placeOf(path), name = nameFor(place, library);
    std::unique_lock lock(record().mutex);
    const qint64 endings = record().endings.value(name);
    m_isAllowed = endings < MostEndings;
    if (!m_isAllowed)
        return;
    if (endings) {
        lock.unlock();
        m_turn = std::unique_lock(record().suspects);
        lock.lock();
    }
    if (!record().folder)
        return;
    m_name = name;
    record().present << name;
    // Whoever can't write it has other troubles.
    QFile file(record().folder->filePath(name));
    if (file.open(QFile::WriteOnly))
        file.write(QByteArray(endings + 1, '.') + place.toUtf8());
}

FileReading::~FileReading() {
    if (m_name.isEmpty())
        return;
    const std::lock_guard lock(record().mutex);
    record().endings.remove(m_name);
    // Somebody else may still be reading it.
    if (record().present.removeOne(m_name) && !record().present.contains(m_name))
        record().folder->remove(m_name);
}
