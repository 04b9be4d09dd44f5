#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Network/TlsIdentity.h"

#include <QDeadlineTimer>

#include <functional>
#include <memory>
#include <optional>

/// A client's connection, plain or with TLS. One thread reads and writes; each call waits until it is done.
class ServerSocket {
public:
    virtual ~ServerSocket() = default;

    /// Tells the client's device from others, or its network where that has an IPv6 prefix.
    virtual QByteArray clientAddress() const = 0;

    /// What has arrived, as soon as something has: 0 bytes stand for the end, nothing for a failure or when
    /// the time is up.
    virtual std::optional<size_t> read(void *bytes, size_t size,
        QDeadlineTimer deadline = QDeadlineTimer::Forever, Error *error = nullptr) = 0;
    /// All of it. False also when the client takes nothing for an hour.
    virtual bool write(const void *bytes, size_t size, Error *error = nullptr) = 0;
    /// Tells the client that nothing more comes, and waits a little for it to hang up: what was written last
    /// would be lost if this side did while the client still sends.
    virtual void finish() = 0;
    /// From any thread: reading and writing fail from now on, also where somebody waits in them.
    virtual void disconnect() = 0;
};

/// Takes clients' connections until it goes.
class ServerListener {
public:
    struct Options {
        /// A socket address whose port doesn't matter; null for all of this machine.
        QByteArray address = {};
        /// 0 for a free one.
        quint16 port = 0;
        bool usesTls = false;
        /// Without one, no client gets beyond the beginning of TLS.
        TlsIdentity identity = {};
        /// Further clients wait until others leave: each takes up an open file, and the program needs some.
        /// Whoever hasn't read or sent anything for a minute gives way, the most silent one first.
        int mostConnections = 256;
        /// Further ones of the same device, or of its network where that has an IPv6 prefix, are hung up on.
        int mostFromOneAddress = 64;
    };
    using Accepted = std::function<void(std::shared_ptr<ServerSocket>)>;

    /// `accepted` is called on a thread of its own, and never after this object has gone; it must not wait
    /// for whoever ends it. Null, with a POSIX error, on failure.
    static std::unique_ptr<ServerListener> open(
        const Options &options, Accepted accepted, Error *error = nullptr);
    ~ServerListener();

    quint16 port() const;

private:
    struct State;
    explicit ServerListener(std::shared_ptr<State> state)
        : m_state(std::move(state)) {}

    const std::shared_ptr<State> m_state;
};
