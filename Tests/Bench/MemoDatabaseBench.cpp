// The memo list from its database to the sorted array, and texts found in it, each beside plain SQLite.

#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Bench/Times.h"

#include <QFileInfo>
#include <QProcess>
#include <QTemporaryDir>

#include <cstdio>

#include <sqlite3.h>

namespace {

constexpr int count = 10'000;

/// Answers how many rows there were.
int run(const QString &path, const char *text) {
    sqlite3 *database = nullptr;
    sqlite3_stmt *statement = nullptr;
    int rows = 0;
    if (sqlite3_open(path.toUtf8().constData(), &database) == SQLITE_OK &&
        sqlite3_prepare_v2(database, text, -1, &statement, nullptr) == SQLITE_OK)
        while (sqlite3_step(statement) == SQLITE_ROW) {
            for (int column = 0; column < sqlite3_column_count(statement); ++column)
                sqlite3_column_text(statement, column);
            ++rows;
        }
    sqlite3_finalize(statement);
    sqlite3_close(database);
    return rows;
}

void expect(bool holds) {
    if (!holds)
        std::abort();
}

} // namespace

int main() {
    const QTemporaryDir home;
    qputenv("SONVERA_HOME", home.path().toUtf8());
    const QString path = home.filePath(u"recordingsdb.sql"_s);
    RecordingDatabase::open(path);
    run(path, "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<10000) "
              "INSERT INTO recordings "
              "(uid,title,fileName,date,playTime,channelsCount,sampleRate,fileSize,star,tags,"
              "ubiquitous,fileModified,reminderDate,reminderActive,transcription) "
              "SELECT 'U-'||i,'Memo '||i,'Memo "
              "'||i||'.m4a',600000000+i*7919%10000,i,1,44100,i*1000,i%3,'\"work\"',-1,"
              "600000000,iif(i%10=0,900000000.0,0),i%10=0,replace(hex(zeroblob(100)),'00','so we talked on "
              "')||i FROM n");

    RecordingListWithDBStorage::Pointer list;
    const double loaded = medianMilliseconds([&] {
        list.reset();
        list = make<RecordingListWithDBStorage>(path);
        expect(list->count() == count);
    });
    const double selected = medianMilliseconds([&] {
        expect(run(path, "SELECT pk,uid,title,fileName,date,playTime,channelsCount,sampleRate,fileSize,"
                         "downloaded,star,tags,ubiquitous,volume,volumeBoostPosition,sourceFileDescriptions,"
                         "fileModified,transcriptionType,reminderDate,reminderActive,lastPosition "
                         "FROM recordings ORDER BY date DESC") == count);
    });
    std::printf("%d memos from the database to the sorted array: %.1f ms; one SELECT: %.1f ms\n", count,
        loaded, selected);
    const double found = medianMilliseconds([&] {
        expect(list->recordingUIDsContainingText(u"TALKED ON 77"_s, KTNSProgress::progress()).size() == 111);
    });
    const double liked = medianMilliseconds([&] {
        expect(run(path, "SELECT uid FROM recordings WHERE transcription LIKE '%TALKED ON 77%' OR "
                         "bookmarksText LIKE '%TALKED ON 77%'") == 111);
    });
    std::printf("A text among 1600 characters each: %.1f ms; LIKE: %.1f ms\n", found, liked);

    const QString copy = home.filePath(u"copy"_s);
    const double copied = medianMilliseconds([&] {
        QFile::remove(copy);
        expect(RecordingDatabase::writeSnapshot(path, copy));
    });
    const double backedUp = medianMilliseconds([&] {
        QFile::remove(copy);
        expect(QProcess::execute(u"sqlite3"_s, {path, u".backup "_s + copy}) == 0);
    });
    std::printf("A snapshot of %.1f MB: %.1f ms; sqlite3's .backup: %.1f ms\n",
        double(QFileInfo(copy).size()) / 1e6, copied, backedUp);
}
