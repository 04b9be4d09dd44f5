#include "InHouseLibrary/Storage/KTNSFileManager.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Progress/ProgressExtensions.h"
#include "InHouseLibrary/Storage/KTNSMetadataItem.h"
#include "Platform/Files/TypeRegistry.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/PlatformProgress.h"
#include "Platform/Kernel/Predicate.h"

namespace {
constexpr qint64 unitsPerItem = 10;

/// One search, on one thread.
struct Search {
    KTNSFileManager &store;
    const QString name;
    const QString type;
    const KTNSFileManager::EnumerationBlock &found;
    const std::shared_ptr<PlatformProgress> whole;
    quint64 count = 0;
    bool isStopped = false;

    bool isOver() const { return isStopped || whole->isCancelled(); }

    bool matches(const QString &displayName, bool isFolder, const QString &itemName) const {
        constexpr unsigned loosely = IgnoreCase | IgnoreDiacritics;
        if (!name.isEmpty() && !foldedText(displayName, loosely).contains(name))
            return false;
        const QString itemType =
            isFolder ? TypeIdentifier::directory : KTNSFileManager::UTIForFileExtensionAtPath(itemName);
        return type.isEmpty() || itemType.isEmpty() || TypeRegistry::conforms(itemType, type);
    }

    /// Tells of a folder's items, then searches its folders one by one.
    Error run(const Url &folder, const std::shared_ptr<PlatformProgress> &progress) {
        Error error;
        KTNSFileManager::AttributesList items;
        auto names = store.contentsOfDirectoryAtURL(folder, &error, &items);
        if (!names) {
            KT_setFailedWithError(progress, error);
            return error;
        }
        progress->setTotalUnitCount(unitsPerItem * names->size());
        QStringList folders;
        for (qsizetype index = 0; index < names->size() && !isOver(); ++index) {
            const QString &itemName = names->at(index);
            const QVariantMap attributes = items.value(index);
            const bool isFolder = FileAttribute::isFolder(attributes);
            const QString readableName = attributes.value(KTNSFileDisplayName, itemName).toString();
            // An identifier has no extension.
            if (matches(
                    readableName, isFolder, store.areFileNamesGloballyUnique() ? readableName : itemName)) {
                Url url = folder.appendingPathComponent(itemName, isFolder);
                KT_setTemporaryResourceValuesFromAttributes(url, attributes);
                found(url, count++, &isStopped);
            }
            if (isFolder)
                folders.append(itemName);
            else
                progress->setCompletedUnitCount(progress->completedUnitCount() + unitsPerItem);
        }
        // Not to be kept for each level of a deep tree.
        names.reset();
        items = {};
        for (const QString &inner : folders) {
            KT_waitWhilePaused(whole);
            if (error || isOver())
                break;
            const auto step = make<PlatformProgress>(-1);
            progress->addChild(step, unitsPerItem);
            error = run(folder.appendingPathComponent(inner, true), step);
        }
        if (progress != whole)
            KT_setFinishedWithError(progress, error);
        return error;
    }
};
} // namespace

std::shared_ptr<PlatformProgress> KTNSFileManager::doSearch(const Url &url, const QString &itemsMatchingName,
    const QString &type, const QString &, const EnumerationBlock &enumerationBlock,
    const CompletionHandler &completionHandler) {
    const auto progress = make<PlatformProgress>(-1);
    progress->setCancellable(true);
    progress->setPausable(true);
    const QString name = foldedText(itemsMatchingName, IgnoreCase | IgnoreDiacritics);
    DispatchQueue::global()->async([=, store = sharedFrom(this)] {
        const Error error = Search{*store, name, type, enumerationBlock, progress}.run(url, progress);
        completionHandler(error);
        KT_setFinishedWithError(progress, error);
    });
    return progress;
}

std::shared_ptr<PlatformProgress> KTNSFileManager::doSearchMatching(const Url &url,
    const Predicate &itemsMatching, const EnumerationBlock &enumerationBlock,
    const CompletionHandler &completionHandler) {
    const auto find = [&](const QString &key, const QString &otherKey) {
        const QVariant value = findInPredicate(itemsMatching, key);
        return (value.isValid() ? value : findInPredicate(itemsMatching, otherKey)).toString();
    };
    return searchAtURL(url, find(NSMetadataItemDisplayNameKey, NSMetadataItemFSNameKey),
        find(NSMetadataItemContentTypeKey, NSMetadataItemContentTypeTreeKey), find("kMDItemTextContent", {}),
        enumerationBlock, completionHandler);
}

QVariant KTNSFileManager::findInPredicate(const Predicate &predicate, const QString &valueForKey) {
    if (predicate.kind() == Predicate::Kind::Comparison) {
        const bool fits = predicate.left().kind() == Expression::Kind::KeyPath &&
                          predicate.left().keyPath() == valueForKey &&
                          predicate.right().kind() == Expression::Kind::Constant;
        return fits ? predicate.right().constantValue() : QVariant();
    }
    for (const Predicate &part : predicate.subpredicates()) {
        if (const QVariant value = findInPredicate(part, valueForKey); value.isValid())
            return value;
    }
    return {};
}
