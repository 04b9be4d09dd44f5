#pragma once

#include "Platform/Formats/TextEncoding.h"
#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Url.h"

#include <functional>
#include <memory>

inline const QString FtpErrorDomain = u"FTP Error"_s;

struct FtpRequest {
    enum class Kind { Commands, Listing, Download, Upload };

    /// "ftps" is TLS from the first byte. The path's bytes are sent as they are, without the first "/": from
    /// the folder on that the login leads to.
    Url url;
    Kind kind = Kind::Commands;
    /// Sent one after another before anything else, all of them; the first refusal is the request's.
    QByteArrayList commands = {};
    /// What asks for a listing.
    QByteArray listingCommand = "MLSD";
    /// What is sent; or what is written from its beginning.
    QString localFile = {};
    /// If it is set, no more of the file is sent, and a longer one that comes is an error. For what comes, it
    /// may be GrowthLimit::Room.
    qint64 mostBytes = 0;
    /// Whether the server connects to us for data. Not over TLS, where libcurl 7.88 hangs then.
    bool isActive = false;
    /// A number of TextEncoding, for the user and the password.
    quint32 loginEncoding = TextEncoding::Utf8;
    /// How long nothing may happen.
    double timeoutSeconds = 60;
};

struct FtpAnswer {
    /// With the server's own words and the number of its reply, if it was that.
    Error error;
    /// The greeting, and the reply to each command that was sent; of the password's, only "PASS" is kept.
    QList<std::pair<QByteArray, QByteArray>> replies = {};
    QByteArray listing = {};

    /// Null when it wasn't sent, or there was no reply.
    QByteArray replyTo(const QByteArray &command) const;
    static int codeOf(const QByteArray &reply) { return reply.left(3).toInt(); }
};

/// One request to an FTP server. It logs in if need be, and leaves the connection to the next request.
class FtpTransfer {
public:
    static std::shared_ptr<FtpTransfer> create(const FtpRequest &request);
    virtual ~FtpTransfer() = default;

    using ProgressHandler = std::function<void(qint64 done, qint64 total)>;
    /// Once. Waits for the end, and tells every now and then how many bytes have gone or come; the total is 0
    /// when it isn't known.
    virtual FtpAnswer run(const ProgressHandler &handler = {}) = 0;
    /// From any thread.
    virtual void cancel() = 0;

    /// A file with certificates that servers may show, in place of the system's.
    static void setCertificateAuthorities(const QString &file);
};
