/*
 * Supplies the account types for servers that the user names by address: FTP and WebDAV, which
 * share the search for TLS, and SFTP, which has host keys instead. Validation settles how to
 * connect before the base class checks the folder. For TLS this means trying it first and asking
 * the user before a password leaves without it; for SFTP, finding the folder where the login
 * begins and keeping the server's fingerprint. These checks change the account they are given and
 * wait for the network on the calling thread.
 */
#include "InHouseLibrary/Accounts/ServerAccountTypes.h"

#include "InHouseLibrary/Accounts/AccountErrorText.h"
#include "InHouseLibrary/Accounts/AccountQuestion.h"
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerFTP.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerSFTP.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerWebDAV.h"
#include "InHouseLibrary/Storage/Remote/SharedManagers.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Network/HttpTransfer.h"
#include "Platform/Network/PlainAnswer.h"

#include <QHostAddress>

namespace {
/// Many firewalls hide the ports that TLS has of its own: who knocks there waits in vain.
constexpr double longestKnockSeconds = 10;

bool isThisMachine(const QString &host) {
    return host.compare(u"localhost"_s, Qt::CaseInsensitive) == 0 || QHostAddress(host).isLoopback();
}

class ServerAccountType : public KTACAccountType {
public:
    bool isServerAddressSettable() const override { return true; }
    bool requiresLinking() const override { return false; }
    bool isAccountLinked(const Account &account) const override {
        return !account->serverAddress().isEmpty();
    }
};

/// One whose protocol also exists over TLS, with another scheme.
class TlsAccountType : public ServerAccountType {
public:
    // Takes the scheme without TLS; the one with it is made by adding an "s", as in "http" and
    // "https".
    void init(const QString &scheme) { m_scheme = scheme; }
    QString schemeForAccount(const Account &account) const override {
        return account && account->useSecureConnection() ? m_scheme + u's' : m_scheme;
    }
    // With "http" as its scheme, the type takes an https address as an account with TLS and an
    // http address as one without. An ftps address gives null, so that another type can have it.
    Account accountForServiceURL(const Url &url) const override {
        const bool isSecure = url && url.scheme() == m_scheme + u's';
        if (!url || (!isSecure && url.scheme() != m_scheme))
            return nullptr;
        const Account account = accountWithPartsOfServiceURL(url);
        account->setUseSecureConnection(isSecure);
        return account;
    }

    bool validateAccount(const Account &account, const Progress &progress) const override {
        const QString typed = account->serverAddress().trimmed();
        const bool hasChosenTls = (account->useSecureConnection() && !account->isSecureConnectionAssumed()) ||
                                  typed.startsWith(m_scheme + u"s://"_s, Qt::CaseInsensitive);
        removeSchemeOfServerAddress(account);
        account->setRealPath(account->displayedPath());
        // The connection starts in one of three ways: with TLS because the user chose it, without
        // it because triesTls says so, or with TLS as a mere assumption. Only the last may change
        // to a plain one below.
        const bool isPlain = !hasChosenTls && !triesTls(account);
        if (hasChosenTls || isPlain)
            account->setUseSecureConnection(hasChosenTls);
        else
            account->assumeSecureConnection();
        // Its scheme depends on the choice just made, so it can't be built earlier. It remains the
        // address of the first try, even if TLS is given up later.
        const Url baseUrl = baseServiceURLForAccount(account);
        const bool mayBePlain = !hasChosenTls && mayGoWithoutTls(account, baseUrl);
        const auto ask = [&] {
            // Whoever takes the account without an answer gets one that gives nothing away.
            account->assumeSecureConnection();
            return AccountQuestion::aboutPlainConnection(baseUrl.host());
        };
        // The question comes before any request, so that nothing has been sent when the user is
        // asked.
        if (isPlain && !mayBePlain) {
            progress->setProgressFailedWithError(ask());
            return false;
        }
        // Is ended last on either way out below, after the listing and the rest have been settled.
        const Progress waiting = progress->addSyncSubprogress();
        const Progress listing = KTNSProgress::downloadingURLProgress(baseUrl);
        const Progress rest = KTNSProgress::progress();
        progress->addSubprogress(listing);
        progress->addSubprogress(rest);
        progress->setCancelable(true);
        // An address without a port leads to the port that TLS has of its own, where a firewall
        // may swallow everything. The short knock then spares the user the longer wait of a
        // listing. With a port such as 8443 the listing starts at once.
        const bool mayBeHidden = !hasChosenTls && account->useSecureConnection() && baseUrl.port() < 0;
        Error error = mayBeHidden ? knock(account, baseUrl) : Error();
        if (error)
            listing->setProgressFailedWithError(error);
        else
            fileManagerForAccount(account)->contentsOfDirectoryAtURL(baseUrl, &error, nullptr, listing);
        Error question;
        if (!hasChosenTls && account->useSecureConnection() && isWithoutTls(error, baseUrl)) {
            account->setUseSecureConnection(false);
            // Nobody has to be asked, so the failure is forgotten and the base class goes on
            // below, now without TLS.
            if (mayBePlain) {
                error = {};
            } else {
                // Without the login: only to know that there is a server to ask about.
                const Error absence =
                    lookFor(account, KT_URLSettingUser(baseServiceURLForAccount(account), {}, {}));
                // Must follow the request above: asking assumes TLS again, and the address for
                // that request had to be built while it was off.
                question = ask();
                // A server that insists on TLS makes its refusal the answer, in place of the
                // question. Where nobody answers there is nothing to ask, and the first error
                // decides below.
                if (isDemandForTls(absence))
                    question = absence;
                else if (isUnreachable(absence) || absence.is(UrlErrorDomain, UrlError::CannotConnectToHost))
                    question = {};
            }
        } else if (account->isSecureConnectionAssumed() && !isUnreachedAccountServer(error) &&
                   !error.is(UrlErrorDomain, UrlError::SecureConnectionFailed)) {
            // Whatever the server has answered, it did so over TLS.
            account->setUseSecureConnection(true);
        }
        bool isValid = false;
        // The failed listing is dropped, so that the progress ends with the question and not with
        // the failed attempt at TLS.
        if (question) {
            progress->ignoreFailedSubprogress(listing);
            rest->progressFinished();
            waiting->setProgressFailedWithError(question);
            return false;
        }
        // After a final error the listing's failure stands as the result, and the user is spared
        // another wait. After any other, such as a missing folder, that failure is dropped and the
        // base class decides.
        if (progress->isCanceled() || isFinal(error)) {
            rest->progressFinished();
        } else {
            progress->ignoreFailedSubprogress(listing);
            isValid = KTACAccountType::validateAccount(account, rest);
        }
        waiting->setProgressFinishedWithError();
        return isValid;
    }

protected:
    /// Whether an account for which nobody has asked for TLS is tried with it.
    virtual bool triesTls(const Account &) const { return true; }
    /// Asks the server for a connection with TLS. Has an error only when whatever is asked there next would
    /// fail in the same way.
    virtual Error knock(const Account &account, const Url &server) const = 0;
    /// What comes of a short request.
    virtual Error lookFor(const Account &account, const Url &server) const = 0;

private:
    /// Whether nobody has to be asked before the login leaves without TLS.
    static bool mayGoWithoutTls(const Account &account, const Url &server) {
        // An account without a password has nothing to lose on the way. The option holds the
        // user's permission for a plain connection.
        const auto credential = account->credential();
        return !credential || credential->password.isEmpty() || isThisMachine(server.host()) ||
               account->options().value(KTACAccountOptionAllowsPlainConnection).toBool();
    }
    /// Whether the server speaks no TLS there at all. After any other failure, the password mustn't go out
    /// without it.
    static bool isWithoutTls(const Error &error, const Url &server) {
        // Without a port in the address, TLS has one of its own, which many firewalls hide.
        return error.is(UrlErrorDomain, UrlError::CannotConnectToHost) || isPlainAnswerToTls(error) ||
               (server.port() < 0 && hasFoundNobody(error));
    }
    static bool isUnreachable(const Error &error) {
        return error.is(UrlErrorDomain, UrlError::CannotFindHost) ||
               error.is(UrlErrorDomain, UrlError::NotConnectedToInternet) || hasFoundNobody(error);
    }
    /// Whether the next request to the server would fail in the same way, maybe after as long a wait.
    static bool isFinal(const Error &error) {
        // The domain is compared too, since the codes of another domain may have the same numbers.
        static const QList<qint64> codes = {UrlError::UserAuthenticationRequired, UrlError::TimedOut,
            UrlError::CannotFindHost, UrlError::CannotConnectToHost, UrlError::NotConnectedToInternet,
            UrlError::SecureConnectionFailed, UrlError::ServerCertificateUntrusted};
        return error.domain() == UrlErrorDomain && codes.contains(error.code());
    }

    QString m_scheme;
};

// Splits the pairs into two lists in which the same place belongs together: NFD with 1 and NFC
// with 2 become the titles NFD, NFC and the values 1, 2. `standard` is one of the values, not a
// place in the list.
QVariantMap choice(
    const QString &key, const QString &title, qint64 standard, const QVariantList &titlesAndValues) {
    QVariantList titles, values;
    for (const QVariant &entry : titlesAndValues) {
        titles << entry.toList().first();
        values << entry.toList().last();
    }
    return {{u"Type"_s, u"PSMultiValueSpecifier"_s}, {u"Key"_s, key}, {u"Title"_s, title},
        {u"DefaultValue"_s, standard}, {u"Titles"_s, titles}, {u"Values"_s, values}};
}

// Wrapped in a QVariant, the pair stays one entry; a bare list would be merged into the one it is
// added to.
QVariant named(const char *title, qint64 value) {
    return QVariantList{QString::fromLatin1(title), value};
}

/// How a server writes the names of files.
QVariantList nameOptions() {
    // Accounts keep the numbers, not the places. The entries may be reordered, but another number
    // would change what existing accounts mean.
    return {choice(KTACAccountTypeFTPKeyFileNameEncoding, u"ServerFileNameEncoding"_s, 4,
                {named("UTF8", 4), named("Unicode / UTF16", 10), named("ASCII", 1), named("ISO Latin 1", 5),
                    named("ISO Latin 2", 9), named("Windows CP1252 (Latin 1)", 12),
                    named("Windows CP1250 (Latin 2)", 15), named("Japanese EUC", 3),
                    named("Shift JIS (Japanese)", 8), named("ISO 2022 (Japanese email)", 21),
                    named("Cyrillic", 11), named("Windows CP1253 (Greek)", 13),
                    named("Windows CP1254 (Turkish)", 14)}),
        choice(KTACAccountTypeFTPUnicodeNormalizationKey, u"ServerUnicodeNormalization"_s, 2,
            {named("NFD", 1), named("NFC", 2), named("NFKD", 3), named("NFKC", 4)})};
}

class KTACAccountTypeFTP : public TlsAccountType {
public:
    void init() { TlsAccountType::init(u"ftp"_s); }
    QString identifier() const override { return KTACAccountTypeIdentifierFTP; }
    QVariantList settableOptions() const override {
        return QVariantList{choice(KTACAccountTypeFTPKeyPassiveMode, u"FTPPassiveMode"_s, 0,
                   {named("FTPPassiveModeDefault", 0), named("FTPPassiveModePassive", 1),
                       named("FTPPassiveModeActive", -1)})} +
               nameOptions();
    }
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &account) const override {
        return KTNSFileManagerFTP::defaultManagerWithOptions(account->options());
    }

protected:
    Error knock(const Account &account, const Url &server) const override {
        // It logs in, so that a wrong password is refused once, and leaves its connection to the next one.
        const Error error = lookFor(account, server);
        // A server that was found but is slow isn't given up: the listing may still get through in
        // its own time. Any other error is passed on, so that the listing isn't tried in vain.
        const bool isSlow = error.is(UrlErrorDomain, UrlError::TimedOut) && !hasFoundNobody(error);
        return isSlow ? Error() : error;
    }
    // The login goes out in the encoding chosen for file names. Blocks until there is an answer or
    // the time is over.
    Error lookFor(const Account &account, const Url &server) const override {
        return FtpTransfer::create(
            {.url = server,
                .loginEncoding = PathOptions::fromOptions(account->options()).fileNameEncoding,
                .timeoutSeconds = longestKnockSeconds})
            ->run()
            .error;
    }
};

class KTACAccountTypeWebDAV : public TlsAccountType {
public:
    void init() { TlsAccountType::init(u"http"_s); }
    QString identifier() const override { return KTACAccountTypeIdentifierWebDAV; }
    bool isValidateCertificateSettable() const override { return true; }
    QVariantList settableOptions() const override { return nameOptions(); }
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &account) const override {
        if (account->validateCertificate())
            return KTNSFileManagerWebDAV::defaultManagerWithOptions(account->options());
        // Of its own, so that no other account trusts the host with it.
        static SharedManagers<KTNSFileManagerWebDAV> &trusting = *new SharedManagers<KTNSFileManagerWebDAV>;
        const auto options = PathOptions::fromOptions(account->options());
        const QString host = baseServiceURLForAccount(account).host();
        // The host is part of the key. Accounts with the same options but different hosts thus get
        // a manager each, and each trusts its own host only.
        return trusting.get(options.key() + u' ' + host, [&] {
            const auto files = make<KTNSFileManagerWebDAV>(options);
            files->setTrustedHosts({host});
            return files;
        });
    }

protected:
    // These two ports are commonly used for plain HTTP. Without a port, or with one such as 8443,
    // TLS is tried first.
    bool triesTls(const Account &account) const override {
        const int port = baseServiceURLForAccount(account).port();
        return port != 80 && port != 8080;
    }
    // Only silence counts. The request carries no login, so a refusal says nothing about how the
    // listing will fare.
    Error knock(const Account &account, const Url &server) const override {
        const Error error = lookFor(account, server);
        return hasFoundNobody(error) ? error : Error();
    }
    // The block writes to variables of this call, so the wait must last until it has run. The
    // timeout of the request limits it.
    Error lookFor(const Account &, const Url &server) const override {
        Error error;
        Semaphore end;
        const HttpRequest request{
            .url = server, .method = u"OPTIONS"_s, .timeoutSeconds = longestKnockSeconds};
        HttpTransfer::create({.request = request, .logsIn = false}, {.finished = [&](const Error &reason,
                                                                                     const QByteArray &) {
            error = reason;
            end.signal();
        }})->resume();
        end.wait();
        return error;
    }
};

// The fingerprint lives in two places: in the account's options, where it is kept, and in
// KTNSFileManagerSFTP, by host, where connections find it. updateAccount carries it from the first
// to the second, and a successful check back again.
class KTACAccountTypeSFTP : public ServerAccountType {
public:
    QString identifier() const override { return KTACAccountTypeIdentifierSFTP; }
    QString schemeForAccount(const Account &) const override { return u"sftp"_s; }
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &account) const override {
        return KTNSFileManagerSFTP::defaultManagerForHost(account->serverAddress(), account->username());
    }
    bool updateAccount(const Account &account) const override {
        const QString fingerprint = account->options().value(KTACAccountTypeSFTPFingerprintKey).toString();
        if (!fingerprint.isEmpty())
            KTNSFileManagerSFTP::setFingerprint(fingerprint, keyHostOf(account));
        return KTACAccountType::updateAccount(account);
    }
    bool validateAccount(const Account &account, const Progress &progress) const override {
        // The key belongs to the server without it.
        removeSchemeOfServerAddress(account);
        // Remembered before updateAccount may replace it, so that it can be put back when the
        // check fails.
        const QString known = KTNSFileManagerSFTP::fingerprintForHost(keyHostOf(account));
        // Only the user accepts another key: see AccountQuestion.
        updateAccount(account);
        const bool isValid = findFolder(account, progress);
        const QString fingerprint = KTNSFileManagerSFTP::fingerprintForHost(keyHostOf(account));
        if (isValid && !fingerprint.isEmpty())
            account->setOptions({{KTACAccountTypeSFTPFingerprintKey, fingerprint}});
        if (!isValid && !known.isEmpty())
            KTNSFileManagerSFTP::setFingerprint(known, keyHostOf(account));
        return isValid;
    }
    bool looksUpFolders() const override { return true; }
    // An account with neither a folder nor a found path is still to be looked up. One without a
    // stored fingerprint is as well, since the check is what stores it.
    bool isFolderUnknown(const Account &account) const override {
        const bool isOfLogin = account->displayedPath().trimmed().isEmpty() && !hasFolderInAddress(account);
        // Without a stored key, any would do after each start.
        return (isOfLogin && account->realPath().isEmpty()) ||
               !account->options().contains(KTACAccountTypeSFTPFingerprintKey) ||
               KTACAccountType::isFolderUnknown(account);
    }

protected:
    // A fresh manager brings nothing along from earlier connections, unlike the one shared by
    // server and user name.
    std::shared_ptr<KTNSFileManager> fileManagerForChecking(const Account &) const override {
        return make<KTNSFileManagerSFTP>();
    }

private:
    /// Whether the user has named the folder with the server.
    static bool hasFolderInAddress(const Account &account) {
        // "server/data" gives "data", while "server" and "server/" give nothing. The scheme has to
        // be gone, or the host itself would pass for a folder; validateAccount removes it first.
        return !account->serverAddress().section(u'/', 1, -1, QString::SectionSkipEmpty).isEmpty();
    }
    /// A path without a "/" in front begins where the login does, unless the account has found its folder
    /// already, or names one with its server. So does none at all: few may write anywhere else.
    bool findFolder(const Account &account, const Progress &progress) const {
        const QString typed = account->displayedPath();
        if (typed.startsWith(u'/') || typed.startsWith(u'\\') || hasFolderInAddress(account))
            return KTACAccountType::validateAccount(account, progress);
        const QString server = account->serverAddress(), found = account->realPath();
        // What lies ahead of the name isn't the user's, and stays as it is.
        QString start = found, name = typed;
        // A first check asks the server where the login begins: with "docs" typed and "/home/u" as
        // the answer, these become name and start. Later checks divide the path found before, so
        // "/home/u/docs/" gives the same two parts without asking.
        if (found.isEmpty()) {
            const Url root = baseServiceURLForAccount(account);
            const Progress asking = KTNSProgress::downloadingURLProgress(root);
            progress->addSubprogress(asking);
            progress->setCancelable(true);
            Error error;
            start = make<KTNSFileManagerSFTP>()->homeOfURL(root, &error, asking);
            if (start.isEmpty()) {
                asking->setProgressFailedWithError(error);
                return false;
            }
            asking->setProgressFinishedWithError();
        } else if (!typed.isEmpty()) {
            const QString path = normalizePath(found).chopped(1);
            start = path.left(path.lastIndexOf(u'/'));
            name = path.mid(start.size() + 1);
        }
        start = normalizePath(start).chopped(1);
        // For the base class, the start moves into the server address for a moment. A "%" in it is
        // escaped, so that a folder "50%" isn't read as the beginning of an escape sequence.
        account->setServerAddress(server.section(u'/', 0, 0) + QString(start).replace(u'%', u"%25"_s));
        account->setDisplayedPath(name);
        const bool isValid = KTACAccountType::validateAccount(account, progress);
        // What the user typed comes back whatever the result. The real path becomes the start
        // followed by what the base class has found, as in "/home/u" and "/docs/", or stays as
        // before on failure.
        account->setServerAddress(server);
        account->setDisplayedPath(typed);
        account->setRealPath(isValid ? start + normalizePath(account->realPath()) : found);
        return isValid;
    }
    QString keyHostOf(const Account &account) const {
        return KTNSFileManagerSFTP::keyHostOfURL(baseServiceURLForAccount(account));
    }
};
} // namespace

// The only way to the classes above, which are hidden in the unnamed namespace. Each call makes
// new objects.
QList<KTACAccountType::Pointer> serverAccountTypes() {
    return {make<KTACAccountTypeFTP>(), make<KTACAccountTypeSFTP>(), make<KTACAccountTypeWebDAV>()};
}
