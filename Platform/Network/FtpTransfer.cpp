/*
 * Runs one FTP request with libcurl on the shared transfer thread while the caller of run() waits.
 * open() checks the request and opens the local file, start() sets up a handle on a lane, and the
 * callbacks move bytes and write down the talk with the server. finished() turns libcurl's result
 * and the server's replies into one error, and end() publishes the answer. Progress and the result
 * cross between the threads under the mutex; the rest of the changing state belongs to the
 * transfer thread.
 */
#include "Platform/Network/FtpTransfer.h"

#include "Platform/Files/DiskFile.h"
#include "Platform/Files/DiskRoom.h"
#include "Platform/Files/FileWrites.h"
#include "Platform/Network/FtpLane.h"
#include "Platform/Network/TransferEnd.h"
#include "Platform/Network/TransferThread.h"

#include <array>
#include <cerrno>
#include <cmath>
#include <condition_variable>
#include <optional>

namespace {
// 64 MiB, or 67,108,864 bytes. A listing is held in memory, so a server must not be able to fill
// that without end.
constexpr qsizetype longestListing = 64 << 20;

// The path of the certificate file, which one thread may set while the transfer thread reads it.
struct Authorities {
    std::mutex mutex;
    QByteArray file;
};

// Never destroyed, so that a transfer still running while the program ends finds the mutex intact.
Authorities &authorities() {
    static auto &authorities = *new Authorities;
    return authorities;
}

/// A line break in it would begin a command of its own.
bool isOneLine(const QByteArray &text) {
    // A null byte counts too: libcurl takes C strings, which would end there and silently lose the
    // rest.
    return !text.contains('\r') && !text.contains('\n') && !text.contains('\0');
}

// What is posted to the transfer thread holds a shared pointer to this, so the object outlives a
// caller who lets go of it early.
class CurlFtpTransfer final : public FtpTransfer, public std::enable_shared_from_this<CurlFtpTransfer> {
public:
    explicit CurlFtpTransfer(const FtpRequest &request)
        : m_request(request) {}

    FtpAnswer run(const ProgressHandler &handler) override {
        TransferThread::shared().post([self = shared_from_this()] { self->open(); });
        std::unique_lock lock(m_mutex);
        while (!m_result) {
            // Also wakes when there is a result without any progress. The loop then ends with the
            // answer; a last move that hasn't been told yet is still told first.
            m_changed.wait(lock, [&] { return m_result || m_hasMoved; });
            const qint64 done = m_done, total = m_total;
            if (!std::exchange(m_hasMoved, false) || !handler)
                continue;
            // The handler runs without the lock, or the transfer thread would stand still in
            // bytesMoved() for as long as the handler takes. Hence the copies of both numbers.
            lock.unlock();
            handler(done, total);
            lock.lock();
        }
        return *m_result;
    }

    void cancel() override {
        // May run before open(), which then sees m_hasEnded and does nothing, or after the end,
        // when the first result stays. The handle has to leave the transfer thread before end()
        // destroys it.
        TransferThread::shared().post([self = shared_from_this()] {
            if (self->m_handle)
                TransferThread::shared().remove(self->m_handle);
            self->end(Error::url(UrlError::Cancelled));
        });
    }

private:
    // All below runs on the transfer thread.

    template <typename Value>
    void set(CURLoption option, Value value) {
        curl_easy_setopt(m_handle, option, value);
    }

    void open() {
        if (m_hasEnded)
            return;
        const Url &url = m_request.url;
        // Decoded before the check, so that a line break written as %0D%0A in the address is found
        // as well.
        m_path = QByteArray::fromPercentEncoding(url.encodedPath().toUtf8());
        QByteArrayList sent = m_request.commands;
        if (!std::ranges::all_of(sent << m_path << encoded(url.user()) << encoded(url.password()), isOneLine))
            return end(Error::cocoa(CocoaError::FileWriteInvalidFileName, url.path()));
        if (m_request.kind == FtpRequest::Kind::Download || isUpload()) {
            Error error;
            if (!m_file.open(m_request.localFile,
                    isUpload() ? DiskFile::Mode::Reading : DiskFile::Mode::Writing, &error))
                return end(error);
            const auto size = m_file.size(&error);
            if (!size)
                return end(error);
            const std::lock_guard lock(m_mutex);
            // An upload's total is known now, cut to the limit: with a file of 1000 bytes and
            // mostBytes of 400, it is 400. For a download it is 0 until libcurl knows more.
            m_total = isUpload() ? static_cast<qint64>(*size) : 0;
            if (m_request.mostBytes > 0)
                m_total = std::min(m_total, m_request.mostBytes);
        }
        start();
    }

    /// What the server's encoding lacks isn't a login there.
    QByteArray encoded(const QString &login) const {
        const QByteArray bytes = TextEncoding::encode(login, m_request.loginEncoding);
        return bytes.isNull() ? login.toUtf8() : bytes;
    }

    bool isUpload() const { return m_request.kind == FtpRequest::Kind::Upload; }

    // Runs once from open(), and once more from beginAgain() if a kept connection turned out to be
    // dead. Each run makes a new handle.
    void start() {
        m_handle = curl_easy_init();
        const Url &url = m_request.url;
        const QByteArray user = encoded(url.user()), password = encoded(url.password());
        m_isSecure = url.scheme().compare(u"ftps", Qt::CaseInsensitive) == 0;
        const QByteArray address = (m_isSecure ? "ftps://" : "ftp://") + url.encodedHost().toUtf8() +
                                   (url.port() < 0 ? QByteArray() : ':' + QByteArray::number(url.port())) +
                                   '/';
        const bool needsData = m_request.kind != FtpRequest::Kind::Commands;
        // Without the first slash, "/pub/a" is sent as "pub/a", seen from the login's folder.
        // Plain commands have no path in the address, since they name their own.
        QByteArray ownPath = needsData ? m_path.mid(1) : QByteArray();
        // A path that begins with a dash would be an option of the command.
        if (m_request.kind == FtpRequest::Kind::Listing && ownPath.startsWith('-'))
            ownPath.prepend("./");
        // The line break is a clean separator: open() has refused users and passwords that contain
        // one, so two different logins can't give the same key.
        const QByteArray login = QByteArrayList{address, user, password}.join('\n');
        // The second attempt gets a new lane rather than another idle one, whose connection might
        // be dead too. As that lane isn't marked as used, wasLeft() can't ask for a third.
        m_lane = m_hasBegunAgain ? std::make_unique<FtpLane>(login) : FtpLane::take(login, needsData);
        set(CURLOPT_SHARE, m_lane->share);
        // Encoded throughout: libcurl finds a meaning in some characters.
        set(CURLOPT_URL, (address + ownPath.toPercentEncoding("/")).constData());
        set(CURLOPT_PROTOCOLS_STR, "ftp,ftps");
        // Under TLS 1.3, vsftpd loses files, or their ends.
        set(CURLOPT_SSLVERSION, static_cast<long>(CURL_SSLVERSION_MAX_TLSv1_2));
        set(CURLOPT_ERRORBUFFER, m_curlMessage.data());
        set(CURLOPT_NOSIGNAL, 1L);
        set(CURLOPT_QUICK_EXIT, 1L);
        // With its own 16 and 64 KB, it waits and wakes others too often.
        set(CURLOPT_BUFFERSIZE, 512L * 1024);
        set(CURLOPT_UPLOAD_BUFFERSIZE, 512L * 1024);
        // Connections are shared: none may be in a folder where the next request doesn't expect it.
        set(CURLOPT_FTP_FILEMETHOD, static_cast<long>(CURLFTPMETHOD_NOCWD));
        if (!user.isEmpty()) {
            set(CURLOPT_USERNAME, user.constData());
            set(CURLOPT_PASSWORD, password.constData());
        }
        // The dash lets libcurl choose the address that the server shall connect to.
        if (m_request.isActive && !m_isSecure)
            set(CURLOPT_FTPPORT, "-");
        {
            // libcurl copies the string, so the lock is needed just for the call.
            const std::lock_guard lock(authorities().mutex);
            if (!authorities().file.isEmpty())
                set(CURLOPT_CAINFO, authorities().file.constData());
        }
        // After a refusal that it isn't told to bear, libcurl hangs up.
        for (const QByteArray &command : m_request.commands)
            m_commandList = curl_slist_append(m_commandList, ('*' + command).constData());
        set(CURLOPT_QUOTE, m_commandList);
        // Needs m_total, which open() has set, for the size of an upload.
        setKind();

        // Rounded up, because libcurl counts whole seconds: 0.2 would otherwise become 0, which
        // stands for libcurl's own default.
        const long timeout = static_cast<long>(std::ceil(m_request.timeoutSeconds));
        set(CURLOPT_CONNECTTIMEOUT, timeout);
        set(CURLOPT_SERVER_RESPONSE_TIMEOUT, timeout);
        m_standstill.begin();
        set(CURLOPT_NOPROGRESS, 0L);
        set(CURLOPT_XFERINFOFUNCTION, &CurlFtpTransfer::bytesMoved);
        set(CURLOPT_XFERINFODATA, this);
        // The only way to learn which reply belongs to which command.
        set(CURLOPT_VERBOSE, 1L);
        set(CURLOPT_DEBUGFUNCTION, &CurlFtpTransfer::heard);
        set(CURLOPT_DEBUGDATA, this);
        // The closure's shared pointer keeps the object alive for the callbacks, which get a bare
        // this.
        TransferThread::shared().add(
            m_handle, [self = shared_from_this()](CURLcode result) { self->finished(result); });
    }

    void setKind() {
        switch (m_request.kind) {
        // The commands are sent as quotes before the transfer; with no body wanted, nothing
        // follows them that needs a connection for data.
        case FtpRequest::Kind::Commands:
            set(CURLOPT_NOBODY, 1L);
            break;
        case FtpRequest::Kind::Listing:
            set(CURLOPT_CUSTOMREQUEST, m_request.listingCommand.constData());
            // A listing comes over the connection for data like a file, and arrived() tells the
            // two apart.
            [[fallthrough]];
        case FtpRequest::Kind::Download:
            set(CURLOPT_WRITEFUNCTION, &CurlFtpTransfer::arrived);
            set(CURLOPT_WRITEDATA, this);
            break;
        case FtpRequest::Kind::Upload:
            set(CURLOPT_UPLOAD, 1L);
            set(CURLOPT_INFILESIZE_LARGE, static_cast<curl_off_t>(m_total));
            set(CURLOPT_READFUNCTION, &CurlFtpTransfer::wanted);
            set(CURLOPT_READDATA, this);
            break;
        }
    }

    // Writes the talk down as pairs: a line sent opens a new pair, and what comes in is added to
    // the last one. The greeting comes before any command, so its pair has an empty command.
    static int heard(CURL *, curl_infotype type, char *bytes, size_t size, void *context) {
        if (type != CURLINFO_HEADER_OUT && type != CURLINFO_HEADER_IN)
            return 0;
        auto *const self = static_cast<CurlFtpTransfer *>(context);
        auto &replies = self->m_answer.replies;
        const QByteArray text(bytes, static_cast<qsizetype>(size));
        // Without its line end, the text equals the command as the request has it, which replyTo()
        // relies on. The password itself never gets into the answer.
        if (type == CURLINFO_HEADER_OUT)
            replies.append({text.startsWith("PASS ") ? "PASS" : text.chopped(2), {}});
        else if (replies.isEmpty())
            replies.append({{}, text});
        else
            replies.last().second += text;
        // Until the connection for data stands, libcurl 7.88 often waits for the wrong one of the two.
        if (text.startsWith("229 ") || text.startsWith("227 "))
            self->hurry(true);
        else if (text.startsWith('1'))
            self->hurry(false);
        return 0;
    }

    void hurry(bool begin) {
        // Passes on changes only, so that each beginning told to the thread is matched by one end,
        // however often closeHandle() says false.
        if (std::exchange(m_isHurrying, begin) != begin)
            TransferThread::shared().hurry(begin);
    }

    /// Comes at least every second.
    static int bytesMoved(
        void *context, curl_off_t toReceive, curl_off_t received, curl_off_t, curl_off_t sent) {
        auto *const self = static_cast<CurlFtpTransfer *>(context);
        {
            const std::lock_guard lock(self->m_mutex);
            const qint64 done = received + sent;
            // The exchange stands first so that m_done is updated in any case. A move that run()
            // hasn't picked up yet stays marked even if nothing has moved since.
            self->m_hasMoved = std::exchange(self->m_done, done) != done || self->m_hasMoved;
            // An upload keeps the total from open(), because wanted() works out from it what is
            // left to send.
            if (self->m_request.kind != FtpRequest::Kind::Upload)
                self->m_total = toReceive;
        }
        if (self->m_telling.isDue(received + sent))
            self->m_changed.notify_all();
        // Anything but 0 makes libcurl break off the transfer.
        return self->m_standstill.isLongerThan(self->m_request.timeoutSeconds, received + sent);
    }

    static size_t arrived(char *bytes, size_t one, size_t count, void *context) {
        auto *const self = static_cast<CurlFtpTransfer *>(context);
        const size_t size = one * count;
        if (self->m_request.kind == FtpRequest::Kind::Listing) {
            // Checked before the bytes are added. The part already there is dropped, so that
            // nobody takes it for a whole listing.
            if (self->m_answer.listing.size() + static_cast<qsizetype>(size) > longestListing) {
                self->m_answer.listing.clear();
                self->m_fileError = Error::cocoa(CocoaError::FileReadTooLarge);
                return CURL_WRITEFUNC_ERROR;
            }
            self->m_answer.listing.append(bytes, static_cast<qsizetype>(size));
            return size;
        }
        // Moved on before the check, so that the limit is asked about the length the file would
        // have with these bytes, and nothing beyond it is written.
        self->m_place += static_cast<qint64>(size);
        if (!self->m_limit.allows(self->m_place, &self->m_fileError))
            return CURL_WRITEFUNC_ERROR;
        if (!writeAll(self->m_file.descriptor(), bytes, size)) {
            self->m_fileError = Error::fromErrno(errno, self->m_request.localFile, true);
            return CURL_WRITEFUNC_ERROR;
        }
        return size;
    }

    static size_t wanted(char *bytes, size_t one, size_t count, void *context) {
        auto *const self = static_cast<CurlFtpTransfer *>(context);
        // Never more than is left: with a total of 100 and 90 sent, a request for 512 KB gets 10
        // bytes. The next gets 0, which tells libcurl that the upload is complete.
        const size_t size = std::min(one * count, static_cast<size_t>(self->m_total - self->m_place));
        if (size > 0 &&
            !self->m_file.readAt(static_cast<quint64>(self->m_place), bytes, size, &self->m_fileError))
            return CURL_READFUNC_ABORT;
        self->m_place += static_cast<qint64>(size);
        return size;
    }

    void finished(CURLcode result) {
        // Comes first: libcurl's own code would merely say that a callback broke off, not that the
        // disk was full, for instance.
        if (m_fileError)
            return end(m_fileError);
        if (result == CURLE_OK) {
            // The star before each command makes libcurl carry on after a refusal and report
            // success, so the replies have to be looked through here.
            for (const QByteArray &command : m_request.commands) {
                const QByteArray reply = m_answer.replyTo(command);
                if (FtpAnswer::codeOf(reply) == 0)
                    return end(Error::url(UrlError::CannotParseResponse));
                if (const Error refusal = refusalIn(reply))
                    return end(refusal);
            }
            return end({});
        }
        if (wasLeft())
            return beginAgain();
        // Has to be worked out before end(), which destroys the handle.
        const Error error = errorOfTransfer(m_handle, result, QString::fromUtf8(m_curlMessage.data()));
        // What the server said is worth more than what libcurl makes of it: mostly, that the connection was
        // lost.
        const Error refusal =
            m_answer.replies.isEmpty() ? Error() : refusalIn(m_answer.replies.last().second);
        end(refusal ? refusal : error);
    }

    /// Servers end connections that were kept for the next request, maybe just when that comes.
    bool wasLeft() const {
        long connections = 0;
        curl_easy_getinfo(m_handle, CURLINFO_NUM_CONNECTS, &connections);
        // Zero new connections means that a kept one was used. As no command has had any reply,
        // the request can start over from its beginning.
        return m_lane->isUsed && connections == 0 &&
               std::ranges::all_of(
                   m_answer.replies, [](const auto &reply) { return reply.second.isEmpty(); });
    }

    void beginAgain() {
        m_hasBegunAgain = true;
        m_answer = {};
        m_place = 0;
        // The handle goes before the lane, since libcurl can't clean up a share that a handle
        // still uses.
        closeHandle();
        m_lane.reset();
        start();
    }

    // Can be called repeatedly: what it frees is set to null at once.
    void closeHandle() {
        hurry(false);
        if (m_handle)
            curl_easy_cleanup(std::exchange(m_handle, nullptr));
        curl_slist_free_all(std::exchange(m_commandList, nullptr));
    }

    /// Some servers answer so to a login without TLS, before they have looked at it.
    static bool asksForTls(const QString &words) {
        return words.contains(u"encrypt"_s, Qt::CaseInsensitive) || words.contains(u"TLS"_s) ||
               words.contains(u"SSL"_s);
    }

    static Error refusalIn(QByteArray reply) {
        // Before the last word on a file comes that its transfer begins.
        while (reply.startsWith('1') && reply.contains('\n'))
            reply.remove(0, reply.indexOf('\n') + 1);
        const int code = FtpAnswer::codeOf(reply);
        const QString words = QString::fromUtf8(reply.mid(4).trimmed());
        // Codes below 400 aren't refusals, nor is 0, which stands for a reply without a number. A
        // 530 asks for another login unless its words ask for TLS; the other codes are passed on
        // with the server's words.
        return code < 400                          ? Error()
               : code == 530 && !asksForTls(words) ? Error::url(UrlError::UserAuthenticationRequired, words)
                                                   : Error(FtpErrorDomain, code, words);
    }

    // The handle is closed before the lane is given back, so that the next request finds the
    // connection free. The file is closed before the result is published, so that it is no longer
    // open here when run() returns.
    void end(const Error &error) {
        m_hasEnded = true;
        closeHandle();
        if (m_lane && m_isSecure && isUpload())
            m_lane->isSpent = true;
        FtpLane::giveBack(std::move(m_lane));
        m_file.close();
        m_answer.error = error;
        {
            const std::lock_guard lock(m_mutex);
            // The first end counts: a cancel() that comes late doesn't replace a finished answer.
            if (!m_result)
                m_result = m_answer;
        }
        m_changed.notify_all();
    }

    const FtpRequest m_request;
    CURL *m_handle = nullptr;
    std::unique_ptr<FtpLane> m_lane;
    curl_slist *m_commandList = nullptr;
    // libcurl writes into it for as long as the handle exists.
    std::array<char, CURL_ERROR_SIZE> m_curlMessage{};
    bool m_isSecure = false;
    bool m_isHurrying = false;
    DiskFile m_file;
    GrowthLimit m_limit{m_request.localFile, m_request.mostBytes};
    // How many bytes of the local file have been read or written in this attempt.
    qint64 m_place = 0;
    // What went wrong in a callback, which can itself only tell libcurl to stop. finished()
    // reports it.
    Error m_fileError;
    Standstill m_standstill;
    ProgressPace m_telling;
    FtpAnswer m_answer;
    QByteArray m_path;
    bool m_hasBegunAgain = false;
    /// Maybe before it began.
    bool m_hasEnded = false;

    std::mutex m_mutex;
    std::condition_variable m_changed;
    // Guarded by the mutex.
    bool m_hasMoved = false;
    qint64 m_done = 0, m_total = 0;
    // Has a value from the end on, which is what run() waits for.
    std::optional<FtpAnswer> m_result;
};
} // namespace

QByteArray FtpAnswer::replyTo(const QByteArray &command) const {
    for (const auto &[sent, reply] : replies)
        if (sent == command)
            return reply;
    return {};
}

std::shared_ptr<FtpTransfer> FtpTransfer::create(const FtpRequest &request) {
    // Has to be made as a shared pointer, since run() and cancel() call shared_from_this().
    return std::make_shared<CurlFtpTransfer>(request);
}

void FtpTransfer::setCertificateAuthorities(const QString &file) {
    // Counts for transfers that start from now on; an empty path leaves libcurl's default in
    // place.
    const std::lock_guard lock(authorities().mutex);
    authorities().file = file.toUtf8();
}
