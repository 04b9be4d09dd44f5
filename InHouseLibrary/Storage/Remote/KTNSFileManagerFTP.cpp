/*
 * Carries out file operations over FTP. Addresses are converted by wireUrl, packed into an
 * FtpRequest and sent through run, whose FtpAnswer holds the error, the replies and any listing.
 * Folders and items are asked for with MLSD and MLST first; a server that doesn't know these is
 * noted in plainServers, which all managers share, and gets LIST, SIZE and MDTM from then on.
 * FtpListing turns either kind of reply into the same attributes. Several refusals are followed by
 * further requests to find a more telling reason.
 */
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerFTP.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/Remote/FtpListing.h"
#include "InHouseLibrary/Storage/Remote/ListedSize.h"
#include "InHouseLibrary/Storage/Remote/OperationStep.h"
#include "InHouseLibrary/Storage/Remote/SharedManagers.h"
#include "InHouseLibrary/Storage/Remote/UnfinishedFile.h"
#include "InHouseLibrary/Storage/Transfers/KnownPlaces.h"
#include "Platform/Formats/TextEncoding.h"
#include "Platform/Kernel/Format.h"

#include <QRegularExpression>

namespace {
/// Servers that know neither MLST nor MLSD.
KnownPlaces &plainServers() {
    // Never destroyed, so it can still be used while the program is ending.
    static auto &servers = *new KnownPlaces(KnownPlaces::Kind::Servers);
    return servers;
}

// Only replies about the command itself count. A 550 for a missing item doesn't, or a single wrong
// path would mark the whole server as plain.
bool isUnknownCommand(const Error &error) {
    return error.domain() == FtpErrorDomain &&
           (error.code() == 500 || error.code() == 502 || error.code() == 504);
}

/// That of a list's end.
constexpr int codeOfOmission = 226;

/// Some servers list only so many items, and say so behind them.
Error omissionIn(const FtpAnswer &answer) {
    // The remark comes with the last reply. Cutting four characters removes the code and its
    // separator: "226 Output truncated to 2000 matches" becomes "Output truncated to 2000
    // matches".
    const QByteArray reply = answer.replies.isEmpty() ? QByteArray() : answer.replies.last().second;
    for (const QByteArray &line : reply.split('\n'))
        if (line.toLower().contains("truncated"))
            return Error(FtpErrorDomain, codeOfOmission, QString::fromUtf8(line.mid(4).trimmed()));
    return {};
}

QVariantMap attributesOfFolder(const QString &name) {
    return {{FileAttribute::type, FileAttribute::typeDirectory}, {KTNSFileName, name}};
}

/// Without a word on what is wrong.
bool isBrokenOff(const Error &error) {
    return error.is(UrlErrorDomain, UrlError::NetworkConnectionLost) || error.is(FtpErrorDomain, 426) ||
           error.is(FtpErrorDomain, 451);
}

/// Servers have many words for a full disk, and some only those for any failure amid a file.
Error errorOfUpload(const Error &refusal, bool hasBrokenOffBefore) {
    // Whole words are matched, so "Disk quota exceeded" counts as a full disk but "workspace"
    // doesn't. The words are searched only in errors with an FTP code, since code is 0 for errors
    // of other domains.
    static const QRegularExpression words(
        u"\\b(space|quota|writing to local file)\\b"_s, QRegularExpression::CaseInsensitiveOption);
    const qint64 code = refusal.domain() == FtpErrorDomain ? refusal.code() : 0;
    const bool isFull = code == 452 || code == 552 || (hasBrokenOffBefore && isBrokenOff(refusal)) ||
                        (code > 0 && refusal.localizedDescription().contains(words));
    return isFull ? Error(FtpErrorDomain, code, localizedText(u"Account-ServerFull"_s)) : refusal;
}

/// For commands: without the first "/", from the folder on that the login leads to.
QByteArray pathOf(const Url &wireUrl) {
    // Decoding to bytes rather than text keeps names in the server's encoding: "/pub/My%20Files/"
    // becomes "pub/My Files". The root becomes an empty path.
    const QByteArray path = QByteArray::fromPercentEncoding(wireUrl.encodedPath().toUtf8()).mid(1);
    return path.endsWith('/') ? path.chopped(1) : path;
}
} // namespace

FtpOptions FtpOptions::fromOptions(const QVariantMap &options) {
    return {PathOptions::fromOptions(options), options.value(u"FTPPassiveMode"_s).toLongLong()};
}

// Managers are shared by this key, so every option that alters their behavior has to be part of
// it. Otherwise a caller could get a manager with other settings.
QString FtpOptions::key() const {
    return format("%ld-%@", passiveMode, PathOptions::key());
}

std::shared_ptr<KTNSFileManagerFTP> KTNSFileManagerFTP::defaultManagerWithOptions(
    const QVariantMap &options) {
    static auto &managers = *new SharedManagers<KTNSFileManagerFTP>;
    const FtpOptions ownOptions = FtpOptions::fromOptions(options);
    return managers.get(ownOptions.key(), [&] { return make<KTNSFileManagerFTP>(ownOptions); });
}

// Requests

Url KTNSFileManagerFTP::wireUrl(const Url &url, Error *error) const {
    // A slash inside a name would be read by the server as a separator, so such an address is
    // refused. The 0 leaves out normalization: an existing item has to be asked for by the name it
    // was listed with, and only the encoding changes.
    const Url item =
        hasSlashInName(url) ? Url() : PathOptions{m_options.fileNameEncoding, 0}.convert(url, error);
    if (!item)
        fail(error, Error::cocoa(CocoaError::FileWriteInvalidFileName, url.path()));
    return item;
}

Url KTNSFileManagerFTP::URLForNewItem(const Url &url, Error *error) const {
    // The counterpart of wireUrl: it normalizes the name but leaves it in UTF-8. Methods that
    // create items call this first and wireUrl on its result.
    return PathOptions{TextEncoding::Utf8, m_options.unicodeNormalization}.convert(url, error);
}

FtpAnswer KTNSFileManagerFTP::run(FtpRequest request, const Progress &progress) const {
    // Only -1 chooses active mode. A missing option is read as 0 and so means passive.
    request.isActive = m_options.passiveMode == -1;
    request.loginEncoding = m_options.fileNameEncoding;
    const auto transfer = FtpTransfer::create(request);
    progress->setCancelable(true);
    progress->setDisplaysNetworkActivity(true);
    // Has to exist before the transfer starts and stay until it ends, so that canceling reaches it
    // all the while. The captured pointer keeps the transfer alive for the hook.
    const CancelHook cancelling(progress, [transfer] { transfer->cancel(); });
    return transfer->run([&](qint64 done, qint64 total) {
        // Commands move no file data, and without a known total there is nothing to measure
        // against, so the progress is left as it is.
        if (request.kind == FtpRequest::Kind::Commands || total <= 0)
            return;
        progress->setMaxProgress(static_cast<float>(total));
        progress->setCurrentProgress(static_cast<float>(done));
    });
}

// Keeps just the error. Callers that need the server's replies use run directly.
Error KTNSFileManagerFTP::runCommands(
    const Url &url, const QByteArrayList &commands, const Progress &progress) const {
    return run({.url = url, .commands = commands}, progress).error;
}

// Listing

std::optional<KTNSFileManager::AttributesList> KTNSFileManagerFTP::itemsByCommand(
    const QByteArray &command, const Url &url, Error *error, const Progress &progress) const {
    // Appending an empty component adds the end slash that marks the address as a folder.
    const Url folder = wireUrl(url.hasFolderPath() ? url : url.appendingPathComponent({}), error);
    if (!folder)
        return std::nullopt;
    const FtpAnswer answer =
        run({.url = folder, .kind = FtpRequest::Kind::Listing, .listingCommand = command}, progress);
    // Lines from LIST can give a date without its year, so their reader needs the present time to
    // work it out. MLSD states full dates.
    const auto items = command == "MLSD"
                           ? FtpListing::readFacts(answer.listing)
                           : FtpListing::readLines(answer.listing, Date::now().toDateTime().toUTC());
    // A list cut short by the server comes without an error, yet counts as a failure here, and its
    // items are dropped. Callers may thus take a returned list as complete.
    const Error reason = answer.error ? answer.error : omissionIn(answer);
    if (reason || !items) {
        fail(error, reason ? reason : Error::url(UrlError::CannotParseResponse));
        return std::nullopt;
    }
    AttributesList result;
    for (const FtpItem &item : *items) {
        QVariantMap attributes = item.attributes;
        // Until here the name is raw bytes. It has to be decoded before addressedName can read it
        // and isItemName can sort out entries that aren't items.
        setNameFromBytes(&attributes, item.name, m_options.fileNameEncoding);
        if (isItemName(addressedName(attributes)))
            result.append(attributes);
    }
    return result;
}

std::optional<KTNSFileManager::AttributesList> KTNSFileManagerFTP::itemsIn(
    const Url &url, Error *error, const Progress &progress) {
    // MLSD is tried unless the server is known to be plain. Only an unknown command leads on to
    // LIST; any other failure, such as a missing folder, is the final answer.
    if (!plainServers().contains(url)) {
        Error reason;
        const auto items = itemsByCommand("MLSD", url, &reason, progress);
        if (items || !isUnknownCommand(reason)) {
            if (!items)
                fail(error, reason);
            return items;
        }
        plainServers().add(url);
    }
    // An empty list from LIST is checked by looking the folder up in its parent, and becomes a
    // failure if it isn't there. The root has no parent and is taken at its word.
    const auto items = itemsByCommand("LIST", url, error, progress);
    // To some servers, what isn't there is an empty folder.
    if (items && items->isEmpty() && url.pathComponents().size() > 1 &&
        attributesInFolder(withoutEndSlash(url), error, progress).isEmpty())
        return std::nullopt;
    return items;
}

// Uses LIST even where MLSD is known, since "-a" is an option of LIST. A failure isn't reported
// but gives an empty list.
KTNSFileManager::AttributesList KTNSFileManagerFTP::hiddenItemsIn(const Url &url, const Progress &progress) {
    // Names that begin with a dot, and links that lead nowhere.
    return itemsByCommand("LIST -a", url, nullptr, progress).value_or(AttributesList());
}

// A plain server has to list the link's target to show that it is a folder; others tell its type
// by MLST. Any failure counts as "no", and listFolder then shows the link as a regular file.
bool KTNSFileManagerFTP::leadsToFolder(const Url &link, const Progress &progress) {
    return plainServers().contains(link)
               ? itemsByCommand("LIST", link, nullptr, progress).has_value()
               : FileAttribute::isFolder(factsOf(wireUrl(link, nullptr), nullptr, progress));
}

std::optional<QStringList> KTNSFileManagerFTP::listFolder(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
    auto items = itemsIn(url, error, progress);
    if (!items)
        return std::nullopt;
    QStringList names;
    for (QVariantMap &attributes : *items) {
        names.append(addressedName(attributes));
        // The reference changes the item in place, so links are already resolved when the
        // attributes are handed out below. Each link costs at least one more request. Names and
        // attributes keep the same order.
        QVariant &type = attributes[FileAttribute::type];
        if (type == FileAttribute::typeSymbolicLink)
            type = leadsToFolder(url.appendingPathComponent(names.last(), true), progress)
                       ? FileAttribute::typeDirectory
                       : FileAttribute::typeRegular;
    }
    if (contentsAttributes)
        *contentsAttributes = *items;
    return names;
}

std::optional<QStringList> KTNSFileManagerFTP::doContentsOfDirectory(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
    // The error must not be null: on failure it is read and replaced by what reasonOfRefusedAccess
    // makes of it.
    const auto names = listFolder(url, error, contentsAttributes, progress);
    if (!names)
        *error = reasonOfRefusedAccess(withoutEndSlash(url), *error, progress);
    return names;
}

// Attributes

QVariantMap KTNSFileManagerFTP::factsOf(const Url &url, Error *error, const Progress &progress) {
    // Expects an address that has already gone through wireUrl.
    const QByteArray command = "MLST " + pathOf(url);
    const FtpAnswer answer = run({.url = url, .commands = {command}}, progress);
    if (answer.error) {
        fail(error, answer.error);
        return {};
    }
    // The line between the first and the last begins with a blank.
    const QByteArray line = answer.replyTo(command).split('\n').value(1).trimmed();
    // The facts end at the first blank, and the name follows: " type=file;size=12; a b.txt" leaves
    // "type=file;size=12;". Blanks in the name therefore do no harm.
    return FtpListing::attributesOfFacts(line.left(line.indexOf(' ')));
}

// Rebuilds MLST's wording from two replies: "213 1024" and "213 20240131120000" become
// "type=file;size=1024;modify=20240131120000". The type is fixed as a file, so this must not be
// used for folders.
QVariantMap KTNSFileManagerFTP::sizeAndDateOf(const Url &url, Error *error, const Progress &progress) {
    const QByteArray path = pathOf(url), size = "SIZE " + path, date = "MDTM " + path;
    const FtpAnswer answer = run({.url = url, .commands = {"TYPE I", size, date}}, progress);
    *error = answer.error;
    if (answer.error)
        return {};
    // The same facts in other words.
    return FtpListing::attributesOfFacts("type=file;size=" + answer.replyTo(size).mid(4).trimmed() +
                                         ";modify=" + answer.replyTo(date).mid(4).trimmed());
}

QVariantMap KTNSFileManagerFTP::doAttributesOfItem(const Url &url, Error *error, const Progress &progress) {
    const Url item = wireUrl(url, error);
    if (!item)
        return {};
    const QString name = url.lastPathComponent();
    // The root has no parent to be listed in and no name to ask for. NOOP changes nothing and
    // merely shows whether the server can be reached and logged in to.
    if (url.pathComponents().size() <= 1) {
        const Error reason = runCommands(item, {"NOOP"}, progress);
        return reason ? (fail(error, reason), QVariantMap()) : attributesOfFolder(name);
    }
    QVariantMap attributes;
    Error reason;
    // The order matters: a server found to be plain by this request is noted at once, so the next
    // condition already sends it SIZE and MDTM within the same call.
    if (!plainServers().contains(url)) {
        attributes = factsOf(item, &reason, progress);
        if (isUnknownCommand(reason))
            plainServers().add(url);
    }
    // No server tells these of a folder.
    if (plainServers().contains(url) && !url.hasFolderPath())
        attributes = sizeAndDateOf(item, &reason, progress);
    // Last resort is the parent's list, which also serves folders on plain servers. A canceled
    // request must not start another one.
    if (attributes.isEmpty() && !reason.isCancelled()) {
        Error unlisted;
        attributes = attributesInFolder(withoutEndSlash(url), &unlisted, progress);
        // Asked for the item itself, the server has said that it has none. If it couldn't be asked, there may
        // be one.
        const bool isRefused = !reason || reason.domain() == FtpErrorDomain;
        // A shortened list alone can't prove that the item is missing. Together with the server's
        // refusal of the item itself it can, so the error becomes that of a missing file, with the
        // omission beneath it.
        if (isRefused && unlisted.is(FtpErrorDomain, codeOfOmission))
            unlisted = Error::cocoa(CocoaError::FileReadNoSuchFile, url.path()).withUnderlying(unlisted);
        if (attributes.isEmpty())
            fail(error, unlisted);
        return attributes;
    }
    // Only a canceled request arrives here without attributes. Otherwise the name is taken from
    // the address, as neither kind of request supplies it.
    if (attributes.isEmpty())
        fail(error, reason);
    else
        attributes.insert(KTNSFileName, name);
    return attributes;
}

bool KTNSFileManagerFTP::doSetAttributes(const QVariantMap &, const Url &, Error *error, const Progress &) {
    return fail(error, Error(FtpErrorDomain, 100, localizedText(u"Unsupported"_s)));
}

// Changes

Url KTNSFileManagerFTP::doCreateDirectory(const Url &url, bool withIntermediateDirectories,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    // The normalized address is also what gets returned, so it may differ from the given one in
    // how its name is composed.
    const Url folder = URLForNewItem(url.hasFolderPath() ? url : url.appendingPathComponent({}), error);
    const Url item = wireUrl(folder, error);
    if (!item)
        return {};
    // Parents are left to the general method, which receives the address already normalized.
    if (withIntermediateDirectories)
        return KTNSFileManager::doCreateDirectory(folder, true, attributes, error, progress);
    const Error reason = runCommands(item, {"MKD " + pathOf(item)}, progress);
    if (!reason)
        return folder;
    fail(error, reasonOfRefusedCreation(folder, reason, progress));
    return {};
}

Url KTNSFileManagerFTP::doCreateFileFromURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    const Url file = URLForNewItem(url, error);
    // Reading the local file's attributes first means that a missing source ends the call before
    // the server is asked to store anything. Its size is needed by placeFile.
    const QVariantMap source = FileManager::defaultManager().attributesOfItem(contentsFromURL.path(), error);
    if (!file || source.isEmpty())
        return {};
    // The target is a parameter because placeFile decides where the data goes, which need not be
    // the final address.
    const auto send = [&](const Url &to, Error *reason) {
        const Url item = wireUrl(to, reason);
        if (!item)
            return false;
        FtpRequest request{
            .url = item, .kind = FtpRequest::Kind::Upload, .localFile = contentsFromURL.path()};
        const Error lost = run(request, progress).error;
        // Success and clear refusals end here; only a transfer broken off midway needs the sample
        // below.
        if (!isBrokenOff(lost))
            return !lost || fail(reason, errorOfUpload(lost, false));
        // A server with a full disk breaks off amid a file, and why may get lost. It says it for a few bytes,
        // too.
        const UnfinishedFile sample(hiddenPlaceBeside(to));
        request.url = wireUrl(sample.url, nullptr);
        request.mostBytes = 4096;
        request.timeoutSeconds = 10;
        // With a progress of its own, the sample doesn't overwrite the caller's, which stands for
        // the whole file.
        const auto ownProgress = std::make_shared<KTNSProgress>();
        const Error refusal = run(request, ownProgress).error;
        // The sample is removed whether or not it arrived, and before the result is judged.
        removeUnfinished(sample.url);
        // If the sample is refused too, that refusal counts, and a second break-off, such as 426
        // after 426, is taken for a full disk. If it succeeds or fails outside FTP, the first
        // error is judged on its own.
        return fail(reason,
            refusal.domain() == FtpErrorDomain ? errorOfUpload(refusal, true) : errorOfUpload(lost, false));
    };
    return placeFile(file, attributes.contains(KTNSFileVersion),
        source.value(FileAttribute::size).toLongLong(), send, error, progress);
}

Url KTNSFileManagerFTP::doCopyItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    return urlForCopyingItemAtURLCreatingItemAtURL(url, toURL, error, progress);
}

// A mark is a folder because MKD fails when the name is taken, whereas an upload could overwrite
// what is there. The returned function uses this manager and must not outlive it.
std::function<Error(const Url &mark)> KTNSFileManagerFTP::markMaker() {
    return [this](const Url &mark) {
        Error error;
        const Url item = wireUrl(mark, &error);
        return item ? runCommands(item, {"MKD " + pathOf(item)}, std::make_shared<KTNSProgress>()) : error;
    };
}

bool KTNSFileManagerFTP::renameItem(const Url &from, const Url &to, Error *error, const Progress &progress) {
    const Url source = wireUrl(from, error), target = wireUrl(to, error);
    if (!source || !target)
        return false;
    // RNTO is valid only directly after RNFR on the same connection, so both go in one request.
    // Both addresses are converted beforehand, so an invalid target is noticed before anything is
    // sent.
    const Error reason = runCommands(source, {"RNFR " + pathOf(source), "RNTO " + pathOf(target)}, progress);
    return !reason || fail(error, reason);
}

// The command has to bring its own blank, as the path is appended directly: "DELE " gives "DELE
// pub/a.txt". If the address can't be converted, wireUrl has already set the error.
bool KTNSFileManagerFTP::remove(
    const QByteArray &command, const Url &url, Error *error, const Progress &progress) const {
    const Url item = wireUrl(url, error);
    const Error reason = item ? runCommands(item, {command + pathOf(item)}, progress) : Error();
    return item && (!reason || fail(error, reason));
}

bool KTNSFileManagerFTP::removeFile(const Url &url, Error *error, const Progress &progress) {
    return remove("DELE ", url, error, progress);
}

// RMD is meant for empty folders, so the contents have to be removed first.
bool KTNSFileManagerFTP::removeEmptyFolder(const Url &url, Error *error, const Progress &progress) {
    return remove("RMD ", url, error, progress);
}

// Contents

MappedFile KTNSFileManagerFTP::doContents(
    const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) {
    // fetch supplies the local file's path, and the lambda fills that file by the same download
    // that doFetchContents offers on its own.
    return fetch(url, cacheAbsolutePath, error,
        [&](const QString &file) { return doFetchContents(url, file, error, progress); });
}

bool KTNSFileManagerFTP::doFetchContents(
    const Url &url, const QString &toFile, Error *error, const Progress &progress) {
    const Url item = wireUrl(url, error);
    if (!item)
        return false;
    // The progress's maximum has to be read before run, which replaces it with the total that the
    // transfer reports.
    FtpRequest request{.url = item, .kind = FtpRequest::Kind::Download, .localFile = toFile};
    // Who has seen the file's size in a list begins the progress with it.
    request.mostBytes = mostBytesOfFile(static_cast<qint64>(progress->maxProgress()));
    const FtpAnswer answer = run(request, progress);
    // The explanation is sought with the original address, not the converted one, since further
    // requests convert it themselves.
    return !answer.error || fail(error, reasonOfRefusedAccess(url, answer.error, progress));
}
