#pragma once

#include "Platform/Interface/Animation.h"
#include "Platform/Interface/Control.h"

/// On or off. A change by the user sends ValueChanged; so does a drag of the thumb, once.
class Switch : public Control {
public:
    explicit Switch(QWidget *parent = nullptr);
    bool isOn() const { return isSelected(); }
    void setOn(bool isOn, bool animated = false);

    void activate() override;
    QSize sizeHint() const override;
    QAccessible::Role accessibleRole() const override { return QAccessible::CheckBox; }

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    double m_place = 0;
    Animation m_animation;
};
