#include "InHouseLibrary/Storage/KTNSFileManagerZip.h"

#include "InHouseLibrary/Storage/ZipEntryName.h"

#include <QSet>

#include <set>

namespace {
using Header = KTNSFileManagerZip::Header;
enum class Comparison { Exact, InAnyUnicodeForm };

bool isSame(QStringView name, const QString &component, Comparison comparison) {
    return name == component || (comparison == Comparison::InAnyUnicodeForm &&
                                    name.toString().normalized(QString::NormalizationForm_C) ==
                                        component.normalized(QString::NormalizationForm_C));
}

/// The entries found, and the names of folders that only show by what lies in them.
struct Selection {
    QList<Header> headers;
    std::set<QString> impliedFolders;
};

Selection select(
    const QList<Header> &entries, const QStringList &components, bool isDirectory, Comparison comparison) {
    Selection result;
    QSet<QString> folders;
    for (const Header &entry : entries) {
        const QString name = entry->filename();
        QStringView rest = name;
        if (zipNameLeavesFolder(name) ||
            !std::all_of(components.begin(), components.end(), [&](const QString &component) {
                return isSame(takeZipNameComponent(rest), component, comparison);
            }))
            continue;
        const QString item = isDirectory ? takeZipNameComponent(rest).toString() : components.last();
        // Of the folder itself.
        if (item.isEmpty())
            continue;
        if (!takeZipNameComponent(rest).isEmpty()) {
            result.impliedFolders.insert(item);
        } else if (!entry->isDirectory()) {
            result.headers.append(entry);
        } else if (!folders.contains(item)) {
            folders.insert(item);
            result.headers.append(entry);
        }
    }
    for (const QString &folder : std::as_const(folders))
        result.impliedFolders.erase(folder);
    return result;
}
} // namespace

Header KTNSFileManagerZip::headerForFolder(const QString &path) {
    // Never null here: whoever registers archives registers their entries.
    const Header header = ZipEntry::newEntry();
    header->setExternalFileAttributes(directoryAttributes);
    header->setFilename(path + '/');
    return header;
}

QList<Header> KTNSFileManagerZip::headersForArchive(
    const std::shared_ptr<ZipArchive> &archive, const Url &realtiveURL, bool isDirectory) {
    const QString path = realtiveURL.path();
    if (!archive || zipNameLeavesFolder(path) || hasSlashInName(realtiveURL))
        return {};
    QStringList components;
    QStringView rest = path;
    for (QStringView next = takeZipNameComponent(rest); !next.isEmpty(); next = takeZipNameComponent(rest))
        components.append(next.toString());
    if (components.isEmpty() && !isDirectory)
        return {headerForFolder({})};

    const QList<Header> entries = archive->entries();
    Selection found = select(entries, components, isDirectory, Comparison::Exact);
    const bool hasOneForm =
        std::all_of(path.begin(), path.end(), [](QChar character) { return character < u'\x80'; });
    if (found.headers.isEmpty() && found.impliedFolders.empty() && !hasOneForm)
        found = select(entries, components, isDirectory, Comparison::InAnyUnicodeForm);
    for (const QString &folder : found.impliedFolders)
        found.headers.append(headerForFolder(folder));
    return found.headers;
}

Header KTNSFileManagerZip::headerForArchive(
    const std::shared_ptr<ZipArchive> &archive, const Url &realtiveURL, Error *error) {
    const QList<Header> headers = headersForArchive(archive, realtiveURL, false);
    if (headers.isEmpty())
        fail(error, Error::cocoa(CocoaError::FileNoSuchFile, realtiveURL.path()));
    return headers.value(0);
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
