#pragma once

#include "Platform/Interface/Theme.h"
#include "Platform/Kernel/MainLoop.h"

#include <QWidget>

/// A ring that turns while something works, or fills with its progress.
class ActivityIndicator : public QWidget {
public:
    explicit ActivityIndicator(QWidget *parent = nullptr);
    bool isAnimating() const { return m_isAnimating; }
    /// A stopped one paints nothing.
    void startAnimating();
    void stopAnimating();
    void setColor(Theme::Color color);
    /// From 0 to 1; negative while it isn't known.
    void setProgress(double progress);
    QSize sizeHint() const override { return {20, 20}; }

protected:
    void paintEvent(QPaintEvent *event) override;
    void showEvent(QShowEvent *event) override;
    void hideEvent(QHideEvent *event) override;

private:
    void turn();
    Timer m_timer;
    double m_progress = -1;
    Theme::Color m_color = Theme::Color::Accent;
    bool m_isAnimating = false;
};
