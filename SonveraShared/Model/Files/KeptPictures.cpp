/*
 * Stores pictures as files, in one folder for each uid, under names hashed from the bookmark and
 * the picture, so that one that is already there needn't be written again. keep() makes a folder
 * match the given pictures; with none it removes the folder, which is how dropUnknown() clears
 * memos that have gone. find() reads a single picture back.
 */
#include "SonveraShared/Model/Files/KeptPictures.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/DiskRoom.h"
#include "Platform/Files/FileManager.h"
#include "SonveraShared/Model/Files/MemoWork.h"

#include <QCryptographicHash>

namespace {
const QString ending = u".kept"_s;

QString folder() {
    return Containers::library() + u"/Kept Pictures"_s;
}

/// Null where the uid, which may come from somebody else's file, can't be a name.
QString placeFor(const QString &uid) {
    // Refusing a leading dot and any slash keeps a uid such as "../x" from leading out of the
    // folder.
    const bool isName =
        !uid.isEmpty() && !uid.startsWith(u'.') && !uid.contains(u'/') && !uid.contains(QChar::Null);
    return isName ? folder() + u'/' + uid : QString();
}
} // namespace

QString KeptPictures::nameFor(const QString &bookmarkUid, const QByteArray &picture) {
    // All of them are asked for at each save. Those of one length hardly end alike.
    constexpr qsizetype compared = 4096;
    QCryptographicHash hash(QCryptographicHash::Sha1);
    // A picture of 10000 bytes adds its length and its last 4096 bytes, one of 100 bytes adds its
    // length and all it has.
    hash.addData(bookmarkUid.toUtf8() + '/' + QByteArray::number(picture.size()) + '/' +
                 picture.last(std::min(compared, picture.size())));
    return QString::fromLatin1(hash.result().toHex()) + ending;
}

void KeptPictures::keep(const QString &uid, const QHash<QString, QByteArray> &pictures) {
    const QString place = placeFor(uid);
    FileManager &files = FileManager::defaultManager();
    const QStringList present = place.isNull() ? QStringList() : files.contentsOfFolder(place);
    if (place.isNull() || (pictures.isEmpty() && present.isEmpty()))
        return;
    Error error;
    if (pictures.isEmpty()) {
        files.removeItem(place, &error);
    } else {
        files.createFolder(place, true);
        // A picture for which there isn't enough room is skipped without an error. It isn't in the
        // folder then, so the next keep() tries it again.
        for (const auto &[name, picture] : pictures.asKeyValueRange())
            if (!present.contains(name) && leavesRoomForRecordings(place, quint64(picture.size())))
                files.writeFile(picture, place + u'/' + name, &error);
        for (const QString &name : present)
            if (!pictures.contains(name))
                files.removeItem(place + u'/' + name, &error);
    }
    if (error)
        MemoWork::memosLogger()->errorWithError(error);
}

std::optional<QByteArray> KeptPictures::find(const QString &uid, const QString &name, Error *error) {
    const QString place = placeFor(uid);
    if (place.isNull() || !name.endsWith(ending))
        return {};
    Error problem;
    const QByteArray picture = FileManager::defaultManager().contentsOfFile(place + u'/' + name, &problem);
    // A missing file is no error for the caller, who gets a null array; other problems are passed
    // on.
    if (problem && !problem.isNoSuchFile())
        fail(error, problem);
    return picture;
}

void KeptPictures::dropUnknown(const std::function<bool(const QString &uid)> &isGone) {
    for (const QString &uid : FileManager::defaultManager().contentsOfFolder(folder()))
        if (isGone(uid))
            keep(uid, {});
}
