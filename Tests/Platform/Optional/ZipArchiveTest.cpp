#include "Platform/Optional/ZipArchive.h"

#include "Quillar/Quillar.h"
#include "Tests/Quillar/ZipFixture.h"

using ZipArchiveTest = ZipFixture;

TEST_F(ZipArchiveTest, IsThereOnceTheLibraryIsRegistered) {
    EXPECT_FALSE(ZipArchive::archiveWithArchivePath(path("a.zip")));
    EXPECT_FALSE(ZipEntry::newEntry());
    registerQuillar();
    EXPECT_TRUE(ZipEntry::newEntry());

    const auto archive = ZipArchive::archiveWithArchivePath(path("a.zip"), "geheim");
    ASSERT_TRUE(archive);
    EXPECT_EQ(archive->deflateFile(write("a.txt", "text"), "a.txt", true, {}, ZipArchive::AESEncryption),
        ZipArchive::Done);
    const auto entries = ZipArchive::archiveWithArchivePath(path("a.zip"))->entries();
    ASSERT_EQ(entries.size(), 1);
    EXPECT_EQ(entries[0]->encryptionType(), ZipArchive::AESEncryption);
    EXPECT_EQ(entries[0]->encryptionMethod(), 3u);
    EXPECT_EQ(entries[0]->uncompressedSize(), 4u);
    EXPECT_FALSE(ZipArchive::archiveWithArchivePath(path("a.txt")));
}
