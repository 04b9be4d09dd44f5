/*
 * Runs a table from which the user picks one value and, where allowed, adds, changes, deletes and
 * reorders values. Values and titles are two parallel lists; the title list may be shorter, and an
 * empty or absent title means that the value names itself. A row becomes a list index by
 * subtracting the rows ahead of the values, a number that can differ while editing. Edits set a
 * dirty mark, without which nothing is written to the user defaults. The outcome goes to a weakly
 * held delegate, which is the selector itself when a setting opened it.
 */
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Settings/Defaults.h"

#include <QKeyEvent>

using Selector = KTUIValueSelectorController;

namespace {
/// Escape cancels where Cancel is offered. Other ways to leave a sheet are its presenter's business.
class EscapeKey : public QObject {
public:
    EscapeKey(QObject *parent, std::function<bool()> cancel)
        : QObject(parent)
        , m_cancel(std::move(cancel)) {}
    // m_cancel runs only for a pressed Escape, because the tests before it stop everything else.
    // Its answer is the filter's: true ends the event here, false lets the table have the key.
    bool eventFilter(QObject *, QEvent *event) override {
        return event->type() == QEvent::KeyPress &&
               static_cast<QKeyEvent *>(event)->key() == Qt::Key_Escape && m_cancel();
    }

private:
    const std::function<bool()> m_cancel;
};
} // namespace

QWidget *Selector::loadView() {
    QWidget *table = KTUITableViewWithDatePickerViewController::loadView();
    // The table is the filter's parent and deletes it. While the list is being edited the key is
    // passed on and cancels nothing.
    table->installEventFilter(new EscapeKey(table, [this] {
        if (!m_showsCancel || isEditing())
            return false;
        cancel();
        return true;
    }));
    return table;
}

void Selector::viewDidLoad() {
    KTUITableViewWithDatePickerViewController::viewDidLoad();
    // Taps must arrive during editing too, since didSelectRow then opens the editor.
    tableView()->setAllowsSelectionDuringEditing(true);
    updateNavigationItemsForCurrentState();
}

void Selector::viewWillAppear(bool animated) {
    KTUITableViewWithDatePickerViewController::viewWillAppear(animated);
    // Who only looks changes nothing with the next key.
    if (m_selectedIndex != NotFound) {
        reload();
        tableView()->goOnFrom(shownPath(m_selectedIndex));
    }
    // An empty list that can grow would show no row at all, so editing starts at once to bring up
    // the row for adding. With a subclass's rows ahead of the values the screen isn't empty and
    // stays as it is.
    if (canAddValues() && !showsAddRow() && m_values.isEmpty() && currentRowOfFirstValue() == 0)
        setEditing(true);
}

void Selector::viewDidDisappear(Departure departure, bool animated) {
    KTUITableViewWithDatePickerViewController::viewDidDisappear(departure, animated);
    // A screen that is only covered comes back, so its edits wait. After cancel() the mark is gone
    // and nothing is written here.
    if (departure != Departure::Covered)
        saveValuesAndTitlesToUserDefaultsIfNeeded();
}

void Selector::reload() {
    if (isViewLoaded())
        tableView()->reloadData();
}

// The list

void Selector::setValues(const QVariantList &values) {
    m_values = values;
    // A list given from outside counts as saved. The chosen index isn't touched, so whoever
    // replaces the values sets it anew if it should follow its value.
    m_isDirty = false;
    reload();
}

void Selector::setTitles(const QStringList &titles) {
    m_titles = titles;
    m_isDirty = false;
    reload();
}

// Tried in turn are a map's "Title", its "title", an object's title and a string's own text. A
// plain number has none of them and gives a null string.
QString Selector::titleForValue(const QVariant &value) {
    if (value.metaType() == QMetaType::fromType<QVariantMap>()) {
        const QVariantMap map = value.toMap();
        return map.value(u"Title"_s, map.value(u"title"_s)).toString();
    }
    if (const auto object = objectOf(value))
        return object->valueForKey(u"title"_s).toString();
    return value.metaType() == QMetaType::fromType<QString>() ? value.toString() : QString();
}

QString Selector::titleForIndex(qsizetype index) const {
    // What a value is called by its user isn't a key.
    const QString title = m_titles.value(index);
    return title.isEmpty() ? titleForValue(m_values.value(index)) : localizedText(title);
}

void Selector::setIndexForSelectedValue(qsizetype index) {
    // The lambda reads m_selectedIndex when it is called, so the same code first clears the old
    // row and, after the assignment, marks the new one. An index outside the list finds no cell,
    // so NotFound just removes the mark.
    const auto check = [this](TableViewCell::Accessory accessory) {
        auto *cell = isViewLoaded() && m_selectedIndex >= 0 && m_selectedIndex < m_values.size()
                         ? tableView()->cellForRow(shownPath(m_selectedIndex))
                         : nullptr;
        if (cell)
            cell->setAccessory(accessory);
    };
    check(TableViewCell::Accessory::None);
    m_selectedIndex = index;
    check(TableViewCell::Accessory::Checkmark);
}

void Selector::fillTitles(qsizetype index) {
    while (m_titles.size() <= index)
        m_titles.append(QString());
}

void Selector::updateValue(const QVariant &value, const QString &title, qsizetype index) {
    if (index < 0 || index >= m_values.size())
        return;
    m_values[index] = value;
    // The title list grows only for a title that differs from the value's own. A slot that exists
    // is overwritten in either case, so the old title doesn't stay with the new value.
    if (!title.isNull() && title != titleForValue(value))
        fillTitles(index);
    if (index < m_titles.size())
        m_titles[index] = title;
    m_isDirty = true;
    reload();
}

void Selector::insertValue(const QVariant &value, const QString &title, qsizetype index) {
    // Dismissed first, because the path given to insertRows below is the data model's and isn't
    // converted as shownPath does it.
    dismissDatePicker();
    index = std::clamp(index, qsizetype(0), m_values.size());
    m_values.insert(index, value);
    const bool hasOwnTitle = title.isNull() || title == titleForValue(value);
    // Padding keeps the lists parallel. A titled value that enters at 3 when there are no titles
    // yet first gets three empty ones, then its own at 3. An untitled one needs a slot only if the
    // titles reach past its index.
    if (!hasOwnTitle && index > 0)
        fillTitles(index - 1);
    if (!hasOwnTitle || index < m_titles.size())
        m_titles.insert(index, hasOwnTitle ? QString() : title);
    m_isDirty = true;
    // The chosen value moves down when something enters at or above it. NotFound is -1 and stays,
    // as index is at least 0 here.
    if (m_selectedIndex >= index)
        ++m_selectedIndex;
    if (isViewLoaded())
        tableView()->insertRows({indexPathForIndex(index)});
}

void Selector::removeValueAndTitle(qsizetype index) {
    if (index < 0 || index >= m_values.size())
        return;
    dismissDatePicker();
    m_values.removeAt(index);
    if (index < m_titles.size())
        m_titles.removeAt(index);
    m_isDirty = true;
    // A choice at or after the removed index moves up by one. With 3 chosen, removing 1 gives 2,
    // the same value; removing the chosen 2 gives 1, the value before it; removing a chosen 0
    // gives -1, which is NotFound.
    const bool movesSelection = m_selectedIndex >= index;
    if (isViewLoaded())
        tableView()->deleteRows({indexPathForIndex(index)});
    if (movesSelection)
        setIndexForSelectedValue(m_selectedIndex - 1);
}

// Neither checks the indices nor tells the table. moveValueAndTitle does both itself, while
// moveRow answers a move made in the table.
void Selector::moveInLists(qsizetype from, qsizetype to) {
    // If both places lie past the titles, there is nothing to move. Otherwise the list is padded
    // up to the further place, since QList::move needs both indices to exist.
    if (std::min(from, to) < m_titles.size()) {
        fillTitles(std::max(from, to));
        m_titles.move(from, to);
    }
    m_values.move(from, to);
    m_isDirty = true;
    // The choice follows its value. With 2 chosen, a move from 1 to 3 makes it 1, and a move from
    // 3 to 1 makes it 3.
    if (m_selectedIndex == from)
        m_selectedIndex = to;
    else if (m_selectedIndex > from && m_selectedIndex <= to)
        --m_selectedIndex;
    else if (m_selectedIndex < from && m_selectedIndex >= to)
        ++m_selectedIndex;
}

void Selector::moveValueAndTitle(qsizetype from, qsizetype to) {
    if (from == to || std::min(from, to) < 0 || std::max(from, to) >= m_values.size())
        return;
    dismissDatePicker();
    moveInLists(from, to);
    if (isViewLoaded())
        tableView()->moveRow(indexPathForIndex(from), indexPathForIndex(to));
}

// The user defaults

void Selector::setUserDefaultsKeyForValues(const QString &valuesKey, const QString &titlesKey) {
    m_valuesKey = valuesKey;
    m_titlesKey = titlesKey;
    loadValuesAndTitlesFromUserDefaults();
}

void Selector::loadValuesAndTitlesFromUserDefaults() {
    // An empty key leaves its list alone, so titles set by code can go with loaded values.
    if (!m_valuesKey.isEmpty())
        setValues(Defaults::standard().array(m_valuesKey));
    if (!m_titlesKey.isEmpty())
        setTitles(QVariant(Defaults::standard().array(m_titlesKey)).toStringList());
}

void Selector::saveValuesAndTitlesToUserDefaultsIfNeeded() {
    if (!m_isDirty)
        return;
    if (!m_valuesKey.isEmpty()) {
        // The limit also cuts the list on the screen. With a limit of 10, 12 values become 10,
        // while 4 titles stay 4.
        if (m_values.size() > m_maxInDefaults) {
            m_values.resize(m_maxInDefaults);
            m_titles.resize(std::min(m_titles.size(), m_maxInDefaults));
            reload();
        }
        Defaults::standard().set(m_valuesKey, m_values);
        m_isDirty = false;
    }
    if (!m_titlesKey.isEmpty())
        Defaults::standard().set(m_titlesKey, QVariant(m_titles).toList());
}

// The bars

void Selector::setShowsCancelButton(bool shows) {
    m_showsCancel = shows;
    if (isViewLoaded())
        updateNavigationItemsForCurrentState();
}

void Selector::setShowsDoneButton(bool shows) {
    m_showsDone = shows;
    if (isViewLoaded())
        updateNavigationItemsForCurrentState();
}

std::shared_ptr<BarButtonItem> Selector::leftBarButtonItemForCurrentState() {
    if (!m_showsCancel || (isEditing() && m_editorFactory))
        return nullptr;
    return make<BarButtonItem>(localizedText(u"CancelButtonTitle"_s), [this] { cancel(); });
}

std::shared_ptr<BarButtonItem> Selector::rightBarButtonItemForCurrentState() {
    if (canAddValues())
        return editButtonItem();
    if (!m_showsDone)
        return nullptr;
    return make<BarButtonItem>(
        localizedText(u"DoneButtonTitle"_s), [this] { confirmSelectedValue(); }, BarButtonItem::Style::Done);
}

void Selector::updateNavigationItemsForCurrentState() {
    // A missing button becomes an empty list, which clears that side of the bar.
    const auto itemsOf = [](std::shared_ptr<BarButtonItem> item) {
        return item ? BarButtonItems{std::move(item)} : BarButtonItems();
    };
    navigationItem()->setLeftItems(itemsOf(leftBarButtonItemForCurrentState()));
    navigationItem()->setRightItems(itemsOf(rightBarButtonItemForCurrentState()));
}

// Editing

void Selector::setCanEditValues(bool can) {
    m_canEditValues = can;
    if (!isViewLoaded())
        return;
    updateNavigationItemsForCurrentState();
    if (isEditing())
        reload();
}

void Selector::setCanMoveValues(bool can) {
    m_canMoveValues = can;
    if (isEditing())
        reload();
}

void Selector::setClassForValueEditor(ControllerFactory factory) {
    m_editorFactory = std::move(factory);
    if (!isViewLoaded())
        return;
    updateNavigationItemsForCurrentState();
    if (isEditing())
        reload();
}

void Selector::setSectionForValues(int section) {
    m_section = section;
    reload();
}

void Selector::setRowOfFirstValue(int row) {
    m_firstRow = row;
    reload();
}

void Selector::setEditingRowOfFirstValue(int row) {
    m_editingFirstRow = row;
    reload();
}

void Selector::setEditing(bool isEditing, bool animated) {
    if (isEditing == this->isEditing())
        return;
    dismissDatePicker();
    // The base switches first, so numberOfRows already counts the row for adding when it is
    // inserted and no longer does when it is deleted.
    KTUITableViewWithDatePickerViewController::setEditing(isEditing, animated);
    const IndexPath addRow{m_section, int(m_values.size())};
    // One row can be animated only if it is the sole difference between the two modes, and addRow
    // is its place only if no rows stand ahead of the values. In other cases the whole table is
    // reloaded.
    if (!animated || !canAddValues() || m_firstRow != 0 || m_editingFirstRow != 0)
        reload();
    else if (isEditing)
        tableView()->insertRows({addRow});
    else
        tableView()->deleteRows({addRow});
    updateNavigationItemsForCurrentState();
}

std::shared_ptr<ViewController> Selector::presentEditorForValue(qsizetype index) {
    const auto controller = m_editorFactory ? m_editorFactory() : nullptr;
    auto *editor = dynamic_cast<KTUIValueEditorController *>(controller.get());
    if (!editor)
        return nullptr;
    editor->setContext(context());
    if (index >= 0 && index < m_values.size())
        editor->setValue(m_values[index], titleForIndex(index));
    // Both pointers are weak, so the completion keeps neither screen alive and skips one that is
    // gone.
    editor->setValueEditorCompletion(
        [self = std::weak_ptr(sharedFrom(this)), shown = std::weak_ptr(controller), index](
            const QVariant &value, const QString &title, const Error &error) {
            // An error or an invalid value changes nothing, but the editor still leaves. The index
            // is tested against the list as it is by then: if value 2 was edited and only two
            // values remain, the result is appended.
            if (const auto selector = self.lock(); selector && value.isValid() && !error) {
                if (index >= 0 && index < selector->m_values.size())
                    selector->updateValue(value, title, index);
                else
                    selector->insertValue(value, title, selector->m_values.size());
            }
            if (const auto leaving = shown.lock())
                KT_disappear(leaving.get());
        });
    const auto navigation = navigationController();
    if (!valueEditorPresentsModally() && navigation) {
        navigation->push(controller);
    } else if (std::dynamic_pointer_cast<NavigationController>(controller)) {
        present(controller);
    } else {
        // An editor that isn't pushed gets a navigation controller around it. The style is copied
        // because the wrapper is what is presented.
        const auto around = make<NavigationController>(controller);
        around->presentation()->setStyle(controller->presentation()->style());
        present(around);
    }
    return controller;
}

// Endings

void Selector::confirmSelectedValue() {
    // Saved first, so the delegate finds the stored list up to date.
    saveValuesAndTitlesToUserDefaultsIfNeeded();
    if (const auto delegate = m_delegate.lock())
        delegate->valueSelectorControllerDidSelectValue(this, selectedValue());
}

void Selector::cancel() {
    // This is what discards the edits: viewDidDisappear then has nothing to save. The lists in
    // memory keep them.
    m_isDirty = false;
    if (const auto delegate = m_delegate.lock())
        delegate->valueSelectorControllerDidCancel(this);
}

// Settings

void Selector::editSetting(const QVariantMap &setting, const ObjectPointer &) {
    m_relatedSetting = setting;
    if (const QVariant values = setting.value(u"Values"_s); values.isValid())
        setValues(values.toList());
    if (const QVariant titles = setting.value(u"Titles"_s); titles.isValid())
        setTitles(titles.toStringList());
    if (!m_defaults)
        m_defaults = std::make_shared<QVariantMap>();
    const QString key = setting.value(u"Key"_s).toString();
    // A choice already among the passed settings outranks the stored one. The lookup below needs
    // the values set above, and indexOf answers -1, the same as NotFound, for a value that isn't
    // listed.
    const QVariant value =
        m_defaults->contains(key) ? m_defaults->value(key) : Defaults::standard().value(key);
    setIndexForSelectedValue(value.isValid() ? m_values.indexOf(value) : NotFound);
    // The selector hears its own outcome. The pointer is weak, so it doesn't keep itself alive.
    setDelegate(sharedFrom(this));
}

QString Selector::descriptionForSetting(const QVariantMap &setting, const QVariantMap &defaults) const {
    const QString key = setting.value(u"Key"_s).toString();
    const QVariant value = defaults.contains(key) ? defaults.value(key) : Defaults::standard().value(key);
    return value.metaType() == QMetaType::fromType<QString>() ? value.toString() : QString();
}

void Selector::valueSelectorControllerDidSelectValue(Selector *selector, const QVariant &value) {
    // The choice goes into the shared settings map only; the standard defaults aren't written
    // here.
    if (selector == this && m_defaults && !m_relatedSetting.isEmpty())
        m_defaults->insert(m_relatedSetting.value(u"Key"_s).toString(), value);
    disappear();
}

void Selector::valueSelectorControllerDidCancel(Selector *) {
    disappear();
}

// The table

int Selector::numberOfRows(TableView *, int section) {
    if (section != m_section)
        return 0;
    // showsAddRow() adds 0 or 1: three values, one row ahead and the row for adding make 5.
    return int(m_values.size()) + currentRowOfFirstValue() + showsAddRow();
}

QVariant Selector::elementForRow(TableView *, const IndexPath &path) {
    return path.section == m_section ? m_values.value(indexForRow(path.row)) : QVariant();
}

TableViewCell *Selector::cellForRow(TableView *table, const IndexPath &path) {
    auto *cell = dequeueCell(table);
    const qsizetype index = indexForRow(path.row);
    const bool isValue = index >= 0 && index < m_values.size();
    // Cells are reused, so each property is set for both kinds of row; otherwise a value could
    // keep the indentation of the row for adding.
    cell->setText(isValue ? titleForIndex(index) : localizedText(u"Add"_s) + u"..."_s);
    cell->setIndentationLevel(!isValue);
    cell->setEditingAccessory(
        !isValue || canAddValues() ? TableViewCell::Accessory::Disclosure : TableViewCell::Accessory::None);
    cell->setAccessory(isValue && index == m_selectedIndex ? TableViewCell::Accessory::Checkmark
                                                           : TableViewCell::Accessory::None);
    return cell;
}

void Selector::didSelectRow(TableView *table, const IndexPath &path) {
    if (path.section != m_section)
        return KTUITableViewWithDatePickerViewController::didSelectRow(table, path);
    table->deselectRow(indexPathFromDataModelIndexPath(path), true);
    const qsizetype index = indexForRow(path.row);
    if (index < 0)
        return;
    if (index >= m_values.size()) {
        presentEditorForValue(NotFound);
        return;
    }
    if (isEditing() && canAddValues()) {
        presentEditorForValue(index);
        return;
    }
    setIndexForSelectedValue(index);
    // Stored before the delegate hears, as in confirmSelectedValue. With a Done button the tap
    // only moves the check mark, and the report waits for that method.
    saveValuesAndTitlesToUserDefaultsIfNeeded();
    const auto delegate = m_delegate.lock();
    if (delegate && !m_showsDone)
        delegate->valueSelectorControllerDidSelectValue(this, m_values.value(index));
}

bool Selector::canEditRow(TableView *, const IndexPath &path) {
    return path.section == m_section && isEditing() && m_canEditValues;
}

EditingStyle Selector::editingStyleForRow(TableView *, const IndexPath &path) {
    const qsizetype index = indexForRow(path.row);
    if (path.section != m_section || !m_canEditValues || index < 0)
        return EditingStyle::None;
    if (index < m_values.size())
        return EditingStyle::Delete;
    // A screen reader's user presses the row itself.
    return Accessibility::isActive() ? EditingStyle::None : EditingStyle::Insert;
}

void Selector::commitEditing(TableView *, EditingStyle style, const IndexPath &path) {
    if (style == EditingStyle::Insert)
        presentEditorForValue(NotFound);
    else if (style == EditingStyle::Delete)
        removeValueAndTitle(indexForRow(path.row));
}

bool Selector::canMoveRow(TableView *, const IndexPath &path) {
    const qsizetype index = indexForRow(path.row);
    return path.section == m_section && m_canMoveValues && index >= 0 && index < m_values.size();
}

IndexPath Selector::targetForMove(TableView *table, const IndexPath &from, const IndexPath &proposed) {
    // A drop among the rows ahead or on the row for adding goes back to where it began, which
    // keeps the indices in moveRow within the list.
    return canMoveRow(table, proposed) ? proposed : from;
}

void Selector::moveRow(TableView *, const IndexPath &from, const IndexPath &to) {
    moveInLists(indexForRow(from.row), indexForRow(to.row));
}
