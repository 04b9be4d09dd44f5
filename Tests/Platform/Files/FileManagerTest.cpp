#include "Platform/Files/FileManager.h"

#include "Platform/Files/Containers.h"
#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/SystemLog.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/SimulatedDisks.h"

#include <QProcess>
#include <QTemporaryDir>

#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace {
class FileManagerTest : public testing::Test {
protected:
    FileManager &files = FileManager::defaultManager();
    QTemporaryDir folder;
    Error error;

    QString at(const QString &name) const { return folder.filePath(name); }
    void write(const QString &name, const QByteArray &contents) {
        QFile file(at(name)); // Without waiting for the disk.
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.write(contents);
    }
    QByteArray read(const QString &name) { return files.contentsOfFile(at(name)); }
    QStringList names() {
        QStringList result = files.contentsOfFolder(folder.path());
        result.sort();
        return result;
    }
    static bool isSame(const QString &tree, const QString &other) {
        return QProcess::execute("diff", {"-r", "--no-dereference", tree, other}) == 0;
    }
    void makeTree(const QString &name) {
        ASSERT_TRUE(files.createFolder(at(name + "/inner/empty"), true));
        write(name + "/a.m4a", "first");
        write(name + "/inner/b.m4a", QByteArray(300000, 'b'));
        ASSERT_TRUE(files.createSymbolicLink(at(name + "/link"), "/nowhere"));
    }
};

// Whatever call fails, on whatever operation: the old state or the new one, and nothing else in the folder.
TEST_F(FileManagerTest, AnyFailedWriteLeavesTheOldStateWhole) {
    const std::vector<std::pair<const char *, std::function<bool()>>> cases = {
        {"write", [&] { return files.writeFile("new", at("target"), &error); }},
        {"copy", [&] { return files.copyItem(at("tree"), at("copy"), &error); }},
        {"move", [&] { return files.moveItem(at("tree"), at("moved"), &error); }},
        {"copy over", [&] { return files.copyItemReplacing(at("spareTree"), at("tree"), &error); }},
        {"replace file", [&] { return files.replaceItem(at("target"), at("spare"), &error); }},
        {"replace folder", [&] { return files.replaceItem(at("tree"), at("spareTree"), &error); }},
    };
    for (const auto &[name, run] : cases) {
        SCOPED_TRACE(name);
        for (int n = 1;; ++n) {
            for (const QString &item : names())
                files.removeItem(at(item));
            makeTree("tree");
            makeTree("spareTree");
            write("target", "old");
            write("spare", "new");
            const QStringList before = names();
            error = {};
            bool succeeded;
            {
                FailingFileWrites failing(n);
                succeeded = run();
            }
            if (succeeded) {
                EXPECT_GT(n, 1);
                break;
            }
            EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace));
            EXPECT_EQ(names(), before);
            EXPECT_EQ(read("target"), "old");
            EXPECT_TRUE(isSame(at("tree"), at("spareTree")));
        }
    }
}

TEST_F(FileManagerTest, CopiesNothingInVainThatTakesTheLastRoom) {
    constexpr qint64 room = 60 << 20;
    write("small", {});
    write("large", {});
    ASSERT_EQ(::truncate(qPrintable(at("small")), room - (1 << 20)), 0);
    ASSERT_EQ(::truncate(qPrintable(at("large")), room + (1 << 20)), 0);
    QDir().mkdir(at("disk"));
    const SmallDisk disk(at("disk"), room);
    qint64 copied = 0;
    const auto count = [&](qint64 bytes) { return copied = bytes, true; };
    EXPECT_FALSE(files.copyItem(at("large"), at("disk/large"), &error, count));
    EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace));
    EXPECT_LE(copied, room / 2);
    EXPECT_TRUE(files.copyItem(at("small"), at("disk/small"), &error, count));
}

TEST_F(FileManagerTest, CopiesWhereNobodyKnowsThatTheyTakeRoom) {
    struct Disk : FileWrites {
        explicit Disk(fsblkcnt_t blocks)
            : blocks(blocks) {
            replace(this);
        }
        ~Disk() override { withdraw(); }
        int diskStatus(const char *, struct statvfs *status) override {
            *status = {};
            status->f_frsize = 4096;
            status->f_blocks = status->f_bavail = blocks;
            return 0;
        }
        const fsblkcnt_t blocks;
    };
    write("large", {});
    ASSERT_EQ(::truncate(qPrintable(at("large")), 60 << 20), 0);
    // One that doesn't tell how large it is, and one where copies share what they hold.
    for (const fsblkcnt_t blocks : {0, 10}) {
        const Disk disk(blocks);
        EXPECT_TRUE(files.copyItem(at("large"), at(u"copy %1"_s.arg(blocks)), &error)) << blocks;
    }
}

TEST_F(FileManagerTest, CopiesAndMovesFoldersWhole) {
    makeTree("tree");
    const Date date(123456789.5);
    ASSERT_TRUE(files.setAttributes(
        {{FileAttribute::modificationDate, QVariant::fromValue(date)},
            {FileAttribute::creationDate, QVariant::fromValue(date)}, {FileAttribute::permissions, 0640}},
        at("tree/a.m4a"), &error));
    qint64 copied = 0;
    ASSERT_TRUE(
        files.copyItem(at("tree"), at("copy"), &error, [&](qint64 bytes) { return copied = bytes, true; }));
    EXPECT_EQ(copied, 300005);
    EXPECT_TRUE(isSame(at("tree"), at("copy")));
    const QVariantMap attributes = files.attributesOfItem(at("copy/a.m4a"));
    EXPECT_EQ(attributes[FileAttribute::modificationDate].value<Date>(), date);
    EXPECT_EQ(attributes[FileAttribute::creationDate].value<Date>(), date);
    EXPECT_EQ(attributes[FileAttribute::permissions], 0640);

    EXPECT_FALSE(files.copyItem(at("tree"), at("copy"), &error));
    EXPECT_EQ(error.code(), CocoaError::FileWriteFileExists);
    EXPECT_FALSE(files.moveItem(at("tree"), at("copy"), &error));
    EXPECT_EQ(error.code(), CocoaError::FileWriteFileExists);
    EXPECT_FALSE(files.copyItem(at("tree"), at("tree/inner/self"), &error));
    EXPECT_FALSE(files.copyItem(at("tree"), at("cancelled"), &error, [](qint64) { return false; }));
    EXPECT_TRUE(error.isCancelled());
    EXPECT_EQ(names(), (QStringList{"copy", "tree"}));
}

TEST_F(FileManagerTest, MovesBetweenFileSystems) {
    char name[] = "/dev/shm/sonvera-test-XXXXXX";
    ASSERT_NE(::mkdtemp(name), nullptr);
    const QString away = QString::fromUtf8(name) + "/tree";
    makeTree("tree");
    makeTree("same");
    EXPECT_TRUE(files.moveItem(at("tree"), away, &error));
    EXPECT_FALSE(files.fileExists(at("tree")));
    EXPECT_TRUE(isSame(at("same"), away));
    write("same/a.m4a", "older");
    EXPECT_TRUE(files.replaceItem(at("same"), away, &error));
    EXPECT_EQ(read("same/a.m4a"), "first");
    EXPECT_EQ(files.contentsOfFolder(QString::fromUtf8(name)), QStringList());
    ::rmdir(name);
}

TEST_F(FileManagerTest, FindsNamesInEitherUnicodeForm) {
    const QString composed = u"M\u00e9mo"_s;
    const QString decomposed = u"Me\u0301mo"_s;
    ASSERT_TRUE(files.createFolder(at(decomposed), false));
    EXPECT_TRUE(files.writeFile("1", at(decomposed + "/x")));
    EXPECT_TRUE(files.fileExists(at(composed)));
    EXPECT_TRUE(files.writeFile("2", at(composed + "/x")));
    EXPECT_EQ(names(), QStringList{decomposed});
    EXPECT_EQ(read(decomposed + "/x"), "2");
    // Exact bytes first, where both are there.
    ASSERT_EQ(::mkdir(at(composed).toUtf8().constData(), 0700), 0);
    EXPECT_TRUE(files.writeFile("3", at(composed + "/x")));
    EXPECT_EQ(read(decomposed + "/x"), "2");
    // An item may change the form of its own name.
    ASSERT_TRUE(files.removeItem(at(composed)));
    EXPECT_TRUE(files.moveItem(at(decomposed), at(composed), &error));
    EXPECT_EQ(names(), QStringList{composed});
}

TEST_F(FileManagerTest, ListsOnlyWhatCanBeOpened) {
    write("memo", "1");
    const QByteArray foreign = folder.path().toUtf8() + "/caf\xe9";
    ASSERT_EQ(::mkdir(foreign.constData(), 0700), 0);
    QStringList lines;
    setSystemLogHandler([&](const QString &line) { lines.append(line); });
    EXPECT_EQ(names(), QStringList("memo"));
    EXPECT_EQ(files.subpaths(folder.path()), QStringList("memo"));
    setSystemLogHandler({});
    EXPECT_EQ(lines.size(), 2);
    EXPECT_TRUE(lines.value(0).contains("caf%E9"));
    // A copy of the folder is whole all the same.
    ASSERT_TRUE(files.copyItem(folder.path(), folder.path() + "-copy", &error));
    EXPECT_TRUE(isSame(folder.path(), folder.path() + "-copy"));
    files.removeItem(folder.path() + "-copy");
    files.removeItem(folder.path()); // Its own class can't remove such names.
}

TEST_F(FileManagerTest, NeverShortensAGivenName) {
    const QString name(86, QChar(0x3042));
    EXPECT_FALSE(files.writeFile("x", at(name), &error));
    EXPECT_EQ(error.code(), CocoaError::FileWriteInvalidFileName);
    write("kept", "x");
    EXPECT_FALSE(files.removeItem(at("kept") + QChar(0) + "y"));
    EXPECT_EQ(names(), QStringList{"kept"});

    const QString fitting = fittingFileName(name, " 2", "m4a");
    EXPECT_EQ(fitting, QString(83, QChar(0x3042)) + " 2.m4a");
    write(fitting, "x");
    const QString flag = QString::fromUtf8("\xF0\x9F\x87\xA9\xF0\x9F\x87\xAA");
    EXPECT_EQ(fittingFileName(flag.repeated(32), {}, {}), flag.repeated(31));
    EXPECT_EQ(fittingFileName("a/b" + flag.repeated(32) + ".txt"), "a_b" + flag.repeated(31) + ".txt");
    EXPECT_EQ(fittingFileName("Dr. " + flag.repeated(32)), "Dr. " + flag.repeated(31));
}

TEST_F(FileManagerTest, ReplacedFilesKeepWhatOtherProgramsNoted) {
    write("file", "old");
    const QByteArray path = at("file").toUtf8();
    if (::setxattr(path.constData(), "user.xdg.tags", "work", 4, 0) != 0)
        GTEST_SKIP() << "This file system keeps no attributes";
    const auto tags = [&] {
        return files.attributesOfItem(at("file"))
            .value(FileAttribute::extendedAttributes)
            .toMap()
            .value("xdg.tags");
    };
    ASSERT_TRUE(files.writeFile("new", at("file")));
    EXPECT_EQ(tags(), QByteArray("work"));
    write("spare", "newer");
    ASSERT_TRUE(files.replaceItem(at("file"), at("spare")));
    EXPECT_EQ(tags(), QByteArray("work"));
}

TEST_F(FileManagerTest, WritesThroughLinks) {
    ASSERT_TRUE(files.createFolder(at("inner"), false));
    ASSERT_TRUE(files.createSymbolicLink(at("link"), "inner/link"));
    ASSERT_TRUE(files.createSymbolicLink(at("inner/link"), at("inner/file")));
    ASSERT_TRUE(files.createSymbolicLink(at("loop"), "loop"));
    const auto replace = [&](const QString &name, const QByteArray &contents) {
        write("spare", contents);
        return files.replaceItem(at(name), at("spare"), &error);
    };
    EXPECT_TRUE(replace("link", "made"));
    EXPECT_EQ(read("inner/file"), "made");
    EXPECT_TRUE(files.writeFile("written", at("link"), &error));
    EXPECT_EQ(read("inner/file"), "written");
    EXPECT_TRUE(replace("link", "replaced"));
    EXPECT_EQ(read("inner/file"), "replaced");
    EXPECT_TRUE(setAside(at("link")));
    EXPECT_EQ(read("inner/file.damaged"), "replaced");
    EXPECT_FALSE(files.writeFile("x", at("loop"), &error));
    EXPECT_FALSE(replace("loop", "x"));
    EXPECT_EQ(files.destinationOfSymbolicLink(at("link")), "inner/link");
    EXPECT_EQ(names(), (QStringList{"inner", "link", "loop", "spare"}));
}

TEST_F(FileManagerTest, RemovesLinksButNotWhatTheyPointTo) {
    makeTree("kept");
    ASSERT_TRUE(files.createFolder(at("tree"), false));
    ASSERT_TRUE(files.createSymbolicLink(at("tree/link"), at("kept")));
    EXPECT_EQ(files.subpaths(at("tree")), QStringList{"link"});
    EXPECT_TRUE(files.removeItem(at("tree"), &error));
    EXPECT_EQ(read("kept/a.m4a"), "first");
    EXPECT_FALSE(files.removeItem(at("tree"), &error));
    EXPECT_TRUE(error.isNoSuchFile());
}

TEST_F(FileManagerTest, KeepsPermissionsOfWhatItReplaces) {
    ASSERT_TRUE(files.writeFile("secret", at("key"), &error, {{FileAttribute::permissions, 0600}}));
    write("key", "other");
    write("new", "third");
    ASSERT_TRUE(files.replaceItem(at("key"), at("new"), &error));
    EXPECT_EQ(files.attributesOfItem(at("key"))[FileAttribute::permissions], 0600);
    EXPECT_EQ(read("key"), "third");
}
} // namespace
