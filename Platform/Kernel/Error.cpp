/*
 * Builds, compares and describes failures. fromErrno() looks a system number up in errnoRows and
 * wraps the POSIX error in a Cocoa one, so that callers branch on a few codes while the cause
 * stays beneath. localizedDescription() finds its text only when asked: the given description,
 * else the entry for the code, else a general sentence. Errors are values: withUserInfo() and
 * withUnderlying() return changed copies and leave the original as it was.
 */
#include "Platform/Kernel/Error.h"

#include "Platform/Kernel/Format.h"

#include <cerrno>
#include <cstring>

namespace {
// The key under which fromErrno() and cocoa() keep the path in userInfo.
const QString filePathKey = u"NSFilePath"_s;

// One errno with the code to report for a failed read and for a failed write. Some causes, such as
// a full disk, have the same code in both columns.
struct ErrnoRow {
    int number;
    CocoaError::Code reading;
    CocoaError::Code writing;
};

// What an error number means to callers. Numbers that aren't here are reported as they are.
constexpr ErrnoRow errnoRows[] = {
    {ENOENT, CocoaError::FileReadNoSuchFile, CocoaError::FileNoSuchFile},
    {EACCES, CocoaError::FileReadNoPermission, CocoaError::FileWriteNoPermission},
    {EPERM, CocoaError::FileReadNoPermission, CocoaError::FileWriteNoPermission},
    {ENAMETOOLONG, CocoaError::FileReadInvalidFileName, CocoaError::FileWriteInvalidFileName},
    {EILSEQ, CocoaError::FileReadInvalidFileName, CocoaError::FileWriteInvalidFileName},
    {EFBIG, CocoaError::FileReadTooLarge, CocoaError::FileWriteOutOfSpace},
    {EEXIST, CocoaError::FileWriteFileExists, CocoaError::FileWriteFileExists},
    {ENOSPC, CocoaError::FileWriteOutOfSpace, CocoaError::FileWriteOutOfSpace},
    {EDQUOT, CocoaError::FileWriteOutOfSpace, CocoaError::FileWriteOutOfSpace},
    {EROFS, CocoaError::FileWriteVolumeReadOnly, CocoaError::FileWriteVolumeReadOnly},
    {EDEADLK, CocoaError::FileLocking, CocoaError::FileLocking},
    {ENOLCK, CocoaError::FileLocking, CocoaError::FileLocking},
    {ECANCELED, CocoaError::UserCancelled, CocoaError::UserCancelled},
};

struct CodeText {
    qint64 code;
    const char *text;
};

// A code without a row, such as ServiceInterrupted, gets the general sentence, which then names
// NSCocoaErrorDomain and error 4101.
constexpr CodeText cocoaTexts[] = {
    {CocoaError::FileNoSuchFile, "The file doesn’t exist."},
    {CocoaError::FileLocking, "The file couldn’t be locked."},
    {CocoaError::FileReadUnknown, "The file couldn’t be opened."},
    {CocoaError::FileReadNoPermission,
        "The file couldn’t be opened because you don’t have permission to view it."},
    {CocoaError::FileReadInvalidFileName, "The file couldn’t be opened because its name is invalid."},
    {CocoaError::FileReadCorruptFile, "The file couldn’t be opened because it isn’t in the correct format."},
    {CocoaError::FileReadNoSuchFile, "The file couldn’t be opened because there is no such file."},
    {CocoaError::FileReadTooLarge, "The file couldn’t be opened because it is too large."},
    {CocoaError::FileWriteUnknown, "The file couldn’t be saved."},
    {CocoaError::FileWriteNoPermission, "The file couldn’t be saved because you don’t have permission."},
    {CocoaError::FileWriteInvalidFileName, "The file couldn’t be saved because its name is invalid."},
    {CocoaError::FileWriteFileExists,
        "The file couldn’t be saved because a file with the same name already exists."},
    {CocoaError::FileWriteOutOfSpace, "The file couldn’t be saved because there isn’t enough space."},
    {CocoaError::FileWriteVolumeReadOnly, "The file couldn’t be saved because the volume is read only."},
    {CocoaError::FeatureUnsupported,
        "The requested operation couldn’t be completed because the feature is not supported."},
    {CocoaError::UserCancelled, "The operation was cancelled."},
    {CocoaError::PropertyListReadCorrupt,
        "The data couldn’t be read because it isn’t in the correct format."},
    {CocoaError::PropertyListWriteInvalid,
        "The data couldn’t be written because it isn’t in the correct format."},
    {CocoaError::UbiquityServerNotAvailable, "The cloud isn’t available."},
    {CocoaError::CoderReadCorrupt, "The data couldn’t be read because it isn’t in the correct format."},
    {CocoaError::CoderValueNotFound, "The data couldn’t be read because it is missing."},
};

// These serve only errors without a description; one passed to url() takes their place.
constexpr CodeText urlTexts[] = {
    {UrlError::Unknown, "Unknown error."},
    {UrlError::Cancelled, "Cancelled."},
    {UrlError::BadURL, "Bad URL."},
    {UrlError::TimedOut, "The request timed out."},
    {UrlError::UnsupportedURL, "Unsupported URL."},
    {UrlError::CannotFindHost, "A server with the specified hostname could not be found."},
    {UrlError::CannotConnectToHost, "Could not connect to the server."},
    {UrlError::NetworkConnectionLost, "The network connection was lost."},
    {UrlError::DNSLookupFailed, "The server’s address could not be looked up."},
    {UrlError::HTTPTooManyRedirects, "Too many HTTP redirects."},
    {UrlError::ResourceUnavailable, "The resource is unavailable."},
    {UrlError::NotConnectedToInternet, "The Internet connection appears to be offline."},
    {UrlError::BadServerResponse, "There was a bad response from the server."},
    {UrlError::UserCancelledAuthentication, "The sign-in was cancelled."},
    {UrlError::UserAuthenticationRequired, "You need to sign in."},
    {UrlError::ZeroByteResource, "The resource is empty."},
    {UrlError::CannotDecodeContentData, "The content could not be decoded."},
    {UrlError::CannotParseResponse, "The response could not be understood."},
    {UrlError::FileDoesNotExist, "The requested URL was not found on this server."},
    {UrlError::FileIsDirectory, "The requested file is a folder."},
    {UrlError::NoPermissionsToReadFile, "You do not have permission to access the requested resource."},
    {UrlError::SecureConnectionFailed, "A secure connection to the server cannot be made."},
    {UrlError::ServerCertificateHasBadDate, "The certificate for this server has expired."},
    {UrlError::ServerCertificateUntrusted, "The certificate for this server is invalid."},
    {UrlError::ServerCertificateHasUnknownRoot,
        "The certificate for this server was signed by an unknown authority."},
    {UrlError::ServerCertificateNotYetValid, "The certificate for this server is not yet valid."},
    {UrlError::ClientCertificateRejected, "The server did not accept the certificate."},
    {UrlError::ClientCertificateRequired, "The server requires a client certificate."},
    {UrlError::CannotCreateFile, "The file could not be created."},
    {UrlError::CannotOpenFile, "The file could not be opened."},
    {UrlError::CannotCloseFile, "The file could not be closed."},
    {UrlError::CannotWriteToFile, "The file could not be written."},
    {UrlError::CannotRemoveFile, "The file could not be removed."},
    {UrlError::CannotMoveFile, "The file could not be moved."},
};

// The row count is deduced from the array, so one function serves tables of different length. A
// null string means that no row matched and tells localizedDescription() to fall back.
template <size_t count>
QString textFor(qint64 code, const CodeText (&texts)[count]) {
    for (const CodeText &row : texts)
        if (row.code == code)
            return QString::fromUtf8(row.text);
    return {};
}
} // namespace

Error::Error(const QString &domain, qint64 code, const QString &description, const QVariantMap &userInfo)
    : m_domain(domain)
    , m_code(code)
    , m_description(description)
    , m_userInfo(userInfo) {}

// ENOENT, which is 2, gives Cocoa code 260 for a read and 4 for a write, each with POSIX error 2
// beneath. EIO has no row and stays a POSIX error. `number` must be a real failure: 0 would still
// give an Error that tests true, since that test looks at the domain alone.
Error Error::fromErrno(int number, const QString &path, bool writing) {
    for (const ErrnoRow &row : errnoRows)
        if (row.number == number)
            return cocoa(writing ? row.writing : row.reading, path).withUnderlying(posix(number));
    const Error error = posix(number);
    // Null stands for "no path given"; a path that is empty but not null is kept.
    return path.isNull() ? error : error.withUserInfo(filePathKey, path);
}

Error Error::posix(int number) {
    return {PosixErrorDomain, number};
}

Error Error::cocoa(qint64 code, const QString &path) {
    const Error error(CocoaErrorDomain, code);
    return path.isNull() ? error : error.withUserInfo(filePathKey, path);
}

Error Error::url(qint64 code, const QString &description) {
    return {UrlErrorDomain, code, description};
}

QString Error::localizedDescription() const {
    // "No error" gives an empty text here, not the general sentence.
    if (!m_description.isEmpty() || !*this)
        return m_description;
    // Stays empty when nothing matches, which selects the general sentence below.
    // strerrordesc_np() answers null for a number it doesn't know, and its texts are untranslated
    // ASCII, so reading them as Latin-1 loses nothing.
    QString text;
    if (m_domain == CocoaErrorDomain)
        text = textFor(m_code, cocoaTexts);
    else if (m_domain == UrlErrorDomain)
        text = textFor(m_code, urlTexts);
    else if (m_domain == PosixErrorDomain)
        if (const char *name = strerrordesc_np(int(m_code)))
            text = QString::fromLatin1(name);
    return text.isEmpty() ? format("The operation couldn’t be completed. (%@ error %ld.)", m_domain, m_code)
                          : text;
}

// Tests both codes, since fromErrno() gives one or the other for ENOENT, depending on `writing`.
// The error beneath isn't looked at, so a bare posix(ENOENT) answers false.
bool Error::isNoSuchFile() const {
    return is(CocoaErrorDomain, CocoaError::FileNoSuchFile) ||
           is(CocoaErrorDomain, CocoaError::FileReadNoSuchFile);
}

// Each of the three domains has its own code for this. fromErrno(ECANCELED) yields the Cocoa one,
// posix(ECANCELED) the last. A cancelled sign-in, UserCancelledAuthentication, doesn't count.
bool Error::isCancelled() const {
    return is(CocoaErrorDomain, CocoaError::UserCancelled) || is(UrlErrorDomain, UrlError::Cancelled) ||
           is(PosixErrorDomain, ECANCELED);
}

Error Error::withUserInfo(const QString &key, const QVariant &value) const {
    Error error = *this;
    // A value already stored under the key is replaced.
    error.m_userInfo.insert(key, value);
    return error;
}

Error Error::withUnderlying(const Error &underlying) const {
    Error error = *this;
    // An empty Error removes whatever was beneath, so m_underlying is either null or a real
    // failure. The object is const, so copies of this error can share it.
    error.m_underlying = underlying ? std::make_shared<const Error>(underlying) : nullptr;
    return error;
}

// The error beneath counts by domain and code alone; its path, text and own cause don't. Where
// there is none, underlying() gives an empty domain and code 0, so an error with a cause differs
// from one without. The stored description is compared, not the text shown: an error made with the
// description "Bad URL." differs from a plain url(BadURL), though both read the same.
bool Error::operator==(const Error &other) const {
    return m_domain == other.m_domain && m_code == other.m_code && m_description == other.m_description &&
           valuesEqual(m_userInfo, other.m_userInfo) &&
           underlying().m_domain == other.underlying().m_domain &&
           underlying().m_code == other.underlying().m_code;
}
