#include "Quillar/QLFileArchive.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Format.h"
#include "Quillar/QLEncryption.h"
#include "Quillar/QLWork.h"

namespace {
constexpr quint64 longestName = 0xFFFF;
constexpr quint64 pageSize = 4096;
/// Directories from this size on get some room in front of them, so that they needn't move for each small
/// entry.
constexpr quint64 smallestWithRoom = 1 << 14;

/// More than compression and encryption ever make of so many bytes.
quint64 largestPacked(quint64 size) {
    return size + size / 256 + 1024;
}

quint64 roomBefore(quint64 directorySize) {
    return directorySize < smallestWithRoom ? 0 : directorySize / 8;
}

/// Where something can be written at or behind the place so that all of it arrives in one moment, if it's
/// short enough for that.
quint64 undividedPlace(quint64 place, quint64 size) {
    return size <= pageSize && place % pageSize + size > pageSize ? (place / pageSize + 1) * pageSize : place;
}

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
    QLDeflater &deflater, QLEncryption *encryption, QLWork &work, const QLStreamSink &write, Error &error) {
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

    deflater.reset();
    quint32 crc = 0;
    for (bool isLast = false; !isLast;) {
        const quint64 count = std::min(work.remaining(), QLWork::chunkSize);
        const QByteArray chunk = source.readAt(work.done(), count, &error);
        if (chunk.isNull())
            return ZipArchive::Failed;
        isLast = count == work.remaining();
        crc = ql_crc32(chunk, crc);
        work.didProcess(count);
        work.didWrite(count);
        if (!deflater.deflate(chunk, isLast, storeMore) || (isLast && !store({}, false))) {
            if (work.isCancelled())
                return ZipArchive::Cancelled;
            return error ? ZipArchive::Failed : failed(u"Error in deflate"_s);
        }
        if (deflater.hasUnusedInput())
            return failed(u"Did not use all compressed data"_s);
        if (!isLast)
            work.didEndChunk();
    }
    work.didEndData();
    if (!deflater.hasEnded())
        return failed(u"Incomplet compressed data stream"_s);
    if (encryption && encryption->requiresCRCInHeader() && crc != local.crc())
        return failed(format("File changed while it was read: %@", path));
    local.setCrc(encryption && encryption->discardsCRC() ? 0 : crc);
    return ZipArchive::Done;
}
} // namespace

/// The archive's file while it gets one more entry. Readers go by the last end record in a file. So before
/// anything is written over the directory, a copy of it is put so far behind that the entry and the new
/// directory fit in between; cutting the copy off is what makes the new one count.
class QLFileArchive::Addition {
public:
    explicit Addition(QLFileArchive &archive)
        : m_archive(archive)
        , m_isNew(archive.m_fileSize == 0 && !FileManager::defaultManager().fileExists(archive.archivePath()))
        , m_start(archive.m_end)
        , m_oldSize(archive.m_fileSize)
        , m_directory(archive.cdTrailer().offsetOfStartOfCentralDirectory) {}

    ~Addition() {
        Error error;
        if (!m_isKept && !undo(&error))
            newErrorWithDescription(error.localizedDescription());
    }

    /// `size` is the most that the entry may take. Fails when the file isn't the one that was read: what
    /// others added would be lost.
    bool open(quint64 size, Error &error) {
        const QString &path = m_archive.archivePath();
        if (m_isNew && !ql_createFolderOfPath(path, &error))
            return false;
        DiskFile file;
        if (!file.openLocked(path, m_isNew ? DiskFile::Mode::Creating : DiskFile::Mode::Writing, &error))
            return false;
        if (file.size() != m_oldSize) {
            error = newErrorWithDescription(format("Archive was changed meanwhile: %@", path));
            return false;
        }
        m_file = std::move(file);
        if (m_oldSize == 0 || size <= m_directory - m_start)
            return true;
        m_overwritten = m_file.readAt(m_start, m_oldSize - m_start, &error);
        if (m_overwritten.isNull())
            return false;
        const quint64 directorySize = m_archive.cdTrailer().sizeOfCentralDirectory + size;
        const quint64 end = m_start + size + roomBefore(directorySize) + directorySize;
        return writeBehind(end + m_archive.cdTrailer().length(), nullptr, &error);
    }

    quint64 start() const { return m_start; }

    bool write(quint64 offset, QByteArrayView bytes, Error *error) {
        const bool fits = m_oldSize == 0 || offset + static_cast<quint64>(bytes.size()) <= m_directory;
        return fits ? m_file.writeAt(offset, bytes, error)
                    : fail(error, newErrorWithDescription(u"Error in deflate"_s));
    }

    /// Makes the entry, which ends there, part of the archive.
    bool finish(const std::shared_ptr<QLCDHeader> &header, quint64 end, Error *error) {
        const quint64 room = roomBefore(m_archive.trailerAt(0, header).sizeOfCentralDirectory);
        const bool hasRoom = m_oldSize > 0 && m_overwritten.isNull() && m_directory - end <= room;
        if (hasRoom && append(header, end))
            return true;
        const quint64 place = end + room;
        const QByteArray directory = m_archive.endAt(place, header);
        const quint64 size = place + static_cast<quint64>(directory.size());
        if (m_oldSize > 0 && size > m_directory) {
            if (!writeBehind(size, header, error))
                return false;
            // The new directory counts from now on; only its place may get better.
            keep(m_directory, sizeNow(), end, header);
        }
        if (m_file.writeAt(place, directory, error) && m_file.truncate(size, error)) {
            keep(place, size, end, m_isKept ? nullptr : header);
            return true;
        }
        return m_isKept;
    }

private:
    /// Writes the directory and the end record at or behind a place and behind the file's end.
    bool writeBehind(quint64 place, const std::shared_ptr<QLCDHeader> &header, Error *error) {
        place = std::max(place, m_oldSize);
        const auto size = static_cast<quint64>(m_archive.endAt(place, header).size());
        place = undividedPlace(place, size);
        if (!m_file.writeAt(place, m_archive.endAt(place, header), error))
            return false;
        m_directory = place;
        return true;
    }

    /// Adds the header to the directory where that stands, if it can be done in one moment.
    bool append(const std::shared_ptr<QLCDHeader> &header, quint64 end) {
        const quint64 place = m_directory + m_archive.cdTrailer().sizeOfCentralDirectory;
        const QByteArray bytes =
            header->data() + m_archive.endRecords(m_archive.trailerAt(m_directory, header), header);
        const quint64 size = place + static_cast<quint64>(bytes.size());
        if (undividedPlace(place, size - place) != place || size - place > pageSize || size < m_oldSize ||
            !m_file.writeAt(place, bytes))
            return false;
        keep(m_directory, size, end, header);
        return true;
    }

    void keep(quint64 directory, quint64 size, quint64 end, const std::shared_ptr<QLCDHeader> &header) {
        m_archive.setDirectory(directory, header);
        m_archive.m_fileSize = size;
        m_archive.m_end = end;
        m_isKept = true;
    }

    /// An unknown one is that of no archive with entries, so that none is added to what may be another file.
    quint64 sizeNow() const { return m_file.size().value_or(0); }

    bool undo(Error *error) {
        if (m_isNew)
            return !m_file.isOpen() ||
                   FileManager::defaultManager().removeItem(m_archive.archivePath(), error);
        if (!m_file.isOpen() || ((m_overwritten.isNull() || m_file.writeAt(m_start, m_overwritten, error)) &&
                                    m_file.truncate(m_oldSize, error)))
            return true;
        // Then the copy is the directory.
        keep(m_directory, sizeNow(), m_start, nullptr);
        return false;
    }

    QLFileArchive &m_archive;
    const bool m_isNew;
    const quint64 m_start;
    const quint64 m_oldSize;
    /// Where the one is that counts.
    quint64 m_directory;
    /// What stood where the entry goes, once something may be written over it.
    QByteArray m_overwritten;
    DiskFile m_file;
    bool m_isKept = false;
};

ZipArchive::Result QLFileArchive::deflateFile(const QString &path, const QString &pathInArchive, bool,
    const QString &password, EncryptionType encryptionType, const Handler &handler) {
    const QVariantMap attributes = ql_attributesOfItem(path);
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
    std::optional<quint64> size;
    if (isLink)
        link = FileManager::defaultManager().destinationOfSymbolicLink(path, &error).toUtf8();
    else if (!isFolder && source.open(path, DiskFile::Mode::Reading, &error))
        size = source.size(&error);
    // What is appended to the source meanwhile stays out.
    QLWork work(*this, handler, size.value_or(static_cast<quint64>(link.size())));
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
    if (largestPacked(work.remaining()) >= QLEntryHeader::zip64Limit)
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

    Addition addition(*this);
    const auto headerSize = static_cast<quint64>(local.data().size());
    if (!addition.open(headerSize + largestPacked(work.remaining()), error))
        return work.finish(Failed, error);
    const quint64 start = addition.start();
    quint64 end = start + headerSize;
    const auto write = [&](QByteArrayView bytes) {
        return addition.write(std::exchange(end, end + static_cast<quint64>(bytes.size())), bytes, &error);
    };

    if (!source.isOpen()) {
        if (!write(link))
            return work.finish(Failed, error);
        local.setCrc(ql_crc32(link));
        local.setCompressedSize(static_cast<quint64>(link.size()));
        local.setCompressionMethod(QLEntryHeader::Stored);
        local.setVersionNeededToExtract(10);
        work.didProcess(static_cast<quint64>(link.size()));
    } else {
        if (!m_deflater)
            m_deflater = std::make_unique<QLDeflater>();
        const Result result =
            packFile(source, path, local, *m_deflater, encryption.get(), work, write, error);
        if (result != Done)
            return work.finish(result, error);
        local.setCompressedSize(end - start - headerSize);
    }

    const auto header = QLCDHeader::headerForLocalHeader(local, start);
    header->setExternalFileAttributes(ql_externalFileAttributesFor(attributes));
    if (!addition.write(start, local.data(), &error) || !addition.finish(header, end, &error))
        return work.finish(Failed, error);
    return work.finish(Done);
}
