/*
 * Gives a memo's file a name that follows from its title, when a flag in the memo asks for it.
 * With the file lock held, a free name is reserved, the file is moved under file coordination, and
 * the new name is noted from within the move. The values lock guards only short looks at the row
 * and the flag and isn't held by these methods while the file moves.
 */
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Paths.h"
#include "SonveraShared/Model/Files/CoveredFiles.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/Recording.h"
#include "SonveraShared/Settings/TitleFormat.h"
#include "SonveraShared/Settings/UserDefaults.h"

void Recording::updateFileNameUsingTitleIfNeeded() {
    {
        const std::lock_guard lock(m_valuesLock);
        if (!m_needsFileNameUpdateUsingTitle)
            return;
    }
    // Without the lock nothing happens and the flag stays set, so a later call tries again.
    if (const MemoFileLock::Hold hold = m_fileLock->take())
        renameFileUsingTitle(hold);
}

bool Recording::renameFileUsingTitle(const MemoFileLock::Hold &hold, Error *error) {
    QString title, name;
    {
        const std::lock_guard lock(m_valuesLock);
        title = m_row.title;
        name = m_row.fileName;
    }
    // Declared out here so that the reservation outlives the move: nobody else can reserve the
    // name until the memo has noted it.
    ReservedFileName reserved;
    // A null title, an empty file name or a null reservation leaves the file where it is and still
    // counts as done.
    const bool isRenamed =
        title.isNull() || name.isEmpty() ||
        !(reserved = MemoFolders::reserveUniqueFileName(Paths::pathExtension(name), title, name)) ||
        renameFile(hold, *reserved, error);
    const std::lock_guard lock(m_valuesLock);
    // A title that was given meanwhile is still to come; and one that failed is tried again with the next
    // save.
    if (isRenamed && m_row.title == title && std::exchange(m_needsFileNameUpdateUsingTitle, false))
        markChanged(Row);
    return isRenamed;
}

// The unnamed hold isn't used; it makes callers show that they have taken the file lock.
bool Recording::renameFile(const MemoFileLock::Hold &, const QString &name, Error *error) {
    const Url from = currentURL();
    // Asked before the move, while the current URL still leads to the old place.
    const bool isUbiquitous = isCurrentURLUbiquitous();
    if (!from)
        return fail(error, Error::cocoa(CocoaError::UbiquityServerNotAvailable));
    const Url to = from.deletingLastPathComponent().appendingPathComponent(name);
    MemoWork::memosLogger()->debug(
        "Moving memo \"%@\" (%@): %@ to %@", title(), uid(), fileName(), to.toString());
    FileCoordinator coordinator(filePresenter());
    // Stays false if the coordinator never calls the block, so that counts as a failure too.
    bool hasMoved = false;
    // Everything after the move depends on its success; a failed one leaves the old name in the
    // memo and in CoveredFiles.
    const auto move = [&](const Url &current, const Url &next) {
        hasMoved = FileManager::defaultManager().moveItem(current.path(), next.path(), error);
        if (!hasMoved)
            return;
        coordinator.itemMoved(current, next);
        CoveredFiles::move(current.lastPathComponent(), next.lastPathComponent());
        setFileName(next.lastPathComponent(), isUbiquitous);
    };
    coordinator.writeBoth(
        from, FileCoordinator::WritingForMoving, to, FileCoordinator::WritingForReplacing, move, error);
    if (hasMoved)
        MemoWork::memosLogger()->debug("Moved memo \"%@\" (%@) to %@", title(), uid(), to.toString());
    return hasMoved;
}
