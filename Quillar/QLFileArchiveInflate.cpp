#include "Quillar/QLFileArchive.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/Paths.h"
#include "Quillar/QLEncryption.h"
#include "Quillar/QLStream.h"
#include "Quillar/QLWork.h"

namespace {
constexpr quint64 longestLink = 4096;

/// Takes an entry's plain bytes, which belong at the place; false, with the error written, when it can't.
using Sink = std::function<bool(quint64 place, QByteArrayView bytes, Error &error)>;

/// The method of the data beneath an encryption.
quint64 methodOf(const QLCDHeader &header, const QLEncryption *encryption) {
    return encryption && encryption->usesCompressionMethodInEncryptionHeader()
               ? header.encryptionHeader()->compressionMethod
               : header.compressionMethod();
}

/// Hands all of an entry's data to the sink. The archive is read from `offset` on; `path` is for messages.
ZipArchive::Result copyData(QLCDHeader &header, QLEncryption *encryption, const DiskFile &archive,
    quint64 offset, const QString &path, QLWork &work, const Sink &sink, Error &error) {
    const auto failed = [&](const QString &message, ZipArchive::Result result = ZipArchive::Failed,
                            int line = __builtin_LINE()) {
        error = QLArchive::newErrorWithDescription(message, line);
        return result;
    };
    const QString damaged = u"Compressed stream error: %@"_s;
    const bool isDeflated = methodOf(header, encryption) == QLEntryHeader::Deflated;
    // An empty entry may have no stream at all.
    const bool hasStream = isDeflated && header.compressedSize() > 0;
    QLInflater inflater;
    quint64 written = 0;
    quint32 crc = 0;
    const auto take = [&](QByteArrayView bytes) {
        const auto size = static_cast<quint64>(bytes.size());
        if (size > header.uncompressedSize() - written || !sink(written, bytes, error))
            return false;
        written += size;
        crc = ql_crc32(bytes, crc);
        work.didWrite(size);
        return !work.isCancelled();
    };

    ZipArchive::Result result = ZipArchive::Done;
    while (result == ZipArchive::Done && work.remaining() > 0) {
        const QByteArray chunk =
            archive.readAt(offset + work.done(), std::min(work.remaining(), QLWork::chunkSize));
        if (chunk.isNull()) {
            result = failed(format(damaged, path));
            break;
        }
        const bool isFirst = work.done() == 0;
        work.didProcess(static_cast<quint64>(chunk.size()));
        auto plain = encryption ? encryption->decryptNextData(chunk, &error) : chunk;
        if (!plain && isFirst && encryption->useOtherPasswordForm()) {
            error = {};
            plain = encryption->decryptNextData(chunk, &error);
        }
        if (!plain)
            result = error.code() == QLEncryption::WrongPassword
                         ? failed(format("Wrong password for file: %@", path), ZipArchive::WrongPassword)
                         : ZipArchive::Failed;
        else if (!(isDeflated ? inflater.inflate(*plain, take) : take(*plain)) && !work.isCancelled())
            result = error ? ZipArchive::Failed : failed(format(damaged, path));
        if (work.isCancelled())
            return ZipArchive::Cancelled;
        work.didEndChunk(error);
    }
    work.didEndData(error);
    if (result != ZipArchive::Done)
        return result;
    if ((hasStream && !inflater.hasEnded()) || written != header.uncompressedSize() ||
        (encryption && !encryption->isComplete()))
        return failed(format(damaged, path));
    if (crc != header.crc() && !(encryption && encryption->discardsCRC()))
        return failed(
            format("Inflation CRC mismatch for %@ - stored: %lu, calculated: %lu", path, header.crc(), crc));
    return ZipArchive::Done;
}

/// Whether the file system has no way to hold such an item: its name is too long, or it knows no links.
bool cannotBeHere(const QLCDHeader &header, const Error &error) {
    return error.is(CocoaErrorDomain, CocoaError::FileWriteInvalidFileName) ||
           (header.isSymLink() && error.domain() == CocoaErrorDomain &&
               error.code() != CocoaError::FileWriteOutOfSpace);
}
} // namespace

ZipArchive::Result QLFileArchive::extract(const std::shared_ptr<QLCDHeader> &header, const QString &path,
    const QString &password, const Handler &handler, Place place) {
    willUnzipPath(header->filename());
    QLWork work(*this, handler, header->compressedSize());
    const auto failed = [&](const QString &message, int line = __builtin_LINE()) {
        return work.finish(Failed, newErrorWithDescription(message, line));
    };

    if (path.isNull())
        return failed(format("Entry would leave its folder: %@", header->filename()));
    DiskFile archive;
    Error error;
    if (!archive.open(archivePath(), DiskFile::Mode::Reading, &error))
        return work.finish(Failed, error);
    auto local = QLLFHeader::recordWithData(archive, header->localHeaderOffset());
    if (!local)
        return failed(format("Compressed stream error: %@", path));
    const quint64 offset = header->localHeaderOffset() + local->length();
    if (!header->standsForFolder() && overlaps(*header, offset + header->compressedSize()))
        return failed(format("Entry overlaps others: %@", header->filename()));

    FileManager &manager = FileManager::defaultManager();
    // A link that an earlier entry made gives way; written through, it would lead anywhere.
    if (place != Place::Anywhere && ql_isSymLinkAtPath(path))
        manager.removeItem(path);
    if (header->standsForFolder()) {
        if (!manager.createFolder(path, true, {}, &error))
            return work.finish(Failed, error);
        // What comes later must still find the folder open.
        if (place != Place::ExpansionFolder)
            setAttributes(*header, path);
        return work.finish(Done);
    }

    const auto encryption = QLEncryption::encryptionWithTypeFromHeader(*header, password);
    const quint64 method = methodOf(*header, encryption.get());
    if (method != QLEntryHeader::Stored && method != QLEntryHeader::Deflated)
        return failed(format("Unknown compression method %lu for file: %@", method, path));
    const auto copyTo = [&](const Sink &sink) {
        const auto copy = [&] {
            return copyData(*header, encryption.get(), archive, offset, path, work, sink, error);
        };
        Result result = copy();
        // A password in the wrong encoding may seem right until the content betrays it.
        if (result == Failed && error.domain() == QLArchive::errorDomain && encryption &&
            encryption->useOtherPasswordForm()) {
            error = {};
            work.beginAgain();
            result = copy();
        }
        return result;
    };
    Result result;
    if (header->isSymLink()) {
        QByteArray target;
        result = copyTo([&](quint64 place, QByteArrayView bytes, Error &) {
            target.truncate(static_cast<qsizetype>(place));
            target.append(bytes);
            return static_cast<quint64>(target.size()) <= longestLink;
        });
        if (result == Done && !(ql_createFolderOfPath(path, &error) &&
                                  manager.createSymbolicLink(path, QString::fromUtf8(target), &error)))
            result = Failed;
    } else {
        if (manager.fileExists(path) &&
            Paths::resolvingSymlinks(path) == Paths::resolvingSymlinks(archivePath()))
            return failed(format("Entry would replace its archive: %@", path));
        DiskFile file;
        if (!ql_createFolderOfPath(path, &error) || !file.open(path, DiskFile::Mode::Creating, &error))
            return work.finish(Failed, error);
        result = copyTo([&](quint64 place, QByteArrayView bytes, Error &error) {
            return file.writeAt(place, bytes, &error);
        });
    }
    if (result == Done)
        setAttributes(*header, path);
    return work.finish(result, error);
}

void QLFileArchive::setAttributes(const QLCDHeader &header, const QString &path) const {
    const QVariant date = QVariant::fromValue(header.lastModDate());
    QVariantMap attributes = {{FileAttribute::creationDate, date}, {FileAttribute::modificationDate, date}};
    if (header.posixPermissions() != 0)
        attributes.insert(FileAttribute::permissions, header.posixPermissions());
    // Not every file system keeps them; the content counts.
    FileManager::defaultManager().setAttributes(attributes, path);
}

ZipArchive::Result QLFileArchive::inflateFile(const std::shared_ptr<ZipEntry> &file, const QString &path,
    const QString &password, const Handler &handler) {
    const auto header = std::dynamic_pointer_cast<QLCDHeader>(file);
    return header && !path.isEmpty() ? extract(header, path, password, handler, Place::Anywhere) : Failed;
}

ZipArchive::Result QLFileArchive::inflateFile(const std::shared_ptr<ZipEntry> &file, const QString &path) {
    return inflateFile(file, path, generalPassword(), {});
}

ZipArchive::Result QLFileArchive::inflateFileToDirectory(
    const std::shared_ptr<ZipEntry> &file, const QString &folder) {
    const auto header = std::dynamic_pointer_cast<QLCDHeader>(file);
    if (!header)
        return Failed;
    const QString path = pathInFolder(folder, header->filename(), header->standsForFolder());
    // The folder itself keeps its attributes.
    if (path == folder)
        return FileManager::defaultManager().createFolder(folder, true) ? Done : Failed;
    return extract(header, path, generalPassword(), {}, Place::Folder);
}

ZipArchive::Result QLFileArchive::inflateToDirectory(const QString &folder, bool, const Handler &handler) {
    const QString expansionFolder = Paths::appendingPathComponent(folder, u".unzip"_s);
    if (ql_isSymLinkAtPath(expansionFolder))
        FileManager::defaultManager().removeItem(expansionFolder);
    quint64 total = 0;
    for (const auto &header : centralDirectory())
        total += header->compressedSize();

    quint64 finished = 0;
    Error error, leftOut;
    bool stop = false;
    const auto entryHandler = [&](quint64 done, quint64, bool isFinished, bool &entryStop,
                                  const Error &entryError) {
        if (handler)
            handler(finished + done, total, false, stop, {});
        entryStop = stop;
        if (isFinished) {
            finished += done;
            error = entryError;
        }
    };
    QSet<QString> knownFolders;
    const auto placeOf = [&](const QLCDHeader &header) {
        return pathInFolder(expansionFolder, header.filename(), header.standsForFolder(), &knownFolders);
    };
    Result result = Done;
    for (const auto &header : centralDirectory()) {
        // A small entry is done before it can be stopped.
        if (stop) {
            didCancel();
            result = Cancelled;
            break;
        }
        error = {};
        result = extract(header, placeOf(*header), generalPassword(), entryHandler, Place::ExpansionFolder);
        if (result == Failed && cannotBeHere(*header, error)) {
            leftOut = newErrorWithDescription(
                format("Left out %@: %@", header->filename(), error.localizedDescription()));
            result = Done;
        }
        if (result != Done)
            break;
    }
    if (result == Done) {
        // Folders have changed since; and what lies in a closed one comes before it.
        for (auto header = centralDirectory().rbegin(); header != centralDirectory().rend(); ++header) {
            const QString path = placeOf(**header);
            if (!path.isNull() && path != expansionFolder)
                setAttributes(**header, path);
        }
    }
    if (!cleanUpExpansionDirectory(expansionFolder) && result == Done) {
        result = Failed;
        error = newErrorWithDescription(format("Could not move the files out of %@", expansionFolder));
    }
    if (handler)
        handler(result == Done ? total : finished, total, true, stop, result == Done ? leftOut : error);
    return result;
}

ZipArchive::Result QLFileArchive::inflateToDiskUsingResourceFork(bool usingResourceFork) {
    const QString folder = Paths::deletingLastPathComponent(archivePath());
    return inflateToDirectory(uniqueExpansionDirectoryIn(folder), usingResourceFork);
}
