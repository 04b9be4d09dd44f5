/*
 * Collects reports and posts them as one batch, with at most one transfer under way. add() starts
 * a timer unless one is running; the timer or a move to the background calls dispatch(), and
 * didSend() then drops the batch or puts it back. The monitor is taken again by nested calls, as
 * when didSend() calls dispatch(), so it has to be re-entrant.
 */
#include "InHouseLibrary/Usage/ReportQueue.h"

#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Network/HttpTransfer.h"

namespace {
/// Of a device that is never connected, the oldest are forgotten.
constexpr qsizetype MostReports = 1000;
constexpr int FirstServerError = 500;
} // namespace

void ReportQueue::init(const Options &options) {
    m_options = options;
    m_background = NotificationCenter::defaultCenter().addObserver(
        AppLifecycle::didEnterBackground, [this](const Notification &) { dispatch(); });
}

void ReportQueue::add(const QVariant &report) {
    const std::lock_guard lock(monitor());
    m_reports.append(report);
    if (m_reports.size() > MostReports)
        m_reports.removeFirst();
    wait();
}

// The caller holds the monitor. While a batch is being sent no timer is started; didSend() calls
// this again afterwards.
void ReportQueue::wait() {
    if (!m_isSending && !m_timer.isValid())
        m_timer =
            MainLoop::shared().after(m_options.intervalSeconds, whileAlive(this, &ReportQueue::dispatch));
}

void ReportQueue::dispatch() {
    const std::lock_guard lock(monitor());
    // A dispatch during a transfer is only remembered here, and didSend() makes up for it.
    m_isHurried = m_isSending;
    if (m_isSending || m_reports.isEmpty())
        return;
    m_isSending = true;
    m_timer.invalidate();
    const auto reports = std::exchange(m_reports, {});
    const auto lifecycle = AppLifecycle::shared();
    const qint64 task = lifecycle->beginBackgroundTask(u"Usage reports"_s);
    const auto status = std::make_shared<int>(0);
    HttpTransferOptions transfer{{m_options.server, u"POST"_s}};
    transfer.request.headers.set(u"Content-Type"_s, u"application/json"_s);
    transfer.request.body = m_options.body(reports);
    HttpTransfer::create(
        transfer, {.response = [status](const HttpResponse &response) { *status = response.status; },
                      .finished =
                          [self = sharedFrom(this), reports, status, lifecycle, task](
                              const Error &error, const QByteArray &) {
                              // Any status below 500 counts as delivered, so a batch answered with
                              // 404 is not sent again.
                              self->didSend(reports, !error && *status < FirstServerError);
                              lifecycle->endBackgroundTask(task);
                          }})
        ->resume();
}

void ReportQueue::didSend(const QVariantList &reports, bool isDelivered) {
    const std::lock_guard lock(monitor());
    // Must come before dispatch(), which would otherwise only note the hurry and return.
    m_isSending = false;
    // The failed batch goes back in front, as it is older, and the oldest beyond the limit are
    // cut: 300 failed and 900 new make 1200, so the first 200 go. A failure waits for the timer
    // even when hurried.
    if (!isDelivered)
        m_reports = (reports + m_reports)
                        .mid(std::max<qsizetype>(0, reports.size() + m_reports.size() - MostReports));
    else if (m_isHurried)
        dispatch();
    if (!m_reports.isEmpty())
        wait();
}
