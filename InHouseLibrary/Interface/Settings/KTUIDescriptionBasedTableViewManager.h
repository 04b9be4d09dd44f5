#pragma once

#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorController.h"
#include "InHouseLibrary/Interface/Settings/KTUISettingsHelper.h"
#include "InHouseLibrary/Interface/Settings/SettingsDescriptionWords.h"
#include "Platform/Kernel/MainLoop.h"

class KTUIDescriptionBasedTableViewManager;

class KTUIDescriptionBasedTableViewManagerDelegate {
public:
    virtual ~KTUIDescriptionBasedTableViewManagerDelegate() = default;
    /// Shows a screen that a row opens.
    virtual void descriptionBasedTableViewManagerAsksPushViewController(
        KTUIDescriptionBasedTableViewManager *, const std::shared_ptr<ViewController> &, bool animated) = 0;
};

/// Fills a table from a settings description and collects what the user changes. Storing that is its owner's
/// business. Main thread only.
///
/// Conditions are asked when a description is loaded, everything else whenever a row is shown.
class KTUIDescriptionBasedTableViewManager : public Object,
                                             public SettingsDescriptionWords,
                                             public TableViewDataSource,
                                             public TableViewDelegate,
                                             public KTUIEditableTableViewCellDelegate,
                                             public KTUIValueSelectorControllerDelegate {
public:
    /// The entry that begins it, an empty one for rows before the first group, and its rows.
    struct Section {
        QVariantMap group;
        QList<QVariantMap> rows;
    };

    /// What is shown: conditions and system versions are obeyed.
    static QList<Section> filterDescription(const QVariantList &entries, const ObjectPointer &helper);
    /// One for each value; empty ones that a formatter makes are filled in.
    static QStringList titlesForMultiValueDescription(const QVariantMap &entry);
    /// What a "@selector:" text stands for; every other value stands for itself.
    static QVariant valueOrSelectorReturnValueForValue(
        const QVariant &value, const ObjectPointer &helper, const KTUISettingsHelper::Call &call = {});

    void setDelegate(std::weak_ptr<KTUIDescriptionBasedTableViewManagerDelegate> delegate) {
        m_delegate = std::move(delegate);
    }
    void setCellsDescriptionAndHelperFromFile(const QString &name);
    void setCellsDescriptionAndHelperFiltering(const QVariantMap &description);
    void setCellsDescriptionFiltering(const QVariantList &entries);
    const QList<Section> &cellsDescription() const { return m_sections; }
    const ObjectPointer &helper() const { return m_helper; }
    void setHelper(const ObjectPointer &helper) { m_helper = helper; }

    /// What the user has changed, and the defaults of rows that had no value when they were shown. Shared
    /// with every screen that a row opens.
    const KTUISettingsValues &defaults() const { return m_defaults; }
    void setDefaults(const KTUISettingsValues &defaults) { m_defaults = defaults; }
    /// Whether rows show what is stored for keys that the values above lack.
    bool loadUnknownValuesFromUserDefaults() const { return m_loadsUnknownValues; }
    void setLoadUnknownValuesFromUserDefaults(bool loads) { m_loadsUnknownValues = loads; }

    /// Takes over what is still being typed.
    void endEditing(TableView *table);

    /// Empty outside the description.
    QVariantMap descriptionForRowAtIndexPath(const IndexPath &path) const;

    int numberOfSections(TableView *) override { return int(m_sections.size()); }
    int numberOfRows(TableView *, int section) override;
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    QVariant elementForRow(TableView *, const IndexPath &path) override;
    QString titleForHeader(TableView *, int section) override;
    QString titleForFooter(TableView *, int section) override;
    bool canEditRow(TableView *, const IndexPath &path) override;
    EditingStyle editingStyleForRow(TableView *, const IndexPath &) override { return EditingStyle::None; }
    bool shouldIndentWhileEditing(TableView *, const IndexPath &) override { return false; }
    bool shouldHighlightRow(TableView *, const IndexPath &path) override;
    void didSelectRow(TableView *table, const IndexPath &path) override;
    /// Opens the screen that edits the key's value, also from within a pane.
    void openScreenForKey(const QString &key);

    void cellDidBeginEditing(KTUIEditableTableViewCell *cell) override;
    void cellDidEndEditing(KTUIEditableTableViewCell *cell) override;
    void cellDidChange(KTUIEditableTableViewCell *cell) override;
    void valueSelectorControllerDidSelectValue(KTUIValueSelectorController *, const QVariant &value) override;
    void valueSelectorControllerDidCancel(KTUIValueSelectorController *) override;

private:
    /// Whether the row can be pressed now.
    bool isOn(const QVariantMap &entry) const;
    /// A text of the entry in the user's language.
    QString textFor(const QVariantMap &entry, const QString &key) const;
    /// What the user has changed, else what is stored.
    QVariant currentValueForKey(const QString &key) const;
    /// The same, else the entry's default value.
    QVariant valueForEntry(const QVariantMap &entry);
    QString textForOpeningEntry(const QVariantMap &entry) const;
    struct Choices {
        QVariantList values;
        QStringList titles;
        qsizetype indexOf(const QVariant &value) const;
    };
    Choices choicesForEntry(const QVariantMap &entry) const;

    void setUpSlider(KTUIDetailTableViewCell *cell, const QVariantMap &entry);
    void setUpTextField(TableView *table, KTUIDetailTableViewCell *cell, const QVariantMap &entry);
    /// What the field shows while it isn't edited.
    QString restingText(KTUIDetailTableViewCell *cell, const QVariantMap &entry);
    void setExampleEdited(KTUIDetailTableViewCell *cell, bool isEdited);
    void showNotes(const QPointer<TableView> &table);
    void loadSecret(TableView *table, const QString &key);
    void setUpOpeningRow(KTUIDetailTableViewCell *cell, const QString &value);

    void openController(const QVariantMap &entry);
    void openChildPane(const QVariantMap &entry);
    void openChoices(TableView *table, const QVariantMap &entry);
    void pressButton(KTUIDetailTableViewCell *cell, const QVariantMap &entry);
    void push(const std::shared_ptr<ViewController> &controller, const QVariantMap &entry);

    /// Takes over what the user has entered, if that is new.
    void takeValueOfCell(KTUIDetailTableViewCell *cell);
    void setValueForEntry(const QVariant &value, const QVariantMap &entry, KTUIDetailTableViewCell *cell);

    std::weak_ptr<KTUIDescriptionBasedTableViewManagerDelegate> m_delegate;
    QList<Section> m_sections;
    ObjectPointer m_helper;
    KTUISettingsValues m_defaults = std::make_shared<QVariantMap>();
    /// By key, what the controls showed before the user touched them: only what differs was entered.
    QVariantMap m_shownValues;
    /// The entry whose choices are open.
    QVariantMap m_openEntry;
    bool m_loadsUnknownValues = false, m_isExampleEdited = false;
    QSet<QString> m_askedSecrets;
    Timer m_notes;
};

/// A slider that descriptions can name: registered under its class name.
class KTUISliderClass : public Object {
public:
    void init(std::function<Slider *()> newSlider) { m_newSlider = std::move(newSlider); }
    Slider *newSlider() const { return m_newSlider(); }

private:
    std::function<Slider *()> m_newSlider;
};
