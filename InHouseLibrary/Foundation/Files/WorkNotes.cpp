/*
 * Keeps each note as a property list file in one folder. Writing goes through a temporary file
 * that is renamed over the old one, so a reader finds either the old note or the new one. Without
 * an ending, the file is named by a hash and wraps the note together with its key and a number
 * that gives its place in the order; with one, the file holds the bare note and its name stands
 * for the key. Reading, listing and removing all rely on this same split, and a missing file is no
 * failure to any of them.
 */
#include "InHouseLibrary/Foundation/Files/WorkNotes.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Files/FileWrites.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/DispatchQueue.h"

#include <QCryptographicHash>
#include <QDateTime>
#include <QMap>

#include <atomic>
#include <cerrno>

namespace {
// Of notes whose files don't tell their keys.
const QString keyKey = u"Key"_s, valuesKey = u"Values"_s, begunKey = u"Begun"_s;

/// Grows with each one, also from one start of the program to the next.
qint64 nextNumber() {
    // Starting from the clock in thousandths of a millisecond leaves room for 1000 numbers in
    // each: a start at 5 ms counts from 5001, one at 7 ms from 7001. The order across starts holds
    // as long as the clock isn't set back.
    static std::atomic<qint64> last = QDateTime::currentMSecsSinceEpoch() * 1000;
    return ++last;
}

bool failed(const Error &reason, Error *error) {
    static const auto logger = KTNSLogger::loggerForIdentifier(u"Notes"_s);
    logger->errorWithError(reason);
    return fail(error, reason);
}

/// No error when there is none.
std::optional<QVariantMap> readNote(const QString &path, Error *error = nullptr) {
    Error reason;
    const QVariant note = PropertyList::readFile(path, &reason);
    // A file that holds something other than a map gives an empty note here, not a missing one.
    if (!reason)
        return note.toMap();
    if (!reason.isNoSuchFile())
        failed(reason, error);
    return {};
}

/// The file is whole, or stays as it was.
bool writeFile(const QByteArray &bytes, const QString &path, bool waitsForDisk, Error *error) {
    FileManager &files = FileManager::defaultManager();
    const QString fresh = files.createTemporaryFile(path, error);
    if (fresh.isNull())
        return false;
    // The contents have to reach the disk before the rename does, or a power loss could leave the
    // note's name on an incomplete file.
    DiskFile file;
    bool isWritten = file.open(fresh, DiskFile::Mode::Writing, error) && file.writeAt(0, bytes, error) &&
                     (!waitsForDisk || file.sync(error));
    if (isWritten &&
        FileWrites::current()->rename(fresh.toUtf8().constData(), path.toUtf8().constData()) != 0)
        isWritten = fail(error, Error::fromErrno(errno, path, true));
    if (!isWritten)
        files.removeItem(fresh);
    else if (waitsForDisk)
        // The new name, too.
        file.sync();
    return isWritten;
}
} // namespace

const std::shared_ptr<DispatchQueue> &WorkNotes::queue() {
    // Never destroyed: files may be closed until the very end.
    static const auto &queue = *new std::shared_ptr<DispatchQueue>(DispatchQueue::serial(u"Notes"_s));
    return queue;
}

QString WorkNotes::folder() const {
    return Containers::library() + u'/' + m_folderName;
}

QString WorkNotes::pathOf(const QString &key) const {
    const auto hash = [&] {
        return QString::fromLatin1(
            QCryptographicHash::hash(key.toUtf8(), QCryptographicHash::Sha256).toHex());
    };
    // Some keys come from other people's files, and must not lead elsewhere.
    const bool isName = !key.startsWith(u'.') && !key.contains(u'/') && !key.contains(QChar::Null);
    // With the ending ".plist", the key "a" gives "a.plist", while "a/b" gives 64 hex digits and
    // ".plist". For the latter keys() answers the digits, which lead back to the same file.
    return folder() + u'/' + (m_ending && isName ? key : hash()) + m_ending.value_or(QString());
}

bool WorkNotes::write(const QString &key, const QVariantMap &note, Outlives outlives, Error *error) const {
    const QString path = pathOf(key);
    QVariantMap contents = note;
    if (!m_ending) {
        // A note that is written again keeps its number and so its place in keys(). One that is
        // new, or whose old file can't be read, gets the next number and goes to the end.
        const QVariant begun = readNote(path).value_or(QVariantMap()).value(begunKey);
        contents = {
            {keyKey, key}, {valuesKey, note}, {begunKey, begun.isValid() ? begun : QVariant(nextNumber())}};
    }
    Error reason;
    const QByteArray bytes = PropertyList::write(contents, PropertyList::Format::Binary, &reason);
    // The folder has to be there before the temporary file is made. The first step that fails ends
    // the chain, and its reason is logged and passed on.
    return (!bytes.isEmpty() && FileManager::defaultManager().createFolder(folder(), true, {}, &reason) &&
               writeFile(bytes, path, outlives == Outlives::PowerLoss, &reason)) ||
           failed(reason, error);
}

bool WorkNotes::remove(const QString &key, Error *error) const {
    Error reason;
    return FileManager::defaultManager().removeItem(pathOf(key), &reason) || reason.isNoSuchFile() ||
           failed(reason, error);
}

std::optional<QVariantMap> WorkNotes::read(const QString &key, Error *error) const {
    const auto note = readNote(pathOf(key), error);
    return !note || m_ending ? note : note->value(valuesKey).toMap();
}

QStringList WorkNotes::keys(Error *error) const {
    Error reason;
    // The folder is made by the first write, so a missing one just means that there are no notes.
    QStringList names = FileManager::defaultManager().contentsOfFolder(folder(), &reason);
    if (reason && !reason.isNoSuchFile())
        failed(reason, error);
    if (m_ending) {
        names.removeIf([this](const QString &name) { return !name.endsWith(*m_ending); });
        for (QString &name : names)
            name.chop(m_ending->size());
        return names;
    }
    // Sorted by number, which puts the keys in the order in which their notes were begun. The
    // hashed file names tell nothing of it.
    QMap<qint64, QString> keys;
    for (const QString &name : std::as_const(names)) {
        // An unreadable note sets the error but doesn't end the loop, so the others are still
        // listed.
        const auto note = readNote(folder() + u'/' + name, error);
        if (note && note->contains(keyKey))
            keys.insert(note->value(begunKey).toLongLong(), note->value(keyKey).toString());
    }
    return keys.values();
}
