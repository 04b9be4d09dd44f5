#include "InHouseLibrary/Storage/Archives/KTNSFileManagerRAR.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Storage/LocalCopy.h"

void KTNSFileManagerRAR::init(const Url &archiveURL) {
    m_archivePath = archiveURL.path();
    m_archive = RarArchive::archiveAtURL(archiveURL);
    if (m_archive)
        m_archive->setFileNameKey(KTNSFileName);
}

KTNSFileManager::Progress KTNSFileManagerRAR::newProgress(Transfer transfer, const Url &url) const {
    return transfer == Transfer::Reading
               ? KTNSProgress::decompressingProgress(KT_absoluteStringWithoutCredentials(url))
               : KTNSFileManager::newProgress(transfer, url);
}

// Writing

bool KTNSFileManagerRAR::readonlyError(Error *error) {
    return fail(error, Error(KTNSFileManagerRARErrorDomain, KTNSFileManagerRARReadOnly,
                           localizedText("RAR files are read only")));
}

Url KTNSFileManagerRAR::doCreateDirectory(
    const Url &, bool, const QVariantMap &, Error *error, const Progress &) {
    readonlyError(error);
    return {};
}

Url KTNSFileManagerRAR::doCreateFileWithContents(
    const Url &, const MappedFile &, const QVariantMap &, Error *error, const Progress &) {
    readonlyError(error);
    return {};
}

Url KTNSFileManagerRAR::doCreateFileFromURL(
    const Url &, const Url &, const QVariantMap &, Error *error, const Progress &) {
    readonlyError(error);
    return {};
}

Url KTNSFileManagerRAR::doCopyItem(const Url &, const Url &, Error *error, const Progress &) {
    readonlyError(error);
    return {};
}

Url KTNSFileManagerRAR::doMoveItem(const Url &, const Url &, Error *error, const Progress &) {
    readonlyError(error);
    return {};
}

bool KTNSFileManagerRAR::doRemoveItem(const Url &, Error *error, const Progress &) {
    return readonlyError(error);
}

// Reading

std::optional<QStringList> KTNSFileManagerRAR::doContentsOfDirectory(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &) {
    if (!m_archive)
        return QStringList();
    const QString path = url.path();
    const auto entries = m_archive->entriesAtPath(path.endsWith('/') ? path : path + '/', true, error);
    if (!entries || *error)
        return std::nullopt;
    if (contentsAttributes)
        *contentsAttributes = *entries;
    QStringList names;
    for (const QVariantMap &entry : *entries) {
        if (entry.contains(KTNSFileName))
            names.append(entry.value(KTNSFileName).toString());
    }
    return names;
}

QVariantMap KTNSFileManagerRAR::doAttributesOfItem(const Url &url, Error *error, const Progress &) {
    const auto entries = m_archive ? m_archive->entriesAtPath(url.path(), true, error) : std::nullopt;
    if (entries && !*error && entries->size() == 1)
        return entries->first();
    if (!*error)
        fail(error, Error::cocoa(CocoaError::FileNoSuchFile, url.path()));
    return {};
}

MappedFile KTNSFileManagerRAR::doContents(
    const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &) {
    if (!m_archive) {
        fail(error, Error::cocoa(CocoaError::FileNoSuchFile, url.path()));
        return {};
    }
    // Other archives have entries of the same name.
    const Url item = Url::fromString("rar://" + KT_md5HexString(m_archivePath) + url.encodedPath());
    const auto extract = [&](const QString &path, Error *reason) {
        return m_archive->extractEntry(url.path(), Url::fromFilePath(path, false), reason) && !*reason;
    };
    return contentsOfLocalCopy(tempPathForURL(item), extract, error, cacheAbsolutePath);
}
