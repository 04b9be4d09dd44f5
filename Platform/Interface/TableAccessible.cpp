#include "Platform/Interface/TableAccessible.h"

#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/TableView.h"

#include <QAccessibleWidget>
#include <QLabel>
#include <QScrollBar>

// A list whose children are all its rows. Those in view are their cells, with the controls inside; for every
// other one stands an object that can tell its name and bring it into view.

class TableAccessible : public QAccessibleWidget {
public:
    explicit TableAccessible(TableView *table)
        : QAccessibleWidget(table, QAccessible::List) {}
    ~TableAccessible() override;

    TableView *table() const { return static_cast<TableView *>(widget()); }
    QAccessible::Role role() const override;
    QString text(QAccessible::Text kind) const override;
    int childCount() const override;
    QAccessibleInterface *child(int index) const override;
    int indexOfChild(const QAccessibleInterface *child) const override;
    QAccessibleInterface *childAt(int x, int y) const override;
    QAccessibleInterface *focusChild() const override;

    IndexPath pathOf(int index) const;
    IndexPath rowOf(const QVariant &element, const IndexPath &before) const {
        return table()->rowOf(element, before);
    }
    void forgetGoneRows();
    /// What alone takes the keyboard in the row, or null.
    const QWidget *fieldIn(const IndexPath &path) const {
        // With two or more controls it would be unclear which one speaks for the row, so that
        // counts as none.
        const auto inside = table()->focusableIn(path);
        return inside.size() == 1 ? inside.first() : nullptr;
    }
    /// The one that pressing the row turns, or null.
    const Control *switchIn(const IndexPath &path) const {
        const auto *only = dynamic_cast<const Control *>(fieldIn(path));
        return only && only->accessibleRole() == QAccessible::CheckBox ? only : nullptr;
    }
    int indexOf(const IndexPath &path) const;
    QString nameOf(const IndexPath &path) const;
    QAccessible::State stateOf(const IndexPath &path) const;
    /// What stands above the first row of a section and below its last one.
    QString surroundingsOf(const IndexPath &path) const;
    // Does what a press on the row does. The row is scrolled into view first, without animation,
    // so it is in its place when it is activated.
    void choose(const IndexPath &path) const {
        if (!Accessibility::isInReach(table()))
            return;
        table()->scrollToRow(path, TableView::Scroll::Nearest, false);
        table()->activate(path);
    }

private:
    // For each element.
    mutable std::unordered_map<QVariant, QAccessible::Id, ElementHash> m_standIns;
};

namespace {

// Follows what its row stands for, wherever that goes.
class RowStandIn : public QAccessibleInterface, public QAccessibleActionInterface {
public:
    RowStandIn(const TableAccessible *table, const IndexPath &path, const QVariant &element)
        : m_table(table)
        , m_path(path)
        , m_element(element) {}

    // Looked up anew on each call, since rows may have been inserted, moved or removed. The last
    // path found goes along as the place where the element was before.
    IndexPath path() const { return m_path = m_table->rowOf(m_element, m_path); }
    // The table comes first: once its widget is gone, path() would have nothing to ask.
    bool isValid() const override { return m_table->isValid() && path().isValid(); }
    QObject *object() const override { return nullptr; }
    QAccessibleInterface *parent() const override { return const_cast<TableAccessible *>(m_table); }
    QAccessibleInterface *child(int) const override { return nullptr; }
    QAccessibleInterface *childAt(int, int) const override { return nullptr; }
    int childCount() const override { return 0; }
    int indexOfChild(const QAccessibleInterface *) const override { return -1; }
    QAccessible::Role role() const override { return QAccessible::ListItem; }
    QString text(QAccessible::Text kind) const override {
        return kind == QAccessible::Name ? m_table->nameOf(path()) : QString();
    }
    void setText(QAccessible::Text, const QString &) override {}
    QRect rect() const override {
        // May lie outside the visible part of the list; state() says offscreen to match.
        const QRect row = m_table->table()->rectForRow(path());
        return {m_table->table()->viewport()->mapToGlobal(row.topLeft()), row.size()};
    }
    QAccessible::State state() const override {
        auto state = m_table->stateOf(path());
        state.offscreen = true;
        return state;
    }
    void *interface_cast(QAccessible::InterfaceType type) override {
        // The cast matters: with two base classes, the address of the action interface isn't that
        // of the object, and a void pointer can't correct it later.
        return type == QAccessible::ActionInterface ? static_cast<QAccessibleActionInterface *>(this)
                                                    : nullptr;
    }
    QStringList actionNames() const override { return {pressAction(), setFocusAction()}; }
    // Any name but the press action, so also the one for setting focus, just brings the row into
    // view. After that a cell can take over from this object.
    void doAction(const QString &name) override {
        if (name == pressAction())
            m_table->choose(path());
        else
            m_table->table()->scrollToRow(path(), TableView::Scroll::Nearest, false);
    }
    QStringList keyBindingsForAction(const QString &) const override { return {}; }

private:
    const TableAccessible *m_table;
    mutable IndexPath m_path;
    const QVariant m_element;
};

} // namespace

// The interface of a row that has a cell. It starts from what the widget says of itself and adds
// what only the list knows, such as selection and the current row; without a list, the widget's
// own answers remain.
class TableCellAccessible : public QAccessibleWidget {
public:
    explicit TableCellAccessible(TableViewCell *cell)
        : QAccessibleWidget(cell, QAccessible::ListItem) {}

    QAccessible::Role role() const override { return cell()->accessibleRole(); }
    // Names the list itself, whatever widget the cell lies in, so that parent() and the list's
    // child() agree.
    QAccessibleInterface *parent() const override {
        return cell()->tableView() ? QAccessible::queryAccessibleInterface(cell()->tableView())
                                   : QAccessibleWidget::parent();
    }
    QString text(QAccessible::Text kind) const override {
        const auto *list = table();
        if (kind == QAccessible::Description && list)
            return list->surroundingsOf(cell()->indexPath());
        const QString text = QAccessibleWidget::text(kind);
        // A row that holds nothing but a field is called as that is.
        const bool needsName = kind == QAccessible::Name && text.isEmpty() && list;
        const QWidget *field = needsName ? list->fieldIn(cell()->indexPath()) : nullptr;
        return field ? field->accessibleName() : text;
    }
    QAccessible::State state() const override {
        auto state = QAccessibleWidget::state();
        // Three sources can disable the row: the widget, the cell's own word and the list. None of
        // them can enable it again.
        state.disabled |= cell()->isAccessibleDisabled();
        if (const auto *list = table()) {
            const auto row = list->stateOf(cell()->indexPath());
            state.disabled |= row.disabled;
            state.selectable = row.selectable;
            state.selected = row.selected;
            state.focusable = true;
            state.focused = row.focused;
            // What is shown beside the list. Ticks mean something else.
            state.selected |= cell()->isMarked() && !row.checkable;
            const bool hasMark = cell()->shownAccessory() == TableViewCell::Accessory::Checkmark;
            const auto *choice = list->switchIn(cell()->indexPath());
            // There are three reasons for a tick: selecting several while editing, a checkmark at
            // the row's end, or a lone switch inside. For the switch, the row tells whether it is
            // on.
            state.checkable = row.checkable || hasMark || choice;
            state.checked = row.checked || hasMark || (choice && choice->isSelected());
        }
        return state;
    }
    QStringList actionNames() const override {
        return QStringList{pressAction()} + QAccessibleWidget::actionNames();
    }
    void doAction(const QString &name) override {
        if (const auto *list = table(); list && name == pressAction())
            list->choose(cell()->indexPath());
        else
            QAccessibleWidget::doAction(name);
    }

private:
    TableViewCell *cell() const { return static_cast<TableViewCell *>(widget()); }
    // Null for a cell that is in no table or has no row at the moment. Each caller checks for
    // that.
    const TableAccessible *table() const {
        return cell()->tableView() && cell()->indexPath().isValid()
                   ? dynamic_cast<TableAccessible *>(
                         QAccessible::queryAccessibleInterface(cell()->tableView()))
                   : nullptr;
    }
};

TableAccessible::~TableAccessible() {
    for (const auto &[element, id] : m_standIns)
        QAccessible::deleteAccessibleInterface(id);
}

void TableAccessible::forgetGoneRows() {
    if (m_standIns.empty())
        return;
    ElementSet present;
    for (int index = 0; index < childCount(); ++index)
        present.insert(table()->elementOf(pathOf(index)));
    std::erase_if(m_standIns, [&](const auto &standIn) {
        const bool isGone = !present.contains(standIn.first);
        // Deleted before the entry goes, because the entry holds the only id by which the object
        // can be found.
        if (isGone)
            QAccessible::deleteAccessibleInterface(standIn.second);
        return isGone;
    });
}

/// Of lists, readers say how many items they have, and count no buttons.
QAccessible::Role TableAccessible::role() const {
    // Asks only the cells that exist now. One with another role than a list item is enough to make
    // this a group.
    const bool isForm = std::ranges::any_of(table()->m_cells,
        [](const auto &shown) { return shown.second->accessibleRole() != QAccessible::ListItem; });
    return isForm ? QAccessible::Grouping : QAccessible::List;
}

QString TableAccessible::text(QAccessible::Text kind) const {
    // Without rows, nothing else tells what stands there in their place.
    if (kind == QAccessible::Description && childCount() == 0) {
        const TableView::Section first =
            table()->m_sections.empty() ? TableView::Section() : table()->m_sections.front();
        // The first label found wins: the footer view of the first section, then that of the
        // table. If neither is a label, the section's footer text is used, which is empty if there
        // are no sections.
        for (const QWidget *view : {first.footerView, table()->m_footerView.data()})
            if (const auto *label = qobject_cast<const QLabel *>(view))
                return label->text();
        return first.footer;
    }
    return QAccessibleWidget::text(kind);
}

int TableAccessible::childCount() const {
    int count = 0;
    for (int section = 0; section < table()->numberOfSections(); ++section)
        count += table()->numberOfRows(section);
    return count;
}

// Takes whole sections off the index until the rest fits. With sections of 3 and 2 rows, index 4
// becomes 4 - 3 = 1, the second row of the second section. Index 5 and negative ones give an
// invalid path.
IndexPath TableAccessible::pathOf(int index) const {
    for (int section = 0; index >= 0 && section < table()->numberOfSections(); ++section) {
        if (index < table()->numberOfRows(section))
            return {section, index};
        index -= table()->numberOfRows(section);
    }
    return {};
}

// The way back from pathOf(): with 3 rows in the first section, row 1 of section 1 gives 1 + 3 =
// 4. A path that the table doesn't contain gives -1.
int TableAccessible::indexOf(const IndexPath &path) const {
    if (!table()->contains(path))
        return -1;
    int index = path.row;
    for (int section = 0; section < path.section; ++section)
        index += table()->numberOfRows(section);
    return index;
}

QAccessibleInterface *TableAccessible::child(int index) const {
    const IndexPath path = pathOf(index);
    if (!path.isValid())
        return nullptr;
    if (auto *cell = table()->cellForRow(path))
        return QAccessible::queryAccessibleInterface(cell);
    const QVariant element = table()->elementOf(path);
    // A new entry starts with id 0, which stands for no interface. A later call finds the id and
    // returns the same object, so a reader can recognise the row.
    auto &id = m_standIns[element];
    if (!id)
        id = QAccessible::registerAccessibleInterface(new RowStandIn(this, path, element));
    return QAccessible::accessibleInterface(id);
}

int TableAccessible::indexOfChild(const QAccessibleInterface *child) const {
    if (!child)
        return -1;
    if (const auto *cell = dynamic_cast<TableViewCell *>(child->object()))
        return indexOf(cell->indexPath());
    const auto *standIn = dynamic_cast<const RowStandIn *>(child);
    return standIn ? indexOf(standIn->path()) : -1;
}

QAccessibleInterface *TableAccessible::childAt(int x, int y) const {
    const IndexPath path = table()->indexPathAt(table()->viewport()->mapFromGlobal(QPoint(x, y)));
    return path.isValid() ? child(indexOf(path)) : nullptr;
}

// While the list has the keyboard, its widget holds the focus and m_current says which row is
// meant, so that row is reported. Otherwise the focus may be in a control inside, which the base
// class looks for.
QAccessibleInterface *TableAccessible::focusChild() const {
    if (table()->hasFocus() && table()->contains(table()->m_current))
        return child(indexOf(table()->m_current));
    return QAccessibleWidget::focusChild();
}

// A cell names itself; without one the table has to work out the name. A path that is no longer
// valid has none.
QString TableAccessible::nameOf(const IndexPath &path) const {
    if (const auto *cell = table()->cellForRow(path))
        return cell->accessibleName();
    return path.isValid() ? table()->nameOfHiddenRow(path) : QString();
}

QString TableAccessible::surroundingsOf(const IndexPath &path) const {
    // Also guards the access to m_sections below, as a cell may still have a path that is gone.
    if (!table()->contains(path))
        return {};
    const auto &section = table()->m_sections[size_t(path.section)];
    QStringList parts;
    if (path.row == 0)
        parts << section.header;
    // The only row of a section is first and last at once and gets both texts, joined as "header,
    // footer". A label as footer view comes before the plain text.
    if (path.row == table()->numberOfRows(path.section) - 1) {
        const auto *label = qobject_cast<const QLabel *>(section.footerView);
        parts << (label ? label->text() : section.footer);
    }
    // Otherwise a missing header or footer would leave a stray comma.
    parts.removeAll(QString());
    return parts.join(u", "_s);
}

QAccessible::State TableAccessible::stateOf(const IndexPath &path) const {
    QAccessible::State state;
    state.disabled = !Accessibility::isInReach(table());
    state.selectable = table()->isSelectable(path);
    state.selected = table()->isRowSelected(path);
    state.focusable = true;
    state.focused = table()->hasFocus() && path == table()->m_current;
    // While several rows can be selected in editing, ticks show the selection, so checked then
    // equals selected. At other times a row has no tick from here.
    state.checkable = table()->isEditing() && table()->isSelectingSeveral();
    state.checked = state.checkable && state.selected;
    return state;
}

void forgetGoneRows(TableView *table) {
    if (!QAccessible::isActive())
        return;
    if (auto *accessible = dynamic_cast<TableAccessible *>(QAccessible::queryAccessibleInterface(table)))
        accessible->forgetGoneRows();
}

// Null tells the caller that the object is neither a table nor a cell.
QAccessibleInterface *makeTableInterface(QObject *object) {
    if (auto *table = dynamic_cast<TableView *>(object))
        return new TableAccessible(table);
    if (auto *cell = dynamic_cast<TableViewCell *>(object))
        return new TableCellAccessible(cell);
    return nullptr;
}
