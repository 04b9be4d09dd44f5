#pragma once

#include <QWidget>

/// The large time of a recording: light digits of equal width, as large as fits.
class RecordingTimeView : public QWidget {
public:
    explicit RecordingTimeView(QWidget *parent = nullptr);
    void setSeconds(double seconds);

    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    QFont fittingFont() const;

    QString m_text;
};
