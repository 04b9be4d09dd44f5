#include "InHouseLibrary/Storage/Archives/KTNSFileManagerZip.h"

#include "InHouseLibrary/Storage/Archives/ZipEntryName.h"

using Header = KTNSFileManagerZip::Header;

namespace {
Header firstOf(const QList<Header> &headers, const Url &url, Error *error) {
    if (headers.isEmpty())
        fail(error, Error::cocoa(CocoaError::FileNoSuchFile, url.path()));
    return headers.value(0);
}
} // namespace

QList<Header> KTNSFileManagerZip::headersIn(const ZipEntryIndex &index, const Url &url, bool isDirectory) {
    return hasSlashInName(url) ? QList<Header>() : index.headers(url.path(), isDirectory);
}

QList<Header> KTNSFileManagerZip::headersForArchive(
    const std::shared_ptr<ZipArchive> &archive, const Url &realtiveURL, bool isDirectory) {
    ZipEntryIndex index;
    if (archive)
        index.add(archive->entries());
    return archive ? headersIn(index, realtiveURL, isDirectory) : QList<Header>();
}

Header KTNSFileManagerZip::headerForArchive(
    const std::shared_ptr<ZipArchive> &archive, const Url &realtiveURL, Error *error) {
    return firstOf(headersForArchive(archive, realtiveURL, false), realtiveURL, error);
}

QList<Header> KTNSFileManagerZip::headersFor(const Url &url, bool isDirectory) const {
    if (!m_archive)
        return {};
    const auto lock = lockArchive();
    m_index.add(m_archive->entries(m_index.count()));
    return headersIn(m_index, url, isDirectory);
}

Header KTNSFileManagerZip::headerFor(const Url &url, Error *error) const {
    if (m_archive)
        return firstOf(headersFor(url, false), url, error);
    // An archive that can't be read doesn't lack the item.
    fail(error, unreadable());
    return nullptr;
}

quint64 KTNSFileManagerZip::firstEncryptionTypeInArchive(const std::shared_ptr<ZipArchive> &archive) {
    for (const Header &entry : archive ? archive->entries() : QList<Header>()) {
        if (entry->isPasswordProtected())
            return entry->encryptionType();
    }
    return ZipArchive::NoEncryption;
}

QVariantMap KTNSFileManagerZip::attributesForQlcdHeader(const Header &header) {
    const QVariant date = QVariant::fromValue(header->lastModDate());
    QVariantMap attributes = {
        {FileAttribute::size, header->uncompressedSize()},
        {FileAttribute::type,
            header->isDirectory() ? FileAttribute::typeDirectory : FileAttribute::typeRegular},
        {FileAttribute::modificationDate, date},
        {FileAttribute::creationDate, date},
    };
    if (header->isPasswordProtected()) {
        if (header->encryptionType() == ZipArchive::TraditionalEncryption)
            attributes.insert(KTNSFileEncryptionKey, KTNSFileManagerZipEncryptionTypeTraditional);
        else if (const auto method = header->encryptionMethod())
            attributes.insert(KTNSFileEncryptionKey, static_cast<int>(*method));
    }
    const QString name = lastZipNameComponent(header->filename());
    if (!name.isEmpty())
        attributes.insert(KTNSFileName, name);
    return attributes;
}
