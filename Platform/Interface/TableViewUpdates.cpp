/*
 * Brings the cells, selection, keyboard place and scroll position of a table in line with a source
 * that has changed. Single changes and those made within performUpdates() are collected in an
 * Updates and end in apply(). There a RowMap translates old paths to new ones, and follow() checks
 * them against the source's counts. If they agree, staying cells are kept and slide to their new
 * places; if not, reloadData() asks for everything again. The source must have changed by the time
 * apply() runs.
 */
#include "Platform/Interface/TableGestures.h"

#include <QScrollBar>

#include <algorithm>
#include <cmath>

namespace {
/// Where a row ends up when those in `removed` go and those in `incoming` come. Both are sorted.
int shifted(int place, const std::vector<int> &removed, const std::vector<int> &incoming) {
    const auto found = std::lower_bound(removed.begin(), removed.end(), place);
    if (found != removed.end() && *found == place)
        return -1;
    // With `removed` {1, 3} and `incoming` {0, 4}, row 5 drops to 3, then 0 lifts it to 4 and 4
    // lifts it to 5. Incoming places count in the finished table, so each is compared with the
    // place as raised so far.
    place -= int(found - removed.begin());
    for (int other : incoming) {
        if (other > place)
            break;
        ++place;
    }
    return place;
}

// A row can be named twice, for example as deleted and as moved. It must count once, because
// shifted() and follow() reckon with the sizes of these lists.
void sortUnique(std::vector<int> &places) {
    std::sort(places.begin(), places.end());
    places.erase(std::unique(places.begin(), places.end()), places.end());
}
} // namespace

/// Where the rows of before an update are after it.
class TableView::RowMap {
public:
    // Deleted rows and the starts of moves are places before the update; inserted rows and the
    // ends of moves are places after it. A move counts as both a removal and an arrival, so the
    // rows around it shift properly.
    explicit RowMap(const Updates &updates) {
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

    const std::vector<int> &removed(int section) const { return rowsOf(m_removed, section); }
    const std::vector<int> &incoming(int section) const { return rowsOf(m_incoming, section); }

    IndexPath operator()(const IndexPath &before) const {
        // Moves come first: their starts are among the removed rows too, and shifted() would say
        // that they have gone.
        if (const auto move = m_moves.constFind(before); move != m_moves.constEnd())
            return *move;
        const int row = shifted(before.row, removed(before.section), incoming(before.section));
        return row < 0 ? IndexPath() : IndexPath{before.section, row};
    }

private:
    using Rows = std::map<int, std::vector<int>>;
    static const std::vector<int> &rowsOf(const Rows &rows, int section) {
        // Lets a reference be returned for sections in which nothing changes.
        static const std::vector<int> none;
        const auto found = rows.find(section);
        return found == rows.end() ? none : found->second;
    }

    Rows m_removed, m_incoming;
    QHash<IndexPath, IndexPath> m_moves;
};

void TableView::reloadData() {
    if (m_updates) {
        // Within performUpdates() the reload is only noted, and apply() does it once at the end.
        m_updates->isReload = true;
        return;
    }
    m_isStale = true;
    m_rowAnimation.finish();
    auto *current = cellForRow(m_current);
    // What the user has in hand follows its element.
    std::vector<TableViewCell *> held;
    // Goes over a copy, so the loop doesn't depend on what happens to m_cells meanwhile.
    for (const auto &[path, cell] : std::map(m_cells)) {
        if (isHeld(cell))
            held.push_back(cell);
        else
            retire(cell);
    }
    m_cells.clear();
    // The others come once it's known where the keyboard is.
    const bool wasLayingOut = std::exchange(m_isLayingOut, true);
    load();
    m_isLayingOut = wasLayingOut;
    for (TableViewCell *cell : held) {
        // The element decides where a held cell belongs now. If no row has it anymore, the cell is
        // given up like the others.
        const IndexPath after = rowOf(cell->m_element, cell->m_path);
        if (!after.isValid()) {
            retire(cell);
            continue;
        }
        // Loading may have put another cell at this place. The held one wins, and the other must
        // be retired before its entry is overwritten.
        if (auto *other = cellForRow(after))
            retire(other);
        m_cells[after] = cell;
        configure(cell, after);
        cell->m_needsReload = true;
    }
    const bool hadCurrent = m_current.isValid();
    m_current = hadCurrent ? rowOf(m_currentElement, m_current) : IndexPath();
    // Screen readers would be silent at a row that has the cell of the one where they are.
    if (current && current->m_isCurrent)
        current->m_formerPath = m_current;
    m_currentPlace = {};
    m_highlighted = {};
    pruneSelection();
    m_gestures->rowsChanged();
    layOutCells();
    if (hadCurrent && !m_current.isValid())
        speakCurrent();
    viewport()->update();
}

// Within performUpdates() this only adds to the collected changes. Otherwise the change is a batch
// of its own and is applied at once, so the source must already have changed.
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
    // A call within another adds to the outer batch, which is applied when the outermost call
    // ends.
    if (m_updates) {
        updates();
        return;
    }
    m_updates = std::make_unique<Updates>();
    updates();
    // m_updates must be empty before apply() runs, or a reloadData() from there would only be
    // noted and never done.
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

// Works out the sections as they are after the update, without touching m_sections. Heights of
// kept rows are carried over, and the delegate is asked only for incoming and reloaded ones. False
// means that the changes don't explain the source's counts, and the caller has to reload.
bool TableView::follow(const Updates &updates, const RowMap &map, std::vector<Section> &sections) {
    const auto source = m_source.lock();
    const int count = source ? source->numberOfSections(this) : 0;
    if (count != numberOfSections())
        return false;
    sections.resize(size_t(count));
    const auto delegate = m_delegate.lock();
    for (int index = 0; index < count; ++index) {
        Section &section = sections[size_t(index)];
        const auto &old = m_sections[size_t(index)].heights;
        const auto &removed = map.removed(index), &incoming = map.incoming(index);
        const int rows = source->numberOfRows(this, index);
        const auto isOutside = [](const std::vector<int> &places, int end) {
            return !places.empty() && (places.front() < 0 || places.back() >= end);
        };
        // The lists are sorted, so looking at their ends is enough. Of 10 rows with 2 removed and
        // 3 incoming, the source must now have 11. This also keeps the index into the old heights
        // below within range.
        if (isOutside(removed, int(old.size())) || isOutside(incoming, rows) ||
            rows != int(old.size()) - int(removed.size()) + int(incoming.size()))
            return false;
        section.heights.reserve(size_t(rows));
        auto nextRemoved = removed.begin();
        auto nextIncoming = incoming.begin();
        int kept = 0;
        for (int row = 0; row < rows; ++row) {
            // `row` counts in the new table and `kept` in the old one. With 3 old rows, 1 removed
            // and 0 incoming, row 0 is new, row 1 takes old height 0, and row 2 skips old 1 and
            // takes old 2.
            if (nextIncoming != incoming.end() && *nextIncoming == row) {
                ++nextIncoming;
                section.heights.push_back(
                    delegate ? delegate->heightForRow(this, {index, row}) : rowHeight());
                continue;
            }
            while (nextRemoved != removed.end() && *nextRemoved == kept) {
                ++nextRemoved;
                ++kept;
            }
            section.heights.push_back(old[size_t(kept++)]);
        }
        measureTitles(section, index);
    }
    for (const IndexPath &path : updates.reloaded) {
        // Reloaded rows are named by their old places, but the delegate already knows the new
        // ones.
        const IndexPath after = map(path);
        if (after.isValid() && delegate && after.row < int(sections[size_t(after.section)].heights.size()))
            sections[size_t(after.section)].heights[size_t(after.row)] = delegate->heightForRow(this, after);
    }
    return true;
}

// Picks the row that is to stay where it is on the screen: a held one in view, or else the one at
// the upper edge. A table scrolled to its very top has none, so rows inserted there come into
// view.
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
        // A hidden table stays stale and isn't reloaded here. The completion is called either way.
        if (isVisible())
            reloadData();
        finish();
        return;
    }
    const RowMap map(updates);
    std::vector<Section> sections;
    if (updates.isReload || !follow(updates, map, sections)) {
        reloadData();
        finish();
        return;
    }
    m_rowAnimation.finish();
    const IndexPath anchor = anchorRow();
    // Old positions, here and in `tops`, have to be measured before m_sections is replaced, since
    // rectForRow() answers for the current sections.
    const int anchorTop = rectForRow(anchor).top();
    QHash<TableViewCell *, int> tops;
    std::vector<std::pair<IndexPath, TableViewCell *>> staying;
    for (const auto &[path, cell] : std::map(m_cells)) {
        const bool isReloaded = updates.reloaded.contains(path);
        const IndexPath after = map(path);
        // A reloaded cell is dropped so that a fresh one takes its place. One that is held must
        // survive, and is marked for a later reload instead.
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
    // The keyboard goes on from the row that takes the place. Until it has gone there, no key acts on that.
    const IndexPath before = contains(m_current) ? m_current : m_currentPlace;
    m_currentPlace = map(before);
    // Looks for the nearest surviving row of the section, first below and then above. With rows 2
    // and 3 of five deleted and the keyboard at 2, row 3 gives nothing and row 4 gives the new row
    // 2. This needs the old row counts, so it comes before the sections are replaced.
    for (int row = before.row + 1; !m_currentPlace.isValid() && row < numberOfRows(before.section); ++row)
        m_currentPlace = map({before.section, row});
    for (int row = before.row - 1; !m_currentPlace.isValid() && row >= 0; --row)
        m_currentPlace = map({before.section, row});
    m_sections = std::move(sections);
    m_cells.clear();
    for (const auto &[path, cell] : staying) {
        cell->m_path = path;
        m_cells[path] = cell;
    }
    m_current = map(m_current);
    m_currentElement = contains(m_current) ? elementOf(m_current) : QVariant();
    m_highlighted = {};
    if (!updates.deleted.isEmpty())
        pruneSelection();
    m_gestures->rowsChanged();

    const bool wasLayingOut = std::exchange(m_isLayingOut, true);
    const bool wasScrolling = std::exchange(m_scrollsItself, true);
    arrange();
    // Scrolls so that the anchor has its old distance from the viewport's top. If it was at -12
    // and its content now starts at 500, the bar goes to 512.
    if (const IndexPath after = map(anchor); contains(after))
        verticalScrollBar()->setValue(contentRectForRow(after).top() - anchorTop);
    m_scrollsItself = wasScrolling;
    m_isLayingOut = wasLayingOut;
    for (const auto &[path, cell] : staying) {
        // A row that went from 100 to 144 gets -44, so it starts where it was. The offset then
        // shrinks to -22 halfway and to 0 at the end. This is measured after scrolling, so the
        // anchor itself normally has no way to go.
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
    // The steps below overwrite m_offsets, so the full ways are kept in a copy to reckon from.
    const auto ways = m_offsets;
    // With nothing to move the duration is 0, but the end step is still what lays out the cells
    // and calls the completion.
    m_rowAnimation = Animation::start(
        ways.isEmpty() ? 0 : Theme::RowDuration,
        [this, ways](double progress) {
            for (auto way = ways.begin(); way != ways.end(); ++way) {
                // A cell whose offset has been taken away in the meantime must not be placed
                // through this old pointer.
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
