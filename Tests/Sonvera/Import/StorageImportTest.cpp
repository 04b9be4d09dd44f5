// Labels: threads
#include "Sonvera/Import/StorageImport.h"

#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerLocal.h"
#include "InHouseLibrary/Storage/LocalCopy.h"
#include "Platform/Files/Containers.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Import/PendingImports.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Support/MemoWork.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/Sounds.h"

#include <QDir>
#include <QTemporaryDir>

#include <gmock/gmock.h>

namespace {
using testing::ElementsAre;

/// A server with one sound under every name but for "broken" ones, of which half comes, until it is cut off.
class SimulatedServer : public KTNSFileManager {
public:
    QByteArray sound;
    QStringList asked;
    QString cutOffAt;

    bool wasAsked() const {
        const std::lock_guard lock(monitor());
        return !asked.isEmpty();
    }

protected:
    QVariantMap doAttributesOfItem(const Url &, Error *, const Progress &) override {
        return {{FileAttribute::size, sound.size()}};
    }
    MappedFile doContents(const Url &url, Error *error, QString *cachePath, const Progress &) override {
        const std::lock_guard lock(monitor());
        asked << url.lastPathComponent();
        if (url.lastPathComponent() == cutOffAt) {
            fail(error, Error::url(UrlError::NetworkConnectionLost));
            return {};
        }
        const qsizetype length = url.path().contains("broken") ? sound.size() / 2 : sound.size();
        const auto write = [&](const QString &path, Error *reason) {
            return FileManager::defaultManager().writeFile(sound.first(length), path, reason);
        };
        return contentsOfLocalCopy(tempPathForURL(url), write, error, cachePath);
    }
};

class SimulatedType : public KTACAccountType {
public:
    QString identifier() const override { return "Simulated"; }
    QString schemeForAccount(const Account &) const override { return "simulated"; }
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &) const override { return server; }
    const std::shared_ptr<SimulatedServer> server = make<SimulatedServer>();
};

class StorageImportTest : public testing::Test {
protected:
    StorageImportTest() {
        UserAlert::presenter() = [this](const UserAlert &alert) { alerts << alert.message; };
        KTACAccountType::registerAccountType(type);
        account = KTACAccount::accountWithAccountTypeIdentifier("Simulated");
        saveSound(folder.filePath("a.m4a"), tone({44100, 1}, 0.2, 440));
        server().sound = FileManager::defaultManager().contentsOfFile(folder.filePath("a.m4a"));
    }
    ~StorageImportTest() override { UserAlert::presenter() = {}; }
    SimulatedServer &server() const { return *type->server; }
    RemoteFile file(const QString &name) const {
        return {Url::fromString("simulated://user:secret@host/" + name), name, server().sound.size(),
            Date(600000000)};
    }
    QStringList titles() const {
        QStringList titles;
        for (const auto &memo : list->arrayCopy())
            titles << memo->title();
        titles.sort();
        return titles;
    }
    void import(const QStringList &names) {
        QList<RemoteFile> files;
        for (const QString &name : names)
            files << file(name);
        bool isDone = false;
        StorageImport::importFiles(list, account, files, [&](const auto &) { isDone = true; });
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return isDone; }, 60));
        MainLoop::shared().runPending();
        EXPECT_TRUE(PendingImports::all().isEmpty());
    }

    const QTemporaryDir folder;
    const std::shared_ptr<SimulatedType> type = make<SimulatedType>();
    KTACAccount::Pointer account;
    const RecordingListWithDBStorage::Pointer list =
        make<RecordingListWithDBStorage>(folder.filePath("recordingsdb.sql"));
    QStringList alerts;
};
} // namespace

TEST_F(StorageImportTest, FetchesNothingThatCantFit) {
    RemoteFile huge = file("Huge.m4a");
    huge.sizeInBytes = quint64(1) << 60;
    bool isDone = false;
    StorageImport::importFiles(list, account, {huge}, [&](const auto &) { isDone = true; });
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return isDone; }, 60));
    MainLoop::shared().runPending();
    EXPECT_FALSE(server().wasAsked());
    ASSERT_EQ(alerts.size(), 1);
    EXPECT_TRUE(alerts.first().contains("disk is full")) << qPrintable(alerts.first());
}

TEST_F(StorageImportTest, MakesMemosOfWholeFilesOnly) {
    import({"Walk.m4a", "broken.m4a", "Talk.m4a"});
    EXPECT_THAT(titles(), ElementsAre("Talk", "Walk"));
    EXPECT_EQ(list->arrayCopy().first()->date(), Date(600000000));
    ASSERT_EQ(alerts.size(), 1);
    EXPECT_TRUE(alerts[0].startsWith("broken.m4a: The connection broke off")) << qPrintable(alerts[0]);
}

TEST_F(StorageImportTest, MakesOneMemoOfEachFileAlthoughManyComeAtOnce) {
    QStringList names, expected;
    for (int number = 100; number < 200; ++number) {
        names << QString::number(number) + ".m4a";
        expected << QString::number(number);
    }
    import(names);
    EXPECT_EQ(titles(), expected);
    QSet<QString> uids;
    for (const auto &memo : list->arrayCopy()) {
        uids << memo->uid();
        EXPECT_NEAR(memo->duration(), 0.2, 0.05);
        EXPECT_TRUE(memo->audioFileStillExists());
    }
    EXPECT_EQ(uids.size(), names.size());
    EXPECT_TRUE(alerts.isEmpty()) << qPrintable(alerts.join(u'\n'));
}

TEST_F(StorageImportTest, AsksNoMoreOfAServerThatHasGone) {
    server().cutOffAt = "2.m4a";
    QStringList names;
    for (int number = 1; number <= 40; ++number)
        names << QString::number(number) + ".m4a";
    import(names);
    EXPECT_LT(server().asked.size(), 20);
    EXPECT_EQ(titles().size(), server().asked.size() - 1);
    ASSERT_EQ(alerts.size(), 1);
    EXPECT_TRUE(alerts[0].contains(" more: ")) << qPrintable(alerts[0]);
}

TEST_F(StorageImportTest, GoesOnAfterTheProgramsEnd) {
    const auto leave = [&](const QString &name, const QByteArray &contents) {
        const auto entry = PendingImports::newEntry(account, file(name));
        PendingImports::add(entry);
        if (!contents.isNull())
            FileManager::defaultManager().writeFile(contents, PendingImports::placeForFile(entry));
        return entry;
    };
    leave("half.m4a", server().sound.first(100));
    PendingImports::didFetch(leave("whole.m4a", server().sound));
    PendingImports::didFetch(leave("memo.m4a", {}));
    for (const auto &entry : PendingImports::all())
        EXPECT_TRUE(entry.file.url.password().isNull());
    StorageImport::resume(list);
    EXPECT_TRUE(MainLoop::shared().runUntil([] { return PendingImports::all().isEmpty(); }, 60));
    EXPECT_THAT(titles(), ElementsAre("half", "whole"));
    EXPECT_THAT(server().asked, ElementsAre("half.m4a"));
    EXPECT_TRUE(alerts.isEmpty()) << qPrintable(alerts.join(u'\n'));
}

TEST_F(StorageImportTest, KeepsWhatCannotComeYet) {
    PendingImports::add(PendingImports::newEntry(account, file("a.m4a")));
    server().cutOffAt = "a.m4a";
    for (const bool isLastAttempt : {false, true}) {
        server().asked.clear();
        StorageImport::resume(list, isLastAttempt);
        const qsizetype count = isLastAttempt;
        EXPECT_TRUE(
            MainLoop::shared().runUntil([&] { return server().wasAsked() && alerts.size() == count; }, 60));
        MainLoop::shared().runUntil([] { return false; }, 0.3);
        EXPECT_EQ(alerts.size(), count);
        EXPECT_EQ(PendingImports::all().size(), 1);
    }
    server().cutOffAt.clear();
    StorageImport::resume(list);
    EXPECT_TRUE(MainLoop::shared().runUntil([] { return PendingImports::all().isEmpty(); }, 60));
    EXPECT_THAT(titles(), ElementsAre("a"));
}

TEST_F(StorageImportTest, FetchesNothingAgainThatHadNoPlaceAmongTheMemos) {
    const QString memos = MemoFolders::documentsReferencePath(), away = folder.filePath("away");
    FileManager &files = FileManager::defaultManager();
    const auto import = [&](const QString &name) {
        bool isDone = false;
        StorageImport::importFiles(list, account, {file(name)}, [&](const auto &) { isDone = true; });
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return isDone; }, 60));
    };
    ASSERT_TRUE(files.moveItem(memos, away) && files.writeFile("in its place", memos));
    import("a.m4a");
    import("b.m4a");
    EXPECT_TRUE(titles().isEmpty());
    EXPECT_EQ(alerts.size(), 2);
    ASSERT_TRUE(files.removeItem(memos) && files.moveItem(away, memos));
    // The user may not wait for the next start.
    import("b.m4a");
    EXPECT_THAT(titles(), ElementsAre("b"));
    StorageImport::resume(list);
    EXPECT_TRUE(MainLoop::shared().runUntil([] { return PendingImports::all().isEmpty(); }, 60));
    EXPECT_THAT(titles(), ElementsAre("a", "b"));
    EXPECT_THAT(server().asked, ElementsAre("a.m4a", "b.m4a"));
}

TEST_F(StorageImportTest, TakesUpNothingThatIsUnderWay) {
    PendingImports::add(PendingImports::newEntry(account, file("old.m4a")));
    bool isDone = false;
    {
        // The server answers nothing meanwhile.
        const std::lock_guard lock(server().monitor());
        StorageImport::importFiles(list, account, {file("new.m4a")}, [&](const auto &) { isDone = true; });
        EXPECT_TRUE(MainLoop::shared().runUntil([] { return PendingImports::all().size() == 2; }, 60));
        StorageImport::resume(list);
    }
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return isDone && PendingImports::all().isEmpty(); }, 60));
    EXPECT_THAT(titles(), ElementsAre("new", "old"));
    const std::lock_guard lock(server().monitor());
    EXPECT_THAT(server().asked, testing::UnorderedElementsAre("new.m4a", "old.m4a"));
}

TEST_F(StorageImportTest, ClearsAwayWhatBelongsToNoEntryButKeepsOneThatCannotBeRead) {
    FileManager &files = FileManager::defaultManager();
    QDir imports(Containers::library() + "/Imports");
    files.createFolder(imports.path(), true);
    for (const char *name : {"a.new", "b.file.m4a", "c.file.m4a"})
        files.writeFile(server().sound, imports.filePath(name));
    // To read its beginning fails, for root too.
    files.createSymbolicLink(imports.filePath("c.whole"), "/proc/self/mem");
    StorageImport::resume(list);
    EXPECT_TRUE(PendingImports::all().isEmpty());
    EXPECT_THAT(imports.entryList(QDir::Files), ElementsAre("c.file.m4a", "c.whole"));
    imports.removeRecursively();
}
