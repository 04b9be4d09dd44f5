#pragma once

#include "InHouseLibrary/Foundation/Network/KTNSNetworkReachability.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Object.h"
#include "Platform/Kernel/Url.h"

#include <QVariantMap>

class ViewController;

/// Asks the maker's service at each start what there is to tell the user. Without a service nothing is sent,
/// and there is never an answer.
class KTCheckIn : public Object {
public:
    enum class LoginType : qint32 { Always = 0, Weekly = 1, Never = 2 };
    /// Gets the answer, empty for none that is to be believed.
    using Completion = std::function<void(const QVariantMap &answer)>;

    static const std::shared_ptr<KTCheckIn> &shared();

    /// To be called at every start, on the main thread. Counts it, begins the usage reports, and asks soon,
    /// or as soon as the internet can be reached; the completion comes then, on the main thread.
    void applicationDidStartWithCompletion(Completion completion);
    LoginType loginType() const { return m_loginType; }
    void setLoginType(LoginType type) { m_loginType = type; }
    /// The last answer.
    QVariantMap loginDictionary() const;

    /// Opens the page that the library setting "TutorialURL" leads to for this device, or says that there is
    /// no connection. The completion comes once, on the main thread.
    static void presentTutorialFromViewController(
        const std::shared_ptr<ViewController> &controller, const std::function<void()> &completion = {});

    /// What proves that an answer belongs to a question. It says nothing of who has sent it.
    static QByteArray signatureForData(const QByteArray &data, quint32 salt);

private:
    void checkIn(const QString &hostName, const Completion &completion);
    void didCheckIn(const QVariantMap &answer, const Completion &completion);

    std::atomic<LoginType> m_loginType = LoginType::Always;
    Timer m_delay;
    /// Waits for the internet.
    std::shared_ptr<KTNSNetworkReachability> m_reachability;
    // Guarded by the monitor.
    QVariantMap m_loginDictionary;
};
