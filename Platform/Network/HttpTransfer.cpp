#include "Platform/Network/HttpTransfer.h"

#include "Platform/Files/DiskFile.h"
#include "Platform/Files/DiskRoom.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Files/FileWrites.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Network/HttpLogin.h"
#include "Platform/Network/TransferEnd.h"
#include "Platform/Network/TransferThread.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <unistd.h>

namespace {
constexpr int mostRedirects = 20;
constexpr int mostLogins = 3;
/// More than this isn't believed before it comes.
constexpr qint64 largestReserve = 64 * 1024 * 1024;

/// All members but those marked so belong to the transfer thread.
class CurlTransfer final : public HttpTransfer, public std::enable_shared_from_this<CurlTransfer> {
public:
    CurlTransfer(const HttpTransferOptions &options, const Handlers &handlers)
        : m_options(options)
        , m_handlers(handlers)
        , m_queue(DispatchQueue::serial(u"transfer"_s))
        , m_url(options.request.url)
        , m_method(options.request.method)
        , m_isDownload(options.body.isEmpty() && !options.destinationFile.isEmpty()) {}

    ~CurlTransfer() override { curl_slist_free_all(m_headerList); }

    bool isDownload() const override { return m_isDownload; }

    void resume() override {
        TransferThread::shared().post([self = shared_from_this()] { self->open(); });
    }

    void cancel() override {
        TransferThread::shared().post([self = shared_from_this()] {
            if (self->m_ended)
                return;
            if (self->m_handle)
                TransferThread::shared().remove(self->m_handle);
            self->end(Error::url(UrlError::Cancelled));
        });
    }

private:
    enum class Answer { Unknown, Redirect, Challenge, Final };

    void open() {
        if (m_ended)
            return;
        // Other schemes would be guessed to mean something.
        const QString scheme = m_url.scheme().toLower();
        if (m_url && scheme != u"http" && scheme != u"https")
            return end(Error::url(UrlError::UnsupportedURL));
        Error error;
        if (m_options.body.isEmpty())
            m_options.body = {{.bytes = std::exchange(m_options.request.body, {})}};
        if (!m_body.open(m_options.body, &error))
            return end(error);
        m_toSend = m_body.size();
        m_handle = curl_easy_init();
        send();
    }

    template <typename Value>
    void set(CURLoption option, Value value) {
        curl_easy_setopt(m_handle, option, value);
    }

    void send() {
        if (m_options.request.isSafeOnly && !isSafeServer(m_url))
            return end(Error::url(UrlError::SecureConnectionFailed));
        m_answer = Answer::Unknown;
        m_response = {};
        // Resetting alone would leak it.
        set(CURLOPT_COOKIEFILE, static_cast<const char *>(nullptr));
        curl_easy_reset(m_handle);
        m_curlMessage.front() = '\0';
        set(CURLOPT_ERRORBUFFER, m_curlMessage.data());
        set(CURLOPT_URL, addressInRequests(m_url).toUtf8().constData());
        set(CURLOPT_PROTOCOLS_STR, "http,https");
        // Over HTTP/2, libcurl 7.88 loses answers: those that refuse a body before it has come, and those of
        // transfers beside a cancelled one. Nor does it wait for "100-continue" there.
        set(CURLOPT_HTTP_VERSION, CURL_HTTP_VERSION_1_1);
        set(CURLOPT_PATH_AS_IS, 1L);
        set(CURLOPT_NOSIGNAL, 1L);
        // With its own 16 KB and 64 KB, it spends more time on each piece than the network takes.
        set(CURLOPT_BUFFERSIZE, 512L * 1024);
        set(CURLOPT_UPLOAD_BUFFERSIZE, 512L * 1024);
        set(CURLOPT_FRESH_CONNECT, m_options.usesNewConnection || m_needsOwnConnection ? 1L : 0L);
        // A transfer that ends while its server's name is still being looked up would hold up all others.
        set(CURLOPT_QUICK_EXIT, 1L);
        set(CURLOPT_COOKIEFILE, "");
        set(CURLOPT_CONNECTTIMEOUT, static_cast<long>(std::ceil(timeoutSeconds())));
        m_standstill.begin();
        set(CURLOPT_NOPROGRESS, 0L);
        set(CURLOPT_XFERINFOFUNCTION, &CurlTransfer::bytesMoved);
        set(CURLOPT_XFERINFODATA, this);
        set(CURLOPT_HEADERFUNCTION, &CurlTransfer::headerArrived);
        set(CURLOPT_HEADERDATA, this);
        set(CURLOPT_WRITEFUNCTION, &CurlTransfer::bodyArrived);
        set(CURLOPT_WRITEDATA, this);
        setMethod();
        setHeaders();
        setTrust();
        TransferThread::shared().add(
            m_handle, [self = shared_from_this()](CURLcode result) { self->answered(result); });
    }

    double timeoutSeconds() const {
        return m_options.request.timeoutSeconds > 0 ? std::min(m_options.request.timeoutSeconds, 1e6) : 60;
    }

    void setMethod() {
        if (m_method == u"HEAD") {
            set(CURLOPT_NOBODY, 1L);
            return;
        }
        if (m_toSend > 0 || m_method == u"POST" || m_method == u"PUT") {
            set(CURLOPT_UPLOAD, 1L);
            set(CURLOPT_INFILESIZE_LARGE, static_cast<curl_off_t>(m_toSend));
            set(CURLOPT_READFUNCTION, &CurlTransfer::bodyWanted);
            set(CURLOPT_READDATA, this);
            set(CURLOPT_SEEKFUNCTION, &CurlTransfer::bodyWantedFrom);
            set(CURLOPT_SEEKDATA, this);
            m_sent = 0;
        }
        set(CURLOPT_CUSTOMREQUEST, m_method.toUtf8().constData());
    }

    void setHeaders() {
        curl_slist_free_all(m_headerList);
        m_headerList = nullptr;
        const Url &given = m_options.request.url;
        const bool isElsewhere = !isSameServer(m_url, given);
        const bool hasOwnLogin = m_options.request.headers.contains(u"Authorization"_s);
        HttpLogin *const login = m_options.logsIn && !isElsewhere && (m_logins > 0 || !hasOwnLogin)
                                     ? HttpLogin::forAddress(given)
                                     : nullptr;
        if (login)
            login->apply(m_handle, &m_headerList, given, m_method, m_url);
        for (const auto &[name, value] : m_options.request.headers) {
            const bool isLogin = name.compare(u"Authorization", Qt::CaseInsensitive) == 0;
            if (isLogin && login)
                continue;
            if (isElsewhere && (isLogin || name.compare(u"Cookie", Qt::CaseInsensitive) == 0))
                continue;
            // A line break would begin another field.
            QByteArray line = (name + (value.isEmpty() ? u";"_s : u": "_s + value)).toUtf8();
            line.replace('\r', "").replace('\n', "");
            m_headerList = curl_slist_append(m_headerList, line.constData());
        }
        // Only the caller knows whether the server understands it.
        if (!m_options.request.headers.contains(u"Expect"_s))
            m_headerList = curl_slist_append(m_headerList, "Expect:");
        set(CURLOPT_HTTPHEADER, m_headerList);
        if (!m_options.request.headers.contains(u"User-Agent"_s))
            set(CURLOPT_USERAGENT, (Identity::name + u'/' + Identity::version).toUtf8().constData());
        if (m_options.destinationFile.isEmpty() && !m_options.request.headers.contains(u"Accept-Encoding"_s))
            set(CURLOPT_ACCEPT_ENCODING, "");
    }

    void setTrust() {
        const QString host = m_url.host();
        if (m_options.trustedHosts.contains(host, Qt::CaseInsensitive)) {
            set(CURLOPT_SSL_VERIFYPEER, 0L);
            set(CURLOPT_SSL_VERIFYHOST, 0L);
        }
        for (const auto &[name, certificate] : m_options.clientCertificates.asKeyValueRange()) {
            if (name.compare(host, Qt::CaseInsensitive) != 0)
                continue;
            curl_blob blob = {const_cast<char *>(certificate.pkcs12.constData()),
                static_cast<size_t>(certificate.pkcs12.size()), CURL_BLOB_COPY};
            set(CURLOPT_SSLCERTTYPE, "P12");
            set(CURLOPT_SSLCERT_BLOB, &blob);
            set(CURLOPT_KEYPASSWD, certificate.password.toUtf8().constData());
        }
    }

    /// Comes at least every second.
    static int bytesMoved(void *context, curl_off_t, curl_off_t received, curl_off_t, curl_off_t sent) {
        auto *const self = static_cast<CurlTransfer *>(context);
        self->tellProgress();
        return self->m_standstill.isLongerThan(self->timeoutSeconds(), received + sent);
    }

    static size_t bodyWanted(char *bytes, size_t one, size_t count, void *context) {
        auto *const self = static_cast<CurlTransfer *>(context);
        const qint64 size =
            self->m_body.read(self->m_sent, bytes, static_cast<qint64>(one * count), &self->m_error);
        if (size < 0)
            return CURL_READFUNC_ABORT;
        self->m_sent += size;
        return static_cast<size_t>(size);
    }

    static int bodyWantedFrom(void *context, curl_off_t offset, int origin) {
        auto *const self = static_cast<CurlTransfer *>(context);
        if (origin != SEEK_SET || offset < 0 || offset > self->m_toSend)
            return CURL_SEEKFUNC_FAIL;
        self->m_wasSentTwice = self->m_wasSentTwice || self->m_sent == self->m_toSend;
        self->m_sent = offset;
        return CURL_SEEKFUNC_OK;
    }

    static size_t headerArrived(char *bytes, size_t one, size_t count, void *context) {
        auto *const self = static_cast<CurlTransfer *>(context);
        const QByteArray line = QByteArray(bytes, static_cast<qsizetype>(one * count)).trimmed();
        if (line.isEmpty()) {
            self->m_hasAllFields = true;
        } else if (line.startsWith("HTTP/")) {
            self->m_response = {};
            self->m_loginFields.clear();
            self->m_hasAllFields = false;
        } else if (const qsizetype colon = line.indexOf(':'); colon > 0) {
            const QByteArray value = line.mid(colon + 1).trimmed();
            const QString text = QString::fromUtf8(value);
            if (line.left(colon).compare("WWW-Authenticate", Qt::CaseInsensitive) == 0)
                self->m_loginFields << value;
            self->m_response.headers.append(QString::fromLatin1(line.left(colon)),
                text.contains(QChar::ReplacementCharacter) ? QString::fromLatin1(value) : text);
        }
        return one * count;
    }

    static size_t bodyArrived(char *bytes, size_t one, size_t count, void *context) {
        auto *const self = static_cast<CurlTransfer *>(context);
        const size_t size = one * count;
        if (self->m_answer == Answer::Unknown)
            self->readAnswer();
        if (self->m_answer != Answer::Final) {
            // Nobody reads what comes with a redirect, but an endless one would never lead anywhere.
            curl_off_t skipped = 0;
            curl_easy_getinfo(self->m_handle, CURLINFO_SIZE_DOWNLOAD_T, &skipped);
            if (skipped <= self->m_options.mostBytesInMemory)
                return size;
            self->m_error = Error::cocoa(CocoaError::FileReadTooLarge);
            return CURL_WRITEFUNC_ERROR;
        }
        if (self->m_error || self->isUnwanted())
            return CURL_WRITEFUNC_ERROR;
        if (self->m_destination.isOpen()) {
            if (!self->m_limit.allows(self->m_received + static_cast<qint64>(size), &self->m_error))
                return CURL_WRITEFUNC_ERROR;
            if (!writeAll(self->m_destination.descriptor(), bytes, size)) {
                self->m_error = Error::fromErrno(errno, self->m_options.destinationFile, true);
                return CURL_WRITEFUNC_ERROR;
            }
        } else if (self->m_options.destinationFile.isEmpty() || self->m_response.status >= 400) {
            if (self->m_data.size() + static_cast<qint64>(size) > self->m_options.mostBytesInMemory) {
                self->m_data.clear();
                self->m_error = Error::cocoa(CocoaError::FileReadTooLarge);
                return CURL_WRITEFUNC_ERROR;
            }
            self->m_data.append(bytes, static_cast<qsizetype>(size));
        }
        self->m_received += static_cast<qint64>(size);
        self->syncMeanwhile();
        return size;
    }

    /// The disk works while more arrives, not only after the last byte.
    void syncMeanwhile() {
        constexpr qint64 step = 16 << 20;
        if (m_temporaryFile.isEmpty() || m_received - m_synced < step || m_syncIsDue.exchange(true))
            return;
        m_queue->async([self = shared_from_this(), from = m_synced] {
            self->m_destination.beginSync(static_cast<quint64>(from), step);
            self->m_syncIsDue = false;
        });
        m_synced += step;
    }

    bool isUnwanted() const { return m_response.status > m_options.highestWantedStatus; }

    /// Once all header fields are there.
    void readAnswer() {
        long status = 0, logins = 0;
        curl_easy_getinfo(m_handle, CURLINFO_RESPONSE_CODE, &status);
        curl_easy_getinfo(m_handle, CURLINFO_HTTPAUTH_AVAIL, &logins);
        m_response.url = m_url;
        m_response.status = static_cast<int>(status);
        m_response.wasSentTwice = m_wasSentTwice;
        bool isNumber = false;
        const QString lengths = m_response.headers.value(u"Content-Length"_s);
        const qint64 length = lengths.toLongLong(&isNumber);
        // Of two lengths, one would cut the body short.
        const QStringList parts = lengths.split(u", "_s);
        if (parts.count(parts.first()) < parts.size())
            m_error = Error::url(UrlError::CannotParseResponse);
        // A packed body's length tells nothing of what will arrive.
        const bool isPacked = m_response.headers.contains(u"Content-Encoding"_s);
        m_response.expectedContentLength = isNumber && length >= 0 && !isPacked ? length : -1;

        const bool isMoved = status == 301 || status == 302 || (status == 303 && m_options.followsSeeOther) ||
                             status == 307 || status == 308;
        if (isMoved && m_response.headers.contains(u"Location"_s)) {
            m_answer = Answer::Redirect;
        } else if (status == 401 && m_options.logsIn &&
                   (m_askedLogin = HttpLogin::askedFor(m_loginFields, static_cast<unsigned long>(logins)))) {
            m_answer = Answer::Challenge;
        } else {
            m_answer = Answer::Final;
            // Else it would be moved while it grows, and be there twice.
            if (m_options.destinationFile.isEmpty() && m_response.expectedContentLength > 0)
                m_data.reserve(std::min(m_response.expectedContentLength, largestReserve));
            if (!m_options.destinationFile.isEmpty() && !isUnwanted() && status != 304 && status < 400) {
                const QString &file = m_options.destinationFile;
                if (!m_options.isDestinationPrivate)
                    m_temporaryFile = FileManager::defaultManager().createTemporaryFile(file, &m_error);
                if (!m_error)
                    m_destination.open(m_options.isDestinationPrivate ? file : m_temporaryFile,
                        DiskFile::Mode::Writing, &m_error);
            }
            if (m_handlers.response)
                m_queue->async([self = shared_from_this(), response = m_response] {
                    self->m_handlers.response(response);
                });
        }
    }

    void answered(CURLcode result) {
        // A server may answer that it doesn't take a body before that has come, and hang up.
        const bool wasRefused =
            m_toSend > 0 && statusOf() >= 300 && (result == CURLE_SEND_ERROR || result == CURLE_RECV_ERROR);
        if (m_answer == Answer::Unknown && (result == CURLE_OK || wasRefused) && statusOf() > 0) {
            // To libcurl, a server that hangs up amid the fields has answered.
            if (!m_hasAllFields)
                return end(Error::url(UrlError::NetworkConnectionLost));
            readAnswer();
        }
        if (m_error)
            return end(m_error);
        if (wasLeft(result)) {
            m_needsOwnConnection = true;
            return send();
        }
        if (m_answer == Answer::Final && isUnwanted())
            return end({});
        if (result != CURLE_OK && !wasRefused)
            return end(errorOfTransfer(m_handle, result, QString::fromUtf8(m_curlMessage.data())));
        switch (m_answer) {
        case Answer::Unknown:
            return end(Error::url(UrlError::CannotParseResponse));
        case Answer::Redirect:
            return follow();
        case Answer::Challenge:
            return logIn();
        case Answer::Final:
            // Whatever the server says then, it hasn't got the whole body.
            if (m_response.status < 400 && !isBodySent())
                return end(Error::url(UrlError::NetworkConnectionLost));
            return end(isAnswerToRequest() ? Error() : Error::url(UrlError::BadServerResponse));
        }
    }

    /// Not a part that would pass for the whole, or a promise of something elsewhere.
    bool isAnswerToRequest() const {
        const auto asks = [&](const char *name) {
            return m_options.request.headers.contains(QString::fromLatin1(name));
        };
        switch (m_response.status) {
        case 202:
            // The file isn't ready yet.
            return m_options.destinationFile.isEmpty();
        case 206:
            return asks("Range");
        case 303:
            return !m_options.followsSeeOther;
        case 304:
            return asks("If-Modified-Since") || asks("If-None-Match");
        case 308:
            // To a piece of a file: go on with the next.
            return asks("Content-Range");
        default:
            return m_response.status / 100 == 2 || m_response.status >= 400;
        }
    }

    /// Servers end connections that were kept for the next request, maybe just when that comes. libcurl then
    /// begins again by itself, but not in the middle of a body.
    bool wasLeft(CURLcode result) const {
        long connections = 0;
        curl_easy_getinfo(m_handle, CURLINFO_NUM_CONNECTS, &connections);
        return (result == CURLE_SEND_ERROR || result == CURLE_RECV_ERROR) && statusOf() == 0 &&
               connections == 0 && !isBodySent() && !m_needsOwnConnection;
    }

    bool isBodySent() const {
        curl_off_t sent = 0;
        curl_easy_getinfo(m_handle, CURLINFO_SIZE_UPLOAD_T, &sent);
        return m_method == u"HEAD" || sent >= m_toSend;
    }

    long statusOf() const {
        long status = 0;
        curl_easy_getinfo(m_handle, CURLINFO_RESPONSE_CODE, &status);
        return status;
    }

    QString newAddress() const {
        const QString text = m_url.toString(), login = text.section(u'/', 2, 2).section(u'@', 0, -2);
        const QString address = login.isEmpty() ? text : QString(text).remove(login + u'@');
        const QString path = m_options.request.url.encodedPath();
        return address.endsWith(path) ? address.chopped(path.size()) : address;
    }

    /// Whether the server took too long for its own demand.
    bool isLoginOutdated() const {
        return std::ranges::any_of(m_loginFields,
            [](const QByteArray &field) { return field.toLower().replace('"', "").contains("stale=true"); });
    }

    void logIn() {
        const Url &given = m_options.request.url;
        const bool isAnonymous = given.encodedUser().isEmpty() && given.encodedPassword().isEmpty();
        if (isAnonymous)
            return end(Error::url(UrlError::UserAuthenticationRequired));
        if (!isSameServer(m_url, given))
            return end(Error::url(UrlError::UserAuthenticationRequired)
                           .withUserInfo(HttpNewAddressKey, newAddress()));
        // Sent again, a wrong login would only count as one more guess.
        const QString address = m_url.toString();
        const bool isWrong = std::exchange(m_loginAddress, address) == address && !isLoginOutdated();
        const bool isWrittenOtherwise =
            given.encodedUser() != given.user() || given.encodedPassword() != given.password();
        if (m_logins == mostLogins || (isWrong && !isWrittenOtherwise)) {
            HttpLogin::forget(given);
            return end(Error::url(UrlError::UserAuthenticationRequired));
        }
        m_logins = isWrong ? mostLogins : m_logins + 1;
        m_askedLogin->setAsWritten(m_logins == mostLogins);
        HttpLogin::remember(*m_askedLogin, given);
        if (m_handlers.loggingIn)
            m_queue->async([self = shared_from_this(), method = m_askedLogin->methodName()] {
                self->m_handlers.loggingIn(self->m_options.request.url.host(), method);
            });
        send();
    }

    void follow() {
        const char *text = nullptr;
        curl_easy_getinfo(m_handle, CURLINFO_REDIRECT_URL, &text);
        const Url next = Url::fromString(QString::fromUtf8(text));
        if (!next)
            return end(Error::url(UrlError::BadServerResponse));
        if (++m_redirects > mostRedirects)
            return end(Error::url(UrlError::HTTPTooManyRedirects));
        const int status = m_response.status;
        if ((status == 303 && m_method != u"HEAD") ||
            ((status == 301 || status == 302) && m_method == u"POST")) {
            m_method = u"GET"_s;
            m_body.close();
            m_toSend = 0;
            for (const char *name : {"Content-Type", "Content-Length", "Expect"})
                m_options.request.headers.remove(QString::fromLatin1(name));
        }
        m_url = next;
        send();
    }

    void tellProgress(bool isLast = false) {
        if (!m_handlers.progress || !m_telling.isDue(m_sent + m_received, isLast) ||
            m_progressIsDue.exchange(true))
            return;
        m_queue->async([self = shared_from_this()] {
            self->m_progressIsDue = false;
            self->m_handlers.progress({self->m_sent, self->m_toSend, self->m_received});
        });
    }

    void end(const Error &error) {
        if (std::exchange(m_ended, true))
            return;
        tellProgress(true);
        if (m_handle)
            curl_easy_cleanup(std::exchange(m_handle, nullptr));
        m_body.close();
        // The disk may take its time; the other transfers go on meanwhile.
        m_queue->async([self = shared_from_this(), error] {
            Error result = error;
            FileManager &files = FileManager::defaultManager();
            if (!self->m_temporaryFile.isEmpty() && !result)
                self->m_destination.sync(&result);
            self->m_destination.close();
            if (!self->m_temporaryFile.isEmpty()) {
                if (!result)
                    files.replaceItem(self->m_options.destinationFile, self->m_temporaryFile, &result);
                if (result)
                    files.removeItem(self->m_temporaryFile);
            }
            const Handlers handlers = std::exchange(self->m_handlers, {});
            if (handlers.finished)
                handlers.finished(result, self->m_data);
        });
    }

    HttpTransferOptions m_options;
    // Used on the queue, where they also go.
    Handlers m_handlers;
    const std::shared_ptr<DispatchQueue> m_queue;
    CURL *m_handle = nullptr;
    curl_slist *m_headerList = nullptr;
    Url m_url;
    QString m_method;
    const bool m_isDownload;
    std::array<char, CURL_ERROR_SIZE> m_curlMessage{};
    HttpBody m_body;
    // Read on the queue too.
    std::atomic<qint64> m_sent = 0, m_toSend = 0, m_received = 0;
    std::atomic<bool> m_progressIsDue = false, m_syncIsDue = false;
    qint64 m_synced = 0;
    HttpResponse m_response;
    Answer m_answer = Answer::Unknown;
    bool m_hasAllFields = false;
    bool m_needsOwnConnection = false;
    bool m_wasSentTwice = false;
    Standstill m_standstill;
    ProgressPace m_telling;
    int m_redirects = 0;
    GrowthLimit m_limit{m_options.destinationFile, m_options.mostBytesInFile};
    int m_logins = 0;
    /// Where the last one was sent.
    QString m_loginAddress;
    QList<QByteArray> m_loginFields;
    std::optional<HttpLogin> m_askedLogin;
    Error m_error;
    bool m_ended = false;
    // Handed to the queue at the end.
    QString m_temporaryFile;
    DiskFile m_destination;
    QByteArray m_data;
};
} // namespace

std::shared_ptr<HttpTransfer> HttpTransfer::create(
    const HttpTransferOptions &options, const Handlers &handlers) {
    return std::make_shared<CurlTransfer>(options, handlers);
}
