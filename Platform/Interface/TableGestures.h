#pragma once

#include "Platform/Interface/TableView.h"
#include "Platform/Kernel/MainLoop.h"

class QMouseEvent;

/// What a press on a table becomes: a choice, scrolling by finger, a row swiped open, a row moved, a menu
/// held open. Private to TableView.
class TableGestures {
public:
    explicit TableGestures(TableView *table);
    ~TableGestures();

    void press(const QMouseEvent *event);
    void move(const QMouseEvent *event);
    void release(const QMouseEvent *event);
    /// Ends whatever runs, without effect.
    void cancel();
    /// The button of a row that was swiped open goes.
    void closeSwipe(bool animated = true);
    /// No row is below the mouse until that moves. Qt tells a row neither that it has moved away, nor that a
    /// menu or the end of a touch has taken the mouse.
    void forgetHover();
    /// After each change of the rows.
    void rowsChanged();

    /// Whether the cell is in the user's hand.
    bool holds(const TableViewCell *cell) const { return cell == m_cell && m_cell; }
    /// How far from its place a row is drawn now.
    QPoint displacement(const IndexPath &path) const;
    bool isMovingRow() const { return m_mode == Mode::Moving; }
    /// Whether the list runs on after a finger has left it. The next press only stops it, whatever lies
    /// there.
    bool isThrown() const { return m_isThrown; }

private:
    enum class Mode { None, Pressed, Scrolling, Swiping, Open, Moving };
    bool canSwipe(const IndexPath &path) const;
    void beginSwipe(const IndexPath &path);
    void setSwipe(int distance);
    void beginMoving(const IndexPath &path);
    void continueMoving();
    void endMoving(bool isDone);
    void fling();
    void endThrow();

    TableView *m_table;
    Mode m_mode = Mode::None;
    bool m_isFinger = false, m_isThrown = false;
    QPoint m_start, m_last;
    // What was pressed; the list may change before it is let go.
    QVariant m_element;
    int m_scrollStart = 0;
    // Of the finger, in pixels a second.
    double m_speed = 0, m_lastTime = 0;
    // The row that is swiped or moved, and where it would go.
    QPointer<TableViewCell> m_cell;
    IndexPath m_target;
    int m_swipe = 0;
    QPointer<Button> m_deleteButton;
    Timer m_hold, m_glow, m_travel;
    Animation m_animation;
};
