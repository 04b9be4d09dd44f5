// Labels: threads
#include "InHouseLibrary/Accounts/KTNSFileManagerCompound.h"

#include "InHouseLibrary/Accounts/KTACAccountLinkerSecurityScopedURL.h"
#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Accounts/KTNSMetadataQuery.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerLocal.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Tests/Support/WebDavServer.h"

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

namespace {
/// Can't remove anything.
class KeepingStore : public KTNSFileManagerLocal {
protected:
    bool doRemoveItem(const Url &url, Error *error, const Progress &) override {
        return fail(error, Error::cocoa(CocoaError::FileWriteVolumeReadOnly, url.path()));
    }
};

/// Shows other names than those that address its items.
class RenamingStore : public KTNSFileManagerLocal {
protected:
    QVariantMap doAttributesOfItem(const Url &url, Error *error, const Progress &progress) override {
        QVariantMap attributes = KTNSFileManagerLocal::doAttributesOfItem(url, error, progress);
        if (url.lastPathComponent() == "1")
            attributes.insert(KTNSFileDisplayName, "A longer name");
        return attributes;
    }
};

Url at(const QString &path) {
    return Url::fromString("tree://t/").appendingPathComponent(path);
}

KTACAccount::Pointer folderAccount(const QString &path) {
    QDir().mkpath(path);
    const auto account = KTACAccount::accountWithAccountTypeIdentifier("Files");
    EXPECT_TRUE(
        make<KTACAccountLinkerSecurityScopedURL>(account)->linkToFolder(Url::fromFilePath(path, true)));
    account->setTitle("Work");
    return account;
}

TEST(KTNSFileManagerCompoundTest, CopiesAndMovesBetweenAccounts) {
    WebDavServer server, otherServer;
    QTemporaryDir home;
    QList<KTACAccount::Pointer> accounts = {folderAccount(home.path())};
    for (const QString &address : {server.http, otherServer.http}) {
        const auto account = KTACAccount::accountWithAccountTypeIdentifier("WebDAV");
        account->setServerAddress(address + "/basic");
        account->setUsername("ann");
        account->setCredential(KTACAccountCredential{.password = "a b"});
        account->setTitle("Work");
        accounts << account;
    }
    const auto tree = make<KTNSFileManagerCompound>();
    tree->setUseDisplayNameForName(true);
    tree->addFileManagersForAccountList(accounts);
    EXPECT_EQ(tree->directoryContentsAtURL(at("")), QStringList({"Work", "Work 2", "Work 3"}));
    EXPECT_EQ(tree->accountForURL(at("Work 2/x")), accounts[1]);
    Error rootError;
    EXPECT_TRUE(tree->attributesOfFileSystemForURL(at(""), &rootError).isEmpty());
    EXPECT_FALSE(rootError);

    // Down from one server, and up to another that the same store serves.
    QDir(home.path()).mkpath("a b/c");
    QFile memo(home.filePath("a b/c/m%1.m4a"));
    ASSERT_TRUE(memo.open(QIODevice::WriteOnly) && memo.write("sound") == 5);
    memo.close();
    Error error;
    const auto progress = KTNSProgress::progress();
    EXPECT_EQ(
        tree->urlForCopyingItemAtURL(at("Work/a b"), at("Work 2/new"), &error, progress), at("Work 2/new"))
        << qPrintable(error.localizedDescription());
    EXPECT_TRUE(progress->isComplete());
    EXPECT_EQ(tree->urlForMovingItemAtURL(at("Work 2/new"), at("Work 3/moved")), at("Work 3/moved"));
    EXPECT_EQ(tree->contentsAtURL(at("Work 3/moved/c/m%1.m4a")).view(), "sound");
    EXPECT_FALSE(tree->fileExistsAtURL(at("Work 2/new"), &error));
    EXPECT_TRUE(tree->moveItemAtURL(at("Work 3/moved/c/m%1.m4a"), at("Work 3/m")));
    EXPECT_TRUE(QFile::exists(otherServer.folder() + "/basic/m"));

    // An account's own folder stays.
    EXPECT_FALSE(tree->removeItemAtURL(at("Work 3")));
    EXPECT_FALSE(tree->removeItemAtURL(at("Work 3/")));
    EXPECT_FALSE(tree->moveItemAtURL(at("Work 3"), at("Work/all")));
    EXPECT_TRUE(QFile::exists(otherServer.folder() + "/basic/m"));
    EXPECT_FALSE(tree->contentsOfDirectoryAtURL(at("none/x"), &error));
    EXPECT_TRUE(error.is(KTNSFileManagerCompoundErrorDomain, 1));
}

TEST(KTNSFileManagerCompoundTest, AnswersNamesBelowAFolderThatIsShownUnderAnother) {
    QTemporaryDir home;
    QDir(home.path()).mkpath("1");
    const auto tree = make<KTNSFileManagerCompound>();
    tree->setUseDisplayNameForName(true);
    tree->addFileManager({make<RenamingStore>(), Url::fromFilePath(home.filePath("1"), true), "X"});
    EXPECT_EQ(tree->urlForCreatingDirectoryAtURL(at("X/new"), false).path(), at("X/new").path());
    EXPECT_TRUE(QDir(home.filePath("1/new")).exists());
}

TEST(KTNSFileManagerCompoundTest, TellsWhenASourceCannotBeRemoved) {
    QTemporaryDir from, to;
    QFile file(from.filePath("m"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write("x") == 1);
    file.close();
    const auto tree = make<KTNSFileManagerCompound>();
    tree->addFileManager({make<KeepingStore>(), Url::fromFilePath(from.path(), true), "from"});
    tree->addFileManager({make<KTNSFileManagerLocal>(), Url::fromFilePath(to.path(), true), "to"});
    Error error;
    EXPECT_FALSE(tree->moveItemAtURL(at("from/m"), at("to/m"), &error));
    EXPECT_EQ(error.code(), CocoaError::FileWriteVolumeReadOnly);
    EXPECT_TRUE(QFile::exists(to.filePath("m")) && QFile::exists(from.filePath("m")));
}

TEST(KTNSMetadataQueryTest, SearchesOneAccountAfterTheOther) {
    QTemporaryDir home;
    QList<Url> scopes;
    for (const char *name : {"1", "2", "3"}) {
        const QString folder = home.filePath(name);
        QDir().mkpath(folder + "/in");
        QFile(folder + "/in/Übung.m4a").open(QIODevice::WriteOnly);
        QFile(folder + "/other.m4a").open(QIODevice::WriteOnly);
        scopes << folderAccount(folder)->serviceURL();
    }
    scopes.insert(1, Url::fromString("unknown://x/"));
    const auto predicate = Predicate::comparison(Expression::keyPath(NSMetadataItemDisplayNameKey),
        Predicate::Operator::Contains, Expression::constant("ubung"));
    const auto query = make<KTNSMetadataQuery>();
    EXPECT_FALSE(query->startQuery());
    query->setPredicate(predicate);
    query->setSearchScopes(scopes);
    query->setOperationQueue(DispatchQueue::main());
    QStringList notices;
    const Observation following = NotificationCenter::defaultCenter().addObserver(
        NSMetadataQueryDidFinishGatheringNotification,
        [&](const Notification &notice) {
            notices << QString::number(
                notice.userInfo.value(NSMetadataQueryUpdateAddedItemsKey).toList().size());
        },
        query);
    EXPECT_TRUE(query->startQuery());
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return !notices.isEmpty(); }, 30));
    EXPECT_EQ(notices, QStringList("3"));
    QStringList folders;
    for (const auto &item : query->results())
        folders << item->valueForAttribute(NSMetadataItemURLKey).value<Url>().path();
    EXPECT_EQ(folders, QStringList({"/in/Übung.m4a", "/in/Übung.m4a", "/in/Übung.m4a"}));

    // Stopped, it may begin anew at once.
    notices.clear();
    EXPECT_TRUE(query->startQuery());
    EXPECT_FALSE(query->startQuery());
    query->stopQuery();
    EXPECT_TRUE(query->startQuery());
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return notices.contains("3"); }, 30));
}

class EmptyStore : public KTNSFileManager {
protected:
    std::optional<QStringList> doContentsOfDirectory(
        const Url &, Error *, AttributesList *, const Progress &) override {
        return QStringList();
    }
};

/// Tells which of its accounts is being searched, and waits at the first for leave.
class WaitingType : public KTACAccountType {
public:
    QString identifier() const override { return "Waiting"; }
    QString schemeForAccount(const Account &) const override { return "waiting"; }
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &account) const override {
        const std::lock_guard lock(monitor());
        events << account->serverAddress();
        if (events.size() == 1) {
            hasBegun.signal();
            leave.wait();
        }
        return make<EmptyStore>();
    }
    mutable Semaphore hasBegun, leave;
    mutable QStringList events;
};

TEST(KTNSMetadataQueryTest, WaitsWhilePausedAndEndsWhenCancelled) {
    const auto type = make<WaitingType>();
    KTACAccountType::registerAccountType(type);
    const QList<Url> scopes = {
        Url::fromString("waiting://1/"), Url::fromString("waiting://2/"), Url::fromString("waiting://3/")};
    const auto predicate = Predicate::comparison(Expression::keyPath(NSMetadataItemDisplayNameKey),
        Predicate::Operator::Contains, Expression::constant("no such name"));
    const auto eventsOf = [&](bool isCancelled) {
        type->events.clear();
        std::atomic<bool> hasEnded = false;
        const auto search = KTNSMetadataQuery::startQueryForScopes(
            scopes, predicate, [&](const auto &, const Error &) { hasEnded = true; });
        type->hasBegun.wait();
        search->pause();
        type->leave.signal();
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return search->fractionCompleted() > 0.3; }, 30));
        {
            const std::lock_guard lock(type->monitor());
            type->events << "pause ends";
        }
        if (isCancelled)
            search->cancel();
        else
            search->resume();
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return hasEnded.load(); }, 30));
        return type->events;
    };
    EXPECT_EQ(eventsOf(false), QStringList({"1/", "pause ends", "2/", "3/"}));
    EXPECT_EQ(eventsOf(true), QStringList({"1/", "pause ends"}));
}
} // namespace
