#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Files/CloudContainer.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/SystemPath.h"
#include "SonveraShared/Model/Files/CoveredFiles.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingList.h"

Url Recording::localURL() const {
    const QString name = fileName();
    return name.isEmpty() ? Url() : MemoFolders::localReferenceURL().appendingPathComponent(name);
}

Url Recording::ubiquitousURL() const {
    const QString name = fileName();
    const Url folder = name.isEmpty() ? Url() : MemoFolders::ubiquitousReferenceURL();
    return folder ? folder.appendingPathComponent(name) : Url();
}

Url Recording::currentURL() const {
    {
        const std::lock_guard lock(m_valuesLock);
        if (m_currentURL)
            return m_currentURL;
    }
    return isCurrentURLUbiquitous() ? ubiquitousURL() : localURL();
}

void Recording::setCurrentURL(const Url &url) {
    const bool isUbiquitous = url && KT_isUbiquitous(url);
    {
        const std::lock_guard lock(m_valuesLock);
        m_currentURL = url;
        m_row.ubiquitous = isUbiquitous ? 1 : -1;
        markChanged(Row);
    }
    identityDidChange();
}

bool Recording::isCurrentURLUbiquitous() const {
    const qint64 known = value(&RecordingRow::ubiquitous);
    if (known != 0)
        return known == 1;
    const Url inCloud = ubiquitousURL(), local = localURL();
    const qint64 found = inCloud && KT_fileExistsAtURLCoordinately(inCloud) ? 1
                         : local && KT_fileExistsAtURL(local)               ? -1
                                                                            : 0;
    const std::lock_guard lock(m_valuesLock);
    // A move may have ended since it was looked for, and knows better.
    if (m_row.ubiquitous == 0 && found != 0) {
        loading().m_row.ubiquitous = found;
        loading().markChanged(Row);
    }
    return m_row.ubiquitous == 1;
}

void Recording::setCurrentURLUbiquitous(bool isUbiquitous) {
    const std::lock_guard lock(m_valuesLock);
    const qint64 state = isUbiquitous ? 1 : -1;
    if (std::exchange(m_row.ubiquitous, state) != state)
        markChanged(Row);
}

bool Recording::makeRecordingUbiquitous(Error *error) {
    if (isCurrentURLUbiquitous())
        return true;
    const MemoFileLock::Hold hold = m_fileLock->take(error);
    return hold && moveToFolder(hold, true, error);
}

bool Recording::makeRecordingUnubiquitous(Error *error) {
    if (!isCurrentURLUbiquitous())
        return true;
    const MemoFileLock::Hold hold = m_fileLock->take(error);
    return hold && moveToFolder(hold, false, error);
}

/// Takes the file of its name there for its own, if it's the same: another device that began with the same
/// backup has brought it there.
bool Recording::joinCloudFile() {
    const Url own = localURL(), cloud = ubiquitousURL();
    const auto list = recordingList();
    const auto owner = list ? list->recordingForURL(cloud) : nullptr;
    // A link may lead from one folder to the other.
    if ((owner && owner.get() != this) || numberOfFile(own) == numberOfFile(cloud))
        return false;
    bool isJoined = false;
    FileCoordinator coordinator(filePresenter());
    const auto join = [&](const Url &from, const Url &to) {
        DiskFile file;
        isJoined = haveSameContent(from, to) && file.open(to.path(), DiskFile::Mode::Reading) &&
                   file.sync() && FileManager::defaultManager().removeItem(from.path());
        if (isJoined)
            coordinator.itemMoved(from, to);
    };
    coordinator.writeBoth(
        own, FileCoordinator::WritingForMoving, cloud, FileCoordinator::WritingForReplacing, join);
    return isJoined;
}

bool Recording::moveToFolder(const MemoFileLock::Hold &hold, bool isUbiquitous, Error *error) {
    if (fileName().isEmpty())
        return false;
    // Another device should see what this one shows.
    saveFile(hold);
    const auto container = CloudContainer::shared();
    const auto list = recordingList();
    // Another device may have replaced its mark. Without any, it isn't known to be the folder.
    const Url cloud = MemoFolders::ubiquitousReferenceURL();
    const bool isMarked = cloud && KT_fileExistsAtURL(cloud.appendingPathComponent(u".Sonvera"_s));
    if (!container ||
        (!MemoFolders::isCloudFolderInReach() && !(isMarked && list && list->prepareCloudFolder())))
        return fail(error, Error::cocoa(CocoaError::UbiquityServerNotAvailable));
    {
        // Until it's there: whoever asks, or starts after a crash, looks where the file is.
        const std::lock_guard lock(m_valuesLock);
        m_row.ubiquitous = 0;
        markChanged(Row);
    }
    commitRow();
    Error problem;
    const auto move = [&] {
        const Url from = isUbiquitous ? localURL() : ubiquitousURL();
        const Url to = isUbiquitous ? ubiquitousURL() : localURL();
        MemoWork::iCloudLogger()->info("Moving %@ to %@", from.toString(), to.toString());
        problem = {};
        // It may be playing, which goes on.
        return container->setUbiquitous(isUbiquitous, from, to, &problem, filePresenter());
    };
    bool hasMoved = move();
    const bool isTaken = !hasMoved && problem.is(CocoaErrorDomain, CocoaError::FileWriteFileExists);
    if (isTaken)
        setCurrentURLUbiquitous(!isUbiquitous);
    hasMoved = hasMoved || (isTaken && isUbiquitous && joinCloudFile());
    if (isTaken && !hasMoved) {
        const QString name = fileName();
        const auto other = MemoFolders::reserveUniqueFileName(
            Paths::pathExtension(name), Paths::deletingPathExtension(name));
        const Url taken = isUbiquitous ? ubiquitousURL() : Url();
        hasMoved = renameFile(hold, *other, &problem) && move();
        // While this memo had the name, the other device's file couldn't be taken in.
        if (hasMoved && taken && list)
            RecordingList::listOperationQueue()->async([list, taken] { list->followCloudItem(taken); });
    }
    // A memo whose file has gone keeps nobody from moving the others.
    const bool isGone = !hasMoved && problem.isNoSuchFile();
    if (hasMoved)
        CoveredFiles::forget(fileName());
    if (!isGone)
        setFileName(fileName(), hasMoved == isUbiquitous);
    noteFileNumber();
    commitRow();
    if (hasMoved || isGone)
        return true;
    MemoWork::iCloudLogger()->error("Could not move \"%@\" (%@)", title(), problem.localizedDescription());
    return fail(error, problem);
}

QStringList Recording::usedFileNames() const {
    QStringList names;
    for (const Url &url : usedURLs())
        names.append(url.lastPathComponent());
    const std::lock_guard lock(m_valuesLock);
    // Also while its folder can't be reached.
    if (!m_row.fileName.isEmpty())
        names.append(m_row.fileName);
    names.removeDuplicates();
    return names;
}

QList<Url> Recording::usedURLs() const {
    const std::lock_guard lock(m_valuesLock);
    QList<Url> urls;
    for (const SoundPart &part : m_row.editList)
        if (part.file)
            urls.append(part.file);
    if (m_currentURL)
        urls.append(m_currentURL);
    if (const auto &conversion = m_progresses[Conversion]) {
        const QVariantMap info = conversion->userInfo();
        if (const Url destination = info.value(conversionDestinationURLKey).value<Url>())
            urls.append(destination);
        for (const QVariant &url : info.value(conversionReplacedURLsKey).toList())
            urls.append(url.value<Url>());
    }
    return urls;
}

bool Recording::containsFileName(const QString &fileName) const {
    if (fileName.isEmpty())
        return false;
    if (fileName == this->fileName() ||
        containsURL(MemoFolders::localReferenceURL().appendingPathComponent(fileName)))
        return true;
    const Url folder = MemoFolders::ubiquitousReferenceURL();
    return folder && containsURL(folder.appendingPathComponent(fileName));
}

bool Recording::containsURL(const Url &url) const {
    if (!url)
        return false;
    const QList<Url> urls = usedURLs() + QList<Url>{currentURL()};
    return std::any_of(
        urls.begin(), urls.end(), [&](const Url &used) { return used && isSameFile(used, url); });
}

bool Recording::audioFileStillExists() const {
    // What is recorded into it comes back when that ends.
    if (m_askedWriteCoordinations > 0)
        return true;
    const Url current = currentURL();
    const QList<Url> files = usedURLs() + QList<Url>{current};
    {
        const std::lock_guard lock(m_valuesLock);
        // In a cloud that is out of reach, or about to be made.
        if (!current || (!m_row.fileModified && !m_reservedNames.isEmpty()))
            return true;
    }
    // A file of the same name in the other Unicode form may be another memo's.
    const auto list = recordingList();
    const auto isOthers = [&](const Url &url) {
        const QString found = textOf(systemPath(url.path())), name = found.mid(found.lastIndexOf(u'/') + 1);
        const auto owner =
            list && name != url.lastPathComponent() ? list->recordingForFileName(name) : nullptr;
        return owner && owner.get() != this && owner->fileName() == name;
    };
    return std::ranges::any_of(
        files, [&](const Url &url) { return !hasMemoFileGone(url) && !isOthers(url); });
}

QList<FileRemoval> Recording::ownFiles() const {
    QList<FileRemoval> files;
    if (const Url url = currentURL())
        files.append(
            {.path = url.path(), .uid = uid(), .number = fileNumber(), .fingerprint = fingerprint()});
    const auto parts = sourceFileDescriptions();
    if (parts.isEmpty())
        return files;
    const QList<Url> folders{MemoFolders::localReferenceURL(), MemoFolders::ubiquitousReferenceURL()};
    for (const SoundPart &part : parts)
        // Parts never lie elsewhere, whatever an edit list says that came with a file.
        if (std::any_of(folders.begin(), folders.end(), [&](const Url &folder) {
                return folder && folder.path() == part.file.deletingLastPathComponent().path();
            }))
            files.append({.path = part.file.path(), .uid = uid(), .number = numberOfFile(part.file)});
    return files;
}

void Recording::followRename() {
    // Its disk may just be back.
    CoveredFiles::bringBack();
    const Url url = currentURL();
    const auto list = recordingList();
    const quint64 known = fileNumber();
    const quint64 number = numberOfFile(url);
    const bool isOwn = number != 0 && (known == 0 || number == known);
    const bool wasThere = known != 0 || fileModificationDateWhenHydrated();
    if (!url || !list || isOwn || !wasThere || (number == 0 && !hasMemoFileGone(url)))
        return;
    const Url folder = url.deletingLastPathComponent();
    const auto files = FileManager::defaultManager().filesInFolder(folder.path());
    for (const FolderFile &file : files.value_or(QList<FolderFile>())) {
        const Url place = folder.appendingPathComponent(file.name);
        if (!isMemoFileName(file.name) || list->recordingForURL(place))
            continue;
        // While there is a file of its name, only a renamed one is the memo's.
        if (number != 0 && file.number != known)
            continue;
        if (!wasOwnFile(MemoFile(place)))
            continue;
        takeNewFileName(file.name, isCurrentURLUbiquitous());
        return;
    }
}

void Recording::followRenameIfFree() {
    if (const MemoFileLock::Hold hold = m_fileLock->takeIfFree())
        followRename();
}

bool Recording::wasOwnFile(const MemoFile &file) const {
    const auto isOwn = [this](const MemoFile &one) { return one.isOf(uid(), fingerprint()); };
    const Url current = currentURL();
    if (!current || current == file.url || !isOwn(file))
        return false;
    // Otherwise it's a copy; but another file may have got the name of a renamed one.
    return hasMemoFileGone(current) || wasRespelled(current, file.url) ||
           (file.number != 0 && file.number == fileNumber() && file.number != numberOfFile(current) &&
               !isOwn(MemoFile(current)));
}

bool Recording::takeNewFileName(const QString &name, bool isUbiquitous) {
    if (DiskFile::isOpenForWriting(currentURL().path()))
        return false;
    // A title that the user gave may be the file's name, too.
    const auto hasInformation = [](const QString &ownName) {
        Error error;
        return !MemoExtras::storedInformation(ownName, &error).isEmpty() || error;
    };
    const bool isFromName = fingerprint() != 0 && title() == titleForFileName(fileName()) && !isFileDirty() &&
                            !withExtrasOf({}, hasInformation);
    setFileName(name, isUbiquitous);
    const QString formerTitle = this->title(),
                  title = isFromName ? titleForFileName(name) : distinctTitle(formerTitle, name);
    if (title == formerTitle)
        return true;
    MemoWork::memosLogger()->info(
        "\"%@\" (%@) is titled \"%@\" now, as its file is named %@", formerTitle, uid(), title, name);
    change(&RecordingRow::title, title, titleKey, Row);
    return true;
}
