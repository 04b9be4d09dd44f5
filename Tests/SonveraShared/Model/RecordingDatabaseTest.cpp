#include "SonveraShared/Model/RecordingDatabase.h"

#include "InHouseLibrary/Foundation/Files/SQLite.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Url.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/SoundFiles.h"

#include <QDir>
#include <QTemporaryDir>

#include <gmock/gmock.h>

namespace {

class RecordingDatabaseTest : public testing::Test {
protected:
    /// What the command-line program reads.
    QString sqlite(const QString &statement, const QString &name = {}) const {
        return QString::fromUtf8(outputOf(u"sqlite3"_s, {name.isEmpty() ? path : name, statement})).trimmed();
    }
    static RecordingRow addedRow(RecordingDatabase &database, const QString &title = u"a"_s) {
        RecordingRow row{.uid = u"new"_s, .title = title, .date = Date(1)};
        EXPECT_TRUE(database.addRow(row, {}, {}));
        return row;
    }

    const QTemporaryDir folder;
    const QString path = folder.filePath(u"new/recordingsdb.sql"_s);
};

const QString schema = u"SELECT sql FROM sqlite_master WHERE sql<>'' ORDER BY name"_s;

} // namespace

TEST_F(RecordingDatabaseTest, KeepsEveryValueOfARow) {
    auto database = RecordingDatabase::open(path);
    ASSERT_TRUE(database);
    RecordingRow row{.primaryKey = addedRow(*database).primaryKey,
        .uid = u"U"_s,
        .title = u"会議"_s,
        .fileName = u"a.m4a"_s,
        .date = Date(700000000.25),
        .duration = 3.5,
        .numberOfChannels = 2,
        .sampleRate = 44100,
        .fileSize = quint64(5) << 32,
        .downloaded = true,
        .star = 3,
        .tags = u"\"a\""_s,
        .ubiquitous = 1,
        .volume = 0.25,
        .volumeBoostPosition = quint64(6) << 32,
        .editList = {{.file = Url::fromFilePath(u"/a b.m4a"_s, false), .length = 2.5}},
        .fileModified = Date(2.5),
        .transcriptionType = 2,
        .reminderDate = Date(800000000),
        .reminderActive = true,
        .lastPosition = 1.25,
        .valuesBehind = 1,
        .isNameBehind = true,
        .unsavedTranscription = u"spoken"_s,
        .transcriptionEdits = {{1, 2, 0.5}, {3, 0, 4}},
        .bookmarkEdits = {{3.1, 0, 4}},
        .unsavedBookmarks = "marked",
        .movedBookmarks = {{u"B"_s, 2.5}}};
    ASSERT_TRUE(database->updateRow(row, u"spoken"_s, u"marked"_s));
    const QString columns = u"SELECT uid,title,fileName,date,playTime,channelsCount,sampleRate,fileSize,"
                            "downloaded,star,tags,ubiquitous,volume,volumeBoostPosition,fileModified,"
                            "transcriptionType,reminderDate,reminderActive,lastPosition,transcription,"
                            "bookmarksText FROM recordings"_s;
    EXPECT_EQ(sqlite(columns), u"U|会議|a.m4a|700000000.25|3.5|2|44100.0|21474836480|1|3|\"a\"|1|0.25|"
                               u"25769803776|2.5|2|800000000.0|1|"
                               "1.25|spoken|marked"_s);
    database = RecordingDatabase::open(path);
    const auto sameIn = [](const RecordingRow &one, const RecordingRow &other, auto... fields) {
        return ((one.*fields == other.*fields) && ...);
    };
    using R = RecordingRow;
    const auto rows = database->rows(false);
    ASSERT_EQ(rows.size(), 1);
    EXPECT_TRUE(sameIn(rows[0], row, &R::primaryKey, &R::uid, &R::title, &R::fileName, &R::date, &R::duration,
        &R::numberOfChannels, &R::sampleRate, &R::fileSize, &R::downloaded, &R::star, &R::tags,
        &R::ubiquitous));
    EXPECT_TRUE(sameIn(rows[0], row, &R::volume, &R::volumeBoostPosition, &R::editList, &R::fileModified,
        &R::transcriptionType, &R::reminderDate, &R::reminderActive, &R::lastPosition, &R::valuesBehind,
        &R::isNameBehind, &R::unsavedTranscription, &R::transcriptionEdits, &R::bookmarkEdits,
        &R::unsavedBookmarks, &R::movedBookmarks));

    row.title = u""_s;
    row.reminderDate.reset();
    row.editList = {};
    row.valuesBehind = 0;
    row.isNameBehind = false;
    row.unsavedTranscription = {};
    row.transcriptionEdits.clear();
    row.bookmarkEdits.clear();
    row.unsavedBookmarks = {};
    row.movedBookmarks.clear();
    ASSERT_TRUE(database->updateRow(row, {}, u""_s));
    EXPECT_EQ(sqlite(u"SELECT reminderDate,sourceFileDescriptions IS NULL,transcription,bookmarksText,"
                     "(SELECT count(*) FROM filesBehind),(SELECT count(*) FROM transcriptsBehind) FROM "
                     "recordings"_s),
        u"0.0|1|spoken||0|0"_s);
    // The user may want none.
    EXPECT_EQ(database->rows(false)[0].title, QString());
    EXPECT_FALSE(database->rows(false)[0].reminderDate);
    EXPECT_FALSE(database->rows(false)[0].valuesBehind);
}

TEST_F(RecordingDatabaseTest, NotesFilesTogetherWithTheRowsChange) {
    const auto database = RecordingDatabase::open(path);
    RecordingRow row = addedRow(*database);
    ASSERT_TRUE(database->updateRow(row, {}, {}, {{u"/a"_s, u"1"_s, FileRemoval::Never}}));
    ASSERT_TRUE(database->removeRow(row.primaryKey, {{u"/b"_s, u"2"_s}}));
    Error error;
    EXPECT_FALSE(database->updateRow(row, {}, {}, {{u"/c"_s, {}}}, &error));
    EXPECT_TRUE(error.isNoSuchFile());
    const auto files = RecordingDatabase::open(path)->removals();
    ASSERT_EQ(files.size(), 2);
    EXPECT_TRUE(files[0].path == u"/a"_s && files[0].uid == u"1"_s && files[0].trash == FileRemoval::Never);
    EXPECT_TRUE(files[1].trash == FileRemoval::AsUsual);
    EXPECT_TRUE(database->forgetRemoval(u"/a"_s));
    EXPECT_EQ(database->removals().size(), 1);
    EXPECT_TRUE(database->rows(true).isEmpty());
}

TEST_F(RecordingDatabaseTest, OldVersionsGetTheSchemaOfNewOnes) {
    RecordingDatabase::open(path);
    const QString expected = sqlite(schema);
    EXPECT_THAT(expected.toStdString(), testing::HasSubstr("'bookmarksText' VARCHAR)"));
    const QString first = u"CREATE TABLE recordings ('pk' INTEGER PRIMARY KEY, 'title' CHAR(32), 'fileName' "
                          "CHAR(32), 'date' REAL, 'playTime' REAL, 'fileSize' INTEGER, 'category' INTEGER);"
                          "CREATE TABLE categories ( 'pk' INTEGER PRIMARY KEY, 'title' CHAR(32) );"_s;
    const QString to105 = u"ALTER TABLE recordings ADD 'downloaded' INTEGER DEFAULT 0;"
                          "ALTER TABLE recordings ADD 'volume' REAL DEFAULT 0.0;"
                          "ALTER TABLE recordings ADD 'sourceFileDescriptions' BLOB DEFAULT NULL;"
                          "ALTER TABLE recordings ADD 'notification' BLOB DEFAULT NULL;"
                          "ALTER TABLE recordings ADD 'ubiquitous' INTEGER DEFAULT 0;"
                          "CREATE TABLE version ( 'version' INTEGER PRIMARY KEY );"
                          "INSERT INTO version VALUES (105);"_s;
    const QString to110 = u"UPDATE version SET version=110;"
                          "ALTER TABLE recordings ADD 'uid' CHAR(80) DEFAULT NULL;"
                          "ALTER TABLE recordings ADD 'star' INTEGER DEFAULT 0;"
                          "ALTER TABLE recordings ADD 'reminderDate' REAL DEFAULT 0;"_s;
    const QString memos =
        u"INSERT INTO recordings (title,fileName,date) VALUES ('a','a.m4a',5),(NULL,'',6);"_s;
    for (const QString &steps : {first, first + to105, first + to105 + to110}) {
        const QString old = folder.filePath(u"old.sql"_s);
        QFile::remove(old);
        sqlite(steps + memos, old);
        const auto rows = RecordingDatabase::open(old)->rows(false);
        ASSERT_EQ(rows.size(), 2);
        EXPECT_EQ(rows[0].title, u"No title"_s);
        EXPECT_EQ(rows[0].uid.size(), 36);
        EXPECT_EQ(rows[1].uid, u"a.m4a"_s);
        EXPECT_EQ(rows[1].date, Date(5));
        EXPECT_EQ(sqlite(schema, old), expected);
        EXPECT_EQ(sqlite(u"SELECT version FROM version"_s, old), u"111"_s);
        EXPECT_EQ(RecordingDatabase::open(old)->rows(false)[0].uid, rows[0].uid);
        // Another program may have upgraded it, and left them out.
        sqlite(u"UPDATE recordings SET uid=NULL"_s, old);
        EXPECT_EQ(RecordingDatabase::open(old)->rows(false)[1].uid, u"a.m4a"_s);
    }
}

// As with the list of a version that didn't know them yet.
TEST_F(RecordingDatabaseTest, AddsColumnsThatAreMissing) {
    {
        const auto database = RecordingDatabase::open(path);
        addedRow(*database, u"Memo"_s);
    }
    for (const char16_t *column : {u"tags", u"volumeBoostPosition", u"sourceFileDescriptions"})
        sqlite(u"ALTER TABLE recordings DROP COLUMN "_s + QString::fromUtf16(column));
    const auto database = RecordingDatabase::open(path);
    ASSERT_TRUE(database);
    auto rows = database->rows(true);
    ASSERT_EQ(rows.size(), 1);
    EXPECT_EQ(rows[0].title, u"Memo"_s);
    rows[0].tags = u"\"new\""_s;
    rows[0].volumeBoostPosition = 5;
    EXPECT_TRUE(database->updateRow(rows[0], {}, {}));
    const auto changed = RecordingDatabase::open(path)->rows(true);
    EXPECT_EQ(changed[0].tags, rows[0].tags);
    EXPECT_EQ(changed[0].volumeBoostPosition, 5);
}

TEST_F(RecordingDatabaseTest, SetsOnlyADamagedFileAside) {
    addedRow(*RecordingDatabase::open(path));
    sqlite(u"UPDATE version SET version=110"_s);
    {
        QProcess other;
        other.start(u"sqlite3"_s, {path});
        other.write("BEGIN IMMEDIATE;\nSELECT 1;\n");
        ASSERT_TRUE(other.waitForReadyRead(-1));
        Error error;
        EXPECT_FALSE(RecordingDatabase::open(path, &error));
        EXPECT_EQ(error.code(), CocoaError::FileLocking);
        other.kill();
        other.waitForFinished();
    }
    EXPECT_EQ(RecordingDatabase::open(path)->rows(false).size(), 1);

    QFile file(path);
    ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write("This is a letter. ") > 0);
    file.close();
    // It may have the latest changes.
    ASSERT_TRUE(FileManager::defaultManager().writeFile("a log", path + u"-wal"_s));
    const auto database = RecordingDatabase::open(path);
    ASSERT_TRUE(database);
    EXPECT_TRUE(database->rows(false).isEmpty());
    EXPECT_NE(addedRow(*database).primaryKey, 0);
    EXPECT_THAT(QDir(folder.filePath(u"new"_s)).entryList({u"*.damaged*"_s}),
        testing::IsSupersetOf({u"recordingsdb.sql.damaged"_s, u"recordingsdb.sql.damaged-wal"_s}));
}

TEST_F(RecordingDatabaseTest, StartsAnewBesideTheLogOfADeletedOne) {
    const QString other = folder.filePath(u"other.sql"_s);
    {
        const auto database = RecordingDatabase::open(path);
        EXPECT_NE(addedRow(*database).primaryKey, 0);
        ASSERT_TRUE(QFile::copy(path + u"-wal"_s, other + u"-wal"_s));
    }
    const auto database = RecordingDatabase::open(other);
    EXPECT_TRUE(database->rows(false).isEmpty());
    EXPECT_NE(addedRow(*database).primaryKey, 0);
    EXPECT_EQ(sqlite(u"PRAGMA integrity_check"_s, other), u"ok"_s);
}

TEST_F(RecordingDatabaseTest, ASnapshotIsOfOneMomentAndHoldsNobodyUp) {
    const auto database = RecordingDatabase::open(path);
    RecordingRow first = addedRow(*database), second = addedRow(*database);
    // Several pages.
    const QString text(20'000, u'x');
    const auto save = [&](int number) {
        for (RecordingRow *row : {&first, &second}) {
            row->duration = number;
            EXPECT_TRUE(database->updateRow(*row, text + QString::number(number), {}));
        }
    };
    save(0);
    std::atomic<bool> ends = false;
    std::thread writer([&] {
        for (int number = 1; !ends; ++number)
            save(number);
    });
    for (int i = 0; i < 20; ++i) {
        const QString copy = folder.filePath(u"copy%1"_s.arg(i));
        Error error;
        EXPECT_TRUE(RecordingDatabase::writeSnapshot(path, copy, &error))
            << qPrintable(error.localizedDescription());
        EXPECT_EQ(sqlite(u"PRAGMA integrity_check"_s, copy), u"ok");
        // The second memo follows the first.
        EXPECT_EQ(sqlite(u"SELECT count(*), max(playTime)-min(playTime)<=1, "
                         "min(substr(transcription,20001)=cast(playTime AS INTEGER)) FROM recordings"_s,
                      copy),
            u"2|1|1");
    }
    ends = true;
    writer.join();
    const auto contents = [&](const QString &name) {
        EXPECT_TRUE(RecordingDatabase::writeSnapshot(path, folder.filePath(name)));
        QFile file(folder.filePath(name));
        EXPECT_TRUE(file.open(QFile::ReadOnly));
        return file.readAll();
    };
    const QByteArray last = contents(u"a"_s);
    EXPECT_TRUE(last == contents(u"b"_s));
    first.star = 1;
    EXPECT_TRUE(database->updateRow(first, {}, {}));
    EXPECT_FALSE(last == contents(u"c"_s));

    Error error;
    const QString none = folder.filePath(u"none"_s), unwritten = folder.filePath(u"unwritten"_s);
    EXPECT_FALSE(RecordingDatabase::writeSnapshot(none, unwritten, &error));
    EXPECT_TRUE(error);
    EXPECT_FALSE(QFile::exists(none) || QFile::exists(unwritten));

    const QString locked = folder.filePath(u"locked"_s);
    const auto holder = SQLite::open(locked, {});
    ASSERT_TRUE(SQLite::execute(holder.get(), "CREATE TABLE a (b); BEGIN EXCLUSIVE"));
    EXPECT_FALSE(RecordingDatabase::writeSnapshot(locked, unwritten));
    EXPECT_FALSE(QFile::exists(unwritten));
}

TEST_F(RecordingDatabaseTest, FindsTextsAsTitlesAreCompared) {
    const auto database = RecordingDatabase::open(path);
    const auto add = [&](const QString &uid, const QString &transcription, const QString &bookmarks) {
        RecordingRow row = addedRow(*database, u"title"_s);
        row.uid = uid;
        EXPECT_TRUE(database->updateRow(row, transcription, bookmarks));
    };
    add(u"1"_s, u"Über alle BERGE"_s, {});
    add(u"2"_s, {}, u"plain text, 50% off"_s);
    add(u"3"_s, u"berg"_s, u"und Tal 🙂!"_s);
    add(u"4"_s, u"Zoe sagt 안녕하세요"_s, {});
    const struct {
        QString text;
        QSet<QString> uids;
    } cases[] = {{u"ÜBER"_s, {u"1"_s}}, {u"u\u0308ber*berge"_s, {u"1"_s}}, {u"berg"_s, {u"1"_s, u"3"_s}},
        {u"berge*über"_s, {}}, {u"P?AIN*OFF"_s, {u"2"_s}}, {u"50% "_s, {u"2"_s}}, {u"tal ?!"_s, {u"3"_s}},
        {u"title"_s, {}}, {u"berg?"_s, {u"1"_s}}, {u"uber"_s, {u"1"_s}}, {u"Zoë"_s, {u"4"_s}},
        {u"안?하"_s, {u"4"_s}}, {u""_s, {u"1"_s, u"2"_s, u"3"_s, u"4"_s}}};
    for (const auto &[text, uids] : cases)
        EXPECT_EQ(database->uidsContainingText(text, [] { return false; }), uids) << qPrintable(text);
    EXPECT_TRUE(database->uidsContainingText(u"berg"_s, [] { return true; }).isEmpty());
}

TEST_F(RecordingDatabaseTest, NotesOfADeletedMemoAreNotTheNextOnes) {
    auto database = RecordingDatabase::open(path);
    RecordingRow row = addedRow(*database);
    row.unsavedTranscription = u"old words"_s;
    row.fingerprint = 5;
    row.valuesBehind = 1;
    ASSERT_TRUE(database->updateRow(row, {}, {}));
    database = nullptr;
    // As a version does that doesn't know of them.
    sqlite(u"DELETE FROM recordings; INSERT INTO recordings (pk,uid,title) VALUES (%1,'other','b')"_s.arg(
        row.primaryKey));
    const auto rows = RecordingDatabase::open(path)->rows(false);
    ASSERT_EQ(rows.size(), 1);
    EXPECT_EQ(rows[0].primaryKey, row.primaryKey);
    EXPECT_EQ(rows[0].uid, u"other"_s);
    EXPECT_TRUE(rows[0].unsavedTranscription.isNull());
    EXPECT_EQ(rows[0].fingerprint + rows[0].valuesBehind, 0u);
}
