#pragma once

#include "Platform/Kernel/MainLoop.h"

#include <functional>

/// Lets the user's finger stand for a code. Main thread only.
///
/// The reader is in use only while the application is active, so that others can use it, and while a code
/// waits for it.
class KTLAAuthenticationManager : public Object {
public:
    static const std::shared_ptr<KTLAAuthenticationManager> &sharedManager();
    void init();
    ~KTLAAuthenticationManager() override;

    /// What is known by now: whether there is a reader, and a finger that it knows.
    bool canShowBiometricsAuthentication() const { return m_isAvailable; }
    /// Asks again, and calls when it is known.
    void updateAvailability(const std::function<void()> &completion = {});
    /// As in "Unlock with fingerprint"; null without one.
    QString biometryTypeName() const;

    /// The reply comes once, when a finger was recognised or refused; at once without a reader. Waits while
    /// the code still holds.
    void showBiometricsAuthentication(const QString &forCodeKey, std::function<void(bool)> reply);
    /// Nobody waits any more: the code was typed, or its screen has gone.
    void endBiometricsAuthentication(const QString &forCodeKey);
    bool isInterfaceVisible() const { return m_isInterfaceVisible; }

private:
    struct Request {
        QString codeKey;
        std::function<void(bool)> reply;
    };
    void showBiometricsAuthenticationIfNeeded();
    void hide();
    void callReplyBlocks(bool isSuccess);

    std::vector<Request> m_requests;
    bool m_isAvailable = false, m_isInterfaceVisible = false;
    Timer m_retry;
    quint64 m_activation = 0, m_deactivation = 0;
};
