#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUISettingsCustomViewController.h"
#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerOrientable.h"

#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/Url.h"

#include <optional>

class QLabel;

/// Deleted memos, which can be restored until their day of removal. What the toolbar does, it does to the
/// checked ones. The copies that recordings leave in the trash, in case their memos get damaged, stand apart:
/// nobody has deleted them.
class TrashViewController : public KTUITableViewOrientable, public KTUISettingsCustomViewController {
public:
    void init();

    /// Looks up how much the trash holds, for the row that opens this screen. The completion comes on the
    /// main thread.
    static void updateTrashSize(std::function<void()> completion = {});
    static bool hasTrash();
    /// An alert tells of a failure. The completion comes on the main thread.
    static void emptyTrash(std::function<void()> completion = {});

    const KTUISettingsValues &defaults() const override { return m_defaults; }
    void setDefaults(const KTUISettingsValues &defaults) override { m_defaults = defaults; }
    void editSetting(const QVariantMap &, const ObjectPointer &) override {}
    /// The size, if it is known.
    QString descriptionForSetting(const QVariantMap &setting, const QVariantMap &defaults) const override;

    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    int numberOfSections(TableView *) override { return m_items.copies.isEmpty() ? 1 : 2; }
    int numberOfRows(TableView *, int section) override { return int(itemsIn(section).size()); }
    QVariant elementForRow(TableView *, const IndexPath &path) override;
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    QString titleForHeader(TableView *, int section) override;
    QString titleForFooter(TableView *, int section) override;
    QWidget *viewForFooter(TableView *, int section) override;
    EditingStyle editingStyleForRow(TableView *, const IndexPath &) override { return EditingStyle::None; }
    /// Restored with the others, a copy would double its memo.
    bool isChosenWithAll(TableView *, const IndexPath &path) override {
        return path.section == 0 && !itemsIn(0)[path.row].isEarlierVersion;
    }
    void didSelectRow(TableView *, const IndexPath &) override { updateButtons(); }
    void didDeselectRow(TableView *, const IndexPath &) override { updateButtons(); }

private:
    struct Item {
        /// In the trash's own folder.
        Url file;
        QString title;
        std::optional<Date> removalDate;
        /// The other files of its memo.
        QList<Url> parts;
        /// What a memo was before it was converted or cut. It's still in the list, or was deleted later.
        bool isEarlierVersion = false;
        /// Tells one earlier version from another, in seconds; 0 where it isn't known.
        double duration = 0;
    };
    struct Items {
        QList<Item> deleted, copies;
        /// Why they can't be told.
        Error problem;
    };
    static Items loadItems(bool isRecording);
    const QList<Item> &itemsIn(int section) const { return section == 0 ? m_items.deleted : m_items.copies; }

    void reload();
    /// As the user has set it, also just now.
    bool keepsMemos() const;
    void updateButtons();
    /// Or none, where some are.
    void selectAll();
    QList<Item> checkedItems();
    /// For the main thread, also when the screen has gone.
    std::function<void()> reloader();
    void restoreChecked();
    void deleteChecked();
    void confirm(const QString &question, const QString &message,
        const std::shared_ptr<BarButtonItem> &button, std::function<void()> action);

    static std::optional<quint64> s_size;
    KTUISettingsValues m_defaults;
    QLabel *m_emptyLabel = nullptr;
    Items m_items;
    bool m_isLoaded = false;
    std::shared_ptr<BarButtonItem> m_selectAll, m_restore, m_delete, m_empty;
};
