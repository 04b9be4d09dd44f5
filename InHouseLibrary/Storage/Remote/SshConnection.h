#pragma once

#include "InHouseLibrary/Storage/Remote/SshSession.h"

#include <libssh2.h>
#include <libssh2_sftp.h>

#include <concepts>

/// The connection beneath an SshSession. Every call to libssh2 goes through await().
class SshConnection {
public:
    explicit SshConnection(const SshLogin &login)
        : login(login) {}
    ~SshConnection();
    SshConnection(const SshConnection &) = delete;
    SshConnection &operator=(const SshConnection &) = delete;

    /// Connects and logs in.
    bool begin(const SshSession::KeyCheck &keyCheck, Error *error);

    /// Calls until the server has answered, or is given up: the connection then is broken.
    template <typename Call>
    std::invoke_result_t<const Call &> await(const Call &call) {
        double movedAt = now();
        auto result = call();
        while (isUnfinished(result) && waitForServer(&movedAt))
            result = call();
        return result;
    }

    /// Tells the last problem; false.
    bool failed(Error *error);
    /// Tells why the server refuses, if that was the problem; false.
    bool refused(Error *error);

    bool isBroken() const { return m_isBroken; }
    bool isAlive() const;
    bool isCancelled() const { return m_isCancelled(); }
    void setCancelCheck(const SshSession::CancelCheck &isCancelled) { m_isCancelled = isCancelled; }

    const SshLogin login;
    LIBSSH2_SESSION *session = nullptr;
    LIBSSH2_SFTP *sftp = nullptr;

private:
    static double now();
    bool isUnfinished(std::integral auto result) const { return result == LIBSSH2_ERROR_EAGAIN; }
    bool isUnfinished(const void *result) const {
        return !result && libssh2_session_last_errno(session) == LIBSSH2_ERROR_EAGAIN;
    }
    bool waitForServer(double *movedAt);
    bool connect(Error *error);
    bool waitForConnection() const;
    QString fingerprint() const;
    bool logIn(Error *error);

    int m_socket = -1;
    SshSession::CancelCheck m_isCancelled = [] { return false; };
    bool m_isBroken = false;
    /// Why it is, if the server isn't to blame.
    Error m_problem;
};
