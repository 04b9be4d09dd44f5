#pragma once

#include "Platform/Interface/Control.h"
#include "Platform/Interface/Theme.h"

/// The filled, round button that plays and records.
class RoundButton : public Control {
public:
    static constexpr int Diameter = 52;

    explicit RoundButton(QWidget *parent = nullptr, int diameter = Diameter);
    /// The name is what a screen reader and the tool tip say.
    void show(const QString &icon, const QString &name, bool isRed);
    void setDiameter(int diameter);
    QSize sizeHint() const override;

protected:
    /// Beside the circle there may be something else to press, and nothing should begin to record.
    bool beginTracking(const Touch &touch) override;
    void paintEvent(QPaintEvent *event) override;

private:
    int m_diameter;
    QString m_icon;
    bool m_isRed = false;
};
