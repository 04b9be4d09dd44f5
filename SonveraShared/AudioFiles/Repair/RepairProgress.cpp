#include "SonveraShared/AudioFiles/Repair/RepairProgress.h"

#include <algorithm>

static constexpr quint64 unitCount = 10'000;

RepairProgress RepairProgress::part(double from, double to) const {
    RepairProgress part = *this;
    part.m_from = m_from + (m_to - m_from) * from;
    part.m_to = m_from + (m_to - m_from) * to;
    return part;
}

bool RepairProgress::report(quint64 completed, quint64 total) const {
    if (m_whole->isStopped)
        return false;
    const double fraction = total ? std::min(double(completed) / double(total), 1.0) : 1.0;
    const auto units = quint64((m_from + (m_to - m_from) * fraction) * double(unitCount));
    m_whole->completed = std::max(m_whole->completed, units);
    m_whole->isStopped = m_whole->callback && !m_whole->callback(m_whole->completed, unitCount);
    return !m_whole->isStopped;
}
