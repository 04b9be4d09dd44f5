#include "SonveraShared/AudioFiles/BookmarkArchive.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Formats/KeyedArchive.h"
#include "SonveraShared/AudioFiles/StoredValues.h"
#include "SonveraShared/Bookmarks/LegacyBookmarkContainers.h"

namespace {
const QString elementsKey = u"TimestampsArray"_s;
} // namespace

BookmarkList::Pointer bookmarkListOf(const QVariantList &elements) {
    auto list = make<BookmarkList>();
    list->setArray(elements);
    return list;
}

BookmarkList::Pointer withPictures(const BookmarkList &bookmarks, Error *error) {
    QList<Bookmark::Pointer> whole;
    // Many bookmarks may show one picture.
    QHash<QString, QByteArray> pictures;
    for (const auto &bookmark : bookmarks.bookmarks()) {
        const QString name = bookmark->imageFileName();
        Error problem;
        if (!name.isEmpty() && !pictures.contains(name))
            pictures.insert(name, bookmark->imageData(&problem));
        if (problem && !problem.isNoSuchFile()) {
            fail(error, problem);
            return nullptr;
        }
        whole.append(name.isEmpty() ? bookmark : bookmark->bookmarkByChangingImageData(pictures[name]));
    }
    return BookmarkList::listWithBookmarks(whole);
}

void writePicturesOf(const BookmarkList &bookmarks) {
    QHash<QByteArray, QString> files;
    for (const auto &bookmark : bookmarks.bookmarks()) {
        if (!bookmark->isImageAvailable() || !bookmark->imageFileName().isNull())
            continue;
        QString &name = files[bookmark->imageData()];
        bookmark->setImageFileName(name);
        bookmark->writeImageDataToFile();
        name = bookmark->imageFileName();
    }
}

BookmarkList::Pointer withoutWrittenPictures(const BookmarkList &bookmarks) {
    QList<Bookmark::Pointer> all = bookmarks.bookmarks();
    for (auto &bookmark : all)
        if (FileManager::defaultManager().fileExists(bookmark->absoluteImageFilePath()))
            bookmark = bookmark->bookmarkByLeavingPictureInFile();
    return BookmarkList::listWithBookmarks(all);
}

QByteArray archiveOf(const BookmarkList &bookmarks) {
    return KeyedArchive::archive(variantOf(bookmarks.copy()), elementsKey);
}

BookmarkList::Pointer bookmarksInArchive(const QByteArray &archive) {
    return bookmarkListFromStoredObject(valueInStoredForm(archive, elementsKey));
}

QVariantMap dictionaryOf(const BookmarkList &bookmarks) {
    return {{elementsKey, variantOf(bookmarks.copy())}};
}

BookmarkList::Pointer bookmarksInDictionary(const QVariantMap &dictionary) {
    return bookmarkListFromStoredObject(dictionary.value(elementsKey));
}
