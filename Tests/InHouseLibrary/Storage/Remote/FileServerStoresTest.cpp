// Labels: threads
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerFTP.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerSFTP.h"
#include "InHouseLibrary/Storage/Remote/SshSession.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Tests/Support/FileManagerContract.h"
#include "Tests/Support/FileServer.h"
#include "Tests/Support/ScriptedServer.h"

#include <QScopeGuard>
#include <QTemporaryDir>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <sys/mount.h>

#include <gmock/gmock.h>

#include "Tests/Support/QtPrinters.h"

// The stores on FTP and SSH servers, with one real server for all.

namespace {
namespace fs = std::filesystem;

// One row of the parameters with which each test of the stores runs.
struct Protocol {
    const char *name;
    // A pointer to a member, since the table is built before there is a server. SetUp applies it
    // to the running one.
    Url FileServer::*root;
    /// A store that keeps names as they are.
    std::function<std::shared_ptr<KTNSFileManager>()> makeManager;
    // Flags for what the contract must not expect of this store, added to those that hold for all
    // of them.
    unsigned habits;
};

// Without normalization a name goes back to the server in the very form in which it came. A
// decomposed accent would otherwise be looked for under other bytes.
std::shared_ptr<KTNSFileManager> ftpManager() {
    return KTNSFileManagerFTP::defaultManagerWithOptions({{"UnicodeNormalization", 0}});
}

constexpr unsigned ftpHabits = StoreUnderTest::RefusesAttributes | StoreUnderTest::RefusesOddNames;
// The order matters: the tests of silent servers pick the first and the last row by index.
const Protocol protocols[] = {
    {"ftp", &FileServer::ftp, ftpManager, ftpHabits},
    {"ftps", &FileServer::ftps, ftpManager, ftpHabits},
    {"sftp", &FileServer::sftp, KTNSFileManagerSFTP::defaultManager, 0},
};

// Runs each test once per protocol against one server that all tests share. Tests prepare and
// check files directly on the server's disk and act through the store, so a mistake in the store
// can't hide itself.
class FileServerStoresTest : public testing::TestWithParam<Protocol> {
protected:
    // Leaves the server null where it can't start, and SetUp then skips each test instead of
    // failing it.
    static void SetUpTestSuite() {
        if (!FileServer::canStart())
            return;
        server = std::make_unique<FileServer>();
        // Has to come before the first ftps connection, which checks the server's certificate
        // against this file.
        FtpTransfer::setCertificateAuthorities(server->certificateFile());
    }
    static void TearDownTestSuite() { server.reset(); }
    void SetUp() override {
        if (!server)
            GTEST_SKIP() << "Only root can start the server";
        // The slash lets the helpers form paths by simply adding a name.
        home = server->folder().toStdString() + '/';
        root = (*server).*GetParam().root;
        manager = GetParam().makeManager();
        empty();
    }

    // Removes what lies in the folder but keeps the folder, which the server goes on using.
    void empty() const {
        for (const auto &entry : fs::directory_iterator(home))
            fs::remove_all(entry.path());
    }
    /// On the server's disk, where the server may change it.
    void write(const std::string &name, const std::string &contents) const {
        // The stream is a temporary and closes at the end of this statement, so the contents are
        // written before the owner changes.
        std::ofstream(home + name) << contents;
        give(name);
    }
    void makeFolder(const std::string &name) const {
        fs::create_directories(home + name);
        give(name);
    }
    // Changes a link itself and not its target. The tests make links to /etc and to nowhere:
    // following them would hand over the system's folder or fail.
    void give(const std::string &name) const { EXPECT_EQ(::lchown((home + name).c_str(), 65534, 65534), 0); }
    // A missing file reads as an empty string, so compare with text that isn't empty.
    std::string contents(const std::string &name) const {
        std::ifstream file(home + name);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    // Looks at the top level only, in no certain order. The tests compare the result only where at
    // most one name is left.
    std::vector<std::string> names() const {
        std::vector<std::string> names;
        for (const auto &entry : fs::directory_iterator(home))
            names.push_back(entry.path().filename());
        return names;
    }

    static inline std::unique_ptr<FileServer> server;
    std::string home;
    Url root;
    std::shared_ptr<KTNSFileManager> manager;
};

TEST_P(FileServerStoresTest, KeepsTheContract) {
    // Makes a store for the contract on request, emptying the folder each time so that nothing is
    // left from an earlier part.
    expectFileManagerContract([&] {
        empty();
        return StoreUnderTest{.manager = manager,
            .root = root,
            .habits = StoreUnderTest::RefusesFileSystem | GetParam().habits,
            .pageSize = 20};
    });
}

TEST_P(FileServerStoresTest, ReadsAndChangesNamesAsTheyLieOnTheServersDisk) {
    // Names that trip up encodings, URLs or listings: a decomposed accent, bytes that aren't
    // UTF-8, something that looks percent-encoded, a space in front, a dash like that of an
    // option, and the arrow that listings use for links.
    std::vector<std::string> written = {
        "e\xCC\x81 #1", "\xE9t\xE9", "50%25 \"a\" 'b'&<c>", " ; ?=+~[a]*", "-a", "a -> b"};
    for (const std::string &name : written)
        write(name, name);
    const QStringList found = manager->directoryContentsAtURL(root);
    EXPECT_EQ(found.size(), written.size());
    for (const QString &name : found) {
        SCOPED_TRACE(name.toStdString());
        const Url file = root.appendingPathComponent(name);
        // Each file contains its own name in bytes. What is read thus tells which file was opened,
        // however the store spells the name.
        const std::string contents = manager->contentsAtURL(file).toByteArray().toStdString();
        // Exactly one name must go: 0 would mean a wrong file or one seen twice.
        EXPECT_EQ(std::erase(written, contents), 1) << contents;
        const Url moved = root.appendingPathComponent(name + " moved");
        Error error;
        EXPECT_TRUE(manager->moveItemAtURL(file, moved, &error))
            << error.localizedDescription().toStdString();
        // The part of the name that was kept must have the same bytes on the disk as before the
        // move.
        EXPECT_TRUE(fs::exists(home + contents + " moved"));
        EXPECT_TRUE(manager->removeItemAtURL(moved));
    }
    EXPECT_TRUE(names().empty());
}

TEST_P(FileServerStoresTest, RemovesLinksAndNotWhatTheyLeadTo) {
    makeFolder("outside");
    write("outside/kept", "text");
    makeFolder("tree");
    makeFolder("tree/inner");
    write("tree/inner/.hidden", "text");
    // Targets count from the place of the link, so tree/folder leads to outside. The link up leads
    // back to tree, and whoever followed it while removing would go round in circles.
    const std::pair<const char *, const char *> links[] = {{"../outside", "tree/folder"},
        {"../../outside/kept", "tree/inner/file"}, {"nowhere", "tree/inner/broken"},
        {"/etc", "tree/absolute"}, {"..", "tree/inner/up"}};
    for (const auto &[target, place] : links) {
        fs::create_symlink(target, home + place);
        give(place);
    }
    const Url tree = root.appendingPathComponent("tree");
    // Asked for a single item, both protocols follow the link, so it counts as a folder like the
    // real one.
    for (const char *name : {"folder", "inner"})
        EXPECT_TRUE(
            FileAttribute::isFolder(manager->attributesOfItemAtURL(tree.appendingPathComponent(name))));
    KTNSFileManager::AttributesList listed;
    EXPECT_TRUE(manager->contentsOfDirectoryAtURL(tree, nullptr, &listed));
    // The other protocol lists links as what they are: no folders.
    EXPECT_EQ(std::ranges::count_if(listed, FileAttribute::isFolder), root.scheme() == "sftp" ? 1 : 2);

    Error error;
    EXPECT_TRUE(manager->removeItemAtURL(tree, &error)) << error.localizedDescription().toStdString();
    // Only outside is left, and its file is checked at the end, after a link at the top level has
    // been removed as well.
    EXPECT_EQ(names(), std::vector<std::string>{"outside"});
    fs::create_directory_symlink("outside", home + "link");
    EXPECT_TRUE(manager->removeItemAtURL(root.appendingPathComponent("link", true)));
    EXPECT_EQ(names(), std::vector<std::string>{"outside"});
    EXPECT_EQ(contents("outside/kept"), "text");
}

TEST_P(FileServerStoresTest, ConnectAnewWhenTheServerHasHungUp) {
    write("memo", "text");
    // The sessions die before each read and, from the second round on, before each listing. Either
    // call must connect again by itself and report no error.
    for (int time = 0; time < 3; ++time) {
        Error error;
        EXPECT_EQ(manager->directoryContentsAtURL(root), QStringList("memo"));
        server->killSessions();
        EXPECT_EQ(manager->contentsAtURL(root.appendingPathComponent("memo"), &error).view(), "text")
            << error.localizedDescription().toStdString();
        server->killSessions();
    }
}

// The disk is a real one, since it's the server that writes.
TEST_P(FileServerStoresTest, ReportsAFullDisk) {
    makeFolder("small");
    const std::string small = home + "small";
    // A disk of 1 MB for a file of 3,000,000 bytes. It belongs to the same user as the files from
    // give, so that lack of room and not of rights stops the upload.
    if (::mount("tmpfs", small.c_str(), "tmpfs", 0, "size=1m,uid=65534,gid=65534") != 0)
        GTEST_SKIP() << "No right to mount";
    // Runs on early returns, too. MNT_DETACH takes the disk away even if the server still has
    // something open there; a disk left mounted would get in the way of the next emptying.
    const auto unmount = qScopeGuard([&] { ::umount2(small.c_str(), MNT_DETACH); });
    write("small/memo", "old");
    QTemporaryDir folder;
    const Url large = Url::fromFilePath(folder.filePath("large"), false);
    ASSERT_TRUE(FileManager::defaultManager().writeFile(QByteArray(3000000, 'x'), large.path()));
    Error error;
    EXPECT_FALSE(manager->createFileAtURL(
        root.appendingPathComponent("small/memo"), large, {{KTNSFileVersion, 1}}, &error));
    // It's the server's disk, not this one.
    EXPECT_TRUE(error.domain() == SftpErrorDomain ||
                (error.domain() == FtpErrorDomain &&
                    UserAlert::reasonOf(error) == localizedText("Account-ServerFull")))
        << error.code() << error.localizedDescription().toStdString();
    EXPECT_EQ(contents("small/memo"), "old");
    // Just the old memo: the part that did fit has been removed again.
    EXPECT_EQ(std::distance(fs::directory_iterator(small), {}), 1);
}

TEST_P(FileServerStoresTest, LeavesRoomForRecordingsWhereNobodyKnowsHowMuchComes) {
    write("long", "");
    // Sets the length without writing 60 MB; the file reads as zeros.
    fs::resize_file(home + "long", 60'000'000);
    const QTemporaryDir disk;
    // The download goes to a disk of 100 MB, so the file would fit.
    if (::mount("tmpfs", disk.path().toUtf8().constData(), "tmpfs", 0, "size=100m") != 0)
        GTEST_SKIP() << "No right to mount";
    const auto unmount = qScopeGuard([&] { ::umount2(disk.path().toUtf8().constData(), MNT_DETACH); });
    Error error;
    const bool isFetched =
        manager->fetchContentsAtURL(root.appendingPathComponent("long"), disk.filePath("long"), &error);
    // The SSH server has told the file's size.
    EXPECT_EQ(isFetched, root.scheme() == "sftp") << error.localizedDescription().toStdString();
    EXPECT_TRUE(isFetched || error.is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace));
    // Where the size is unknown, the store must give up while there is still plenty of room,
    // before 30 MB are on the disk. With the size known, all 60,000,000 bytes may come.
    EXPECT_LT(QFileInfo(disk.filePath("long")).size(), isFetched ? 60'000'001 : 30'000'000);
}

TEST_P(FileServerStoresTest, KeepsTheOldFileWhenTheServerDiesAmidTheNewOne) {
    write("memo", "old");
    QTemporaryDir folder;
    const Url large = Url::fromFilePath(folder.filePath("large"), false);
    // Large enough that the upload is still under way when its first figure arrives.
    ASSERT_TRUE(FileManager::defaultManager().writeFile(QByteArray(50000000, 'x'), large.path()));
    const auto progress = KTNSProgress::progress();
    // A store may begin again on a new connection; that one dies, too.
    int killed = 0;
    const Observation sending = progress->observe(KTNSProgressKey, [&](const Change &) {
        // The increment is never 0, so it only counts; the condition is really whether any bytes
        // have been sent.
        if (progress->currentProgress() > 0 && ++killed)
            server->killSessions();
    });
    Error error;
    EXPECT_FALSE(manager->createFileAtURL(
        root.appendingPathComponent("memo"), large, {{KTNSFileVersion, 1}}, &error, progress));
    // Makes sure that the upload failed because of the hang-up and not before it had begun.
    EXPECT_GT(killed, 0);
    EXPECT_EQ(contents("memo"), "old");
    // The server takes new connections: what had come is tidied up.
    EXPECT_EQ(names().size(), 1);
}

// The server accepts the connection and never says a word. Time is moved by hand, so the time
// limit passes without a real wait.
TEST(SilentFileServerTest, IsGivenUp) {
    for (const Protocol &protocol : {protocols[0], protocols[2]}) {
        SCOPED_TRACE(protocol.name);
        MainLoop::shared().useManualClock();
        Semaphore connected, ended;
        ScriptedServer silent([&](ServerConnection &client) {
            connected.signal();
            client.read(1 << 20);
        });
        Error error;
        // The call blocks until the store gives up, so it runs on another thread while this one
        // moves the clock. The loop below waits for its end, since it uses local variables by
        // reference.
        DispatchQueue::global()->async([&] {
            // mid(4) takes the four letters of the scheme off the server's address, so that the
            // protocol's name can take their place.
            protocol.makeManager()->contentsOfDirectoryAtURL(
                Url::fromString(QLatin1String(protocol.name) + silent.address.mid(4) + '/'), &error);
            ended.signal();
        });
        // Time may only pass once the client is connected, so that it's the silence that runs out.
        connected.wait();
        // Repeated, since the store may set its time limit only after a step, or set another one
        // later.
        do
            MainLoop::shared().advance(61);
        while (!ended.wait(1));
        EXPECT_TRUE(error.is(UrlErrorDomain, UrlError::TimedOut))
            << error.localizedDescription().toStdString();
        MainLoop::shared().useSystemClock();
    }
}

TEST(SilentFileServerTest, CountsAsUnreachedWhenItHangsUp) {
    // The handler returns at once, which ends the connection. This must be told apart from the
    // silence above: a lost connection, not a time limit.
    const ScriptedServer silent([](ServerConnection &) {});
    for (const Protocol &protocol : {protocols[0], protocols[2]}) {
        Error error;
        protocol.makeManager()->contentsOfDirectoryAtURL(
            Url::fromString(QLatin1String(protocol.name) + silent.address.mid(4) + '/'), &error);
        EXPECT_TRUE(error.is(UrlErrorDomain, UrlError::NetworkConnectionLost))
            << protocol.name << ": " << error.localizedDescription().toStdString();
    }
}

// Names each run after its protocol, so that a failure shows which store it was.
INSTANTIATE_TEST_SUITE_P(
    , FileServerStoresTest, testing::ValuesIn(protocols), [](const auto &info) { return info.param.name; });
} // namespace
