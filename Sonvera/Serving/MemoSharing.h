#pragma once

#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Serving/OpenNetwork.h"
#include "Sonvera/Serving/SVWebDAVRecordingServer.h"

#include <QObject>

/// Whether the memos can be reached from the local network, as the settings say. Main thread only.
class MemoSharing : public Object, public KTNSHTTPServerDelegate {
public:
    static const std::shared_ptr<MemoSharing> &shared();

    /// Follows the settings.
    void update();
    /// When the program ends.
    void stop();

    /// Where the memos are, or why they can't be reached: for the user.
    QString address() const;
    /// Where the memos are served now, which needn't be the port of the settings. 0 while they aren't.
    quint16 port() const;
    /// As long as the answer lives, somebody sees the address. Then there is one, and nobody gets in before
    /// the user shares the memos. The call comes whenever it may have changed.
    [[nodiscard]] std::shared_ptr<void> watchAddress(std::function<void()> changed);

    void serverDidFailWithError(const Server &server, const Error &error) override;
    void serverDidStart(const Server &server) override;

private:
    using Watchers = std::list<std::function<void()>>;

    void begin();
    /// Whoever asks for memos needs the password, unless the user wants none in this network.
    void updateLogin();
    void startSecureServer();
    void preparePassword();
    void addressMayHaveChanged();
    /// Once, and not to those who have shared them: any neighbour can cause it.
    void offerToShare();

    std::shared_ptr<SVWebDAVRecordingServer> m_server, m_secureServer;
    std::vector<Observation> m_observations;
    Watchers m_watchers;
    OpenNetwork m_openNetwork{[this] { updateLogin(); }};
    bool m_hasOffered = false;
};

/// As a whole, also on a phone, and as it changes while the row's table can be seen.
void showMemoAddressIn(class KTUIDetailTableViewCell *cell);

/// Makes the memo server known to the settings. Called once, at start.
void registerMemoServer();
