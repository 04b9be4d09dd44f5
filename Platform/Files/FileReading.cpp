#include "Platform/Files/FileReading.h"

#include "Platform/Files/Containers.h"

#include <QCryptographicHash>
#include <QDir>
#include <QFileInfo>
#include <QHash>

#include <mutex>
#include <optional>
#include <shared_mutex>

namespace {
struct Record {
    std::mutex mutex;
    /// Where each file that is being read has one, as long as the number of times that it has ended the
    /// program, and one more.
    std::optional<QDir> folder;
    /// How often those that earlier runs have left did so.
    QHash<QString, qint64> endings;
    /// Suspects have it for themselves.
    std::shared_mutex turns;
};

Record &record() {
    static Record record;
    return record;
}

/// Of another one once the file has changed.
QString nameFor(const QString &path) {
    const QFileInfo file(path);
    const QString state = path + u'\n' + QString::number(file.size()) + u'\n' +
                          QString::number(file.lastModified().toMSecsSinceEpoch());
    return QString::fromLatin1(QCryptographicHash::hash(state.toUtf8(), QCryptographicHash::Sha1).toHex());
}

template <typename Lock>
std::shared_ptr<void> turn() {
    return std::make_shared<Lock>(record().turns);
}
} // namespace

void FileReading::keepRecord() {
    QDir folder(Containers::library() + u"/Files Being Read"_s);
    folder.mkpath(u"."_s);
    const std::lock_guard lock(record().mutex);
    record().endings.clear();
    for (const QFileInfo &file : folder.entryInfoList(QDir::Files))
        record().endings.insert(file.fileName(), file.size());
    record().folder = folder;
}

bool FileReading::isSuspect(const QString &path) {
    const std::lock_guard lock(record().mutex);
    return !record().endings.isEmpty() && record().endings.contains(nameFor(path));
}

void FileReading::allow(const QString &path) {
    const std::lock_guard lock(record().mutex);
    if (!record().endings.isEmpty() && record().endings.remove(nameFor(path)))
        record().folder->remove(nameFor(path));
}

FileReading::FileReading(const QString &path) {
    constexpr qint64 MostEndings = 2;
    qint64 endings = 0;
    std::optional<QDir> folder;
    {
        const std::lock_guard lock(record().mutex);
        folder = record().folder;
        if (!folder)
            return;
        m_name = nameFor(path);
        endings = record().endings.value(m_name);
    }
    m_isAllowed = endings < MostEndings;
    if (!m_isAllowed)
        return;
    m_turn =
        endings ? turn<std::unique_lock<std::shared_mutex>>() : turn<std::shared_lock<std::shared_mutex>>();
    // Whoever can't write it has other troubles.
    QFile file(folder->filePath(m_name));
    if (file.open(QFile::WriteOnly))
        file.write(QByteArray(endings + 1, '.'));
}

FileReading::~FileReading() {
    if (!m_turn)
        return;
    const std::lock_guard lock(record().mutex);
    record().endings.remove(m_name);
    record().folder->remove(m_name);
}
