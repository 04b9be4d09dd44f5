#pragma once

#include "Platform/Interface/Button.h"

/// Goes back or forward by a few seconds, whose number stands in its arrow.
class SkipButton : public Button {
public:
    enum class Direction { Back, Forward };

    explicit SkipButton(Direction direction, QWidget *parent = nullptr);
    double seconds() const { return m_seconds; }
    void setSeconds(double seconds);

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    const Direction m_direction;
    double m_seconds = 0;
};
