#pragma once

#include <QAbstractSpinBox>

/// A spin box on a faint ground, with buttons as large as a finger before and behind it.
class PickerField : public QWidget {
public:
    /// Takes the box. Its name says what the buttons change.
    PickerField(QAbstractSpinBox *box, Qt::Orientation orientation);

protected:
    void paintEvent(QPaintEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    QAbstractSpinBox *m_box;
};
