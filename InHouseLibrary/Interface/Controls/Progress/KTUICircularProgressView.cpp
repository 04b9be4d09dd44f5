/*
 * Fills a ring to a fraction between 0 and 1, set directly or read from a followed progress, and
 * moves there from what is painted now. The value asked for, the value painted and the animation's
 * aim are kept apart.
 */
#include "InHouseLibrary/Interface/Controls/Progress/KTUICircularProgressView.h"

#include "Platform/Kernel/Format.h"

#include <cmath>

namespace {
constexpr double FillDuration = 0.25;
/// Less can't be seen, and long work would keep the ring being painted all the time.
constexpr double SmallestStep = 0.004;
} // namespace

KTUICircularProgressView::KTUICircularProgressView(QWidget *parent)
    : ActivityIndicator(parent) {
    ActivityIndicator::setProgress(0);
    startAnimating();
    setPercentProgress(0);
}

void KTUICircularProgressView::setProgress(const std::shared_ptr<KTNSProgress> &progress) {
    m_follower.follow(progress, [this] {
        if (const auto followed = this->progress())
            setPercentProgress(followed->currentProgressPercentage(), true);
    });
    // The follower calls only at the next change, so the present state is taken here.
    if (progress)
        setPercentProgress(progress->currentProgressPercentage());
}

void KTUICircularProgressView::setPercentProgress(double percent, bool animated) {
    m_percent = std::isnan(percent) ? 0 : std::clamp(percent, 0.0, 1.0);
    // Compared with the aim, so small steps add up: from 0.5, 0.503 is skipped but 0.505 is shown.
    // A full ring is never skipped.
    if (animated && m_percent < 1 && std::abs(m_percent - m_aim) < SmallestStep)
        return;
    m_aim = m_percent;
    setAccessibleName(accessibleValue());
    const double start = m_shownPercent, end = m_percent;
    m_animation = Animation::start(animated ? FillDuration : 0, [this, start, end](double way) {
        m_shownPercent = start + (end - start) * way;
        ActivityIndicator::setProgress(m_shownPercent);
    });
}

QString KTUICircularProgressView::accessibleValue() const {
    return format("%d%%", std::lround(m_percent * 100));
}
