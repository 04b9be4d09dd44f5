/*
 * Shows a fraction as a ring, either set directly or followed from a KTNSProgress. Steps of the
 * progress reach the Listener, which posts to the main loop; there the view reads the current
 * percentage and animates towards it. The view and the listener must be separated before either
 * the progress or the view changes.
 */
#include "InHouseLibrary/Interface/Controls/KTUICircularProgressView.h"

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"

#include <cmath>

namespace {
constexpr double FillDuration = 0.25;
}

/// Many steps of the progress may come between two looks at it.
class KTUICircularProgressView::Listener : public KTNSProgressListeningDelegate,
                                           public std::enable_shared_from_this<Listener> {
public:
    explicit Listener(KTUICircularProgressView *view)
        : m_view(view) {}
    void progressDidFinish(const std::shared_ptr<KTNSProgress> &) override {}
    void progressDidIncreaseBy(const std::shared_ptr<KTNSProgress> &, float) override {
        // exchange returns the former value. If a post is already waiting, it will read the newest
        // percentage, so this step needs none of its own.
        if (m_isPosted.exchange(true))
            return;
        MainLoop::shared().post([self = shared_from_this()] {
            // Cleared before the percentage is read: a step that comes during the reading then
            // posts again and isn't lost.
            self->m_isPosted = false;
            if (self->m_view)
                self->m_view->setPercentProgress(self->m_view->progress()->currentProgressPercentage(), true);
        });
    }
    /// Main thread only.
    void detach() { m_view = nullptr; }

private:
    KTUICircularProgressView *m_view;
    std::atomic<bool> m_isPosted = false;
};

KTUICircularProgressView::KTUICircularProgressView(QWidget *parent)
    : ActivityIndicator(parent) {
    // Named with its class because the view's own setProgress, which takes a KTNSProgress, hides
    // it.
    ActivityIndicator::setProgress(0);
    startAnimating();
    setPercentProgress(0);
}

KTUICircularProgressView::~KTUICircularProgressView() {
    // A waiting post keeps the listener alive beyond the view, so its pointer to the view must be
    // cleared here.
    setProgress(nullptr);
}

void KTUICircularProgressView::setProgress(const std::shared_ptr<KTNSProgress> &progress) {
    // A listener exists only together with a progress, so m_progress isn't null here. It must
    // leave the old progress before m_progress is replaced.
    if (m_listener) {
        m_listener->detach();
        m_progress->removeProgressListeningDelegate(m_listener);
        m_listener = nullptr;
    }
    m_progress = progress;
    // Without a progress the ring keeps the percentage it last had.
    if (!progress)
        return;
    m_listener = std::make_shared<Listener>(this);
    progress->addProgressListeningDelegate(m_listener);
    setPercentProgress(progress->currentProgressPercentage());
}

void KTUICircularProgressView::setPercentProgress(double percent, bool animated) {
    // NaN is caught first, since clamp would let it through.
    m_percent = std::isnan(percent) ? 0 : std::clamp(percent, 0.0, 1.0);
    setAccessibleName(accessibleValue());
    // Starts from what is shown, not from the last goal, so a new value during an animation causes
    // no jump. From 0.2 to 0.6, half the way shows 0.4.
    const double start = m_shownPercent, end = m_percent;
    m_animation = Animation::start(animated ? FillDuration : 0, [this, start, end](double way) {
        m_shownPercent = start + (end - start) * way;
        ActivityIndicator::setProgress(m_shownPercent);
    });
}

QString KTUICircularProgressView::accessibleValue() const {
    return format("%d%%", std::lround(m_percent * 100));
}
