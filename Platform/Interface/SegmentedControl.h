#pragma once

#include "Platform/Interface/Control.h"

#include <QStringList>

/// One of a few choices, side by side. A choice by the user sends ValueChanged.
class SegmentedControl : public Control {
public:
    explicit SegmentedControl(const QStringList &titles = {}, QWidget *parent = nullptr);
    void setTitles(const QStringList &titles);
    /// Icons stand in place of the titles, which a screen reader still says.
    void setIcons(const QStringList &icons);
    int count() const { return int(m_titles.size()); }
    /// -1 for none.
    int selectedIndex() const { return m_selected; }
    void setSelectedIndex(int index);

    void activate() override;
    QSize sizeHint() const override;
    QAccessible::Role accessibleRole() const override { return QAccessible::ComboBox; }
    /// "Server, 2 of 3".
    QString accessibleValue() const override;
    std::optional<Range> accessibleRange() const override;
    void adjustTo(double value) override;

protected:
    bool beginTracking(const Touch &touch) override;
    void endTracking(const Touch &touch) override;
    void keyPressEvent(QKeyEvent *event) override;
    void paintEvent(QPaintEvent *event) override;

private:
    QRectF ground() const;
    QRectF segment(int index) const;
    int indexAt(const QPointF &point) const;
    void choose(int index);

    QStringList m_titles, m_icons;
    int m_selected = 0, m_pressed = -1;
};
