#pragma once

#include <QAbstractButton>
#include <QUrl>

class QDBusVariant;

/// What the widget opens, and the colour of its ring: each edition of the product has its own.
struct Edition {
    QUrl recordURL;
    QColor accentColor;

    /// Null for a program without an identifier.
    static Edition of(const QString &identifier);
};

/// A round record button on the desktop. A click has Sonvera begin a new memo; it can be dragged to another
/// place. Small ones are just a round microphone.
class RecordWidget : public QAbstractButton {
    Q_OBJECT
public:
    explicit RecordWidget(const Edition &edition);
    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    Q_SLOT void desktopSettingDidChange(const QString &group, const QString &key, const QDBusVariant &value);
    void followColorScheme();
    void startRecording();
    /// The largest square in the middle.
    QRectF frame() const;
    bool isRound() const;
    /// The outline, so much wider on each side.
    QPainterPath outline(double margin = 0) const;

    const Edition m_edition;
    bool m_isDark = false;
    QPoint m_pressed;
};
