#pragma once

#include "Platform/Interface/NavigationBar.h"

/// A toolbar with a view above its items.
class KTUIToolbarWithOverlay : public QWidget {
public:
    explicit KTUIToolbarWithOverlay(QWidget *parent = nullptr);
    Toolbar *toolbar() const { return m_toolbar; }
    void setItems(const BarButtonItems &items) { m_toolbar->setItems(items); }
    QWidget *overlay() const { return m_overlay; }
    /// The bar owns it and deletes the previous one.
    void setOverlay(QWidget *overlay);
    bool isOverlayHidden() const { return !m_overlay || m_overlay->isHidden(); }
    void setOverlayHidden(bool isHidden);
    QSize sizeHint() const override;

protected:
    bool event(QEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void paintEvent(QPaintEvent *event) override;

private:
    void layOut();
    Toolbar *m_toolbar;
    QPointer<QWidget> m_overlay;
};
