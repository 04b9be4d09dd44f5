#include "Platform/Interface/TableView.h"

#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/Control.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Icon.h"
#include "Platform/Interface/InterfaceText.h"
#include "Platform/Kernel/Object.h"

#include <QApplication>
#include <QContextMenuEvent>
#include <QKeyEvent>
#include <QLabel>
#include <QMenu>
#include <QMouseEvent>
#include <QScrollBar>
#include <QStyle>

#include <algorithm>
#include <cmath>

namespace {
constexpr int TitleHeight = 42, CardGap = 16, PlainTitleHeight = 32;

/// Where a row ends up when those in `removed` go and those in `incoming` come. Both are sorted.
int shifted(int place, const std::vector<int> &removed, const std::vector<int> &incoming) {
    const auto found = std::lower_bound(removed.begin(), removed.end(), place);
    if (found != removed.end() && *found == place)
        return -1;
    place -= int(found - removed.begin());
    for (int other : incoming) {
        if (other > place)
            break;
        ++place;
    }
    return place;
}

void sortUnique(std::vector<int> &places) {
    std::sort(places.begin(), places.end());
    places.erase(std::unique(places.begin(), places.end()), places.end());
}
} // namespace

int TableViewDelegate::heightForRow(TableView *table, const IndexPath &) {
    return table->rowHeight();
}

/// Where the rows of before an update are after it.
class TableView::RowMap {
public:
    explicit RowMap(const Updates &updates)
        : m_removedSections(updates.deletedSections.begin(), updates.deletedSections.end())
        , m_newSections(updates.insertedSections.begin(), updates.insertedSections.end()) {
        sortUnique(m_removedSections);
        sortUnique(m_newSections);
        for (const IndexPath &path : updates.deleted)
            m_removed[path.section].push_back(path.row);
        for (const IndexPath &path : updates.inserted)
            m_incoming[path.section].push_back(path.row);
        for (const auto &[from, to] : updates.moved) {
            m_removed[from.section].push_back(from.row);
            m_incoming[to.section].push_back(to.row);
            m_moves[from] = to;
        }
        for (auto *rows : {&m_removed, &m_incoming}) {
            for (auto &[section, places] : *rows)
                sortUnique(places);
        }
    }

    int section(int before) const { return shifted(before, m_removedSections, m_newSections); }
    const std::vector<int> &newSections() const { return m_newSections; }
    qsizetype sectionChange() const {
        return qsizetype(m_newSections.size()) - qsizetype(m_removedSections.size());
    }
    const std::vector<int> &removed(int sectionBefore) const { return rowsOf(m_removed, sectionBefore); }
    const std::vector<int> &incoming(int sectionAfter) const { return rowsOf(m_incoming, sectionAfter); }

    IndexPath operator()(const IndexPath &before) const {
        if (const auto move = m_moves.constFind(before); move != m_moves.constEnd())
            return *move;
        const int after = section(before.section);
        const int row = after < 0 ? -1 : shifted(before.row, removed(before.section), incoming(after));
        return row < 0 ? IndexPath() : IndexPath{after, row};
    }

private:
    using Rows = std::map<int, std::vector<int>>;
    static const std::vector<int> &rowsOf(const Rows &rows, int section) {
        static const std::vector<int> none;
        const auto found = rows.find(section);
        return found == rows.end() ? none : found->second;
    }

    std::vector<int> m_removedSections, m_newSections;
    Rows m_removed, m_incoming;
    QHash<IndexPath, IndexPath> m_moves;
};

size_t TableView::ElementHash::operator()(const QVariant &element) const {
    if (element.metaType() == QMetaType::fromType<ObjectPointer>())
        return qHash(quintptr(element.value<ObjectPointer>().get()));
    if (element.metaType() == QMetaType::fromType<IndexPath>())
        return qHash(element.value<IndexPath>());
    return qHash(element.toString());
}

TableView::TableView(Style style, QWidget *parent)
    : QAbstractScrollArea(parent)
    , m_style(style) {
    Accessibility::install();
    setFrameShape(QFrame::NoFrame);
    setFocusPolicy(Qt::StrongFocus);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    viewport()->setBackgroundRole(style == Style::Grouped ? QPalette::Window : QPalette::Base);
    viewport()->setAutoFillBackground(true);
}

TableView::~TableView() {
    m_rowAnimation.stop();
    m_scrollAnimation.stop();
    // Cells look for their table while they go.
    const auto cells = viewport()->findChildren<QWidget *>(QString(), Qt::FindDirectChildrenOnly);
    for (QWidget *child : cells) {
        if (auto *cell = dynamic_cast<TableViewCell *>(child))
            cell->m_table = nullptr;
    }
}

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
    return m_rowHeight > 0 ? m_rowHeight : Theme::rowHeight();
}

void TableView::setRowHeight(int height) {
    m_rowHeight = height;
    if (!m_isStale)
        reloadData();
}

void TableView::setHeaderView(QWidget *view) {
    if (m_headerView && m_headerView != view)
        m_headerView->deleteLater();
    m_headerView = view;
    if (view) {
        view->setParent(viewport());
        view->show();
    }
    arrange();
}

void TableView::setFooterView(QWidget *view) {
    if (m_footerView && m_footerView != view)
        m_footerView->deleteLater();
    m_footerView = view;
    if (view) {
        view->setParent(viewport());
        view->show();
    }
    arrange();
}

void TableView::setBottomInset(int inset) {
    m_bottomInset = inset;
    arrange();
}

// Cells

TableViewCell *TableView::dequeueCell(const QString &identifier) {
    auto &free = m_free[identifier];
    if (free.isEmpty())
        return nullptr;
    auto *cell = free.takeLast();
    cell->prepareForReuse();
    return cell;
}

void TableView::adopt(TableViewCell *cell, const QString &identifier) {
    cell->m_identifier = identifier;
    cell->hide();
    cell->setParent(viewport());
    cell->m_table = this;
}

void TableView::forget(TableViewCell *cell) {
    if (const auto shown = m_cells.find(cell->m_path); shown != m_cells.end() && shown->second == cell)
        m_cells.erase(shown);
    m_free[cell->m_identifier].removeAll(cell);
    m_offsets.remove(cell);
}

QVariant TableView::elementOf(const IndexPath &path) const {
    const auto source = m_source.lock();
    const QVariant element = source ? source->elementForRow(const_cast<TableView *>(this), path) : QVariant();
    return element.isValid() ? element : QVariant::fromValue(path);
}

bool TableView::isHeld(const TableViewCell *cell) const {
    if (cell->isKept())
        return true;
    const QWidget *focused = QApplication::focusWidget(), *tracked = Control::tracked();
    return (focused && cell->isAncestorOf(focused)) || (tracked && cell->isAncestorOf(tracked));
}

void TableView::retire(TableViewCell *cell) {
    const IndexPath path = std::exchange(cell->m_path, {});
    if (const auto shown = m_cells.find(path); shown != m_cells.end() && shown->second == cell)
        m_cells.erase(shown);
    m_offsets.remove(cell);
    if (const auto delegate = m_delegate.lock())
        delegate->didEndDisplayingCell(this, cell, path);
    if (!cell->m_identifier.isEmpty())
        m_free[cell->m_identifier] << cell;
}

void TableView::configure(TableViewCell *cell, const IndexPath &path) {
    const auto source = m_source.lock();
    const auto delegate = m_delegate.lock();
    cell->m_path = path;
    cell->m_element = elementOf(path);
    cell->m_isFirst = path.row == 0;
    cell->m_isLast = path.row == numberOfRows(path.section) - 1;
    cell->m_isCurrent = m_showsCurrent && path == m_current && hasFocus();
    cell->m_isHighlighted = path == m_highlighted;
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
    place.translate(0, m_offsets.value(cell));
    if (cell->geometry() != place)
        cell->setGeometry(place);
}

void TableView::show(const IndexPath &path) {
    const auto source = m_source.lock();
    if (!source)
        return;
    TableViewCell *cell = source->cellForRow(this, path);
    if (!cell)
        cell = dequeue(QStringLiteral("TableView"));
    if (cell->m_table != this)
        adopt(cell, cell->m_identifier);
    else if (cell->m_path.isValid())
        m_cells.erase(cell->m_path); // Its source shows it for another row now.
    m_cells[path] = cell;
    configure(cell, path);
    placeCell(cell);
    if (const auto delegate = m_delegate.lock())
        delegate->willDisplayCell(this, cell, path);
    cell->show();
}

void TableView::load() {
    if (!std::exchange(m_isStale, false))
        return;
    const auto source = m_source.lock();
    m_sections.clear();
    if (!source)
        return;
    m_sections.resize(size_t(std::max(0, source->numberOfSections(this))));
    for (int i = 0; i < numberOfSections(); ++i)
        measure(m_sections[size_t(i)], i);
    arrange();
}

void TableView::measure(Section &section, int index) {
    const auto source = m_source.lock();
    const auto delegate = m_delegate.lock();
    const int count = source ? std::max(0, source->numberOfRows(this, index)) : 0;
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

int TableView::width() const {
    const int all = viewport()->width();
    return m_style == Style::Plain ? all : std::min(Theme::ReadableWidth, all - 2 * Theme::OuterMargin);
}

int TableView::left() const {
    return (viewport()->width() - width()) / 2;
}

void TableView::arrange() {
    const bool isGrouped = m_style == Style::Grouped;
    const auto heightOf = [&](QWidget *view) {
        if (!view)
            return 0;
        return view->hasHeightForWidth() ? view->heightForWidth(width()) : view->sizeHint().height();
    };
    int top = heightOf(m_headerView);
    for (Section &section : m_sections) {
        section.top = top;
        section.tops.resize(section.heights.size() + 1);
        int row = 0;
        for (size_t i = 0; i < section.heights.size(); ++i) {
            section.tops[i] = row;
            row += section.heights[i];
        }
        section.tops.back() = row;
        if (section.headerView)
            section.headerHeight = heightOf(section.headerView);
        else if (section.header.isEmpty())
            section.headerHeight = isGrouped && row > 0 ? CardGap : 0;
        else
            section.headerHeight = isGrouped ? TitleHeight : PlainTitleHeight;
        section.footerHeight = 0;
        if (section.footerView) {
            section.footerHeight = heightOf(section.footerView);
        } else if (!section.footer.isEmpty()) {
            const QFontMetrics metrics(Theme::font(Theme::TextStyle::Footnote));
            const QRect room(0, 0, width() - 2 * Theme::CardMargin, 10000);
            section.footerHeight = metrics.boundingRect(room, Qt::TextWordWrap, section.footer).height() + 9;
        }
        top = section.bottom();
    }
    m_contentHeight = top + heightOf(m_footerView) + (isGrouped ? CardGap : 0) + m_bottomInset;
    setScrollRange();
    layOutCells();
}

void TableView::setScrollRange() {
    verticalScrollBar()->setRange(0, std::max(0, m_contentHeight - viewport()->height()));
    verticalScrollBar()->setPageStep(viewport()->height());
    verticalScrollBar()->setSingleStep(rowHeight() / 2);
}

int TableView::contentHeight() const {
    const_cast<TableView *>(this)->load();
    return m_contentHeight;
}

QSize TableView::sizeHint() const {
    return {380, std::clamp(contentHeight(), 100, 640)};
}

int TableView::numberOfRows(int section) const {
    return section >= 0 && section < numberOfSections() ? int(m_sections[size_t(section)].heights.size()) : 0;
}

bool TableView::contains(const IndexPath &path) const {
    return path.isValid() && path.row < numberOfRows(path.section);
}

TableViewCell *TableView::cellForRow(const IndexPath &path) const {
    const auto found = m_cells.find(path);
    return found == m_cells.end() ? nullptr : found->second;
}

QRect TableView::contentRectForRow(const IndexPath &path) const {
    if (!contains(path))
        return {};
    const Section &section = m_sections[size_t(path.section)];
    return {left(), section.rowsTop() + section.tops[size_t(path.row)], width(),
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
        const auto after = std::upper_bound(section.tops.begin(), section.tops.end(), y - section.rowsTop());
        return {i, std::max(0, int(after - section.tops.begin()) - 1)};
    }
    return {};
}

IndexPath TableView::indexPathAt(const QPoint &point) const {
    const IndexPath path = rowAtContent(point.y() + verticalScrollBar()->value());
    return rectForRow(path).contains(point) ? path : IndexPath();
}

IndexPaths TableView::visibleRows() const {
    IndexPaths rows;
    for (const auto &[path, cell] : m_cells) {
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
    const auto shown = m_cells;
    for (const auto &[path, cell] : shown) {
        const QRect place = contentRectForRow(path);
        const bool isNear = place.bottom() >= top && place.top() < bottom;
        if (!isNear && !isHeld(cell) && !m_offsets.contains(cell))
            retire(cell);
        else if (std::exchange(cell->m_needsReload, cell->m_needsReload && isHeld(cell)) && !isHeld(cell))
            retire(cell);
        else
            placeCell(cell);
    }
    for (IndexPath path = rowAtContent(top); contains(path);) {
        if (contentRectForRow(path).top() >= bottom)
            break;
        if (!m_cells.contains(path))
            show(path);
        if (++path.row >= numberOfRows(path.section)) {
            path.row = 0;
            do {
                ++path.section;
            } while (path.section < numberOfSections() && numberOfRows(path.section) == 0);
        }
    }
    for (const auto &free : std::as_const(m_free)) {
        for (TableViewCell *cell : free)
            cell->hide();
    }
    placeTitles();
    m_isLayingOut = false;
}

void TableView::placeTitles() {
    const int offset = verticalScrollBar()->value();
    if (m_headerView)
        m_headerView->setGeometry(0, -offset, viewport()->width(),
            m_sections.empty() ? m_headerView->sizeHint().height() : m_sections.front().top);
    if (m_footerView) {
        const int height = m_footerView->hasHeightForWidth() ? m_footerView->heightForWidth(width())
                                                             : m_footerView->sizeHint().height();
        m_footerView->setGeometry(
            left(), (m_sections.empty() ? 0 : m_sections.back().bottom()) - offset, width(), height);
    }
    for (const Section &section : m_sections) {
        const auto place = [&](QWidget *view, int y, int height) {
            if (!view)
                return;
            if (view->parentWidget() != viewport())
                view->setParent(viewport());
            view->setGeometry(left(), y - offset, width(), height);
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
    const int height = viewport()->height() - m_bottomInset;
    const int start = verticalScrollBar()->value();
    int end = start;
    switch (scroll) {
    case Scroll::None:
    case Scroll::Nearest:
        if (row.top() < start)
            end = path == IndexPath{0, 0} ? 0 : row.top();
        else if (row.bottom() + 1 > start + height)
            end = row.bottom() + 1 - height;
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
            verticalScrollBar()->setValue(start + int(std::lround((end - start) * way)));
        });
}

void TableView::scrollContentsBy(int, int dy) {
    viewport()->scroll(0, dy);
    layOutCells();
    if (const auto delegate = m_delegate.lock())
        delegate->didScroll(this);
}

void TableView::updateCells() {
    for (const auto &[path, cell] : std::map(m_cells))
        configure(cell, path);
}

// Changes

void TableView::reloadData() {
    m_isStale = true;
    m_rowAnimation.finish();
    // What the user has in hand follows its element.
    std::vector<TableViewCell *> held;
    for (const auto &[path, cell] : std::map(m_cells)) {
        if (isHeld(cell))
            held.push_back(cell);
        else
            retire(cell);
    }
    m_cells.clear();
    load();
    const auto source = m_source.lock();
    for (TableViewCell *cell : held) {
        const IndexPath before = cell->m_path;
        IndexPath after;
        if (contains(before) && elementOf(before) == cell->m_element)
            after = before;
        for (int section = 0; !after.isValid() && section < numberOfSections(); ++section) {
            for (int row = 0; !after.isValid() && row < numberOfRows(section); ++row) {
                if (elementOf({section, row}) == cell->m_element)
                    after = {section, row};
            }
        }
        if (!after.isValid()) {
            retire(cell);
            cell->hide();
            continue;
        }
        if (auto *other = cellForRow(after))
            retire(other);
        m_cells[after] = cell;
        configure(cell, after);
        cell->m_needsReload = true;
    }
    if (!contains(m_current))
        m_current = {};
    layOutCells();
    viewport()->update();
}

void TableView::change(const std::function<void(Updates &)> &fill, bool animated) {
    if (m_updates) {
        fill(*m_updates);
        return;
    }
    Updates updates;
    fill(updates);
    apply(updates, animated, {});
}

void TableView::performUpdates(
    const std::function<void()> &updates, bool animated, std::function<void()> completion) {
    if (m_updates) {
        updates();
        return;
    }
    m_updates = std::make_unique<Updates>();
    updates();
    const auto collected = std::exchange(m_updates, nullptr);
    apply(*collected, animated, std::move(completion));
}

void TableView::insertRows(const IndexPaths &paths, bool animated) {
    change([&](Updates &updates) { updates.inserted << paths; }, animated);
}
void TableView::deleteRows(const IndexPaths &paths, bool animated) {
    change([&](Updates &updates) { updates.deleted << paths; }, animated);
}
void TableView::reloadRows(const IndexPaths &paths) {
    change([&](Updates &updates) { updates.reloaded << paths; }, false);
}
void TableView::moveRow(const IndexPath &from, const IndexPath &to, bool animated) {
    change([&](Updates &updates) { updates.moved << std::pair(from, to); }, animated);
}
void TableView::insertSections(const QList<int> &sections, bool animated) {
    change([&](Updates &updates) { updates.insertedSections << sections; }, animated);
}
void TableView::deleteSections(const QList<int> &sections, bool animated) {
    change([&](Updates &updates) { updates.deletedSections << sections; }, animated);
}
void TableView::reloadSections(const QList<int> &sections) {
    change([&](Updates &updates) { updates.reloadedSections << sections; }, false);
}

bool TableView::follow(const Updates &updates, const RowMap &map, std::vector<Section> &sections) {
    const auto source = m_source.lock();
    const int count = source ? source->numberOfSections(this) : 0;
    if (count < 0 || count != numberOfSections() + map.sectionChange())
        return false;
    sections.resize(size_t(count));
    const auto delegate = m_delegate.lock();
    for (int before = 0; before < numberOfSections(); ++before) {
        const int after = map.section(before);
        if (after < 0)
            continue;
        if (after >= count)
            return false;
        Section &section = sections[size_t(after)];
        if (updates.reloadedSections.contains(before)) {
            measure(section, after);
            continue;
        }
        const auto &old = m_sections[size_t(before)].heights;
        const auto &removed = map.removed(before), &incoming = map.incoming(after);
        const int rows = source->numberOfRows(this, after);
        const auto isOutside = [](const std::vector<int> &places, int end) {
            return !places.empty() && (places.front() < 0 || places.back() >= end);
        };
        if (isOutside(removed, int(old.size())) || isOutside(incoming, rows) ||
            rows != int(old.size()) - int(removed.size()) + int(incoming.size()))
            return false;
        section.heights.reserve(size_t(rows));
        auto nextRemoved = removed.begin();
        auto nextIncoming = incoming.begin();
        int kept = 0;
        for (int row = 0; row < rows; ++row) {
            if (nextIncoming != incoming.end() && *nextIncoming == row) {
                ++nextIncoming;
                section.heights.push_back(
                    delegate ? delegate->heightForRow(this, {after, row}) : rowHeight());
                continue;
            }
            while (nextRemoved != removed.end() && *nextRemoved == kept) {
                ++nextRemoved;
                ++kept;
            }
            section.heights.push_back(old[size_t(kept++)]);
        }
        measureTitles(section, after);
    }
    for (int added : map.newSections()) {
        if (added < 0 || added >= count)
            return false;
        measure(sections[size_t(added)], added);
    }
    for (const IndexPath &path : updates.reloaded) {
        const IndexPath after = map(path);
        if (after.isValid() && delegate && after.row < int(sections[size_t(after.section)].heights.size()))
            sections[size_t(after.section)].heights[size_t(after.row)] = delegate->heightForRow(this, after);
    }
    return true;
}

IndexPath TableView::anchorRow() const {
    for (const auto &[path, cell] : m_cells) {
        if (isHeld(cell) && rectForRow(path).intersects(viewport()->rect()))
            return path;
    }
    return verticalScrollBar()->value() > 0 ? rowAtContent(verticalScrollBar()->value()) : IndexPath();
}

void TableView::apply(const Updates &updates, bool animated, std::function<void()> completion) {
    const auto finish = [&] {
        if (completion)
            completion();
    };
    if (m_isStale) { // It will ask for everything anyway.
        if (isVisible())
            reloadData();
        finish();
        return;
    }
    const RowMap map(updates);
    std::vector<Section> sections;
    if (!follow(updates, map, sections)) {
        reloadData();
        finish();
        return;
    }
    m_rowAnimation.finish();
    const IndexPath anchor = anchorRow();
    const int anchorTop = rectForRow(anchor).top();
    QHash<TableViewCell *, int> tops;
    std::vector<std::pair<IndexPath, TableViewCell *>> staying;
    for (const auto &[path, cell] : std::map(m_cells)) {
        const bool isReloaded =
            updates.reloaded.contains(path) || updates.reloadedSections.contains(path.section);
        const IndexPath after = map(path);
        if (!after.isValid() || (isReloaded && !isHeld(cell))) {
            retire(cell);
            continue;
        }
        tops[cell] = rectForRow(path).top();
        cell->m_needsReload |= isReloaded;
        staying.emplace_back(after, cell);
    }
    // Selected rows without elements move with their places.
    for (const QVariant &element : std::exchange(m_selected, {})) {
        const bool isPlace = element.metaType() == QMetaType::fromType<IndexPath>();
        if (!isPlace)
            m_selected.insert(element);
        else if (const IndexPath after = map(element.value<IndexPath>()); after.isValid())
            m_selected.insert(QVariant::fromValue(after));
    }
    m_sections = std::move(sections);
    m_cells.clear();
    for (const auto &[path, cell] : staying) {
        cell->m_path = path;
        m_cells[path] = cell;
    }
    m_current = map(m_current);
    m_highlighted = {};

    const bool wasLayingOut = std::exchange(m_isLayingOut, true);
    arrange();
    if (const IndexPath after = map(anchor); contains(after))
        verticalScrollBar()->setValue(contentRectForRow(after).top() - anchorTop);
    m_isLayingOut = wasLayingOut;
    for (const auto &[path, cell] : staying) {
        if (const int way = tops.value(cell) - rectForRow(path).top(); way != 0 && animated && isVisible())
            m_offsets[cell] = way;
    }
    layOutCells();
    for (const auto &[path, cell] : std::map(m_cells)) {
        configure(cell, path);
        if (!tops.contains(cell))
            cell->lower(); // The others move away from it.
    }
    viewport()->update();
    const auto ways = m_offsets;
    m_rowAnimation = Animation::start(
        ways.isEmpty() ? 0 : Theme::RowDuration,
        [this, ways](double progress) {
            for (auto way = ways.begin(); way != ways.end(); ++way) {
                if (!m_offsets.contains(way.key()))
                    continue;
                m_offsets[way.key()] = int(std::lround(way.value() * (1 - progress)));
                placeCell(way.key());
            }
        },
        [this, completion = std::move(completion)] {
            m_offsets.clear();
            layOutCells();
            if (completion)
                completion();
        });
}

// Selection

void TableView::setAllowsMultipleSelectionDuringEditing(bool allows) {
    m_allowsMultipleEditing = allows;
    updateCells();
}

bool TableView::isSelectable(const IndexPath &path) const {
    if (!(m_isEditing ? m_allowsSelectionEditing || m_allowsMultipleEditing : m_allowsSelection))
        return false;
    const auto delegate = m_delegate.lock();
    return !delegate || delegate->shouldHighlightRow(const_cast<TableView *>(this), path);
}

void TableView::selectRow(const IndexPath &path, bool animated, Scroll scroll) {
    load();
    if (!contains(path))
        return;
    if (!isSelectingSeveral())
        deselectAll(animated);
    m_selected.insert(elementOf(path));
    if (auto *cell = cellForRow(path))
        cell->setSelected(true, animated);
    scrollToRow(path, scroll, animated);
}

void TableView::deselectRow(const IndexPath &path, bool animated) {
    if (!contains(path))
        return;
    m_selected.erase(elementOf(path));
    if (auto *cell = cellForRow(path))
        cell->setSelected(false, animated);
}

void TableView::deselectAll(bool animated) {
    m_selected.clear();
    for (const auto &[path, cell] : m_cells) {
        if (cell->isSelected())
            cell->setSelected(false, animated);
    }
}

bool TableView::isRowSelected(const IndexPath &path) const {
    return contains(path) && !m_selected.empty() && m_selected.contains(elementOf(path));
}

IndexPaths TableView::indexPathsForSelectedRows() const {
    IndexPaths rows;
    for (int section = 0; !m_selected.empty() && section < numberOfSections(); ++section) {
        for (int row = 0; row < numberOfRows(section); ++row) {
            if (m_selected.contains(elementOf({section, row})))
                rows << IndexPath{section, row};
        }
    }
    return rows;
}

IndexPath TableView::indexPathForSelectedRow() const {
    return indexPathsForSelectedRows().value(0);
}

void TableView::setHighlighted(const IndexPath &path) {
    if (path == m_highlighted)
        return;
    if (auto *cell = cellForRow(std::exchange(m_highlighted, path)))
        cell->setHighlighted(false);
    if (auto *cell = cellForRow(path))
        cell->setHighlighted(true);
}

void TableView::choose(const IndexPath &path) {
    if (!contains(path) || !isSelectable(path))
        return;
    const auto delegate = m_delegate.lock();
    const QPointer self(this);
    const bool isSelected = isRowSelected(path);
    if (isSelected && isSelectingSeveral()) {
        const IndexPath target = delegate ? delegate->willDeselectRow(this, path) : path;
        if (!self || !contains(target))
            return;
        deselectRow(target);
        if (delegate)
            delegate->didDeselectRow(this, target);
        return;
    }
    const IndexPath target = delegate ? delegate->willSelectRow(this, path) : path;
    if (!self || !contains(target))
        return;
    const IndexPaths before = isSelectingSeveral() ? IndexPaths() : indexPathsForSelectedRows();
    selectRow(target);
    if (!delegate)
        return;
    for (const IndexPath &old : before) {
        if (old != target)
            delegate->didDeselectRow(this, old);
        if (!self)
            return;
    }
    delegate->didSelectRow(this, target);
}

// Editing

void TableView::setEditing(bool isEditing, bool) {
    if (std::exchange(m_isEditing, isEditing) == isEditing)
        return;
    updateCells();
}

void TableView::endRowEditing() {}

void TableView::commit(EditingStyle style, const IndexPath &path) {
    if (const auto source = m_source.lock(); source && contains(path))
        source->commitEditing(this, style, path);
}

void TableView::moveByUser(const IndexPath &from, const IndexPath &proposed) {
    const auto source = m_source.lock();
    const auto delegate = m_delegate.lock();
    if (!source || !contains(from) || !contains(proposed) || !source->canMoveRow(this, from))
        return;
    const IndexPath to = delegate ? delegate->targetForMove(this, from, proposed) : proposed;
    if (!contains(to) || to == from)
        return;
    source->moveRow(this, from, to);
    moveRow(from, to);
}

void TableView::openContextMenu(const IndexPath &path, const QPoint &globalPoint) {
    const auto source = m_source.lock();
    const auto delegate = m_delegate.lock();
    if (!contains(path))
        return;
    auto *menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    if (delegate)
        delegate->fillContextMenu(this, path, *menu);
    const bool canDelete = source && source->canEditRow(this, path) &&
                           (!delegate || delegate->editingStyleForRow(this, path) == EditingStyle::Delete);
    if (canDelete) {
        QString title = delegate ? delegate->titleForDeleteButton(this, path) : QString();
        if (title.isEmpty())
            title = interfaceText("DeleteButtonTitle");
        const QVariant element = elementOf(path);
        menu->addAction(Icon::icon(QStringLiteral("trash")), title, this, [this, path, element] {
            // The list may have changed beneath the menu.
            if (contains(path) && elementOf(path) == element)
                commit(EditingStyle::Delete, path);
        });
    }
    if (menu->isEmpty()) {
        delete menu;
        return;
    }
    menu->popup(globalPoint);
}

// Events

void TableView::setCurrent(const IndexPath &path, bool scrolls) {
    const IndexPath before = std::exchange(m_current, path);
    for (const IndexPath &changed : {before, path}) {
        if (auto *cell = cellForRow(changed)) {
            cell->m_isCurrent = m_showsCurrent && changed == m_current && hasFocus();
            cell->update();
        }
    }
    if (scrolls)
        scrollToRow(path, Scroll::Nearest, false);
}

bool TableView::event(QEvent *event) {
    return QAbstractScrollArea::event(event);
}

bool TableView::viewportEvent(QEvent *event) {
    if (event->type() == QEvent::LayoutRequest)
        arrange();
    return QAbstractScrollArea::viewportEvent(event);
}

void TableView::showEvent(QShowEvent *event) {
    QAbstractScrollArea::showEvent(event);
    load();
    layOutCells();
}

void TableView::resizeEvent(QResizeEvent *event) {
    QAbstractScrollArea::resizeEvent(event);
    arrange();
}

void TableView::changeEvent(QEvent *event) {
    QAbstractScrollArea::changeEvent(event);
    if (event->type() == QEvent::FontChange && !m_isStale)
        arrange();
}

void TableView::paintEvent(QPaintEvent *event) {
    QPainter painter(viewport());
    const int offset = verticalScrollBar()->value();
    const bool isGrouped = m_style == Style::Grouped;
    for (const Section &section : m_sections) {
        const QRect all(left(), section.top - offset, width(), section.bottom() - section.top);
        if (!all.intersects(event->rect()))
            continue;
        const int margin = isGrouped ? Theme::CardMargin : Theme::OuterMargin;
        const QColor color = Theme::color(Theme::Color::SecondaryLabel);
        if (!section.headerView && !section.header.isEmpty())
            drawText(painter,
                QRectF(all.left() + margin, all.top() + (isGrouped ? 10 : 0), all.width() - 2 * margin, 32),
                section.header, Theme::font(13, QFont::DemiBold), color,
                QStyle::visualAlignment(layoutDirection(), Qt::AlignLeft) | Qt::AlignVCenter);
        if (!section.footerView && !section.footer.isEmpty()) {
            painter.setFont(Theme::font(Theme::TextStyle::Footnote));
            painter.setPen(color);
            painter.drawText(QRect(all.left() + margin, all.bottom() + 1 - section.footerHeight + 7,
                                 all.width() - 2 * margin, section.footerHeight),
                int(Qt::TextWordWrap | QStyle::visualAlignment(layoutDirection(), Qt::AlignLeft)),
                section.footer);
        }
    }
}

void TableView::mousePressEvent(QMouseEvent *event) {
    if (event->button() != Qt::LeftButton)
        return;
    m_isPressed = true;
    m_pressPoint = event->pos();
    m_showsCurrent = false;
    const IndexPath path = indexPathAt(event->pos());
    setCurrent(path, false);
    if (path.isValid() && isSelectable(path))
        setHighlighted(path);
}

void TableView::mouseMoveEvent(QMouseEvent *event) {
    if (m_isPressed && (event->pos() - m_pressPoint).manhattanLength() > QApplication::startDragDistance())
        setHighlighted({});
}

void TableView::mouseReleaseEvent(QMouseEvent *event) {
    if (event->button() != Qt::LeftButton || !std::exchange(m_isPressed, false))
        return;
    const IndexPath path = m_highlighted;
    const QPointer self(this);
    if (path.isValid() && indexPathAt(event->pos()) == path)
        choose(path);
    if (self)
        setHighlighted({});
}

void TableView::contextMenuEvent(QContextMenuEvent *event) {
    const bool isKeyboard = event->reason() == QContextMenuEvent::Keyboard;
    const IndexPath path = isKeyboard ? m_current : indexPathAt(event->pos());
    openContextMenu(
        path, isKeyboard ? viewport()->mapToGlobal(rectForRow(path).center()) : event->globalPos());
}

void TableView::keyPressEvent(QKeyEvent *event) {
    const auto step = [&](int direction) {
        IndexPath path = m_current;
        if (!contains(path))
            return rowAtContent(verticalScrollBar()->value());
        path.row += direction;
        while (!contains(path)) {
            path.section += direction;
            if (path.section < 0 || path.section >= numberOfSections())
                return m_current;
            path.row = direction > 0 ? 0 : numberOfRows(path.section) - 1;
        }
        return path;
    };
    const auto go = [&](const IndexPath &path) {
        m_showsCurrent = true;
        if (contains(path))
            setCurrent(path, true);
    };
    const bool isMoving = event->modifiers() & Qt::AltModifier;
    switch (event->key()) {
    case Qt::Key_Up:
    case Qt::Key_Down: {
        const IndexPath from = m_current, to = step(event->key() == Qt::Key_Down ? 1 : -1);
        if (isMoving && contains(from)) {
            moveByUser(from, to);
            scrollToRow(m_current, Scroll::Nearest, false);
            return;
        }
        go(to);
        return;
    }
    case Qt::Key_Home:
        go(rowAtContent(0));
        return;
    case Qt::Key_End:
        for (int section = numberOfSections() - 1; section >= 0; --section) {
            if (numberOfRows(section) > 0) {
                go({section, numberOfRows(section) - 1});
                return;
            }
        }
        return;
    case Qt::Key_PageUp:
    case Qt::Key_PageDown: {
        const int page = viewport()->height() * (event->key() == Qt::Key_PageDown ? 1 : -1);
        const int y = contains(m_current) ? contentRectForRow(m_current).top() : verticalScrollBar()->value();
        const IndexPath target = rowAtContent(std::max(0, y + page));
        if (target.isValid())
            go(target);
        else
            go({numberOfSections() - 1, numberOfRows(numberOfSections() - 1) - 1});
        return;
    }
    case Qt::Key_Return:
    case Qt::Key_Enter:
    case Qt::Key_Space:
    case Qt::Key_Select:
        if (contains(m_current))
            choose(m_current);
        return;
    case Qt::Key_Delete:
    case Qt::Key_Backspace: {
        const auto source = m_source.lock();
        const auto delegate = m_delegate.lock();
        if (source && contains(m_current) && source->canEditRow(this, m_current) &&
            (!delegate || delegate->editingStyleForRow(this, m_current) == EditingStyle::Delete))
            commit(EditingStyle::Delete, m_current);
        return;
    }
    default:
        break;
    }
    event->ignore();
}

void TableView::focusInEvent(QFocusEvent *event) {
    QAbstractScrollArea::focusInEvent(event);
    if (event->reason() == Qt::TabFocusReason || event->reason() == Qt::BacktabFocusReason)
        m_showsCurrent = true;
    if (!contains(m_current))
        m_current = rowAtContent(verticalScrollBar()->value());
    setCurrent(m_current, false);
}

void TableView::focusOutEvent(QFocusEvent *event) {
    QAbstractScrollArea::focusOutEvent(event);
    setCurrent(m_current, false);
}
