#pragma once

#include "Platform/Interface/Animation.h"
#include "Platform/Interface/ElementSet.h"
#include "Platform/Interface/TableViewCell.h"

#include <QAbstractScrollArea>

#include <map>
#include <memory>
#include <vector>

class QMenu;
class QMimeData;
class ScrollIndicator;
class TableGestures;
class TableView;

/// What a table shows. Asked on the main thread only.
class TableViewDataSource {
public:
    virtual ~TableViewDataSource() = default;
    virtual int numberOfSections(TableView *) { return 1; }
    virtual int numberOfRows(TableView *, int section) = 0;
    /// Asked when the row comes into view.
    virtual TableViewCell *cellForRow(TableView *, const IndexPath &) = 0;
    /// What the row stands for: an object, a text, a number. The selection, and a cell that is in use, follow
    /// it through every change. Without elements they follow the rows, as far as the table hears of changes.
    virtual QVariant elementForRow(TableView *, const IndexPath &) { return {}; }
    virtual QString titleForHeader(TableView *, int /*section*/) { return {}; }
    virtual QString titleForFooter(TableView *, int /*section*/) { return {}; }

    virtual bool canEditRow(TableView *, const IndexPath &) { return false; }
    virtual bool canMoveRow(TableView *, const IndexPath &) { return false; }
    /// The user deletes a row or presses an insert control. The source changes itself, then tells the table.
    virtual void commitEditing(TableView *, EditingStyle, const IndexPath &) {}
    /// The user has moved a row. The source follows; the table has done so already.
    virtual void moveRow(TableView *, const IndexPath & /*from*/, const IndexPath & /*to*/) {}
};

/// How a table looks and behaves. Main thread only.
class TableViewDelegate {
public:
    virtual ~TableViewDelegate() = default;
    virtual int heightForRow(TableView *table, const IndexPath &);
    /// In place of the title; kept by the delegate, which returns the same one each time.
    virtual QWidget *viewForHeader(TableView *, int /*section*/) { return nullptr; }
    virtual QWidget *viewForFooter(TableView *, int /*section*/) { return nullptr; }

    virtual bool shouldHighlightRow(TableView *, const IndexPath &) { return true; }
    /// Answers the row to select in its place; none refuses.
    virtual IndexPath willSelectRow(TableView *, const IndexPath &path) { return path; }
    virtual void didSelectRow(TableView *, const IndexPath &) {}
    virtual IndexPath willDeselectRow(TableView *, const IndexPath &path) { return path; }
    virtual void didDeselectRow(TableView *, const IndexPath &) {}
    virtual void accessoryTapped(TableView *, const IndexPath &) {}
    virtual void willDisplayCell(TableView *, TableViewCell *, const IndexPath &) {}
    virtual void didEndDisplayingCell(TableView *, TableViewCell *, const IndexPath &) {}

    virtual EditingStyle editingStyleForRow(TableView *, const IndexPath &) { return EditingStyle::Delete; }
    /// A row without indentation has no check mark either, and isn't chosen with all others.
    virtual bool shouldIndentWhileEditing(TableView *, const IndexPath &) { return true; }
    /// Whether the key that chooses all rows chooses this one, too.
    virtual bool isChosenWithAll(TableView *, const IndexPath &) { return true; }
    /// Empty for "Delete".
    virtual QString titleForDeleteButton(TableView *, const IndexPath &) { return {}; }
    virtual IndexPath targetForMove(TableView *, const IndexPath & /*from*/, const IndexPath &proposed) {
        return proposed;
    }
    /// A row is swiped open, and closed again.
    virtual void willBeginEditingRow(TableView *, const IndexPath &) {}
    virtual void didEndEditingRow(TableView *, const IndexPath &) {}
    /// What holding the row, the right button and the menu key open. "Delete" is added where the row has it.
    virtual void fillContextMenu(TableView *, const IndexPath &, QMenu &) {}
    /// The key F2 asks for another name.
    virtual void renameRow(TableView *, const IndexPath &) {}
    /// The usual keys ask for a copy of the current row.
    virtual void copyRow(TableView *, const IndexPath &) {}
    /// The space bar does something else there than choose the row.
    virtual bool pressSpace(TableView *, const IndexPath &) { return false; }
    /// The Delete key does something else there than delete the row at once.
    virtual bool pressDelete(TableView *, const IndexPath &) { return false; }
    virtual void didScroll(TableView *) {}
    /// The user has moved to another part of it.
    virtual void didScrollByUser(TableView *) {}
    /// The mouse pulls at a row, and may carry something away from it.
    virtual void didPullRow(TableView *, const IndexPath &) {}

    /// Something is dragged over the table, or pasted into it.
    virtual bool canDrop(TableView *, const QMimeData *) { return false; }
    /// The row is the one beneath, if there is one.
    virtual void drop(TableView *, const QMimeData *, const IndexPath &) {}
};

/// A scrolling list of rows in sections, of which only those in view have cells. Main thread only.
///
/// A cell that has the focus, a running drag or an open editor is never reused or taken away while its
/// element is there, not even by a reload. An update that disagrees with the source becomes a reload.
class TableView : public QAbstractScrollArea {
public:
    enum class Style {
        Plain,   ///< Rows from edge to edge.
        Grouped, ///< Each section is a card.
    };
    enum class Scroll { None, Nearest, Top, Middle, Bottom };

    explicit TableView(Style style = Style::Plain, QWidget *parent = nullptr);
    ~TableView() override;

    Style style() const { return m_style; }
    void setDataSource(std::weak_ptr<TableViewDataSource> source);
    void setDelegate(std::weak_ptr<TableViewDelegate> delegate);
    std::shared_ptr<TableViewDataSource> dataSource() const { return m_source.lock(); }
    std::shared_ptr<TableViewDelegate> delegate() const { return m_delegate.lock(); }

    int rowHeight() const;
    /// 0 for that of forms. `texts` is how much of it the lines of text take, for when they are larger.
    void setRowHeight(int height, int texts = 0);
    /// Scrolls with the rows, below them. The table owns it.
    void setFooterView(QWidget *view);
    /// Room below the last row, for what lies over the table; rows fade out above it.
    void setBottomInset(int inset);

    /// A free cell that was made here under this identifier, or a new T.
    template <typename T = TableViewCell>
    T *dequeue(const QString &identifier) {
        if (auto *cell = dequeueCell(identifier))
            return static_cast<T *>(cell);
        auto *cell = new T;
        adopt(cell, identifier);
        return cell;
    }

    // What the table holds, which is the source's state at the last update.
    int numberOfSections() const { return int(m_sections.size()); }
    int numberOfRows(int section) const;
    bool contains(const IndexPath &path) const;
    /// Null for a row that is out of view.
    TableViewCell *cellForRow(const IndexPath &path) const;
    IndexPath indexPathAt(const QPoint &viewportPoint) const;
    IndexPaths visibleRows() const;
    /// In the viewport's coordinates.
    QRect rectForRow(const IndexPath &path) const;
    void scrollToRow(const IndexPath &path, Scroll scroll, bool animated = true);

    // Changes. The source has changed already. Inside performUpdates(), rows that go are named as they were
    // before, rows that come as they are after it; the completion comes when all stands still.
    void reloadData();
    void performUpdates(
        const std::function<void()> &updates, bool animated = true, std::function<void()> completion = {});
    void insertRows(const IndexPaths &paths, bool animated = true);
    void deleteRows(const IndexPaths &paths, bool animated = true);
    void reloadRows(const IndexPaths &paths);
    void moveRow(const IndexPath &from, const IndexPath &to, bool animated = true);

    // Selection. By code, the delegate isn't told.
    void setAllowsMultipleSelection(bool allows) { m_allowsMultiple = allows; }
    void setAllowsSelectionDuringEditing(bool allows) { m_allowsSelectionEditing = allows; }
    void setAllowsMultipleSelectionDuringEditing(bool allows);
    /// Whether rows show check marks and several can be chosen.
    bool isSelectingSeveral() const { return m_isEditing ? m_allowsMultipleEditing : m_allowsMultiple; }
    void selectRow(const IndexPath &path, bool animated = false, Scroll scroll = Scroll::None);
    void deselectRow(const IndexPath &path, bool animated = false);
    void deselectAll(bool animated = false);
    bool isRowSelected(const IndexPath &path) const;
    IndexPath indexPathForSelectedRow() const;
    IndexPaths indexPathsForSelectedRows() const;

    /// Whether it has the keyboard, and shows at which row.
    bool showsFocus() const { return m_showsCurrent && hasFocus(); }
    void setShowsFocus(bool shows);
    /// Where the row with the keyboard has gone, makes the one in its place current, and answers whether it
    /// did. Otherwise keys act on no row until the user has moved to one.
    bool goOnFromGoneRow();
    /// The user is shown what belongs to that row: keys act there, unless he sees them act elsewhere.
    void goOnFrom(const IndexPath &path);
    bool isEditing() const { return m_isEditing; }
    void setEditing(bool isEditing, bool animated = false);
    /// Closes a row that was swiped open.
    void endRowEditing();

    QSize sizeHint() const override;
    /// The height of all rows with everything around them.
    int contentHeight() const;
    /// Called a turn after that has changed.
    void setContentHeightHandler(std::function<void()> handler) {
        m_contentHeightHandler = std::move(handler);
    }

protected:
    bool viewportEvent(QEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void scrollContentsBy(int dx, int dy) override;
    void mousePressEvent(QMouseEvent *event) override;
    /// The second of two quick presses is one, too.
    void mouseDoubleClickEvent(QMouseEvent *event) override { mousePressEvent(event); }
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;
    void dragEnterEvent(QDragEnterEvent *event) override;
    void dragMoveEvent(QDragMoveEvent *event) override;
    void dropEvent(QDropEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    bool focusNextPrevChild(bool next) override;
    void focusInEvent(QFocusEvent *event) override;
    void focusOutEvent(QFocusEvent *event) override;
    void showEvent(QShowEvent *event) override;
    void changeEvent(QEvent *event) override;

private:
    friend class TableGestures;
    friend class TableViewCell;
    friend class TableAccessible;

    struct Section {
        std::vector<int> heights;
        // Where each row begins below the section's first row; one more for the end.
        std::vector<int> tops;
        QString header, footer;
        QWidget *headerView = nullptr, *footerView = nullptr;
        int top = 0, headerHeight = 0, footerHeight = 0;
        int rowsTop() const { return top + headerHeight; }
        int bottom() const { return rowsTop() + tops.back() + footerHeight; }
    };
    struct Updates {
        IndexPaths deleted, inserted, reloaded;
        QList<std::pair<IndexPath, IndexPath>> moved;
        bool isReload = false;
    };

    void forget(TableViewCell *cell);
    bool isSelectable(const IndexPath &path) const;
    void load();
    TableViewCell *dequeueCell(const QString &identifier);
    void adopt(TableViewCell *cell, const QString &identifier);
    QVariant elementOf(const IndexPath &path) const;
    /// Where an element is now; most likely where it was.
    IndexPath rowOf(const QVariant &element, const IndexPath &before) const;

    void measure(Section &section, int index);
    void measureTitles(Section &section, int index);
    void arrange();
    /// Where the rows stand between the edges.
    int rowsWidth() const;
    int rowsLeft() const;
    void setScrollRange();
    QRect contentRectForRow(const IndexPath &path) const;
    IndexPath rowAtContent(int y) const;

    void layOutCells();
    void showRow(const IndexPath &path);
    void configure(TableViewCell *cell, const IndexPath &path);
    void placeCell(TableViewCell *cell);
    void placeTitles();
    void retire(TableViewCell *cell);
    void hideLeavingCells();
    bool isHeld(const TableViewCell *cell) const;

    class RowMap;
    void change(const std::function<void(Updates &)> &fill, bool animated);
    void apply(const Updates &updates, bool animated, std::function<void()> completion);
    /// The sections after an update; false when the source disagrees with it.
    bool follow(const Updates &updates, const RowMap &map, std::vector<Section> &sections);
    /// The row in view that should stay where it is.
    IndexPath anchorRow() const;

    void setHighlighted(const IndexPath &path);
    void choose(const IndexPath &path);
    /// Chooses the row, unless its cell has something better to do.
    void activate(const IndexPath &path, const std::optional<QPoint> &viewportPoint = {});
    void setCurrent(const IndexPath &path, bool scrolls);
    void activateCurrent();
    void speakCurrent();
    /// Where the keyboard begins.
    IndexPath firstCurrent() const;
    bool canDelete(const IndexPath &path) const;
    void commit(EditingStyle style, const IndexPath &path);
    void moveByUser(const IndexPath &from, const IndexPath &to, bool animated = true);
    bool openContextMenu(const IndexPath &path, const QPoint &globalPoint);
    void updateCells();
    static QFont headerFont() { return Theme::font(13, QFont::DemiBold); }
    /// What a header needs beyond its first line.
    int furtherLinesHeight(const QString &header) const;
    /// Of a row out of view: its cell is made for the question.
    QString nameOfHiddenRow(const IndexPath &path);
    void pruneSelection();
    void focusMoved(QWidget *now);
    /// What takes the keyboard inside a row, from its start on.
    QList<QWidget *> focusableIn(const IndexPath &path) const;
    /// The next row, or the one before; none at the end.
    IndexPath neighbour(IndexPath path, int direction) const;

    const Style m_style;
    std::weak_ptr<TableViewDataSource> m_source;
    std::weak_ptr<TableViewDelegate> m_delegate;
    std::vector<Section> m_sections;
    std::map<IndexPath, TableViewCell *> m_cells;
    QHash<QString, QList<TableViewCell *>> m_free;
    // Their rows have gone, but they still have to be hidden.
    QList<QPointer<TableViewCell>> m_leaving;
    ElementSet m_selected;
    std::unique_ptr<Updates> m_updates;
    QHash<TableViewCell *, int> m_offsets;
    std::function<void()> m_contentHeightHandler;
    QPointer<QWidget> m_footerView;
    IndexPath m_highlighted, m_current;
    // The row whose cell is asked for.
    IndexPath m_shownNext;
    // Where the keyboard was when its row went.
    IndexPath m_currentPlace;
    QVariant m_currentElement;
    int m_rowHeight = 0, m_rowTexts = 0, m_bottomInset = 0, m_contentHeight = 0;
    bool m_allowsMultiple = false;
    bool m_allowsSelectionEditing = false, m_allowsMultipleEditing = false;
    bool m_isEditing = false, m_isLayingOut = false, m_showsCurrent = false;
    bool m_scrollsItself = false;
    // Where the keyboard came in without the user seeing it.
    bool m_isCurrentGuessed = false;
    bool m_isStale = true;
    std::unique_ptr<TableGestures> m_gestures;
    ScrollIndicator *m_indicator;
    QPointer<QWidget> m_fade;
    Animation m_rowAnimation, m_scrollAnimation;
};
