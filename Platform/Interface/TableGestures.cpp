/*
 * Follows one press on the table from press() through move() to release() or cancel(), as a small
 * state machine in m_mode. A press starts as Pressed; once it passes the slop it becomes a scroll
 * or a swipe, while a press on a grip moves the row from the start. Nothing here places a row by
 * itself: the gestures keep m_swipe, m_target and m_last, and the table asks displacement() where
 * to draw each cell. m_travel serves both the thrown list and the scrolling at the edges during a
 * move, so one must end before the other starts.
 */
#include "Platform/Interface/TableGestures.h"

#include "Platform/Interface/Button.h"
#include "Platform/Interface/Hover.h"
#include "Platform/Interface/InterfaceText.h"

#include <QMouseEvent>
#include <QScrollBar>

#include <cmath>

namespace {
// How close to the top or bottom of the viewport, in pixels, a moved row makes the list scroll.
constexpr int EdgeHeight = 48;
// How long a finger rests on a row before it lights up.
constexpr double GlowSeconds = 0.08;
// A thrown list halves its speed in that time.
constexpr double HalfLife = 0.25, SlowestThrow = 40;
} // namespace

TableGestures::TableGestures(TableView *table)
    : m_table(table) {}

TableGestures::~TableGestures() = default;

void TableGestures::press(const QMouseEvent *event) {
    const bool wasThrown = m_isThrown;
    endThrow();
    m_travel.invalidate();
    // This press does nothing but close the open row. The mode is None afterwards, so a finger
    // that goes on moving scrolls the list through the first branch of move().
    if (m_mode == Mode::Open) {
        closeSwipe();
        return;
    }
    cancel();
    m_isFinger = Control::isFinger(event);
    m_start = m_last = event->pos();
    m_speed = 0;
    m_lastTime = MainLoop::shared().uptime();
    m_scrollStart = m_table->verticalScrollBar()->value();
    // The press that stops a thrown list goes on as a scroll for a finger and as nothing for a
    // mouse. As it is not Pressed, release() activates no row.
    if (wasThrown) {
        m_mode = m_isFinger ? Mode::Scrolling : Mode::None;
        return;
    }
    m_mode = Mode::Pressed;
    const IndexPath path = m_table->indexPathAt(event->pos());
    if (!path.isValid())
        return;
    const auto *cell = m_table->cellForRow(path);
    const bool isGrip = cell && cell->gripRect().contains(cell->mapFrom(m_table->viewport(), event->pos()));
    // From a row that can't be chosen, the keyboard stays away.
    if (isGrip || m_table->isSelectable(path)) {
        m_table->setCurrent(path, false);
        m_table->m_isCurrentGuessed = false;
    }
    if (isGrip) {
        beginMoving(path);
        return;
    }
    // release() and the hold timer compare this with what the row stands for by then, so rows that
    // shift under the press don't pass for the pressed one.
    m_element = m_table->elementOf(path);
    if (!m_isFinger) {
        if (m_table->isSelectable(path))
            m_table->setHighlighted(path);
        return;
    }
    // A finger that is about to scroll lights nothing up.
    m_glow = MainLoop::shared().after(GlowSeconds, [this, path] {
        if (m_table->isSelectable(path))
            m_table->setHighlighted(path);
    });
    m_hold = MainLoop::shared().after(Touch::HoldSeconds, [this, path] {
        // m_last follows the finger within the slop, so the menu opens where the finger is now and
        // not where it came down.
        const QPoint place = m_table->viewport()->mapToGlobal(m_last);
        // Where there is no menu, the row is still chosen when the finger is lifted.
        if (m_table->contains(path) && m_table->elementOf(path) == m_element &&
            m_table->openContextMenu(path, place))
            cancel();
    });
}

void TableGestures::move(const QMouseEvent *event) {
    const QPoint way = event->pos() - m_start;
    if (m_mode == Mode::None && Control::isFinger(event) && (event->buttons() & Qt::LeftButton)) {
        // A control on which the finger began has given it up.
        m_start = m_last = event->pos();
        // Way, scroll and speed are counted afresh from here, so the list doesn't jump by what the
        // finger covered before.
        m_scrollStart = m_table->verticalScrollBar()->value();
        m_lastTime = MainLoop::shared().uptime();
        m_speed = 0;
        m_mode = Mode::Scrolling;
        return;
    }
    if (m_mode == Mode::Pressed && way.manhattanLength() > Touch::Slop) {
        m_hold.invalidate();
        m_glow.invalidate();
        m_table->setHighlighted({});
        // Looked up at the start of the press, as the pointer may be over another row by now.
        const IndexPath path = m_table->indexPathAt(m_start);
        const auto delegate = m_table->delegate();
        // Pulling with a mouse doesn't scroll. The delegate hears of it once, and with the mode at
        // None the release activates nothing.
        if (!m_isFinger) {
            m_mode = Mode::None;
            if (delegate && m_table->contains(path))
                delegate->didPullRow(m_table, path);
            return;
        }
        // A way of (12, 5) swipes and one of (5, 12) scrolls; a tie scrolls as well, and so does
        // any row that can't be swiped.
        if (std::abs(way.x()) > std::abs(way.y()) && canSwipe(path)) {
            beginSwipe(path);
        } else {
            m_mode = Mode::Scrolling;
            if (delegate)
                delegate->didScrollByUser(m_table);
        }
    }
    const double now = MainLoop::shared().uptime();
    // The newest step counts for 0.6 and the past for 0.4, which smooths uneven events: from rest,
    // two steps at 500 pixels a second give 300 and then 420. Two events at the same instant would
    // divide by zero.
    if (const double seconds = now - m_lastTime; seconds > 0) {
        m_speed = 0.4 * m_speed + 0.6 * (event->pos().y() - m_last.y()) / seconds;
        m_lastTime = now;
    }
    m_last = event->pos();
    if (m_mode == Mode::Scrolling) {
        // Counted from the start of the press, not from the last event. From 100, a finger that is
        // 30 further down gives 70.
        m_table->verticalScrollBar()->setValue(m_scrollStart - way.y());
    } else if (m_mode == Mode::Swiping) {
        const bool isMirrored = m_table->layoutDirection() == Qt::RightToLeft;
        // A pull towards the side where the button isn't counts as no way at all.
        setSwipe(std::max(0, isMirrored ? way.x() : -way.x()));
    } else if (m_mode == Mode::Moving) {
        continueMoving();
    }
}

void TableGestures::release(const QMouseEvent *event) {
    // Posted, so that it runs after this event has been dealt with; the table may be gone by then.
    if (m_isFinger)
        MainLoop::shared().post([table = QPointer(m_table)] {
            if (table)
                table->m_gestures->forgetHover();
        });
    m_hold.invalidate();
    m_glow.invalidate();
    switch (m_mode) {
    case Mode::Pressed: {
        m_mode = Mode::None;
        const IndexPath path = m_table->indexPathAt(m_start);
        // This object belongs to the table and goes with it, so the guard is a local that is read
        // before any member.
        const QPointer table(m_table);
        if (path.isValid() && m_table->indexPathAt(event->pos()) == path &&
            m_table->elementOf(path) == m_element)
            m_table->activate(path, event->pos());
        if (table)
            m_table->setHighlighted({});
        return;
    }
    case Mode::Scrolling:
        m_mode = Mode::None;
        // A finger that rested before it was lifted throws nothing.
        if (MainLoop::shared().uptime() - m_lastTime < 0.1)
            fling();
        return;
    case Mode::Swiping:
        // Past half of the button the row stays open, at exactly the button's width; otherwise it
        // slides shut. With a width of 80, 41 opens and 40 closes.
        if (m_deleteButton && m_swipe > m_deleteButton->width() / 2) {
            m_mode = Mode::Open;
            setSwipe(m_deleteButton->width());
            m_deleteButton->setFocus(Qt::MouseFocusReason);
        } else {
            closeSwipe();
        }
        return;
    case Mode::Moving:
        endMoving(true);
        return;
    default:
        return;
    }
}

void TableGestures::cancel() {
    endThrow();
    m_hold.invalidate();
    m_glow.invalidate();
    m_travel.invalidate();
    m_table->setHighlighted({});
    if (m_mode == Mode::Moving)
        endMoving(false);
    else
        closeSwipe(false); // Also one that is just closing.
    m_mode = Mode::None;
}

void TableGestures::forgetHover() {
    for (const auto &[path, cell] : m_table->m_cells) {
        if (cell->underMouse())
            Hover::forget(cell);
    }
}

// A cell whose row has gone has no valid path any more. If the row is still there but the target
// isn't, the target falls back to the row's own place, and no other row makes room.
void TableGestures::rowsChanged() {
    if (!m_cell || m_cell->indexPath().isValid()) {
        if (m_mode == Mode::Moving && !m_table->contains(m_target))
            m_target = m_cell->indexPath();
        return;
    }
    // Its row has gone.
    m_cell = nullptr;
    m_travel.invalidate();
    if (m_deleteButton)
        m_deleteButton->deleteLater();
    m_deleteButton = nullptr;
    m_mode = Mode::None;
}

void TableGestures::fling() {
    if (std::abs(m_speed) < SlowestThrow)
        return;
    // Set before the layout, because placeCell() reads it to let presses pass through the cells to
    // the table. endThrow() lays out once more to undo that.
    m_isThrown = true;
    m_table->layOutCells();
    double place = m_table->verticalScrollBar()->value();
    // The content moves against the scroll bar's value, hence the sign.
    double speed = -m_speed, last = MainLoop::shared().uptime();
    // The place is kept as a fraction in the callback, since the bar holds whole pixels: at 40
    // pixels a second, one step is just 0.67.
    m_travel = MainLoop::shared().repeat(1 / 60.0, [this, place, speed, last]() mutable {
        auto *bar = m_table->verticalScrollBar();
        // Something else scrolls now.
        if (bar->value() != int(std::lround(place))) {
            // This stops the timer whose callback is running, so nothing is touched after it.
            endThrow();
            return;
        }
        const double now = MainLoop::shared().uptime();
        place += speed * (now - last);
        // From 800 pixels a second, the speed is 400 after 0.25 seconds and falls below
        // SlowestThrow after about 1.1.
        speed *= std::exp2(-(now - last) / HalfLife);
        last = now;
        bar->setValue(int(std::lround(place)));
        // Unlike the bar's value, the place isn't cut off at the ends, so passing one shows here.
        if (std::abs(speed) < SlowestThrow || place < bar->minimum() || place > bar->maximum())
            endThrow();
    });
}

void TableGestures::endThrow() {
    if (!std::exchange(m_isThrown, false))
        return;
    m_travel.invalidate();
    m_table->layOutCells();
}

// Swiping

bool TableGestures::canSwipe(const IndexPath &path) const {
    return m_table->contains(path) && !m_table->isEditing() && m_table->canDelete(path);
}

void TableGestures::beginSwipe(const IndexPath &path) {
    m_mode = Mode::Swiping;
    m_cell = m_table->cellForRow(path);
    const auto delegate = m_table->delegate();
    QString title = delegate ? delegate->titleForDeleteButton(m_table, path) : QString();
    if (title.isEmpty())
        title = interfaceText("DeleteButtonTitle");
    m_deleteButton = new Button(title, Button::Look::Red, m_table->viewport());
    m_deleteButton->addHandler(Control::PrimaryAction, [this] {
        // Read before closing, which lets go of m_cell, and read at the click, as the row may have
        // another path than when the swipe began.
        const IndexPath row = m_cell ? m_cell->indexPath() : IndexPath();
        closeSwipe(false);
        m_table->commit(EditingStyle::Delete, row);
    });
    m_deleteButton->show();
    // The button lies below the cell and is uncovered as the cell slides away.
    m_deleteButton->stackUnder(m_cell);
    // closeSwipe() answers this with didEndEditingRow(), unless the row has gone meanwhile.
    if (delegate)
        delegate->willBeginEditingRow(m_table, path);
}

void TableGestures::setSwipe(int distance) {
    if (!m_cell || !m_deleteButton)
        return;
    const QSize size = m_deleteButton->sizeHint() + QSize(8, 0);
    // Beyond the button's width the row follows at a quarter of the way: with a width of 80, a
    // distance of 120 gives 90.
    m_swipe = std::min(distance, size.width() + (distance - size.width()) / 4);
    if (distance <= size.width())
        m_swipe = distance;
    // placeCell() gets m_swipe back through displacement(), so it must be set by now.
    m_table->placeCell(m_cell);
    const QRect row = m_table->rectForRow(m_cell->indexPath());
    const bool isMirrored = m_table->layoutDirection() == Qt::RightToLeft;
    m_deleteButton->setGeometry(isMirrored ? row.left() : row.right() + 1 - size.width(),
        row.top() + (row.height() - size.height()) / 2, size.width(), size.height());
}

void TableGestures::closeSwipe(bool animated) {
    if (!m_cell || !m_deleteButton)
        return;
    m_mode = Mode::None;
    // Cell and button stay until the animation ends, though the mode is None already. m_cell and
    // m_swipe are cleared before placeCell(), so that the cell lands in its own place.
    const auto end = [this] {
        const QPointer cell = std::exchange(m_cell, nullptr);
        m_swipe = 0;
        if (m_deleteButton)
            m_deleteButton->deleteLater();
        m_deleteButton = nullptr;
        if (!cell || !cell->indexPath().isValid())
            return;
        m_table->placeCell(cell);
        if (const auto delegate = m_table->delegate())
            delegate->didEndEditingRow(m_table, cell->indexPath());
    };
    // Copied, because each step overwrites m_swipe. From 80, a quarter of the way gives 60.
    const int start = m_swipe;
    m_animation = Animation::start(
        animated ? Theme::RowDuration : 0,
        [this, start](double way) { setSwipe(int(std::lround(start * (1 - way)))); }, end);
}

// Moving

void TableGestures::beginMoving(const IndexPath &path) {
    m_mode = Mode::Moving;
    m_cell = m_table->cellForRow(path);
    m_target = path;
    m_cell->raise();
    m_cell->setHighlighted(true);
    // A finger at rest sends no moves, so a timer scrolls the list and looks for the target again.
    m_travel = MainLoop::shared().repeat(1 / 60.0, [this] {
        // Near an edge, the list goes on below the row.
        const int height = m_table->viewport()->height();
        const int above = EdgeHeight - m_last.y(), below = m_last.y() - (height - EdgeHeight);
        if (const int depth = std::max(above, below); depth > 0) {
            auto *bar = m_table->verticalScrollBar();
            const int before = bar->value();
            // The deeper in the edge, the faster: in a viewport 400 high, a finger at 10 or at 390
            // is 38 deep and scrolls 8 pixels a step.
            bar->setValue(before + (above > 0 ? -1 : 1) * (2 + depth / 6));
            if (bar->value() != before)
                continueMoving();
        }
    });
}

void TableGestures::continueMoving() {
    if (!m_cell)
        return;
    const IndexPath from = m_cell->indexPath();
    auto *bar = m_table->verticalScrollBar();
    const IndexPath under = m_table->rowAtContent(m_last.y() + bar->value());
    // Below the last row the earlier target stays. It also stays if the delegate names a row that
    // the table doesn't have.
    IndexPath target = under.isValid() ? under : m_target;
    if (const auto delegate = m_table->delegate())
        target = delegate->targetForMove(m_table, from, target);
    if (m_table->contains(target))
        m_target = target;
    m_table->layOutCells();
}

void TableGestures::endMoving(bool isDone) {
    m_travel.invalidate();
    m_mode = Mode::None;
    // Mode and cell are cleared before the table moves the row, so displacement() shifts nothing
    // in the layouts that follow.
    const QPointer cell = std::exchange(m_cell, nullptr);
    if (!cell)
        return;
    cell->setHighlighted(false);
    const IndexPath from = cell->indexPath();
    if (isDone)
        m_table->moveByUser(from, m_target, false);
    m_table->layOutCells();
}

QPoint TableGestures::displacement(const IndexPath &path) const {
    if (!m_cell)
        return {};
    const IndexPath from = m_cell->indexPath();
    if (m_swipe > 0 && path == from)
        return {m_table->layoutDirection() == Qt::RightToLeft ? m_swipe : -m_swipe, 0};
    if (m_mode != Mode::Moving)
        return {};
    // What the list has scrolled is added to the finger's way, which keeps the row under the
    // finger: 30 down by hand and 50 by scrolling make 80.
    if (path == from)
        return {0, m_last.y() - m_start.y() + m_table->verticalScrollBar()->value() - m_scrollStart};
    const int height = m_cell->height();
    // The rows between close the gap by the height of the moved one. From row 2 to 5, rows 3 to 5
    // go up; from 2 to 0, rows 0 and 1 go down.
    if (from < path && path <= m_target)
        return {0, -height};
    if (m_target <= path && path < from)
        return {0, height};
    return {};
}
