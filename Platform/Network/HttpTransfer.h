#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Network/HttpBody.h"
#include "Platform/Network/HttpMessage.h"

#include <QHash>
#include <QStringList>

#include <functional>
#include <memory>

/// What a client proves its identity with: a PKCS #12 file's bytes and the password that opens them.
struct ClientCertificate {
    QByteArray pkcs12;
    QString password;
};

struct HttpTransferOptions {
    HttpRequest request;
    /// What is sent as the body; nothing for the request's own.
    QList<HttpBodyPiece> body = {};
    /// The file that the answer's body replaces once it is complete; none to keep the body in memory, where
    /// the text of a refusal always stays.
    QString destinationFile = {};
    /// Nobody else looks at that file: the body goes straight into it, and after an error some may be there.
    bool isDestinationPrivate = false;
    /// A longer body, once it is unpacked, is an error where it is kept in memory.
    qint64 mostBytesInMemory = 64 << 20;
    /// The same for the file; 0 for no limit, or GrowthLimit::Room.
    qint64 mostBytesInFile = 0;
    /// The body of an answer with a higher status isn't fetched.
    int highestWantedStatus = 399;
    /// Ask for what a 303 points to; else it is the answer.
    bool followsSeeOther = true;
    /// Answer a server's demand for a login with the address's user and password. They are given to the
    /// scheme, host and port of the request only, whatever place it is redirected to.
    bool logsIn = true;
    /// Take no connection that was kept from an earlier request. Where one breaks, the request may go out
    /// twice.
    bool usesNewConnection = false;
    /// Hosts whose certificates are accepted unseen.
    QStringList trustedHosts = {};
    QHash<QString, ClientCertificate> clientCertificates = {};
};

/// In the error of a login that was asked for elsewhere, and not given: the address where the server has sent
/// the request, without what both have in common.
inline const QString HttpNewAddressKey = u"HttpNewAddress"_s;

/// One HTTP request on its way, redirects and logins included. All transfers share one thread.
///
/// The handlers are called one after another, never on the shared thread, so they may take their time and
/// wait for other transfers.
class HttpTransfer {
public:
    struct Counts {
        qint64 sent = 0, toSend = 0, received = 0;
    };
    struct Handlers {
        /// Each time the server demands a login.
        std::function<void(const QString &host, const QString &method)> loggingIn = {};
        /// Once, for the final answer.
        std::function<void(const HttpResponse &)> response = {};
        /// Every now and then; the last counts always come.
        std::function<void(const Counts &)> progress = {};
        /// Once and last. `data` is what arrived, also on failure. An answer with an unwanted status is no
        /// error here.
        std::function<void(const Error &error, const QByteArray &data)> finished = {};
    };

    static std::shared_ptr<HttpTransfer> create(const HttpTransferOptions &options, const Handlers &handlers);
    virtual ~HttpTransfer() = default;
    /// Whether it only fetches a file.
    virtual bool isDownload() const = 0;
    /// Starts it, once.
    virtual void resume() = 0;
    /// From any thread. The transfer then finishes with UrlError::Cancelled, unless it has just ended.
    virtual void cancel() = 0;
};
