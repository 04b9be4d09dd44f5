// What memos have beside their files: all that a format has no room for, and what the trash should give back.

#include "InHouseLibrary/Foundation/Files/KTNSPropertiesManager.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Formats/KeyedArchive.h"
#include "Platform/Kernel/Values.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/AudioFiles/StoredValues.h"
#include "SonveraShared/Bookmarks/LegacyBookmarkContainers.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Recording.h"

namespace {

const QString bookmarksProperty = QStringLiteral("Bookmarks");
const QString transcriptionProperty = QStringLiteral("Transcription");
const QString informationProperty = QStringLiteral("Information");
const QString elementsKey = QStringLiteral("TimestampsArray");

KTNSPropertiesManager::Pointer storeNamed(const QString &name) {
    static const bool isRegistered = (registerBookmarkClasses(), true);
    Q_UNUSED(isRegistered);
    return KTNSPropertiesManager::propertiesManagerWithFile(name);
}

/// By the names of memos' files.
KTNSPropertiesManager::Pointer store() {
    return storeNamed(QStringLiteral("Bookmarks.archive"));
}

/// By the names that deleted ones have in the trash.
KTNSPropertiesManager::Pointer trashStore() {
    return storeNamed(QStringLiteral("Trash.archive"));
}

/// By keyForLostFile().
KTNSPropertiesManager::Pointer lostFileStore() {
    return storeNamed(QStringLiteral("LostFiles.archive"));
}

/// Another file of that name has another key. The uid is empty where the file names none.
QString keyForLostFile(const QString &fileName, const QString &uid, quint64 fingerprint) {
    return fileName.normalized(QString::NormalizationForm_C) + u'/' +
           (uid.isEmpty() ? QString::number(fingerprint) : uid);
}

const QString expirationProperty = QStringLiteral("Expiration");
/// As long as the trash keeps deleted memos.
constexpr double secondsToReturn = 30 * 24 * 60 * 60;

bool isExpired(const QVariant &expiration) {
    return expiration.value<Date>().secondsSinceNow() < 0;
}

void removePictures(const BookmarkList::Pointer &bookmarks) {
    for (const auto &bookmark : bookmarks ? bookmarks->bookmarks() : QList<Bookmark::Pointer>())
        if (!bookmark->imageFileName().isEmpty())
            FileManager::defaultManager().removeItem(bookmark->absoluteImageFilePath());
}

} // namespace

QByteArray Recording::archiveOf(const BookmarkList &bookmarks) {
    return KeyedArchive::archive(variantOf(bookmarks.copy()), elementsKey);
}

BookmarkList::Pointer Recording::bookmarksInArchive(const QByteArray &archive) {
    return bookmarkListFromStoredObject(valueInStoredForm(archive, elementsKey));
}

BookmarkList::Pointer Recording::bookmarksForFileNamed(const QString &fileName, Error *error) {
    if (fileName.isEmpty())
        return nullptr;
    const QVariant stored = store()->propertyWithName(bookmarksProperty, fileName, error);
    return bookmarkListFromStoredObject(stored.toMap().value(elementsKey));
}

bool Recording::setBookmarks(const BookmarkList::Pointer &bookmarks, const QString &forFileNamed) {
    if (!bookmarks || bookmarks->isEmpty()) {
        const auto former = bookmarksForFileNamed(forFileNamed);
        if (!store()->deletePropertyWithName(bookmarksProperty, forFileNamed))
            return false;
        removePictures(former);
        return true;
    }
    return !forFileNamed.isEmpty() &&
           store()->setProperty(
               QVariantMap{{elementsKey, variantOf(bookmarks->copy())}}, bookmarksProperty, forFileNamed);
}

bool Recording::deleteAllBookmarksForFileNamed(const QString &fileName, bool deletePictures) {
    if (fileName.isEmpty())
        return true;
    const auto bookmarks = deletePictures ? bookmarksForFileNamed(fileName) : nullptr;
    if (!store()->deletePropertiesForFile(fileName))
        return false;
    removePictures(bookmarks);
    return true;
}

void Recording::moveStoredBookmarks(const QString &fromFileNamed, const QString &toFileNamed) {
    // A memo that lets go of its file leaves them with it.
    if (toFileNamed.isEmpty())
        return;
    const auto manager = store();
    for (const QString &property : {bookmarksProperty, transcriptionProperty, informationProperty}) {
        const QVariant stored = manager->propertyWithName(property, fromFileNamed);
        if (stored.isValid() && manager->setProperty(stored, property, toFileNamed))
            manager->deletePropertyWithName(property, fromFileNamed);
    }
}

bool Recording::storeTranscription(const SVTranscription &transcription, const QString &fileName) {
    if (transcription.isNull())
        return store()->deletePropertyWithName(transcriptionProperty, fileName);
    return !fileName.isEmpty() &&
           store()->setProperty(transcription.VTTString(), transcriptionProperty, fileName);
}

SVTranscription Recording::storedTranscription(const QString &fileName, Error *error) {
    const QVariant stored =
        fileName.isEmpty() ? QVariant() : store()->propertyWithName(transcriptionProperty, fileName, error);
    return stored.isValid() ? SVTranscription::transcriptionForVTTString(stored.toString())
                            : SVTranscription();
}

bool Recording::storeInformation(const QVariantMap &information, const QString &fileName) {
    return !fileName.isEmpty() && store()->setProperty(information, informationProperty, fileName);
}

QVariantMap Recording::storedInformation(const QString &fileName) {
    return fileName.isEmpty() ? QVariantMap()
                              : store()->propertyWithName(informationProperty, fileName).toMap();
}

void Recording::storeWhatOnlyRowKnows() {
    QVariantMap information;
    if (fingerprint())
        information = infoDictionary();
    if (const double position = lastPosition(); position > 0)
        information.insert(lastPositionKey, position);
    if (!information.isEmpty())
        storeInformation(information, fileName());
}

QVariantMap Recording::wholeExtrasOf(const QString &fileName) {
    QVariantMap extras = store()->propertiesForFile(fileName);
    if (const auto bookmarks = extras.isEmpty() ? nullptr : bookmarksForFileNamed(fileName)) {
        // Their pictures go with them; no file of its own is left that nobody would remove.
        QList<Bookmark::Pointer> whole;
        for (const auto &bookmark : bookmarks->bookmarks())
            whole.append(bookmark->imageFileName().isEmpty()
                             ? bookmark
                             : bookmark->bookmarkByChangingImageData(bookmark->imageData()));
        extras.insert(
            bookmarksProperty, QVariantMap{{elementsKey, variantOf(BookmarkList::listWithBookmarks(whole))}});
    }
    return extras;
}

void Recording::keepExtrasInTrash(const QString &fileName, const Url &trashed) {
    const auto trash = trashStore();
    const QString name = trashed.lastPathComponent();
    // Another file may have had that name there.
    trash->deletePropertiesForFile(name);
    QVariantMap extras = wholeExtrasOf(fileName);
    if (extras.isEmpty())
        return;
    // By this one, entries are found whose files have gone.
    if (!extras.contains(informationProperty))
        extras.insert(informationProperty, QVariantMap());
    for (auto extra = extras.cbegin(); extra != extras.cend(); ++extra)
        trash->setProperty(*extra, extra.key(), name);
}

EditList Recording::editListOfTrashed(const Url &trashed) {
    const QString key = QStringLiteral("sourceFileDescriptions");
    const QVariantMap kept =
        trashStore()->propertyWithName(informationProperty, trashed.lastPathComponent()).toMap();
    const QVariantMap information =
        kept.contains(key) ? kept
                           : RecordingFile::recordingFileWithURL(trashed)->loadMetadataAndReturnError();
    return EditList::fromStored(information.value(key)).value_or(EditList());
}

void Recording::forgetExtrasOutOfTrash() {
    const auto trash = trashStore();
    const Url folder = KTNSFileManagerTrash::defaultManager()->baseURL();
    for (const QString &name : trash->propertiesWithName(informationProperty).keys())
        if (hasMemoFileGone(folder.appendingPathComponent(name)))
            trash->deletePropertiesForFile(name);
}

void Recording::takeExtrasFromTrash(const Url &trashed) {
    takeExtras(trashStore()->propertiesForFile(trashed.lastPathComponent()));
    const std::lock_guard lock(monitor());
    m_needsFileNameUpdateUsingTitle = true;
    markChanged(Row);
}

bool Recording::takeExtras(QVariantMap extras) {
    QVariantMap information = extras.take(informationProperty).toMap();
    bool areStored = true;
    for (auto extra = extras.cbegin(); extra != extras.cend(); ++extra)
        areStored &= store()->setProperty(*extra, extra.key(), fileName());
    const QVariant position = information.take(lastPositionKey);
    if (!information.isEmpty()) {
        setRecordingInfoFromDictionary(information, true, true);
        markAllDirty();
    }
    if (isNumber(position))
        setLastPosition(position.toDouble());
    return areStored;
}

void Recording::keepExtrasOfLostFile() {
    const QString name = fileName();
    if (name.isEmpty())
        return;
    BookmarkList::Pointer bookmarks;
    std::optional<SVTranscription> transcription;
    {
        const std::lock_guard lock(monitor());
        if (m_areBookmarksHydrated && m_bookmarkChanges.areUnsaved())
            bookmarks = bookmarkListOf(m_bookmarkElements);
        if (m_transcriptionChanges.areUnsaved())
            transcription = m_dirtyTranscription;
    }
    if (bookmarks)
        setBookmarks(bookmarks, name);
    if (transcription)
        storeTranscription(*transcription, name);
    // Nothing that the file says itself, or else it would be written when it's back.
    QVariantMap information = fingerprint() && isFileDirty() ? infoDictionary() : storedInformation(name);
    if (const double position = lastPosition(); position > 0)
        information.insert(lastPositionKey, position);
    if (!information.isEmpty())
        storeInformation(information, name);
    QVariantMap extras = wholeExtrasOf(name);
    if (extras.isEmpty())
        return;
    extras.insert(expirationProperty, QVariant::fromValue(Date::now().addingSeconds(secondsToReturn)));
    const QString key = keyForLostFile(name, fingerprint() ? QString() : uid(), fingerprint());
    const auto lost = lostFileStore();
    lost->deletePropertiesForFile(key);
    for (auto extra = extras.cbegin(); extra != extras.cend(); ++extra)
        lost->setProperty(*extra, extra.key(), key);
}

bool Recording::isLostFile(const MemoFile &file) {
    const QString key = keyForLostFile(file.url.lastPathComponent(), file.uid, file.fingerprint);
    const QVariant expiration = lostFileStore()->propertyWithName(expirationProperty, key);
    return expiration.isValid() && !isExpired(expiration);
}

void Recording::takeExtrasOfLostFile(const QString &formerName) {
    const MemoFile file(currentURL());
    const QString key = keyForLostFile(formerName, file.uid, file.fingerprint);
    const auto lost = lostFileStore();
    Error error;
    QVariantMap extras = lost->propertiesForFile(key, &error);
    if (extras.isEmpty() || isExpired(extras.take(expirationProperty)))
        return;
    // Later, they would be older than what the memo has.
    if (takeExtras(extras) && !error)
        lost->deletePropertiesForFile(key);
}

void Recording::forgetExpiredLostFiles() {
    const auto lost = lostFileStore();
    const QVariantMap expirations = lost->propertiesWithName(expirationProperty);
    for (auto expiration = expirations.cbegin(); expiration != expirations.cend(); ++expiration)
        if (isExpired(*expiration))
            lost->deletePropertiesForFile(expiration.key());
}
