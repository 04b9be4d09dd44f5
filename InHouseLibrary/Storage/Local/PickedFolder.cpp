/*
 * Keeps a folder as a small binary property list of its path, device and inode numbers, and finds
 * it again. Both directions go through the same stat, so a path that leads to no directory fails
 * alike in each. The search goes by the stored path alone; the two numbers only tell whether
 * another folder lies there now.
 */
#include "InHouseLibrary/Storage/Local/PickedFolder.h"

#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/SystemPath.h"

#include <sys/stat.h>

namespace {
const QString pathKey = u"path"_s;
const QString deviceKey = u"device"_s;
const QString inodeKey = u"inode"_s;

/// Nothing, with the error, when the path leads to no folder.
std::optional<struct stat> statusOfFolder(const QString &path, Error *error) {
    struct stat status;
    // This follows symbolic links, so a link to a folder passes, and the numbers are those of its
    // target.
    if (stat(systemPath(path).constData(), &status) != 0) {
        fail(error, Error::fromErrno(errno, path));
        return {};
    }
    if (!S_ISDIR(status.st_mode)) {
        fail(error, Error::cocoa(CocoaError::FileReadNoSuchFile, path));
        return {};
    }
    return status;
}
} // namespace

QByteArray bookmarkForFolder(const Url &folder, Error *error) {
    const auto status = statusOfFolder(folder.path(), error);
    if (!status)
        return {};
    // Writing and comparing both go through qint64, so a large unsigned number converts the same
    // way on both sides and still matches.
    const QVariantMap values = {
        {pathKey, folder.path()}, {deviceKey, qint64(status->st_dev)}, {inodeKey, qint64(status->st_ino)}};
    return PropertyList::write(values, PropertyList::Format::Binary, error);
}

Url folderOfBookmark(const QByteArray &bookmark, bool *isStale, Error *error) {
    const QVariantMap values = PropertyList::read(bookmark).toMap();
    const QString path = values.value(pathKey).toString();
    const auto status = statusOfFolder(path, error);
    if (!status)
        return {};
    if (isStale)
        *isStale = values.value(deviceKey).toLongLong() != qint64(status->st_dev) ||
                   values.value(inodeKey).toLongLong() != qint64(status->st_ino);
    return Url::fromFilePath(path, true);
}

Url bookmarkedFolderOfServiceURL(const Url &url, Error *error) {
    const QString host = url.host();
    // Nobody asks for staleness here, so a folder that has taken the picked one's place is
    // answered too.
    return host.isEmpty() ? Url() : folderOfBookmark(QByteArray::fromBase64(host.toLatin1()), nullptr, error);
}

Url folderOfServiceURL(const Url &url) {
    // The password part holds the account's packed credential.
    const QVariantMap credential = KT_parameterDictionary(url.password());
    return credential.contains("ktacaccount") ? Url::fromString(credential.value("u").toString()) : Url();
}
