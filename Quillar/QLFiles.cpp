#include "Quillar/QLFiles.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/SystemPath.h"

#include <QDir>

#include <chrono>

#include <zlib.h>

namespace {
constexpr quint64 crcChunk = 1 << 20;

const QString sizeKey = u"QLTotalFileSize"_s;
const QString countKey = u"QLItemCount"_s;

QVariant attributeAtPath(const QString &path, const QString &key) {
    return FileManager::defaultManager().attributesOfItem(path).value(key);
}
} // namespace

bool ql_isSymLinkAtPath(const QString &path) {
    return attributeAtPath(path, FileAttribute::type) == FileAttribute::typeSymbolicLink;
}

bool ql_isDirAtPath(const QString &path) {
    bool isFolder = false;
    return FileManager::defaultManager().fileExists(path, &isFolder) && isFolder;
}

quint64 ql_dataSizeAtFilePath(const QString &path) {
    return attributeAtPath(path, FileAttribute::size).toULongLong();
}

Date ql_modificationDateForPath(const QString &path) {
    return attributeAtPath(path, FileAttribute::modificationDate).value<Date>();
}

quint64 ql_posixPermissionsAtPath(const QString &path) {
    return attributeAtPath(path, FileAttribute::permissions).toULongLong();
}

QVariantMap ql_attributesOfItem(const QString &path) {
    struct stat status;
    if (!isThere(systemPath(path), &status))
        return {};
    const auto &[seconds, nanoseconds] = status.st_mtim;
    const double modified = static_cast<double>(seconds) + static_cast<double>(nanoseconds) / 1e9;
    const QString type = S_ISLNK(status.st_mode)   ? FileAttribute::typeSymbolicLink
                         : S_ISDIR(status.st_mode) ? FileAttribute::typeDirectory
                                                   : FileAttribute::typeRegular;
    return {{FileAttribute::type, type},
        {FileAttribute::modificationDate, QVariant::fromValue(Date::since1970(modified))},
        {FileAttribute::permissions, static_cast<qint64>(status.st_mode & 07777)}};
}

quint64 ql_externalFileAttributesAtPath(const QString &path) {
    return ql_externalFileAttributesFor(FileManager::defaultManager().attributesOfItem(path));
}

quint64 ql_externalFileAttributesFor(const QVariantMap &attributes) {
    const QVariant type = attributes.value(FileAttribute::type);
    const quint64 typeBits = type == FileAttribute::typeSymbolicLink ? 0xA0004000
                             : type == FileAttribute::typeDirectory  ? 0x40004000
                                                                     : 0x80004000;
    return typeBits | attributes.value(FileAttribute::permissions).toULongLong() << 16;
}

QVariantMap qlTotalSizeAndItemCountAtPath(const QString &path, bool) {
    const QVariantMap attributes = FileManager::defaultManager().attributesOfItem(path);
    const QVariant type = attributes.value(FileAttribute::type);
    if (type == FileAttribute::typeRegular)
        return ql_totalSizeAndCountDictionaryWithSize(attributes.value(FileAttribute::size).toULongLong(), 1);
    quint64 size = 0;
    quint64 count = type.isValid() ? 1 : 0;
    if (type == FileAttribute::typeDirectory) {
        for (const QString &item : FileManager::defaultManager().subpaths(path)) {
            const QVariantMap below =
                FileManager::defaultManager().attributesOfItem(path + QLatin1Char('/') + item);
            if (below.value(FileAttribute::type) == FileAttribute::typeRegular)
                size += below.value(FileAttribute::size).toULongLong();
            ++count;
        }
    }
    return ql_totalSizeAndCountDictionaryWithSize(size, count);
}

QVariantMap ql_totalSizeAndCountDictionaryWithSize(quint64 size, quint64 itemCount) {
    return {{sizeKey, size}, {countKey, itemCount}};
}

quint64 ql_totalFileSize(const QVariantMap &sizeAndCount) {
    return sizeAndCount.value(sizeKey).toULongLong();
}
quint64 ql_itemCount(const QVariantMap &sizeAndCount) {
    return sizeAndCount.value(countKey).toULongLong();
}

bool ql_createFolderOfPath(const QString &path, Error *error) {
    const QString folder = Paths::deletingLastPathComponent(path);
    return folder.isEmpty() || FileManager::defaultManager().createFolder(folder, true, {}, error);
}

bool ql_newFileHandleForWritingAtPath(DiskFile &file, const QString &path, Error *error) {
    if (FileManager::defaultManager().fileExists(path))
        return file.open(path, DiskFile::Mode::Writing, error);
    return ql_createFolderOfPath(path, error) && file.open(path, DiskFile::Mode::Creating, error);
}

quint32 ql_crc32(QByteArrayView bytes, quint32 start) {
    return static_cast<quint32>(
        crc32_z(start, reinterpret_cast<const Bytef *>(bytes.data()), static_cast<size_t>(bytes.size())));
}

quint32 ql_crcForPath(const QString &path, const QLInvoker *invoker, double throttleThreadSleepTime) {
    const bool isBelowHome = path == QLatin1Char('~') || path.startsWith(QLatin1String("~/"));
    DiskFile file;
    if (!file.open(isBelowHome ? QDir::homePath() + path.mid(1) : path, DiskFile::Mode::Reading))
        return 0;
    quint32 crc = 0;
    const auto size = file.size();
    for (quint64 done = 0; size && done < *size; done += crcChunk) {
        const QByteArray chunk = file.readAt(done, std::min(crcChunk, *size - done));
        if (chunk.isNull() || (invoker && invoker->isCancelled()))
            return 0;
        crc = ql_crc32(chunk, crc);
        ql_sleep(throttleThreadSleepTime);
    }
    return crc;
}

void ql_sleep(double seconds) {
    if (seconds > 0)
        std::this_thread::sleep_for(std::chrono::duration<double>(seconds));
}
