#include "InHouseLibrary/Storage/KTNSFileManager.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/Paths.h"

#include <cstdio>

namespace {
using Progress = KTNSFileManager::Progress;

/// An item to be copied, with all below it.
struct Source {
    Url url;
    QString name;
    QVariantMap attributes;
    std::vector<Source> items = {};
    /// Why the folder can't be listed.
    Error error = {};
};

void lookUpItems(KTNSFileManager &store, Source &folder) {
    KTNSFileManager::AttributesList attributes;
    const QStringList names =
        store.contentsOfDirectoryAtURL(folder.url, &folder.error, &attributes).value_or(QStringList());
    for (qsizetype index = 0; index < names.size(); ++index) {
        const QVariantMap &found = attributes.at(index);
        const bool isFolder = FileAttribute::isFolder(found);
        folder.items.push_back(
            {folder.url.appendingPathComponent(names.at(index), isFolder), names.at(index), found});
        if (isFolder)
            lookUpItems(store, folder.items.back());
    }
}

/// Without the mark that would have the copy replace what is there.
QVariantMap attributesForCopy(QVariantMap attributes) {
    attributes.remove(KTNSFileVersion);
    return attributes;
}

Progress addStep(const Progress &progress) {
    const Progress step = KTNSProgress::progress();
    step->setCancelable(true);
    progress->addSubprogress(step);
    return step;
}

Url copyFolder(
    KTNSFileManager &store, const Source &folder, const Url &to, Error *error, const Progress &progress) {
    // Keeps the progress from ending before the last item.
    const Progress whole = progress->addSyncSubprogress();
    Error reason = folder.error;
    const Url created = reason ? Url()
                               : store.urlForCreatingDirectoryAtURL(to, true,
                                     attributesForCopy(folder.attributes), &reason, addStep(progress));
    std::vector<std::pair<const Source &, Progress>> steps;
    for (auto item = folder.items.rbegin(); created && item != folder.items.rend(); ++item) {
        const Progress &step = steps.emplace_back(*item, addStep(progress)).second;
        step->setName(format(localizedText("CopyingFileNamed"), item->name));
        if (const qint64 size = item->attributes.value(FileAttribute::size).toLongLong())
            step->setMaxProgress(static_cast<float>(size));
    }
    for (const auto &[item, step] : steps) {
        const bool isFolder = FileAttribute::isFolder(item.attributes);
        const Url place = created.appendingPathComponent(item.name, isFolder);
        Error itemError;
        if (!(isFolder ? copyFolder(store, item, place, &itemError, step)
                       : store.urlForCopyingItemAtURL(item.url, place, &itemError, step)))
            reason = itemError;
    }
    whole->setProgressFinishedWithError(reason);
    return reason ? (fail(error, reason), Url()) : created;
}

/// A local file with an item's contents that is one copy's alone: whoever else reads the item shares its
/// cached file, and may remove that one at any time.
QString takeCachedFile(const QString &path, const MappedFile &contents, const QString &folder, Error *error) {
    const QString own = folder + '/' + Paths::lastPathComponent(path);
    const bool isTaken = std::rename(path.toUtf8().constData(), own.toUtf8().constData()) == 0 ||
                         FileManager::defaultManager().writeFile(contents.view(), own, error);
    return isTaken ? own : QString();
}
} // namespace

Url KTNSFileManager::urlForCopyingItemAtURLCreatingItemAtURL(
    const Url &url, const Url &creatingItemAtURL, Error *error, const Progress &progress) {
    Source source = {url, url.lastPathComponent(), attributesOfItemAtURL(url)};
    if (FileAttribute::isFolder(source.attributes)) {
        // Before anything is made: the copy may come to lie within.
        lookUpItems(*this, source);
        return copyFolder(*this, source, creatingItemAtURL, error, progress);
    }
    const Progress reading = addStep(progress);
    const Progress creating = addStep(progress);
    const QVariantMap attributes = attributesForCopy(source.attributes);
    QString path;
    const MappedFile contents = contentsAtURL(url, error, &path, reading);
    if (contents.isNull())
        return {};
    if (path.isEmpty())
        return urlForCreatingFileAtURL(creatingItemAtURL, contents, attributes, error, creating);
    FileManager &files = FileManager::defaultManager();
    const QString folder = files.createTemporaryFolder(path, error);
    const QString own = folder.isNull() ? QString() : takeCachedFile(path, contents, folder, error);
    const Url created = own.isNull() ? Url()
                                     : urlForCreatingFileAtURL(creatingItemAtURL,
                                           Url::fromFilePath(own, false), attributes, error, creating);
    files.removeItem(folder);
    return created;
}
