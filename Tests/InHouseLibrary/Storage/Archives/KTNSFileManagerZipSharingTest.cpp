// Labels: threads
#include "InHouseLibrary/Storage/Archives/KTNSFileManagerZip.h"
#include "Quillar/Quillar.h"
#include "Tests/Quillar/ZipFixture.h"

#include <thread>

using KTNSFileManagerZipSharingTest = ZipFixture;

// All threads use one store at once, and each checks its own text after every step. Mixed up
// names, contents or local copies would show as another thread's text.
TEST_F(KTNSFileManagerZipSharingTest, EveryThreadFindsWhatItAdded) {
    registerQuillar();
    const Url archive = Url::fromFilePath(path("a.zip"), false);
    const auto store = KTNSFileManagerZip::managerForArchiveAtURL(archive);
    const Url folder = Url::fromString("zip:///folder/");
    const Url shared = store->urlForCreatingFileAtURL(
        Url::fromString("zip:///shared"), Url::fromFilePath(write("shared", sampleText(9)), false));
    std::vector<std::thread> threads;
    for (int number = 0; number < 4; ++number)
        threads.emplace_back([&, number] {
            // Each thread has its own text, and none has that of the shared file, which is made
            // with 9.
            const QByteArray text = sampleText(number + 1);
            const Url source = Url::fromFilePath(write(QString::number(number), text), false);
            for (int round = 0; round < 10; ++round) {
                // All threads ask for the same name, so the store has to find a free one and take
                // it in one step. The URL it returns is the one to read from.
                const Url created =
                    store->urlForCreatingFileAtURL(folder.appendingPathComponent("memo.txt"), source);
                QString copy;
                EXPECT_EQ(store->contentsAtURL(created, nullptr, &copy).toByteArray(), text);
                EXPECT_EQ(FileManager::defaultManager().contentsOfFile(copy), text);
                EXPECT_TRUE(store->copyItemAtURL(shared, Url::fromString("zip:///copies/memo.txt")));
                EXPECT_TRUE(store->directoryContentsAtURL(folder).contains(created.lastPathComponent()));
            }
        });
    for (std::thread &thread : threads)
        thread.join();
    // A new store counts what is there: 4 threads with 10 rounds each make 40 files. The shared
    // file and its copies lie outside this folder.
    EXPECT_EQ(KTNSFileManagerZip::managerForArchiveAtURL(archive)->directoryContentsAtURL(folder).size(), 40);
}
