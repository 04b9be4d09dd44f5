#include "SonveraShared/Model/Files/MemoExtras.h"

#include "InHouseLibrary/Foundation/Files/KTNSPropertiesManager.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "SonveraShared/AudioFiles/BookmarkArchive.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Bookmarks/LegacyBookmarkContainers.h"
#include "SonveraShared/Model/Files/MemoFile.h"

const QString MemoExtras::informationKey = u"Information"_s;

namespace {

const QString bookmarksProperty = u"Bookmarks"_s;
const QString transcriptionProperty = u"Transcription"_s;

KTNSPropertiesManager::Pointer storeNamed(const QString &name) {
    static const bool isRegistered = (registerBookmarkClasses(), true);
    Q_UNUSED(isRegistered);
    return KTNSPropertiesManager::propertiesManagerWithFile(name);
}

/// By the names of memos' files.
KTNSPropertiesManager::Pointer store() {
    return storeNamed(u"Bookmarks.archive"_s);
}

/// By the names that deleted ones have in the trash.
KTNSPropertiesManager::Pointer trashStore() {
    return storeNamed(u"Trash.archive"_s);
}

/// By keyForLostFile().
KTNSPropertiesManager::Pointer lostFileStore() {
    return storeNamed(u"LostFiles.archive"_s);
}

/// Another file of that name has another key. The uid is empty where the file names none.
QString keyForLostFile(const QString &fileName, const QString &uid, quint64 fingerprint) {
    return fileName.normalized(QString::NormalizationForm_C) + u'/' +
           (uid.isEmpty() ? QString::number(fingerprint) : uid);
}

const QString expirationProperty = u"Expiration"_s;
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

QVariantMap wholeExtrasOf(const QString &fileName) {
    QVariantMap extras = store()->propertiesForFile(fileName);
    if (const auto bookmarks = extras.isEmpty() ? nullptr : MemoExtras::bookmarksForFileNamed(fileName)) {
        // Their pictures go with them; no file of its own is left that nobody would remove.
        QList<Bookmark::Pointer> whole;
        for (const auto &bookmark : bookmarks->bookmarks())
            whole.append(bookmark->imageFileName().isEmpty()
                             ? bookmark
                             : bookmark->bookmarkByChangingImageData(bookmark->imageData()));
        extras.insert(bookmarksProperty, dictionaryOf(*BookmarkList::listWithBookmarks(whole)));
    }
    return extras;
}

bool setAll(const KTNSPropertiesManager::Pointer &store, const QVariantMap &extras, const QString &name) {
    bool areStored = true;
    for (auto extra = extras.cbegin(); extra != extras.cend(); ++extra)
        areStored &= store->setProperty(*extra, extra.key(), name);
    return areStored;
}

} // namespace

namespace MemoExtras {

BookmarkList::Pointer bookmarksForFileNamed(const QString &fileName, Error *error) {
    if (fileName.isEmpty())
        return nullptr;
    const QVariant stored = store()->propertyWithName(bookmarksProperty, fileName, error);
    return bookmarksInDictionary(stored.toMap());
}

bool setBookmarks(const BookmarkList::Pointer &bookmarks, const QString &forFileNamed) {
    if (!bookmarks || bookmarks->isEmpty()) {
        const auto former = bookmarksForFileNamed(forFileNamed);
        if (!store()->deletePropertyWithName(bookmarksProperty, forFileNamed))
            return false;
        removePictures(former);
        return true;
    }
    if (forFileNamed.isEmpty())
        return false;
    // Other devices see these pictures in their folder. One that gets no file is stored all the same.
    for (const auto &bookmark : bookmarks->bookmarks())
        bookmark->writeImageDataToFile();
    return store()->setProperty(dictionaryOf(*bookmarks), bookmarksProperty, forFileNamed);
}

bool deleteAllBookmarksForFileNamed(const QString &fileName, bool deletePictures) {
    if (fileName.isEmpty())
        return true;
    const auto bookmarks = deletePictures ? bookmarksForFileNamed(fileName) : nullptr;
    if (!store()->deletePropertiesForFile(fileName))
        return false;
    removePictures(bookmarks);
    return true;
}

void move(const QString &fromFileNamed, const QString &toFileNamed) {
    // A memo that lets go of its file leaves them with it.
    if (toFileNamed.isEmpty())
        return;
    const auto manager = store();
    for (const QString &property : {bookmarksProperty, transcriptionProperty, informationKey}) {
        const QVariant stored = manager->propertyWithName(property, fromFileNamed);
        if (stored.isValid() && manager->setProperty(stored, property, toFileNamed))
            manager->deletePropertyWithName(property, fromFileNamed);
    }
}

bool storeTranscription(const SVTranscription &transcription, const QString &fileName) {
    if (transcription.isNull())
        return store()->deletePropertyWithName(transcriptionProperty, fileName);
    return !fileName.isEmpty() &&
           store()->setProperty(transcription.VTTString(), transcriptionProperty, fileName);
}

SVTranscription storedTranscription(const QString &fileName, Error *error) {
    const QVariant stored =
        fileName.isEmpty() ? QVariant() : store()->propertyWithName(transcriptionProperty, fileName, error);
    return stored.isValid() ? SVTranscription::transcriptionForVTTString(stored.toString())
                            : SVTranscription();
}

bool storeInformation(const QVariantMap &information, const QString &fileName) {
    return !fileName.isEmpty() && store()->setProperty(information, informationKey, fileName);
}

QVariantMap storedInformation(const QString &fileName) {
    return fileName.isEmpty() ? QVariantMap() : store()->propertyWithName(informationKey, fileName).toMap();
}

bool storeAll(const QVariantMap &extras, const QString &fileName) {
    return setAll(store(), extras, fileName);
}

void storeInformation(const QHash<QString, QVariantMap> &information) {
    if (information.isEmpty())
        return;
    store()->changeTogether([&] {
        for (const auto &[fileName, values] : information.asKeyValueRange())
            storeInformation(values, fileName);
    });
}

/// For a deleted memo whose file is in the trash now.
static void keepExtrasInTrash(const QString &fileName, const Url &trashed) {
    const auto trash = trashStore();
    const QString name = trashed.lastPathComponent();
    // Another file may have had that name there.
    trash->deletePropertiesForFile(name);
    QVariantMap extras = wholeExtrasOf(fileName);
    if (extras.isEmpty())
        return;
    // By this one, entries are found whose files have gone.
    if (!extras.contains(informationKey))
        extras.insert(informationKey, QVariantMap());
    setAll(trash, extras, name);
}

void filesWereRemoved(const QList<RemovedFile> &files) {
    if (files.isEmpty())
        return;
    // The trash has them before the others lose them.
    store()->changeTogether([&] {
        trashStore()->changeTogether([&] {
            for (const auto &[name, trashed, wasAllOfMemo] : files)
                if (trashed)
                    keepExtrasInTrash(name, trashed);
        });
        for (const auto &[name, trashed, wasAllOfMemo] : files)
            deleteAllBookmarksForFileNamed(name, wasAllOfMemo);
    });
}

QVariantMap extrasInTrash(const Url &trashed) {
    return trashStore()->propertiesForFile(trashed.lastPathComponent());
}

EditList editListOfTrashed(const Url &trashed) {
    const QString key = u"sourceFileDescriptions"_s;
    const QVariantMap kept =
        trashStore()->propertyWithName(informationKey, trashed.lastPathComponent()).toMap();
    const QVariantMap information =
        kept.contains(key) ? kept
                           : RecordingFile::recordingFileWithURL(trashed)->loadMetadataAndReturnError();
    return EditList::fromStored(information.value(key)).value_or(EditList());
}

void forgetExtrasOutOfTrash() {
    const auto trash = trashStore();
    const Url folder = KTNSFileManagerTrash::defaultManager()->baseURL();
    for (const QString &name : trash->propertiesWithName(informationKey).keys())
        if (hasMemoFileGone(folder.appendingPathComponent(name)))
            trash->deletePropertiesForFile(name);
}

void keepExtrasOfLostFile(const QString &fileName, const QString &uid, quint64 fingerprint) {
    QVariantMap extras = wholeExtrasOf(fileName);
    if (extras.isEmpty())
        return;
    extras.insert(expirationProperty, QVariant::fromValue(Date::now().addingSeconds(secondsToReturn)));
    const QString key = keyForLostFile(fileName, fingerprint ? QString() : uid, fingerprint);
    const auto lost = lostFileStore();
    lost->deletePropertiesForFile(key);
    setAll(lost, extras, key);
}

QVariantMap extrasOfLostFile(const MemoFile &file, const QString &formerName, Error *error) {
    QVariantMap extras =
        lostFileStore()->propertiesForFile(keyForLostFile(formerName, file.uid, file.fingerprint), error);
    return isExpired(extras.take(expirationProperty)) ? QVariantMap() : extras;
}

void forgetLostFile(const MemoFile &file, const QString &formerName) {
    lostFileStore()->deletePropertiesForFile(keyForLostFile(formerName, file.uid, file.fingerprint));
}

bool mayBeLostFile(const QString &formerName) {
    Error error;
    const QString name = formerName.normalized(QString::NormalizationForm_C);
    return lostFileStore()->hasPropertiesBelow(name, &error) || error;
}

bool isLostFile(const MemoFile &file) {
    const QString key = keyForLostFile(file.url.lastPathComponent(), file.uid, file.fingerprint);
    const QVariant expiration = lostFileStore()->propertyWithName(expirationProperty, key);
    return expiration.isValid() && !isExpired(expiration);
}

void forgetExpiredLostFiles() {
    const auto lost = lostFileStore();
    const QVariantMap expirations = lost->propertiesWithName(expirationProperty);
    for (auto expiration = expirations.cbegin(); expiration != expirations.cend(); ++expiration)
        if (isExpired(*expiration))
            lost->deletePropertiesForFile(expiration.key());
}

} // namespace MemoExtras
