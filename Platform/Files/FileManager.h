#pragma once

#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Url.h"

#include <QStringList>
#include <QVariantMap>

#include <functional>
#include <optional>

/// Keys and values of file attributes.
namespace FileAttribute {
inline const QString type = u"NSFileType"_s;
inline const QString size = u"NSFileSize"_s;
inline const QString modificationDate = u"NSFileModificationDate"_s;
inline const QString creationDate = u"NSFileCreationDate"_s;
inline const QString permissions = u"NSFilePosixPermissions"_s;
inline const QString ownerID = u"NSFileOwnerAccountID"_s;
inline const QString groupID = u"NSFileGroupOwnerAccountID"_s;
inline const QString referenceCount = u"NSFileReferenceCount"_s;
inline const QString fileNumber = u"NSFileSystemFileNumber"_s;
inline const QString extensionHidden = u"NSFileExtensionHidden"_s;
inline const QString extendedAttributes = u"NSFileExtendedAttributes"_s;
inline const QString protection = u"NSFileProtectionKey"_s;
inline const QString systemSize = u"NSFileSystemSize"_s;
inline const QString systemFreeSize = u"NSFileSystemFreeSize"_s;

inline const QString typeRegular = u"NSFileTypeRegular"_s;
inline const QString typeDirectory = u"NSFileTypeDirectory"_s;
inline const QString typeSymbolicLink = u"NSFileTypeSymbolicLink"_s;
inline const QString typeSocket = u"NSFileTypeSocket"_s;
inline const QString typeCharacterSpecial = u"NSFileTypeCharacterSpecial"_s;
inline const QString typeBlockSpecial = u"NSFileTypeBlockSpecial"_s;
inline const QString typeUnknown = u"NSFileTypeUnknown"_s;

inline bool isFolder(const QVariantMap &attributes) {
    return attributes.value(type) == typeDirectory;
}
} // namespace FileAttribute

/// Hears how many bytes of a copy are done, while it runs. Answering false cancels it.
using CopyProgress = std::function<bool(qint64 copiedBytes)>;

/// A regular file as its folder shows it.
struct FolderFile {
    QString name;
    Date modificationDate;
    /// The file system's, which a file keeps under another name.
    quint64 number = 0;
};

/// The device's file system. May be used from any thread.
///
/// Nothing is replaced by "remove, then move". An existing name is found in either Unicode form, exact bytes
/// first. A given name is never shortened: one that is too long is an error.
class FileManager {
public:
    static FileManager &defaultManager();

    bool fileExists(const QString &path, bool *isFolder = nullptr) const;
    bool isWritable(const QString &path) const;
    /// Names, in no order, without "." and "..".
    QStringList contentsOfFolder(const QString &path, Error *error = nullptr) const;
    /// Its regular files, in no order. Opens none; for folders of many thousands. Nothing on failure.
    std::optional<QList<FolderFile>> filesInFolder(const QString &path, Error *error = nullptr) const;
    /// The same of one of them. Nothing for what isn't a regular file.
    std::optional<FolderFile> file(const QString &path) const;
    /// All items below, as relative paths, a folder before its content. Links are not followed.
    QStringList subpaths(const QString &path, Error *error = nullptr) const;
    /// Attributes of the item itself, not of what a link points to. Empty on failure.
    QVariantMap attributesOfItem(const QString &path, Error *error = nullptr) const;
    QVariantMap attributesOfFileSystem(const QString &path, Error *error = nullptr) const;
    /// False for what is reached through a network.
    bool isOnLocalVolume(const QString &path) const;
    /// False also when one of them can't be looked at.
    bool areOnOneVolume(const QString &path, const QString &other) const;
    /// Dates and permissions; other keys are ignored. A link's own dates are set, but what it points to
    /// stays.
    bool setAttributes(const QVariantMap &attributes, const QString &path, Error *error = nullptr);

    bool createFolder(
        const QString &path, bool withParents, const QVariantMap &attributes = {}, Error *error = nullptr);
    /// Replaces atomically. A link stays, and the file that it leads to is written.
    bool writeFile(const QByteArray &contents, const QString &path, Error *error = nullptr,
        const QVariantMap &attributes = {});
    /// Null, not just empty, on failure.
    QByteArray contentsOfFile(const QString &path, Error *error = nullptr) const;
    /// Fail with FileWriteFileExists when the target exists. Folders are copied whole; a copy that fails or
    /// is cancelled leaves nothing behind. With `syncs`, it's on the disk before the answer, under its name:
    /// for disks that the user may unplug then.
    bool copyItem(const QString &from, const QString &to, Error *error = nullptr,
        const CopyProgress &progress = {}, bool syncs = false);
    /// The same, in the place of what stands there, which stays if the copy fails.
    bool copyItemReplacing(const QString &from, const QString &to, Error *error = nullptr,
        const CopyProgress &progress = {}, bool syncs = false);
    /// Across file systems it copies, syncs, then removes; only then is there progress to hear of.
    bool moveItem(
        const QString &from, const QString &to, Error *error = nullptr, const CopyProgress &progress = {});
    bool removeItem(const QString &path, Error *error = nullptr);
    /// Puts the item at `with` in the place of the one at `path`; at every moment one of them stands there.
    /// The permissions, the creation date and the extended attributes of the replaced item stay. A file takes
    /// the place of the one that a link at `path` leads to.
    bool replaceItem(const QString &path, const QString &with, Error *error = nullptr);
    /// Gives a file a second name, under which it stays when the first one gets another file. A copy where
    /// the file system can't.
    bool keepFile(const QString &path, const QString &at, Error *error = nullptr);
    bool createSymbolicLink(const QString &path, const QString &destination, Error *error = nullptr);
    QString destinationOfSymbolicLink(const QString &path, Error *error = nullptr) const;

    /// A new empty file or folder that nobody else has, on the same file system as `target`: in the
    /// container's tmp for targets inside the container, else hidden beside the target. Null on failure.
    QString createTemporaryFile(const QString &target, Error *error = nullptr);
    QString createTemporaryFolder(const QString &target, Error *error = nullptr);
    /// Removes those from the container's tmp whose programs have ended without doing so. What belongs to one
    /// that still runs stays, as does what anybody else has put there. Elsewhere, they go after a day.
    void removeUnfinishedItems();

private:
    FileManager() = default;
};

/// Gives a damaged file a free name beside its own, which ends in ".damaged", so that a new one can take its
/// place and nothing is lost. What stands beside it under its name and one of the endings goes along.
bool setAside(const QString &path, Error *error = nullptr, const QStringList &endings = {});

/// The name `base` `suffix` "." `extension`, its base cut at a character so that it fits a name's 255 bytes.
/// A "/" in the base becomes "_".
QString fittingFileName(const QString &base, const QString &suffix, const QString &extension);
/// The same for a whole name: cut before its extension.
QString fittingFileName(const QString &name);
