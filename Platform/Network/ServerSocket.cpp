#include "Platform/Network/ServerSocket.h"

#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/ThreadPool.h"
#include "Platform/Network/TlsSession.h"

#include <openssl/err.h>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstring>
#include <mutex>

namespace {
constexpr std::chrono::hours patienceInWriting(1);
constexpr std::chrono::seconds patienceAtTheEnd(2);
/// A browser that pauses what it plays reads nothing either.
constexpr std::chrono::seconds leastSilence(60);

using Clock = std::chrono::steady_clock;

class PlainSocket;

/// The connections that there are, each with its place.
class Places {
public:
    explicit Places(int count)
        : free(count) {}

    /// Hangs up on the one that has been silent for longest, if that is long enough.
    void makeRoom();
    int countFrom(const QByteArray &address) const;

    Semaphore free;
    mutable std::mutex mutex;
    QList<PlainSocket *> taken;
};

class PlainSocket : public ServerSocket {
public:
    PlainSocket(int socket, const QByteArray &address, const std::shared_ptr<Places> &places)
        : address(address)
        , m_socket(socket)
        , m_places(places) {
        const std::lock_guard lock(m_places->mutex);
        m_places->taken.append(this);
    }
    ~PlainSocket() override {
        {
            const std::lock_guard lock(m_places->mutex);
            m_places->taken.removeOne(this);
        }
        ::close(m_socket);
        m_places->free.signal();
    }

    QByteArray clientAddress() const override { return address; }

    const QByteArray address;
    /// When something was read or written.
    std::atomic<Clock::time_point> lastProgress = Clock::now();

    std::optional<size_t> read(void *bytes, size_t size, QDeadlineTimer deadline, Error *error) override {
        for (;;) {
            if (!wait(POLLIN, deadline, error))
                return {};
            const ssize_t read = ::recv(m_socket, bytes, size, 0);
            if (read >= 0) {
                lastProgress = Clock::now();
                return size_t(read);
            }
            if (!isTransient(errno)) {
                fail(error, Error::posix(errno));
                return {};
            }
        }
    }

    bool write(const void *bytes, size_t size, Error *error) override {
        const auto *next = static_cast<const char *>(bytes);
        while (size > 0) {
            const ssize_t written = ::send(m_socket, next, size, MSG_NOSIGNAL);
            if (written >= 0) {
                lastProgress = Clock::now();
                next += written;
                size -= size_t(written);
            } else if (!isTransient(errno)) {
                return fail(error, Error::posix(errno));
            } else if (!wait(POLLOUT, QDeadlineTimer(patienceInWriting), error)) {
                return false;
            }
        }
        return true;
    }

    void finish() override {
        ::shutdown(m_socket, SHUT_WR);
        std::array<char, 65536> rest;
        const QDeadlineTimer deadline(patienceAtTheEnd);
        while (wait(POLLIN, deadline, nullptr)) {
            const ssize_t read = ::recv(m_socket, rest.data(), rest.size(), 0);
            if (read == 0 || (read < 0 && !isTransient(errno)))
                return;
        }
    }

    void disconnect() override {
        m_isDisconnected = true;
        ::shutdown(m_socket, SHUT_RDWR);
    }

protected:
    static bool isTransient(int number) {
        return number == EAGAIN || number == EWOULDBLOCK || number == EINTR;
    }

    bool wait(short events, const QDeadlineTimer &deadline, Error *error) const {
        pollfd descriptor{m_socket, events, 0};
        int result;
        do
            result = ::poll(&descriptor, 1, int(deadline.remainingTime()));
        while (result < 0 && errno == EINTR);
        if (m_isDisconnected)
            return fail(error, Error::posix(ECONNABORTED));
        return result > 0 || fail(error, Error::posix(result == 0 ? ETIMEDOUT : errno));
    }

    const int m_socket;

private:
    const std::shared_ptr<Places> m_places;
    std::atomic<bool> m_isDisconnected = false;
};

void Places::makeRoom() {
    const std::lock_guard lock(mutex);
    const auto silent =
        std::ranges::min_element(taken, {}, [](const PlainSocket *one) { return one->lastProgress.load(); });
    if (silent != taken.end() && Clock::now() - (*silent)->lastProgress.load() >= leastSilence)
        (*silent)->disconnect();
}

int Places::countFrom(const QByteArray &address) const {
    const std::lock_guard lock(mutex);
    return int(std::ranges::count(taken, address, &PlainSocket::address));
}

/// Of a device; all that an IPv6 network has given itself are one.
QByteArray addressOf(const sockaddr_storage &place) {
    const auto bytes = [](const auto &address, qsizetype size) {
        return QByteArray(reinterpret_cast<const char *>(&address), size);
    };
    if (place.ss_family == AF_INET)
        return bytes(reinterpret_cast<const sockaddr_in &>(place).sin_addr, 4);
    const in6_addr &address = reinterpret_cast<const sockaddr_in6 &>(place).sin6_addr;
    constexpr qsizetype prefixSize = 8;
    const bool isShared =
        IN6_IS_ADDR_V4MAPPED(&address) || IN6_IS_ADDR_LINKLOCAL(&address) || IN6_IS_ADDR_LOOPBACK(&address);
    return bytes(address, isShared ? qsizetype(sizeof address) : prefixSize);
}

class TlsSocket final : public PlainSocket {
public:
    TlsSocket(int socket, const QByteArray &address, const std::shared_ptr<Places> &places,
        const std::shared_ptr<SSL_CTX> &context)
        : PlainSocket(socket, address, places)
        , m_context(context)
        , m_session(tlsSession(context.get(), socket)) {}

    std::optional<size_t> read(void *bytes, size_t size, QDeadlineTimer deadline, Error *error) override {
        size_t read = 0;
        for (;;) {
            ERR_clear_error();
            const int result = SSL_read_ex(m_session.get(), bytes, size, &read);
            if (result == 1) {
                lastProgress = Clock::now();
                return read;
            }
            const int reason = SSL_get_error(m_session.get(), result);
            if (reason == SSL_ERROR_ZERO_RETURN)
                return 0;
            if (!goesOn(reason, deadline, error))
                return {};
        }
    }

    bool write(const void *bytes, size_t size, Error *error) override {
        const auto *next = static_cast<const char *>(bytes);
        while (size > 0) {
            size_t written = 0;
            ERR_clear_error();
            const int result = SSL_write_ex(m_session.get(), next, size, &written);
            next += written;
            size -= written;
            if (written > 0)
                lastProgress = Clock::now();
            if (result != 1 &&
                !goesOn(SSL_get_error(m_session.get(), result), QDeadlineTimer(patienceInWriting), error))
                return false;
        }
        return true;
    }

    void finish() override {
        ERR_clear_error();
        if (SSL_is_init_finished(m_session.get()))
            SSL_shutdown(m_session.get());
        PlainSocket::finish();
    }

private:
    /// Waits for what the session wants. False when it has failed.
    bool goesOn(int reason, const QDeadlineTimer &deadline, Error *error) const {
        if (reason == SSL_ERROR_WANT_READ)
            return wait(POLLIN, deadline, error);
        if (reason == SSL_ERROR_WANT_WRITE)
            return wait(POLLOUT, deadline, error);
        return fail(error, reason == SSL_ERROR_SYSCALL && errno
                               ? Error::posix(errno)
                               : Error::url(UrlError::SecureConnectionFailed));
    }

    const std::shared_ptr<SSL_CTX> m_context;
    const std::unique_ptr<SSL, decltype(&SSL_free)> m_session;
};

/// A socket that listens; -1, with errno set, on failure.
int listeningSocket(const QByteArray &address, quint16 port) {
    sockaddr_storage place{};
    socklen_t size = sizeof(sockaddr_in6);
    if (address.isNull()) {
        place.ss_family = AF_INET6;
    } else {
        size = socklen_t(std::min<qsizetype>(address.size(), sizeof place));
        std::memcpy(&place, address.constData(), size);
    }
    // Both families have the port in the same place.
    reinterpret_cast<sockaddr_in *>(&place)->sin_port = htons(port);
    const int listener = ::socket(place.ss_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (listener < 0 && address.isNull() && errno == EAFNOSUPPORT) {
        const sockaddr_in any{.sin_family = AF_INET};
        return listeningSocket({reinterpret_cast<const char *>(&any), sizeof any}, port);
    }
    const int on = 1, off = 0;
    if (listener >= 0) {
        ::setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
        if (place.ss_family == AF_INET6)
            ::setsockopt(listener, IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof off);
        if (::bind(listener, reinterpret_cast<const sockaddr *>(&place), size) == 0 &&
            ::listen(listener, SOMAXCONN) == 0)
            return listener;
        const int reason = errno;
        ::close(listener);
        errno = reason;
    }
    return -1;
}

void prepareClient(int socket) {
    const int on = 1, idleSeconds = 60, intervalSeconds = 10;
    // A client that has left the network says nothing.
    ::setsockopt(socket, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
    ::setsockopt(socket, IPPROTO_TCP, TCP_KEEPIDLE, &idleSeconds, sizeof idleSeconds);
    ::setsockopt(socket, IPPROTO_TCP, TCP_KEEPINTVL, &intervalSeconds, sizeof intervalSeconds);
    ::setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}
} // namespace

struct ServerListener::State {
    ~State() { ::close(socket); }

    void run() {
        while (waitForClient()) {
            // Only for somebody who waits does another one have to go.
            for (double patience = 0; !isClosed && !places->free.wait(patience);
                 patience = secondsBetweenLooks)
                places->makeRoom();
            if (isClosed || !acceptOne())
                places->free.signal();
        }
    }

    /// False when the listener has gone.
    bool waitForClient() const {
        pollfd descriptor{socket, POLLIN, 0};
        ::poll(&descriptor, 1, -1);
        return !isClosed;
    }

    /// False when nobody has taken the place.
    bool acceptOne() {
        sockaddr_storage place{};
        socklen_t size = sizeof place;
        const int client =
            ::accept4(socket, reinterpret_cast<sockaddr *>(&place), &size, SOCK_CLOEXEC | SOCK_NONBLOCK);
        if (client < 0) {
            // The client stays in the queue when no file can be opened for it.
            if (errno == EMFILE || errno == ENFILE || errno == ENOBUFS || errno == ENOMEM)
                ::usleep(100'000);
            return false;
        }
        const QByteArray address = addressOf(place);
        if (places->countFrom(address) >= mostFromOneAddress) {
            ::close(client);
            return false;
        }
        prepareClient(client);
        std::shared_ptr<ServerSocket> connection;
        if (context)
            connection = std::make_shared<TlsSocket>(client, address, places, context);
        else
            connection = std::make_shared<PlainSocket>(client, address, places);
        const std::lock_guard lock(mutex);
        if (!isClosed)
            accepted(std::move(connection));
        return true;
    }

    static constexpr double secondsBetweenLooks = 1;
    int socket = -1;
    std::shared_ptr<SSL_CTX> context;
    Accepted accepted;
    std::shared_ptr<Places> places;
    int mostFromOneAddress = 0;
    /// Held while `accepted` runs.
    std::mutex mutex;
    std::atomic<bool> isClosed = false;
};

std::unique_ptr<ServerListener> ServerListener::open(
    const Options &options, Accepted accepted, Error *error) {
    const auto state = std::make_shared<State>();
    if (options.usesTls && !(state->context = tlsServerContext(options.identity))) {
        fail(error, Error::url(UrlError::SecureConnectionFailed));
        return nullptr;
    }
    state->socket = listeningSocket(options.address, options.port);
    if (state->socket < 0) {
        fail(error, Error::posix(errno));
        return nullptr;
    }
    state->accepted = std::move(accepted);
    state->places = std::make_shared<Places>(options.mostConnections);
    state->mostFromOneAddress = options.mostFromOneAddress;
    ThreadPool::shared().run([state] { state->run(); });
    return std::unique_ptr<ServerListener>(new ServerListener(state));
}

ServerListener::~ServerListener() {
    {
        const std::lock_guard lock(m_state->mutex);
        m_state->isClosed = true;
    }
    // Wakes the thread, wherever it waits.
    ::shutdown(m_state->socket, SHUT_RDWR);
    m_state->places->free.signal();
}

quint16 ServerListener::port() const {
    sockaddr_storage place{};
    socklen_t size = sizeof place;
    ::getsockname(m_state->socket, reinterpret_cast<sockaddr *>(&place), &size);
    return ntohs(reinterpret_cast<const sockaddr_in *>(&place)->sin_port);
}
