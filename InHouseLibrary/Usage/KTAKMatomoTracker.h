#pragma once

#include "Platform/Kernel/Object.h"
#include "Platform/Kernel/Url.h"

class ReportQueue;

/// Reports usage to a Matomo server. Until it is given one, it forgets what it is told. Any thread may
/// report.
class KTAKMatomoTracker : public Object {
public:
    static const std::shared_ptr<KTAKMatomoTracker> &sharedTracker();

    /// Counts once; later ones are ignored. So is a server to which nothing can be sent safely.
    void setSiteId(const QString &siteID, const Url &baseURL);
    /// A text that is sent with every report.
    void setDimension(const QString &text, int forIndex);

    /// A view is named by its path. Another one than the one that was started last can't end.
    void logPageViewStart(const QStringList &view);
    void logPageViewEnd(const QStringList &view);
    /// The number may be invalid.
    void logEvent(
        const QString &category, const QString &action, const QString &name, const QVariant &number);

    QString siteID() const;
    /// The page view that is open.
    QStringList lastPageView() const;

private:
    using Parameters = QList<std::pair<QString, QString>>;
    /// With the monitor held.
    void send(const Parameters &parameters);
    void willEnterForeground();

    // Guarded by the monitor.
    std::shared_ptr<ReportQueue> m_queue;
    QString m_siteID, m_visitor;
    std::map<int, QString> m_dimensions;
    QStringList m_lastPageView;
    bool m_beginsSession = true;
    Observation m_foreground;
};
