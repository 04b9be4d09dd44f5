#pragma once

#include "InHouseLibrary/Interface/Controls/TouchInsets.h"

#include <QWidget>

/// A view that can be pressed in a larger or smaller area than its own.
class KTUIView : public QWidget {
public:
    explicit KTUIView(QWidget *parent = nullptr)
        : QWidget(parent)
        , m_touch(new TouchInsets(this)) {}
    QMargins touchInsets() const { return m_touch->insets(); }
    /// Negative ones enlarge the area.
    void setTouchInsets(const QMargins &insets) { m_touch->setInsets(insets); }
    bool pointInside(const QPoint &point) const { return m_touch->contains(point); }

private:
    TouchInsets *m_touch;
};
