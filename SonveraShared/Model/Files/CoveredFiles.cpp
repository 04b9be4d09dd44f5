/*
 * Gives a file that is written while the memo folder is out of reach a second hard link in the
 * library, so that its content can still be reached once a disk covers the first one. keep() and
 * begin() make the links, move() and forget() follow renames and removals, and bringBack() moves
 * the links into the folder when it is in reach. A link is found by the plain file name alone.
 */
#include "SonveraShared/Model/Files/CoveredFiles.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/SystemPath.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"

#include <QFile>

#include <filesystem>
#include <mutex>

namespace {
QString folder() {
    return Containers::library() + u"/Covered Memos"_s;
}

QString placeOf(const QString &fileName) {
    return folder() + u'/' + fileName;
}
} // namespace

void CoveredFiles::keep(const QString &fileName) {
    if (MemoFolders::isLocalFolderInReach())
        return;
    // A hard link can't be made over an existing file, so an earlier one of this name has to go
    // first.
    forget(fileName);
    FileManager::defaultManager().createFolder(folder(), true);
    // What can't have one is on another disk than this, which is no empty place then.
    std::error_code error;
    std::filesystem::create_hard_link(systemPath(MemoFolders::absoluteFilePathFor(fileName)).toStdString(),
        placeOf(fileName).toStdString(), error);
    if (error)
        MemoWork::memosLogger()->error(
            "No second name for %@ (%@)", fileName, QString::fromStdString(error.message()));
}

void CoveredFiles::begin(const QString &fileName) {
    // Opening for appending makes the file if it's missing and keeps what it holds; without a file
    // there would be nothing to link to.
    if (!MemoFolders::isLocalFolderInReach() &&
        QFile(MemoFolders::absoluteFilePathFor(fileName)).open(QFile::Append))
        keep(fileName);
}

void CoveredFiles::move(const QString &fromFileNamed, const QString &toFileNamed) {
    FileManager::defaultManager().moveItem(placeOf(fromFileNamed), placeOf(toFileNamed));
}

void CoveredFiles::forget(const QString &fileName) {
    FileManager::defaultManager().removeItem(placeOf(fileName));
}

Url CoveredFiles::find(const QString &fileName) {
    const QString place = placeOf(fileName);
    return FileManager::defaultManager().fileExists(place) ? Url::fromFilePath(place, false) : Url();
}

void CoveredFiles::bringBack() {
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    FileManager &files = FileManager::defaultManager();
    const QStringList names = files.contentsOfFolder(folder());
    if (names.isEmpty() || !MemoFolders::isLocalFolderInReach())
        return;
    for (const QString &name : names) {
        // Its recorder brings it back itself.
        if (DiskFile::isOpenForWriting(placeOf(name)))
            continue;
        const QString place = MemoFolders::absoluteFilePathFor(name);
        QString other;
        Error error;
        if (const auto present = files.file(place)) {
            // No disk was mounted over it, or else the disk has another file of that name, or an older state.
            const MemoFile kept(Url::fromFilePath(placeOf(name), false));
            const auto latest = files.file(placeOf(name));
            // The kept file is dropped only when the present one is the same memo's and no older.
            // Kept at 10:00 and present at 10:05, it goes; with the present one at 9:55, both
            // stay. Without a uid the dates aren't compared.
            if (MemoFile(Url::fromFilePath(place, false)).isOf(kept.uid, kept.fingerprint) && latest &&
                (kept.uid.isEmpty() || latest->modificationDate <= present->modificationDate)) {
                forget(name);
                continue;
            }
            // Its memo knows this one by its name.
            other = MemoFolders::absoluteFilePathFor(MemoFolders::uniqueFileNameWithExtension(
                Paths::pathExtension(name), Paths::deletingPathExtension(name)));
            if (!files.moveItem(place, other, &error)) {
                MemoWork::memosLogger()->errorWithError(error);
                continue;
            }
        }
        if (files.moveItem(placeOf(name), place, &error))
            continue;
        MemoWork::memosLogger()->errorWithError(error);
        // `other` is null unless the present file had to step aside. It gets its name back then,
        // and the kept one waits for the next call.
        if (!other.isNull())
            files.moveItem(other, place);
    }
}
