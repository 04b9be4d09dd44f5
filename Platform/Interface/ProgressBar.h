#pragma once

#include "Platform/Interface/Control.h"

/// A line that fills from 0 to 1. Nobody can press it.
class ProgressBar : public Control {
public:
    explicit ProgressBar(QWidget *parent = nullptr);
    double progress() const { return m_progress; }
    void setProgress(double progress);

    QSize sizeHint() const override { return {200, 4}; }
    QAccessible::Role accessibleRole() const override { return QAccessible::ProgressBar; }
    std::optional<Range> accessibleRange() const override { return Range{m_progress, 0, 1, 0}; }

protected:
    bool beginTracking(const Touch &) override { return false; }
    void paintEvent(QPaintEvent *event) override;

private:
    double m_progress = 0;
};
