#pragma once

#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Url.h"

/// Reports on their way to a server. They are kept in memory and sent together, every so often and whenever
/// the application enters the background. Those that don't reach the server are sent with later ones; what
/// the server refuses is gone. Any thread may add.
class ReportQueue : public Object {
public:
    struct Options {
        Url server;
        double intervalSeconds = 0;
        /// Makes the JSON text that the server expects.
        std::function<QByteArray(const QVariantList &reports)> body;
    };
    void init(const Options &options);
    void add(const QVariant &report);
    void dispatch();

private:
    void wait();
    void didSend(const QVariantList &reports, bool isDelivered);

    Options m_options;
    Observation m_background;
    // Guarded by the monitor.
    QVariantList m_reports;
    bool m_isSending = false;
    /// What came while others were being sent shall follow at once.
    bool m_isHurried = false;
    Timer m_timer;
};
