#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Kernel/MainLoop.h"

using Screen = KTUIValueSelectorViewController;

void Screen::reload() {
    if (isViewLoaded())
        tableView()->reloadData();
}

void Screen::setValues(const QVariantList &values) {
    m_values = values;
    // The table has the rows in their new order already.
    if (!m_isMovingRow)
        reload();
}

void Screen::setSelectedValues(const QVariantList &values) {
    m_selectedValues = values;
    reload();
}

void Screen::setAllowsMultipleSelection(bool allows) {
    m_allowsMultiple = allows;
    if (isViewLoaded())
        updateNavigationItems();
}

void Screen::setConfirmsSingleSelection(bool confirms) {
    m_confirmsSingle = confirms;
    if (isViewLoaded())
        updateNavigationItems();
}

void Screen::setCanEditValues(bool can) {
    m_canEdit = can;
    reload();
}

void Screen::setCanMoveValues(bool can) {
    m_canMove = can;
    reload();
}

void Screen::setFetchingValues(bool isFetching) {
    m_isFetching = isFetching;
    if (m_values.isEmpty())
        reload();
}

void Screen::setValuesFetchError(const Error &error) {
    m_fetchError = error;
    if (m_values.isEmpty())
        reload();
}

void Screen::setSplitValuesIndex(qsizetype index) {
    m_splitIndex = index;
    reload();
}

void Screen::KT_awakeWithContext(const QVariant &context) {
    if (context.metaType() == QMetaType::fromType<QVariantList>())
        setValues(context.toList());
}

QString Screen::emptyDescription() const {
    return localizedText(u"IsEmpty"_s);
}

// The bars

void Screen::viewWillAppear(bool animated) {
    TableViewController::viewWillAppear(animated);
    updateNavigationItems();
}

void Screen::updateNavigationItems() {
    const auto cancel =
        make<BarButtonItem>(localizedText(u"CancelButtonTitle"_s), [this] { cancelAction(); });
    if (confirmsSelection()) {
        navigationItem()->setLeftItems({cancel});
        navigationItem()->setRightItems({make<BarButtonItem>(
            localizedText(u"DoneButtonTitle"_s), [this] { doneAction(); }, BarButtonItem::Style::Done)});
        return;
    }
    // A selector that was pushed has a way back.
    const auto navigation = navigationController();
    const bool isAlone = navigation && navigation->viewControllers().size() == 1;
    navigationItem()->setLeftItems({});
    navigationItem()->setRightItems(isAlone ? BarButtonItems{cancel} : BarButtonItems());
}

void Screen::doneAction() {
    if (const auto delegate = m_delegate.lock())
        delegate->valueSelectorControllerDidSelectValues(this, m_selectedValues);
}

void Screen::cancelAction() {
    if (const auto delegate = m_delegate.lock())
        delegate->valueSelectorControllerDidCancel(this);
}

// The table

qsizetype Screen::firstSectionCount() const {
    return m_splitIndex > 0 ? std::min(m_splitIndex, m_values.size()) : m_values.size();
}

int Screen::numberOfSections(TableView *) {
    return m_valuesSection + 1 + (firstSectionCount() < m_values.size());
}

int Screen::numberOfRows(TableView *, int section) {
    if (section == m_valuesSection)
        return std::max(1, int(firstSectionCount()));
    return section == m_valuesSection + 1 ? int(m_values.size() - firstSectionCount()) : 0;
}

qsizetype Screen::valueIndexForIndexPath(const IndexPath &path) const {
    const bool isSecond = path.section == m_valuesSection + 1;
    if (!isSecond && path.section != m_valuesSection)
        return -1;
    const qsizetype index = path.row + (isSecond ? firstSectionCount() : 0);
    return index < (isSecond ? m_values.size() : firstSectionCount()) ? index : -1;
}

QVariant Screen::elementForRow(TableView *, const IndexPath &path) {
    return m_values.value(valueIndexForIndexPath(path));
}

TableViewCell *Screen::cellForRow(TableView *table, const IndexPath &path) {
    auto *cell = table->dequeue(u"KTUIValueSelectorViewControllerCellIdentifier"_s);
    const QVariant value = m_values.value(valueIndexForIndexPath(path));
    const bool isState = !value.isValid();
    cell->setTextAlignment(isState ? Qt::AlignHCenter : Qt::AlignLeft);
    cell->setTextColor(isState ? Theme::Color::TertiaryLabel : Theme::Color::Label);
    cell->setAccessory(!isState && m_selectedValues.contains(value) ? TableViewCell::Accessory::Checkmark
                                                                    : TableViewCell::Accessory::None);
    if (!isState)
        cell->setText(descriptionForValue(value));
    else if (m_fetchError)
        cell->setText(m_fetchError.localizedDescription());
    else
        cell->setText(m_isFetching ? localizedText(u"Loading"_s) : emptyDescription());
    return cell;
}

bool Screen::shouldHighlightRow(TableView *, const IndexPath &path) {
    return valueIndexForIndexPath(path) >= 0;
}

void Screen::didSelectRow(TableView *table, const IndexPath &path) {
    table->deselectRow(path, true);
    const qsizetype index = valueIndexForIndexPath(path);
    if (index < 0)
        return;
    const QVariant value = m_values[index];
    if (!m_allowsMultiple)
        m_selectedValues = {value};
    else if (!m_selectedValues.removeOne(value))
        m_selectedValues.append(value);
    reload();
    const QVariantList selected = m_selectedValues;
    const auto delegate = m_delegate.lock();
    if (!delegate)
        return;
    delegate->valueSelectorControllerDidChangeSelectedValues(this, selected);
    if (!confirmsSelection())
        delegate->valueSelectorControllerDidSelectValues(this, selected);
}

bool Screen::canEditRow(TableView *, const IndexPath &path) {
    return m_canEdit && valueIndexForIndexPath(path) >= 0;
}

bool Screen::canMoveRow(TableView *, const IndexPath &path) {
    return m_canMove && valueIndexForIndexPath(path) >= 0;
}

EditingStyle Screen::editingStyleForRow(TableView *, const IndexPath &path) {
    return canEditRow(nullptr, path) ? EditingStyle::Delete : EditingStyle::None;
}

void Screen::commitEditing(TableView *, EditingStyle style, const IndexPath &path) {
    const qsizetype index = valueIndexForIndexPath(path);
    const auto delegate = m_delegate.lock();
    if (delegate && style == EditingStyle::Delete && index >= 0)
        delegate->valueSelectorControllerRemoveValue(this, index);
}

IndexPath Screen::targetForMove(TableView *, const IndexPath &from, const IndexPath &proposed) {
    return valueIndexForIndexPath(proposed) >= 0 ? proposed : from;
}

void Screen::moveRow(TableView *, const IndexPath &from, const IndexPath &to) {
    const qsizetype start = valueIndexForIndexPath(from), end = valueIndexForIndexPath(to);
    const auto delegate = m_delegate.lock();
    if (!delegate || start < 0 || end < 0)
        return;
    QVariantList moved = m_values;
    moved.move(start, end);
    m_isMovingRow = true;
    delegate->valueSelectorControllerMoveValue(this, start, end);
    m_isMovingRow = false;
    // The table moves its row now, whatever has become of the values.
    if (m_values != moved)
        onMainWhileAlive(this, &KTUIValueSelectorViewController::reload);
}
