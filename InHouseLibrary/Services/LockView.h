#pragma once

#include "Platform/Interface/TextField.h"

#include <QMouseEvent>

class QLabel;

/// A field of four digits, each in a box, which shows only whether it is there.
class LockDigitsField : public TextField {
public:
    static constexpr int digits = 4;
    explicit LockDigitsField(QWidget *parent = nullptr);

protected:
    // A press is no place in the text: what is typed comes behind the last digit.
    void mousePressEvent(QMouseEvent *event) override { event->ignore(); }
    void mouseMoveEvent(QMouseEvent *event) override { event->ignore(); }
    void mouseReleaseEvent(QMouseEvent *event) override { event->ignore(); }
    void mouseDoubleClickEvent(QMouseEvent *event) override { event->ignore(); }
    void paintEvent(QPaintEvent *event) override;
};

/// What the lock shows: a title, the field for a simple or a complex code, and a line below it.
class LockView : public QWidget {
public:
    LockView();

    void setTitle(const QString &title);
    QString title() const;
    void setComment(const QString &comment, bool isFailure = false);
    QString comment() const;
    bool isComplex() const { return m_isComplex; }
    void setComplex(bool isComplex);
    /// The text field that is shown.
    TextField *field() const;

    std::function<void()> doublePressed;
    /// Called when the user comes back to the window from another one.
    std::function<void()> windowActivated;

protected:
    bool event(QEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    void paintEvent(QPaintEvent *event) override;

private:
    void layOut();

    QLabel *m_title, *m_comment;
    LockDigitsField *m_digits;
    TextField *m_text;
    bool m_isComplex = false;
};
