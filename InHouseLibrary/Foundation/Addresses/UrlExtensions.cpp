/*
 * Rewrites URLs, names files in a form that survives a move of the standard folders, asks about
 * cloud files and translates between resource values and file attributes. Most rewriting cuts and
 * joins the encoded text, so that the parts left alone keep their encoding. Attributes attached to
 * a Url are looked at before the disk is asked. One table of rows drives the translation of keys
 * and values in both directions.
 */
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"

#include "InHouseLibrary/Foundation/Addresses/KTNSURI.h"
#include "InHouseLibrary/Foundation/Files/KTNSFileAttributes.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "Platform/Files/CloudContainer.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileCoordinator.h"
#include "Platform/Formats/TextEncoding.h"
#include "Platform/Kernel/Paths.h"

namespace {
const QString attributesKey = u"attributes"_s;

struct StandardFolder {
    const char *prefix;
    QString (*path)();
};
// The folders are tried in this order and the first match wins. Each prefix must be two characters
// long, because reading an identifier back cuts off exactly two. The paths are functions, so the
// present place of a folder is asked for at each use.
constexpr StandardFolder standardFolders[] = {
    {"d~", Containers::documents},
    {"l~", Containers::library},
    {"t~", Containers::temporary},
};

QString identifierIn(const StandardFolder &folder, const QString &path) {
    QString rest;
    return Paths::leadsInside(path, folder.path(), &rest) ? QLatin1String(folder.prefix) + rest : QString();
}

struct ResourceRow {
    QString resourceKey, attributeKey;
    /// The file type that a true resource value stands for; null where values are the same.
    QString type;
};

const QList<ResourceRow> &resourceRows() {
    static const QList<ResourceRow> rows = {
        {NSURLNameKey, KTNSFileDisplayName, {}},
        {NSURLIsDirectoryKey, FileAttribute::type, FileAttribute::typeDirectory},
        {NSURLIsRegularFileKey, FileAttribute::type, FileAttribute::typeRegular},
        {NSURLFileSizeKey, FileAttribute::size, {}},
        {NSURLCreationDateKey, FileAttribute::creationDate, {}},
        {NSURLContentModificationDateKey, FileAttribute::modificationDate, {}},
    };
    return rows;
}

/// Empty, with an error, when the file can't be asked.
QVariantMap attributesOnDisk(const Url &url, Error *error) {
    Error problem = url.isFileUrl() ? Error() : Error::cocoa(CocoaError::FileReadUnknown);
    QVariantMap attributes;
    if (!problem)
        attributes = FileManager::defaultManager().attributesOfItem(url.path(), &problem);
    if (problem) {
        fail(error, problem);
        return {};
    }
    // This entry keeps the map from being empty on success; the callers take an empty map for a
    // failure.
    attributes.insert(KTNSFileDisplayName, url.lastPathComponent());
    // A folder's own size says nothing about its content.
    if (FileAttribute::isFolder(attributes))
        attributes.remove(FileAttribute::size);
    return attributes;
}
} // namespace

QString KT_relativePathAndIdentifier(const Url &url) {
    if (!url.isFileUrl())
        return url ? u"a~"_s + url.toString() : QString();
    const QString path = url.path();
    for (const StandardFolder &folder : standardFolders)
        if (const QString identifier = identifierIn(folder, path); !identifier.isNull())
            return identifier;
    return path;
}

Url KT_URLWithRelativePathAndIdentifier(const QString &identifier) {
    if (identifier.startsWith(u"a~"))
        return Url::fromString(identifier.mid(2));
    for (const StandardFolder &folder : standardFolders)
        if (identifier.startsWith(QLatin1String(folder.prefix)))
            return Url::fromFilePath(Paths::appendingPathComponent(folder.path(), identifier.mid(2)));
    return Url::fromFilePath(identifier);
}

Url KT_URLByReplacingLastPathComponent(const Url &url, const QString &component) {
    const Url folder = url.deletingLastPathComponent();
    return component.isNull() ? folder : folder.appendingPathComponent(component);
}

Url KT_URLByAppendingName(const Url &url, const QString &name, bool isFolder) {
    // Appending an empty component gives the folder its closing "/". The name is then joined as
    // text with its own "/" encoded, so "a/b" becomes "a%2Fb" and stays one name.
    const Url folder = url.hasFolderPath() ? url : url.appendingPathComponent({});
    return Url::fromString(folder.toString() + percentEncoded(name, UrlCharacters::unreserved) +
                           (isFolder ? u"/"_s : QString()));
}

Url KT_URLReplacingPath(const Url &url, const QString &path) {
    if (!url)
        return {};
    const QString text = url.toString();
    const qsizetype size = text.size() - url.resourceSpecifier().size();
    const qsizetype authority = text.indexOf(u"//", size) == size ? size + 2 : size;
    qsizetype end = authority;
    while (authority > size && end < text.size() && !QStringView(u"/?#").contains(text[end]))
        ++end;
    return Url::fromString(text.left(end) + u'/').appendingPathComponent(path);
}

Url KT_URLReplacingScheme(const Url &url, const QString &scheme) {
    const QString old = url.scheme();
    // The old text is kept from its colon on, so the new scheme is given without one. A URL that
    // has no scheme comes back unchanged.
    return old.isNull() ? url : Url::fromString(scheme + url.toString().mid(old.size()));
}

Url KT_URLReplacingQuery(const Url &url, const QString &query) {
    // A fragment is dropped together with the old query, also when a new query follows. An empty
    // query that isn't null leaves a bare "?" at the end.
    const QString text = url.toString().section(u'#', 0, 0).section(u'?', 0, 0);
    return Url::fromString(query.isNull() ? text : text + u'?' + query);
}

Url KT_URLSettingUser(const Url &url, const QString &user, const QString &password) {
    const KTNSURI::Pointer uri = KTNSURI::URIWithURL(url);
    return uri ? uri->URISettingUser(user, password)->URL() : Url();
}

QString KT_absoluteStringWithoutCredentials(const Url &url) {
    const KTNSURI::Pointer uri = KTNSURI::URIWithURL(url);
    return uri ? uri->absoluteStringWithoutCredentials() : QString();
}

Url KT_URLChangingPathEncoding(const Url &url, quint32 encoding, qint64 normalization) {
    // Splitting comes before decoding, so that an encoded "/" inside a name doesn't divide it.
    // Empty components stay in the list and keep the slashes in place when it is joined.
    QStringList components = url.encodedPath().split(u'/');
    for (QString &component : components) {
        const QString name = percentDecoded(component);
        // A name that isn't UTF-8 is in the server's encoding already.
        if (name.isEmpty())
            continue;
        const QByteArray bytes =
            TextEncoding::encode(KT_stringByChangingUnicodeNormalization(name, normalization), encoding);
        // One name that can't be encoded gives up the whole URL, so a path is never half
        // converted.
        if (bytes.isEmpty())
            return {};
        component.clear();
        // Each byte stands as one character, so that it is encoded as itself.
        for (const char byte : bytes) {
            const QChar character = QLatin1Char(byte);
            // From 0x80 on, a byte always has two hexadecimal digits and needs no padding. "é"
            // becomes "%E9" if the encoding is Latin-1 and "%C3%A9" if it is UTF-8.
            component += character < u'\x80' ? KT_stringBySanitizingURLFileName(character)
                                             : u'%' + QString::number(uchar(byte), 16).toUpper();
        }
    }
    const QString text = url.toString();
    // Position just behind the path. Query and fragment each count one more for their mark, and
    // nothing when null: a text ending in "?q#f" gives its size less 2 and less 2.
    const qsizetype end = text.size() - (url.encodedQuery().isNull() ? 0 : url.encodedQuery().size() + 1) -
                          (url.encodedFragment().isNull() ? 0 : url.encodedFragment().size() + 1);
    return Url::fromString(text.left(end - url.encodedPath().size()) + components.join(u'/') + text.mid(end));
}

QString KT_relativePathInBaseURL(const Url &url, const Url &baseUrl) {
    QString rest;
    if (!Paths::isInside(url.path(), baseUrl.path(), &rest))
        return {};
    // The rest begins with the "/" after the base, which is cut off: "/a/b/c" in "/a" gives "b/c".
    // The base itself needs the literal, since a null text would mean that the URL lies outside.
    return rest.isEmpty() ? u""_s : rest.mid(1);
}

bool KT_isUbiquitous(const Url &url) {
    const std::shared_ptr<CloudContainer> container = CloudContainer::shared();
    return container && container->isUbiquitous(url);
}

bool KT_isDownloadedAndCurrent(const Url &url) {
    const std::shared_ptr<CloudContainer> container = CloudContainer::shared();
    // Without a container no file can be waiting for a download, so the answer is true.
    return !container || !container->isUbiquitous(url) || container->isDownloadedAndCurrent(url);
}

bool KT_isDownloadedAndCurrentCoordinately(const Url &url) {
    // Stays false if the coordinator doesn't call the block. The question is put to the URL that
    // the coordinator passes in, not to the one given.
    bool result = false;
    FileCoordinator().read(url, FileCoordinator::ReadingImmediatelyAvailableMetadataOnly,
        [&](const Url &current) { result = KT_isDownloadedAndCurrent(current); });
    return result;
}

QVariantMap KT_fileAttributes(const Url &url) {
    return url.attribute(attributesKey).toMap();
}

void KT_setTemporaryResourceValuesFromAttributes(Url &url, const QVariantMap &attributes) {
    url.setAttribute(attributesKey, attributes.isEmpty() ? QVariant() : QVariant(attributes));
}

// The transformers are written only when a row matches; for an unknown key they stay as the caller
// left them.
QString KT_fileAttributeKeyFromURLResourceKey(const QString &key,
    ValueTransformer *fileAttributeValueTransformer, ValueTransformer *URLResourceValueTransformer) {
    for (const ResourceRow &row : resourceRows()) {
        if (row.resourceKey != key)
            continue;
        const QString type = row.type;
        if (fileAttributeValueTransformer)
            *fileAttributeValueTransformer =
                type.isNull() ? ValueTransformer() : [type](const QVariant &value) {
                    return QVariant(isText(value) && value.toString() == type);
                };
        if (URLResourceValueTransformer)
            *URLResourceValueTransformer =
                type.isNull() ? ValueTransformer() : [type](const QVariant &value) {
                    // False becomes an invalid value, because not being a folder doesn't tell what
                    // the file is.
                    return isNumber(value) && value.toBool() ? QVariant(type) : QVariant();
                };
        return row.attributeKey;
    }
    return {};
}

QVariantMap KT_fileAttributesFromURLResourceValues(const QVariantMap &values) {
    QVariantMap attributes;
    for (auto entry = values.begin(); entry != values.end(); ++entry) {
        ValueTransformer transformer;
        const QString key = KT_fileAttributeKeyFromURLResourceKey(entry.key(), nullptr, &transformer);
        const QVariant value = transformer ? transformer(entry.value()) : entry.value();
        // Skipping invalid values matters where two keys share one attribute: with "is directory"
        // false and "is regular file" true, only the second sets the type, whatever the order of
        // the entries.
        if (!key.isNull() && value.isValid())
            attributes.insert(key, value);
    }
    return attributes;
}

bool KT_getResourceValue(const Url &url, QVariant *value, const QString &forKey, Error *error) {
    ValueTransformer transformer;
    const QString key = KT_fileAttributeKeyFromURLResourceKey(forKey, &transformer);
    const auto answer = [&](const QVariant &attribute) {
        *value = transformer && attribute.isValid() ? transformer(attribute) : attribute;
        return true;
    };
    // If the attached attributes lack this key, the disk is asked. An unknown key isn't looked up
    // here, and succeeds with an invalid value when the file can be read.
    if (const QVariant attached = KT_fileAttributes(url).value(key); !key.isNull() && attached.isValid())
        return answer(attached);
    *value = {};
    const QVariantMap attributes = attributesOnDisk(url, error);
    return !attributes.isEmpty() && answer(attributes.value(key));
}

QVariantMap KT_attributesFromResourceValuesAndReturnError(const Url &url, Error *error) {
    // Attached attributes are answered whole, without filling gaps from the disk.
    if (const QVariantMap attached = KT_fileAttributes(url); !attached.isEmpty()) {
        if (error)
            *error = {};
        return attached;
    }
    const QVariantMap found = attributesOnDisk(url, error);
    // A caller that passes no error gets past a failure and still receives the file name, if the
    // URL has one.
    if (found.isEmpty() && error)
        return {};
    QVariantMap attributes;
    for (const ResourceRow &row : resourceRows()) {
        const QVariant value = found.value(row.attributeKey);
        // Both type rows write the same attribute, and only the one whose type equals the value
        // does so. A type other than folder or regular file is left out.
        if (value.isValid() && (row.type.isNull() || value.toString() == row.type))
            attributes.insert(row.attributeKey, value);
    }
    if (const QString name = url.lastPathComponent(); !name.isEmpty())
        attributes.insert(KTNSFileName, name);
    return attributes;
}
