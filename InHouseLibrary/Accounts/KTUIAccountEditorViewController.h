#pragma once

#include "InHouseLibrary/Accounts/KTACAccount.h"
#include "InHouseLibrary/Interface/Lists/KTUIValueEditorController.h"
#include "InHouseLibrary/Interface/Settings/KTUIDescriptionBasedTableViewManager.h"

class SegmentsCell;
struct AccountQuestion;

/// Edits a storage account, and checks it with its server before it hands it back. It stores nothing.
///
/// It works on copies: an account that was given never changes. Where the check fails, the user is told why,
/// and Done takes the account all the same when it is pressed again.
class KTUIAccountEditorViewController : public KTUITableViewOrientable,
                                        public KTUIValueEditorController,
                                        public KTUIValueSelectorControllerDelegate,
                                        public KTUIDescriptionBasedTableViewManagerDelegate {
public:
    KTUIAccountEditorViewController()
        : KTUITableViewOrientable(TableView::Style::Grouped) {}
    /// With a new account.
    void init();

    /// As the fields say.
    KTACAccount::Pointer account();
    void setAccount(const KTACAccount::Pointer &account);
    /// The types that are offered. At first all that can be used here.
    void setAvailableAccountTypeIdentifiers(const QStringList &identifiers);
    void setShowsFolderField(bool shows);

    /// A list of type identifiers.
    void setContext(const QVariant &context) override;
    void setValue(const QVariant &value, const QString &title) override;
    void setValueEditorCompletion(Completion completion) override { m_completion = std::move(completion); }

    /// Ends the check that runs, else the editing.
    void cancelEditing();
    void doneEditing();
    bool isChecking() const { return bool(m_check); }

    QString pageViewName() const override { return u"Account editor"_s; }
    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    void viewDidAppear(bool animated) override;

    int numberOfSections(TableView *) override { return 3; }
    int numberOfRows(TableView *table, int section) override;
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    QVariant elementForRow(TableView *table, const IndexPath &path) override;
    QString titleForFooter(TableView *table, int section) override;
    int heightForRow(TableView *table, const IndexPath &path) override;
    bool canEditRow(TableView *, const IndexPath &) override { return false; }
    bool shouldIndentWhileEditing(TableView *, const IndexPath &) override { return false; }
    EditingStyle editingStyleForRow(TableView *, const IndexPath &) override { return EditingStyle::None; }
    bool shouldHighlightRow(TableView *table, const IndexPath &path) override;
    void didSelectRow(TableView *table, const IndexPath &path) override;

    void valueSelectorControllerDidSelectValue(KTUIValueSelectorController *, const QVariant &value) override;
    void valueSelectorControllerDidCancel(KTUIValueSelectorController *) override;
    void descriptionBasedTableViewManagerAsksPushViewController(KTUIDescriptionBasedTableViewManager *,
        const std::shared_ptr<ViewController> &controller, bool animated) override;

protected:
    QWidget *loadView() override;

private:
    class FieldCell;
    class BusyView;
    using Type = std::shared_ptr<KTACAccountType>;

    FieldCell *makeField(const QString &name, const QString &placeholder, Qt::InputMethodHints hints = {});
    /// The rows of the last section ahead of the type's options.
    QList<TableViewCell *> detailCells() const;
    /// All that can be typed into, from top to bottom.
    QList<FieldCell *> shownFields() const;
    IndexPath indexPathOf(const TableViewCell *cell) const;
    void goOnFrom(FieldCell *cell);

    /// The type that the user has chosen; null when there is none.
    const Type &type() const { return m_type; }
    void setType(const Type &type);
    void typeDidChange();
    void chooseType();
    bool showsTypeSegments();
    bool isLinked() const;

    void updateUIWithModel();
    /// An address that was copied says what its server speaks.
    void takeTypeOf(const QString &scheme);
    void updateModelWithUI();
    /// Of those that the type lets the user set.
    QVariantMap settableValues() const;
    bool areFieldsValid() const;
    void fieldsDidChange();
    void updateDoneButton();
    bool hasChanges() const { return m_isDirty || settableValues() != m_knownOptions; }

    void beginCheck();
    void checkDidEnd(
        const std::shared_ptr<KTNSProgress> &check, const KTACAccount::Pointer &checked, bool isValid);
    void endCheck();
    void ask(const AccountQuestion &question);
    void finish(const QVariant &value);
    void linkOrUnlink();
    /// What has been entered since it began stays.
    void takeLink(const KTACAccount &linked, const QString &formerTitle);
    void updateLinkCells();
    void resized();

    KTACAccount::Pointer m_account;
    Type m_type;
    QStringList m_typeIdentifiers;
    Completion m_completion;
    std::shared_ptr<KTUIDescriptionBasedTableViewManager> m_options;
    /// What they were when the account was given, or last checked.
    QVariantMap m_knownOptions;
    std::shared_ptr<KTNSProgress> m_check;
    std::shared_ptr<BarButtonItem> m_doneItem;
    FieldCell *m_title = nullptr, *m_server = nullptr, *m_folder = nullptr, *m_user = nullptr,
              *m_password = nullptr;
    KTUIDetailTableViewCell *m_typeRow = nullptr, *m_pickedFolder = nullptr, *m_certificate = nullptr;
    SegmentsCell *m_segments = nullptr;
    TableViewCell *m_link = nullptr;
    QPointer<BusyView> m_busyView;
    bool m_showsFolderField = true, m_isFilling = false, m_isDirty = false, m_isLinking = false;
    /// The next Done takes the account as it is.
    bool m_skipsCheck = false;
    /// Whether the password has gone to this server without TLS before.
    bool m_wasPlain = false;
    bool m_hadSegments = false;
    int m_linkAttempt = 0;
};
