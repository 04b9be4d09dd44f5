#include "Platform/Kernel/Date.h"

#include "Platform/Kernel/MainLoop.h"

#include <cmath>

Date Date::now() {
    return MainLoop::shared().now();
}

Date Date::fromDateTime(const QDateTime &dateTime) {
    return since1970(double(dateTime.toMSecsSinceEpoch()) / 1000.0);
}

QDateTime Date::toDateTime() const {
    // Far enough for every calendar, and safe to round.
    const double limit = 9e15;
    return QDateTime::fromMSecsSinceEpoch(
        std::isnan(m_seconds) ? 0 : std::llround(std::clamp(secondsSince1970() * 1000.0, -limit, limit)));
}
