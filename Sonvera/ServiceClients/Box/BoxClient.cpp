/*
 * Turns the operations of CloudClient into requests to Box and the answers back into plain maps. A
 * request is made in a lambda that BoxCalls runs and waits for; itemIn() and pageIn() then check
 * the answer and put Date values in place of date texts. An upload goes in one request or in
 * pieces, by its size, and after a doubtful failure it looks whether the file has arrived before
 * it reports an error. Except for signIn(), open() must come first, as it makes the m_calls that
 * the requests go through.
 */
#include "Sonvera/ServiceClients/Box/BoxClient.h"

#include "Sonvera/ServiceClients/Box/BoxPieceUpload.h"
#include "Sonvera/ServiceClients/FileHashes.h"
#include "Sonvera/ServiceClients/ServiceConnection.h"

#include <algorithm>

namespace {
const QString itemFields =
    u"type,name,size,created_at,content_created_at,modified_at,content_modified_at,etag"_s;
constexpr int mostListed = 1000, mostFound = 200;
/// The service finds no more.
constexpr qint64 lastFound = 10000;

// "files/7" gives "7". A text without a slash comes back whole, so a bare number works as well.
QString numberIn(const QString &item) {
    return item.section(u'/', -1);
}

// A date that is missing or can't be read is removed, so that a caller finds a Date under these
// names or nothing, but no text.
QVariantMap fieldsOf(const BoxItem &item) {
    QVariantMap fields = item.rawResponseJSON();
    for (const auto &[name, date] : {std::pair("created_at", item.createdAt()),
             std::pair("modified_at", item.modifiedAt()), std::pair("trashed_at", item.trashedAt()),
             std::pair("content_created_at", item.contentCreatedAt()),
             std::pair("content_modified_at", item.contentModifiedAt())}) {
        if (date)
            fields[name] = QVariant::fromValue(*date);
        else
            fields.remove(name);
    }
    return fields;
}

/// What an answer tells of one item. One that names none fails: it doesn't say that there is none.
template <typename Item>
QVariantMap itemIn(const std::optional<Item> &answer, Error *error) {
    if (answer && !answer->modelID().isEmpty() && (answer->type() == u"file" || answer->type() == u"folder"))
        return fieldsOf(*answer);
    // Without an answer, the error is the failed call's own and stays as it is.
    if (answer)
        fail(error, Error::url(UrlError::CannotParseResponse));
    return {};
}

/// The same of a page, without what follows it. The service says `proof` of each.
std::optional<CloudClient::Page> pageIn(
    const std::optional<BoxCollection> &answer, const QString &proof, Error *error) {
    if (!answer)
        return std::nullopt;
    const QVariantMap JSON = answer->rawResponseJSON();
    // Read as an empty page, such an answer would say that a folder is empty or that nothing was
    // found.
    if (!isNumber(JSON.value(proof)) || !isList(JSON.value(u"entries"_s))) {
        fail(error, Error::url(UrlError::CannotParseResponse));
        return std::nullopt;
    }
    CloudClient::Page page;
    // Entries that aren't maps give no model, and those of unknown types a plain BoxModel that
    // isn't a BoxItem. Both are left out, so a page may have fewer items than numberOfEntries().
    for (qsizetype index = 0; index < answer->numberOfEntries(); ++index)
        if (const auto model = answer->modelAtIndex(index))
            if (const auto *const item = dynamic_cast<const BoxItem *>(model.get()))
                page.items.append(fieldsOf(*item));
    return page;
}

// Takes over no dates; upload() adds them for files itself.
template <typename Builder>
Builder builderFor(const CloudItem &item) {
    Builder builder;
    builder.name = item.name;
    builder.parentID = item.folder;
    return builder;
}
} // namespace

CloudSignIn BoxClient::signIn(const QVariantMap &) const {
    return {.address = m_addresses.account + "/api/oauth2/authorize",
        .tokenAddress = m_addresses.api + "/oauth2/token",
        .takesProof = false};
}

const BoxItemsResourceManager &BoxClient::managerOf(const QString &item) const {
    if (item.startsWith(u"files/"))
        return m_calls->files();
    return m_calls->folders();
}

QVariantMap BoxClient::information(const QString &item, Error *error, const Progress &progress) {
    // BoxCalls may make the call again, with a new login or after a pause, so the lambda makes a
    // new operation each time and leaves what it captures unchanged. Capturing by reference works
    // because ask() waits for the end of the call.
    const auto answer = m_calls->ask<BoxItem>(
        [&](const auto &success, const auto &failure) {
            return managerOf(item).infoWithID(numberIn(item), {}, success, failure);
        },
        error, progress);
    return itemIn(answer, error);
}

std::optional<CloudClient::Items> BoxClient::children(
    const QString &folder, Error *error, const Progress &progress) {
    Items items;
    BoxAPIRequestBuilder builder;
    // By their numbers in the list, items would be left out while others go.
    builder.queryStringParameters = {{"fields", itemFields}, {"limit", mostListed}, {"usemarker", "true"}};
    QString next;
    // The first request goes without a marker. Each answer names the one for the next page, and an
    // answer without it is the last.
    do {
        const auto answer = m_calls->ask<BoxCollection>(
            [&](const auto &success, const auto &failure) {
                return m_calls->folders().folderItemsWithID(folder, builder, success, failure);
            },
            error, progress);
        const auto page = pageIn(answer, u"limit"_s, error);
        // One failed page fails the whole list, as the items so far would look like all that the
        // folder has.
        if (!page)
            return std::nullopt;
        items += page->items;
        next = answer->rawResponseJSON().value(u"next_marker"_s).toString();
        builder.queryStringParameters[u"marker"_s] = next;
    } while (!next.isEmpty());
    return items;
}

std::optional<CloudClient::Page> BoxClient::search(
    const QVariantMap &query, const QString &next, Error *error, const Progress &progress) {
    const BoxSearch search = {query["text"].toString(), query["folder"].toString(),
        query["onlyNames"].toBool(), query["extensions"].toStringList()};
    // The offset that the page before left in its `next`. An empty text reads as 0, the beginning.
    const qint64 offset = next.toLongLong();
    BoxAPIRequestBuilder builder;
    builder.queryStringParameters = {
        {"fields", itemFields + ",path_collection"}, {"limit", mostFound}, {"offset", offset}};
    const auto answer = m_calls->ask<BoxCollection>(
        [&](const auto &success, const auto &failure) {
            return m_calls->folders().searchFolderItems(search, builder, success, failure);
        },
        error, progress);
    auto page = pageIn(answer, u"total_count"_s, error);
    if (!page)
        return std::nullopt;
    // The service may take less for a page than it is asked for, and leave out items that it doesn't show.
    const qint64 length = answer->rawResponseJSON().value(u"limit"_s).toLongLong();
    // Goes on by the length that the service took for the page, not by the items kept, or some
    // would be found twice. At offset 200, a limit of 100 and 80 entries give 200 + max(min(100,
    // 200), 80) = 300. Without a limit in the answer, the entries count.
    const qint64 following =
        offset + std::max<qint64>(std::min<qint64>(length, mostFound), answer->numberOfEntries());
    // An offset that doesn't grow would bring the same page forever. totalCount() has a value
    // here, as pageIn() refuses an answer whose total_count isn't a number. With 450 found and
    // full pages, they begin at 0, 200 and 400, and 600 is past the end.
    if (following > offset && following <= lastFound && double(following) < *answer->totalCount())
        page->next = QString::number(following);
    return page;
}

QVariantMap BoxClient::createFolder(const CloudItem &folder, Error *error, const Progress &progress) {
    const auto answer = m_calls->ask<BoxFolder>(
        [&](const auto &success, const auto &failure) {
            return m_calls->folders().createFolder(
                builderFor<BoxFoldersRequestBuilder>(folder), success, failure);
        },
        error, progress);
    return itemIn(answer, error);
}

QVariantMap BoxClient::copy(
    const QString &item, const CloudItem &to, Error *error, const Progress &progress) {
    const auto answer = m_calls->ask<BoxItem>(
        [&](const auto &success, const auto &failure) {
            return managerOf(item).copyWithID(
                numberIn(item), builderFor<BoxItemsRequestBuilder>(to), success, failure);
        },
        error, progress);
    return itemIn(answer, error);
}

QVariantMap BoxClient::change(
    const QString &item, const CloudItem &to, Error *error, const Progress &progress) {
    const auto answer = m_calls->ask<BoxItem>(
        [&](const auto &success, const auto &failure) {
            return managerOf(item).editWithID(
                numberIn(item), builderFor<BoxItemsRequestBuilder>(to), success, failure);
        },
        error, progress);
    return itemIn(answer, error);
}

bool BoxClient::remove(const QString &item, Error *error, const Progress &progress) {
    BoxAPIRequestBuilder builder;
    if (!item.startsWith(u"files/"))
        builder = BoxFoldersRequestBuilder(/*isRecursive=*/true);
    // What the answer says doesn't matter: having one means that the call succeeded.
    return m_calls
        ->ask<QString>(
            [&](const auto &success, const auto &failure) {
                return managerOf(item).deleteWithID(numberIn(item), builder, success, failure);
            },
            error, progress)
        .has_value();
}

bool BoxClient::download(
    const QString &item, const QString &toFile, const QString &, Error *error, const Progress &progress) {
    return m_calls
        ->transfer<QString>(
            [&](const BoxCalls::Success<QString> &success) {
                const auto operation = m_calls->files().downloadFileWithID(numberIn(item), toFile, {});
                // transfer() keeps a single value, so the count of bytes is dropped here.
                operation->success = [success](const QString &ID, qint64) { success(ID); };
                return operation;
            },
            0, error, progress)
        .has_value();
}

// Sends the file once. Exactly 50,000,000 bytes still go in one request, one byte more goes in
// pieces. A null `replacing` makes a new file; otherwise the file with that number is overwritten.
QVariantMap BoxClient::send(const CloudUpload &upload, const DiskFile &source,
    const BoxFilesRequestBuilder &builder, Error *error, const Progress &progress) {
    const auto length = source.size(error);
    if (!length)
        return {};
    const quint64 size = *length;
    if (size > largestSingleUpload)
        return itemIn(uploadInPieces(*m_calls, source, upload.replacing, builder, error, progress), error);
    const BoxFileContents contents = {{.file = source.lastingPath(), .length = size}, upload.mimeType};
    const auto answer = m_calls->transfer<BoxFile>(
        [&](const auto &success) {
            return upload.replacing.isNull()
                       ? m_calls->files().uploadFile(contents, builder, success)
                       : m_calls->files().overwriteFileWithID(upload.replacing, contents, builder, success);
        },
        0, error, progress);
    return itemIn(answer, error);
}

// Finds a new file by its name in the folder, as its number was lost with the answer. Errors of
// this search are dropped and count as not arrived, so that upload() goes by the error of the
// sending.
QVariantMap BoxClient::arrivedFile(
    const CloudUpload &upload, const DiskFile &source, const Progress &progress) {
    QString number = upload.replacing;
    if (number.isNull())
        for (const QVariantMap &item : children(upload.item.folder, nullptr, progress).value_or(Items()))
            if (item["type"] == "file" && item["name"] == upload.item.name)
                number = item["id"].toString();
    const QVariantMap there =
        number.isNull() ? QVariantMap() : information("files/" + number, nullptr, progress);
    // The place or name alone proves nothing, as an older file may stand there; nor does an answer
    // without a hash.
    const QString hash = there["sha1"].toString();
    return !hash.isEmpty() && hash == sha1Hash(source) ? there : QVariantMap();
}

QVariantMap BoxClient::upload(const CloudUpload &upload, Error *error, const Progress &progress) {
    DiskFile source;
    const auto size =
        source.open(upload.file, DiskFile::Mode::Reading, error) ? source.size(error) : std::nullopt;
    if (!size)
        return {};
    progress->setTotalUnitCount(static_cast<qint64>(*size));
    auto builder = builderFor<BoxFilesRequestBuilder>(upload.item);
    builder.contentCreatedAt = upload.item.creationDate;
    builder.contentModifiedAt = upload.item.modificationDate;
    // Sends twice at most. The second time comes only when the session of a large file was gone
    // and the file isn't there; other failures are reported at once.
    for (bool isFirst = true;; isFirst = false) {
        Error reason;
        QVariantMap file = send(upload, source, builder, &reason, progress);
        // A session ends with the file, but it may end before.
        const bool hasSessionEnded = *size > largestSingleUpload && reason.is(CloudClientErrorDomain, 404);
        // The file may have arrived, and only the answer was lost.
        if (hasSessionEnded || mayBeDone(reason))
            file = arrivedFile(upload, source, progress);
        if (!file.isEmpty())
            return file;
        if (!hasSessionEnded || !isFirst) {
            fail(error, reason);
            return {};
        }
    }
}
