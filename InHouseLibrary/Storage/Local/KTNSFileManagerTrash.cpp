#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/KTApplicationUtils.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Files/FileTree.h"
#include "Platform/Formats/KeyedArchive.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Paths.h"

#include <QHash>

#include <cerrno>

namespace {
constexpr double defaultExpirationTime = 30 * 24 * 60 * 60;
constexpr double savingDelay = 5;

FileManager &files() {
    return FileManager::defaultManager();
}

/// Whether a text names an item right inside a folder, and nothing else.
bool isPlainName(const QString &name) {
    return !name.isEmpty() && name != "." && name != ".." && !name.contains('/');
}

/// Whether the item lies right inside that folder, whatever links lead there.
bool isInFolder(const Url &item, const Url &folder) {
    struct stat own, other;
    return ::stat(parentOf(systemPath(item.path())).constData(), &own) == 0 &&
           ::stat(systemPath(folder.path()).constData(), &other) == 0 && own.st_dev == other.st_dev &&
           own.st_ino == other.st_ino;
}

/// The names below the root. One is an entry's own item.
QStringList componentsOf(const Url &url) {
    return url.path().split('/', Qt::SkipEmptyParts);
}

/// The entry that the URL lies in; -1 if none.
qint64 entryOf(const Url &url, KTNSRecentItemList &list) {
    const QStringList components = componentsOf(url);
    const qint64 index = components.isEmpty() ? -1 : list.indexOfItem(components.first());
    return index < list.count() ? index : -1;
}

/// What the list knows of an item; its readable name only if it is an entry's own.
void addListAttributes(QVariantMap &attributes, qint64 entry, bool isEntryItself, KTNSRecentItemList &list) {
    if (entry < 0)
        return;
    const QVariant origin = list.contextOfItemAtIndex(entry);
    if (isEntryItself && isText(origin)) {
        const Url place = KT_URLWithRelativePathAndIdentifier(origin.toString());
        attributes.insert(KTNSFileDisplayName, place.lastPathComponent());
        attributes.insert(KTNSFileTrashedFrom, QVariant::fromValue(place));
    }
    attributes.insert(KTNSFileExpirationDate,
        QVariant::fromValue(list.dateOfItemAtIndex(entry).addingSeconds(list.itemExpirationTime())));
}

/// Set while entries leave the list because their files have gone. A new file that has just taken such a name
/// must not go with them.
thread_local bool filesHaveGone = false;

void removeEntriesWithoutFile(const IndexSet &entries, KTNSRecentItemList &list) {
    filesHaveGone = true;
    list.removeItemsAtIndexes(entries);
    filesHaveGone = false;
}

/// Makes the list agree with the folder.
void reconcile(const QStringList &names, const Url &folder, KTNSRecentItemList &list) {
    const auto isPresent = [&](const QString &name) {
        return isThere(systemPath(folder.path() + '/' + name));
    };
    const QSet<QString> present(names.begin(), names.end());
    QSet<QString> known;
    IndexSet gone;
    const QVariantList items = list.sortedItems();
    for (qsizetype index = 0; index < items.size(); ++index) {
        const QString name = items.at(index).toString();
        known.insert(name);
        // The file may have come after the folder was read.
        if (!present.contains(name) && !isPresent(name))
            gone.insert(index);
    }
    removeEntriesWithoutFile(gone, list);
    for (const QString &name : names) {
        if (!known.contains(name) && isPresent(name))
            list.addItem(name, static_cast<qint64>(KT_sizeOfItemAtURL(folder.appendingPathComponent(name))));
    }
}

QString originOf(const Url &url) {
    return KT_relativePathAndIdentifier(
        url.password().isNull() ? url : KT_URLSettingUser(url, url.user(), {}));
}
} // namespace

std::shared_ptr<KTNSFileManagerTrash> KTNSFileManagerTrash::defaultManager() {
    // Never destroyed: too little is left at the program's very end to save a list.
    static const auto &manager = *new std::shared_ptr<KTNSFileManagerTrash>(
        make<KTNSFileManagerTrash>(appLibraryURL().appendingPathComponent("KTTrash", true)));
    return manager;
}

void KTNSFileManagerTrash::setupDefaultManagerWithBaseURL(const Url &baseURL, const Url &archiveURL) {
    defaultManager()->setBaseURL(baseURL);
    defaultManager()->setArchiveURL(archiveURL);
}

void KTNSFileManagerTrash::init(const Url &baseURL, const Url &archiveURL) {
    m_backgroundHandler = KTApplicationUtils::addApplicationDidEnterBackgroundHandler(
        whileAlive(this, &KTNSFileManagerTrash::saveRecentListToFile));
    if (baseURL)
        setBaseURL(baseURL);
    setArchiveURL(archiveURL);
}

KTNSFileManagerTrash::~KTNSFileManagerTrash() {
    KTApplicationUtils::removeApplicationDidEnterBackgroundHandler(m_backgroundHandler);
    // Without removing what has expired: nobody would remove its files any more.
    writeRecentList();
}

Url KTNSFileManagerTrash::baseURL() const {
    const std::lock_guard lock(m_mutex);
    files().createFolder(m_folder.path(), true);
    return m_folder;
}

void KTNSFileManagerTrash::setBaseURL(const Url &url) {
    const std::lock_guard loading(m_loading);
    saveRecentListToFile();
    if (m_recentList)
        m_recentList->setDelegate(nullptr);
    m_recentList = nullptr;
    const std::lock_guard lock(m_mutex);
    m_folder = url;
}

Url KTNSFileManagerTrash::archiveURL() const {
    const std::lock_guard lock(m_mutex);
    return m_archiveURL ? m_archiveURL : Url::fromFilePath(m_folder.path() + ".archive", false);
}

void KTNSFileManagerTrash::setArchiveURL(const Url &url) {
    const std::lock_guard lock(m_mutex);
    m_archiveURL = url;
}

std::shared_ptr<KTNSRecentItemList> KTNSFileManagerTrash::recentList() {
    const std::lock_guard lock(m_loading);
    if (!m_recentList)
        loadRecentList();
    else if (m_isArchiveUnread)
        catchUpOnArchive();
    return m_recentList;
}

std::shared_ptr<KTNSRecentItemList> KTNSFileManagerTrash::readArchive() {
    Error error;
    const QByteArray data = files().contentsOfFile(archiveURL().path(), &error);
    m_isArchiveUnread = data.isNull() && !error.isNoSuchFile();
    registerRecentItemListClasses();
    return data.isNull() ? nullptr
                         : objectOf<KTNSRecentItemList>(KeyedArchive::unarchive(
                               data, {"KTNSRecentItemList", "KTNSRecentItemListItem"}));
}

void KTNSFileManagerTrash::catchUpOnArchive() {
    const auto stored = readArchive();
    if (!stored)
        return;
    const auto list = m_recentList;
    const std::lock_guard lock(list->monitor());
    stored->queriesWithBlock([&] {
        for (qint64 index = 0; index < stored->count(); ++index) {
            const QVariant item = stored->itemAtIndex(index);
            const qint64 known = list->indexOfItem(item);
            // One that was moved here meanwhile has its place already.
            if (known == NotFound || list->contextOfItemAtIndex(known).isValid())
                continue;
            list->setContext(stored->contextOfItemAtIndex(index), known);
            list->setDate(stored->dateOfItemAtIndex(index), known);
        }
    });
}

void KTNSFileManagerTrash::loadRecentList() {
    m_recentList = readArchive();
    if (!m_recentList) {
        m_recentList = make<KTNSRecentItemList>();
        m_recentList->setSortOrder(KTNSRecentItemList::DecreasingDate);
    }
    // A stored list has that of the version that made it.
    m_recentList->setItemExpirationTime(defaultExpirationTime);
    m_recentList->itemClass = m_recentList->contextClass = "NSString";
    m_recentList->setDelegate(sharedFrom(this));
    contentsOfDirectoryAtURL(localURLForFileName({}));
}

bool KTNSFileManagerTrash::saveRecentListToFile() {
    const std::lock_guard lock(m_loading);
    if (m_recentList)
        m_recentList->updateItemsRemovingNonCompliantIfNeeded();
    return writeRecentList();
}

bool KTNSFileManagerTrash::writeRecentList() {
    const std::lock_guard lock(m_loading);
    if (m_recentList && m_isArchiveUnread)
        catchUpOnArchive();
    // One that can't be read now must not be replaced by what little is known without it.
    if (m_isArchiveUnread)
        return false;
    if (!m_recentList || !m_recentList->needsSave())
        return true;
    // What changes from now on calls for another save.
    m_recentList->setNeedsSave(false);
    const QByteArray data = KeyedArchive::archive(variantOf(m_recentList));
    const bool isSaved = !data.isNull() && files().writeFile(data, archiveURL().path(), nullptr,
                                               {{FileAttribute::permissions, 0600}});
    if (!isSaved)
        m_recentList->setNeedsSave(true);
    return isSaved;
}

void KTNSFileManagerTrash::saveSoon() {
    const std::lock_guard lock(m_mutex);
    if (m_saving.isValid())
        return;
    m_saving = MainLoop::shared().after(
        savingDelay, [save = whileAlive(this, &KTNSFileManagerTrash::saveRecentListToFile)] {
            DispatchQueue::global()->async(save);
        });
}

/// While a file gets its entry, none of its name ends it: that one's file was taken out by others.
class KTNSFileManagerTrash::Arrival {
public:
    Arrival(KTNSFileManagerTrash &trash, const Url &file)
        : m_trash(trash)
        , m_name(file.lastPathComponent()) {
        const std::lock_guard lock(m_trash.m_mutex);
        m_trash.m_arriving.append(m_name);
    }
    ~Arrival() {
        const std::lock_guard lock(m_trash.m_mutex);
        m_trash.m_arriving.removeOne(m_name);
    }
    Q_DISABLE_COPY_MOVE(Arrival)

private:
    KTNSFileManagerTrash &m_trash;
    const QString m_name;
};

Url KTNSFileManagerTrash::localURLForFileName(const QString &name) {
    return Url::fromString("trash:///").appendingPathComponent(name);
}

Url KTNSFileManagerTrash::urlForTrashingItemAtFileURL(
    const Url &url, const Url &overrideOriginalURL, Error *error) {
    if (m_trashEnabled)
        return urlForMovingItemIntoTrash(url, overrideOriginalURL, error);
    files().removeItem(url.path(), error);
    return {};
}

Url KTNSFileManagerTrash::urlForMovingItemIntoTrash(
    const Url &url, const Url &overrideOriginalURL, Error *error) {
    struct stat status;
    if (!isThere(systemPath(url.path()), &status)) {
        fail(error, Error::fromErrno(errno, url.path(), false));
        return {};
    }
    const Url folder = baseURL();
    Url place = url;
    std::optional<Arrival> arrival(std::in_place, *this, place);
    if (!isInFolder(url, folder)) {
        const QString ownName = url.lastPathComponent();
        Error reason;
        // Other threads may take the name in between, several times in a row.
        constexpr int MostAttempts = 20;
        for (int attempt = 1;; ++attempt) {
            place = KT_uniqueFileURLWithName(
                Paths::deletingPathExtension(ownName), Paths::pathExtension(ownName), folder);
            arrival.emplace(*this, place);
            if (files().moveItem(url.path(), place.path(), &reason))
                break;
            if (attempt == MostAttempts || !reason.is(CocoaErrorDomain, CocoaError::FileWriteFileExists)) {
                fail(error, reason);
                return {};
            }
        }
    }
    const QString name = place.lastPathComponent();
    const qint64 size = S_ISDIR(status.st_mode) ? qint64(KT_sizeOfDirectoryAtURL(place)) : status.st_size;
    const QString origin = originOf(overrideOriginalURL ? overrideOriginalURL : url);
    query([&](KTNSRecentItemList &list) {
        // An entry of this name is one whose file was taken out by others; its date would end this file
        // early.
        if (const qint64 former = list.indexOfItem(name); former != NotFound)
            removeEntriesWithoutFile({former}, list);
        list.addItem(name, size, origin);
    });
    return place;
}

Url KTNSFileManagerTrash::originalURLForItemAtURL(const Url &url, Error *error) {
    QVariant origin;
    bool isKnown = false;
    query([&](KTNSRecentItemList &list) {
        const qint64 entry = entryOf(localURLForFileName(url.lastPathComponent()), list);
        isKnown = entry >= 0;
        if (isKnown)
            origin = list.contextOfItemAtIndex(entry);
    });
    if (!isKnown)
        fail(error, Error::cocoa(CocoaError::FileNoSuchFile, url.path()));
    return isText(origin) ? KT_URLWithRelativePathAndIdentifier(origin.toString()) : Url();
}

bool KTNSFileManagerTrash::emptyTrashAndReturnError(Error *error) {
    const QString folder = baseURL().path();
    Error problem;
    for (const QString &name : files().contentsOfFolder(folder, &problem)) {
        const QString path = folder + '/' + name;
        // A recording leaves its safety copy here, and may still be at it.
        Error refusal;
        if (!DiskFile::isOpenForWriting(path) && !files().removeItem(path, &refusal) &&
            !refusal.isNoSuchFile())
            problem = refusal;
    }
    contentsOfDirectoryAtURL(localURLForFileName({}));
    saveRecentListToFile();
    return problem ? fail(error, problem) : true;
}

void KTNSFileManagerTrash::recentItemListDidRemoveItems(
    KTNSRecentItemList *, const QVariantList &items, const IndexSet &) {
    for (const QVariant &item : items) {
        if (filesHaveGone || !isPlainName(item.toString()) || isArriving(item.toString()))
            continue;
        const QString path = baseURL().path() + '/' + item.toString();
        if (!DiskFile::isOpenForWriting(path))
            files().removeItem(path);
    }
    saveSoon();
}

bool KTNSFileManagerTrash::isArriving(const QString &name) const {
    const std::lock_guard lock(m_mutex);
    return m_arriving.contains(name);
}

void KTNSFileManagerTrash::query(const std::function<void(KTNSRecentItemList &)> &block) {
    const auto list = recentList();
    list->queriesWithBlock([&] {
        const std::lock_guard lock(list->monitor());
        block(*list);
    });
}

void KTNSFileManagerTrash::changeWeight(const Url &url, qint64 difference) {
    query([&](KTNSRecentItemList &list) {
        const qint64 entry = entryOf(url, list);
        if (entry >= 0)
            list.setWeight(std::max<qint64>(list.weightOfItemAtIndex(entry) + difference, 0), entry);
    });
}

void KTNSFileManagerTrash::noteCreation(const Url &url, qint64 size, const QVariant &origin) {
    const QStringList components = componentsOf(url);
    if (components.size() == 1)
        recentList()->addItem(components.first(), size, origin);
    else
        changeWeight(url, size);
}

Url KTNSFileManagerTrash::doCreateDirectory(const Url &url, bool withIntermediateDirectories,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    const Url created = KTNSFileManagerLocal::doCreateDirectory(
        url, withIntermediateDirectories, attributes, error, progress);
    if (created)
        noteCreation(url, 0, {});
    return created;
}

Url KTNSFileManagerTrash::doCreateFileWithContents(const Url &url, const MappedFile &contents,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    const Arrival arrival(*this, url);
    const Url created =
        KTNSFileManagerLocal::doCreateFileWithContents(url, contents, attributes, error, progress);
    if (created)
        noteCreation(url, contents.size(), {});
    return created;
}

Url KTNSFileManagerTrash::doCreateFileFromURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    const Arrival arrival(*this, url);
    const Url created =
        KTNSFileManagerLocal::doCreateFileFromURL(url, contentsFromURL, attributes, error, progress);
    if (created)
        noteCreation(
            url, static_cast<qint64>(KT_sizeOfItemAtURL(localURLForURL(url))), originOf(contentsFromURL));
    return created;
}

Url KTNSFileManagerTrash::doCopyItem(const Url &url, const Url &, Error *error, const Progress &) {
    fail(error, Error::cocoa(CocoaError::FileWriteNoPermission, url.path()));
    return {};
}

Url KTNSFileManagerTrash::doMoveItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    return KTNSFileManagerTrash::doCopyItem(url, toURL, error, progress);
}

bool KTNSFileManagerTrash::doRemoveItem(const Url &url, Error *error, const Progress &progress) {
    const QStringList components = componentsOf(url);
    const auto size =
        components.size() > 1 ? static_cast<qint64>(KT_sizeOfItemAtURL(localURLForURL(url))) : 0;
    if (!KTNSFileManagerLocal::doRemoveItem(url, error, progress))
        return false;
    if (components.size() > 1)
        changeWeight(url, -size);
    else
        query([&](KTNSRecentItemList &list) {
            const qint64 entry = entryOf(url, list);
            if (entry >= 0)
                removeEntriesWithoutFile({entry}, list);
        });
    return true;
}

std::optional<QStringList> KTNSFileManagerTrash::doContentsOfDirectory(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
    recentList()->updateItemsRemovingNonCompliantIfNeeded();
    const auto names = KTNSFileManagerLocal::doContentsOfDirectory(url, error, contentsAttributes, progress);
    const bool isRoot = componentsOf(url).isEmpty();
    if (!names || (!isRoot && !contentsAttributes))
        return names;
    const Url folder = baseURL();
    query([&](KTNSRecentItemList &list) {
        if (isRoot)
            reconcile(*names, folder, list);
        if (!contentsAttributes)
            return;
        QHash<QString, qint64> entries;
        for (const QVariant &item : list.sortedItems())
            entries.insert(item.toString(), entries.size());
        const qint64 entryAround = isRoot ? -1 : entryOf(url, list);
        for (QVariantMap &attributes : *contentsAttributes) {
            const qint64 entry =
                isRoot ? entries.value(attributes.value(KTNSFileName).toString(), -1) : entryAround;
            const qint64 size = attributes.value(FileAttribute::size).toLongLong();
            addListAttributes(attributes, entry, isRoot, list);
            if (isRoot && entry >= 0 && attributes.value(FileAttribute::type) == FileAttribute::typeRegular &&
                list.weightOfItemAtIndex(entry) != size)
                list.setWeight(size, entry);
        }
    });
    return names;
}

QVariantMap KTNSFileManagerTrash::doAttributesOfItem(const Url &url, Error *error, const Progress &progress) {
    QVariantMap attributes = KTNSFileManagerLocal::doAttributesOfItem(url, error, progress);
    if (!attributes.isEmpty())
        query([&](KTNSRecentItemList &list) {
            addListAttributes(attributes, entryOf(url, list), componentsOf(url).size() == 1, list);
        });
    return attributes;
}

bool KTNSFileManagerTrash::doSetAttributes(
    const QVariantMap &attributes, const Url &ofItemAtURL, Error *error, const Progress &progress) {
    if (!KTNSFileManagerLocal::doSetAttributes(attributes, ofItemAtURL, error, progress))
        return false;
    const QVariant expiration = attributes.value(KTNSFileExpirationDate);
    if (isDate(expiration))
        query([&](KTNSRecentItemList &list) {
            const qint64 entry = entryOf(ofItemAtURL, list);
            if (entry >= 0)
                list.setDate(expiration.value<Date>().addingSeconds(-list.itemExpirationTime()), entry);
        });
    return true;
}
