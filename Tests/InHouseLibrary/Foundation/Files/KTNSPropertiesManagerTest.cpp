/*
 * Checks a store that keeps values by name and file name in an SQLite database, above all what
 * survives when the file is damaged, locked or unable to grow. Every test has its own folder with
 * one database path. The tests work through a manager from open() and change the same file behind
 * its back, over a second SQLite connection or as plain bytes. Then they compare what the manager
 * answers, what it logs and which files it leaves beside the database. Tests that change state of
 * the whole process, such as the file size limit or the shared patience, put it back before they
 * end.
 */
#include "InHouseLibrary/Foundation/Files/KTNSPropertiesManager.h"

#include "Platform/Files/Containers.h"
#include "Platform/Kernel/SystemLog.h"

#include <QTemporaryDir>

#include <csignal>

#include <sqlite3.h>
#include <sys/resource.h>

namespace {

const QString name = u"Bookmarks"_s;

class KTNSPropertiesManagerTest : public testing::Test {
protected:
    KTNSPropertiesManagerTest() {
        setSystemLogHandler([this](const QString &line) { log.append(line); });
    }
    ~KTNSPropertiesManagerTest() override {
        // Managers are freed while the log handler is still set and the folder still exists. The
        // handler has to go here because it writes to log, which is destroyed right after this
        // body.
        KTNSPropertiesManager::freePropertiesManagers();
        setSystemLogHandler({});
    }

    // Makes a new manager at every call instead of asking for the shared one, so a second open()
    // has to find the values in the file.
    KTNSPropertiesManager::Pointer open(bool recreate = false) {
        return make<KTNSPropertiesManager>(path, recreate);
    }

    void execute(const char *sql) {
        sqlite3 *database = nullptr;
        sqlite3_open(path.toUtf8().constData(), &database);
        EXPECT_EQ(sqlite3_exec(database, sql, nullptr, nullptr, nullptr), SQLITE_OK);
        sqlite3_close(database);
    }

    /// A database of many pages, and some of them overwritten.
    void makeDamaged(const QList<qint64> &pages) {
        QFile::remove(path);
        // The manager is dropped at once. It is needed because making it creates the table that
        // the INSERT below fills.
        open();
        sqlite3 *database = nullptr;
        sqlite3_open(path.toUtf8().constData(), &database);
        sqlite3_exec(database, "BEGIN", nullptr, nullptr, nullptr);
        sqlite3_stmt *insert = nullptr;
        sqlite3_prepare_v2(database, "INSERT INTO properties (name,fileName,data) VALUES('Bookmarks',?,?)",
            -1, &insert, nullptr);
        for (int i = 0; i < 400; ++i) {
            const QByteArray file = QByteArray::number(i);
            // Lengths run from 0 to 990 letters in steps of ten, four times over, which makes
            // 198,000 letters. The check below wants more than 163,840 bytes, so that page 30, the
            // highest one damaged, exists.
            const QByteArray data = KTNSPropertiesManager::dataArchivingProperty(QString(i % 100 * 10, u'x'));
            // SQLITE_TRANSIENT lets SQLite take its own copy, since the binding outlives the byte
            // arrays of this round.
            sqlite3_bind_text(insert, 1, file.constData(), -1, SQLITE_TRANSIENT);
            sqlite3_bind_blob(insert, 2, data.constData(), int(data.size()), SQLITE_TRANSIENT);
            sqlite3_step(insert);
            sqlite3_reset(insert);
        }
        sqlite3_finalize(insert);
        sqlite3_exec(database, "COMMIT", nullptr, nullptr, nullptr);
        sqlite3_close(database);
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::ReadWrite));
        ASSERT_GT(file.size(), 40 * 4096);
        for (const qint64 page : pages) {
            // SQLite counts pages from 1, so page 20 begins at 19 * 4096 = 77824. Page 1 also
            // holds the header of the database and its schema.
            file.seek((page - 1) * 4096);
            file.write(QByteArray(4096, '\xa5'));
        }
    }

    // Must stand before path, whose initial value is made from it.
    QTemporaryDir folder;
    const QString path = folder.filePath(u"store.archive"_s);
    QStringList log;
};

TEST_F(KTNSPropertiesManagerTest, OneManagerForEachDatabase) {
    const QString relative = u"Bookmarks.archive"_s;
    const QString absolute = Containers::library() + u"/Sonvera/Bookmarks.archive"_s;
    EXPECT_EQ(KTNSPropertiesManager::pathInLibraryIfRelativePath(relative), absolute);
    EXPECT_EQ(KTNSPropertiesManager::pathInLibraryIfRelativePath(path), path);
    const auto manager = KTNSPropertiesManager::propertiesManagerWithFile(relative);
    // Both spellings have to lead to the same manager, so the path is completed before the
    // managers are compared.
    EXPECT_EQ(manager, KTNSPropertiesManager::propertiesManagerWithFile(absolute));
    EXPECT_TRUE(QFile::exists(absolute));
}

TEST_F(KTNSPropertiesManagerTest, KeepsOneValueForEachPair) {
    // Pasted into SQL text, the quote would end the literal and the dashes would hide the rest, so
    // this name only works if it is bound as a value.
    const QString odd = u"a' OR 1=1 --.m4a"_s;
    auto manager = open();
    EXPECT_TRUE(manager->setProperty(1, name, odd));
    // The same pair again: the list takes the place of 1, which the size of 2 shows after
    // reopening.
    EXPECT_TRUE(manager->setProperty(QVariantList{2, u"x"_s}, name, odd));
    EXPECT_TRUE(manager->setProperty(3, u"Other"_s, odd));
    EXPECT_TRUE(manager->setProperty(4, name, u"b"_s));
    // A value without an archived form leaves the old one.
    EXPECT_FALSE(manager->setProperty(variantOf(make<Object>()), name, u"b"_s));
    manager = open();
    EXPECT_EQ(manager->propertyWithName(name, odd).toList().size(), 2);
    EXPECT_EQ(manager->propertiesForFile(odd).keys(), QStringList({name, u"Other"_s}));
    EXPECT_EQ(manager->propertiesWithName(name).value(u"b"_s), 4);
    EXPECT_FALSE(manager->propertyWithName(name, u"c"_s).isValid());
    // Deleting what does not exist counts as success, while reading it gives an invalid value.
    EXPECT_TRUE(manager->deletePropertyWithName(name, u"c"_s));
    EXPECT_TRUE(manager->deletePropertiesForFile(odd));
    EXPECT_EQ(manager->propertiesWithName(name).size(), 1);
    EXPECT_TRUE(manager->deleteAllProperties());
    EXPECT_TRUE(manager->propertiesWithName(name).isEmpty());
}

TEST_F(KTNSPropertiesManagerTest, MakesAMissingTable) {
    ASSERT_TRUE(open()->setProperty(1, name, name));
    // No manager is open at this point. The next one has to make the table itself, although the
    // file is a valid database.
    execute("DROP TABLE properties");
    const auto manager = open();
    EXPECT_TRUE(manager->setProperty(2, name, name));
    EXPECT_EQ(manager->propertyWithName(name, name), 2);
}

TEST_F(KTNSPropertiesManagerTest, ReadableRowsSurviveADamagedPage) {
    // Covers single pages, two at once, and page 1, without which SQLite no longer takes the file
    // for a database.
    for (const QList<qint64> &pages : {QList<qint64>{3}, {20}, {10, 30}, {1}, {2}, {1, 2}}) {
        makeDamaged(pages);
        const auto manager = open();
        EXPECT_TRUE(manager->setProperty(u"new"_s, name, u"new"_s)) << pages.first();
        const QVariantMap values = manager->propertiesWithName(name);
        // Of 401 rows at least 351 must remain, so the damage may cost no more than 50.
        EXPECT_GT(values.size(), 350) << pages.first();
        EXPECT_EQ(values.value(u"new"_s), u"new"_s);
        EXPECT_FALSE(QFile::exists(path + u"~backup"_s));
        // Succeeds only if the damaged original was set aside, and clears it away for the next
        // round.
        EXPECT_TRUE(QFile::remove(path + u".damaged"_s));
        execute("PRAGMA integrity_check");
    }
}

TEST_F(KTNSPropertiesManagerTest, ARepairThatCannotWriteLosesNothing) {
    makeDamaged({20});
    const auto manager = open(true);
    // Stands for a full disk.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    // Only the soft limit drops, to 65,536 bytes, which is less than the database already has. The
    // hard limit stays, because an ordinary process could not raise it again. Ignoring the signal
    // turns a write beyond the limit into an error instead of the end of the process.
    const rlimit small{16 * 4096, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    // With no room for a repair the answer is empty. The same manager finds the rows once the
    // limit is back, so the failed attempt has left the damaged file in place, even though
    // recreating was allowed.
    EXPECT_TRUE(manager->propertiesWithName(name).isEmpty());
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_GT(manager->propertiesWithName(name).size(), 350);
}

TEST_F(KTNSPropertiesManagerTest, AnUnusableFileIsSetAsideUnlessItMayBeRecreated) {
    for (const bool mayRecreate : {false, true}) {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(QByteArray("no database").repeated(1000));
        // Closing writes out the buffered bytes before the manager looks at the file.
        file.close();
        const QString aside = path + u".damaged"_s;
        QFile::remove(aside);
        const auto manager = open(mayRecreate);
        EXPECT_TRUE(manager->setProperty(1, name, name));
        EXPECT_EQ(manager->propertyWithName(name, name), 1);
        // The text has 11 letters and is repeated 1000 times, hence 11000. A file that does not
        // exist has size 0, so the other case means that nothing was set aside.
        EXPECT_EQ(QFile(aside).size(), mayRecreate ? 0 : 11000);
    }
}

TEST_F(KTNSPropertiesManagerTest, TellsALockedDatabaseFromOneWithoutTheValue) {
    ASSERT_TRUE(open()->setProperty(1, name, name));
    const auto isLocked = [&](const KTNSPropertiesManager::Pointer &manager) {
        // The value is invalid both when the database is locked and when there is none, so only
        // the error tells the two apart.
        Error error;
        EXPECT_FALSE(manager->propertyWithName(name, name, &error).isValid());
        return error.is(CocoaErrorDomain, CocoaError::FileLocking);
    };
    // Shared by all managers. One millisecond keeps the test from waiting for a lock that it holds
    // itself.
    const auto patience = KTNSPropertiesManager::patience.exchange(std::chrono::milliseconds(1));
    sqlite3 *other = nullptr;
    sqlite3_open(path.toUtf8().constData(), &other);
    sqlite3_exec(other, "BEGIN EXCLUSIVE", nullptr, nullptr, nullptr);
    // This manager may recreate its file, and below it is even asked to repair it. Neither may
    // happen because of a lock, which the value 1 proves once the lock is gone.
    const auto manager = open(true);
    EXPECT_TRUE(isLocked(manager));
    manager->fixCorruptedDB();
    sqlite3_exec(other, "COMMIT", nullptr, nullptr, nullptr);
    Error error;
    EXPECT_EQ(manager->propertyWithName(name, name, &error), 1);
    EXPECT_FALSE(manager->propertyWithName(name, path, &error).isValid());
    EXPECT_FALSE(error);
    sqlite3_exec(other, "BEGIN EXCLUSIVE", nullptr, nullptr, nullptr);
    EXPECT_TRUE(isLocked(manager));
    // Closing also rolls back the transaction that is still open.
    sqlite3_close(other);
    KTNSPropertiesManager::patience = patience;
}

TEST_F(KTNSPropertiesManagerTest, StoresTogetherAllOrNothing) {
    const auto manager = open();
    const auto store = [&](const QStringList &names) {
        return manager->changeTogether([&] {
            // Each round overwrites the answer, so a failure at "b" is forgotten once "c" has been
            // tried. changeTogether() must notice by itself that a change failed.
            bool areStored = true;
            // Whoever doesn't look at an answer must not change it.
            for (const QString &each : names)
                areStored = manager->setProperty(1, name, each);
            return areStored;
        });
    };
    // As when the disk is full, SQLite takes back what came before.
    execute("CREATE TRIGGER full BEFORE INSERT ON properties WHEN new.fileName='b' BEGIN "
            "SELECT RAISE(ROLLBACK, 'disk full'); END");
    // The rollback at "b" ends the whole transaction and takes "a" with it. Without further care
    // "c" would then be stored on its own, which the empty list below rules out.
    const auto names = [&] { return QStringList(manager->propertiesWithName(name).keys()); };
    EXPECT_FALSE(store({u"a"_s, u"b"_s, u"c"_s}));
    EXPECT_EQ(names(), QStringList());
    EXPECT_TRUE(store({u"a"_s, u"c"_s}));
    EXPECT_EQ(names(), (QStringList{u"a"_s, u"c"_s}));
    // The deletion is carried out, but the function answers false, so it is taken back and both
    // names remain.
    EXPECT_FALSE(manager->changeTogether([&] { return manager->deleteAllProperties() && false; }));
    EXPECT_EQ(names().size(), 2);
    EXPECT_TRUE(manager->moveProperties(u"a"_s, u"c"_s));
    EXPECT_EQ(names(), QStringList(u"c"_s));
    // Nothing is left under "a" now. The move still succeeds, and it must not clear "c" to make
    // room for nothing.
    EXPECT_TRUE(manager->moveProperties(u"a"_s, u"c"_s));
    EXPECT_EQ(names(), QStringList(u"c"_s));
}

TEST_F(KTNSPropertiesManagerTest, ReportsWhatItCannotWrite) {
    const auto manager = open();
    ASSERT_TRUE(manager->setProperty(1, name, name));
    // The trigger fires on UPDATE alone, so the test relies on setProperty() changing an existing
    // row in place. Deleting and inserting it anew would pass the trigger by.
    execute("CREATE TRIGGER full BEFORE UPDATE ON properties BEGIN SELECT RAISE(ABORT, 'disk full'); END");
    EXPECT_FALSE(manager->setProperty(2, name, name));
    // Has to stop the test on failure, since first() needs a line. One failed write logs exactly
    // one line.
    ASSERT_EQ(log.size(), 1);
    EXPECT_TRUE(log.first().contains(u"disk full"_s)) << log.first().toStdString();
    EXPECT_EQ(manager->propertyWithName(name, name), 1);
}

} // namespace
