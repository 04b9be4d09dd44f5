// Labels: threads
#include "InHouseLibrary/Storage/Local/KTNSFileManagerUbiquitous.h"

#include "InHouseLibrary/Accounts/KTACAccountTypeSecurityScopedURL.h"
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Foundation/Values/DictionaryExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerSecurityScopedURL.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"
#include "Platform/Files/MetadataItem.h"
#include "Platform/Files/TypeRegistry.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/PlatformProgress.h"
#include "Platform/Kernel/Predicate.h"
#include "Tests/Support/FileManagerContract.h"
#include "Tests/Support/SimulatedCloud.h"

namespace {
/// The service URL of an account for a folder that the user picked.
Url pickedFolder(const QString &path) {
    const Url folder = Url::fromFilePath(path, true);
    // The address takes the place of the host, and the account's parameters, with the folder in
    // "u", go in as the password.
    const QString bookmark = KTACAccountTypeSecurityScopedURL::serverAddressForFolder(folder);
    const QString credential = KT_parameterString({{"ktacaccount", "1"}, {"u", folder.toString()}});
    return KT_URLSettingUser(Url::fromString("ssurl://" + bookmark + '/'), "name", credential);
}

// Gives each test a simulated cloud of its own and a store based on its documents folder. Paths
// from at() are therefore relative to that folder, while cloud->documentsURL() leads to the same
// files on disk.
class KTNSFileManagerUbiquitousTest : public testing::Test {
protected:
    KTNSFileManagerUbiquitousTest() { store->setBaseURL(cloud->documentsURL()); }

    Url at(const QString &path) const {
        return Url::fromString("ubiquitous:///").appendingPathComponent(path);
    }

    FileManager &files = FileManager::defaultManager();
    CloudForTest cloud;
    const std::shared_ptr<KTNSFileManagerUbiquitous> store = make<KTNSFileManagerUbiquitous>();
    Error error;
};

TEST_F(KTNSFileManagerUbiquitousTest, KeepsTheContractInTheCloudAndInPickedFolders) {
    int count = 0;
    const QString documents = cloud->documentsURL().path();
    files.writeFile("secret", documents + "/outside");
    // Each store under test gets an empty folder beside "outside". The count runs on through both
    // contracts, so no folder is used twice.
    const auto newFolder = [&] {
        const QString folder = documents + '/' + QString::number(++count);
        EXPECT_TRUE(files.createFolder(folder, false));
        return folder;
    };
    expectFileManagerContract([&] {
        // The one store is given a new base each time, which has to take effect on a manager
        // already in use.
        store->setBaseURL(Url::fromFilePath(newFolder(), true));
        return StoreUnderTest{store, at({}), 0, "x/%2E%2E/../outside"};
    });
    // Ordinary folders need nobody to be signed in.
    CloudContainer::setShared(nullptr);
    expectFileManagerContract([&] {
        return StoreUnderTest{KTNSFileManagerSecurityScopedURL::defaultManager(), pickedFolder(newFolder()),
            0, "x/%2E%2E/../outside"};
    });
    EXPECT_EQ(files.contentsOfFile(documents + "/outside"), "secret");
    // One folder per store from both runs, plus "outside".
    EXPECT_EQ(files.contentsOfFolder(documents).size(), count + 1);
    // The container is still unset here, so the cloud store has to fail with an error instead of
    // showing an empty folder.
    EXPECT_FALSE(store->contentsOfDirectoryAtURL(at({}), &error));
    EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::UbiquityServerNotAvailable));
}

TEST_F(KTNSFileManagerUbiquitousTest, KnowsFilesThatAreElsewhere) {
    QTemporaryDir outside;
    files.createFolder(cloud->documentsURL().path() + "/folder", false);
    // Its name begins with that of the other folder, so a search by mere prefix would list "other"
    // in "folder" as well.
    files.createFolder(cloud->documentsURL().path() + "/folder2", false);
    cloud->save("folder/away.m4a", "12345");
    files.writeFile("123", cloud->documentsURL().path() + "/folder/here.m4a");
    cloud->save("folder2/other", {});
    // The same folder by way of the container's identifier.
    const auto whole = make<KTNSFileManagerUbiquitous>();
    // The host names the container, and the base is its root. Paths then have to begin with
    // "Documents".
    whole->setBaseURL(Url::fromString("ubiquitous://iCloud.com.vexmora.Sonvera2/"));
    // An account's manager, whose URLs alone tell where.
    const auto plain = make<KTNSFileManagerUbiquitous>();
    for (const auto &[manager, folder] :
        {std::pair(store, at("folder")), {whole, at("Documents/folder")}, {plain, at("Documents/folder")}}) {
        KTNSFileManager::AttributesList items;
        // Names from the disk and names known to the cloud must come as one list, each once.
        const QStringList names =
            manager->contentsOfDirectoryAtURL(folder, &error, &items).value_or(QStringList());
        ASSERT_THAT(names, testing::UnorderedElementsAre("away.m4a", "here.m4a"));
        // Attributes stand at the same index as the names, whose order isn't fixed.
        const QVariantMap away = items.at(names.indexOf("away.m4a"));
        EXPECT_EQ(away.value(KTNSFileName), "away.m4a");
        EXPECT_EQ(away.value(FileAttribute::size), 5);
        const Url item = folder.appendingPathComponent("away.m4a");
        EXPECT_TRUE(manager->fileExistsAtURL(item));
        EXPECT_EQ(manager->attributesOfItemAtURL(item).value(FileAttribute::size), 5);
        // Without a version, creating must not replace a file, even one that is still elsewhere
        // and has no contents on this disk.
        EXPECT_FALSE(manager->createFileAtURL(item, Url::fromFilePath("/etc/hostname")));
    }
    // With a version among the attributes, the same call replaces the file, and without fetching
    // the old contents first.
    EXPECT_TRUE(store->createFileAtURL(at("folder2/other"), MappedFile("new"), {{KTNSFileVersion, "1"}}));
    EXPECT_EQ(store->contentsAtURL(at("folder2/other")).toByteArray(), "new");
    EXPECT_FALSE(cloud->asked.wait(0)) << "none of this needs the content";
    EXPECT_FALSE(store->ubiquitousURLForURL({}));
    // An empty identity means that nobody is signed in, so even a valid path leads nowhere.
    cloud->signIn({});
    EXPECT_FALSE(whole->ubiquitousURLForURL(at("Documents")));
    // A manager without a base must not take the path as one on the device.
    EXPECT_FALSE(plain->createFileAtURL(at(outside.filePath("file")), MappedFile("x")));
    EXPECT_FALSE(files.fileExists(outside.filePath("file"))) << "no account reaches the whole device";
}

TEST_F(KTNSFileManagerUbiquitousTest, ReadsAFileOnceItHasCome) {
    const Url file = cloud->save("memo.m4a", QByteArray(1000, 'x'));
    const Error offline = Error::url(UrlError::NotConnectedToInternet);
    // "done" has to be last, since the file is there afterwards and reading it would no longer
    // wait.
    for (const char *end : {"cancelled", "failed", "done"}) {
        SCOPED_TRACE(end);
        const auto progress = KTNSProgress::progress();
        progress->setCancelable(true);
        MappedFile contents;
        error = {};
        // Reading blocks until the file has come, so it needs a thread of its own while this one
        // runs the main loop and plays the cloud.
        std::thread reader(
            [&] { contents = store->contentsAtURL(at("memo.m4a"), &error, nullptr, progress); });
        // Waits for the request, so that the states set below meet a reader that is already
        // waiting.
        cloud->asked.wait();
        EXPECT_TRUE(progress->isCancelable());
        cloud->setDownload(file, {.isDone = false, .isRunning = true, .percent = 40});
        // 40 percent arrives as 0.4, and by way of the main loop, which has to run for it.
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return progress->currentProgress() == 0.4f; }, 60));
        EXPECT_FALSE(progress->isStopped());
        // Compares text; two plain character pointers would be compared by address.
        if (end == std::string("cancelled"))
            progress->cancel();
        else if (end == std::string("failed"))
            cloud->setDownload(file, {.isDone = false, .error = offline});
        else
            cloud->setDownload(file, {});
        // The thread writes contents and error, so they may be read only after this.
        reader.join();
        EXPECT_TRUE(progress->isStopped());
        EXPECT_EQ(progress->error(), error);
        EXPECT_EQ(progress->isComplete(), !error);
        // A read that was cancelled or failed gives nothing, not a part of the file.
        EXPECT_EQ(contents.size(), error ? 0 : 1000);
        EXPECT_EQ(error.isCancelled(), end == std::string("cancelled"));
        EXPECT_EQ(error == offline, end == std::string("failed"));
    }
}

TEST_F(KTNSFileManagerUbiquitousTest, TakesContentAlong) {
    // Downloads now finish by themselves, so the calls below can wait for them on this thread.
    cloud->isFast = true;
    const QString documents = cloud->documentsURL().path();
    files.createFolder(documents + "/folder/inner", true);
    cloud->save("folder/inner/memo", "text");
    // The file lies two levels down and isn't on disk, so copying has to fetch what is inside
    // folders too.
    EXPECT_TRUE(store->copyItemAtURL(at("folder"), at("copy"), &error));
    EXPECT_EQ(files.contentsOfFile(documents + "/copy/inner/memo"), "text");

    const Url uploaded =
        KTNSURLSessionRestorationManager::temporaryCopyOfItemAtURL(cloud->save("sent", "text"));
    EXPECT_EQ(files.contentsOfFile(uploaded.path()), "text");

    // Within the cloud, a move needs none.
    cloud->isFast = false;
    // With slow downloads, a move that asked for the contents would hang here.
    const Url away = cloud->save("away", "text");
    EXPECT_TRUE(store->moveItemAtURL(at("away"), at("moved"), &error));
    EXPECT_FALSE(cloud->isDownloadedAndCurrent(cloud->documentsURL().appendingPathComponent("moved")));
    files.createFolder(documents + "/leaving", false);
    // Fills the folder for the moves below with a file whose contents are still elsewhere.
    EXPECT_TRUE(store->moveItemAtURL(at("moved"), at("leaving/memo"), &error));

    // Out of it, all of it or nothing.
    QTemporaryDir outside;
    const auto leave = [&](const KTNSFileManager::Progress &progress) {
        return KTNSFileManagerUbiquitous::defaultManager()->moveItemAtURL(
            cloud->documentsURL().appendingPathComponent("leaving"),
            Url::fromFilePath(outside.filePath("here")), &error, progress);
    };
    // Takes up earlier requests, or the thread below would cancel before this move has asked for
    // anything.
    while (cloud->asked.wait(0)) {
    }
    const auto progress = KTNSProgress::progress();
    std::thread canceller([&] {
        cloud->asked.wait();
        progress->cancel();
    });
    EXPECT_FALSE(leave(progress));
    canceller.join();
    EXPECT_TRUE(error.isCancelled());
    // A cancelled move must leave the source whole and no half-filled folder at the target.
    EXPECT_TRUE(files.fileExists(documents + "/leaving/memo"));
    EXPECT_FALSE(files.fileExists(outside.filePath("here")));
    cloud->isFast = true;
    EXPECT_TRUE(leave(nullptr));
    EXPECT_EQ(files.contentsOfFile(outside.filePath("here/memo")), "text");
}

TEST_F(KTNSFileManagerUbiquitousTest, PermissionsSurviveTheirWayThroughStores) {
    ASSERT_TRUE(store->createFileAtURL(at("file"), MappedFile("x"), {{FileAttribute::permissions, 0640}}));
    const QVariantMap attributes = store->attributesOfItemAtURL(at("file"));
    // The attribute comes back as a number whose decimal digits are the octal mode: 0640 is 416,
    // but this is 640.
    EXPECT_EQ(attributes.value(FileAttribute::permissions), 640);
    // Hands that number to a store again. Taken as a plain mode, 640 would be 01200, so it has to
    // be turned back into 0640.
    EXPECT_TRUE(store->createFileAtURL(at("other"), MappedFile("x"), attributes));
    EXPECT_TRUE(store->setAttributes(attributes, at("file")));
    for (const char *name : {"/file", "/other"})
        EXPECT_EQ(
            files.attributesOfItem(cloud->documentsURL().path() + name).value(FileAttribute::permissions),
            0640);
}

TEST_F(KTNSFileManagerUbiquitousTest, NamesPlaceholdersAfterTheirFiles) {
    QTemporaryDir folder;
    const auto write = [&](const char *name, const QVariantMap &values) {
        PropertyList::writeFile(values, folder.filePath(name), PropertyList::Format::Binary);
    };
    // The file's real name and size stand inside the placeholder, and the listing has to show
    // these instead of the placeholder's own.
    write(".a.icloud", {{"NSURLNameKey", "Memo.m4a"}, {"NSURLFileSizeKey", 70},
                           {"NSURLFileResourceTypeKey", "NSURLFileResourceTypeRegular"}});
    // A name with a slash would lead out of the folder, so this placeholder keeps the name that it
    // has on disk.
    write(".b.icloud", {{"NSURLNameKey", "../Memo.m4a"}});
    KTNSFileManager::AttributesList items;
    const QStringList names = KTNSFileManagerSecurityScopedURL::defaultManager()
                                  ->contentsOfDirectoryAtURL(pickedFolder(folder.path()), &error, &items)
                                  .value_or(QStringList());
    ASSERT_THAT(names, testing::UnorderedElementsAre("Memo.m4a", ".b.icloud"));
    const QVariantMap memo = items.at(names.indexOf("Memo.m4a"));
    EXPECT_EQ(memo.value(FileAttribute::size), 70);
    EXPECT_EQ(memo.value(FileAttribute::type), FileAttribute::typeRegular);
}

// Searches below "folder" on a manual clock, so that a timeout takes no real time. Tests wait for
// ended before they look at found or error, which the handlers fill.
class SearchTest : public KTNSFileManagerUbiquitousTest {
protected:
    SearchTest() { MainLoop::shared().useManualClock(); }
    ~SearchTest() override { MainLoop::shared().useSystemClock(); }

    void start(const Predicate &predicate) {
        progress = store->searchAtURL(
            at("folder"), predicate,
            [this](const Url &url, quint64, bool *) {
                // The URL that is found has to bring its attributes along, so that nobody needs to
                // ask for them again.
                EXPECT_FALSE(KT_fileAttributes(url).isEmpty());
                found.append(url.toString());
            },
            [this](const Error &reason) {
                error = reason;
                // Comes after the error is stored, since a waiting test reads it at once.
                ended.signal();
            });
    }

    QStringList found;
    std::shared_ptr<PlatformProgress> progress;
    Semaphore ended;
};

TEST_F(SearchTest, AsksTheIndex) {
    files.createFolder(cloud->documentsURL().path() + "/folder/inner", true);
    cloud->save("folder/inner/Memo 1.m4a", "12345");
    cloud->save("folder/Memo 2.txt", {});
    cloud->save("Memo 3.m4a", {});
    using Operator = Predicate::Operator;
    // Of the three files, "Memo 2.txt" isn't audio and "Memo 3.m4a" lies outside the folder.
    // Ignoring case lets "memo" match "Memo 1".
    start(Predicate::comparison(NSMetadataItemDisplayNameKey, Operator::Contains, "memo", IgnoreCase) &&
          Predicate::comparison(NSMetadataItemContentTypeTreeKey, Operator::Equal, TypeIdentifier::audio));
    ended.wait();
    EXPECT_FALSE(error);
    EXPECT_EQ(found, QStringList{"ubiquitous:///folder/inner/Memo%201.m4a"});
    EXPECT_EQ(cloud->asked.wait(0), false);
}

TEST_F(SearchTest, EndsOnceWhateverHappens) {
    files.createFolder(cloud->documentsURL().path() + "/folder", true);
    cloud->save("folder/memo", {});
    for (const bool cancels : {true, false}) {
        // Holding the index keeps the search from finishing, so only the cancelling or the timeout
        // can end it.
        std::unique_lock hanging(cloud->index);
        // A plain true stands for a predicate that every file meets.
        start(true);
        if (cancels)
            progress->cancel();
        else
            MainLoop::shared().advance(180);
        ended.wait();
        EXPECT_TRUE(cancels ? error.is(CocoaErrorDomain, CocoaError::UserCancelled)
                            : error.is(UrlErrorDomain, UrlError::TimedOut));
        // The held search may go on from here, but must not report anything more.
        hanging.unlock();
    }
    cloud->signIn({});
    start(true);
    ended.wait();
    EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::UbiquityServerNotAvailable));
    EXPECT_TRUE(found.isEmpty());
    // Three searches and three waits: a signal left over would mean that one of them ended twice.
    EXPECT_FALSE(ended.wait(0));
}
} // namespace
