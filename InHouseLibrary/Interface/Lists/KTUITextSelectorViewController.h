#pragma once

#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorViewController.h"
#include "Platform/Interface/TextField.h"

/// A value to edit, with suggestions below it. A subclass supplies the row that edits it.
class KTUIEditableValueSelectorViewController : public KTUIValueSelectorViewController {
public:
    explicit KTUIEditableValueSelectorViewController(TableView::Style style = TableView::Style::Grouped);

    virtual QVariant editedValue() const { return m_editedValue; }
    virtual void setEditedValue(const QVariant &value) { m_editedValue = value; }

    int numberOfRows(TableView *table, int section) override;
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    /// A tapped suggestion becomes the edited value.
    void didSelectRow(TableView *table, const IndexPath &path) override;

protected:
    /// The same one each time.
    virtual TableViewCell *editionCell() { return nullptr; }
    void doneAction() override;

private:
    QVariant m_editedValue;
};

/// A text with suggestions. Return does what Done does.
class KTUITextSelectorViewController : public KTUIEditableValueSelectorViewController,
                                       public TextFieldDelegate {
public:
    using KTUIEditableValueSelectorViewController::KTUIEditableValueSelectorViewController;
    ~KTUITextSelectorViewController() override;

    QVariant editedValue() const override;
    void setEditedValue(const QVariant &value) override;
    void viewDidLoad() override;
    void viewDidAppear(bool animated) override;
    void textFieldDidChange(TextField *) override;
    bool textFieldShouldReturn(TextField *) override;

protected:
    TableViewCell *editionCell() override;

private:
    TextField *field();
    QPointer<KTUIDetailTableViewCell> m_cell;
};
