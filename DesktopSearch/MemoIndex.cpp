/*
 * Reads memos out of the SQLite database for desktop searches. Both searches run over forEachRow,
 * which opens the database anew for each call, hands over one row at a time and calls nothing
 * while a lock code is set. Transcripts and bookmarks are searched as the row's own UTF-8 bytes,
 * without a copy of these long texts.
 */
#include "DesktopSearch/MemoIndex.h"

#include "InHouseLibrary/Foundation/Files/SQLite.h"
#include "InHouseLibrary/Services/KTNSLockCodesManager.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Settings/Defaults.h"
#include "SonveraShared/Model/TagList.h"
#include "SonveraShared/Model/TextSearch.h"

#include <sqlite3.h>

using namespace std::chrono_literals;

namespace {
// In the order of the columns in forEachRow's SELECT; the two have to change together.
enum Column { Uid, Title, RecordingDate, Tags, Transcript, Bookmarks };

QByteArrayView bytesIn(sqlite3_stmt *row, Column column) {
    // The text is asked for before its size, as this call may convert the value to UTF-8, and the
    // size is that of the converted text. A NULL column gives an empty view. The bytes last only
    // until the next step of the statement.
    const auto *bytes = reinterpret_cast<const char *>(sqlite3_column_text(row, column));
    return {bytes, bytes ? sqlite3_column_bytes(row, column) : 0};
}

QString textIn(sqlite3_stmt *row, Column column) {
    return QString::fromUtf8(bytesIn(row, column));
}

/// Whether the user has set a code, which the desktop doesn't ask for.
bool isLocked() {
    Error error;
    const QVariant settings = PropertyList::readFile(Defaults::standardPath(), &error);
    // Settings that can't be read may hold a code.
    return settings.isValid() ? !settings.toMap().value(KTUILockViewControllerCodeKey).toString().isEmpty()
                              : !error.isNoSuchFile();
}

/// Calls for each memo, the newest first. There are none for the desktop while a code is set.
void forEachRow(const QString &path, const std::function<void(sqlite3_stmt *)> &call) {
    if (isLocked())
        return;
    const SQLite::Database database = SQLite::openForReading(path, 1s);
    const SQLite::Statement rows = SQLite::prepare(database.get(),
        "SELECT uid,title,date,tags,transcription,bookmarksText FROM recordings "
        "WHERE ifnull(uid,'')<>'' ORDER BY date DESC");
    while (rows && sqlite3_step(rows.get()) == SQLITE_ROW)
        call(rows.get());
}

FoundMemo memoIn(sqlite3_stmt *row) {
    return {textIn(row, Uid), textIn(row, Title), Date(sqlite3_column_double(row, RecordingDate))};
}
} // namespace

QList<FoundMemo> MemoIndex::memosWithWords(const QStringList &words) const {
    struct Word {
        QString folded;
        TextSearch search;
    };
    std::vector<Word> wanted;
    for (const QString &word : wordsToFind(words.join(u' ')))
        wanted.push_back({searchable(word), TextSearch(word)});
    QList<FoundMemo> found;
    // Without this, a search for nothing would find all memos, as all_of is true for an empty
    // list.
    if (wanted.empty())
        return found;
    forEachRow(m_path, [&](sqlite3_stmt *row) {
        FoundMemo memo = memoIn(row);
        const QString title = searchable(memo.title);
        const QString tags = searchable(TagList::descriptionForStringWithTags(textIn(row, Tags)));
        const auto isInTitle = [&](const Word &word) { return title.contains(word.folded); };
        const auto isInMemo = [&](const Word &word) {
            return isInTitle(word) || tags.contains(word.folded) ||
                   word.search.isIn(bytesIn(row, Transcript)) || word.search.isIn(bytesIn(row, Bookmarks));
        };
        // The words may be spread over the fields: with one in the title and another in the
        // transcript the memo is found, but isInTitle becomes false.
        if (!std::ranges::all_of(wanted, isInMemo))
            return;
        memo.isInTitle = std::ranges::all_of(wanted, isInTitle);
        found.append(memo);
    });
    return found;
}

// In the order of the database, not of `uids`; a uid that isn't there is left out.
QList<FoundMemo> MemoIndex::memosWithUids(const QStringList &uids) const {
    QList<FoundMemo> found;
    forEachRow(m_path, [&](sqlite3_stmt *row) {
        if (uids.contains(textIn(row, Uid)))
            found.append(memoIn(row));
    });
    return found;
}
