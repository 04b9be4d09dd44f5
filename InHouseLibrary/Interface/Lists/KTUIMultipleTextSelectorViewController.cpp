/*
 * Collects several texts in a field of items and keeps the rows of values below in step with it. A
 * chosen row puts its text into the field through updateTextWithSelectedText(). The field's
 * delegate calls are answered here: they refuse duplicates, record added texts and reload the
 * rows.
 */
#include "InHouseLibrary/Interface/Lists/KTUIMultipleTextSelectorViewController.h"

#include "Platform/Kernel/MainLoop.h"

using Selector = KTUIMultipleTextSelectorViewController;

TextField *Selector::makeTextField() {
    auto *field = new KTUIItemsTextField;
    field->setDelegate(sharedFrom(this));
    QObject::connect(field, &QLineEdit::returnPressed, field, [this, field] {
        if (!field->hasText())
            confirmSelectedValue();
    });
    return field;
}

KTUIItemsTextField *Selector::itemsTextField() {
    return static_cast<KTUIItemsTextField *>(textField());
}

QStringList Selector::items() {
    return QVariant(itemsTextField()->items()).toStringList();
}

void Selector::setItems(const QStringList &items) {
    itemsTextField()->setItems(QVariant(items).toList());
    reload();
}

void Selector::setAllowsDuplicates(bool allows) {
    m_allowsDuplicates = allows;
    reload();
}

void Selector::confirmSelectedValue() {
    // The list is emptied first, so confirming again doesn't repeat the moves. Each text goes to
    // position 0 in turn: after choosing A, then B, B stands above A.
    for (const QString &text : std::exchange(m_chosen, {}))
        moveValueAndTitle(values().indexOf(text), 0);
    // What is typed becomes an item.
    itemsTextField()->endEditing();
    KTUIValueSelectorController::confirmSelectedValue();
}

void Selector::updateTextWithSelectedText(const QString &text) {
    // Noted even if the field holds the text already, so that it still goes to the top.
    m_chosen << text;
    if (m_allowsDuplicates || !items().contains(text))
        itemsTextField()->addItem(text);
}

// The table

bool Selector::isTaken(const IndexPath &path) {
    return path.section == sectionForValues() && !m_allowsDuplicates &&
           itemsTextField()->items().contains(values().value(path.row));
}

TableViewCell *Selector::cellForRow(TableView *table, const IndexPath &path) {
    auto *cell = KTUIValueSelectorWithTextFieldController::cellForRow(table, path);
    // Both colours are set, because a reused cell may still have the grey of a taken row.
    if (path.section == sectionForValues())
        cell->setTextColor(isTaken(path) ? Theme::Color::TertiaryLabel : Theme::Color::Label);
    return cell;
}

int Selector::heightForRow(TableView *table, const IndexPath &path) {
    const int height = KTUIValueSelectorWithTextFieldController::heightForRow(table, path);
    // The line below the row takes one.
    const int fieldHeight = textField()->sizeHint().height() + 1;
    // Only rows outside the values grow with the field: with a height of 44 and a hint of 60, the
    // row gets 61.
    return path.section == sectionForValues() ? height : std::max(height, fieldHeight);
}

bool Selector::shouldHighlightRow(TableView *table, const IndexPath &path) {
    return KTUIValueSelectorWithTextFieldController::shouldHighlightRow(table, path) && !isTaken(path);
}

// The field

void Selector::itemsTextFieldShouldChangeHeight(KTUIItemsTextField *, int) {
    // Several requests before the main loop's next turn make one reload. The flag is cleared
    // before reloading, so that a request made during the reload is posted again.
    if (std::exchange(m_isLayoutRequested, true))
        return;
    onMainWhileAlive(this, [](Selector &self) {
        self.m_isLayoutRequested = false;
        if (self.isViewLoaded())
            self.tableView()->reloadRows({{0, 0}});
    });
}

bool Selector::itemsTextFieldShouldAddItem(KTUIItemsTextField *, const QString &text, bool *) {
    return m_allowsDuplicates || !items().contains(text);
}

void Selector::itemsTextFieldDidAddItem(KTUIItemsTextField *, const QString &text) {
    addOrPromoteText(text);
}

void Selector::itemsTextFieldDidChangeItems(KTUIItemsTextField *) {
    // Which rows are taken depends on the items, so their colours must be set anew.
    reload();
}
