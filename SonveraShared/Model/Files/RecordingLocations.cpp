#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "Platform/Files/CloudContainer.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileTree.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/Paths.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Recording.h"

namespace {

std::atomic<bool> useCloud = false;

/// The cloud's folder, for the main thread, which may not wait for each answer.
struct KnownFolder {
    std::mutex mutex;
    Url url;
    bool isKnown = false;
};

KnownFolder &knownFolder() {
    static auto &folder = *new KnownFolder;
    static const Observation identity = NotificationCenter::defaultCenter().addObserver(
        NSUbiquityIdentityDidChangeNotification, [](const Notification &) {
            {
                const std::lock_guard lock(folder.mutex);
                folder.isKnown = false;
            }
            DispatchQueue::global()->async([] { Recording::ubiquitousReferenceURL(); });
        });
    return folder;
}

QString comparablePath(const Url &url) {
    return url.path().normalized(QString::NormalizationForm_C);
}

} // namespace

QString Recording::documentsReferencePath() {
    return Containers::documents();
}

Url Recording::localReferenceURL() {
    return Url::fromFilePath(documentsReferencePath(), true);
}

Url Recording::ubiquitousReferenceURL() {
    KnownFolder &known = knownFolder();
    if (MainLoop::shared().isMainThread()) {
        const std::lock_guard lock(known.mutex);
        if (known.isKnown)
            return known.url;
    }
    // Others ask each time: a folder that can't be reached any more isn't an empty one.
    const auto container = CloudContainer::shared();
    const Url url = container ? container->documentsURL() : Url();
    const std::lock_guard lock(known.mutex);
    known.isKnown = true;
    if (std::exchange(known.url, url) != url)
        iCloudLogger()->error("The cloud's folder is now %@", url.toString());
    return url;
}

QString Recording::absoluteFilePathFor(const QString &fileName) {
    return fileName.isNull() ? QString() : documentsReferencePath() + u'/' + fileName;
}

Url Recording::localURL() const {
    const QString name = fileName();
    return name.isEmpty() ? Url() : localReferenceURL().appendingPathComponent(name);
}

Url Recording::ubiquitousURL() const {
    const QString name = fileName();
    const Url folder = name.isEmpty() ? Url() : ubiquitousReferenceURL();
    return folder ? folder.appendingPathComponent(name) : Url();
}

Url Recording::placeOf(const RecordingRow &row) {
    const Url cloud = row.ubiquitous == 1 ? ubiquitousReferenceURL() : Url();
    return (cloud ? cloud : localReferenceURL()).appendingPathComponent(row.fileName);
}

Url Recording::currentURL() const {
    {
        const std::lock_guard lock(monitor());
        if (m_currentURL)
            return m_currentURL;
    }
    return isCurrentURLUbiquitous() ? ubiquitousURL() : localURL();
}

void Recording::setCurrentURL(const Url &url) {
    const bool isUbiquitous = url && KT_isUbiquitous(url);
    {
        const std::lock_guard lock(monitor());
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
    const std::lock_guard lock(monitor());
    // A move may have ended since it was looked for, and knows better.
    if (m_row.ubiquitous == 0 && found != 0)
        loading().setCurrentURLUbiquitous(found == 1);
    return m_row.ubiquitous == 1;
}

void Recording::setCurrentURLUbiquitous(bool isUbiquitous) {
    const std::lock_guard lock(monitor());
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

bool Recording::moveToFolder(const MemoFileLock::Hold &hold, bool isUbiquitous, Error *error) {
    if (fileName().isEmpty())
        return false;
    // Another device should see what this one shows.
    saveFile(hold);
    const auto container = CloudContainer::shared();
    if (!container || !isCloudFolderInReach())
        return fail(error, Error::cocoa(CocoaError::UbiquityServerNotAvailable));
    {
        // Until it's there: whoever asks, or starts after a crash, looks where the file is.
        const std::lock_guard lock(monitor());
        m_row.ubiquitous = 0;
        markChanged(Row);
    }
    commitRow();
    Error problem;
    const auto move = [&] {
        const Url from = isUbiquitous ? localURL() : ubiquitousURL();
        const Url to = isUbiquitous ? ubiquitousURL() : localURL();
        iCloudLogger()->info("Moving %@ to %@", from.toString(), to.toString());
        problem = {};
        return container->setUbiquitous(isUbiquitous, from, to, &problem);
    };
    bool hasMoved = move();
    if (!hasMoved && problem.is(CocoaErrorDomain, CocoaError::FileWriteFileExists)) {
        setCurrentURLUbiquitous(!isUbiquitous);
        const QString name = fileName();
        const auto other =
            reserveUniqueFileName(Paths::pathExtension(name), Paths::deletingPathExtension(name));
        hasMoved = renameFile(hold, *other, &problem) && move();
    }
    // A memo whose file has gone keeps nobody from moving the others.
    const bool isGone = !hasMoved && problem.isNoSuchFile();
    if (!isGone)
        setFileName(fileName(), hasMoved == isUbiquitous);
    noteFileNumber();
    commitRow();
    if (hasMoved || isGone)
        return true;
    iCloudLogger()->error("Could not move \"%@\" (%@)", title(), problem.localizedDescription());
    return fail(error, problem);
}

bool Recording::useiCloud() {
    return useCloud;
}

void Recording::setUseiCloud(bool useiCloud) {
    useCloud = useiCloud;
}

ReservedFileName Recording::reserveUniqueFileName(
    const QString &givenExtension, const QString &baseName, const QString &ownName) {
    const QString extension = givenExtension.isEmpty() ? QStringLiteral("wav") : givenExtension;
    const QList<Url> folders{localReferenceURL(), ubiquitousReferenceURL()};
    ReservedFileName reserved;
    const auto isFree = [&](const QString &name) {
        // It may be asked about twice.
        reserved = nullptr;
        const bool isOwn = !ownName.isEmpty() && isSameFileName(name, ownName);
        // First reserved, then looked for: whoever had the name before has made the file by then.
        reserved = isOwn ? nullptr : reserveFileName(name);
        if (isOwn)
            return true;
        if (reserved &&
            (isFileNameOfMemo(name) || std::any_of(folders.begin(), folders.end(), [&](const Url &folder) {
                return folder && isThere(systemPath(folder.appendingPathComponent(name).path()));
            })))
            reserved = nullptr;
        return bool(reserved);
    };
    QString base = KTNSFileManager::sanitizeFileName(baseName);
    // Hidden files aren't memos.
    if (base.startsWith(u'.'))
        base.replace(0, 1, u'_');
    KT_uniqueFileNameWithName(
        base.isEmpty() ? Date::now().toDateTime().toString(QStringLiteral("yyyyMMddHHmmss")) : base,
        extension, isFree);
    return reserved;
}

QString Recording::uniqueFileNameWithExtension(const QString &extension, const QString &baseName) {
    const ReservedFileName name = reserveUniqueFileName(extension, baseName);
    return name ? *name : QString();
}

QStringList Recording::usedFileNames() const {
    QStringList names;
    for (const Url &url : usedURLs())
        names.append(url.lastPathComponent());
    const std::lock_guard lock(monitor());
    // Also while its folder can't be reached.
    if (!m_row.fileName.isEmpty())
        names.append(m_row.fileName);
    names.removeDuplicates();
    return names;
}

QList<Url> Recording::usedURLs() const {
    const std::lock_guard lock(monitor());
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
    if (fileName == this->fileName() || containsURL(localReferenceURL().appendingPathComponent(fileName)))
        return true;
    const Url folder = ubiquitousReferenceURL();
    return folder && containsURL(folder.appendingPathComponent(fileName));
}

bool Recording::containsURL(const Url &url) const {
    if (!url)
        return false;
    const QString path = comparablePath(url);
    const QList<Url> urls = usedURLs() + QList<Url>{currentURL()};
    return std::any_of(
        urls.begin(), urls.end(), [&](const Url &used) { return used && comparablePath(used) == path; });
}
