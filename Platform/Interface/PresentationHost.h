#pragma once

#include "Platform/Interface/Presentation.h"

#include <QPainterPath>

/// Covers the window and holds the presented screen. Private to Presentation.
class PresentationHost : public QWidget {
public:
    PresentationHost(Presentation *presentation, QWidget *window);

    void layOut();
    /// What can still be used below the screen; null where nothing can.
    QWidget *freeView() const;
    /// From 0, away, to 1, in place.
    void setProgress(double progress);
    /// Moves the keyboard's focus into the screen.
    void takeFocus();
    /// The screen stands: a text in it gets what was typed before.
    void sendEarlyKeys();
    /// From now on, keys are for what lies beneath.
    void giveKeysBack();
    /// Dims nothing around it.
    bool isPopover() const { return m_style == Presentation::Style::Popover && !m_isFilled; }
    /// Whether it has come from there.
    bool pointsAt(const QPoint &place) const;
    /// From something that showed that it had the keyboard.
    bool wasOpenedByKeyboard() const { return m_wasOpenedByKeyboard; }
    /// What Tab goes through.
    QList<QWidget *> focusScopes() const;
    bool focusNextPrevChild(bool next) override;
    bool eventFilter(QObject *anchor, QEvent *event) override;

protected:
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    bool event(QEvent *event) override;

private:
    class Corners;
    friend class Corners;
    QRect panelRect() const;
    QRect popoverRect(const QSize &size) const;
    /// Presses there reach what lies beneath.
    void leaveFree(int bottom);
    void place();
    /// What is too small to travel fades in and out.
    bool isFading() const;
    void fade();
    /// Another sheet takes this one's place, by a part of the way.
    void setCoverage(double coverage);
    bool isSheet() const { return m_style == Presentation::Style::Sheet && !m_isFilled; }
    PresentationHost *hostBelow() const;
    void focusChanged(QWidget *before, QWidget *now);
    /// While the screen goes.
    bool filterKey(QObject *window, const QKeyEvent &key);
    void paintGround(QPainter &painter) const;
    QColor groundAtTip() const;

    std::weak_ptr<Presentation> m_presentation;
    Presentation::Style m_style;
    QWidget *m_panel, *m_corners;
    QRect m_rect;
    QPoint m_tip;
    QColor m_tipGround;
    QPointer<PresentationHost> m_below;
    double m_progress = 1;
    double m_coverage = 0;
    /// Of the panel, while it fades beneath another sheet.
    QPixmap m_picture;
    // How far a finger has pulled a sheet down.
    int m_pull = 0;
    QPoint m_pressPoint;
    Animation m_return;
    std::vector<std::unique_ptr<QEvent>> m_earlyKeys;
    const bool m_wasOpenedByKeyboard;
    bool m_isFilled = false, m_isTipBelow = false, m_isPressed = false, m_isPulled = false;
};
