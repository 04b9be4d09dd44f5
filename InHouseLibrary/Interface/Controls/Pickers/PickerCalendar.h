#pragma once

#include <QCalendarWidget>

/// Qt's calendar in the interface's colours.
class PickerCalendar : public QCalendarWidget {
public:
    PickerCalendar();

protected:
    void paintCell(QPainter *painter, const QRect &rect, QDate date) const override;
    void changeEvent(QEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    /// Whether it's for the list around: a finger that goes up or down scrolls that.
    bool scrollsList(const QMouseEvent *event);
    /// With the chosen day, or the month's last.
    void chooseShownMonth();
    void dress();
    void fitNamesOfDays();

    QPointF m_pressPlace;
    bool m_isScrolling = false;
};
