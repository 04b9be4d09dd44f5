#include "Quillar/QLFileArchive.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Format.h"
#include "Quillar/QLEncryption.h"
#include "Quillar/QLStream.h"
#include "Quillar/QLWork.h"

namespace {
constexpr quint64 longestName = 0xFFFF;
/// More than compression and encryption ever add to a file whose size is near the limit of the plain fields.
constexpr quint64 largestOverhead = 16 << 20;

/// An archive's file, open for one more entry. Its old end is put back unless the new one is kept.
class OpenEnd {
public:
    explicit OpenEnd(const QString &path)
        : m_isNew(!FileManager::defaultManager().fileExists(path))
        , m_path(path) {}
    ~OpenEnd() {
        Error error;
        if (m_isKept)
            return;
        if (m_isNew)
            FileManager::defaultManager().removeItem(m_path);
        else if (m_file.isOpen() && m_file.writeAt(m_offset, m_end, &error))
            m_file.truncate(m_offset + static_cast<quint64>(m_end.size()), &error);
        if (error)
            QLArchive::newErrorWithDescription(error.localizedDescription());
    }

    /// Fails when the file isn't the one that was read: what others added would be lost.
    bool open(quint64 offset, quint64 expectedSize, Error &error) {
        DiskFile file;
        if (!ql_newFileHandleForWritingAtPath(file, m_path, &error))
            return false;
        if (file.size() != expectedSize) {
            error = QLArchive::newErrorWithDescription(format("Archive was changed meanwhile: %@", m_path));
            return false;
        }
        m_offset = offset;
        m_end = file.readAt(offset, file.size() - offset, &error);
        if (m_end.isNull())
            return false;
        m_file = std::move(file);
        return true;
    }
    DiskFile &file() { return m_file; }
    void keep() { m_isKept = true; }

private:
    const bool m_isNew;
    const QString m_path;
    quint64 m_offset = 0;
    QByteArray m_end;
    DiskFile m_file;
    bool m_isKept = false;
};

/// The CRC of the whole file, or none when the work is cancelled or the file can't be read.
std::optional<quint32> crcOf(const DiskFile &file, const QLWork &work) {
    quint32 crc = 0;
    const quint64 size = work.remaining();
    for (quint64 done = 0; done < size; done += QLWork::chunkSize) {
        const QByteArray chunk = file.readAt(done, std::min(QLWork::chunkSize, size - done));
        if (chunk.isNull() || work.isCancelled())
            return {};
        crc = ql_crc32(chunk, crc);
    }
    return crc;
}

/// Compresses the whole source, encrypts it if need be and hands it to `write`. Sets the header's CRC.
ZipArchive::Result packFile(const DiskFile &source, const QString &path, QLLFHeader &local,
    QLEncryption *encryption, QLWork &work, const QLStreamSink &write, Error &error) {
    const auto failed = [&](const QString &message, int line = __builtin_LINE()) {
        error = QLArchive::newErrorWithDescription(message, line);
        return ZipArchive::Failed;
    };
    const auto store = [&](QByteArrayView bytes, bool moreDataComing) {
        if (!encryption)
            return write(bytes) && !work.isCancelled();
        const auto encrypted = encryption->encryptNextData(bytes.toByteArray(), moreDataComing);
        return encrypted && write(*encrypted) && !work.isCancelled();
    };
    const auto storeMore = [&](QByteArrayView bytes) { return store(bytes, true); };

    QLDeflater deflater;
    quint32 crc = 0;
    for (bool isLast = false; !isLast;) {
        const quint64 count = std::min(work.remaining(), QLWork::chunkSize);
        const QByteArray chunk = source.readAt(work.done(), count, &error);
        if (chunk.isNull())
            return ZipArchive::Failed;
        isLast = chunk.isEmpty();
        crc = ql_crc32(chunk, crc);
        work.didProcess(count);
        work.didWrite(count);
        if (!deflater.deflate(chunk, isLast, storeMore) || (isLast && !store({}, false))) {
            if (work.isCancelled())
                return ZipArchive::Cancelled;
            return error ? ZipArchive::Failed : failed(QStringLiteral("Error in deflate"));
        }
        if (deflater.hasUnusedInput())
            return failed(QStringLiteral("Did not use all compressed data"));
        if (!isLast)
            work.didEndChunk();
    }
    work.didEndData();
    if (!deflater.hasEnded())
        return failed(QStringLiteral("Incomplet compressed data stream"));
    if (encryption && encryption->requiresCRCInHeader() && crc != local.crc())
        return failed(format("File changed while it was read: %@", path));
    local.setCrc(encryption && encryption->discardsCRC() ? 0 : crc);
    return ZipArchive::Done;
}
} // namespace

ZipArchive::Result QLFileArchive::deflateFile(const QString &path, const QString &pathInArchive, bool,
    const QString &password, EncryptionType encryptionType, const Handler &handler) {
    FileManager &manager = FileManager::defaultManager();
    const QVariantMap attributes = manager.attributesOfItem(path);
    const QVariant type = attributes.value(FileAttribute::type);
    const bool isLink = type == FileAttribute::typeSymbolicLink;
    const bool isFolder = type == FileAttribute::typeDirectory;
    const auto named = [&](const QString &name) {
        return isFolder && !name.endsWith(QLatin1Char('/')) ? name + QLatin1Char('/') : name;
    };
    willZipPath(named(path));

    Error error;
    DiskFile source;
    QByteArray link;
    if (isLink)
        link = manager.destinationOfSymbolicLink(path).toUtf8();
    else if (!isFolder)
        source.open(path, DiskFile::Mode::Reading, &error);
    // What is appended to the source meanwhile stays out.
    QLWork work(*this, handler, source.isOpen() ? source.size() : static_cast<quint64>(link.size()));
    if (error)
        return work.finish(Failed, error);
    const auto failed = [&](const QString &message, int line = __builtin_LINE()) {
        return work.finish(Failed, newErrorWithDescription(message, line));
    };

    QLLFHeader local;
    local.setFilename(named(pathInArchive));
    local.setLastModDate(attributes.value(FileAttribute::modificationDate).value<Date>());
    if (pathInArchive.isEmpty() || local.filenameLength() > longestName)
        return failed(format("No name for an entry: %@", pathInArchive));
    local.setUncompressedSize(work.remaining());
    if (work.remaining() >= QLEntryHeader::zip64Limit - largestOverhead)
        local.reserveZip64Extensions();

    std::unique_ptr<QLEncryption> encryption;
    if (source.isOpen()) {
        const QString &key = password.isNull() ? m_generalPassword : password;
        encryption = QLEncryption::encryptionWithType(encryptionType, key, local);
        if (encryption && key.isNull())
            return failed(format("No password for file: %@", path));
    }
    if (encryption) {
        encryption->adaptHeaderForEncryption(true);
        if (encryption->requiresCRCInHeader()) {
            const auto crc = crcOf(source, work);
            if (!crc)
                return work.isCancelled() ? work.finish(Cancelled)
                                          : failed(format("Could not read %@", path));
            local.setCrc(*crc);
        }
    }

    const quint64 start = cdTrailer().offsetOfStartOfCentralDirectory;
    OpenEnd end(archivePath());
    if (!end.open(start, m_fileSize, error))
        return work.finish(Failed, error);
    const quint64 dataStart = start + static_cast<quint64>(local.data().size());
    quint64 size = 0;
    const auto write = [&](QByteArrayView bytes) {
        const quint64 place = dataStart + std::exchange(size, size + static_cast<quint64>(bytes.size()));
        return end.file().writeAt(place, bytes, &error);
    };

    if (!source.isOpen()) {
        if (!write(link))
            return work.finish(Failed, error);
        local.setCrc(ql_crc32(link));
        local.setCompressedSize(size);
        local.setCompressionMethod(QLEntryHeader::Stored);
        local.setVersionNeededToExtract(10);
        work.didProcess(size);
    } else {
        const Result result = packFile(source, path, local, encryption.get(), work, write, error);
        if (result != Done)
            return work.finish(result, error);
        local.setCompressedSize(size);
    }

    const auto header = QLCDHeader::headerForLocalHeader(local, start);
    header->setExternalFileAttributes(ql_externalFileAttributesFor(attributes));
    QLCDTrailer trailer = cdTrailer();
    const quint64 directory = dataStart + size;
    const QByteArray newEnd = endWithHeader(header, directory, trailer);
    const quint64 fileSize = directory + static_cast<quint64>(newEnd.size());
    if (!end.file().writeAt(directory, newEnd, &error) || !end.file().writeAt(start, local.data(), &error) ||
        !end.file().truncate(fileSize, &error))
        return work.finish(Failed, error);
    end.keep();
    m_fileSize = fileSize;
    addHeader(header, trailer);
    return work.finish(Done);
}
