#include "Quillar/QLDataArchive.h"

#include "Tests/Quillar/ZipFixture.h"

using QLDataArchiveTest = ZipFixture;
using Result = ZipArchive::Result;

TEST_F(QLDataArchiveTest, GoesToDiskAndBack) {
    write("memo/sub/note.txt", sampleText(30000));
    ASSERT_TRUE(QFile::link("sub/note.txt", path("memo/link")));
    const auto made = make<QLDataArchive>();
    ASSERT_EQ(made->deflateFilesRelativeToPath({path("memo")}, m_folder.path(), false), Result::Done);
    ASSERT_EQ(made->deflateData("bare", "bare.txt"), Result::Done);
    EXPECT_EQ(made->deflateData("bare", {}), Result::Failed);
    write("a.zip", made->data());
    run("7z", {"t", "a.zip"});

    const auto contents = make<QLDataArchive>();
    ASSERT_EQ(contents->deflateDirectoryRelativeToPath(path("memo"), path("memo"), false), Result::Done);
    EXPECT_EQ(contents->centralDirectory().size(), 3u);

    const auto onDisk = open("a.zip");
    ASSERT_TRUE(onDisk);
    EXPECT_TRUE(entry(onDisk, "memo/sub/")->isDirectory());
    EXPECT_EQ(entry(onDisk, "bare.txt")->externalFileAttributes(), 0u);

    const auto inMemory = QLDataArchive::archiveWithArchivePath(path("a.zip"));
    ASSERT_TRUE(inMemory);
    ASSERT_TRUE(QDir(m_folder.path()).mkpath("target/memo"));
    ASSERT_EQ(inMemory->inflateInFolder(path("target"), {}, false), Result::Done);
    run("diff", {"-r", "--no-dereference", "memo", "target/memo 2"});
    EXPECT_EQ(read("target/bare.txt"), "bare");
    EXPECT_EQ(inMemory->inflatedFiles().size(), 5);
}

TEST_F(QLDataArchiveTest, ALinkCannotTakeThePlaceOfTheFolder) {
    const auto made = make<QLDataArchive>();
    made->deflateData("../outside", ".", {{FileAttribute::type, FileAttribute::typeSymbolicLink}});
    made->deflateData("x", "file");
    QDir(m_folder.path()).mkpath("outside");
    QDir(m_folder.path()).mkpath("target");
    EXPECT_EQ(made->inflateInFolder(path("target"), {}, false), Result::Failed);
    EXPECT_FALSE(QFile::exists(path("outside/file")));
}

TEST_F(QLDataArchiveTest, ADamagedEntryFailsAll) {
    const auto made = make<QLDataArchive>();
    made->deflateData(sampleText(100), "a.txt");
    QByteArray damaged = made->data();
    damaged[60] = char(damaged[60] ^ 0x10);
    EXPECT_EQ(QLDataArchive::archiveWithArchiveData(damaged)->inflateAll(), Result::Failed);
    EXPECT_EQ(make<QLDataArchive>()->inflateInFolder(path("missing"), {}, false), Result::Done);
    EXPECT_FALSE(QLDataArchive::archiveWithArchiveData("no archive"));
}
