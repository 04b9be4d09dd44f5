/*
 * Connects to a server, shakes hands, has its key checked, logs in with a password and starts
 * SFTP, in that order: the password isn't sent before the key is accepted. Neither socket nor
 * session blocks; waiting is done in short polls, between which cancelling and long silence are
 * noticed. Giving up marks the connection as broken for good and keeps the reason in m_problem,
 * which goes before whatever libssh2 reports when an error is made.
 */
#include "InHouseLibrary/Storage/Remote/SshConnection.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"

#include <cerrno>
#include <mutex>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {
// In seconds. After a cancel the server still has one second of silence, in which a running
// request can end in order and leave the connection usable.
constexpr double longestConnecting = 10, longestSilence = 60, longestSilenceWhenCancelled = 1;
constexpr int millisecondsBetweenLooks = 100;

Error sftpError(quint64 status) {
    static constexpr const char *texts[] = {"End of file", "No such file", "Permission denied", "Failure",
        "Bad message", "No connection", "Connection lost", "Unsupported operation", "Invalid handle",
        "No such path", "File already exists", "Write protected", "No media", "No space left on filesystem",
        "Quota exceeded", "Unknown principal", "Conflict", "Directory not empty", "Not a directory",
        "Invalid file name", "Link loop"};
    // The texts stand for the codes 1 to 21, so 2 finds texts[1], "No such file". Other codes give
    // a null error, and refused() then falls back to failed().
    if (status == 0 || status > std::size(texts))
        return {};
    const Error error(SftpErrorDomain, static_cast<qint64>(status), format("Error: %@", texts[status - 1]));
    const bool isMissing = status == LIBSSH2_FX_NO_SUCH_FILE || status == LIBSSH2_FX_NO_SUCH_PATH;
    return isMissing ? Error::cocoa(CocoaError::FileNoSuchFile).withUnderlying(error) : error;
}

unsigned sizeOf(const QByteArray &text) {
    return static_cast<unsigned>(text.size());
}
} // namespace

SshConnection::~SshConnection() {
    // From here on everything counts as cancelled, so a silent server holds up the farewell for
    // about one second instead of 60.
    m_isCancelled = [] { return true; };
    if (session && !m_isBroken)
        await([&] { return libssh2_session_disconnect(session, "Done"); });
    // Without a connection, nothing below waits.
    if (m_socket >= 0)
        ::shutdown(m_socket, SHUT_RDWR);
    if (session) {
        // Calls that don't block could return with their work half done and leave memory behind.
        // The timeout, in milliseconds, bounds them.
        libssh2_session_set_blocking(session, 1);
        libssh2_session_set_timeout(session, 1000);
        if (sftp)
            libssh2_sftp_shutdown(sftp);
        libssh2_session_free(session);
    }
    // Last, since the session uses the descriptor until it is freed, and a closed number may at
    // once belong to another file.
    if (m_socket >= 0)
        ::close(m_socket);
}

double SshConnection::now() {
    return MainLoop::shared().uptime();
}

bool SshConnection::begin(const SshSession::KeyCheck &keyCheck, Error *error) {
    static std::once_flag prepared;
    // libssh2_init() isn't made for several threads at once, and connections may begin on any.
    std::call_once(prepared, [] { libssh2_init(0); });
    if (!connect(error))
        return false;
    session = libssh2_session_init();
    // Before the handshake, which would otherwise wait inside libssh2, where no cancel is noticed.
    libssh2_session_set_blocking(session, 0);
    if (await([&] { return libssh2_session_handshake(session, m_socket); }) != 0)
        return failed(error);
    // A null error accepts the key. Any other ends the attempt before logIn() sends the password.
    if (const Error refusal = keyCheck(fingerprint()))
        return fail(error, refusal);
    return logIn(error);
}

bool SshConnection::connect(Error *error) {
    addrinfo hints = {}, *addresses = nullptr;
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_flags = AI_NUMERICSERV | AI_IDN;
    if (::getaddrinfo(login.host.toUtf8().constData(), QByteArray::number(login.port).constData(), &hints,
            &addresses) != 0)
        return fail(error, Error::url(UrlError::CannotFindHost));
    const std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> owner(addresses, ::freeaddrinfo);
    // A host may have several addresses, say one for IPv6 and one for IPv4. Each is tried in turn;
    // after a failure m_socket goes back to -1, so that the destructor doesn't close the same
    // number again.
    for (const addrinfo *address = addresses; address && !isCancelled(); address = address->ai_next) {
        m_socket =
            ::socket(address->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, address->ai_protocol);
        if (::connect(m_socket, address->ai_addr, address->ai_addrlen) == 0 ||
            (errno == EINPROGRESS && waitForConnection())) {
            // Small requests wait for nothing.
            const int yes = 1;
            ::setsockopt(m_socket, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
            return true;
        }
        ::close(std::exchange(m_socket, -1));
    }
    return fail(error, Error::url(isCancelled() ? UrlError::Cancelled : UrlError::CannotConnectToHost));
}

bool SshConnection::waitForConnection() const {
    const double start = now();
    pollfd wanted = {m_socket, POLLOUT, 0};
    while (::poll(&wanted, 1, millisecondsBetweenLooks) == 0)
        if (isCancelled() || now() - start > longestConnecting)
            return false;
    // A socket becomes writable when connecting has failed, too; only SO_ERROR tells the two
    // apart.
    int problem = 0;
    socklen_t size = sizeof problem;
    return ::getsockopt(m_socket, SOL_SOCKET, SO_ERROR, &problem, &size) == 0 && problem == 0;
}

bool SshConnection::isAlive() const {
    // The server has neither hung up nor said anything that nobody has asked for.
    char byte;
    // recv() gives 0 after a hang-up, 1 for unasked data, and -1 with EAGAIN on a quiet line,
    // which alone counts as alive. MSG_PEEK leaves the byte for libssh2.
    return !m_isBroken && ::recv(m_socket, &byte, 1, MSG_PEEK | MSG_DONTWAIT) < 0 &&
           (errno == EAGAIN || errno == EWOULDBLOCK);
}

bool SshConnection::waitForServer(double *movedAt) {
    // Waits only for what libssh2 lacks. A socket is nearly always writable, so asking for POLLOUT
    // without need would return at once, again and again.
    const int directions = libssh2_session_block_directions(session);
    pollfd wanted = {m_socket, 0, 0};
    if (directions & LIBSSH2_SESSION_BLOCK_INBOUND)
        wanted.events |= POLLIN;
    if (directions & LIBSSH2_SESSION_BLOCK_OUTBOUND)
        wanted.events |= POLLOUT;
    while (::poll(&wanted, 1, millisecondsBetweenLooks) <= 0) {
        // Counted from the last movement, not from this call. With a cancel after 0.5 seconds of
        // silence, the wait ends at the first look past 1 second; without one, past 60.
        const double silence = now() - *movedAt;
        const bool isGivenUp = silence > longestSilenceWhenCancelled && isCancelled();
        if (isGivenUp || silence > longestSilence) {
            // The request is left midway and its answer may still come, so the session can't serve
            // another.
            m_isBroken = true;
            m_problem = Error::url(isGivenUp ? UrlError::Cancelled : UrlError::TimedOut);
            return false;
        }
    }
    *movedAt = now();
    return true;
}

QString SshConnection::fingerprint() const {
    const char *const hash = libssh2_hostkey_hash(session, LIBSSH2_HOSTKEY_HASH_SHA1);
    // The hash is 20 raw bytes without an end mark, hence the explicit length. It becomes 59
    // characters: 40 digits and 19 colons.
    return hash ? QString::fromLatin1(QByteArray(hash, 20).toHex(':').toUpper()) : QString();
}

bool SshConnection::logIn(Error *error) {
    const QByteArray user = login.user.toUtf8(), password = login.password.toUtf8();
    const char *const methods = await([&] {
        return const_cast<const char *>(libssh2_userauth_list(session, user.constData(), sizeOf(user)));
    });
    // Asking for the methods is itself an attempt to log in without a password. A server that
    // grants it gives no list, so a null list is an error only if we aren't logged in.
    if (!libssh2_userauth_authenticated(session)) {
        if (!methods)
            return failed(error);
        // Split, so that only a whole entry counts: "publickey,keyboard-interactive" is refused
        // here.
        if (!QByteArray(methods).split(',').contains("password"))
            return fail(error, Error(SshErrorDomain, LIBSSH2_ERROR_METHOD_NOT_SUPPORTED,
                                   localizedText(u"Account-NoPasswords"_s)));
        if (await([&] {
                return libssh2_userauth_password_ex(
                    session, user.constData(), sizeOf(user), password.constData(), sizeOf(password), nullptr);
            }) != 0)
            return failed(error);
    }
    sftp = await([&] { return libssh2_sftp_init(session); });
    return sftp || failed(error);
}

bool SshConnection::failed(Error *error) {
    // Stays the session's own, as no copy is asked for, and mustn't be freed.
    char *text = nullptr;
    const int code = libssh2_session_last_error(session, &text, nullptr, 0);
    const bool isLost = code == LIBSSH2_ERROR_SOCKET_RECV || code == LIBSSH2_ERROR_SOCKET_SEND ||
                        code == LIBSSH2_ERROR_SOCKET_DISCONNECT || code == LIBSSH2_ERROR_BANNER_RECV;
    // A closed channel makes the connection unusable as well, but isn't reported as a lost
    // network.
    m_isBroken = m_isBroken || isLost || code == LIBSSH2_ERROR_CHANNEL_CLOSED;
    const Error reason(SshErrorDomain, code, QString::fromUtf8(text));
    return fail(error, m_problem ? m_problem
                       : isLost  ? Error::url(UrlError::NetworkConnectionLost).withUnderlying(reason)
                                 : reason);
}

bool SshConnection::refused(Error *error) {
    // The SFTP status means something only if the last failure was one of that protocol; otherwise
    // it may stem from an earlier call.
    if (!m_problem && libssh2_session_last_errno(session) == LIBSSH2_ERROR_SFTP_PROTOCOL)
        if (const Error refusal = sftpError(libssh2_sftp_last_error(sftp)))
            return fail(error, refusal);
    return failed(error);
}
