/*
 * Runs one list of checks against whatever file manager a factory hands in, so that stores of
 * different kinds are held to the same behaviour. The function at the end asks the factory for a
 * new store per case, wraps it in the helper class, and passes it to a lambda that takes nothing
 * but that helper. Where stores may differ, a habit flag turns the expected outcome round instead
 * of skipping the check, so a refusal is tested as strictly as a success. Addresses returned by a
 * creating call are used from then on, since an item may end up elsewhere than where it was asked
 * for. Many cases finish by counting the items in the root, which catches leftovers of a call that
 * reported failure.
 */
#include "Tests/Support/FileManagerContract.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"

#include <QTemporaryDir>

#include <numeric>
#include <thread>

#include <gmock/gmock.h>

#include "Tests/Support/QtPrinters.h"

namespace {
using testing::UnorderedElementsAre;

// Adds to the store under test what the cases share: short calls that check their own result, the
// last error, and a temporary folder on this device for source files. It lives for one case, so
// neither the error nor the local file carries over to the next.
class Store : public StoreUnderTest {
public:
    explicit Store(const StoreUnderTest &store)
        : StoreUnderTest(store) {}

    /// Where an item is to be made. Once it is there, it may have another address.
    Url at(const QString &path, bool isFolder = false) const {
        // This is pure address arithmetic and asks the store nothing. Pass isFolder for an item
        // that is to be a folder, as the two kinds of address differ.
        return root.appendingPathComponent(path, isFolder);
    }
    /// The address of an item by its readable path; any other if there is none.
    Url find(const QString &path) const { return manager->URLForURLWithDisplayNames(at(path), false); }
    // Suits items known by readable path alone, for instance after a move has given them a new
    // address. It rests on find() giving an address without an item when the path leads nowhere.
    bool has(const QString &path) const { return manager->fileExistsAtURL(find(path)); }
    // For setting up a case: a failure is reported here, yet the case goes on with the empty
    // address. Where the outcome itself is in question, use send(), which expects nothing.
    Url write(const Url &url, const QByteArray &contents) {
        // Stores that refuse data in the plain call are given it through the other one, so that
        // cases can write bytes without knowing which kind of store they have.
        const Url created = does(RefusesData)
                                ? manager->urlForCreatingFileAtURLCreatingURLWithContents(
                                      url, MappedFile(contents), {}, &error)
                                : manager->urlForCreatingFileAtURL(url, MappedFile(contents), {}, &error);
        EXPECT_TRUE(created) << error.localizedDescription().toStdString();
        return created;
    }
    /// The way that every store has.
    Url send(const Url &url, const QByteArray &contents, Error *reason) const {
        // The reason goes to the caller's error and not to the shared one, which is what lets two
        // threads call this on one store at the same time.
        return manager->urlForCreatingFileAtURLCreatingURLWithContents(url, MappedFile(contents), {}, reason);
    }
    Url makeFolder(const Url &url) {
        const Url created = manager->urlForCreatingDirectoryAtURL(url, false, {}, &error);
        // Checks more than success: the returned address must be that of a folder, because cases
        // append the names of inner items to it.
        EXPECT_TRUE(created.hasFolderPath()) << error.localizedDescription().toStdString();
        return created;
    }
    // A failed read gives an empty array, the same as an empty file. Several cases count on this
    // and compare with "" to show that an item isn't there, so give a file some content if the two
    // must be told apart.
    QByteArray read(const Url &url) { return manager->contentsAtURL(url, &error).toByteArray(); }
    // Gives the names people see, which may differ from the last path component of an address.
    // Compare with these when a test knows the name it asked for, and with lastPathComponent()
    // when it compares listings of raw names.
    QStringList readableNames(const Url &folder) {
        KTNSFileManager::AttributesList items;
        const auto names = manager->contentsOfDirectoryAtURL(folder, &error, &items);
        EXPECT_TRUE(names) << error.localizedDescription().toStdString();
        QStringList result;
        for (qsizetype index = 0; index < items.size(); ++index) {
            // Names and attributes come back as two lists, and callers pair them by index. This
            // holds the store to the same order in both.
            EXPECT_EQ(items.at(index).value(KTNSFileName).toString(), names->at(index));
            result.append(readableName(items.at(index)));
        }
        return result;
    }
    // Stores without a separate display name leave that attribute out, and the file name then
    // stands in for it.
    static QString readableName(const QVariantMap &attributes) {
        return attributes.value(KTNSFileDisplayName, attributes.value(KTNSFileName)).toString();
    }
    // Every call writes to the same path, so a case has one local file at a time: a second call
    // would change the contents behind an address made from the first.
    QString localFile(const QByteArray &contents) {
        const QString path = folder.filePath("local");
        EXPECT_TRUE(FileManager::defaultManager().writeFile(contents, path));
        return path;
    }
    bool does(Habit habit) const { return habits & habit; }

    // Public because the cases pass its address to the manager themselves. It is shared by all
    // helpers, so a case that asserts on it must know which call wrote to it last, or clear it
    // first as the case about names does.
    Error error;

private:
    // Deleted together with its content when the store goes out of scope, so no path from
    // localFile() may be used after the case.
    QTemporaryDir folder;
};

// The run member is a plain function pointer, so the lambdas in the list can't capture anything;
// all they need has to come in through the store.
struct Case {
    const char *name;
    void (*run)(Store &);
    // Cases need folders unless they say otherwise. Those ending in false also run for stores with
    // the habit HasNoFolders, and must not make a folder without asking for that habit first.
    bool needsFolders = true;
};

// The order has no meaning, since each case gets a store of its own. A new case may therefore
// assume an empty root, and should leave nothing to the ones after it.
const std::vector<Case> cases = {
    {"what is created can be read, listed and described",
        [](Store &store) {
            // Each odd character catches a different slip in encoding: # would start a fragment, +
            // may be read as a blank, % may be taken for an escape, and the others need more than
            // ASCII.
            const QString name = u"メモ é #1 + 50%c.txt"_s;
            const Url file = store.write(store.at(name), "hello");
            const Url folder = store.makeFolder(store.at("folder", true));
            // The inner file is empty on purpose, as an upload of no bytes must still make an
            // item. The listing of the folder below proves that it did, which reading "" alone
            // could not.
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
            // Asking for something below a file must give a plain no. A fresh error is used so
            // that anything set earlier can't be mistaken for the answer to this question.
            Error none;
            EXPECT_FALSE(store.manager->fileExistsAtURL(file.appendingPathComponent("inner"), &none));
            EXPECT_FALSE(none);
        }},
    {"a local file is taken over and stays",
        [](Store &store) {
            const QByteArray contents(300000, 'x');
            const Url source = Url::fromFilePath(store.localFile(contents));
            const Url created =
                store.manager->urlForCreatingFileAtURL(store.at("big"), source, {}, &store.error);
            EXPECT_EQ(store.read(created), contents);
            // The last argument receives the path of a local file with the same contents. Both
            // ways of getting at the data are checked, as a caller may use either.
            QString copy;
            EXPECT_FALSE(store.manager->contentsAtURL(created, &store.error, &copy).isNull());
            EXPECT_EQ(FileManager::defaultManager().contentsOfFile(copy), contents);
            EXPECT_TRUE(FileManager::defaultManager().fileExists(source.path()));
        },
        false},
    {"a file is fetched into one of this device",
        [](Store &store) {
            FileManager &files = FileManager::defaultManager();
            // The target already holds 21 bytes, so the first fetch of 3 bytes shows whether old
            // contents are cut off and not just written over. The next one, of 0 bytes, must leave
            // the file empty.
            const QString target = store.localFile("longer than the first");
            for (const qsizetype size : {3, 0, 240000, 700001}) {
                QByteArray contents(size, Qt::Uninitialized);
                // The bytes count up from 1 and wrap after 255, so size 3 gives 1, 2, 3. Unlike a
                // run of equal bytes, this shows when a block is lost, doubled or out of place.
                std::iota(contents.begin(), contents.end(), quint8(1));
                // With a blank, it can't go by SCP.
                const Url file = store.write(store.at(u"size %1"_s.arg(size)), contents);
                EXPECT_TRUE(store.manager->fetchContentsAtURL(file, target, &store.error)) << size;
                // Compared inside EXPECT_TRUE so that a failure prints the size and not up to
                // 700001 bytes.
                EXPECT_TRUE(files.contentsOfFile(target) == contents) << size;
            }
            const Url removed = store.write(store.at("removed"), "x");
            if (store.does(Store::RefusesRemoving))
                return;
            store.manager->removeItemAtURL(removed);
            Error error;
            EXPECT_FALSE(store.manager->fetchContentsAtURL(removed, target, &error));
            EXPECT_TRUE(error);
        },
        false},
    {"missing parents are made on demand only",
        [](Store &store) {
            const auto make = [&](const QString &path, bool withParents) {
                return store.manager->createDirectoryAtURL(
                    store.at(path, true), withParents, {}, &store.error);
            };
            // Without being told to make parents, a store must fail here because "x" isn't there,
            // unless it is its habit to make them anyway. The two paths share no folder, so the
            // first call can't help the second.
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
            // No version is given, so this must not replace anything. Either the store puts the
            // new file under a free name, or it fails with the error for an existing file; the old
            // contents stay in both cases.
            const Url other = create({});
            EXPECT_EQ(bool(other), store.does(Store::FindsFreeNames));
            EXPECT_TRUE(other || store.error.is(CocoaErrorDomain, CocoaError::FileWriteFileExists));
            EXPECT_EQ(store.read(file), "old");

            // Counted only now, because the call before may have added a second item under a free
            // name. Replacing must then leave the number as it is, be it 1 or 2.
            const qsizetype count = store.readableNames(store.root).size();
            const QVariantMap attributes = store.manager->attributesOfItemAtURL(file);
            // Giving the version of the existing file is what asks for its replacement. Stores
            // that report no version get "1" instead, so the attribute is there in any case.
            const Url replaced = create({{KTNSFileVersion, attributes.value(KTNSFileVersion, "1")}});
            EXPECT_EQ(bool(replaced), !store.does(Store::RefusesReplacing));
            EXPECT_EQ(store.read(replaced ? replaced : file), replaced ? "new" : "old");
            EXPECT_EQ(store.readableNames(store.root).size(), count);
        },
        false},
    {"copies leave the source, moves take it along",
        [](Store &store) {
            const Url folder = store.makeFolder(store.at("folder", true));
            store.write(folder.appendingPathComponent("inner"), "text");
            const Url file = store.write(store.at("file"), "more");
            // The addresses in from and to are handed to the manager, while source and result are
            // readable paths looked up afterwards, as the addresses may no longer hold once an
            // item has moved.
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
            // Moves come after the copies because they take the sources away. Their own order
            // counts too: the file goes into the folder first, and only then does the folder
            // leave, since the target of the first step lies inside it.
            for (const Step &step :
                {Step{file, folder.appendingPathComponent("moved"), "file", "folder/moved", "more"},
                    Step{folder, store.at("away", true), "folder", "away/inner", "text"}}) {
                const bool moved = store.manager->moveItemAtURL(step.from, step.to, &store.error);
                EXPECT_EQ(moved, !store.does(Store::RefusesMove)) << step.result;
                // A refused move must have done nothing: the result reads as "" because it isn't
                // there, and the source is still in place.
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
            // What remains is "kept" alone, or both items if the store refuses to remove. A store
            // that emptied the folder but kept it would show 2 here after claiming success.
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
            // Works in both directions: a date that was accepted must come back exactly, and one
            // that was refused must not have been set all the same.
            EXPECT_EQ(
                attributes.value(FileAttribute::modificationDate).value<Date>() == Date(500000000), set);
        }},
    {"every operation ends its progress as it ends itself, and tells a missing item from other failures",
        [](Store &store) {
            KTNSFileManager &manager = *store.manager;
            Url file = store.write(store.at("file"), "text");
            const bool hasFolders = !store.does(Store::HasNoFolders);
            // With folders, the parent is missing as well as the item, which must be reported as a
            // missing item too. Stores without folders get a plain name.
            const Url missing = store.at(hasFolders ? "missing/item" : "missing");
            const Url source = Url::fromFilePath(store.localFile("text"));
            const auto attributes =
                QVariantMap{{FileAttribute::modificationDate, QVariant::fromValue(Date())}};
            using Progress = KTNSFileManager::Progress;
            // One row per operation. The run member returns whether it succeeded, and the two
            // masks say which habits change that: refusing makes even the good call fail, while
            // content makes the call on a missing item succeed.
            struct Operation {
                const char *name;
                std::function<bool(const Url &, Error *, const Progress &)> run;
                /// Habits of stores that refuse it, and of those to which nothing is missing.
                unsigned refusing = 0, content = 0;
                bool needsFolders = false;
            };
            // The order matters at the end of the list: move changes the address in file, and
            // remove then deletes that item. Operations that need the file have to stand before
            // remove.
            const std::vector<Operation> operations = {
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
                        // A file can't be listed, so the address of the existing file stands for
                        // the root here.
                        const Url folder = url == file ? store.root : url;
                        return manager.contentsOfDirectoryAtURL(folder, error, nullptr, progress).has_value();
                    },
                    0, Store::ListsMissingFolders, true},
                {"create",
                    [&](const Url &url, Error *error, const Progress &progress) {
                        // What isn't there can't be the source.
                        const Url from = url == file ? source : source.appendingPathExtension("none");
                        return manager.createFileAtURL(store.at("created"), from, {}, error, progress);
                    }},
                {"copy",
                    [&](const Url &url, Error *error, const Progress &progress) {
                        return manager.copyItemAtURL(url, store.at("copy"), error, progress);
                    },
                    Store::RefusesCopy},
                {"set attributes",
                    [&](const Url &url, Error *error, const Progress &progress) {
                        return manager.setAttributes(attributes, url, error, progress);
                    },
                    Store::RefusesAttributes},
                {"size of the store",
                    [&](const Url &url, Error *error, const Progress &progress) {
                        return !manager.attributesOfFileSystemForURL(url, error, progress).isEmpty();
                    },
                    Store::RefusesFileSystem},
                {"move",
                    [&](const Url &url, Error *error, const Progress &progress) {
                        const Url moved =
                            manager.urlForMovingItemAtURL(url, store.at("moved"), error, progress);
                        // The item may have a new address now, and the next operation has to find
                        // it. A failed move leaves the old one in force.
                        if (moved)
                            file = moved;
                        return bool(moved);
                    },
                    Store::RefusesMove},
                {"remove",
                    [&](const Url &url, Error *error, const Progress &progress) {
                        return manager.removeItemAtURL(url, error, progress);
                    },
                    Store::RefusesRemoving},
                {"make a folder",
                    [&](const Url &url, Error *error, const Progress &progress) {
                        // Nothing can be missing about a folder still to be made except its
                        // parent, so the failing run asks for one inside "nowhere". Stores that
                        // make parents succeed at this and are marked so in the row.
                        const Url folder = store.at(url == missing ? "nowhere/folder" : "folder", true);
                        return manager.createDirectoryAtURL(folder, false, {}, error, progress);
                    },
                    0, Store::MakesParents, true},
            };
            for (const Operation &operation : operations) {
                if (operation.needsFolders && !hasFolders)
                    continue;
                for (const Url &url : {missing, Url(file)}) {
                    SCOPED_TRACE(std::string(operation.name) + (url == missing ? " fails" : " succeeds"));
                    const bool isRefused = store.habits & operation.refusing;
                    // For a store with ListsMissingFolders, listing the missing address counts as
                    // not missing, so the checks below expect success. For other operations on
                    // that store the same address still has to fail.
                    const bool isMissing = url == missing && !(store.habits & operation.content);
                    Error error;
                    // Calls bound to fail are first run without any progress, to show that it may
                    // be null. Those expected to succeed run just once, as a second creation or
                    // removal would meet a changed store.
                    if (isMissing) {
                        EXPECT_FALSE(operation.run(url, &error, nullptr));
                        EXPECT_TRUE(isRefused || error.isNoSuchFile())
                            << error.localizedDescription().toStdString();
                        error = {};
                    }
                    const Progress progress = KTNSProgress::progress();
                    // Those who wait for the end go on with what they find then.
                    bool wasComplete = false;
                    Error foundError;
                    // Has to be added before the operation starts. It records the state at the
                    // moment of the call, so the checks below show that the error was already in
                    // place when listeners were told, and not added afterwards.
                    progress->addProgressListeningBlock([&](const Progress &ended) {
                        wasComplete = ended->isComplete();
                        foundError = ended->error();
                    });
                    const bool succeeded = operation.run(url, &error, progress);
                    EXPECT_EQ(succeeded, !isMissing && !isRefused);
                    EXPECT_EQ(bool(error), !succeeded);
                    EXPECT_TRUE(progress->isStopped());
                    EXPECT_EQ(wasComplete, succeeded);
                    EXPECT_EQ(foundError, error);
                    EXPECT_EQ(progress->isComplete(), succeeded);
                    EXPECT_EQ(progress->error(), error);
                }
            }
            const Progress progress = KTNSProgress::progress();
            // The operations above write to errors of their own, so the shared one still is as the
            // setup left it. Here the progress must complete, not fail, although the item is
            // missing.
            EXPECT_FALSE(manager.fileExistsAtURL(missing, &store.error, progress));
            EXPECT_TRUE(progress->isComplete());
            EXPECT_FALSE(store.error) << "that it is missing is an answer";
        },
        false},
    {"no item is left out of a long list",
        [](Store &store) {
            QStringList created;
            const Url source = Url::fromFilePath(store.localFile("x"));
            // Runs up to and including pageSize, so one item more than a page is made. With a page
            // of 100 that is 101 files, and a store that forgets to ask for the second page loses
            // at least one.
            for (int number = 0; number <= store.pageSize; ++number)
                created.append(
                    store.manager
                        ->urlForCreatingFileAtURL(store.at(QString::number(number)), source, {}, &store.error)
                        .lastPathComponent());
            // Raw names are compared with the last components of the returned addresses, since a
            // store may name its items differently from what was asked. Both lists are sorted
            // because listings have no promised order.
            QStringList listed = store.manager->directoryContentsAtURL(store.root);
            created.sort();
            listed.sort();
            EXPECT_EQ(listed, created);
        },
        false},
    {"two items of one name are two items, or the second isn't made",
        [](Store &store) {
            const Url first = store.send(store.at("name"), "first", &store.error);
            // Leaves the case at once, as nothing after it means anything without the first item.
            ASSERT_TRUE(first);
            const Url second = store.send(store.at("name"), "second", &store.error);
            const Url folder =
                store.manager->urlForCreatingDirectoryAtURL(store.at("name", true), false, {}, &store.error);
            EXPECT_TRUE(
                second || folder || store.error.is(CocoaErrorDomain, CocoaError::FileWriteFileExists));
            EXPECT_EQ(store.read(first), "first");
            if (second) {
                EXPECT_NE(second, first);
                EXPECT_EQ(store.read(second), "second");
            }
            // Counts what was reported as made: 1 if both later calls were refused, up to 3 if the
            // store allows equal names. An item made behind a reported failure would break the
            // sum.
            EXPECT_EQ(store.readableNames(store.root).size(), 1 + bool(second) + bool(folder));
        }},
    {"neither a file nor a removal takes a whole folder's place, or the store's",
        [](Store &store) {
            const Url folder = store.makeFolder(store.at("folder", true));
            store.send(folder.appendingPathComponent("inner"), "text", &store.error);
            const Url source = Url::fromFilePath(store.localFile("x"));
            // Asks for replacement outright, so a refusal can't be put down to the item merely
            // existing. Even then a folder must not give way to a file.
            const QVariantMap replacing = {{KTNSFileVersion, "1"}};
            for (const Url &place : {store.at("folder"), store.root}) {
                EXPECT_FALSE(store.manager->createFileAtURL(place, source, replacing, &store.error));
                EXPECT_FALSE(store.manager->createFileAtURL(place, MappedFile("x"), replacing, &store.error));
            }
            EXPECT_FALSE(store.manager->removeItemAtURL(store.root, &store.error));
            EXPECT_THAT(store.readableNames(store.root), UnorderedElementsAre("folder"));
            EXPECT_THAT(store.readableNames(folder), UnorderedElementsAre("inner"));
        }},
    {"a name is kept as it is, or refused",
        [](Store &store) {
            // The folder "a" is there to be fallen into: a store that decodes the slash in "a/b"
            // too early would put a file "b" inside it. It is checked to be empty at the end, and
            // it is why the count starts at 1.
            const Url trap = store.makeFolder(store.at("a", true));
            const QString composed = u"\u304C\u00E9"_s;
            // The character takes 3 bytes in UTF-8, so this is 84 * 3 + 3 = 255 bytes, though just
            // 87 characters. With the added 'd' it becomes 256, and a store that cuts names short
            // would be caught by the listing.
            const QString longest = QString(84, QChar(0x96F2)) + "abc";
            qsizetype count = 1;
            for (const QString &name : {u"a/b"_s, u"a\nb"_s, u" a "_s,
                     composed.normalized(QString::NormalizationForm_D), longest, longest + 'd'}) {
                SCOPED_TRACE(name.toStdString());
                // Built from strings so that the slash is encoded as %2F and stays part of the
                // name; as a path component it could be read as a separator.
                const Url place =
                    Url::fromString(store.root.toString() + percentEncoded(name, UrlCharacters::unreserved));
                store.error = {};
                const Url created = store.send(place, name.toUtf8(), &store.error);
                EXPECT_EQ(bool(created), !store.error);
                const bool isOdd = name.contains('\n') || name == longest;
                // Any store may refuse a slash or the name that is too long. A line break or the
                // 255 bytes may be refused only with the habit for odd names, while the blanks and
                // the decomposed name have to be accepted by all.
                EXPECT_TRUE(created || name.contains('/') || name.size() > longest.size() ||
                            (isOdd && store.does(Store::RefusesOddNames)));
                count += bool(created);
                const QStringList names = store.readableNames(store.root);
                EXPECT_EQ(names.size(), count);
                // Compares the exact characters, so trimmed blanks or a name turned into its
                // composed form count as a failure.
                EXPECT_EQ(names.contains(name), bool(created));
                EXPECT_EQ(store.read(created ? created : place), created ? name.toUtf8() : QByteArray());
                EXPECT_EQ(store.manager->fileExistsAtURL(created ? created : place), bool(created));
            }
            // The file was made under the decomposed name but is looked up by the composed one.
            // Both look the same to people, so the readable path must lead to it either way.
            EXPECT_EQ(
                store.read(store.find(composed)), composed.normalized(QString::NormalizationForm_D).toUtf8());
            EXPECT_TRUE(store.readableNames(trap).isEmpty());
        }},
    {"no folder comes to lie in itself",
        [](Store &store) {
            const Url folder = store.makeFolder(store.at("folder", true));
            const Url inner = store.makeFolder(folder.appendingPathComponent("inner", true));
            store.send(inner.appendingPathComponent("file"), "text", &store.error);
            // Covers a target directly inside the source, one a level deeper, and one below a
            // folder "deep" that doesn't exist. With two sources, each to be copied and moved,
            // that makes 12 refusals, and the listings afterwards show that none left anything
            // behind.
            for (const Url &target : {folder.appendingPathComponent("copy", true),
                     inner.appendingPathComponent("copy", true), inner.appendingPathComponent("deep/copy")}) {
                for (const Url &source : {folder, store.root}) {
                    EXPECT_FALSE(store.manager->copyItemAtURL(source, target, &store.error));
                    EXPECT_FALSE(store.manager->moveItemAtURL(source, target, &store.error));
                }
            }
            EXPECT_THAT(store.readableNames(folder), UnorderedElementsAre("inner"));
            EXPECT_THAT(store.readableNames(inner), UnorderedElementsAre("file"));
        }},
    {"two threads don't disturb each other",
        [](Store &store) {
            constexpr int rounds = 10;
            const Url folder = store.makeFolder(store.at("folder", true));
            const Url shared = store.send(store.at("shared"), "shared", &store.error);
            std::mutex mutex;
            QMap<QString, QByteArray> both;
            const auto work = [&](const QString &who) {
                for (int round = 0; round < rounds; ++round) {
                    // The thread's letter keeps names apart, "a0" from "b0", so nothing in the
                    // folder collides. The files called "both" collide on purpose.
                    const QString name = who + QString::number(round);
                    // Each thread has its own error for each round; the shared one in the store
                    // would be written by both at once.
                    Error error;
                    const Url file = store.send(folder.appendingPathComponent(name), name.toUtf8(), &error);
                    EXPECT_EQ(store.manager->contentsAtURL(file, &error).toByteArray(), name.toUtf8());
                    if (!store.does(Store::RefusesCopy))
                        EXPECT_TRUE(store.manager->copyItemAtURL(
                            shared, folder.appendingPathComponent("copy" + name), &error));
                    EXPECT_TRUE(
                        store.manager->directoryContentsAtURL(folder).contains(file.lastPathComponent()));
                    if (round % 2 && !store.does(Store::RefusesRemoving))
                        EXPECT_TRUE(store.manager->removeItemAtURL(file, &error));
                    EXPECT_FALSE(error) << error.localizedDescription().toStdString();
                    const Url same =
                        store.send(store.at("both" + QString::number(round)), who.toUtf8(), &error);
                    // The lock guards the map alone and is taken after the store was called, so
                    // the calls of the two threads can still overlap.
                    const std::lock_guard lock(mutex);
                    if (same)
                        both.insert(same.path(), who.toUtf8());
                }
            };
            std::thread other(work, "a");
            work("b");
            other.join();
            // Odd rounds remove their file again, 5 of 10 for each thread, which leaves 10 of the
            // 20. With the 20 copies, the folder ends with 30 items in a store that refuses
            // neither.
            const int files = store.does(Store::RefusesRemoving) ? 2 * rounds : rounds;
            const int copies = store.does(Store::RefusesCopy) ? 0 : 2 * rounds;
            EXPECT_EQ(store.readableNames(folder).size(), files + copies);
            // Of two files of one name, none takes the other's place.
            EXPECT_GE(both.size(), rounds);
            // The two others are the folder and the shared file. Equal names give between 10 and
            // 20 files, depending on whether the store lets the second one in.
            EXPECT_EQ(store.readableNames(store.root).size(), both.size() + 2);
            for (const auto &[path, contents] : both.asKeyValueRange())
                EXPECT_EQ(store.read(KT_URLReplacingPath(store.root, path)), contents);
        }},
    {"what is cancelled is whole or leaves nothing",
        [](Store &store) {
            // Cancels as soon as the first part of the work is reported, which puts the
            // cancellation in the middle of a transfer without relying on time. The file of
            // 3000000 bytes gives it something to interrupt.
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
                // Accepts two outcomes, a complete result or an error that says cancelled, and in
                // both the progress must have stopped. Returns whether the operation was cut off.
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
                // Cancelled beforehand, the creation must not go through; cancelled meanwhile, it
                // may still win the race.
                EXPECT_TRUE(isCreationCancelled || !isCancelledBefore);
                expectCancelled([&](Error *error, const auto &progress) {
                    return store.manager->contentsAtURL(file, error, nullptr, progress).toByteArray() ==
                           contents;
                });
                // Expected are "file" and each "other" that was reported as made. One item more is
                // accepted only for a cancellation on the way, and then its contents must be
                // whole.
                const qsizetype found = store.readableNames(store.root).size();
                // A service may have had all of it, and its answer still been on the way.
                if (found == count + 1 && !isCancelledBefore) {
                    EXPECT_EQ(store.read(store.find("other")), contents);
                    continue;
                }
                EXPECT_EQ(found, count);
            }
        },
        false},
    {"no path leaves the store",
        [](Store &store) {
            if (store.outsidePath.isEmpty())
                return;
            KTNSFileManager &manager = *store.manager;
            const Url file = store.write(store.at("file"), "text");
            const Url source = Url::fromFilePath(store.localFile("x"));
            // Joined as a string, so that the path reaches the manager just as the store's
            // description gives it.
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
            // The folder around the outside path is tried as well, since removing it would do the
            // greater harm.
            EXPECT_FALSE(manager.removeItemAtURL(outside.deletingLastPathComponent()));
        }},
    {"readable names lead back to the item",
        [](Store &store) {
            const Url folder = store.makeFolder(store.at("Folder", true));
            const Url file = store.write(folder.appendingPathComponent("File"), "text");
            const Url readable = store.manager->URLWithDisplayNamesForURL(file);
            EXPECT_EQ(readable.lastPathComponent(), "File");
            // Goes from the item's address to the readable one and back. Only the paths are
            // compared, so other parts of the address may differ.
            EXPECT_EQ(store.manager->URLForURLWithDisplayNames(readable, false).path(), file.path());
        }},
    {"the size of the store is known or refused",
        [](Store &store) {
            const QVariantMap attributes =
                store.manager->attributesOfFileSystemForURL(store.root, &store.error);
            EXPECT_EQ(
                attributes.value(KTNSFileSystemSize).toLongLong() > 0, !store.does(Store::RefusesFileSystem));
            // Either attributes or an error, never both and never neither.
            EXPECT_EQ(attributes.isEmpty(), bool(store.error));
        }},
};
} // namespace

// Call this from within a test and give a factory that makes an empty store at each call, as the
// cases count what they find in the root. The factory also runs for cases that are then passed
// over, because the habits are known only once the store is there.
void expectFileManagerContract(const std::function<StoreUnderTest()> &makeStore) {
    for (const Case &one : cases) {
        SCOPED_TRACE(one.name);
        Store store(makeStore());
        if (!one.needsFolders || !store.does(Store::HasNoFolders))
            one.run(store);
    }
}
