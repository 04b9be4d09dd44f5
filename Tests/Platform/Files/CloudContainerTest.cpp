// Labels: threads
#include "Platform/Files/FileCoordinator.h"
#include "Platform/Files/MetadataQuery.h"
#include "Platform/Files/TypeRegistry.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Tests/Support/SimulatedCloud.h"

#include "Platform/Files/FileManager.h"

namespace {
class CloudContainerTest : public testing::Test {
protected:
    FileManager &files = FileManager::defaultManager();
    CloudForTest cloud;
    QTemporaryDir folder;
    Error error;
};

TEST_F(CloudContainerTest, IsAnyFolderWhileThatIsThere) {
    const Url place = Url::fromFilePath(folder.filePath("cloud"), true);
    const auto container = make<CloudContainer>(place);
    EXPECT_TRUE(container->identityToken().isNull());
    EXPECT_FALSE(container->documentsURL());
    files.createFolder(place.path(), false);
    EXPECT_EQ(container->containerURL(), place);
    EXPECT_FALSE(container->containerURL("other"));
    EXPECT_TRUE(container->isUbiquitous(place.appendingPathComponent("file")));
    EXPECT_FALSE(container->isUbiquitous(Url::fromFilePath(folder.filePath("cloud2"), true)));
}

TEST_F(CloudContainerTest, TakesFilesInAndGivesThemBackWhole) {
    const Url local = Url::fromFilePath(folder.filePath("memo"), false);
    const Url inside = cloud->documentsURL().appendingPathComponent("memo");
    files.writeFile("text", local.path());
    EXPECT_TRUE(cloud->setUbiquitous(true, local, inside, &error));
    EXPECT_FALSE(files.fileExists(local.path()));
    cloud->evict(inside);
    cloud->isFast = true;
    EXPECT_TRUE(cloud->setUbiquitous(false, inside, local, &error));
    EXPECT_EQ(files.contentsOfFile(local.path()), "text");
    EXPECT_FALSE(files.fileExists(inside.path()));

    const Url pictures = cloud->documentsURL().appendingPathComponent("Images", true);
    files.createFolder(pictures.path(), false);
    cloud->save("Images/1", "picture");
    EXPECT_TRUE(cloud->setUbiquitous(false, pictures, Url::fromFilePath(folder.filePath("Images")), &error));
    EXPECT_EQ(files.contentsOfFile(folder.filePath("Images/1")), "picture");

    files.writeFile("other", inside.path());
    EXPECT_FALSE(cloud->setUbiquitous(true, local, inside, &error));
    EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteFileExists));
    EXPECT_EQ(files.contentsOfFile(inside.path()), "other");
}

TEST_F(CloudContainerTest, BringsContentToWhoNeedsIt) {
    using Coordinator = FileCoordinator;
    const Url file = cloud->save("memo", "text");
    const auto noContent = [](const Url &) {};
    Coordinator coordinator;
    EXPECT_TRUE(coordinator.read(file, Coordinator::ReadingImmediatelyAvailableMetadataOnly, noContent));
    for (const unsigned options : {Coordinator::WritingForDeleting, Coordinator::WritingForMoving,
             Coordinator::WritingForReplacing, Coordinator::WritingContentIndependentMetadataOnly})
        EXPECT_TRUE(coordinator.write(file, options, noContent));
    EXPECT_FALSE(cloud->asked.wait(0));

    cloud->isFast = true;
    const auto check = [&](const Url &place) { EXPECT_EQ(files.contentsOfFile(place.path()), "text"); };
    EXPECT_TRUE(coordinator.write(file, 0, check));
    cloud->evict(file);
    EXPECT_TRUE(coordinator.read(file, 0, check));
    cloud->evict(file);
    check(coordinator.beginReading(file, 0)->url());
}

TEST_F(CloudContainerTest, ReadersWaitWhileContentComes) {
    const Url file = cloud->save("memo", "text");
    QByteArray read;
    std::thread reader([&] {
        FileCoordinator().read(file, 0, [&](const Url &place) { read = files.contentsOfFile(place.path()); });
    });
    cloud->asked.wait();
    cloud->setDownload(file, {});
    reader.join();
    EXPECT_EQ(read, "text");
}

TEST_F(CloudContainerTest, TellsOfVersionsSavedElsewhere) {
    class Presenter : public FilePresenter {
    public:
        explicit Presenter(const Url &url)
            : m_url(url) {}
        Url presentedItemUrl() const override { return m_url; }
        std::shared_ptr<DispatchQueue> presentedItemQueue() const override { return DispatchQueue::main(); }
        void presentedItemDidGainVersion(const Url &version) override { versions.append(version); }
        void presentedSubitemDidGainVersion(const Url &item, const Url &version) override {
            items.append(item);
            versions.append(version);
        }
        QList<Url> items, versions;

    private:
        const Url m_url;
    };
    const Url file = cloud->documentsURL().appendingPathComponent("memo");
    files.writeFile("mine", file.path());
    const auto ofFile = std::make_shared<Presenter>(file);
    const auto ofFolder = std::make_shared<Presenter>(cloud->documentsURL());
    FileCoordinator::addPresenter(ofFile);
    FileCoordinator::addPresenter(ofFolder);
    const Url version = cloud->saveConflict(file, "theirs");
    MainLoop::shared().runPending();
    EXPECT_EQ(ofFile->versions, QList{version});
    EXPECT_EQ(ofFolder->versions, QList{version});
    EXPECT_EQ(ofFolder->items, QList{file});
    EXPECT_EQ(cloud->unresolvedConflictVersions(file), QList{version});
}

TEST_F(CloudContainerTest, AnswersQueriesAndKeepsThemUpToDate) {
    MainLoop &loop = MainLoop::shared();
    loop.useManualClock();
    const Url first = cloud->save("b.m4a", "12");
    cloud->save("a.m4a", "1");
    cloud->save(".c.m4a", "1");
    cloud->save("d.txt", "1");
    const auto query = make<MetadataQuery>();
    query->setPredicate(Predicate::comparison(
        NSMetadataItemContentTypeTreeKey, Predicate::Operator::Contains, TypeIdentifier::audio));
    query->setNotificationBatchingInterval(2);
    int gathered = 0, updated = 0;
    NotificationCenter &center = NotificationCenter::defaultCenter();
    const auto gathering = center.addObserver(
        NSMetadataQueryDidFinishGatheringNotification, [&](const Notification &) { ++gathered; }, query);
    const auto updating = center.addObserver(
        NSMetadataQueryDidUpdateNotification, [&](const Notification &) { ++updated; }, query);
    const auto percentOfFirst = [&] {
        for (const auto &item : query->results())
            if (item->valueForAttribute(NSMetadataItemFSNameKey) == "b.m4a")
                return item->valueForAttribute(NSMetadataUbiquitousItemPercentDownloadedKey);
        return QVariant();
    };
    ASSERT_TRUE(query->start());
    EXPECT_FALSE(query->start());
    EXPECT_TRUE(loop.runUntil([&] { return gathered == 1; }, 60));
    EXPECT_EQ(query->results().size(), 2);

    cloud->setDownload(first, {.isDone = false, .percent = 10});
    loop.advance(1);
    cloud->setDownload(first, {.isDone = false, .percent = 20});
    EXPECT_EQ(updated, 0);
    loop.advance(1);
    EXPECT_TRUE(loop.runUntil([&] { return updated == 1; }, 60));
    EXPECT_EQ(percentOfFirst(), 20);

    // What happens while updates are disabled is told afterwards.
    query->disableUpdates();
    cloud->setDownload(first, {.isDone = false, .percent = 30});
    loop.advance(2);
    DispatchQueue::global()->drain();
    loop.runPending();
    EXPECT_EQ(percentOfFirst(), 20);
    query->enableUpdates();
    loop.advance(2);
    EXPECT_TRUE(loop.runUntil([&] { return updated == 2; }, 60));
    EXPECT_EQ(percentOfFirst(), 30);
    query->stop();
    loop.useSystemClock();
}
} // namespace
