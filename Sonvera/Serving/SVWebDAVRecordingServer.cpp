/*
 * Lets browsers and network drives read and change the memos. The base class takes the requests
 * apart and calls the overrides here, which hand the work to m_memos and turn its results into
 * HTTP status codes. The root address is answered with an HTML page filled from a template in the
 * bundle; other addresses lead to single memos. init has to run before the first request, as it
 * creates the file manager that the overrides use. Both shared servers work on the same list, each
 * with a file manager of its own.
 */
#include "Sonvera/Serving/SVWebDAVRecordingServer.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/KTNSNumberFormatter.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "Platform/Formats/DatePattern.h"
#include "Platform/Formats/NumberText.h"
#include "Platform/Settings/Bundle.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {
constexpr quint16 usualPort = 8080, securePort = 443;

// The caller passes the code for success, since that depends on the operation: Done gives 201 for
// something new but 204 after a deletion. Other results don't depend on it, so Exists gives 412
// whatever was passed.
int statusFor(SVFileManager::Result result, int done) {
    switch (result) {
    case SVFileManager::Result::Done:
        return done;
    case SVFileManager::Result::Refused:
        return 403;
    case SVFileManager::Result::InUse:
        return 423;
    case SVFileManager::Result::NoSound:
        return 415;
    case SVFileManager::Result::Exists:
        return 412;
    case SVFileManager::Result::NoRoom:
        return 507;
    case SVFileManager::Result::Failed:
        break;
    }
    // Reached by Failed, which leaves the switch. Without a default case, the compiler can warn
    // when a new result isn't handled.
    return 500;
}

QString detailsOf(const Recording &recording, quint64 size) {
    static const DatePattern day = DatePattern::styled(DatePattern::Style::Medium, DatePattern::Style::None);
    QStringList details;
    // A memo without a date starts with its playing time, and no separator stands before it.
    if (const auto date = recording.date())
        details << day.text(*date);
    details << NumberText::playingTime(recording.duration()) << KTNSNumberFormatter::stringFromFileSize(size);
    return details.join(u" · "_s);
}

/// What stands between two marks of a page, which are comments.
QString between(const QString &page, const QString &first, const QString &last) {
    const QString start = u"<!-- "_s + first + u" -->"_s;
    const QString end = u"<!-- "_s + last + u" -->"_s;
    // Cuts after the first start mark, then before the next end mark: with the marks X and Y,
    // "aXbYc" gives "b". The marks themselves are left out, so they stay in the page when a part
    // is replaced.
    return page.section(start, 1).section(end, 0, 0);
}
} // namespace

std::shared_ptr<SVWebDAVRecordingServer> SVWebDAVRecordingServer::sharedServer() {
    // The port is read once, at the first call. A setting changed later doesn't reach this server
    // before the next launch.
    static const auto server = [] {
        const qint64 port = UserDefaults::webDAVServerPreferedHTTPPort();
        return make<SVWebDAVRecordingServer>(
            port > 0 ? quint16(port) : usualPort, RecordingList::sharedRecordingList());
    }();
    return server;
}

std::shared_ptr<SVWebDAVRecordingServer> SVWebDAVRecordingServer::sharedHTTPSServer() {
    static const auto server =
        make<SVWebDAVRecordingServer>(securePort, RecordingList::sharedRecordingList());
    return server;
}

void SVWebDAVRecordingServer::init(quint16 port, const RecordingList::Pointer &list) {
    KTNSWebDAVFileServer::init(port);
    m_list = list;
    m_memos = make<SVFileManager>(list);
    // The base class gets the same object that the overrides use, so both answer from the same
    // memos.
    setFileManager(m_memos);
}

// The root address is let through even while the list is incomplete, because serveIndex has a page
// for that case. An address that already leads to a memo is served as well; the rest gets 503,
// which tells clients to try again later.
void SVWebDAVRecordingServer::startProcessingRequest(const Request &request, const Connection &connection) {
    // Nobody knows whether there is such a memo, or whether a new one would be a second one.
    if (request->url().path() != u"/" && !m_list->knowsItsRecordings() &&
        !m_memos->recordingForURL(localURLForRemoteURL(request->url())))
        connection->replyWithStatusCode(503);
    else
        KTNSWebDAVFileServer::startProcessingRequest(request, connection);
}

// The page

void SVWebDAVRecordingServer::startProcessingGetOrHead(const Request &request, const Connection &connection) {
    // Null when the address leads to no memo. The request then goes on to the base class like that
    // for a finished memo.
    const auto recording = m_memos->recordingForURL(localURLForRemoteURL(request->url()));
    if (recording && SVFileManager::isBeingRecorded(recording)) {
        replyWithPage(connection, 423, pageOfMemos(localizedText(u"Serving-InUse"_s)));
        return;
    }
    // Who copies a file here only asks whether there is one of its name.
    if (recording && request->method().compare(u"HEAD", Qt::CaseInsensitive) != 0)
        m_memos->noteFetched(recording);
    KTNSWebDAVFileServer::startProcessingGetOrHead(request, connection);
}

// When the root can't be listed, the reply is still the page, with a notice and status 503, so a
// browser shows more than a bare error.
void SVWebDAVRecordingServer::serveIndex(const Request &request, const Connection &connection) {
    if (request->url().path() != u"/")
        KTNSWebDAVFileServer::serveIndex(request, connection);
    else if (m_memos->contentsOfDirectoryAtURL(request->url()))
        replyWithPage(connection, 200, pageOfMemos());
    else
        replyWithPage(connection, 503, pageOfMemos(localizedText(u"Serving-TryAgain"_s)));
}

// Only 415, 423 and 507 have a reason of their own. Others, such as 403 or 500, share the general
// text, but the status is sent on unchanged.
void SVWebDAVRecordingServer::replyRefusedForm(const Connection &connection, int status) {
    const QString reason = status == 415   ? localizedText(u"Import-NoSound"_s)
                           : status == 423 ? localizedText(u"Serving-InUse"_s)
                           : status == 507 ? localizedText(u"Failure-DiskFull"_s)
                                           : localizedText(u"Serving-TryAgain"_s);
    replyWithPage(
        connection, status, pageOfMemos(format("%@. %@", localizedText(u"Import-FailedTitle"_s), reason)));
}

// The template holds its parts between marks, and the row lies inside the list. They are cut out
// once and kept, and each call fills a copy of the page.
QString SVWebDAVRecordingServer::pageOfMemos(const QString &notice) const {
    static const QString page = QString::fromUtf8(FileManager::defaultManager().contentsOfFile(
        Bundle::mainBundle()->pathForResource(u"Memos"_s, u"html"_s)));
    static const QString list = between(page, u"memos"_s, u"no memos"_s);
    static const QString row = between(list, u"each"_s, u"end of each"_s);
    static const QString nothing = between(page, u"no memos"_s, u"end"_s);
    static const QString report = between(page, u"notice"_s, u"end of notice"_s);
    QString rows;
    for (const auto &recording : m_list->arrayCopy()) {
        // Left out because fetching it would only be answered with 423.
        if (SVFileManager::isBeingRecorded(recording))
            continue;
        const Url url = Url::fromString(u"/"_s + KT_stringBySanitizingURLFileName(recording->fileName()));
        // Empty when the file manager has nothing at this address. Such a memo gets no row, so the
        // page offers no dead link.
        const QVariantMap attributes = m_memos->attributesOfItemAtURL(url);
        // The values are escaped, so a title like "a < b" appears as typed and can't break the
        // page.
        if (!attributes.isEmpty())
            rows += KT_stringByReplacingKeysWithValues(row,
                {{u"address"_s, url.toString().toHtmlEscaped()},
                    {u"title"_s, recording->title().toHtmlEscaped()},
                    {u"details"_s, detailsOf(*recording, attributes.value(FileAttribute::size).toULongLong())
                                       .toHtmlEscaped()}});
    }
    QString result = page;
    result.replace(report, notice.isEmpty() ? QString()
                                            : KT_stringByReplacingKeysWithValues(
                                                  report, {{u"notice"_s, notice.toHtmlEscaped()}}));
    // One of two parts remains. With rows, they take the place of the sample row and the text for
    // an empty list goes; without rows, the list goes and that text stays.
    return result.replace(list, rows.isEmpty() ? QString() : QString(list).replace(row, rows))
        .replace(nothing, rows.isEmpty() ? nothing : QString());
}

QString SVWebDAVRecordingServer::mimeTypeForRespondingToRequest(
    const Request &request, bool *prefersDownload) {
    *prefersDownload = !request->url().query().isNull();
    const QString type = KTNSWebDAVFileServer::mimeTypeForRespondingToRequest(request, prefersDownload);
    // Browsers play WAV only under its former name.
    return type == u"audio/vnd.wave" ? u"audio/wav"_s : type;
}

// The memos

int SVWebDAVRecordingServer::statusForUpload(const Url &url, ExistingItem existing) {
    // Stores nothing: 200 only means that the upload may go ahead. The final status comes from
    // storeUpload.
    return statusFor(m_memos->canCreateFile(url, existing), 200);
}

QString SVWebDAVRecordingServer::temporaryFileForUpload(const Url &) {
    return FileManager::defaultManager().createTemporaryFile(
        MemoFolders::localReferenceURL().path() + "/upload");
}

int SVWebDAVRecordingServer::storeUpload(const QString &file, const Url &url, ExistingItem existing) {
    // Has to be found out before takeFile, after which the address may have a file in either case.
    // An upload over an existing memo gives 200; if that memo is kept, the upload counts as new
    // and gives 201.
    const bool replaces = existing != ExistingItem::IsKept && !m_memos->attributesOfItemAtURL(url).isEmpty();
    return statusFor(m_memos->takeFile(file, url, existing), replaces ? 200 : 201);
}

bool SVWebDAVRecordingServer::createPlaceholder(const Url &url) {
    // The caller learns only whether it worked, so the different reasons for a refusal are lost
    // here.
    return m_memos->createPlaceholder(url) == SVFileManager::Result::Done;
}

int SVWebDAVRecordingServer::removeItem(const Url &url) {
    return statusFor(m_memos->removeRecording(url), 204);
}

// The unnamed argument, whether contents are copied too, has no effect here. The caller says
// whether something is replaced, which also picks the code for success: 204 if so, 201 for a new
// memo.
int SVWebDAVRecordingServer::copyItem(const Url &from, const Url &to, bool, bool replaces) {
    const auto existing = replaces ? ExistingItem::IsReplaced : ExistingItem::RefusesOthers;
    return statusFor(m_memos->copyRecording(from, to, existing), replaces ? 204 : 201);
}

// Follows the same rules as copyItem, but the memo is renamed and no second one is made.
int SVWebDAVRecordingServer::moveItem(const Url &from, const Url &to, bool replaces) {
    const auto existing = replaces ? ExistingItem::IsReplaced : ExistingItem::RefusesOthers;
    return statusFor(m_memos->renameRecording(from, to, existing), replaces ? 204 : 201);
}
