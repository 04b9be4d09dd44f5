/*
 * Carries out file operations on a server over SSH. An operation hands run() a command, and run()
 * lends it a session, either one left from before or a new one whose server key checkKey has
 * passed, along with the path as bytes. A session still alive afterwards goes back to the
 * manager's store, which the monitor() lock guards; the servers' keys are shared by all managers
 * under a lock of their own. New files and copies of files go through placeFile, which gets a step
 * that writes them. To accept a server's changed key, call setFingerprint before trying the
 * operation again.
 */
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerSFTP.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Storage/Remote/ServerNames.h"
#include "InHouseLibrary/Storage/Remote/SharedManagers.h"
#include "InHouseLibrary/Storage/Remote/SshSession.h"
#include "Platform/Files/DiskFile.h"

namespace {
constexpr int usualPort = 22;
const QString errorDomain = u"KTNSFileManagerSFTPErrorDomain"_s;
// Stands both for a key that differs and for an empty one. isOtherKey tells them apart by the
// present key in the error.
constexpr qint64 otherKey = 101;

// Keys by the form that keyHostOfURL gives. They live as long as the program; a caller that has
// kept one for longer puts it back by setFingerprint.
struct Fingerprints {
    std::mutex mutex;
    QHash<QString, QString> byHost;
};

Fingerprints &fingerprints() {
    // Not destroyed at the program's end, so a thread that is still connecting can use it.
    static auto &fingerprints = *new Fingerprints;
    return fingerprints;
}

// A URL without a port and one with port 22 give the same login, so they can share a saved
// session.
SshLogin loginOf(const Url &url) {
    return {url.host(), url.port() < 0 ? usualPort : url.port(), url.user(), url.password()};
}

/// Remembers the first key of a server, and refuses any other.
Error checkKey(const QString &host, const QString &fingerprint) {
    // The reference below points into the table, so the lock is held until the result has been
    // built from it.
    const std::lock_guard lock(fingerprints().mutex);
    // A host not met yet gets an empty entry, which its first key fills. With A known, B is
    // refused and A stays. An empty fingerprint is refused as well and leaves a new entry empty,
    // so the next real key still counts as the first.
    QString &known = fingerprints().byHost[host];
    if (known.isEmpty())
        known = fingerprint;
    return !fingerprint.isEmpty() && known == fingerprint
               ? Error()
               : Error(errorDomain, otherKey,
                     localizedText(u"Server fingerprint does not match saved fingerprint"_s),
                     {{KTNSFileManagerSFTPFormerKey, known}, {KTNSFileManagerSFTPPresentKey, fingerprint}});
}

QVariantMap attributesOf(const SshItem &item) {
    // The item brings one time, that of its last change, which has to serve as the creation date,
    // too.
    const QVariant date = QVariant::fromValue(Date::since1970(static_cast<double>(item.modified)));
    return {{FileAttribute::type, item.isFolder ? FileAttribute::typeDirectory : FileAttribute::typeRegular},
        {FileAttribute::size, item.size}, {FileAttribute::modificationDate, date},
        {FileAttribute::creationDate, date}};
}

// Decodes to bytes, not to text, as names on the server need not be valid UTF-8. One slash at the
// end is cut, so /docs/ becomes /docs, but the root stays /.
QByteArray pathOf(const Url &url) {
    const QByteArray path = QByteArray::fromPercentEncoding(url.encodedPath().toUtf8());
    return path.size() > 1 && path.endsWith('/') ? path.chopped(1) : path;
}

/// Shows how many bytes are done.
SshSession::Progress shownOn(const KTNSFileManager::Progress &progress, qint64 size) {
    // A size of 0 leaves the maximum that the progress already has.
    if (size > 0)
        progress->setMaxProgress(static_cast<float>(size));
    return [progress](qint64 done) { progress->setCurrentProgress(static_cast<float>(done)); };
}

// URLs may carry the password, which loginOf reads from them, so they must be logged without
// credentials. A null toURL leaves the target out.
void logStart(const char *what, const Url &url, const Url &toURL = {}) {
    const QString target = toURL ? " to " + KT_absoluteStringWithoutCredentials(toURL) : QString();
    KTNSFileManagerSFTP::logger()->info(
        "-------- %@ %@%@ --------", what, KT_absoluteStringWithoutCredentials(url), target);
}
} // namespace

std::shared_ptr<KTNSFileManagerSFTP> KTNSFileManagerSFTP::defaultManagerForHost(
    const QString &host, const QString &user) {
    // The port isn't part of the key, so two ports of one host share a manager. takeSession tells
    // their sessions apart by the login.
    static auto &managers = *new SharedManagers<KTNSFileManagerSFTP>;
    return managers.get(user + u'@' + host, [] { return make<KTNSFileManagerSFTP>(); });
}

const std::shared_ptr<KTNSLogger> &KTNSFileManagerSFTP::logger() {
    static const auto logger = KTNSLogger::loggerForIdentifier(u"KTNSFileManagerSFTP"_s);
    return logger;
}

KTNSFileManagerSFTP::KTNSFileManagerSFTP() = default;
KTNSFileManagerSFTP::~KTNSFileManagerSFTP() = default;

// NAS without a port or with 22 becomes nas, with 2222 it becomes nas:2222. Two servers behind one
// host name thus have keys of their own.
QString KTNSFileManagerSFTP::keyHostOfURL(const Url &url) {
    const QString host = url.host().toLower();
    return url.port() < 0 || url.port() == usualPort ? host : host + u':' + QString::number(url.port());
}

QString KTNSFileManagerSFTP::fingerprintForHost(const QString &keyHost) {
    const std::lock_guard lock(fingerprints().mutex);
    // Empty for a host that isn't known. Reading adds no entry.
    return fingerprints().byHost.value(keyHost.toLower());
}

// An empty fingerprint forgets the server's key, so the next one met is taken as the first. A key
// for an empty host is dropped without notice.
void KTNSFileManagerSFTP::setFingerprint(const QString &fingerprint, const QString &forHost) {
    const std::lock_guard lock(fingerprints().mutex);
    if (fingerprint.isEmpty())
        fingerprints().byHost.remove(forHost.toLower());
    else if (!forHost.isEmpty())
        fingerprints().byHost.insert(forHost.toLower(), fingerprint);
}

bool KTNSFileManagerSFTP::isOtherKey(const Error &error) {
    // One that tells no key at all can't be asked about.
    return error.is(errorDomain, otherKey) &&
           !error.userInfo().value(KTNSFileManagerSFTPPresentKey).toString().isEmpty();
}

QString KTNSFileManagerSFTP::homeOfURL(const Url &url, Error *error, const Progress &progress) {
    QByteArray home;
    // The command has no use for the URL's path, though run() checks it all the same. An empty
    // answer counts as failure, so that run() reports the reason.
    run(url, error, progress, [&](SshSession &session, const QByteArray &, Error *reason) {
        home = session.home(reason);
        return !home.isEmpty();
    });
    return home.isEmpty() ? QString() : QString::fromUtf8(home);
}

// Sessions

std::unique_ptr<SshSession> KTNSFileManagerSFTP::takeSession(const Url &url) {
    // All saved sessions have the same login, which saveSession sees to, so looking at the last is
    // enough. It is moved out of the store, so two threads can't be lent the same one.
    const std::lock_guard lock(monitor());
    if (m_savedSessions.empty() || m_savedSessions.back()->login() != loginOf(url))
        return nullptr;
    auto session = std::move(m_savedSessions.back());
    m_savedSessions.pop_back();
    return session;
}

void KTNSFileManagerSFTP::saveSession(std::unique_ptr<SshSession> session) {
    // As many as an import uses at a time.
    constexpr size_t mostSaved = 4;
    // Sessions that go end without the lock.
    std::vector<std::unique_ptr<SshSession>> others;
    // Declared after the list of sessions that go, so the lock is released before they are
    // destroyed, and ending connections doesn't hold up other threads.
    const std::lock_guard lock(monitor());
    // A session with another login pushes out all the old ones and is then the only one saved.
    // With the same login, a fifth finds four saved and is ended instead.
    if (!m_savedSessions.empty() && m_savedSessions.back()->login() != session->login())
        others.swap(m_savedSessions);
    if (m_savedSessions.size() < mostSaved)
        m_savedSessions.push_back(std::move(session));
    else
        others.push_back(std::move(session));
}

// Lets the command work on a session at most twice, the second time if a kept session turns out to
// have died. A command must therefore bear being run again and overwrite what the first try left
// in its captured variables. It returns whether it succeeded, and sets its reason if not.
bool KTNSFileManagerSFTP::run(
    const Url &url, Error *error, const Progress &progress, const Command &command) {
    const QByteArray path = pathOf(url);
    // A slash within a name or a zero byte could make the server read another path than the URL
    // names, so neither is sent.
    if (hasSlashInName(url) || path.contains('\0'))
        return fail(error, Error::cocoa(CocoaError::FileWriteInvalidFileName, url.path()));
    progress->setCancelable(true);
    progress->setDisplaysNetworkActivity(true);
    const auto isCancelled = [progress] { return progress->isCanceled(); };
    auto session = takeSession(url);
    // A saved session has had its check replaced by one that never cancels, so it must get this
    // operation's before it is used.
    if (session)
        session->setCancelCheck(isCancelled);
    // A server ends connections that nobody has used for a while, and maybe just now.
    for (bool isKept = session && session->isAlive();; isKept = false) {
        // Assigning the new session also ends a kept one that has died. The key is checked while
        // opening; a kept session has passed that when it was opened.
        if (!isKept)
            session = SshSession::open(
                loginOf(url),
                [&](const QString &fingerprint) { return checkKey(keyHostOfURL(url), fingerprint); },
                isCancelled, error);
        if (!session)
            return false;
        // New for each try, so the failure of a dead session isn't reported for the second one.
        Error reason;
        const bool isDone = command(*session, path, &reason);
        // The kept session was alive when the loop began. If the command has failed and the
        // session is dead now, the connection is taken to be at fault, and a new one is tried. A
        // failure on a living session is an answer and stands. isKept is false in the second
        // round, which makes it the last.
        if (isKept && !isDone && !session->isAlive() && !isCancelled())
            continue;
        // Saved after a failed command, too, since a refusal doesn't harm the connection. A dead
        // session ends with this function.
        if (session->isAlive()) {
            // The old check holds on to this operation's progress, which is of no use to a session
            // in the store.
            session->setCancelCheck([] { return false; });
            saveSession(std::move(session));
        }
        // A success stays one even if the operation was cancelled meanwhile. A failure after
        // cancelling is reported as cancelled, whatever reason the command gave.
        return isDone || fail(error, isCancelled() ? Error::url(UrlError::Cancelled) : reason);
    }
}

// Operations

Url KTNSFileManagerSFTP::doCreateDirectory(const Url &url, bool withIntermediateDirectories,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    // The returned URL has the form of a folder, even if the given one had not.
    const Url folder = url.hasFolderPath() ? url : url.appendingPathComponent({});
    if (withIntermediateDirectories)
        return KTNSFileManager::doCreateDirectory(folder, true, attributes, error, progress);
    logStart("Create folder at", folder);
    if (!run(folder, error, progress, [](SshSession &session, const QByteArray &path, Error *reason) {
            return session.makeFolder(path, reason);
        })) {
        *error = reasonOfRefusedCreation(folder, *error, progress);
        return {};
    }
    // The folder exists by now, so attributes that can't be set are logged and don't turn the
    // result into a null URL.
    if (!attributes.isEmpty() && !doSetAttributes(attributes, folder, error, progress))
        logger()->warn("Attributes not set for created directory");
    return folder;
}

Url KTNSFileManagerSFTP::doCreateFileFromURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    logStart("Create file at", url);
    DiskFile file;
    // The local file is opened and measured before the server is asked, so an unreadable one
    // leaves the server untouched. An empty file has the length 0, which differs from the missing
    // length of a failure.
    const auto length =
        file.open(contentsFromURL.path(), DiskFile::Mode::Reading, error) ? file.size(error) : std::nullopt;
    if (!length)
        return {};
    const qint64 size = static_cast<qint64>(*length);
    // Must write to the URL that it is passed, which need not be the one asked for.
    const auto send = [&](const Url &to, Error *reason) {
        // Each way has a run() of its own, so the second gets a new session if the first has cost
        // the connection. It is tried after errors of SSH itself, direct or underlying; a
        // cancelled transfer has another domain and isn't sent again.
        const auto sendBy = [&](SshSession::Way way) {
            return run(
                to, reason, progress, [&](SshSession &session, const QByteArray &path, Error *problem) {
                    return session.send(file, path, way, shownOn(progress, size), problem);
                });
        };
        // A server that can't take a file by SCP may hang up without a word. By SFTP, it says why.
        return sendBy(SshSession::Way::Fastest) ||
               ((reason->domain() == SshErrorDomain || reason->underlying().domain() == SshErrorDomain) &&
                   sendBy(SshSession::Way::Sftp));
    };
    // The version marks a replacement and is nothing to set, hence the 1 below. A version alone
    // gives 1 > 1, and no attributes are set; a version and a date give 2 > 1, and they are.
    const bool replaces = attributes.contains(KTNSFileVersion);
    const Url created = placeFile(url, replaces, size, send, error, progress);
    if (created && attributes.size() > (replaces ? 1 : 0) &&
        !doSetAttributes(attributes, created, error, progress))
        logger()->warn("Attributes not set for created file");
    return created;
}

Url KTNSFileManagerSFTP::doCopyItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    logStart("Copy", url, toURL);
    // Tells a file from a folder and gives the size for the progress. It also puts the source
    // through the checks of run(), which sees just the target's path when copying.
    const QVariantMap source = doAttributesOfItem(url, error, progress);
    if (source.isEmpty())
        return {};
    if (FileAttribute::isFolder(source))
        return urlForCopyingItemAtURLCreatingItemAtURL(url, toURL, error, progress);
    const qint64 size = source.value(FileAttribute::size).toLongLong();
    // Both paths are used on a session opened for the target's URL, so the source must lie on the
    // same server.
    const auto copy = [&](const Url &to, Error *reason) {
        return run(to, reason, progress, [&](SshSession &session, const QByteArray &path, Error *problem) {
            return session.copy(pathOf(url), path, shownOn(progress, size), problem);
        });
    };
    return placeFile(toURL, false, size, copy, error, progress);
}

std::optional<KTNSFileManager::AttributesList> KTNSFileManagerSFTP::itemsIn(
    const Url &url, Error *error, const Progress &progress) {
    // An empty list is an empty folder, while no value is a failure.
    std::optional<QList<SshItem>> items;
    if (!run(url, error, progress, [&](SshSession &session, const QByteArray &path, Error *reason) {
            items = session.itemsIn(path, reason);
            return items.has_value();
        }))
        return std::nullopt;
    AttributesList result;
    for (const SshItem &item : std::as_const(*items)) {
        // The name comes as bytes and is added to the attributes afterwards. Entries that
        // isItemName doesn't accept are left out of the result.
        QVariantMap attributes = attributesOf(item);
        setNameFromBytes(&attributes, item.name);
        if (isItemName(addressedName(attributes)))
            result.append(attributes);
    }
    return result;
}

std::optional<QStringList> KTNSFileManagerSFTP::doContentsOfDirectory(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
    logStart("List", url);
    auto items = itemsIn(url, error, progress);
    if (!items)
        return std::nullopt;
    const auto readableName = [](const QVariantMap &attributes) {
        return attributes.value(KTNSFileDisplayName, attributes.value(KTNSFileName)).toString();
    };
    // Sorted before folders get their slash, so that it doesn't count in the comparison.
    std::ranges::sort(*items, [&](const QVariantMap &a, const QVariantMap &b) {
        return localizedCaseInsensitiveCompare(readableName(a), readableName(b)) < 0;
    });
    QStringList names;
    for (QVariantMap &attributes : *items) {
        if (FileAttribute::isFolder(attributes)) {
            // The display name must be stored before the slash is added, since readableName may
            // fall back to KTNSFileName. A folder docs thus keeps docs as its display name and
            // gets docs/ as its name.
            attributes.insert(KTNSFileDisplayName, readableName(attributes));
            attributes.insert(KTNSFileName, addressedName(attributes) + u'/');
        }
        // Taken in the order of the sorted attributes, so both results match index by index.
        names.append(attributes.value(KTNSFileName).toString());
    }
    if (contentsAttributes)
        *contentsAttributes = *items;
    return names;
}

QVariantMap KTNSFileManagerSFTP::doAttributesOfItem(const Url &url, Error *error, const Progress &progress) {
    logStart("Attributes", url);
    std::optional<SshItem> item;
    // An SFTP error is the server's answer about the path, so its reason is looked into further.
    // Errors of the connection or of cancelling stay as they are.
    if (!run(url, error, progress, [&](SshSession &session, const QByteArray &path, Error *reason) {
            item = session.item(path, reason);
            return item.has_value();
        })) {
        // Below a file, too, nothing is.
        if (error->domain() == SftpErrorDomain)
            *error = reasonOfRefusedAccess(url, *error, progress);
        return {};
    }
    QVariantMap attributes = attributesOf(*item);
    attributes.insert(KTNSFileName, url.lastPathComponent());
    return attributes;
}

MappedFile KTNSFileManagerSFTP::doContents(
    const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) {
    // fetch() provides the path of the local file, and the function passed to it fills that file.
    return fetch(url, cacheAbsolutePath, error,
        [&](const QString &file) { return doFetchContents(url, file, error, progress); });
}

bool KTNSFileManagerSFTP::doFetchContents(
    const Url &url, const QString &toFile, Error *error, const Progress &progress) {
    logStart("Contents", url);
    // Who has seen the file's size in a list begins the progress with it.
    const auto listedSize = static_cast<qint64>(progress->maxProgress());
    // The maximum must have been read from the progress before this point, because shownOn below
    // sets a new one.
    const QVariantMap attributes = doAttributesOfItem(url, error, progress);
    const qint64 size = attributes.value(FileAttribute::size).toLongLong();
    DiskFile file;
    // The local file is opened for writing after the remote one has been found, so a missing
    // remote file leaves it alone.
    return !attributes.isEmpty() && file.open(toFile, DiskFile::Mode::Writing, error) &&
           run(url, error, progress, [&](SshSession &session, const QByteArray &from, Error *reason) {
               // A listed size of 5000 is passed on as it is. A maximum of 1 or less isn't taken
               // for a size, and the one just read is used instead. The progress is set by the
               // size just read in both cases.
               return session.fetch(
                   from, listedSize > 1 ? listedSize : size, file, shownOn(progress, size), reason);
           });
}

bool KTNSFileManagerSFTP::doSetAttributes(
    const QVariantMap &attributes, const Url &ofItemAtURL, Error *error, const Progress &progress) {
    logStart("Set attributes", ofItemAtURL);
    // Just the modification date is looked at; other attributes are passed over in silence.
    const QVariant date = attributes.value(FileAttribute::modificationDate);
    // Whole seconds since 1970. The number is unsigned, so earlier dates are raised to 0: -10
    // becomes 0, while 12.7 becomes 12. Without a date it stays unset, and setModified is called
    // all the same.
    std::optional<quint64> modified;
    if (date.isValid())
        modified = static_cast<quint64>(std::max(0.0, date.value<Date>().secondsSince1970()));
    return run(ofItemAtURL, error, progress, [&](SshSession &session, const QByteArray &path, Error *reason) {
        return session.setModified(path, modified, reason);
    });
}

Url KTNSFileManagerSFTP::doMoveItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    logStart("Move", url, toURL);
    // How an item is moved or removed is left to the base class; the methods here add the log
    // entry.
    return PlacingStore::doMoveItem(url, toURL, error, progress);
}

bool KTNSFileManagerSFTP::doRemoveItem(const Url &url, Error *error, const Progress &progress) {
    logStart("Remove", url);
    return PlacingStore::doRemoveItem(url, error, progress);
}

// Steps of operations

bool KTNSFileManagerSFTP::renameItem(const Url &from, const Url &to, Error *error, const Progress &progress) {
    // run() checks the target's path and logs in by its URL, so the source must lie on the same
    // server.
    return run(to, error, progress, [&](SshSession &session, const QByteArray &path, Error *reason) {
        return session.rename(pathOf(from), path, reason);
    });
}

bool KTNSFileManagerSFTP::removeFile(const Url &url, Error *error, const Progress &progress) {
    return run(url, error, progress, [](SshSession &session, const QByteArray &path, Error *reason) {
        return session.removeFile(path, reason);
    });
}

bool KTNSFileManagerSFTP::removeEmptyFolder(const Url &url, Error *error, const Progress &progress) {
    // Sends one request for the folder itself and doesn't touch what is in it, so the contents
    // must be gone before.
    return run(url, error, progress, [](SshSession &session, const QByteArray &path, Error *reason) {
        return session.removeFolder(path, reason);
    });
}
