#pragma once

#include <QMargins>
#include <QObject>
#include <QPointer>
#include <QWidget>

/// Makes the area in which a widget can be pressed smaller than the widget, or, with negative insets, larger.
/// What lies beside the widget is pressed first.
class TouchInsets : public QObject {
public:
    explicit TouchInsets(QWidget *view);
    const QMargins &insets() const { return m_insets; }
    void setInsets(const QMargins &insets) { m_insets = insets; }
    bool contains(const QPoint &point) const;

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void watchParent();

    QWidget *m_view;
    QPointer<QWidget> m_parent;
    QMargins m_insets;
    bool m_forwards = false;
};
