#include "InHouseLibrary/Storage/FileManagerExtensions.h"

#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Storage/KTNSMetadataItem.h"
#include "Platform/Files/FileCoordinator.h"
#include "Platform/Files/FileTree.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/SystemLog.h"

#include <QHash>

namespace {
/// Says that the permissions of the same attributes are written as decimal digits.
const QString digitsKey = u"KTNSFilePosixPermissionsAreDigits"_s;

FileManager &files() {
    return FileManager::defaultManager();
}

Date modificationDate(const QVariantMap &attributes) {
    return attributes.value(FileAttribute::modificationDate).value<Date>();
}

template <typename Work>
bool coordinate(
    bool (FileCoordinator::*kind)(const Url &, unsigned, const FileCoordinator::Accessor &, Error *),
    const Url &url, unsigned options, Error *error, const Work &work) {
    FileCoordinator coordinator;
    return (coordinator.*kind)(url, options, work, error);
}

void logCoordinationError(const Error &error) {
    systemLog("Error synchronizing: %@", error.localizedDescription());
}

/// Calls `visit` for every item below, folders before their content, with its lower-case extension.
void forEachFileBelow(
    const Url &url, const std::function<void(const QString &, const struct stat &)> &visit) {
    for (const QString &item : files().subpaths(url.path())) {
        struct stat status;
        if (isThere(systemPath(url.path() + '/' + item), &status) && !S_ISDIR(status.st_mode))
            visit(item, status);
    }
}
} // namespace

bool KT_fileExistsAtURL(const Url &url, bool *isDirectory) {
    return files().fileExists(url.path(), isDirectory);
}

bool KT_fileExistsAtURLCoordinately(const Url &url) {
    if (!url)
        return false;
    bool exists = false;
    Error error;
    if (coordinate(&FileCoordinator::read, url, FileCoordinator::ReadingImmediatelyAvailableMetadataOnly,
            &error, [&](const Url &place) { exists = KT_fileExistsAtURL(place); }))
        return exists;
    logCoordinationError(error);
    return KT_fileExistsAtURL(url);
}

Url KT_URLForExistingFileAtURL(const Url &url, Qt::CaseSensitivity compareOptions) {
    if (KT_fileExistsAtURL(url) || url.pathComponents().size() <= 1)
        return url;
    const Url folder = url.deletingLastPathComponent();
    for (const QString &name : files().contentsOfFolder(folder.path())) {
        if (name.normalized(QString::NormalizationForm_C)
                .compare(url.lastPathComponent().normalized(QString::NormalizationForm_C), compareOptions) ==
            0)
            return folder.appendingPathComponent(name, url.hasFolderPath());
    }
    return {};
}

QVariantMap KT_attributesOfItemAtURL(const Url &url, Error *error) {
    return files().attributesOfItem(url.path(), error);
}

QVariantMap KT_attributesOfItemAtURLCoordinately(const Url &url, Error *error) {
    QVariantMap attributes;
    Error reason;
    if (!coordinate(&FileCoordinator::read, url, FileCoordinator::ReadingImmediatelyAvailableMetadataOnly,
            &reason, [&](const Url &place) { attributes = KT_attributesOfItemAtURL(place, &reason); })) {
        logCoordinationError(reason);
        attributes = KT_attributesOfItemAtURL(url);
    }
    if (reason)
        fail(error, reason);
    const QVariant permissions = attributes.value(FileAttribute::permissions);
    if (permissions.isValid()) {
        attributes[FileAttribute::permissions] = QString::number(permissions.toLongLong(), 8).toLongLong();
        attributes[digitsKey] = true;
    }
    return attributes;
}

QVariantMap KT_platformAttributes(const QVariantMap &attributes) {
    if (!attributes.contains(digitsKey))
        return attributes;
    QVariantMap result = attributes;
    result.remove(digitsKey);
    const QString digits = attributes.value(FileAttribute::permissions).toString();
    bool isOctal = false;
    const qint64 permissions = digits.toLongLong(&isOctal, 8);
    if (isOctal)
        result[FileAttribute::permissions] = permissions;
    else
        result.remove(FileAttribute::permissions);
    return result;
}

bool KT_setAttributes(const QVariantMap &attributes, const Url &ofItemAtURL, Error *error) {
    return files().setAttributes(KT_platformAttributes(attributes), ofItemAtURL.path(), error);
}

quint64 KT_sizeOfDirectoryAtURL(const Url &url) {
    quint64 size = 0;
    forEachFileBelow(url, [&](const QString &, const struct stat &status) {
        if (S_ISREG(status.st_mode))
            size += static_cast<quint64>(status.st_size);
    });
    return size;
}

quint64 KT_sizeOfItemAtURL(const Url &url) {
    const QVariantMap attributes = KT_attributesOfItemAtURL(url);
    return FileAttribute::isFolder(attributes) ? KT_sizeOfDirectoryAtURL(url)
                                               : attributes.value(FileAttribute::size).toULongLong();
}

QList<quint64> KT_countItemsAtURL(const Url &url, unsigned options, const QStringList &withFilesExtensions) {
    constexpr unsigned bytes = 1;
    QHash<QString, qsizetype> places;
    for (qsizetype index = withFilesExtensions.size(); index-- > 0;)
        places.insert(withFilesExtensions.at(index), index);
    QList<quint64> counts(withFilesExtensions.size() + 1, 0);
    forEachFileBelow(url, [&](const QString &item, const struct stat &status) {
        const QString extension = Paths::pathExtension(item).toLower();
        counts[places.value(extension, withFilesExtensions.size())] +=
            options & bytes ? static_cast<quint64>(status.st_size) : 1;
    });
    return counts;
}

QList<quint64> KT_countItemsAtURL(
    const Url &url, unsigned options, const QList<QStringList> &withGroupedFilesExtensions) {
    QStringList extensions;
    for (const QStringList &group : withGroupedFilesExtensions)
        extensions += group;
    const QList<quint64> counts = KT_countItemsAtURL(url, options, extensions);
    QList<quint64> result;
    auto next = counts.begin();
    for (const QStringList &group : withGroupedFilesExtensions) {
        quint64 sum = 0;
        for (qsizetype index = 0; index < group.size(); ++index)
            sum += *next++;
        result.append(sum);
    }
    result.append(*next);
    return result;
}

QString KT_uniqueFileNameWithName(
    const QString &name, const QString &extension, const std::function<bool(const QString &)> &isFree) {
    QString base = KT_stringBySanitizingFileName(name);
    if (base.isEmpty())
        base = Date::now().toDateTime().toString("yyyy-MM-dd-HH_mm_ss");
    const qsizetype extensionSize = extension.toUtf8().size();
    if (base.toUtf8().size() + extensionSize >= 254) {
        // Room for the first numbers, so that numbered names keep the same base.
        const QString room = u"  "_s;
        base = fittingFileName(base, room, extension);
        base.chop(room.size() + (extension.isEmpty() ? 0 : extension.size() + 1));
    }
    const auto candidate = [&](qint64 number) {
        return fittingFileName(base, number == 1 ? QString() : format(" %ld", number), extension);
    };
    // Thousands of items may share a name: from here on, not each number is tried.
    constexpr qint64 few = 32;
    qint64 taken = 0;
    while (taken < few) {
        if (isFree(candidate(taken + 1)))
            return candidate(taken + 1);
        ++taken;
    }
    for (;;) {
        qint64 free = taken * 2;
        while (!isFree(candidate(free)))
            taken = std::exchange(free, free * 2);
        while (free - taken > 1) {
            const qint64 middle = taken + (free - taken) / 2;
            (isFree(candidate(middle)) ? free : taken) = middle;
        }
        if (isFree(candidate(free)))
            return candidate(free);
        taken = free;
    }
}

Url KT_uniqueFileURLWithName(const QString &name, const QString &extension, const Url &inDirectoryURL) {
    const QString folder = inDirectoryURL.path() + u'/';
    return inDirectoryURL.appendingPathComponent(
        KT_uniqueFileNameWithName(name, extension, [&](const QString &candidate) {
            // A link takes its name even if it points to nothing.
            return !isThere(systemPath(folder + candidate));
        }));
}

std::optional<Date> KT_latestModificationDateAtURL(const Url &url, const Predicate &predicate, Error *error) {
    std::optional<Date> latest;
    Error reason;
    const std::function<void(const Url &)> walk = [&](const Url &folder) {
        const QStringList names = files().contentsOfFolder(folder.path(), &reason);
        for (const QString &name : names) {
            if (reason)
                return;
            QVariantMap attributes = files().attributesOfItem(folder.path() + '/' + name, &reason);
            attributes.insert(KTNSFileDisplayName, name);
            const Url item = folder.appendingPathComponent(name, FileAttribute::isFolder(attributes));
            if (reason || !predicate.evaluate(variantOf(make<KTNSMetadataItem>(item, attributes))))
                continue;
            if (FileAttribute::isFolder(attributes))
                walk(item);
            else
                latest = std::max(latest.value_or(Date::distantPast()), modificationDate(attributes));
        }
    };
    const QVariantMap own = KT_attributesOfItemAtURL(url, &reason);
    if (FileAttribute::isFolder(own))
        walk(url);
    if (reason) {
        fail(error, reason);
        return std::nullopt;
    }
    return latest ? latest : modificationDate(own);
}
