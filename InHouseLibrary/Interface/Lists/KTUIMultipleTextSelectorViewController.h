#pragma once

#include "InHouseLibrary/Interface/Controls/KTUIItemsTextField.h"
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorWithTextFieldController.h"

/// Takes several texts, with the ones used lately below the field. Those that the field holds already can't
/// be chosen again, unless duplicates are allowed.
class KTUIMultipleTextSelectorViewController : public KTUIValueSelectorWithTextFieldController,
                                               public KTUIItemsTextFieldDelegate {
public:
    using KTUIValueSelectorWithTextFieldController::KTUIValueSelectorWithTextFieldController;

    QStringList items();
    void setItems(const QStringList &items);
    /// A list of texts.
    QVariant selectedValue() override { return items(); }
    bool allowsDuplicates() const { return m_allowsDuplicates; }
    void setAllowsDuplicates(bool allows);
    KTUIItemsTextField *itemsTextField();
    void confirmSelectedValue() override;

    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    int heightForRow(TableView *table, const IndexPath &path) override;
    bool shouldHighlightRow(TableView *table, const IndexPath &path) override;

    void itemsTextFieldShouldChangeHeight(KTUIItemsTextField *, int height) override;
    bool itemsTextFieldShouldAddItem(KTUIItemsTextField *, const QString &text, bool *clearText) override;
    void itemsTextFieldDidAddItem(KTUIItemsTextField *, const QString &text) override;
    void itemsTextFieldDidChangeItems(KTUIItemsTextField *) override;

protected:
    TextField *makeTextField() override;
    void updateTextWithSelectedText(const QString &text) override;

private:
    bool isTaken(const IndexPath &path);

    /// They go to the top once nobody chooses any more.
    QStringList m_chosen;
    bool m_allowsDuplicates = false, m_isLayoutRequested = false;
};
