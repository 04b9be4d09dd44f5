#pragma once

#include "Platform/Interface/Animation.h"
#include "Platform/Kernel/MainLoop.h"

#include <QAbstractScrollArea>

/// Shows where a scroll area stands, over its right edge: while it scrolls and while the mouse is there,
/// which can drag it. Takes no room of its own. The area follows fingers on a touch pad.
class ScrollIndicator : public QWidget {
public:
    explicit ScrollIndicator(QAbstractScrollArea *area);

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void wheelEvent(QWheelEvent *event) override;
    void enterEvent(QEnterEvent *event) override;
    void leaveEvent(QEvent *event) override;

private:
    bool followTouchPad(const QWheelEvent &event);
    void place();
    void appear();
    void fadeLater();
    QRectF thumb() const;

    QAbstractScrollArea *m_area;
    double m_opacity = 0, m_grip = -1;
    /// Parts of a pixel that are still to be scrolled.
    double m_left = 0;
    Timer m_rest;
    Animation m_fading;
};
