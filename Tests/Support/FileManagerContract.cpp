#include "Tests/Support/FileManagerContract.h"

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"

#include <QTemporaryDir>

#include <gmock/gmock.h>

#include "Tests/Support/QtPrinters.h"

namespace {
using testing::UnorderedElementsAre;

class Store : public StoreUnderTest {
public:
    explicit Store(const StoreUnderTest &store)
        : StoreUnderTest(store) {}

    /// Where an item is to be made. Once it is there, it may have another address.
    Url at(const QString &path, bool isFolder = false) const {
        return root.appendingPathComponent(path, isFolder);
    }
    /// The address of an item by its readable path; any other if there is none.
    Url find(const QString &path) const { return manager->URLForURLWithDisplayNames(at(path), false); }
    bool has(const QString &path) const { return manager->fileExistsAtURL(find(path)); }
    Url write(const Url &url, const QByteArray &contents) {
        const Url created = does(RefusesData)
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
    bool does(Habit habit) const { return habits & habit; }

    Error error;

private:
    QTemporaryDir folder;
};

const std::vector<std::pair<const char *, void (*)(Store &)>> cases = {
    {"what is created can be read, listed and described",
        [](Store &store) {
            const QString name = QStringLiteral("メモ é #1 + 50%c.txt");
            const Url file = store.write(store.at(name), "hello");
            const Url folder = store.makeFolder(store.at("folder", true));
            const Url inner = store.write(folder.appendingPathComponent("inner.txt"), {});
            EXPECT_EQ(store.read(file), "hello");
            EXPECT_EQ(store.read(inner), "");
            EXPECT_THAT(store.readableNames(store.root), UnorderedElementsAre(name, "folder"));
            EXPECT_THAT(store.readableNames(folder), UnorderedElementsAre("inner.txt"));

            const QVariantMap attributes = store.manager->attributesOfItemAtURL(file, &store.error);
            EXPECT_EQ(Store::readableName(attributes), name);
            EXPECT_EQ(attributes.value(FileAttribute::type), FileAttribute::typeRegular);
            EXPECT_EQ(attributes.value(FileAttribute::size).toLongLong(), 5);
            for (const Url &url : {folder, store.root})
                EXPECT_EQ(store.manager->attributesOfItemAtURL(url).value(FileAttribute::type),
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
            const auto make = [&](const QString &path, bool withParents) {
                return store.manager->createDirectoryAtURL(
                    store.at(path, true), withParents, {}, &store.error);
            };
            EXPECT_EQ(make("x/y", false), store.does(Store::MakesParents));
            EXPECT_TRUE(make("a/b/c", true)) << store.error.localizedDescription().toStdString();
            EXPECT_THAT(store.readableNames(store.find("a/b")), UnorderedElementsAre("c"));
        }},
    {"what is there is replaced on demand only",
        [](Store &store) {
            const Url file = store.write(store.at("file"), "old");
            const Url source = Url::fromFilePath(store.localFile("new"));
            const auto create = [&](const QVariantMap &attributes) {
                return store.manager->urlForCreatingFileAtURL(
                    store.at("file"), source, attributes, &store.error);
            };
            const Url other = create({});
            EXPECT_EQ(bool(other), store.does(Store::FindsFreeNames));
            EXPECT_TRUE(other || store.error.is(CocoaErrorDomain, CocoaError::FileWriteFileExists));
            EXPECT_EQ(store.read(file), "old");

            const qsizetype count = store.readableNames(store.root).size();
            const QVariantMap attributes = store.manager->attributesOfItemAtURL(file);
            const Url replaced = create({{KTNSFileVersion, attributes.value(KTNSFileVersion, "1")}});
            EXPECT_EQ(bool(replaced), !store.does(Store::RefusesReplacing));
            EXPECT_EQ(store.read(replaced ? replaced : file), replaced ? "new" : "old");
            EXPECT_EQ(store.readableNames(store.root).size(), count);
        }},
    {"copies leave the source, moves take it along",
        [](Store &store) {
            const Url folder = store.makeFolder(store.at("folder", true));
            store.write(folder.appendingPathComponent("inner"), "text");
            const Url file = store.write(store.at("file"), "more");
            struct Step {
                Url from, to;
                const char *source, *result, *contents;
            };
            for (const Step &step :
                {Step{file, folder.appendingPathComponent("copy"), "file", "folder/copy", "more"},
                    Step{folder, store.at("copies", true), "folder", "copies/inner", "text"}}) {
                const bool copied = store.manager->copyItemAtURL(step.from, step.to, &store.error);
                EXPECT_EQ(copied, !store.does(Store::RefusesCopy)) << step.result;
                EXPECT_EQ(store.read(store.find(step.result)), copied ? step.contents : "");
                EXPECT_TRUE(store.has(step.source));
            }
            for (const Step &step :
                {Step{file, folder.appendingPathComponent("moved"), "file", "folder/moved", "more"},
                    Step{folder, store.at("away", true), "folder", "away/inner", "text"}}) {
                const bool moved = store.manager->moveItemAtURL(step.from, step.to, &store.error);
                EXPECT_EQ(moved, !store.does(Store::RefusesMove)) << step.result;
                EXPECT_EQ(store.read(store.find(step.result)), moved ? step.contents : "");
                EXPECT_EQ(store.has(step.source), !moved);
            }
        }},
    {"folders are removed with their content",
        [](Store &store) {
            const Url folder = store.makeFolder(store.at("folder", true));
            store.write(folder.appendingPathComponent("file"), "text");
            store.write(store.at("kept"), "text");
            const bool removed = store.manager->removeItemAtURL(folder, &store.error);
            EXPECT_EQ(removed, !store.does(Store::RefusesRemoving));
            EXPECT_EQ(store.manager->fileExistsAtURL(folder), !removed);
            EXPECT_TRUE(store.has("kept"));
            EXPECT_EQ(store.readableNames(store.root).size(), removed ? 1 : 2);
        }},
    {"a change of date is kept",
        [](Store &store) {
            const Url file = store.write(store.at("file"), "text");
            const QVariantMap date = {
                {FileAttribute::modificationDate, QVariant::fromValue(Date(500000000))}};
            const bool set = store.manager->setAttributes(date, file, &store.error);
            EXPECT_EQ(set, !store.does(Store::RefusesAttributes));
            const QVariantMap attributes = store.manager->attributesOfItemAtURL(file);
            EXPECT_EQ(
                attributes.value(FileAttribute::modificationDate).value<Date>() == Date(500000000), set);
        }},
    {"every operation ends its progress, with the error if there is one",
        [](Store &store) {
            KTNSFileManager &manager = *store.manager;
            Url file = store.write(store.at("file"), "text");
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
                            const Url moved =
                                manager.urlForMovingItemAtURL(url, store.at("moved"), error, progress);
                            if (moved)
                                file = moved;
                            return bool(moved);
                        }},
                    {"remove",
                        [&](const Url &url, Error *error, const Progress &progress) {
                            return manager.removeItemAtURL(url, error, progress);
                        }},
                    {"make a folder",
                        [&](const Url &url, Error *error, const Progress &progress) {
                            const Url folder = store.at(url == missing ? "nowhere/folder" : "folder", true);
                            return manager.createDirectoryAtURL(folder, false, {}, error, progress);
                        }},
            };
            for (const auto &[name, operation] : operations) {
                for (const Url &url : {missing, Url(file)}) {
                    SCOPED_TRACE(std::string(name) + (url == missing ? " fails" : " succeeds"));
                    const Progress progress = KTNSProgress::progress();
                    Error error;
                    const bool succeeded = operation(url, &error, progress);
                    if (url == missing && succeeded) {
                        EXPECT_TRUE(
                            (name == std::string("list") && store.does(Store::ListsMissingFolders)) ||
                            (name == std::string("make a folder") && store.does(Store::MakesParents)));
                    }
                    EXPECT_EQ(bool(error), !succeeded);
                    EXPECT_TRUE(progress->isStopped());
                    EXPECT_EQ(progress->isComplete(), succeeded);
                    EXPECT_EQ(progress->error(), error);
                }
            }
            EXPECT_FALSE(manager.fileExistsAtURL(missing));
        }},
    {"what is cancelled is whole or leaves nothing",
        [](Store &store) {
            class Canceller : public KTNSProgressListeningDelegate {
                void progressDidFinish(const KTNSFileManager::Progress &) override {}
                void progressDidIncreaseBy(const KTNSFileManager::Progress &progress, float) override {
                    progress->cancel();
                }
            };
            const auto canceller = std::make_shared<Canceller>();
            const QByteArray contents(3000000, 'x');
            const Url source = Url::fromFilePath(store.localFile(contents));
            const Url file = store.manager->urlForCreatingFileAtURL(store.at("file"), source);
            qsizetype count = 1;
            for (const bool isCancelledBefore : {true, false}) {
                SCOPED_TRACE(isCancelledBefore ? "before" : "meanwhile");
                const auto expectCancelled = [&](const auto &operation) {
                    const auto progress = KTNSProgress::progress();
                    progress->addProgressListeningDelegate(canceller);
                    if (isCancelledBefore)
                        progress->cancel();
                    Error error;
                    const bool isWhole = operation(&error, progress);
                    EXPECT_TRUE(isWhole || error.isCancelled());
                    EXPECT_TRUE(progress->isStopped());
                    return !isWhole;
                };
                const bool isCreationCancelled = expectCancelled([&](Error *error, const auto &progress) {
                    const Url created = store.manager->urlForCreatingFileAtURL(
                        store.at("other"), source, {}, error, progress);
                    count += bool(created);
                    return created && store.read(created) == contents;
                });
                EXPECT_TRUE(isCreationCancelled || !isCancelledBefore);
                expectCancelled([&](Error *error, const auto &progress) {
                    return store.manager->contentsAtURL(file, error, nullptr, progress).toByteArray() ==
                           contents;
                });
                EXPECT_EQ(store.readableNames(store.root).size(), count);
            }
        }},
    {"no path leaves the store",
        [](Store &store) {
            if (store.outsidePath.isEmpty())
                return;
            KTNSFileManager &manager = *store.manager;
            const Url file = store.write(store.at("file"), "text");
            const Url source = Url::fromFilePath(store.localFile("x"));
            const Url outside = Url::fromString(store.root.toString() + store.outsidePath);
            EXPECT_TRUE(manager.contentsAtURL(outside).isNull());
            EXPECT_TRUE(manager.attributesOfItemAtURL(outside).isEmpty());
            EXPECT_FALSE(manager.fileExistsAtURL(outside));
            EXPECT_FALSE(manager.createFileAtURL(outside, MappedFile("x"), {{KTNSFileVersion, "1"}}));
            EXPECT_FALSE(manager.createFileAtURL(outside, source, {{KTNSFileVersion, "1"}}));
            EXPECT_FALSE(manager.createDirectoryAtURL(outside.appendingPathExtension("folder"), true));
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
            EXPECT_EQ(
                attributes.value(KTNSFileSystemSize).toLongLong() > 0, !store.does(Store::RefusesFileSystem));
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
