#pragma once

#include <QAbstractScrollArea>
#include <QScroller>

#include <functional>

class QMouseEvent;

/// Fingers on a text that scrolls: one that moves scrolls it, and one that is lifted where it came down
/// presses it, which sets the caret or opens a link. Held there, it opens the text's menu. What the mouse
/// does isn't touched. The text owns it.
class TextTouch : public QObject {
public:
    explicit TextTouch(QAbstractScrollArea *text);

    /// Opens the menu of a text on which a finger rests, unless letGo() comes first. `prepare` is called just
    /// before.
    static void hold(QWidget *text, const QPoint &place, std::function<void()> prepare);
    static void letGo();

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    enum class Mode {
        None,
        Pressed,
        Scrolling,
        Beneath, ///< What lies around the text has the finger.
    };
    void scroll(const QMouseEvent *event, QScroller::Input input);
    void begin(const QMouseEvent *event);
    void move(const QMouseEvent *event);
    void setMode(Mode mode);
    bool canScroll() const;
    /// What the mouse would have done there.
    void click();

    QAbstractScrollArea *const m_text;
    Mode m_mode = Mode::None;
    bool m_isClicking = false;
    // How the finger came down. Qt changes the event itself while the finger moves.
    QEvent::Type m_type = QEvent::None;
    QPoint m_place;
    quint64 m_time = 0;
};
