/*
 * Shows a scrolling list of sections with cells for the rows in view and a few that are held or
 * animated. Data comes in through load(), which measures each section; arrange() stacks the
 * sections into offsets and a content height, and layOutCells() retires cells that are out of
 * sight and shows rows that have come into it. Retired cells wait in m_free under their identifier
 * until the source dequeues them. m_cells and each cell's m_path must agree, m_isStale marks
 * measurements to be taken again, and m_isLayingOut keeps a layout from starting inside another.
 */
#include "Platform/Interface/TableView.h"

#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/Control.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Fade.h"
#include "Platform/Interface/ScrollIndicator.h"
#include "Platform/Interface/TableGestures.h"
#include "Platform/Interface/TextScale.h"
#include "Platform/Kernel/Object.h"

#include <QApplication>
#include <QScopedValueRollback>
#include <QScrollBar>

#include <algorithm>
#include <cmath>

namespace {
constexpr int TitleHeight = 42, CardGap = 16, PlainTitleHeight = 32;

} // namespace

int TableViewDelegate::heightForRow(TableView *table, const IndexPath &) {
    return table->rowHeight();
}

TableView::TableView(Style style, QWidget *parent)
    : QAbstractScrollArea(parent)
    , m_style(style) {
    Accessibility::install();
    setFrameShape(QFrame::NoFrame);
    setFocusPolicy(Qt::StrongFocus);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    viewport()->setBackgroundRole(style == Style::Grouped ? QPalette::Window : QPalette::Base);
    viewport()->setAutoFillBackground(true);
    setAcceptDrops(true);
    m_gestures = std::make_unique<TableGestures>(this);
    m_indicator = new ScrollIndicator(this);
    connect(qApp, &QApplication::focusChanged, this, [this](QWidget *, QWidget *now) { focusMoved(now); });
}

TableView::~TableView() {
    // Animation steps reach into the table, so they stop before it comes apart.
    m_rowAnimation.stop();
    m_scrollAnimation.stop();
    // Qt itself would cut this connection only in the QObject destructor. Until then, a child
    // losing the focus as it is deleted would call focusMoved() on a table whose members are gone.
    disconnect(qApp, nullptr, this, nullptr);
    // Cells look for their table while they go.
    const auto cells = viewport()->findChildren<QWidget *>(QString(), Qt::FindDirectChildrenOnly);
    // Goes through the viewport's children and not m_cells, so that cells waiting for reuse are
    // let go too.
    for (QWidget *child : cells) {
        if (auto *cell = dynamic_cast<TableViewCell *>(child))
            cell->m_table = nullptr;
    }
}

// The table doesn't keep its source alive; each use locks the pointer and copes with none. While
// the table is hidden, the change just marks the rows as stale.
void TableView::setDataSource(std::weak_ptr<TableViewDataSource> source) {
    m_source = std::move(source);
    m_isStale = true;
    if (isVisible())
        reloadData();
}

void TableView::setDelegate(std::weak_ptr<TableViewDelegate> delegate) {
    m_delegate = std::move(delegate);
    m_isStale = true;
    if (isVisible())
        reloadData();
}

int TableView::rowHeight() const {
    // A height of 0 or less stands for the theme's own.
    return m_rowHeight > 0 ? Theme::heightFor(m_rowHeight, m_rowTexts) : Theme::rowHeight();
}

void TableView::setRowHeight(int height, int texts) {
    m_rowHeight = height;
    m_rowTexts = texts;
    // Stale rows are measured with the new height anyway, once load() runs.
    if (!m_isStale)
        reloadData();
}

void TableView::setFooterView(QWidget *view) {
    // The table owns the view and deletes the one it replaces. The same view again is just
    // arranged anew, which suits one whose height has changed; null takes the view away.
    if (m_footerView && m_footerView != view) {
        m_footerView->hide();
        m_footerView->deleteLater();
    }
    m_footerView = view;
    if (view) {
        view->setParent(viewport());
        view->show();
    }
    arrange();
}

void TableView::setBottomInset(int inset) {
    // The last row ends above the fade.
    m_bottomInset = inset > 0 ? inset + Fade::Height : 0;
    // Made when first needed and then kept: with an inset of 0, arrange() gives it no height.
    if (inset > 0 && !m_fade) {
        const bool isGrouped = m_style == Style::Grouped;
        m_fade = new Fade(this, isGrouped ? Theme::Color::SecondaryBackground : Theme::Color::Background);
        m_fade->show();
    }
    arrange();
}

// Cells

TableViewCell *TableView::dequeueCell(const QString &identifier) {
    auto &free = m_free[identifier];
    if (free.isEmpty())
        return nullptr;
    // After a reload, each row has its cell again: screen readers know it as the row that it was.
    const auto former = std::ranges::find(free, m_shownNext, &TableViewCell::m_formerPath);
    // If no cell showed this row before, the one freed last is taken. The list isn't empty here,
    // so that index exists.
    auto *cell = free.takeAt(former == free.end() ? free.size() - 1 : former - free.begin());
    cell->prepareForReuse();
    return cell;
}

// The viewport becomes the parent and so deletes the cell in the end. The cell stays hidden until
// showRow() has placed it.
void TableView::adopt(TableViewCell *cell, const QString &identifier) {
    cell->m_identifier = identifier;
    cell->hide();
    cell->setParent(viewport());
    cell->m_table = this;
}

void TableView::forget(TableViewCell *cell) {
    // Another cell may have taken over the path, and its entry must stay.
    if (const auto shown = m_cells.find(cell->m_path); shown != m_cells.end() && shown->second == cell)
        m_cells.erase(shown);
    m_free[cell->m_identifier].removeAll(cell);
    m_offsets.remove(cell);
}

// If the source names no element, the path stands in for it. What is remembered of such a row,
// like its selection, then belongs to the place and not to the content.
QVariant TableView::elementOf(const IndexPath &path) const {
    const auto source = m_source.lock();
    const QVariant element = source ? source->elementForRow(const_cast<TableView *>(this), path) : QVariant();
    return element.isValid() ? element : QVariant::fromValue(path);
}

// Tries the former place first, as the search through all rows asks the source for each one. Of
// equal elements the first is found; an invalid path means that the row has gone.
IndexPath TableView::rowOf(const QVariant &element, const IndexPath &before) const {
    if (contains(before) && elementOf(before) == element)
        return before;
    for (int section = 0; section < numberOfSections(); ++section) {
        for (int row = 0; row < numberOfRows(section); ++row) {
            if (elementOf({section, row}) == element)
                return {section, row};
        }
    }
    return {};
}

// A held cell keeps its row even out of sight, since reusing it would pull it from under a
// gesture, the keyboard or a control being pressed.
bool TableView::isHeld(const TableViewCell *cell) const {
    if (cell->isKept() || m_gestures->holds(cell))
        return true;
    const QWidget *focused = QApplication::focusWidget(), *tracked = Control::tracked();
    return (focused && cell->isAncestorOf(focused)) || (tracked && cell->isAncestorOf(tracked));
}

// Takes the cell from its row without hiding it. layOutCells() hides what is still free at its
// end, so a cell that is reused in the same pass doesn't vanish in between.
void TableView::retire(TableViewCell *cell) {
    const bool wasHeld = isHeld(cell);
    const IndexPath path = std::exchange(cell->m_path, {});
    // Lets dequeueCell() give the same cell back to the same row.
    cell->m_formerPath = path;
    cell->m_element = {};
    if (const auto shown = m_cells.find(path); shown != m_cells.end() && shown->second == cell)
        m_cells.erase(shown);
    m_offsets.remove(cell);
    cell->m_needsReload = false;
    if (const auto delegate = m_delegate.lock())
        delegate->didEndDisplayingCell(this, cell, path);
    // What is being edited in it mustn't turn up in another row.
    if (wasHeld || cell->m_identifier.isEmpty())
        m_leaving << cell;
    else
        m_free[cell->m_identifier] << cell;
}

// Writes the cell's state first and lays it out last, through setEditing() or layOut(). The
// element must be set before the selection is looked up by it.
void TableView::configure(TableViewCell *cell, const IndexPath &path) {
    const auto source = m_source.lock();
    const auto delegate = m_delegate.lock();
    cell->m_path = path;
    cell->m_element = elementOf(path);
    cell->m_isFirst = path.row == 0;
    cell->m_isLast = path.row == numberOfRows(path.section) - 1;
    cell->m_isCurrent = m_showsCurrent && path == m_current && hasFocus();
    cell->m_isHighlighted = path == m_highlighted;
    // A row is editable only while the table is being edited and the source agrees. Without a
    // delegate, such a row offers deletion.
    const bool canEdit = m_isEditing && source && source->canEditRow(this, path);
    cell->m_editingStyle = !canEdit   ? EditingStyle::None
                           : delegate ? delegate->editingStyleForRow(this, path)
                                      : EditingStyle::Delete;
    cell->m_indents = !delegate || delegate->shouldIndentWhileEditing(this, path);
    cell->m_canMove = m_isEditing && source && source->canMoveRow(this, path);
    if (const bool isSelected = m_selected.contains(cell->m_element); isSelected != cell->isSelected())
        cell->setSelected(isSelected, false);
    if (m_isEditing != cell->isEditing())
        cell->setEditing(m_isEditing, false);
    else
        cell->layOut();
}

void TableView::placeCell(TableViewCell *cell) {
    QRect place = rectForRow(cell->m_path);
    // Adds up the pull of the user's hand and the cell's own offset; the overhang then widens the
    // result beyond the row.
    place.translate(m_gestures->displacement(cell->m_path) + QPoint(0, m_offsets.value(cell)));
    place += cell->m_overhang;
    if (cell->geometry() != place)
        cell->setGeometry(place);
    // While the list is thrown, presses go through to the table, so that the next one stops the
    // list and doesn't reach a control in a cell.
    cell->setAttribute(Qt::WA_TransparentForMouseEvents, m_gestures->isThrown());
}

void TableView::showRow(const IndexPath &path) {
    const auto source = m_source.lock();
    if (!source)
        return;
    // Tells dequeueCell(), which the source calls from cellForRow(), which row the cell is for.
    m_shownNext = path;
    TableViewCell *cell = source->cellForRow(this, path);
    if (!cell)
        cell = dequeue(u"TableView"_s);
    m_shownNext = {};
    if (cell->m_table != this)
        adopt(cell, cell->m_identifier);
    else if (cell->m_path.isValid())
        m_cells.erase(cell->m_path); // Its source shows it for another row now.
    // The cell is entered, configured and placed before the delegate hears of it, and shown last,
    // so it doesn't appear in its former place or state.
    m_cells[path] = cell;
    configure(cell, path);
    placeCell(cell);
    if (const auto delegate = m_delegate.lock())
        delegate->willDisplayCell(this, cell, path);
    cell->show();
}

void TableView::load() {
    // The flag is cleared before the source is asked, so a source that asks for the content height
    // meanwhile doesn't start a second load.
    if (!std::exchange(m_isStale, false))
        return;
    const auto source = m_source.lock();
    m_sections.clear();
    if (!source)
        return;
    // All sections exist before the first is measured, because numberOfSections() and
    // numberOfRows() read this list. A negative count is taken as none.
    m_sections.resize(size_t(std::max(0, source->numberOfSections(this))));
    for (int i = 0; i < numberOfSections(); ++i)
        measure(m_sections[size_t(i)], i);
    arrange();
}

void TableView::measure(Section &section, int index) {
    const auto source = m_source.lock();
    const auto delegate = m_delegate.lock();
    const int count = source ? std::max(0, source->numberOfRows(this, index)) : 0;
    // Each row is measured, seen or not, as the places of later rows depend on it. The common
    // height stands where there is no delegate.
    section.heights.assign(size_t(count), rowHeight());
    for (int row = 0; delegate && row < count; ++row)
        section.heights[size_t(row)] = delegate->heightForRow(this, {index, row});
    measureTitles(section, index);
}

void TableView::measureTitles(Section &section, int index) {
    const auto source = m_source.lock();
    const auto delegate = m_delegate.lock();
    section.header = source ? source->titleForHeader(this, index) : QString();
    section.footer = source ? source->titleForFooter(this, index) : QString();
    section.headerView = delegate ? delegate->viewForHeader(this, index) : nullptr;
    section.footerView = delegate ? delegate->viewForFooter(this, index) : nullptr;
}

int TableView::rowsWidth() const {
    const int all = viewport()->width();
    // Grouped rows keep a margin on both sides and stop growing at a readable width; rowsLeft()
    // then centres them.
    return m_style == Style::Plain ? all : std::min(Theme::ReadableWidth, all - 2 * Theme::OuterMargin);
}

int TableView::rowsLeft() const {
    return (viewport()->width() - rowsWidth()) / 2;
}

void TableView::arrange() {
    const bool isGrouped = m_style == Style::Grouped;
    const auto heightOf = [&](QWidget *view) {
        if (!view)
            return 0;
        return view->hasHeightForWidth() ? view->heightForWidth(rowsWidth()) : view->sizeHint().height();
    };
    int top = 0;
    for (Section &section : m_sections) {
        section.top = top;
        // One entry more than there are rows; the last is the height of all rows together. Heights
        // of 44, 60 and 44 give 0, 44, 104 and 148.
        section.tops.resize(section.heights.size() + 1);
        int row = 0;
        for (size_t i = 0; i < section.heights.size(); ++i) {
            section.tops[i] = row;
            row += section.heights[i];
        }
        section.tops.back() = row;
        // A view goes before a title. Without either, a grouped section gets a gap, but only if it
        // has rows.
        if (section.headerView)
            section.headerHeight = heightOf(section.headerView);
        else if (section.header.isEmpty())
            section.headerHeight = isGrouped && row > 0 ? CardGap : 0;
        else
            section.headerHeight =
                (isGrouped ? TitleHeight : PlainTitleHeight) + furtherLinesHeight(section.header);
        section.footerHeight = 0;
        if (section.footerView) {
            section.footerHeight = heightOf(section.footerView);
        } else if (!section.footer.isEmpty()) {
            const QFontMetrics metrics(Theme::font(Theme::TextStyle::Footnote));
            // The height of 10000 is just ample room, so that the width alone decides where the
            // text wraps.
            const QRect room(0, 0, rowsWidth() - 2 * Theme::CardMargin, 10000);
            section.footerHeight = metrics.boundingRect(room, Qt::TextWordWrap, section.footer).height() + 9;
        }
        top = section.bottom();
    }
    const int height = top + heightOf(m_footerView) + (isGrouped ? CardGap : 0) + m_bottomInset;
    // Told when the height has changed, and posted, so the handler runs outside this layout and
    // may safely change the table's size.
    if (std::exchange(m_contentHeight, height) != height && m_contentHeightHandler)
        MainLoop::shared().post([self = QPointer(this)] {
            if (self)
                self->m_contentHeightHandler();
        });
    // Comes before the cells are laid out, since a smaller range can pull back the scroll value
    // that they are placed by.
    setScrollRange();
    if (m_fade) {
        m_fade->setGeometry(0, this->height() - m_bottomInset, width(), m_bottomInset);
    }
    layOutCells();
}

void TableView::setScrollRange() {
    // A new range can move the value and so call scrollContentsBy(). The flag keeps that from
    // counting as scrolling by the user.
    const QScopedValueRollback scrolling(m_scrollsItself, true);
    // Content of 900 in a viewport of 600 scrolls up to 300; shorter content doesn't scroll.
    verticalScrollBar()->setRange(0, std::max(0, m_contentHeight - viewport()->height()));
    verticalScrollBar()->setPageStep(viewport()->height());
    verticalScrollBar()->setSingleStep(rowHeight() / 2);
}

int TableView::contentHeight() const {
    // Asking for the height, even through sizeHint(), measures stale rows first.
    const_cast<TableView *>(this)->load();
    return m_contentHeight;
}

QSize TableView::sizeHint() const {
    return {380, std::clamp(contentHeight(), 100, 640)};
}

int TableView::numberOfRows(int section) const {
    // A section out of range has no rows, which lets contains() take any path.
    return section >= 0 && section < numberOfSections() ? int(m_sections[size_t(section)].heights.size()) : 0;
}

bool TableView::contains(const IndexPath &path) const {
    return path.isValid() && path.row < numberOfRows(path.section);
}

TableViewCell *TableView::cellForRow(const IndexPath &path) const {
    const auto found = m_cells.find(path);
    return found == m_cells.end() ? nullptr : found->second;
}

// Counted from the top of the content, whatever is scrolled; rectForRow() gives the same in the
// viewport. A path that isn't in the table gives an empty rectangle.
QRect TableView::contentRectForRow(const IndexPath &path) const {
    if (!contains(path))
        return {};
    const Section &section = m_sections[size_t(path.section)];
    return {rowsLeft(), section.rowsTop() + section.tops[size_t(path.row)], rowsWidth(),
        section.heights[size_t(path.row)]};
}

QRect TableView::rectForRow(const IndexPath &path) const {
    return contentRectForRow(path).translated(0, -verticalScrollBar()->value());
}

// The row at that height, or the next one below.
IndexPath TableView::rowAtContent(int y) const {
    for (int i = 0; i < numberOfSections(); ++i) {
        const Section &section = m_sections[size_t(i)];
        if (section.heights.empty() || y >= section.rowsTop() + section.tops.back())
            continue;
        // Finds the first top beyond the height; the row before it is the one. With tops of 0, 44,
        // 104 and 148, 50 finds 104 and so row 1. A height in the section's header comes out as -1
        // and is raised to the first row.
        const auto after = std::upper_bound(section.tops.begin(), section.tops.end(), y - section.rowsTop());
        return {i, std::max(0, int(after - section.tops.begin()) - 1)};
    }
    return {};
}

IndexPath TableView::indexPathAt(const QPoint &point) const {
    const IndexPath path = rowAtContent(point.y() + verticalScrollBar()->value());
    // rowAtContent() also answers for titles and gaps, and knows nothing of the sides, so the
    // point is checked against the row itself.
    return rectForRow(path).contains(point) ? path : IndexPath();
}

IndexPaths TableView::visibleRows() const {
    IndexPaths rows;
    for (const auto &[path, cell] : m_cells) {
        // Held and animated cells can be in m_cells though their rows are out of sight.
        if (rectForRow(path).intersects(viewport()->rect()))
            rows << path;
    }
    return rows;
}

void TableView::layOutCells() {
    if (m_isLayingOut || !isVisible())
        return;
    m_isLayingOut = true;
    const int top = verticalScrollBar()->value(), bottom = top + viewport()->height();
    // A copy, because retire() takes entries out of m_cells during the loop.
    const auto shown = m_cells;
    for (const auto &[path, cell] : shown) {
        const QRect place = contentRectForRow(path);
        const bool isNear = place.bottom() >= top && place.top() < bottom;
        // A held cell stays whatever happens. Others go when they are out of sight, unless an
        // offset still moves them, or when their content is to be fetched again; the loop below
        // then shows such a row anew.
        if (!isHeld(cell) && ((!isNear && !m_offsets.contains(cell)) || cell->m_needsReload)) {
            retire(cell);
            // Screen readers say nothing of the row that the keyboard goes to if it has the same cell.
            if (!isNear && cell->m_isCurrent && m_free[cell->m_identifier].removeOne(cell))
                m_leaving << cell;
        } else {
            placeCell(cell);
        }
    }
    // Starts at the first row in view and steps over empty sections. Behind the last section
    // contains() fails, which ends the loop.
    for (IndexPath path = rowAtContent(top); contains(path);) {
        if (contentRectForRow(path).top() >= bottom)
            break;
        if (!m_cells.contains(path))
            showRow(path);
        if (++path.row >= numberOfRows(path.section)) {
            path.row = 0;
            do {
                ++path.section;
            } while (path.section < numberOfSections() && numberOfRows(path.section) == 0);
        }
    }
    // Hidden only now, when the rows in view have taken the cells they need.
    for (const auto &free : std::as_const(m_free)) {
        for (TableViewCell *cell : free)
            cell->hide();
    }
    placeTitles();
    m_isLayingOut = false;
    hideLeavingCells();
}

void TableView::hideLeavingCells() {
    // The list is emptied first, because setFocus() calls focusMoved() at once and cells retired
    // from there belong to the next round.
    for (const auto &cell : std::exchange(m_leaving, {})) {
        // A cell that has a path again is showing a row and must stay.
        if (!cell || cell->m_path.isValid())
            continue;
        // The keyboard stays in the list.
        if (const QWidget *focused = QApplication::focusWidget(); focused && cell->isAncestorOf(focused))
            setFocus(Qt::OtherFocusReason);
        // Asked again, since the cell may have gone while the focus moved.
        if (!cell)
            continue;
        cell->hide();
        if (!cell->m_identifier.isEmpty())
            m_free[cell->m_identifier] << cell;
    }
}

void TableView::placeTitles() {
    const int offset = verticalScrollBar()->value();
    if (m_footerView) {
        const int height = m_footerView->hasHeightForWidth() ? m_footerView->heightForWidth(rowsWidth())
                                                             : m_footerView->sizeHint().height();
        m_footerView->setGeometry(
            rowsLeft(), (m_sections.empty() ? 0 : m_sections.back().bottom()) - offset, rowsWidth(), height);
    }
    for (const Section &section : m_sections) {
        const auto place = [&](QWidget *view, int y, int height) {
            if (!view)
                return;
            // The delegate may hand over a view with any parent; it moves into the viewport the
            // first time it is placed.
            if (view->parentWidget() != viewport())
                view->setParent(viewport());
            view->setGeometry(rowsLeft(), y - offset, rowsWidth(), height);
            view->show();
        };
        place(section.headerView, section.top, section.headerHeight);
        place(section.footerView, section.rowsTop() + section.tops.back(), section.footerHeight);
    }
}

void TableView::scrollToRow(const IndexPath &path, Scroll scroll, bool animated) {
    load();
    if (!contains(path) || scroll == Scroll::None)
        return;
    const QRect row = contentRectForRow(path);
    // Rows behind the fade at the bottom don't count as visible.
    const int height = viewport()->height() - m_bottomInset;
    const int start = verticalScrollBar()->value();
    int end = start;
    switch (scroll) {
    case Scroll::None:
    case Scroll::Nearest:
        // For the very first row the list goes to 0, so that the header above it shows as well.
        // Downwards it goes just as far as needed: with 400 visible from 0, a row from 600 to 660
        // scrolls to 260.
        if (row.top() < start)
            end = path == IndexPath{0, 0} ? 0 : row.top();
        else if (row.bottom() + 1 > start + height)
            // Of a row that is too high, its beginning is shown.
            end = std::min(row.top(), row.bottom() + 1 - height);
        break;
    case Scroll::Top:
        end = row.top();
        break;
    case Scroll::Middle:
        end = row.center().y() - height / 2;
        break;
    case Scroll::Bottom:
        end = row.bottom() + 1 - height;
        break;
    }
    m_scrollAnimation =
        Animation::start(animated && isVisible() ? Theme::RowDuration : 0, [this, start, end](double way) {
            // Set in each step, as the animation outlives this call. Without it,
            // scrollContentsBy() would take the step for the user's and stop the animation.
            const QScopedValueRollback scrolling(m_scrollsItself, true);
            verticalScrollBar()->setValue(start + int(std::lround((end - start) * way)));
        });
}

void TableView::scrollContentsBy(int, int dy) {
    // Moves the child widgets along with the picture; layOutCells() then has to deal just with
    // rows that come and go, and with cells that are displaced.
    viewport()->scroll(0, dy);
    m_gestures->forgetHover();
    layOutCells();
    const auto delegate = m_delegate.lock();
    if (delegate)
        delegate->didScroll(this);
    if (m_scrollsItself)
        return;
    // The user's own scrolling wins over a running scrollToRow().
    m_scrollAnimation.stop();
    if (delegate)
        delegate->didScrollByUser(this);
}

int TableView::furtherLinesHeight(const QString &header) const {
    const QFontMetrics metrics(headerFont());
    const int margin = m_style == Style::Grouped ? Theme::CardMargin : Theme::OuterMargin;
    const QRect room(0, 0, rowsWidth() - 2 * margin, 10000);
    // What a wrapped title needs beyond its first line, which the title height already covers: 60
    // measured at a line spacing of 20 gives 39, and a single line gives 0.
    return std::max(
        0, metrics.boundingRect(room, Qt::TextWordWrap, header).height() - metrics.lineSpacing() - 1);
}

void TableView::updateCells() {
    // Goes through a copy, as source and delegate are called on the way and could change m_cells.
    for (const auto &[path, cell] : std::map(m_cells))
        configure(cell, path);
}

// Borrows a cell for a row out of sight, reads its name and retires it. The answer is empty for a
// row that has a cell, and during a layout.
QString TableView::nameOfHiddenRow(const IndexPath &path) {
    if (!contains(path) || m_cells.contains(path) || m_isLayingOut)
        return {};
    // Keeps layOutCells() from running while the cell is borrowed, which would retire it as out of
    // sight.
    const bool wasLayingOut = std::exchange(m_isLayingOut, true);
    showRow(path);
    m_isLayingOut = wasLayingOut;
    auto *cell = cellForRow(path);
    const QString name = cell ? cell->accessibleName() : QString();
    if (cell) {
        retire(cell);
        // No layout follows that would hide it.
        cell->hide();
    }
    return name;
}
