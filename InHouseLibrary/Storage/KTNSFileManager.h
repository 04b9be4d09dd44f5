#pragma once

#include "InHouseLibrary/Foundation/Files/KTNSFileAttributes.h"
#include "Platform/Files/MappedFile.h"
#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Object.h"
#include "Platform/Kernel/Url.h"

#include <optional>

class KTNSProgress;
class PlatformProgress;
class Predicate;

inline const QString KTNSFileManagerErrorDomain = u"FileManager Error"_s;
inline constexpr int KTNSFileManagerNotImplemented = 1;

/// The one interface to every store of files: folders, the trash, archives, remote services.
///
/// A URL's path names an item, "/" alone the root; its other parts name the store or account. Operations that
/// make an item answer its URL, which may differ from the one given: go on with that one. Every operation
/// blocks until the store has answered, so long ones belong off the main thread. On failure it answers null,
/// false or empty and fills the error. A given progress is kept up to date and ended once, with the error if
/// there was one; cancelling it ends the operation, and none begins with a cancelled one.
///
/// A store overrides the protected do… functions that it supports. Operations that a store lacks fail with
/// KTNSFileManagerNotImplemented, apart from those that can be made of others.
class KTNSFileManager : public Object {
public:
    using Progress = std::shared_ptr<KTNSProgress>;
    using AttributesList = QList<QVariantMap>;

    /// One instance of this very class, which implements nothing.
    static std::shared_ptr<KTNSFileManager> defaultManager();

    Url urlForCreatingDirectoryAtURL(const Url &url, bool withIntermediateDirectories,
        const QVariantMap &attributes = {}, Error *error = nullptr, const Progress &progress = nullptr);
    Url urlForCreatingFileAtURL(const Url &url, const MappedFile &contents,
        const QVariantMap &attributes = {}, Error *error = nullptr, const Progress &progress = nullptr);
    /// From a file of this device, which stays.
    Url urlForCreatingFileAtURL(const Url &url, const Url &contentsFromURL,
        const QVariantMap &attributes = {}, Error *error = nullptr, const Progress &progress = nullptr);
    /// From data, by way of a temporary file: for stores that send files.
    Url urlForCreatingFileAtURLCreatingURLWithContents(const Url &url, const MappedFile &contents,
        const QVariantMap &attributes = {}, Error *error = nullptr, const Progress &progress = nullptr);
    /// A folder is neither copied nor moved into itself.
    Url urlForCopyingItemAtURL(
        const Url &url, const Url &toURL, Error *error = nullptr, const Progress &progress = nullptr);
    Url urlForMovingItemAtURL(
        const Url &url, const Url &toURL, Error *error = nullptr, const Progress &progress = nullptr);
    /// A folder goes with its content, but never the root.
    bool removeItemAtURL(const Url &url, Error *error = nullptr, const Progress &progress = nullptr);
    /// The children's KTNSFileNames; nothing on failure. `contentsAttributes` gets their attributes in the
    /// same order.
    std::optional<QStringList> contentsOfDirectoryAtURL(const Url &url, Error *error = nullptr,
        AttributesList *contentsAttributes = nullptr, const Progress &progress = nullptr);
    QVariantMap attributesOfItemAtURL(
        const Url &url, Error *error = nullptr, const Progress &progress = nullptr);
    /// Null on failure. `cacheAbsolutePath` gets the path of a local file with the same bytes, which the
    /// caller may move or remove, and write once it has let go of the answer.
    MappedFile contentsAtURL(const Url &url, Error *error = nullptr, QString *cacheAbsolutePath = nullptr,
        const Progress &progress = nullptr);
    /// Writes the same bytes into a file of this device that nobody else looks at, without waiting for the
    /// disk. After a failure some of them may be there. The program's next start doesn't go on with it.
    bool fetchContentsAtURL(
        const Url &url, const QString &toFile, Error *error = nullptr, const Progress &progress = nullptr);
    bool setAttributes(const QVariantMap &attributes, const Url &ofItemAtURL, Error *error = nullptr,
        const Progress &progress = nullptr);
    /// False with an error when the store can't tell. That an item is missing is none.
    bool fileExistsAtURL(const Url &url, Error *error = nullptr, const Progress &progress = nullptr);
    /// KTNSFileSystemSize and KTNSFileSystemFreeSize.
    QVariantMap attributesOfFileSystemForURL(
        const Url &url, Error *error = nullptr, const Progress &progress = nullptr);

    using EnumerationBlock = std::function<void(const Url &url, quint64 index, bool *stop)>;
    using CompletionHandler = std::function<void(const Error &)>;
    /// Finds items below a folder whose readable name contains a text, whatever its case and accents, and
    /// whose type is a kind of `type`; empty ones are no conditions. `contains` is for stores that know their
    /// files' contents.
    ///
    /// Answers at once. The blocks come on background queues: one call for each item, whose Url carries its
    /// attributes (KT_fileAttributes), and one at the end. Cancelling is no failure: the last
    /// call then has no error, or one that isCancelled(). While paused, no further
    /// folder is opened.
    std::shared_ptr<PlatformProgress> searchAtURL(const Url &url, const QString &itemsMatchingName,
        const QString &type, const QString &contains, const EnumerationBlock &enumerationBlock,
        const CompletionHandler &completionHandler) {
        return doSearch(url, itemsMatchingName, type, contains, enumerationBlock, completionHandler);
    }
    /// With the name, type and content that the predicate compares with; nothing else of it counts.
    std::shared_ptr<PlatformProgress> searchAtURL(const Url &url, const Predicate &itemsMatching,
        const EnumerationBlock &enumerationBlock, const CompletionHandler &completionHandler) {
        return doSearchMatching(url, itemsMatching, enumerationBlock, completionHandler);
    }
    /// The constant that a predicate compares the key with; invalid if none.
    static QVariant findInPredicate(const Predicate &predicate, const QString &valueForKey);

    // The operations above with a flag for an answer.
    bool createDirectoryAtURL(const Url &url, bool withIntermediateDirectories,
        const QVariantMap &attributes = {}, Error *error = nullptr, const Progress &progress = nullptr) {
        return bool(
            urlForCreatingDirectoryAtURL(url, withIntermediateDirectories, attributes, error, progress));
    }
    bool createFileAtURL(const Url &url, const MappedFile &contents, const QVariantMap &attributes = {},
        Error *error = nullptr, const Progress &progress = nullptr) {
        return bool(urlForCreatingFileAtURL(url, contents, attributes, error, progress));
    }
    bool createFileAtURL(const Url &url, const Url &contentsFromURL, const QVariantMap &attributes = {},
        Error *error = nullptr, const Progress &progress = nullptr) {
        return bool(urlForCreatingFileAtURL(url, contentsFromURL, attributes, error, progress));
    }
    bool copyItemAtURL(
        const Url &url, const Url &toURL, Error *error = nullptr, const Progress &progress = nullptr) {
        return bool(urlForCopyingItemAtURL(url, toURL, error, progress));
    }
    bool moveItemAtURL(
        const Url &url, const Url &toURL, Error *error = nullptr, const Progress &progress = nullptr) {
        return bool(urlForMovingItemAtURL(url, toURL, error, progress));
    }
    QStringList directoryContentsAtURL(const Url &url) {
        return contentsOfDirectoryAtURL(url).value_or(QStringList());
    }

    // Stores that address items by identifiers show readable names, and need them turned back.

    /// The same item's URL made of addressing names. From the first component that isn't found, all stay as
    /// they are; so they do below a folder that can't be listed, and then there is an error. With
    /// `containsFileNames`, components may be addressing names, too.
    Url URLForURLWithDisplayNames(const Url &url, bool containsFileNames, Error *error = nullptr);
    /// Null when the folder has no such item; also, then with an error, when it can't be listed.
    Url URLForURLWithDisplayNameAsLastComponent(const Url &url, Error *error = nullptr);
    /// What the folder's list says of that item; empty in the same cases.
    QVariantMap attributesForDisplayNameAsLastComponent(const Url &url, Error *error = nullptr);
    Url URLWithDisplayNamesForURL(const Url &url);

    /// The name of a local copy of an item, made of the parts of its URL.
    QString uniqueFileNameForURL(const Url &url) const;
    /// Where the web cache keeps a local copy of an item.
    QString tempPathForURL(const Url &url) const {
        return pathForTemporaryDirectory() + '/' + uniqueFileNameForURL(url);
    }
    /// Every name that we write goes through this.
    static QString sanitizeFileName(const QString &name);
    /// The last components without their extensions.
    static QStringList fileNamesArrayFromFilePathsArray(const QStringList &paths);

    static QString UTIForFileExtensionAtPath(const QString &path);
    static QStringList allUTIForFileExtensionAtPath(const QString &path);
    static QString fileExtensionForUTI(const QString &type);
    /// "binary/octet-stream" for an unknown extension; null for a type that has no MIME type.
    static QString mimeTypeForFileExtensionAtPath(const QString &path);
    static QString UTIForMIMEType(const QString &mimeType);

    // Folders for files that may go at any time. They exist when answered, but for the historical one and the
    // last two.

    /// The web cache: local copies of what was read from stores.
    static QString pathForTemporaryDirectory();
    static void createTempDirectoryIfNeeded() { pathForTemporaryDirectory(); }
    /// Where the web cache was in former versions.
    static QString historicalPathForTemporaryDirectory();
    static Url defaultTempURL();
    /// A folder in defaultTempURL(), or that one itself for an empty name.
    static Url tempFolderURLWithFolderName(const QString &name);
    /// A new name in the folder, made of `baseName`, a UUID and the extension. No file is made.
    static Url tempFileURLWithFolderName(
        const QString &folderName, const QString &baseName, const QString &extension);
    static Url appLibraryURL();
    static Url appCacheURL();

    /// Removes the regular files right inside the folder, in the background; with a date, only older ones.
    static void removeAllItemsAtURL(const Url &url, const std::optional<Date> &modifiedBefore);
    /// The bytes of all files below.
    static quint64 sizeOfFolderAtPath(const QString &path);

    /// Whether addressing names are identifiers, unique in the whole store.
    virtual bool areFileNamesGloballyUnique() const { return false; }
    /// The URL that an item gets which is made at the given one: a server may want its names in another form.
    virtual Url URLForNewItem(const Url &url, Error * /*error*/ = nullptr) const { return url; }
    /// How readable names are compared where none matches exactly.
    virtual Qt::CaseSensitivity fileNameCompareOptions() const { return Qt::CaseInsensitive; }

protected:
    // What a store does. The public functions check before and finish after it, so `error` and `progress` are
    // always there, and the progress is neither cancelled yet nor to be ended. An empty answer is a failure.

    /// The failure of what a store doesn't implement. Answers false.
    static bool setError(Error *error);
    /// Why an item can't be copied or moved there: a folder would come to lie in itself.
    virtual Error errorOfPlaces(const Url &from, const Url &to) const;
    /// Whether a name in the path holds a "/". Where names make paths, there is no such item, nor can it be
    /// made: it would come to lie in another folder.
    static bool hasSlashInName(const Url &url) {
        return url.encodedPath().contains(u"%2F", Qt::CaseInsensitive);
    }
    /// For the doCopyItem() of stores that can't copy: reads and creates, folders with their content. A child
    /// that fails doesn't stop the others; the last such error is the answer's.
    Url urlForCopyingItemAtURLCreatingItemAtURL(
        const Url &url, const Url &creatingItemAtURL, Error *error, const Progress &progress);

    enum class Transfer { None, Reading, Creating };
    /// Shows an operation whose caller gives no progress; here, to nobody.
    virtual Progress newProgress(Transfer transfer, const Url &url) const;

    /// Makes missing parents one by one through itself, without `withIntermediateDirectories`; that has to
    /// say by isNoSuchFile() that the parent is missing.
    virtual Url doCreateDirectory(const Url &url, bool withIntermediateDirectories,
        const QVariantMap &attributes, Error *error, const Progress &progress);
    virtual Url doCreateFileWithContents(const Url &url, const MappedFile &contents,
        const QVariantMap &attributes, Error *error, const Progress &progress);
    /// Maps the file and creates from its contents.
    virtual Url doCreateFileFromURL(const Url &url, const Url &contentsFromURL, const QVariantMap &attributes,
        Error *error, const Progress &progress);
    virtual Url doCopyItem(const Url &url, const Url &toURL, Error *error, const Progress &progress);
    virtual Url doMoveItem(const Url &url, const Url &toURL, Error *error, const Progress &progress);
    virtual bool doRemoveItem(const Url &url, Error *error, const Progress &progress);
    virtual std::optional<QStringList> doContentsOfDirectory(
        const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress);
    virtual QVariantMap doAttributesOfItem(const Url &url, Error *error, const Progress &progress);
    virtual MappedFile doContents(
        const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress);
    /// The file is there, and empty. Asks for the contents.
    virtual bool doFetchContents(
        const Url &url, const QString &toFile, Error *error, const Progress &progress);
    virtual bool doSetAttributes(
        const QVariantMap &attributes, const Url &ofItemAtURL, Error *error, const Progress &progress);
    /// Asks for the attributes. False without an error, or with one for a missing file, when there is none.
    virtual bool doFileExists(const Url &url, Error *error, const Progress &progress);
    virtual QVariantMap doAttributesOfFileSystem(const Url &url, Error *error, const Progress &progress);
    /// Lists folder after folder.
    virtual std::shared_ptr<PlatformProgress> doSearch(const Url &url, const QString &itemsMatchingName,
        const QString &type, const QString &contains, const EnumerationBlock &enumerationBlock,
        const CompletionHandler &completionHandler);
    virtual std::shared_ptr<PlatformProgress> doSearchMatching(const Url &url, const Predicate &itemsMatching,
        const EnumerationBlock &enumerationBlock, const CompletionHandler &completionHandler);

private:
    /// What all operations share: the checks before them, and their end.
    template <typename Work>
    auto perform(const Url &url, Transfer transfer, Error *error, const Progress &givenProgress,
        const Work &work) const;
};
