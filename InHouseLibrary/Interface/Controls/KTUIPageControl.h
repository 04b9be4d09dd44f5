#pragma once

#include "Platform/Interface/Control.h"

/// A dot for each page. A click beside the present one's dot goes one page that way, and so do a swipe and
/// the arrow keys; each sends ValueChanged.
class KTUIPageControl : public Control {
public:
    explicit KTUIPageControl(QWidget *parent = nullptr);
    int numberOfPages() const { return m_count; }
    void setNumberOfPages(int count);
    int currentPage() const { return m_page; }
    void setCurrentPage(int page);

    QSize sizeHint() const override;
    QAccessible::Role accessibleRole() const override { return QAccessible::Slider; }
    std::optional<Range> accessibleRange() const override;
    void adjustTo(double value) override;

protected:
    void endTracking(const Touch &touch) override;
    bool beginTracking(const Touch &touch) override;
    void keyPressEvent(QKeyEvent *event) override;
    void paintEvent(QPaintEvent *event) override;

private:
    QRectF dotRect(int page) const;
    int m_count = 0, m_page = 0;
    double m_start = 0;
};
