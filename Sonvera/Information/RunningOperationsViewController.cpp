#include "Sonvera/Information/RunningOperationsViewController.h"

#include "SonveraShared/Model/Recording.h"

namespace {
/// An operation that has just begun may still become a part of another.
constexpr double UpdateDelay = 0.1;

bool isPart(const KTNSProgress &progress) {
    const auto parent = progress.parentProgress();
    return parent && parent->tag() != Recording::totalProgressTag;
}
} // namespace

void RunningOperationsViewController::init() {
    update();
    m_observation = KTNSProgress::allProgressesObject()->observe(u"allProgresses"_s, [this](const Change &) {
        if (!m_update.isValid())
            m_update = MainLoop::shared().after(UpdateDelay, [this] { update(); });
    });
}

void RunningOperationsViewController::update() {
    m_shown.removeIf([](const auto &progress) { return isPart(*progress); });
    for (const auto &progress : KTNSProgress::progressesWithTag(0, false)) {
        if (!isPart(*progress) && !m_shown.contains(progress) && !progress->isStopped())
            m_shown << progress;
    }
    setProgresses(m_shown);
}
