/*
 * Collects requests that wait for a finger and serves them all with one run of the reader. A new
 * request, the application becoming active and the retry after a busy reader all lead to
 * showBiometricsAuthenticationIfNeeded, which alone decides whether to start. Any result but
 * "busy" answers all requests and empties the list.
 */
#include "InHouseLibrary/Services/KTLAAuthenticationManager.h"

#include "InHouseLibrary/Foundation/Application/KTApplicationUtils.h"
#include "InHouseLibrary/Services/KTNSLockCodesManager.h"
#include "Platform/Interface/InterfaceText.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Linux/FingerprintReader.h"

namespace {
using Manager = KTLAAuthenticationManager;
/// The desktop's own lock may still hold the reader when its user comes back.
constexpr double secondsUntilRetry = 1;
} // namespace

const std::shared_ptr<Manager> &Manager::sharedManager() {
    static const auto &manager = *new std::shared_ptr<Manager>(make<Manager>());
    return manager;
}

void Manager::init() {
    m_activation = KTApplicationUtils::addApplicationDidBecomeActiveHandler(
        whileAlive(this, &Manager::showBiometricsAuthenticationIfNeeded));
    m_deactivation =
        KTApplicationUtils::addApplicationWillResignActiveHandler(whileAlive(this, &Manager::hide));
}

KTLAAuthenticationManager::~KTLAAuthenticationManager() {
    KTApplicationUtils::removeApplicationDidBecomeActiveHandler(m_activation);
    KTApplicationUtils::removeApplicationWillResignActiveHandler(m_deactivation);
}

void Manager::updateAvailability(const std::function<void()> &completion) {
    FingerprintReader::shared()->askWhetherAvailable(
        whileAlive(this, [completion](Manager &self, bool isAvailable) {
            self.m_isAvailable = isAvailable;
            if (completion)
                completion();
        }));
}

QString Manager::biometryTypeName() const {
    return m_isAvailable ? interfaceText("BioID-Fingerprint") : QString();
}

void Manager::showBiometricsAuthentication(const QString &forCodeKey, std::function<void(bool)> reply) {
    // Availability is false until updateAvailability has brought its answer, so requests made
    // before that are refused at once.
    if (!m_isAvailable)
        return reply(false);
    m_requests.push_back({forCodeKey, std::move(reply)});
    showBiometricsAuthenticationIfNeeded();
}

void Manager::endBiometricsAuthentication(const QString &forCodeKey) {
    // These requests go without a reply. The reader runs on if others still wait.
    std::erase_if(m_requests, [&](const Request &request) { return request.codeKey == forCodeKey; });
    if (m_requests.empty())
        hide();
}

// Leaves the requests in the list, so they are taken up again when the application next becomes
// active.
void Manager::hide() {
    m_retry.invalidate();
    if (std::exchange(m_isInterfaceVisible, false))
        FingerprintReader::shared()->cancel();
}

void Manager::showBiometricsAuthenticationIfNeeded() {
    const auto &codes = KTNSLockCodesManager::sharedManager();
    // One request whose code no longer holds is enough. Those whose code still holds stay in the
    // list, but are answered along with it.
    const bool isNeeded = std::ranges::any_of(m_requests,
        [&](const Request &request) { return !codes->isCodeStillValidForCodeKey(request.codeKey); });
    if (m_isInterfaceVisible || !isNeeded || AppLifecycle::shared()->state() != AppLifecycle::State::Active)
        return;
    m_isInterfaceVisible = true;
    FingerprintReader::shared()->verify(whileAlive(this, [](Manager &self, FingerprintReader::Result result) {
        self.m_isInterfaceVisible = false;
        // Busy is no refusal: the requests stay, and the retry checks all conditions anew, as the
        // application may have become inactive by then.
        if (result == FingerprintReader::Result::Busy)
            self.m_retry = MainLoop::shared().after(
                secondsUntilRetry, [&self] { self.showBiometricsAuthenticationIfNeeded(); });
        else
            self.callReplyBlocks(result == FingerprintReader::Result::Match);
    }));
}

void Manager::callReplyBlocks(bool isSuccess) {
    // The list is emptied before the replies run, so a reply may ask for a finger again without
    // changing the list that is being walked.
    for (const Request &request : std::exchange(m_requests, {}))
        request.reply(isSuccess);
}
