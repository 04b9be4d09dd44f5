#pragma once

#include <QAccessible>
#include <QWidget>

#include <functional>
#include <optional>
#include <vector>

/// A finger or a pressed mouse button, in the control's coordinates.
struct Touch {
    /// How far a finger may tremble before it counts as moving, in pixels.
    static constexpr int Slop = 10;
    /// How long a finger rests where it holds something.
    static constexpr double HoldSeconds = 0.5;

    QPointF position, previousPosition;
    /// Of the main loop's clock.
    double uptime = 0;
    bool isFinger = false;
};

/// What hears that a control inside it is pressed, and let go.
class ControlContainer {
public:
    virtual ~ControlContainer() = default;
    virtual void controlWasPressed() {}
    virtual void controlWasReleased() = 0;
};

/// The base of widgets that paint themselves and are pressed or dragged.
///
/// A press has one beginning (TouchDown) and one end (TouchUpInside, TouchUpOutside or TouchCancel): hiding
/// or disabling the control, Escape, and a list that begins to scroll cancel it. Handlers run in the order in
/// which they were added; they may delete the control.
class Control : public QWidget {
public:
    enum State : unsigned {
        Normal = 0,
        Highlighted = 1, ///< Pressed.
        Disabled = 2,
        Selected = 4,
        Focused = 8,           ///< Has the keyboard, and shows it.
        Application = 0x10000, ///< The first bit that is free for subclasses.
    };
    enum Event : unsigned {
        TouchDown = 1,
        DragInside = 2,
        DragOutside = 4,
        DragEnter = 8,
        DragExit = 16,
        TouchUpInside = 32,
        TouchUpOutside = 64,
        TouchCancel = 128,
        /// By the user, never by code.
        ValueChanged = 256,
        /// The one thing that the control is for, by whatever means it was asked for.
        PrimaryAction = 512,
    };

    explicit Control(QWidget *parent = nullptr);

    /// Of several events joined by "|", each one calls.
    void addHandler(unsigned events, std::function<void()> handler);
    virtual void sendEvents(unsigned events);

    virtual unsigned state() const;
    bool isHighlighted() const { return m_isHighlighted; }
    void setHighlighted(bool isHighlighted);
    bool isSelected() const { return m_isSelected; }
    void setSelected(bool isSelected);
    bool isHovered() const;
    /// Whether it shows that it has the keyboard. A press with the mouse ends that, the next key brings it
    /// back.
    void setShowsFocus(bool shows);

    bool isTracking() const { return m_isTracking; }
    bool isTouchInside() const { return m_isTouchInside; }
    /// The control that is being pressed or dragged now, or null.
    static Control *tracked();
    /// Ends a press without effect.
    void cancelTracking();
    static bool isFinger(const QMouseEvent *event);

    /// What a click, the space bar and a screen reader do: here, PrimaryAction.
    virtual void activate();

    // What a screen reader hears beside accessibleName() and accessibleDescription().
    virtual QAccessible::Role accessibleRole() const { return QAccessible::Button; }
    /// The value in words ("2 minutes 3 seconds of 5 minutes").
    virtual QString accessibleValue() const { return {}; }
    struct Range {
        double value, minimum, maximum, step;
    };
    /// For what can be adjusted.
    virtual std::optional<Range> accessibleRange() const { return std::nullopt; }
    /// A change by the user, clamped already.
    virtual void adjustTo(double) {}

protected:
    /// Answers whether the press is taken.
    virtual bool beginTracking(const Touch &) { return true; }
    /// Once TouchDown has been heard.
    virtual void trackingBegan(const Touch &) {}
    /// Answers whether it goes on; false cancels it.
    virtual bool continueTracking(const Touch &) { return true; }
    /// Activates the control when the press ends inside.
    virtual void endTracking(const Touch &);
    /// Whether a finger that moves up or down may scroll what is around the control instead.
    virtual bool yieldsToScrolling() const { return true; }
    /// Whether there is something around the control that scrolls.
    bool isInScrollArea() const;
    virtual void trackingCancelled() {}
    /// After each change of state(); repaints.
    virtual void stateChanged() { update(); }
    /// Tells a screen reader that the value is another.
    void accessibleValueChanged();
    /// After a change by the user: says the value in words, where it has any, once the keys rest.
    void sayValue();

    /// The ground that hovering and pressing lay over a control; transparent otherwise.
    QColor overlay() const;

    bool event(QEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void changeEvent(QEvent *event) override;
    void hideEvent(QHideEvent *event) override;
    void focusInEvent(QFocusEvent *event) override;
    void focusOutEvent(QFocusEvent *event) override;

private:
    Touch touchOf(const QMouseEvent *event);
    void tellContainer(void (ControlContainer::*call)()) const;

    struct Handler {
        unsigned events;
        std::function<void()> call;
    };
    std::vector<std::shared_ptr<const Handler>> m_handlers;
    QPointF m_firstPosition, m_lastPosition;
    bool m_isHighlighted = false, m_isSelected = false, m_isTracking = false, m_isTouchInside = false;
    bool m_showsFocus = false;
};
