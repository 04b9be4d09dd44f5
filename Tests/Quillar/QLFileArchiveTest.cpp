#include "Quillar/QLFileArchive.h"

#include "Platform/Kernel/MainLoop.h"
#include "Quillar/QLBytes.h"
#include "Quillar/QLDataArchive.h"
#include "Tests/Quillar/ZipFixture.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/Mutations.h"

#include <QDateTime>

#include <random>

#include <sys/stat.h>

using Result = ZipArchive::Result;

class QLFileArchiveTest : public ZipFixture {
protected:
    /// A folder "memo" with one of everything.
    void makeTree() const {
        write("memo/note.txt", sampleText(40000));
        write("memo/Größe é.txt", "accent");
        write("memo/empty", {});
        write("memo/sub/inner.bin", QByteArray(300000, 'x'));
        ASSERT_TRUE(QFile::link("note.txt", path("memo/link")));
        ASSERT_EQ(chmod(path("memo/empty").toUtf8().constData(), 0640), 0);
        ASSERT_TRUE(QDir(m_folder.path()).mkpath("memo/nothing"));
    }

    void expectTree(const QString &folder) const {
        run("diff", {"-r", "--no-dereference", "memo", folder});
        struct stat status;
        ASSERT_EQ(stat(path(folder + "/empty").toUtf8().constData(), &status), 0);
        EXPECT_EQ(status.st_mode & 0777, 0640u);
        // Dates have steps of two seconds.
        const QDateTime date = QFileInfo(path(folder + "/note.txt")).lastModified();
        EXPECT_LE(std::abs(QFileInfo(path("memo/note.txt")).lastModified().secsTo(date)), 2);
    }

    /// An archive with the entries "a.txt" and "b.txt".
    std::shared_ptr<QLFileArchive> makeSmallArchive(
        const QString &name, ZipArchive::EncryptionType type = ZipArchive::NoEncryption) const {
        const auto archive = open(name, type == ZipArchive::NoEncryption ? QString() : "geheim");
        for (const char *entry : {"a.txt", "b.txt"})
            EXPECT_EQ(
                archive->deflateFile(write(entry, sampleText(2)), entry, false, {}, type), Result::Done);
        return archive;
    }

    /// What extracting an entry answers, and the error that its handler hears of.
    std::pair<Result, Error> inflate(const std::shared_ptr<QLFileArchive> &archive,
        const std::shared_ptr<QLCDHeader> &header, const QString &name, const QString &password = {}) const {
        Error last;
        bool isFinished = false;
        const Result result = archive->inflateFile(
            header, path(name), password, [&](quint64, quint64, bool finished, bool &, const Error &error) {
                EXPECT_FALSE(isFinished);
                isFinished = finished;
                last = error;
            });
        EXPECT_TRUE(isFinished);
        return {result, last};
    }
};

TEST_F(QLFileArchiveTest, OtherProgramsReadItsArchives) {
    makeTree();
    for (const auto type :
        {ZipArchive::NoEncryption, ZipArchive::TraditionalEncryption, ZipArchive::AESEncryption}) {
        const QString name = u"out%1"_s.arg(type);
        const auto archive = open(name + ".zip", "geheim");
        for (const QString &item : FileManager::defaultManager().subpaths(path("memo")))
            ASSERT_EQ(archive->deflateFile(path("memo/") + item, item, true, {}, type), Result::Done);

        run("7z", {"x", "-pgeheim", "-o7z-" + name, name + ".zip"});
        expectTree("7z-" + name);
        if (type != ZipArchive::AESEncryption) {
            run("unzip", {"-q", "-P", "geheim", "-d", "unzip-" + name, name + ".zip"});
            expectTree("unzip-" + name);
            run("python3",
                {"-c",
                    "import sys, zipfile\nz = zipfile.ZipFile(sys.argv[1])\nz.setpassword(b'geheim')\n"
                    "assert z.testzip() is None\nassert 'Größe é.txt' in z.namelist()",
                    name + ".zip"});
        }
        ASSERT_EQ(
            open(name + ".zip", "geheim")->inflateToDirectory(path("own-" + name), false), Result::Done);
        expectTree("own-" + name);
    }
}

TEST_F(QLFileArchiveTest, ReadsArchivesOfOtherPrograms) {
    makeTree();
    const QList<std::pair<QString, QStringList>> programs = {
        {"7z", {"a", "-tzip", "-snl", "-mem=AES128", "-pgeheim", "1.zip", "./memo/*"}},
        {"7z", {"a", "-tzip", "-snl", "-mem=AES192", "-pgeheim", "2.zip", "./memo/*"}},
        {"7z", {"a", "-tzip", "-snl", "-mem=AES256", "-pgeheim", "-mx0", "3.zip", "./memo/*"}},
        {"7z", {"a", "-tzip", "-snl", "-mem=ZipCrypto", "-pgeheim", "4.zip", "./memo/*"}},
        {"sh", {"-c", "cd memo && zip -qry ../5.zip ."}},
        // Some versions of zip encrypt no links where the sizes follow the data.
        {"sh",
            {"-c", "cd memo && zip -qr -fd -P geheim ../6.zip . -x link && zip -qy -P geheim ../6.zip link"}},
        {"sh", {"-c", "cd memo && zip -qr -P geheim - . -x link | cat > ../7.zip && "
                      "zip -qy -P geheim ../7.zip link"}},
    };
    for (qsizetype index = 0; index < programs.size(); ++index) {
        run(programs[index].first, programs[index].second);
        const QString number = QString::number(index + 1);
        const auto archive = open(number + ".zip", "geheim");
        ASSERT_TRUE(archive) << number.toStdString();
        ASSERT_EQ(archive->inflateToDirectory(path(number), false), Result::Done) << number.toStdString();
        expectTree(number);
    }
}

TEST_F(QLFileArchiveTest, AnAdditionKeepsWhatOtherProgramsWrote) {
    write("old.txt", "old");
    // The name and the comment are in no encoding that we know; the date block is none of ours.
    run("python3", {"-c", R"(
import zipfile
with zipfile.ZipFile('a.zip', 'w') as z:
    entry = zipfile.ZipInfo('caf?')
    entry.extra = b'UT\5\0\3abcd'
    entry.comment = b'gr\xfcn'
    z.writestr(entry, 'old')
    z.comment = b'sch\xf6n'
data = open('a.zip', 'rb').read().replace(b'caf?', b'caf\xe9')
open('a.zip', 'wb').write(data))"});
    const QByteArray old = read("a.zip");
    const QByteArray entry = old.mid(old.indexOf("PK\1\2"), old.indexOf("PK\5\6") - old.indexOf("PK\1\2"));
    const auto archive = open("a.zip");
    ASSERT_TRUE(archive);
    EXPECT_EQ(archive->centralDirectory().front()->filename(), QString("café"));

    ASSERT_EQ(archive->deflateFile(write("new.txt", "new"), "new.txt", false), Result::Done);
    EXPECT_TRUE(read("a.zip").contains(entry));
    EXPECT_TRUE(read("a.zip").endsWith("sch\xf6n"));
    run("7z", {"t", "a.zip"});
}

TEST_F(QLFileArchiveTest, AFailedOrCancelledAdditionChangesNothing) {
    const auto archive = makeSmallArchive("a.zip");
    const QByteArray before = read("a.zip");
    const QString source = write("c.txt", sampleText(100000));

    FailingFileWrites counted(0);
    ASSERT_EQ(makeSmallArchive("other.zip")->deflateFile(source, "c.txt", false), Result::Done);
    ASSERT_GT(counted.count(), 4);
    for (int n = 1;; ++n) {
        const FailingFileWrites writes(n, ENOSPC, true);
        const Result result = archive->deflateFile(source, "c.txt", false);
        if (writes.count() < n) {
            EXPECT_EQ(result, Result::Done);
            break;
        }
        ASSERT_EQ(result, Result::Failed) << n;
        ASSERT_EQ(read("a.zip"), before) << n;
        ASSERT_EQ(archive->centralDirectory().size(), 2u);
    }

    const QByteArray after = read("a.zip");
    const auto stopping = [](quint64, quint64, bool, bool &stop, const Error &) { stop = true; };
    EXPECT_EQ(archive->deflateFile(source, "d.txt", false, {}, {}, stopping), Result::Cancelled);
    EXPECT_EQ(archive->deflateFile(path("missing"), "d.txt", false), Result::Failed);
    EXPECT_EQ(archive->deflateFile(source, "d.txt", false, {}, ZipArchive::AESEncryption), Result::Failed);
    EXPECT_EQ(read("a.zip"), after);
    EXPECT_EQ(open("new.zip")->deflateFile(source, "d.txt", false, {}, {}, stopping), Result::Cancelled);
    EXPECT_FALSE(QFile::exists(path("new.zip")));
}

namespace {
/// Calls between all writes, and in the middle of those that the system may divide.
class WatchedWrites : public FileWrites {
public:
    explicit WatchedWrites(std::function<void()> look)
        : m_look(std::move(look)) {
        replace(this);
    }
    ~WatchedWrites() override { withdraw(); }

    ssize_t writeAt(int file, const void *data, size_t size, off_t offset) override {
        const size_t untilPage = 4096 - static_cast<size_t>(offset) % 4096;
        const ssize_t result = FileWrites::writeAt(file, data, std::min(size, untilPage), offset);
        look();
        return result;
    }
    int truncate(int file, off_t size) override {
        const int result = FileWrites::truncate(file, size);
        look();
        return result;
    }

private:
    void look() {
        // Looking may write as well.
        if (!std::exchange(m_isLooking, true)) {
            m_look();
            m_isLooking = false;
        }
    }

    const std::function<void()> m_look;
    bool m_isLooking = false;
};
} // namespace

/// So that nothing is lost whenever the program ends, or the machine.
TEST_F(QLFileArchiveTest, StaysReadableWhileAnEntryIsAdded) {
    std::mt19937 random(1);
    QByteArray noise;
    while (noise.size() < 300000)
        noise.append(char(random()));
    write("small", "text");
    write("large", noise);
    // A long directory moves in other ways than a short one.
    for (const int count : {2, 700}) {
        const QString name = QString::number(count);
        const auto archive = open(name);
        for (int number = 0; number < count; ++number)
            ASSERT_EQ(archive->deflateFile(path("small"), QString::number(number), false), Result::Done);
        for (const char *added : {"small", "large", "small", "small"}) {
            const auto entries = archive->centralDirectory().size();
            int moments = 0;
            const WatchedWrites writes([&] {
                ++moments;
                const auto seen = open(name);
                ASSERT_TRUE(seen) << added << moments;
                ASSERT_GE(seen->centralDirectory().size(), entries);
                ASSERT_EQ(seen->inflateFile(seen->centralDirectory().back(), path("x")), Result::Done);
                if (count > 2)
                    return;
                run("unzip", {"-tqq", name});
                // Nor does an interrupted addition stay in the way.
                write("left", read(name));
                ASSERT_EQ(open("left")->deflateFile(path("small"), "more", false), Result::Done);
                EXPECT_LT(QFileInfo(path("left")).size(),
                    seen->centralDirectory().back()->localHeaderOffset() + 2000 +
                        seen->centralDirectory().back()->compressedSize());
            });
            ASSERT_EQ(archive->deflateFile(path(added), added, false), Result::Done);
            EXPECT_GT(moments, 2);
        }
        run("7z", {"t", name});
        EXPECT_EQ(open(name)->centralDirectory().size(), size_t(count) + 4);
    }
}

TEST_F(QLFileArchiveTest, KeepsWhatAnotherHasAddedMeanwhile) {
    const auto first = makeSmallArchive("a.zip");
    const auto second = open("a.zip");
    EXPECT_EQ(second->deflateFile(path("a.txt"), "second", false), Result::Done);
    EXPECT_EQ(first->deflateFile(path("a.txt"), "first", false), Result::Failed);
    EXPECT_TRUE(entry(open("a.zip"), "second"));
}

TEST_F(QLFileArchiveTest, NothingIsWrittenOutsideTheFolder) {
    write("outside/file", "untouched");
    run("python3", {"-c", R"(
import zipfile
def link(name, target):
    entry = zipfile.ZipInfo(name)
    entry.external_attr = 0o120777 << 16
    return entry, target
cases = {
    'up': [('../outside/file', 'x')],
    'deep': [('a/../../../outside/file', 'x')],
    'folderlink': [link('out', '../../outside'), ('out/file', 'x')],
    'filelink': [link('out', '../../outside/file'), ('out', 'x')],
    'mode': [link('out', '../../outside'), ('out/', '')],
    'absolute': [('/etc/../absolute', 'x')],
    'inside': [('a/../inside', 'x')],
    'self': [link('.', '../../outside'), ('file', 'x')],
    'dot': [('./', ''), ('file', 'x')],
}
for name, entries in cases.items():
    with zipfile.ZipFile(name + '.zip', 'w') as z:
        for entry, text in entries:
            z.writestr(entry, text))"});
    const QList<std::pair<QString, Result>> cases = {{"up", Result::Failed}, {"deep", Result::Failed},
        {"folderlink", Result::Failed}, {"filelink", Result::Done}, {"mode", Result::Done},
        {"absolute", Result::Done}, {"inside", Result::Done}, {"self", Result::Failed},
        {"dot", Result::Done}};
    for (const auto &[name, result] : cases) {
        QDir(m_folder.path()).mkpath("target/" + name);
        // Left by somebody where the work is done.
        ASSERT_TRUE(QFile::link("../../outside", path("target/" + name + "/.unzip")));
        EXPECT_EQ(open(name + ".zip")->inflateToDirectory(path("target/" + name), false), result)
            << name.toStdString();
        const auto archive = open(name + ".zip");
        for (const auto &header : archive->centralDirectory())
            archive->inflateFileToDirectory(header, path("target/" + name));
        EXPECT_EQ(read("outside/file"), "untouched") << name.toStdString();
    }
    EXPECT_EQ(read("target/absolute/absolute"), "x");
    EXPECT_EQ(read("target/inside/inside"), "x");
    EXPECT_EQ(QDir(path("target")).entryList(QDir::AllEntries | QDir::NoDotAndDotDot | QDir::Hidden).size(),
        cases.size());
}

TEST_F(QLFileArchiveTest, LeavesOutWhatTheFolderCannotHold) {
    run("python3", {"-c", "import zipfile\nwith zipfile.ZipFile('a.zip', 'w') as z:\n"
                          "    for name in 'first', 'n' * 256, 'last': z.writestr(name, 'x')"});
    Error last;
    const auto handler = [&](quint64, quint64, bool, bool &, const Error &error) { last = error; };
    EXPECT_EQ(open("a.zip")->inflateToDirectory(path("target"), false, handler), Result::Done);
    EXPECT_EQ(QDir(path("target")).entryList(QDir::Files), QStringList({"first", "last"}));
    EXPECT_TRUE(last);
}

/// A few kilobytes that many entries share would fill a disk.
TEST_F(QLFileArchiveTest, RefusesEntriesThatShareBytes) {
    run("python3", {"-c", R"(
import struct, zipfile
with zipfile.ZipFile('a.zip', 'w') as z:
    for name in 'abc':
        z.writestr(name, name * 100)
data = bytearray(open('a.zip', 'rb').read())
def entry(name): return data.index(b'PK', data.index(b'PK') + 47 * 'abc'.index(name))
def save(file, place, value):
    changed = bytearray(data)
    changed[place:place + 4] = struct.pack('<I', value)
    open(file, 'wb').write(changed)
save('same.zip', entry('b') + 42, 0)
data[entry('a') + 24:entry('a') + 28] = struct.pack('<I', 200)
save('inside.zip', entry('a') + 20, 200)
data[entry('c') + 24:entry('c') + 28] = struct.pack('<I', 200)
save('directory.zip', entry('c') + 20, 200))"});
    for (const auto &[name, entryName] :
        {std::pair("same.zip", "a"), std::pair("inside.zip", "a"), std::pair("directory.zip", "c")}) {
        const auto archive = open(name);
        ASSERT_TRUE(archive) << name;
        const auto [result, error] = inflate(archive, entry(archive, entryName), "x");
        EXPECT_EQ(result, Result::Failed);
        EXPECT_TRUE(error.localizedDescription().contains("overlaps")) << name;
        EXPECT_EQ(open(name)->inflateToDirectory(path("target"), false), Result::Failed) << name;
    }
}

TEST_F(QLFileArchiveTest, KnowsPasswordsInTwoEncodings) {
    const QString password = "pässwörd";
    write("a.txt", sampleText(20));
    const auto archive = open("a.zip", password);
    ASSERT_EQ(archive->deflateFile(path("a.txt"), "a.txt", false, {}, ZipArchive::TraditionalEncryption),
        Result::Done);
    run("unzip", {"-tqq", "-P", password, "a.zip"});
    // With so many, the check at the beginning lets some pass in the wrong encoding.
    run("python3", {"-c", R"(
import os, subprocess
for number in range(600):
    open(f'f{number}', 'w').write(f'text {number}')
subprocess.run([b'zip', b'-q', b'-P', 'pässwörd'.encode('latin-1'), b'old.zip'] +
               [b'f%d' % number for number in range(600)], check=True))"});
    const auto old = open("old.zip", password);
    for (int number = 0; number < 600; ++number) {
        const QString name = u"f%1"_s.arg(number);
        ASSERT_EQ(old->inflateFile(entry(old, name), path("x")), Result::Done) << number;
        ASSERT_EQ(read("x"), "text " + QByteArray::number(number));
    }
}

TEST_F(QLFileArchiveTest, AShorterEntryReplacesALongerFile) {
    const auto archive = makeSmallArchive("a.zip");
    write("target", sampleText(5000));
    EXPECT_EQ(archive->inflateFile(entry(archive, "a.txt"), path("target")), Result::Done);
    EXPECT_EQ(read("target"), sampleText(2));
}

TEST_F(QLFileArchiveTest, AnEntryDoesNotReplaceItsArchive) {
    const auto archive = makeSmallArchive("é.zip");
    ASSERT_EQ(archive->deflateFile(path("a.txt"), "é.zip", false), Result::Done);
    const QByteArray before = read("é.zip");
    EXPECT_EQ(archive->inflateFileToDirectory(entry(archive, "é.zip"), m_folder.path()), Result::Failed);
    const QString otherForm = path("é.zip").normalized(QString::NormalizationForm_D);
    EXPECT_EQ(archive->inflateFile(entry(archive, "a.txt"), otherForm), Result::Failed);
    EXPECT_EQ(read("é.zip"), before);
}

TEST_F(QLFileArchiveTest, StopsBetweenSmallEntries) {
    int calls = 0;
    const auto stopping = [&](quint64, quint64, bool, bool &stop, const Error &) { stop |= calls++ == 0; };
    EXPECT_EQ(
        makeSmallArchive("a.zip")->inflateToDirectory(path("target"), false, stopping), Result::Cancelled);
    EXPECT_FALSE(QFile::exists(path("target/b.txt")));
}

TEST_F(QLFileArchiveTest, SaysWhyAnEntryCannotBeRead) {
    const auto archive = makeSmallArchive("aes.zip", ZipArchive::AESEncryption);
    const auto [wrong, wrongError] = inflate(archive, entry(archive, "a.txt"), "x", "falsch");
    EXPECT_EQ(wrong, Result::WrongPassword);
    EXPECT_EQ(wrongError.localizedDescription(), "Wrong password for file: " + path("x"));

    // One of 256 wrong passwords passes the old cipher's check; then the content betrays it.
    const auto old = makeSmallArchive("old.zip", ZipArchive::TraditionalEncryption);
    for (int number = 0; number < 600; ++number) {
        const Result result = old->inflateFile(entry(old, "a.txt"), path("x"), QString::number(number), {});
        ASSERT_NE(result, Result::Done);
        ASSERT_NE(result, Result::Cancelled);
    }

    run("python3", {"-c", "import zipfile\nwith zipfile.ZipFile('l.zip', 'w', zipfile.ZIP_LZMA) as z:\n"
                          "    z.writestr('a.txt', 'text')"});
    const auto unknown = open("l.zip");
    const auto [result, error] = inflate(unknown, entry(unknown, "a.txt"), "unknown");
    EXPECT_EQ(result, Result::Failed);
    EXPECT_TRUE(error.localizedDescription().contains("method 14"));
    EXPECT_FALSE(QFile::exists(path("unknown")));
}

/// However much of an entry or of the archive is missing, it never passes for the whole.
TEST_F(QLFileArchiveTest, NoTruncationPassesForTheWhole) {
    for (const auto type :
        {ZipArchive::NoEncryption, ZipArchive::TraditionalEncryption, ZipArchive::AESEncryption}) {
        makeSmallArchive("whole.zip", type);
        const QByteArray whole = read("whole.zip");
        const qsizetype directory = whole.indexOf("PK\1\2");
        const quint64 size = open("whole.zip")->centralDirectory().front()->compressedSize();
        for (quint64 shorter = 0; shorter < size; ++shorter) {
            QByteArray damaged = whole;
            damaged.replace(directory + 20, 4, ql_dataWithLittleInt32(shorter));
            // Nor does nothing for an empty file.
            if (shorter == 0)
                damaged.replace(directory + 24, 4, QByteArray(4, '\0'));
            write("damaged.zip", damaged);
            const auto archive = open("damaged.zip", "geheim");
            ASSERT_NE(archive->inflateFile(archive->centralDirectory().front(), path("x")), Result::Done)
                << type << " " << shorter;
        }
        for (qsizetype length = 1; length < whole.size(); ++length) {
            write("cut.zip", whole.left(length));
            // Only the comment may miss some of its end.
            ASSERT_EQ(bool(open("cut.zip")), length >= whole.lastIndexOf("PK\5\6") + 22) << length;
        }
    }
}

TEST_F(QLFileArchiveTest, DamagedArchivesDoNoHarm) {
    const QString source = write("tree/a.txt", sampleText(20));
    ASSERT_TRUE(QFile::link("a.txt", path("tree/link")));
    const auto made = open("a.zip", "geheim");
    made->deflateDirectory(path("tree"), "tree", false);
    made->deflateFile(source, "aes", false, {}, ZipArchive::AESEncryption);
    made->deflateFile(source, "old", false, {}, ZipArchive::TraditionalEncryption);
    forEachMutation(read("a.zip"), 200, [&](const QByteArray &damaged) {
        write("damaged.zip", damaged);
        if (const auto archive = open("damaged.zip", "geheim")) {
            archive->inflateToDirectory(path("target"), false);
            QDir(path("target")).removeRecursively();
            archive->deflateFile(source, "more", false);
        }
        if (const auto archive = QLDataArchive::archiveWithArchiveData(damaged))
            archive->inflateAll();
    });
}

/// Its first 65,534 entries are one and the same.
TEST_F(QLFileArchiveTest, CountsBeyondThePlainRecord) {
    write("a.txt", "text");
    ASSERT_EQ(open("a.zip")->deflateFile(path("a.txt"), "a.txt", false), Result::Done);
    const QByteArray one = read("a.zip");
    const qsizetype directory = one.indexOf("PK\1\2");
    const QByteArray header = one.mid(directory, one.indexOf("PK\5\6") - directory);
    QLCDTrailer trailer;
    trailer.totalNumberOfCentralDirectoryEntries = 65534;
    trailer.offsetOfStartOfCentralDirectory = quint64(directory);
    write("a.zip", one.left(directory) + header.repeated(65534) + trailer.data());

    const auto archive = open("a.zip");
    for (int number = 0; number < 2; ++number)
        ASSERT_EQ(archive->deflateFile(path("a.txt"), QString("new %1").arg(number), false), Result::Done);
    const auto reopened = open("a.zip");
    EXPECT_EQ(reopened->centralDirectory().size(), 65536u);
    EXPECT_EQ(reopened->centralDirectory().back()->filename(), QString("new 1"));
    run("python3", {"-c", "import zipfile\nz = zipfile.ZipFile('a.zip')\n"
                          "assert len(z.namelist()) == 65536 and z.read('new 1') == b'text'"});
}

/// The file has a hole of five gigabytes in front of its entries.
TEST_F(QLFileArchiveTest, ReachesEntriesBeyondFourGigabytes) {
    QLCDTrailer64Locator locator;
    QLCDTrailer64 trailer64;
    trailer64.offsetOfStartOfCentralDirectory = 5ull << 30;
    locator.offsetOfStartOfCentralDirectoryTrailer64 = 5ull << 30;
    QLCDTrailer trailer;
    trailer.offsetOfStartOfCentralDirectory = 5ull << 30;
    QFile file(path("big.zip"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.seek(5ll << 30));
    file.write(trailer64.data() + locator.data() + trailer.data());
    file.close();

    const auto archive = open("big.zip");
    ASSERT_TRUE(archive);
    for (const QByteArray name : {"a.txt", "b.txt"})
        ASSERT_EQ(archive->deflateFile(write(name, "text of " + name), name, false), Result::Done);
    const auto reopened = open("big.zip");
    ASSERT_TRUE(reopened);
    EXPECT_GT(entry(reopened, "b.txt")->localHeaderOffset(), 5ull << 30);
    EXPECT_EQ(reopened->inflateFile(entry(reopened, "b.txt"), path("x")), Result::Done);
    EXPECT_EQ(read("x"), "text of b.txt");
    run("python3", {"-c", "import zipfile\nassert zipfile.ZipFile('big.zip').testzip() is None"});
}

namespace {
class Listener : public QLArchiveDelegate {
public:
    QStringList heard;
    quint64 bytes = 0;

    void onQLArchiveDidBeginZip(QLArchive &) override { heard += "begin zip"; }
    void onQLArchiveDidBeginUnzip(QLArchive &) override { heard += "begin unzip"; }
    void onQLArchiveWillZipPath(QLArchive &, const QString &path) override {
        heard += "zip " + QFileInfo(path).fileName();
    }
    void onQLArchiveWillUnzipPath(QLArchive &, const QString &name) override { heard += "unzip " + name; }
    void onQLArchiveDidEndZip(QLArchive &) override { heard += "end zip"; }
    void onQLArchiveDidEndUnzip(QLArchive &) override { heard += "end unzip"; }
    void onQLArchiveDidCancel(QLArchive &) override { heard += "cancel"; }
    void onQLArchiveDidFail(QLArchive &) override { heard += "fail"; }
    void onQLArchiveDidUpdateBytesWritten(QLArchive &, quint64 count) override { bytes += count; }
    bool qlDelegateWantsSizes() override { return true; }
};

class CancelledInvoker : public QLInvoker {
public:
    bool isCancelled() const override { return true; }
};
} // namespace

TEST_F(QLFileArchiveTest, ZipsAndUnzipsInOneCall) {
    write("notes.zip", "taken");
    const QString source = write("notes.txt", sampleText(100));
    const auto listener = std::make_shared<Listener>();
    const auto archive = QLFileArchive::process(source, false, {}, listener);
    ASSERT_TRUE(archive);
    EXPECT_EQ(archive->archivePath(), path("notes 2.zip"));
    EXPECT_EQ(listener->heard, QStringList({"begin zip", "zip notes.txt", "end zip"}));
    EXPECT_EQ(listener->bytes, quint64(sampleText(100).size()));

    listener->heard.clear();
    ASSERT_TRUE(QLFileArchive::process(path("notes 2.zip"), false, {}, listener));
    EXPECT_EQ(listener->heard, QStringList({"begin unzip", "unzip notes.txt", "end unzip"}));
    EXPECT_EQ(read(".Quillar/notes.txt"), sampleText(100));

    const auto invoker = std::make_shared<CancelledInvoker>();
    listener->heard.clear();
    const QStringList both = {source, path("notes.zip")};
    EXPECT_EQ(QLFileArchive::process(both, false, invoker, listener)->archivePath(), path("Archive.zip"));
    EXPECT_TRUE(listener->heard.contains("cancel"));
    EXPECT_FALSE(QFile::exists(path("Archive.zip")));
    EXPECT_FALSE(QLFileArchive::process(5, false));
}
