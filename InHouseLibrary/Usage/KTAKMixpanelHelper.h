#pragma once

#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/Object.h"
#include "Platform/Kernel/Url.h"

#include <QVariantMap>

class ReportQueue;

/// Reports usage to a Mixpanel server. Until it is given one, it forgets what it is told. Any thread may
/// report.
class KTAKMixpanelHelper : public Object {
public:
    static const std::shared_ptr<KTAKMixpanelHelper> &sharedHelper();

    /// The project's token. Counts once; later ones are ignored. So is a server to which nothing can be sent
    /// safely.
    void setToken(const QString &token, const Url &serverURL);
    QString token() const;

    void track(const QString &event, const QVariantMap &properties = {});
    /// The next report of the event says how many seconds have gone since now.
    void time(const QString &event);
    /// Sent with every event.
    void registerSuperProperties(const QVariantMap &properties);

private:
    // Guarded by the monitor.
    std::shared_ptr<ReportQueue> m_queue;
    QString m_token, m_device;
    QVariantMap m_superProperties;
    QHash<QString, Date> m_timedEvents;
};
