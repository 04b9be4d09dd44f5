#include "Sonvera/Serving/OpenNetwork.h"

#include "Platform/Network/NetworkRoute.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {
constexpr double secondsForAnswer = 1;

/// Noted where there is no network, so that the next one isn't taken for the user's choice.
const QString nowhere = u"none"_s;
} // namespace

bool OpenNetwork::isHere() {
    return m_isHere = look();
}

void OpenNetwork::lookAgain() {
    if (look() != m_isHere)
        m_hasMoved();
}

bool OpenNetwork::look() {
    m_nextLook = {};
    if (UserDefaults::isWebDAVServerRequiresAuthentication()) {
        m_monitor = nullptr;
        m_hasAsked = true;
        UserDefaults::setWebDAVOpenNetwork({});
        return false;
    }
    if (!m_monitor)
        m_monitor = std::make_unique<NetworkMonitor>([this] { lookAgain(); });
    const NetworkRouter router = localNetworkRouter();
    if (!router.address.isNull() && router.hardwareAddress.isNull()) {
        greetRouter(router);
        m_nextLook = MainLoop::shared().after(secondsForAnswer, [this] { lookAgain(); });
        return false;
    }
    const QString here = router.address.isNull() ? nowhere : router.address + u' ' + router.hardwareAddress;
    // Whose password has been off since before that was noted may start without a network, and means the
    // next.
    if (UserDefaults::webDAVOpenNetwork().isEmpty() && (m_hasAsked || here != nowhere))
        UserDefaults::setWebDAVOpenNetwork(here);
    return here != nowhere && here == UserDefaults::webDAVOpenNetwork();
}
