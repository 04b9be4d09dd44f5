// Labels: threads
#include "InHouseLibrary/Foundation/Addresses/KTNSURL.h"

#include "Platform/Kernel/DispatchQueue.h"

#include <QTemporaryDir>

#include <thread>

namespace {
class KTNSURLTest : public testing::Test {
protected:
    QTemporaryDir folder;
    const Url file = Url::fromFilePath(folder.filePath("memo.m4a"), false);
};

TEST_F(KTNSURLTest, LastCopyEndsTheCoordinationOnAnyThread) {
    std::atomic<int> ended = 0;
    for (int round = 0; round < 50; ++round) {
        Url url = KTNSURL::coordinateReadingWritingURLForURL(file);
        ASSERT_EQ(url, file);
        KTNSURL::of(url)->addCoordinationEndedBlock([&](const Url &) { ++ended; });
        EXPECT_EQ(KTNSURL::allURLs(), QList<Url>{file});
        // Waits until the other thread has let the file go.
        std::thread other([copy = std::exchange(url, {})]() mutable { copy = {}; });
        EXPECT_TRUE(KTNSURL::coordinateWritingURLForURL(file));
        other.join();
    }
    EXPECT_EQ(ended, 50);
    EXPECT_TRUE(KTNSURL::allURLs().isEmpty());
}

TEST_F(KTNSURLTest, WritingEndsOnesOwnReading) {
    const Url reading = KTNSURL::coordinateReadingURLForURL(file);
    int ended = 0;
    KTNSURL::of(reading)->addCoordinationEndedBlock([&](const Url &) { ++ended; });
    const auto removed = KTNSURL::of(reading)->addCoordinationEndedBlock([&](const Url &) { ADD_FAILURE(); });
    KTNSURL::of(reading)->removeCoordinationEndedBlock(removed);
    EXPECT_EQ(KTNSURL::of(KTNSURL::coordinateReadingURLForURL(reading)), KTNSURL::of(reading));

    const Url writing = KTNSURL::coordinateReadingWritingURLForURL(reading);
    EXPECT_EQ(ended, 1);
    EXPECT_EQ(KTNSURL::of(reading)->coordinationType(), KTNSURL::None);
    EXPECT_EQ(KTNSURL::of(KTNSURL::coordinateReadingURLForURL(writing)), KTNSURL::of(writing));

    KTNSURL::relinquishAllCoordinatedURLs();
    KT_relinquishCoordinatedURL(writing);
    KTNSURL::of(writing)->addCoordinationEndedBlock([&](const Url &) { ++ended; });
    EXPECT_EQ(ended, 2);
}

TEST_F(KTNSURLTest, ReportsARefusal) {
    class Presenter : public FilePresenter {
    public:
        explicit Presenter(const Url &url)
            : m_url(url) {}
        Url presentedItemUrl() const override { return m_url; }
        std::shared_ptr<DispatchQueue> presentedItemQueue() const override { return DispatchQueue::global(); }
        void savePresentedItemChanges(const std::function<void(const Error &)> &done) override {
            done(Error::cocoa(CocoaError::FileLocking));
        }

    private:
        const Url m_url;
    };
    const auto presenter = std::make_shared<Presenter>(file);
    FileCoordinator::addPresenter(presenter);
    Error error;
    EXPECT_FALSE(
        KTNSURL::coordinateReadingURLForURL(file, nullptr, {}, [&](const Error &given) { error = given; }));
    EXPECT_EQ(error.code(), CocoaError::FileLocking);
    FileCoordinator::removePresenter(presenter.get());
}
} // namespace
