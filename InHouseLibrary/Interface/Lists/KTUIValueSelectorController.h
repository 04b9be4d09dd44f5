#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUISettingsCustomViewController.h"
#include "InHouseLibrary/Interface/Lists/KTUITableViewWithDatePickerViewController.h"
#include "InHouseLibrary/Interface/Lists/KTUIValueEditorController.h"

class KTUIValueSelectorController;

/// Hears how a choice ends. Whoever shows the selector takes it away.
class KTUIValueSelectorControllerDelegate {
public:
    virtual ~KTUIValueSelectorControllerDelegate() = default;
    virtual void valueSelectorControllerDidSelectValue(
        KTUIValueSelectorController *, const QVariant &value) = 0;
    virtual void valueSelectorControllerDidCancel(KTUIValueSelectorController *) = 0;
};

/// Chooses one value from a list, which it can keep in the user defaults and let the user edit. The chosen
/// row has a check mark. Opened from a settings entry, it puts the choice among the settings and leaves.
///
/// (The list that a coordinator leads is KTUIValueSelectorViewController.)
class KTUIValueSelectorController : public KTUITableViewWithDatePickerViewController,
                                    public KTUISettingsCustomViewController,
                                    public KTUIValueSelectorControllerDelegate {
public:
    using ControllerFactory = std::function<std::shared_ptr<ViewController>()>;
    static constexpr qsizetype NotFound = -1;

    explicit KTUIValueSelectorController(TableView::Style style = TableView::Style::Grouped)
        : KTUITableViewWithDatePickerViewController(style) {}
    void setDelegate(std::weak_ptr<KTUIValueSelectorControllerDelegate> delegate) {
        m_delegate = std::move(delegate);
    }

    const QVariantList &values() const { return m_values; }
    void setValues(const QVariantList &values);
    /// Keys of texts, or texts. A value without one has the title that is its own.
    const QStringList &titles() const { return m_titles; }
    void setTitles(const QStringList &titles);
    /// Whether the user has edited the list since it was set or saved.
    bool isDirty() const { return m_isDirty; }
    /// NotFound when nothing is chosen.
    qsizetype indexForSelectedValue() const { return m_selectedIndex; }
    void setIndexForSelectedValue(qsizetype index);
    /// Invalid when nothing is chosen.
    virtual QVariant selectedValue() { return m_values.value(m_selectedIndex); }
    static QString titleForValue(const QVariant &value);

    // What the user can do.
    void setShowsCancelButton(bool shows);
    /// Without it, a tap reports the value at once.
    void setShowsDoneButton(bool shows);
    bool canEditValues() const { return m_canEditValues; }
    void setCanEditValues(bool can);
    bool canMoveValues() const { return m_canMoveValues; }
    void setCanMoveValues(bool can);
    /// Makes the screen for adding and editing values, a KTUIValueEditorController. Without one there is
    /// neither.
    void setClassForValueEditor(ControllerFactory factory);
    virtual QVariant context() const { return m_context; }
    void setContext(const QVariant &context) { m_context = context; }
    virtual bool valueEditorPresentsModally() const { return m_editorIsModal; }
    void setValueEditorPresentsModally(bool isModal) { m_editorIsModal = isModal; }

    // Changes of the list.
    virtual void updateValue(const QVariant &value, const QString &title, qsizetype index);
    /// A null title leaves the value its own. An index beyond the list appends.
    virtual void insertValue(const QVariant &value, const QString &title, qsizetype index);
    virtual void removeValueAndTitle(qsizetype index);
    virtual void moveValueAndTitle(qsizetype from, qsizetype to);

    /// Loads the list and keeps it there from then on. What is edited is saved when a value is chosen and
    /// when the screen leaves, but not when the user cancels.
    void setUserDefaultsKeyForValues(const QString &valuesKey, const QString &titlesKey = {});
    /// The first ones are kept. No limit unless set.
    void setMaxNumberOfValuesInUserDefaults(qsizetype number) { m_maxInDefaults = number; }
    virtual void loadValuesAndTitlesFromUserDefaults();
    virtual void saveValuesAndTitlesToUserDefaultsIfNeeded();

    // Endings.
    /// What Done does. Also for the end handler of a presentation that the user swiped away.
    virtual void confirmSelectedValue();
    virtual void cancel();

    // Opened from the settings.
    const KTUISettingsValues &defaults() const override { return m_defaults; }
    void setDefaults(const KTUISettingsValues &defaults) override { m_defaults = defaults; }
    void editSetting(const QVariantMap &setting, const ObjectPointer &helper) override;
    QString descriptionForSetting(const QVariantMap &setting, const QVariantMap &defaults) const override;
    const QVariantMap &relatedSetting() const { return m_relatedSetting; }
    void valueSelectorControllerDidSelectValue(KTUIValueSelectorController *, const QVariant &value) override;
    void valueSelectorControllerDidCancel(KTUIValueSelectorController *) override;

    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    void viewDidDisappear(Departure departure, bool animated) override;
    void setEditing(bool isEditing, bool animated = false) override;

    // The table. A subclass with sections or leading rows of its own answers for them.
    int numberOfRows(TableView *table, int section) override;
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    QVariant elementForRow(TableView *table, const IndexPath &path) override;
    bool canEditRow(TableView *table, const IndexPath &path) override;
    bool canMoveRow(TableView *table, const IndexPath &path) override;
    void commitEditing(TableView *table, EditingStyle style, const IndexPath &path) override;
    void moveRow(TableView *table, const IndexPath &from, const IndexPath &to) override;
    void didSelectRow(TableView *table, const IndexPath &path) override;
    EditingStyle editingStyleForRow(TableView *table, const IndexPath &path) override;
    IndexPath targetForMove(TableView *table, const IndexPath &from, const IndexPath &proposed) override;

protected:
    QWidget *loadView() override;
    /// Where the values stand in the table; the rows ahead of them are the subclass's.
    int sectionForValues() const { return m_section; }
    void setSectionForValues(int section);
    void setRowOfFirstValue(int row);
    void setEditingRowOfFirstValue(int row);
    int currentRowOfFirstValue() const { return isEditing() ? m_editingFirstRow : m_firstRow; }
    IndexPath indexPathForIndex(qsizetype index) const {
        return {m_section, int(index) + currentRowOfFirstValue()};
    }
    /// As the user reads it.
    QString titleForIndex(qsizetype index) const;
    /// The cell of a value, or of "Add…".
    virtual TableViewCell *dequeueCell(TableView *table) { return table->dequeue(u"SelectorCell"_s); }

    virtual std::shared_ptr<BarButtonItem> leftBarButtonItemForCurrentState();
    virtual std::shared_ptr<BarButtonItem> rightBarButtonItemForCurrentState();
    /// Shows the two above.
    void updateNavigationItemsForCurrentState();

    std::shared_ptr<KTUIValueSelectorControllerDelegate> delegate() const { return m_delegate.lock(); }
    bool canAddValues() const { return m_canEditValues && m_editorFactory; }
    /// Whether "Add…" follows the values. An empty list without it begins to be edited when it appears.
    virtual bool showsAddRow() const { return isEditing() && canAddValues(); }

    /// For NotFound, of a new value. Answers the editor; null when there is none.
    virtual std::shared_ptr<ViewController> presentEditorForValue(qsizetype index);

    void reload();

private:
    /// Of the value that a row of the table shows; beyond the list for "Add…", negative for rows ahead.
    qsizetype indexForRow(int row) const { return row - currentRowOfFirstValue(); }
    void moveInLists(qsizetype from, qsizetype to);
    /// Names all titles up to this one, so that they can be changed by index.
    void fillTitles(qsizetype index);
    IndexPath shownPath(qsizetype index) const {
        return indexPathFromDataModelIndexPath(indexPathForIndex(index));
    }

    std::weak_ptr<KTUIValueSelectorControllerDelegate> m_delegate;
    QVariantList m_values;
    QStringList m_titles;
    qsizetype m_selectedIndex = NotFound, m_maxInDefaults = std::numeric_limits<qsizetype>::max();
    int m_section = 0, m_firstRow = 0, m_editingFirstRow = 0;
    bool m_isDirty = false, m_showsCancel = false, m_showsDone = false;
    bool m_canEditValues = false, m_canMoveValues = false, m_editorIsModal = false;
    ControllerFactory m_editorFactory;
    QVariant m_context;
    QString m_valuesKey, m_titlesKey;
    KTUISettingsValues m_defaults;
    QVariantMap m_relatedSetting;
};
