#pragma once

#include "Platform/Files/DiskFile.h"
#include "Platform/Kernel/Date.h"

#include <QVariantMap>

// What the library asks of files on disk.

/// Says whether long work shall end.
class QLInvoker {
public:
    virtual ~QLInvoker() = default;
    virtual bool isCancelled() const = 0;
};

/// Of the item itself, not of what a link points to.
bool ql_isSymLinkAtPath(const QString &path);
/// Follows links.
bool ql_isDirAtPath(const QString &path);
quint64 ql_dataSizeAtFilePath(const QString &path);
Date ql_modificationDateForPath(const QString &path);
quint64 ql_posixPermissionsAtPath(const QString &path);
/// Only those that archives keep: asking for the rest takes as long again as to pack a small file.
QVariantMap ql_attributesOfItem(const QString &path);
/// The attributes that an entry for the item gets: type and permissions in the high 16 bits.
quint64 ql_externalFileAttributesAtPath(const QString &path);
quint64 ql_externalFileAttributesFor(const QVariantMap &attributes);

/// Files and folders at the path and below it, each of which becomes an entry, and the bytes of the files.
QVariantMap qlTotalSizeAndItemCountAtPath(const QString &path, bool usingResourceFork);
QVariantMap ql_totalSizeAndCountDictionaryWithSize(quint64 size, quint64 itemCount);
quint64 ql_totalFileSize(const QVariantMap &sizeAndCount);
quint64 ql_itemCount(const QVariantMap &sizeAndCount);

/// Creates the folder that the item at the path belongs in.
bool ql_createFolderOfPath(const QString &path, Error *error = nullptr);
/// Creates the file and its folders if need be. What an existing file holds stays.
bool ql_newFileHandleForWritingAtPath(DiskFile &file, const QString &path, Error *error = nullptr);

quint32 ql_crc32(QByteArrayView bytes, quint32 start = 0);
/// 0 for a folder, for a file that is missing or can't be read, and when the invoker cancels. Sleeps for the
/// time given after each chunk.
quint32 ql_crcForPath(
    const QString &path, const QLInvoker *invoker = nullptr, double throttleThreadSleepTime = 0);
void ql_sleep(double seconds);
