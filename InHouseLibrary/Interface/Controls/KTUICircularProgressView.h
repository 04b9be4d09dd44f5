#pragma once

#include "Platform/Interface/ActivityIndicator.h"
#include "Platform/Interface/Animation.h"

class KTNSProgress;

/// A ring that fills, from the top clockwise, as a progress or a percentage grows.
class KTUICircularProgressView : public ActivityIndicator {
public:
    explicit KTUICircularProgressView(QWidget *parent = nullptr);
    ~KTUICircularProgressView() override;

    const std::shared_ptr<KTNSProgress> &progress() const { return m_progress; }
    /// Follows it, on whatever thread it goes on.
    void setProgress(const std::shared_ptr<KTNSProgress> &progress);
    /// From 0 to 1.
    double percentProgress() const { return m_percent; }
    void setPercentProgress(double percent, bool animated = false);
    /// In words, for whoever contains the ring.
    QString accessibleValue() const;
    QSize sizeHint() const override { return {26, 26}; }

private:
    class Listener;
    std::shared_ptr<KTNSProgress> m_progress;
    std::shared_ptr<Listener> m_listener;
    double m_percent = 0, m_shownPercent = 0;
    Animation m_animation;
};
