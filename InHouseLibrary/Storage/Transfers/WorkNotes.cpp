/*
 * Stores a map of values for each key as a binary property list in a file of its own. The file
 * also holds the key and a number given at the first write, by which keys() sorts. Nothing is
 * cached: reading, listing and writing all go to the files, and a new version is written aside and
 * then renamed over the old one.
 */
#include "InHouseLibrary/Storage/Transfers/WorkNotes.h"

#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Formats/PropertyList.h"

#include <QCryptographicHash>
#include <QDateTime>
#include <QDir>

#include <atomic>
#include <cstdio>

namespace {
const QString keyKey = u"Key"_s, valuesKey = u"Values"_s, begunKey = u"Begun"_s;

/// Grows with each one, also from one start of the program to the next.
qint64 nextNumber() {
    // Milliseconds times 1000 leave room for 1000 numbers in each millisecond, so a later start
    // begins higher: a start at 5000 ms gives 5000001 first.
    static std::atomic<qint64> last = QDateTime::currentMSecsSinceEpoch() * 1000;
    return ++last;
}
} // namespace

QString WorkNotes::folder() const {
    return Containers::library() + u'/' + m_folderName;
}

QString WorkNotes::pathOf(const QString &key) const {
    // Gives 64 hexadecimal digits for a key of any length, slashes included. The key can't be had
    // back from them, so the note holds it, too.
    const QByteArray hash = QCryptographicHash::hash(key.toUtf8(), QCryptographicHash::Sha256);
    return folder() + u'/' + QString::fromLatin1(hash.toHex());
}

void WorkNotes::write(const QString &key, const QVariantMap &values) const {
    FileManager &files = FileManager::defaultManager();
    const QString path = pathOf(key);
    // The number of an existing note is carried over, so that rewriting it doesn't move it to the
    // end of keys().
    const QVariant begun = PropertyList::readFile(path).toMap().value(begunKey);
    const QVariantMap note = {
        {keyKey, key}, {valuesKey, values}, {begunKey, begun.isValid() ? begun : QVariant(nextNumber())}};
    files.createFolder(folder(), true);
    const QString fresh = files.createTemporaryFile(path);
    QFile file(fresh);
    const QByteArray bytes = PropertyList::write(note, PropertyList::Format::Binary);
    const bool isWritten = file.open(QFile::WriteOnly) && file.write(bytes) == bytes.size() && file.flush();
    file.close();
    // The rename replaces the old note in one step, so a reader finds the old or the new one,
    // never half of one. After a failure the old note stays and only the fresh file goes.
    if (!isWritten || std::rename(fresh.toUtf8().constData(), path.toUtf8().constData()) != 0)
        files.removeItem(fresh);
}

void WorkNotes::remove(const QString &key) const {
    QFile::remove(pathOf(key));
}

QVariantMap WorkNotes::read(const QString &key) const {
    return PropertyList::readFile(pathOf(key)).toMap().value(valuesKey).toMap();
}

QStringList WorkNotes::keys() const {
    QMap<qint64, QString> keys;
    for (const QString &name : QDir(folder()).entryList(QDir::Files)) {
        const QVariantMap note = PropertyList::readFile(folder() + u'/' + name).toMap();
        if (note.contains(keyKey))
            keys.insert(note.value(begunKey).toLongLong(), note.value(keyKey).toString());
    }
    return keys.values();
}
