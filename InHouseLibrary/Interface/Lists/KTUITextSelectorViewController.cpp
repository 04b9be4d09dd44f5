/*
 * Puts a row for editing a value above a list of suggestions, and implements that row as a text
 * field. A chosen suggestion is copied into the edited value, and doneAction() reports that value
 * alone, as a list of one or none. Before the text field exists the value lives in the base class;
 * from then on the field's text is what counts.
 */
#include "InHouseLibrary/Interface/Lists/KTUITextSelectorViewController.h"

using Editable = KTUIEditableValueSelectorViewController;
using TextSelector = KTUITextSelectorViewController;

Editable::KTUIEditableValueSelectorViewController(TableView::Style style)
    : KTUIValueSelectorViewController(style) {
    // Section 0 belongs to the row that edits the value.
    setValuesSection(1);
}

int Editable::numberOfRows(TableView *table, int section) {
    if (section == 0)
        return 1;
    return values().isEmpty() ? 0 : KTUIValueSelectorViewController::numberOfRows(table, section);
}

TableViewCell *Editable::cellForRow(TableView *table, const IndexPath &path) {
    return path.section == 0 ? editionCell() : KTUIValueSelectorViewController::cellForRow(table, path);
}

void Editable::didSelectRow(TableView *table, const IndexPath &path) {
    // The index is negative for a row that isn't a suggestion. The value is taken over before the
    // inherited handling, so that anything it leads to already reads the new one.
    if (const qsizetype index = valueIndexForIndexPath(path); index >= 0)
        setEditedValue(values()[index]);
    KTUIValueSelectorViewController::didSelectRow(table, path);
}

void Editable::doneAction() {
    // The edited value is what the user sees; a suggestion that was chosen has become it.
    const auto delegate = this->delegate();
    if (!delegate)
        return;
    const QVariant value = editedValue();
    const QVariantList chosen = value.isValid() ? QVariantList{value} : QVariantList();
    delegate->valueSelectorControllerDidChangeSelectedValues(this, chosen);
    delegate->valueSelectorControllerDidSelectValues(this, chosen);
}

TextSelector::~KTUITextSelectorViewController() {
    // A cell that was never put into a widget has no parent to delete it.
    if (m_cell && !m_cell->parent())
        delete m_cell;
}

TableViewCell *TextSelector::editionCell() {
    if (!m_cell) {
        auto *field = new TextField;
        // A value set before the field existed was kept by the base class and enters the field
        // here.
        field->setText(Editable::editedValue().toString());
        field->setClearButtonMode(TextField::ViewMode::WhileEditing);
        field->setDelegate(sharedFrom(this));
        m_cell = new KTUIDetailTableViewCell(KTUIDetailTableViewCell::Type::Text);
        m_cell->setNameSize(0);
        m_cell->setRightTF(field);
    }
    return m_cell;
}

TextField *TextSelector::field() {
    editionCell();
    return m_cell->rightTF();
}

QVariant TextSelector::editedValue() const {
    const QString text = m_cell ? m_cell->rightTF()->text() : Editable::editedValue().toString();
    // An emptied field yields an invalid value, which doneAction() turns into an empty list.
    return text.isEmpty() ? QVariant() : text;
}

void TextSelector::setEditedValue(const QVariant &value) {
    Editable::setEditedValue(value);
    if (m_cell)
        m_cell->rightTF()->setText(value.toString());
}

void TextSelector::viewDidLoad() {
    Editable::viewDidLoad();
    // A click on a suggestion doesn't take the caret from the field.
    tableView()->viewport()->setFocusProxy(field());
}

void TextSelector::viewDidAppear(bool animated) {
    Editable::viewDidAppear(animated);
    field()->beginEditing();
}

void TextSelector::textFieldDidChange(TextField *) {
    // Text that has been typed over no longer stands for the chosen suggestion, so its mark goes.
    // Further keystrokes find nothing chosen and leave the list alone.
    if (!selectedValues().isEmpty())
        setSelectedValues({});
}

bool TextSelector::textFieldShouldReturn(TextField *) {
    doneAction();
    return true;
}
