#pragma once

#include <QByteArray>

#include <curl/curl.h>

#include <algorithm>
#include <memory>
#include <vector>

/// Keeps one login's connection for its next request, along with the TLS session that many servers want to
/// see again on each connection for data. Only for the transfer thread.
class FtpLane {
public:
    explicit FtpLane(const QByteArray &login)
        : m_login(login) {
        curl_share_setopt(share, CURLSHOPT_SHARE, CURL_LOCK_DATA_CONNECT);
        curl_share_setopt(share, CURLSHOPT_SHARE, CURL_LOCK_DATA_SSL_SESSION);
    }
    ~FtpLane() { curl_share_cleanup(share); }
    FtpLane(const FtpLane &) = delete;
    FtpLane &operator=(const FtpLane &) = delete;

    static std::unique_ptr<FtpLane> take(const QByteArray &login, bool forData) {
        const auto found = std::ranges::find(idle(), login, &FtpLane::m_login);
        if (found == idle().end())
            return std::make_unique<FtpLane>(login);
        auto taken = std::move(*found);
        idle().erase(found);
        return forData && taken->isSpent ? take(login, forData) : std::move(taken);
    }
    static void giveBack(std::unique_ptr<FtpLane> lane) {
        if (lane) {
            lane->isUsed = true;
            idle().push_back(std::move(lane));
        }
        if (idle().size() > mostIdle)
            idle().erase(idle().begin());
    }

    CURLSH *const share = curl_share_init();
    /// Good for commands only: over TLS, ProFTPD refuses the next connection for data after an upload, or
    /// leaves it empty.
    bool isSpent = false;
    /// Whether the server may have ended the connection meanwhile.
    bool isUsed = false;

private:
    static constexpr size_t mostIdle = 8;
    static std::vector<std::unique_ptr<FtpLane>> &idle() {
        // Never destroyed: the thread may end later than others begin to tidy up.
        static auto &idle = *new std::vector<std::unique_ptr<FtpLane>>;
        return idle;
    }

    const QByteArray m_login;
};
