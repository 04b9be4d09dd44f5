// Labels: threads
#include "Platform/Files/FileCoordinator.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/DispatchQueue.h"

#include <QTemporaryDir>

#include <future>
#include <thread>

namespace {
class Presenter : public FilePresenter {
public:
    explicit Presenter(const Url &url)
        : m_url(url) {}
    Url presentedItemUrl() const override {
        const std::lock_guard lock(m_mutex);
        return m_url;
    }
    std::shared_ptr<DispatchQueue> presentedItemQueue() const override { return m_queue; }

    void relinquishToWriter(const std::function<void(const Reacquirer &)> &ready) override {
        note("relinquish");
        ready([this] { note("reacquire"); });
    }
    void savePresentedItemChanges(const std::function<void(const Error &)> &done) override {
        note("save");
        done(refusal);
    }
    void accommodatePresentedSubitemDeletion(
        const Url &url, const std::function<void(const Error &)> &done) override {
        note("deleting " + url.lastPathComponent());
        done({});
    }
    void presentedItemDidMove(const Url &url) override {
        {
            const std::lock_guard lock(m_mutex);
            m_url = url;
        }
        note("moved to " + url.lastPathComponent());
    }
    void presentedItemDidChange() override { note("changed"); }
    void presentedSubitemDidAppear(const Url &url) override { note("appeared " + url.lastPathComponent()); }
    void presentedSubitemDidChange(const Url &url) override { note("changed " + url.lastPathComponent()); }
    void presentedSubitemDidMove(const Url &from, const Url &to) override {
        note(from.lastPathComponent() + " to " + to.lastPathComponent());
    }

    /// Waits for the next notice.
    QString next() {
        if (!m_noted.wait(20))
            return u"nothing"_s;
        const std::lock_guard lock(m_mutex);
        return m_notes.takeFirst();
    }

    Error refusal;

private:
    void note(const QString &text) {
        {
            const std::lock_guard lock(m_mutex);
            m_notes.append(text);
        }
        m_noted.signal();
    }

    mutable std::mutex m_mutex;
    Url m_url;
    QStringList m_notes;
    Semaphore m_noted;
    const std::shared_ptr<DispatchQueue> m_queue = DispatchQueue::serial("presenter");
};

class FileCoordinatorTest : public testing::Test {
protected:
    FileManager &files = FileManager::defaultManager();
    QTemporaryDir folder;
    const Url root = Url::fromFilePath(folder.path(), true);
    const Url file = root.appendingPathComponent("memo.m4a");

    /// Asks for the file and answers whether the turn came at once.
    bool isFree(const Url &url, bool writes) {
        const auto ask = [&] {
            FileCoordinator coordinator;
            coordinator.limitWaits(0);
            const auto nothing = [](const Url &) {};
            return writes ? coordinator.write(url, 0, nothing) : coordinator.read(url, 0, nothing);
        };
        // A thread that writes is never kept from what it writes.
        return std::async(std::launch::async, ask).get();
    }
};

TEST_F(FileCoordinatorTest, WritersExcludeEverybodyElse) {
    int value = 0; // The thread sanitizer sees it when two meet here.
    std::atomic<int> readers = 0;
    std::vector<std::thread> threads;
    for (int index = 0; index < 4; ++index) {
        threads.emplace_back([&, index] {
            for (int round = 0; round < 300; ++round) {
                FileCoordinator coordinator;
                if ((round + index) % 3 == 0) {
                    coordinator.write(file, 0, [&](const Url &) {
                        EXPECT_EQ(readers, 0);
                        ++value;
                    });
                } else {
                    coordinator.read(file, 0, [&](const Url &) {
                        ++readers;
                        EXPECT_GE(value, 0);
                        --readers;
                    });
                }
            }
        });
    }
    for (std::thread &thread : threads)
        thread.join();
    EXPECT_EQ(value, 400);
}

TEST_F(FileCoordinatorTest, GrantsWhatDoesNotConflict) {
    const Url other = root.appendingPathComponent("other.m4a");
    FileCoordinator coordinator;
    auto access = coordinator.beginReading(file, 0);
    EXPECT_TRUE(isFree(file, false));
    EXPECT_FALSE(isFree(file, true));
    EXPECT_FALSE(isFree(root, true));
    EXPECT_TRUE(isFree(root, false));
    EXPECT_TRUE(isFree(other, true));
    access = nullptr;
    EXPECT_TRUE(isFree(file, true));

    access = coordinator.beginWriting(root, 0);
    EXPECT_FALSE(isFree(file, false));
    EXPECT_TRUE(isFree(root.deletingLastPathComponent(), false));
    EXPECT_TRUE(FileCoordinator().read(
        file, FileCoordinator::ReadingImmediatelyAvailableMetadataOnly, [](const Url &) {}));
}

TEST_F(FileCoordinatorTest, NeverWaitsForItself) {
    const auto presenter = std::make_shared<Presenter>(Url());
    int depth = 0;
    FileCoordinator first(presenter);
    const auto playing = first.beginReading(file, 0);
    FileCoordinator(presenter).write(file, 0, [&](const Url &) {
        // A coordinator that knows nothing of the presenter, but runs on the thread that writes.
        FileCoordinator().read(file, 0, [&](const Url &) { ++depth; });
    });
    EXPECT_EQ(depth, 1);
}

TEST_F(FileCoordinatorTest, AnAccessOutlivesItsPresenter) {
    alignas(Presenter) std::byte place[sizeof(Presenter)];
    const auto make = [&] {
        return std::shared_ptr<Presenter>(
            new (place) Presenter(Url()), [](Presenter *presenter) { presenter->~Presenter(); });
    };
    auto presenter = make();
    const auto access = FileCoordinator(presenter).beginWriting(file, 0);
    presenter = nullptr;
    presenter = make(); // At the same address.
    FileCoordinator coordinator(presenter);
    coordinator.limitWaits(0);
    EXPECT_FALSE(coordinator.read(file, 0, [](const Url &) {}));
}

TEST_F(FileCoordinatorTest, CancelEndsTheWaiting) {
    FileCoordinator holder;
    const auto access = holder.beginWriting(file, 0);
    FileCoordinator waiting;
    std::thread thread([&] {
        Error error;
        EXPECT_FALSE(waiting.read(
            file, 0, [](const Url &) { ADD_FAILURE(); }, &error));
        EXPECT_TRUE(error.isCancelled());
    });
    waiting.cancel();
    thread.join();
    EXPECT_FALSE(waiting.read(root, 0, [](const Url &) { ADD_FAILURE(); }));
}

TEST_F(FileCoordinatorTest, AccessorGetsThePlaceAfterARename) {
    const Url renamed = root.appendingPathComponent("renamed.m4a");
    Url seen;
    // A reader that comes only after the rename gets the old place; then once more.
    for (int round = 0; round < 500 && seen.path() != renamed.path(); ++round) {
        std::thread reader;
        FileCoordinator writer;
        writer.writeBoth(file, FileCoordinator::WritingForMoving, renamed,
            FileCoordinator::WritingForReplacing, [&](const Url &from, const Url &to) {
                reader = std::thread(
                    [&] { FileCoordinator().read(file, 0, [&](const Url &url) { seen = url; }); });
                std::this_thread::sleep_for(std::chrono::milliseconds(round));
                writer.itemMoved(from, to);
            });
        reader.join();
    }
    EXPECT_EQ(seen.path(), renamed.path());
}

TEST_F(FileCoordinatorTest, PresentersHearWhatOthersDo) {
    files.writeFile("1", file.path());
    const auto list = std::make_shared<Presenter>(root);
    const auto memo = std::make_shared<Presenter>(file);
    FileCoordinator::addPresenter(list);
    FileCoordinator::addPresenter(memo);

    // Without any coordination, as other programs do it.
    files.writeFile("2", file.path());
    EXPECT_EQ(memo->next(), "changed");
    EXPECT_EQ(list->next(), "changed memo.m4a");
    files.createFolder(folder.filePath("sub/deep"), true);
    EXPECT_EQ(list->next(), "appeared sub");
    EXPECT_EQ(list->next(), "appeared deep");
    files.writeFile("3", folder.filePath("sub/deep/new.m4a"));
    EXPECT_EQ(list->next(), "appeared new.m4a");
    files.moveItem(file.path(), folder.filePath("sub/moved.m4a"));
    EXPECT_EQ(memo->next(), "moved to moved.m4a");
    // Told twice if it came while its folder was listed for the first time.
    QString news = list->next();
    if (news == "changed new.m4a")
        news = list->next();
    EXPECT_EQ(news, "memo.m4a to moved.m4a");
    memo->presentedItemQueue()->drain();

    // What one's own coordinator does is no news, but it is for the other one.
    FileCoordinator(list).write(root, 0, [&](const Url &) {
        files.writeFile("4", folder.filePath("sub/moved.m4a"));
        files.writeFile("4", folder.filePath("own.m4a"));
    });
    EXPECT_EQ(memo->next(), "relinquish");
    // The news may come while the other one still writes.
    EXPECT_THAT(
        (QStringList{memo->next(), memo->next()}), testing::UnorderedElementsAre("reacquire", "changed"));
    FileCoordinator(memo).write(memo->presentedItemUrl(), FileCoordinator::WritingForDeleting,
        [&](const Url &url) { files.removeItem(url.path()); });
    EXPECT_EQ(list->next(), "deleting moved.m4a");
    EXPECT_EQ(list->next(), "changed moved.m4a");
    FileCoordinator::removePresenter(list.get());
    FileCoordinator::removePresenter(memo.get());
    EXPECT_TRUE(FileCoordinator::presenters().isEmpty());
}

TEST_F(FileCoordinatorTest, AFolderIsFollowedOnceItIsThere) {
    ASSERT_TRUE(QFile::link(folder.path(), folder.filePath("link")));
    const auto list =
        std::make_shared<Presenter>(Url::fromFilePath(folder.filePath("link/a/b/Documents"), true));
    FileCoordinator::addPresenter(list);
    // It may go again.
    for (int round = 0; round < 2; ++round) {
        files.createFolder(folder.filePath("a/b/Documents"), true);
        // With this notice, its presenter looks what is there by now.
        QString news = list->next();
        for (; news == "changed"; news = list->next())
            files.writeFile("1", folder.filePath("a/b/Documents/memo.m4a"));
        EXPECT_TRUE(news.endsWith("memo.m4a")) << qPrintable(news);
        files.removeItem(folder.filePath("a"));
        while (news != "changed" && news != "nothing")
            news = list->next();
        EXPECT_EQ(news, "changed");
    }
    FileCoordinator::removePresenter(list.get());
}

TEST_F(FileCoordinatorTest, PresentersSaveBeforeOthersRead) {
    const auto memo = std::make_shared<Presenter>(file);
    FileCoordinator::addPresenter(memo);
    bool wasRead = false;
    EXPECT_TRUE(FileCoordinator().read(file, 0, [&](const Url &) { wasRead = memo->next() == "save"; }));
    EXPECT_TRUE(wasRead);
    FileCoordinator().write(file,
        FileCoordinator::WritingForMerging | FileCoordinator::WritingContentIndependentMetadataOnly,
        [&](const Url &) { EXPECT_FALSE(isFree(file, false)); });
    EXPECT_EQ(memo->next(), "save"); // Asked for by the probe alone.
    memo->presentedItemQueue()->drain();
    memo->refusal = Error::cocoa(CocoaError::FileWriteOutOfSpace);
    Error error;
    EXPECT_FALSE(FileCoordinator().read(
        file, 0, [&](const Url &) { ADD_FAILURE(); }, &error));
    EXPECT_EQ(error, memo->refusal);
    FileCoordinator::removePresenter(memo.get());
}
} // namespace
