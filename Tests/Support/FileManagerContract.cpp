#include "Tests/Support/FileManagerContract.h"

#include "InHouseLibrary/Foundation/KTNSProgress.h"

#include <QTemporaryDir>

#include <gmock/gmock.h>

#include "Tests/Support/QtPrinters.h"

namespace {
using testing::UnorderedElementsAre;

class Store : public StoreUnderTest {
public:
    explicit Store(const StoreUnderTest &store)
        : StoreUnderTest(store) {}

    Url at(const QString &name, bool isFolder = false) const {
        return root.appendingPathComponent(name, isFolder);
    }
    Url write(const Url &url, const QByteArray &contents) {
        const Url created = refuses(RefusesData)
                                ? manager->urlForCreatingFileAtURLCreatingURLWithContents(
                                      url, MappedFile(contents), {}, &error)
                                : manager->urlForCreatingFileAtURL(url, MappedFile(contents), {}, &error);
        EXPECT_TRUE(created) << error.localizedDescription().toStdString();
        return created;
    }
    Url makeFolder(const Url &url) {
        const Url created = manager->urlForCreatingDirectoryAtURL(url, false, {}, &error);
        EXPECT_TRUE(created.hasFolderPath()) << error.localizedDescription().toStdString();
        return created;
    }
    QByteArray read(const Url &url) { return manager->contentsAtURL(url, &error).toByteArray(); }
    QStringList readableNames(const Url &folder) {
        KTNSFileManager::AttributesList items;
        const auto names = manager->contentsOfDirectoryAtURL(folder, &error, &items);
        EXPECT_TRUE(names) << error.localizedDescription().toStdString();
        QStringList result;
        for (qsizetype index = 0; index < items.size(); ++index) {
            EXPECT_EQ(items.at(index).value(KTNSFileName).toString(), names->at(index));
            result.append(readableName(items.at(index)));
        }
        return result;
    }
    static QString readableName(const QVariantMap &attributes) {
        return attributes.value(KTNSFileDisplayName, attributes.value(KTNSFileName)).toString();
    }
    QString localFile(const QByteArray &contents) {
        const QString path = folder.filePath("local");
        EXPECT_TRUE(FileManager::defaultManager().writeFile(contents, path));
        return path;
    }
    bool refuses(Refusal refusal) const { return refusals & refusal; }

    Error error;

private:
    QTemporaryDir folder;
};

const std::vector<std::pair<const char *, void (*)(Store &)>> cases = {
    {"what is created can be read, listed and described",
        [](Store &store) {
            const Url file = store.write(store.at("a b%c.txt"), "hello");
            const Url folder = store.makeFolder(store.at("folder", true));
            const Url inner = store.write(folder.appendingPathComponent("inner.txt"), {});
            EXPECT_EQ(store.read(file), "hello");
            EXPECT_EQ(store.read(inner), "");
            EXPECT_THAT(store.readableNames(store.root), UnorderedElementsAre("a b%c.txt", "folder"));
            EXPECT_THAT(store.readableNames(folder), UnorderedElementsAre("inner.txt"));

            const QVariantMap attributes = store.manager->attributesOfItemAtURL(file, &store.error);
            EXPECT_EQ(Store::readableName(attributes), "a b%c.txt");
            EXPECT_EQ(attributes.value(FileAttribute::type), FileAttribute::typeRegular);
            EXPECT_EQ(attributes.value(FileAttribute::size).toLongLong(), 5);
            EXPECT_EQ(store.manager->attributesOfItemAtURL(folder).value(FileAttribute::type),
                FileAttribute::typeDirectory);
            EXPECT_TRUE(store.manager->fileExistsAtURL(file));
            EXPECT_TRUE(store.manager->fileExistsAtURL(folder));
        }},
    {"a local file is taken over and stays",
        [](Store &store) {
            const QByteArray contents(300000, 'x');
            const Url source = Url::fromFilePath(store.localFile(contents));
            const Url created =
                store.manager->urlForCreatingFileAtURL(store.at("big"), source, {}, &store.error);
            EXPECT_EQ(store.read(created), contents);
            QString copy;
            EXPECT_FALSE(store.manager->contentsAtURL(created, &store.error, &copy).isNull());
            EXPECT_EQ(FileManager::defaultManager().contentsOfFile(copy), contents);
            EXPECT_TRUE(FileManager::defaultManager().fileExists(source.path()));
        }},
    {"missing parents are made on demand only",
        [](Store &store) {
            const Url deep = store.at("a/b/c", true);
            EXPECT_TRUE(store.manager->urlForCreatingDirectoryAtURL(deep, true, {}, &store.error));
            EXPECT_THAT(store.readableNames(store.at("a/b", true)), UnorderedElementsAre("c"));
        }},
    {"a version asks to replace",
        [](Store &store) {
            const Url file = store.write(store.at("file"), "old");
            const Url source = Url::fromFilePath(store.localFile("new"));
            const QVariantMap version = {{KTNSFileVersion, "1"}};
            const bool replaced = store.manager->createFileAtURL(file, source, version, &store.error);
            EXPECT_EQ(replaced, !store.refuses(Store::RefusesReplacing));
            EXPECT_EQ(store.read(file), replaced ? "new" : "old");
            EXPECT_EQ(store.readableNames(store.root).size(), 1);
        }},
    {"copies leave the source, moves take it along",
        [](Store &store) {
            const Url folder = store.makeFolder(store.at("from", true));
            store.write(folder.appendingPathComponent("file"), "text");
            const Url copy =
                store.manager->urlForCopyingItemAtURL(folder, store.at("copy", true), &store.error);
            EXPECT_EQ(bool(copy), !store.refuses(Store::RefusesCopy));
            if (copy) {
                EXPECT_EQ(store.read(copy.appendingPathComponent("file")), "text");
            }
            EXPECT_TRUE(store.manager->fileExistsAtURL(folder));
            const Url moved =
                store.manager->urlForMovingItemAtURL(folder, store.at("moved", true), &store.error);
            EXPECT_EQ(bool(moved), !store.refuses(Store::RefusesMove));
            EXPECT_EQ(store.manager->fileExistsAtURL(folder), !moved);
            if (moved) {
                EXPECT_EQ(store.read(moved.appendingPathComponent("file")), "text");
            }
        }},
    {"folders are removed with their content",
        [](Store &store) {
            const Url folder = store.makeFolder(store.at("folder", true));
            store.write(folder.appendingPathComponent("file"), "text");
            store.write(store.at("kept"), "text");
            const bool removed = store.manager->removeItemAtURL(folder, &store.error);
            EXPECT_EQ(removed, !store.refuses(Store::RefusesRemoving));
            EXPECT_EQ(store.manager->fileExistsAtURL(folder), !removed);
            EXPECT_TRUE(store.manager->fileExistsAtURL(store.at("kept")));
            EXPECT_EQ(store.readableNames(store.root).size(), removed ? 1 : 2);
        }},
    {"a change of date is kept",
        [](Store &store) {
            const Url file = store.write(store.at("file"), "text");
            const QVariantMap date = {
                {FileAttribute::modificationDate, QVariant::fromValue(Date(500000000))}};
            const bool set = store.manager->setAttributes(date, file, &store.error);
            EXPECT_EQ(set, !store.refuses(Store::RefusesAttributes));
            const QVariantMap attributes = store.manager->attributesOfItemAtURL(file);
            EXPECT_EQ(
                attributes.value(FileAttribute::modificationDate).value<Date>() == Date(500000000), set);
        }},
    {"every operation ends its progress, with the error if there is one",
        [](Store &store) {
            KTNSFileManager &manager = *store.manager;
            const Url file = store.write(store.at("file"), "text");
            const Url missing = store.at("missing/item");
            const Url source = Url::fromFilePath(store.localFile("text"));
            const auto attributes =
                QVariantMap{{FileAttribute::modificationDate, QVariant::fromValue(Date())}};
            using Progress = KTNSFileManager::Progress;
            const std::vector<
                std::pair<const char *, std::function<bool(const Url &, Error *, const Progress &)>>>
                operations = {
                    {"attributes",
                        [&](const Url &url, Error *error, const Progress &progress) {
                            return !manager.attributesOfItemAtURL(url, error, progress).isEmpty();
                        }},
                    {"contents",
                        [&](const Url &url, Error *error, const Progress &progress) {
                            return !manager.contentsAtURL(url, error, nullptr, progress).isNull();
                        }},
                    {"list",
                        [&](const Url &url, Error *error, const Progress &progress) {
                            const Url folder = url == file ? store.root : url;
                            return manager.contentsOfDirectoryAtURL(folder, error, nullptr, progress)
                                .has_value();
                        }},
                    {"create",
                        [&](const Url &url, Error *error, const Progress &progress) {
                            // What isn't there can't be the source.
                            const Url from = url == file ? source : source.appendingPathExtension("none");
                            return manager.createFileAtURL(store.at("created"), from, {}, error, progress);
                        }},
                    {"copy",
                        [&](const Url &url, Error *error, const Progress &progress) {
                            return manager.copyItemAtURL(url, store.at("copy"), error, progress);
                        }},
                    {"set attributes",
                        [&](const Url &url, Error *error, const Progress &progress) {
                            return manager.setAttributes(attributes, url, error, progress);
                        }},
                    {"move",
                        [&](const Url &url, Error *error, const Progress &progress) {
                            const Url to = store.at("moved");
                            return manager.moveItemAtURL(url, to, error, progress) &&
                                   manager.moveItemAtURL(to, url, error);
                        }},
                    {"remove",
                        [&](const Url &url, Error *error, const Progress &progress) {
                            return manager.removeItemAtURL(url, error, progress);
                        }},
            };
            for (const auto &[name, operation] : operations) {
                for (const Url &url : {missing, file}) {
                    SCOPED_TRACE(std::string(name) + (url == file ? " succeeds" : " fails"));
                    const Progress progress = KTNSProgress::progress();
                    Error error;
                    const bool succeeded = operation(url, &error, progress);
                    if (url == missing && succeeded) {
                        EXPECT_TRUE(name == std::string("list") && store.refuses(Store::ListsMissingFolders));
                    }
                    EXPECT_EQ(bool(error), !succeeded);
                    EXPECT_TRUE(progress->isStopped());
                    EXPECT_EQ(progress->isComplete(), succeeded);
                    EXPECT_EQ(progress->error(), error);
                }
            }
            EXPECT_FALSE(manager.fileExistsAtURL(missing));
        }},
    {"what is cancelled leaves nothing",
        [](Store &store) {
            const Url source = Url::fromFilePath(store.localFile(QByteArray(300000, 'x')));
            const auto progress = KTNSProgress::progress();
            progress->cancel();
            Error error;
            EXPECT_FALSE(store.manager->createFileAtURL(store.at("file"), source, {}, &error, progress));
            EXPECT_TRUE(error.isCancelled());
            EXPECT_TRUE(progress->isStopped());
            EXPECT_THAT(store.readableNames(store.root), testing::IsEmpty());
        }},
    {"no path leaves the store",
        [](Store &store) {
            KTNSFileManager &manager = *store.manager;
            const Url file = store.write(store.at("file"), "text");
            const Url outside = Url::fromString(store.root.toString() + store.outsidePath);
            EXPECT_TRUE(manager.contentsAtURL(outside).isNull());
            EXPECT_TRUE(manager.attributesOfItemAtURL(outside).isEmpty());
            EXPECT_FALSE(manager.fileExistsAtURL(outside));
            EXPECT_FALSE(manager.createFileAtURL(outside, MappedFile("x"), {{KTNSFileVersion, "1"}}));
            EXPECT_FALSE(manager.copyItemAtURL(file, outside.appendingPathExtension("copy")));
            EXPECT_FALSE(manager.moveItemAtURL(outside, store.at("moved")));
            EXPECT_FALSE(manager.removeItemAtURL(outside));
            EXPECT_FALSE(manager.removeItemAtURL(outside.deletingLastPathComponent()));
        }},
    {"readable names lead back to the item",
        [](Store &store) {
            const Url folder = store.makeFolder(store.at("Folder", true));
            const Url file = store.write(folder.appendingPathComponent("File"), "text");
            const Url readable = store.manager->URLWithDisplayNamesForURL(file);
            EXPECT_EQ(readable.lastPathComponent(), "File");
            EXPECT_EQ(store.manager->URLForURLWithDisplayNames(readable, false).path(), file.path());
        }},
    {"the size of the store is known or refused",
        [](Store &store) {
            const QVariantMap attributes =
                store.manager->attributesOfFileSystemForURL(store.root, &store.error);
            EXPECT_EQ(attributes.value(KTNSFileSystemSize).toLongLong() > 0,
                !store.refuses(Store::RefusesFileSystem));
            EXPECT_EQ(attributes.isEmpty(), bool(store.error));
        }},
};
} // namespace

void expectFileManagerContract(const std::function<StoreUnderTest()> &makeStore) {
    for (const auto &[name, run] : cases) {
        SCOPED_TRACE(name);
        Store store(makeStore());
        run(store);
    }
}
