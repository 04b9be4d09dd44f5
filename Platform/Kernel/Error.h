#pragma once

#include <QMetaType>
#include <QString>
#include <QVariantMap>

#include <memory>

/// Why a call failed. A default-made Error means "no error".
///
/// Fallible calls return a flag or an empty result and take an `Error *`, which may be null. They write it
/// on failure only. Callers branch on domain and code, never on the description.
class Error {
public:
    Error() = default;
    Error(const QString &domain, qint64 code, const QString &description = {},
        const QVariantMap &userInfo = {});

    /// The error for a value of `errno`, in the Cocoa domain where the table knows a code for it, with the
    /// POSIX error beneath; else the POSIX error itself. `writing` tells apart what a read and a write
    /// report.
    static Error fromErrno(int number, const QString &path = {}, bool writing = false);
    static Error posix(int number);
    static Error cocoa(qint64 code, const QString &path = {});
    static Error url(qint64 code, const QString &description = {});

    explicit operator bool() const { return !m_domain.isEmpty(); }
    const QString &domain() const { return m_domain; }
    qint64 code() const { return m_code; }
    /// Text for the user: the one given, else one that belongs to the code.
    QString localizedDescription() const;
    const QVariantMap &userInfo() const { return m_userInfo; }
    /// The error beneath this one; an empty Error if there is none.
    Error underlying() const { return m_underlying ? *m_underlying : Error(); }
    bool is(const QString &domain, qint64 code) const { return m_domain == domain && m_code == code; }
    /// True for a code of the Cocoa domain that says "no such file", for reading or writing.
    bool isNoSuchFile() const;
    /// True where the user or a caller cancelled the work.
    bool isCancelled() const;

    Error withUserInfo(const QString &key, const QVariant &value) const;
    Error withUnderlying(const Error &error) const;

    bool operator==(const Error &other) const;

private:
    QString m_domain;
    qint64 m_code = 0;
    QString m_description;
    QVariantMap m_userInfo;
    std::shared_ptr<const Error> m_underlying;
};
Q_DECLARE_METATYPE(Error)

/// Writes `error` if the caller asked for one; returns false, so that `return fail(error, …);` reads well.
inline bool fail(Error *error, const Error &reason) {
    if (error)
        *error = reason;
    return false;
}

inline const QString CocoaErrorDomain = u"NSCocoaErrorDomain"_s;
inline const QString PosixErrorDomain = u"NSPOSIXErrorDomain"_s;
inline const QString UrlErrorDomain = u"NSURLErrorDomain"_s;
inline const QString OSStatusErrorDomain = u"NSOSStatusErrorDomain"_s;

/// Codes of the Cocoa domain that callers branch on.
namespace CocoaError {
enum Code : qint64 {
    FileNoSuchFile = 4,
    FileLocking = 255,
    FileReadUnknown = 256,
    FileReadNoPermission = 257,
    FileReadInvalidFileName = 258,
    FileReadCorruptFile = 259,
    FileReadNoSuchFile = 260,
    FileReadTooLarge = 263,
    FileWriteUnknown = 512,
    FileWriteNoPermission = 513,
    FileWriteInvalidFileName = 514,
    FileWriteFileExists = 516,
    FileWriteOutOfSpace = 640,
    FileWriteVolumeReadOnly = 642,
    FeatureUnsupported = 3328,
    UserCancelled = 3072,
    PropertyListReadCorrupt = 3840,
    PropertyListWriteInvalid = 3852,
    /// What provides the files can't be reached.
    ServiceInterrupted = 4101,
    /// Nobody is signed in to the cloud.
    UbiquityServerNotAvailable = 4355,
    CoderReadCorrupt = 4864,
    CoderValueNotFound = 4865,
};
}

/// Codes of the URL domain that callers branch on.
namespace UrlError {
enum Code : qint64 {
    Unknown = -1,
    Cancelled = -999,
    BadURL = -1000,
    TimedOut = -1001,
    UnsupportedURL = -1002,
    CannotFindHost = -1003,
    CannotConnectToHost = -1004,
    NetworkConnectionLost = -1005,
    DNSLookupFailed = -1006,
    HTTPTooManyRedirects = -1007,
    ResourceUnavailable = -1008,
    NotConnectedToInternet = -1009,
    BadServerResponse = -1011,
    UserCancelledAuthentication = -1012,
    UserAuthenticationRequired = -1013,
    ZeroByteResource = -1014,
    CannotDecodeContentData = -1016,
    CannotParseResponse = -1017,
    FileDoesNotExist = -1100,
    FileIsDirectory = -1101,
    NoPermissionsToReadFile = -1102,
    SecureConnectionFailed = -1200,
    ServerCertificateHasBadDate = -1201,
    ServerCertificateUntrusted = -1202,
    ServerCertificateHasUnknownRoot = -1203,
    ServerCertificateNotYetValid = -1204,
    ClientCertificateRejected = -1205,
    ClientCertificateRequired = -1206,
    CannotCreateFile = -3000,
    CannotOpenFile = -3001,
    CannotCloseFile = -3002,
    CannotWriteToFile = -3003,
    CannotRemoveFile = -3004,
    CannotMoveFile = -3005,
};
}
