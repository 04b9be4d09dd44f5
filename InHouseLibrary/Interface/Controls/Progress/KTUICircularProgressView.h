#pragma once

#include "InHouseLibrary/Interface/Controls/Progress/ProgressFollower.h"
#include "Platform/Interface/ActivityIndicator.h"
#include "Platform/Interface/Animation.h"

/// A ring that fills, from the top clockwise, as a progress or a percentage grows.
class KTUICircularProgressView : public ActivityIndicator {
public:
    explicit KTUICircularProgressView(QWidget *parent = nullptr);

    std::shared_ptr<KTNSProgress> progress() const { return m_follower.progress(); }
    /// Follows it, on whatever thread it goes on.
    void setProgress(const std::shared_ptr<KTNSProgress> &progress);
    /// From 0 to 1.
    double percentProgress() const { return m_percent; }
    void setPercentProgress(double percent, bool animated = false);
    /// In words, for whoever contains the ring.
    QString accessibleValue() const;
    QSize sizeHint() const override { return {26, 26}; }

private:
    double m_percent = 0, m_shownPercent = 0;
    /// What is shown once the animation has ended.
    double m_aim = 0;
    Animation m_animation;
    ProgressFollower m_follower;
};
