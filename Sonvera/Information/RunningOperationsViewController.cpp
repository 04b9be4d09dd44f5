#include "Sonvera/Information/RunningOperationsViewController.h"

namespace {
/// An operation that has just begun may still become a part of another.
constexpr double UpdateDelay = 0.1;
} // namespace

void RunningOperationsViewController::init() {
    update();
    m_observation =
        KTNSProgress::allProgressesObject()->observe(QStringLiteral("allProgresses"), [this](const Change &) {
            if (!m_update.isValid())
                m_update = MainLoop::shared().after(UpdateDelay, [this] { update(); });
        });
}

void RunningOperationsViewController::update() {
    m_shown.removeIf([](const auto &progress) { return progress->parentProgress() != nullptr; });
    for (const auto &progress : KTNSProgress::progressesWithTag(0, true)) {
        if (!m_shown.contains(progress) && !progress->isStopped())
            m_shown << progress;
    }
    setProgresses(m_shown);
}
