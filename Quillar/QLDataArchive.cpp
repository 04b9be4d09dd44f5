#include "Quillar/QLDataArchive.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Paths.h"
#include "Quillar/QLStream.h"

const QString QLDataArchive::fileData = u"fileData"_s;
const QString QLDataArchive::fileAttributes = u"fileAttributes"_s;
const QString QLDataArchive::path = u"path"_s;

std::shared_ptr<QLDataArchive> QLDataArchive::archiveWithArchivePath(const QString &path) {
    const auto archive = archiveWithArchiveData(FileManager::defaultManager().contentsOfFile(path));
    if (archive)
        archive->m_archivePath = path;
    return archive;
}

std::shared_ptr<QLDataArchive> QLDataArchive::archiveWithArchiveData(const QByteArray &data) {
    auto archive = make<QLDataArchive>();
    archive->m_data = data;
    return archive->readCentralDirectory(archive->m_data) ? archive : nullptr;
}

std::optional<QByteArray> QLDataArchive::inflateFile(
    const QLCDHeader &header, QVariantMap *attributes) const {
    std::optional<QByteArray> bytes;
    if (header.standsForFolder()) {
        bytes = header.filename().toUtf8();
    } else {
        auto local = QLLFHeader::recordWithData(m_data, header.localHeaderOffset());
        if (!local || header.generalPurposeBitFlag() & QLEntryHeader::Encrypted)
            return {};
        const quint64 offset = header.localHeaderOffset() + local->length();
        if (overlaps(header, offset + header.compressedSize()))
            return {};
        const QByteArray stored = QLSource(m_data).bytesAt(offset, header.compressedSize());
        if (header.compressionMethod() == QLEntryHeader::Deflated)
            bytes = ql_inflate(stored, header.uncompressedSize());
        else if (header.compressionMethod() == QLEntryHeader::Stored)
            bytes = stored;
        if (!bytes || static_cast<quint64>(bytes->size()) != header.uncompressedSize() ||
            ql_crc32(*bytes) != header.crc())
            return {};
    }
    if (attributes) {
        const QVariant date = QVariant::fromValue(header.lastModDate());
        *attributes = {{FileAttribute::permissions, header.posixPermissions()},
            {FileAttribute::creationDate, date}, {FileAttribute::modificationDate, date},
            {FileAttribute::type, header.standsForFolder() ? FileAttribute::typeDirectory
                                  : header.isSymLink()     ? FileAttribute::typeSymbolicLink
                                                           : FileAttribute::typeRegular}};
    }
    return bytes;
}

ZipArchive::Result QLDataArchive::inflateAll() {
    m_inflatedFiles.clear();
    for (const auto &header : centralDirectory()) {
        QVariantMap attributes;
        const auto bytes = inflateFile(*header, &attributes);
        if (!bytes)
            return ZipArchive::Failed;
        QVariantMap record = {{fileAttributes, attributes}, {path, header->filename()}};
        if (!header->standsForFolder())
            record.insert(fileData, *bytes);
        m_inflatedFiles.append(record);
    }
    return ZipArchive::Done;
}

ZipArchive::Result QLDataArchive::inflateInFolder(const QString &folder, const QString &, bool) {
    if (inflateAll() != ZipArchive::Done)
        return ZipArchive::Failed;
    if (m_inflatedFiles.isEmpty())
        return ZipArchive::Done;
    FileManager &manager = FileManager::defaultManager();
    if (!ql_isDirAtPath(folder))
        return ZipArchive::Failed;

    const QString expansionFolder = uniqueExpansionDirectoryIn(folder);
    const auto placeOf = [&](const QVariantMap &record) {
        const QVariant type = record[fileAttributes].toMap()[FileAttribute::type];
        return pathInFolder(expansionFolder, record[path].toString(), type == FileAttribute::typeDirectory);
    };
    const auto write = [&](const QVariantMap &record) {
        const QString target = placeOf(record);
        const QVariant type = record[fileAttributes].toMap()[FileAttribute::type];
        if (target.isNull() || !ql_createFolderOfPath(target))
            return false;
        if (ql_isSymLinkAtPath(target))
            manager.removeItem(target);
        const QByteArray bytes = record[fileData].toByteArray();
        return type == FileAttribute::typeDirectory ? manager.createFolder(target, true)
               : type == FileAttribute::typeSymbolicLink
                   ? manager.createSymbolicLink(target, QString::fromUtf8(bytes))
                   : manager.writeFile(bytes, target);
    };
    if (!std::all_of(m_inflatedFiles.begin(), m_inflatedFiles.end(), write)) {
        manager.removeItem(expansionFolder);
        return ZipArchive::Failed;
    }
    // Backwards, since a folder may be closed to what lies in it.
    for (auto record = m_inflatedFiles.rbegin(); record != m_inflatedFiles.rend(); ++record) {
        QVariantMap attributes = (*record)[fileAttributes].toMap();
        if (attributes[FileAttribute::permissions].toUInt() == 0)
            attributes.remove(FileAttribute::permissions);
        const QString target = placeOf(*record);
        if (!target.isNull() && target != expansionFolder)
            manager.setAttributes(attributes, target);
    }
    return cleanUpExpansionDirectory(expansionFolder) ? ZipArchive::Done : ZipArchive::Failed;
}

ZipArchive::Result QLDataArchive::add(
    QLLFHeader &local, const QByteArray &data, quint64 externalFileAttributes) {
    const quint64 start = cdTrailer().offsetOfStartOfCentralDirectory;
    if (start > static_cast<quint64>(m_data.size()))
        return ZipArchive::Failed;
    const auto header = QLCDHeader::headerForLocalHeader(local, start);
    header->setExternalFileAttributes(externalFileAttributes);
    m_data.truncate(static_cast<qsizetype>(start));
    m_data.append(local.data());
    m_data.append(data);
    const auto directory = static_cast<quint64>(m_data.size());
    m_data.append(endAt(directory, header));
    setDirectory(directory, header);
    return ZipArchive::Done;
}

ZipArchive::Result QLDataArchive::deflateFileRelativeToPath(const QString &path, const QString &base, bool) {
    FileManager &manager = FileManager::defaultManager();
    const QVariantMap attributes = manager.attributesOfItem(path);
    const QVariant type = attributes[FileAttribute::type];
    const QString name = entryNameForPath(path, base);
    if (name.isEmpty())
        return ZipArchive::Failed;
    if (type != FileAttribute::typeDirectory && type != FileAttribute::typeSymbolicLink) {
        const QByteArray contents = manager.contentsOfFile(path);
        return contents.isNull() ? ZipArchive::Failed : deflateData(contents, name, attributes);
    }
    const bool isFolder = type == FileAttribute::typeDirectory;
    const QByteArray target = isFolder ? QByteArray() : manager.destinationOfSymbolicLink(path).toUtf8();
    QLLFHeader local;
    local.setFilename(isFolder && !name.endsWith(QLatin1Char('/')) ? name + QLatin1Char('/') : name);
    local.setLastModDate(attributes[FileAttribute::modificationDate].value<Date>());
    local.setCrc(ql_crc32(target));
    local.setCompressedSize(static_cast<quint64>(target.size()));
    local.setUncompressedSize(static_cast<quint64>(target.size()));
    local.setCompressionMethod(QLEntryHeader::Stored);
    local.setVersionNeededToExtract(10);
    return add(local, target, ql_externalFileAttributesFor(attributes));
}

ZipArchive::Result QLDataArchive::deflateData(
    const QByteArray &data, const QString &filename, const QVariantMap &attributes) {
    const auto compressed = ql_deflate(data);
    if (filename.isEmpty() || !compressed)
        return ZipArchive::Failed;
    QLLFHeader local;
    local.setFilename(filename);
    local.setCrc(ql_crc32(data));
    local.setUncompressedSize(static_cast<quint64>(data.size()));
    local.setCompressedSize(static_cast<quint64>(compressed->size()));
    if (const QVariant date = attributes[FileAttribute::modificationDate]; date.canConvert<Date>())
        local.setLastModDate(date.value<Date>());
    return add(local, *compressed, attributes.isEmpty() ? 0 : ql_externalFileAttributesFor(attributes));
}
