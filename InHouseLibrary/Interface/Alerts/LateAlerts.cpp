#include "InHouseLibrary/Interface/Alerts/LateAlerts.h"

#include "Platform/Kernel/MainLoop.h"

#include <QList>

#include <utility>

namespace {
int holds = 0;

QList<std::function<void()>> &waiting() {
    static auto &alerts = *new QList<std::function<void()>>;
    return alerts;
}

void presentWaiting() {
    if (holds > 0)
        return;
    for (const auto &show : std::exchange(waiting(), {}))
        show();
}
} // namespace

std::shared_ptr<const void> LateAlerts::holdBack() {
    ++holds;
    // Another may follow at once, as when a recording goes on in the next memo.
    return {nullptr, [](const void *) {
                --holds;
                MainLoop::shared().post(presentWaiting);
            }};
}

void LateAlerts::present(const std::function<void()> &show) {
    waiting() << show;
    presentWaiting();
}
