#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorWithTextFieldController.h"

#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/TextField.h"

using Selector = KTUIValueSelectorWithTextFieldController;

Selector::KTUIValueSelectorWithTextFieldController(TableView::Style style)
    : KTUIValueSelectorController(style) {
    setCanEditValues(true);
    setSectionForValues(1);
    setMaxNumberOfValuesInUserDefaults(10);
    setShowsCancelButton(true);
    setShowsDoneButton(true);
}

Selector::~KTUIValueSelectorWithTextFieldController() {
    // Once the table has shown it, the table owns it.
    if (m_cellWithTextField && !m_cellWithTextField->parent())
        delete m_cellWithTextField;
}

KTUIDetailTableViewCell *Selector::cellWithTextField() {
    if (!m_cellWithTextField) {
        m_cellWithTextField = new KTUIDetailTableViewCell(KTUIDetailTableViewCell::Type::Text);
        m_cellWithTextField->setNameSize(0);
        m_cellWithTextField->setRightTF(makeTextField());
    }
    return m_cellWithTextField;
}

TextField *Selector::makeTextField() {
    auto *field = new TextField;
    field->setClearButtonMode(TextField::ViewMode::WhileEditing);
    QObject::connect(field, &QLineEdit::returnPressed, field, [this] { confirmSelectedValue(); });
    return field;
}

TextField *Selector::textField() {
    return cellWithTextField()->rightTF();
}

QString Selector::text() {
    return textField()->text();
}

void Selector::setText(const QString &text) {
    cellWithTextField()->setString(text);
}

void Selector::viewDidLoad() {
    KTUIValueSelectorController::viewDidLoad();
    // A click on a text below doesn't take the caret from the field.
    tableView()->viewport()->setFocusProxy(textField());
    textField()->setAccessibleName(title());
}

void Selector::viewDidAppear(bool animated) {
    KTUIValueSelectorController::viewDidAppear(animated);
    textField()->beginEditing();
}

void Selector::addOrPromoteText(const QString &text) {
    if (text.trimmed().isEmpty())
        return;
    const qsizetype index = values().indexOf(text);
    if (index < 0)
        insertValue(text, {}, 0);
    else
        moveValueAndTitle(index, 0);
}

void Selector::updateTextWithSelectedText(const QString &text) {
    setText(text);
    Accessibility::announce(text);
}

void Selector::confirmSelectedValue() {
    textField()->endEditing();
    addOrPromoteText(text());
    KTUIValueSelectorController::confirmSelectedValue();
}

void Selector::cancel() {
    // The end of editing may still change the list.
    textField()->endEditing();
    KTUIValueSelectorController::cancel();
}

int Selector::numberOfRows(TableView *table, int section) {
    return section == 0 ? 1 : KTUIValueSelectorController::numberOfRows(table, section);
}

TableViewCell *Selector::cellForRow(TableView *table, const IndexPath &path) {
    return path.section == 0 ? cellWithTextField() : KTUIValueSelectorController::cellForRow(table, path);
}

bool Selector::shouldHighlightRow(TableView *, const IndexPath &path) {
    return path.section != 0;
}

void Selector::didSelectRow(TableView *table, const IndexPath &path) {
    table->deselectRow(path);
    if (path.section == 0)
        return;
    const QString text = values().value(path.row).toString();
    table->scrollToRow({0, 0}, TableView::Scroll::Nearest);
    updateTextWithSelectedText(text);
}
