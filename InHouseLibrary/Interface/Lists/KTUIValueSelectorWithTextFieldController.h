#pragma once

#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorController.h"

class TextField;

/// Takes a text, with the ones used lately below the field: ten of them, unless another number is set. A tap
/// puts one into the field; the user deletes them by swiping. Confirming puts the text on top of them.
class KTUIValueSelectorWithTextFieldController : public KTUIValueSelectorController {
public:
    explicit KTUIValueSelectorWithTextFieldController(TableView::Style style = TableView::Style::Grouped);
    ~KTUIValueSelectorWithTextFieldController() override;

    QString text();
    void setText(const QString &text);
    TextField *textField();
    QVariant selectedValue() override { return text(); }
    void confirmSelectedValue() override;
    void cancel() override;

    void viewDidLoad() override;
    void viewDidAppear(bool animated) override;
    int numberOfSections(TableView *) override { return 2; }
    int numberOfRows(TableView *table, int section) override;
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    bool canEditRow(TableView *, const IndexPath &) override { return true; }
    bool shouldHighlightRow(TableView *table, const IndexPath &path) override;
    void didSelectRow(TableView *table, const IndexPath &path) override;

protected:
    virtual TextField *makeTextField();
    /// Puts a text on top of the ones used lately.
    void addOrPromoteText(const QString &text);
    /// One of them was tapped. It stays where it is, or the next tap would meet another one.
    virtual void updateTextWithSelectedText(const QString &text);

private:
    KTUIDetailTableViewCell *cellWithTextField();
    // Made at its first use.
    QPointer<KTUIDetailTableViewCell> m_cellWithTextField;
};
