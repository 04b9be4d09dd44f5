#include "InHouseLibrary/Storage/KTNSFileManager.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "Platform/Files/TypeRegistry.h"
#include "Platform/Kernel/Paths.h"

#include <algorithm>

namespace {
constexpr qsizetype longestFileName = 255;

enum class LooseMatch { First, Last };

/// The item whose name fits: exactly, else loosely. -1 if none.
qsizetype indexOfName(
    const QString &name, const QStringList &names, Qt::CaseSensitivity options, LooseMatch choice) {
    const qsizetype exact = names.indexOf(name);
    if (exact >= 0)
        return exact;
    const QString composed = name.normalized(QString::NormalizationForm_C);
    qsizetype found = -1;
    for (qsizetype index = 0; index < names.size(); ++index) {
        if (names.at(index).normalized(QString::NormalizationForm_C).compare(composed, options) != 0)
            continue;
        found = index;
        if (choice == LooseMatch::First)
            break;
    }
    return found;
}

/// Names by that key; an item without a readable name is read by its other one.
QStringList namesOf(const QString &key, const KTNSFileManager::AttributesList &items) {
    QStringList names;
    for (const QVariantMap &attributes : items)
        names.append(attributes.value(key, attributes.value(KTNSFileName)).toString());
    return names;
}
} // namespace

Url KTNSFileManager::URLForURLWithDisplayNames(const Url &url, bool containsFileNames, Error *error) {
    Url current = KT_URLReplacingPath(url, {});
    bool isResolved = true;
    for (const QString &component : url.pathComponents()) {
        if (component == "/")
            continue;
        AttributesList items;
        isResolved = isResolved && contentsOfDirectoryAtURL(current, error, &items);
        qsizetype index = -1;
        for (const QString &key : {KTNSFileDisplayName, KTNSFileName}) {
            if (isResolved && index < 0 && (key == KTNSFileDisplayName || containsFileNames))
                index =
                    indexOfName(component, namesOf(key, items), fileNameCompareOptions(), LooseMatch::Last);
        }
        isResolved = index >= 0;
        current = current.appendingPathComponent(
            isResolved ? items.at(index).value(KTNSFileName).toString() : component);
    }
    return url.hasFolderPath() && !current.hasFolderPath() ? current.appendingPathComponent({}) : current;
}

Url KTNSFileManager::URLForURLWithDisplayNameAsLastComponent(const Url &url, Error *error) {
    if (url.lastPathComponent() == "/")
        return url;
    const QVariantMap item = attributesForDisplayNameAsLastComponent(url, error);
    return item.isEmpty()
               ? Url()
               : url.deletingLastPathComponent().appendingPathComponent(item.value(KTNSFileName).toString());
}

QVariantMap KTNSFileManager::attributesForDisplayNameAsLastComponent(const Url &url, Error *error) {
    AttributesList items;
    if (!contentsOfDirectoryAtURL(url.deletingLastPathComponent(), error, &items))
        return {};
    return items.value(indexOfName(url.lastPathComponent(), namesOf(KTNSFileDisplayName, items),
        fileNameCompareOptions(), LooseMatch::First));
}

Url KTNSFileManager::URLWithDisplayNamesForURL(const Url &url) {
    const QStringList components = url.pathComponents();
    if (components.isEmpty())
        return {};
    Url addressing = KT_URLReplacingPath(url, {});
    Url readable = addressing;
    for (const QString &component : components.mid(1)) {
        addressing = addressing.appendingPathComponent(component);
        readable = readable.appendingPathComponent(
            attributesOfItemAtURL(addressing).value(KTNSFileDisplayName, component).toString());
    }
    return readable;
}

QString KTNSFileManager::uniqueFileNameForURL(const Url &url) const {
    QStringList store = {url.scheme()};
    if (!url.host().isEmpty())
        store += sanitizeFileName(url.host()).split('.');
    if (!url.user().isEmpty())
        store.append(sanitizeFileName(url.user()));
    // Two names that aren't UTF-8 could look the same.
    const QString path = percentDecoded(url.encodedPath()).isNull() ? url.encodedPath() : url.path();
    const QString item =
        sanitizeFileName(areFileNamesGloballyUnique() ? Paths::lastPathComponent(path) : path);
    const QString digest = KT_md5HexString(
        QStringList{url.scheme(), url.host(), QString::number(url.port()), url.user(), path}.join('\n'));
    // "a/b" and "a_b" would share a name, and so would two servers of one host.
    const QString text = url.user() + path;
    const bool isAmbiguous = url.port() >= 0 || std::any_of(text.begin(), text.end(), [](QChar character) {
        return QStringView(u"_:?*&<>\\").contains(character);
    });
    for (const QStringList &rest : {isAmbiguous ? QStringList{digest, item} : QStringList{item}, {digest}}) {
        const QString name = (store + rest).join('_');
        if (name.toUtf8().size() <= longestFileName)
            return name;
    }
    return digest;
}

QString KTNSFileManager::sanitizeFileName(const QString &name) {
    return KT_stringBySanitizingFileName(name);
}

QStringList KTNSFileManager::fileNamesArrayFromFilePathsArray(const QStringList &paths) {
    QStringList names;
    for (const QString &path : paths)
        names.append(Paths::deletingPathExtension(Paths::lastPathComponent(path)));
    return names;
}

QString KTNSFileManager::UTIForFileExtensionAtPath(const QString &path) {
    return TypeRegistry::typeForExtension(Paths::pathExtension(path));
}

QStringList KTNSFileManager::allUTIForFileExtensionAtPath(const QString &path) {
    return TypeRegistry::typesForExtension(Paths::pathExtension(path));
}

QString KTNSFileManager::fileExtensionForUTI(const QString &type) {
    const QString extension = TypeRegistry::preferredExtension(type);
    return extension == "jpeg" ? u"jpg"_s : extension;
}

QString KTNSFileManager::mimeTypeForFileExtensionAtPath(const QString &path) {
    const QString type = UTIForFileExtensionAtPath(path);
    return type.isEmpty() ? u"binary/octet-stream"_s : TypeRegistry::preferredMimeType(type);
}

QString KTNSFileManager::UTIForMIMEType(const QString &mimeType) {
    return TypeRegistry::typeForMimeType(mimeType);
}
