#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUISettingsCustomViewController.h"
#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerOrientable.h"

/// The files of pictures that no bookmark of any memo has. They can be looked at, saved elsewhere, and
/// deleted.
class LostPicturesViewController : public KTUITableViewOrientable, public KTUISettingsCustomViewController {
public:
    void init();

    /// Their paths. Nothing before the first search has ended.
    const std::optional<QStringList> &lostPictures() const { return m_lostPictures; }
    void setLostPictures(const std::optional<QStringList> &paths);
    /// Returns at once. While the memos or their bookmarks can't be read, nothing counts as lost.
    void performSearch();

    const KTUISettingsValues &defaults() const override { return m_defaults; }
    void setDefaults(const KTUISettingsValues &) override {}
    void editSetting(const QVariantMap &, const ObjectPointer &) override {}

    void viewDidLoad() override;
    void viewDidAppear(bool animated) override;
    int numberOfRows(TableView *, int) override { return m_lostPictures ? int(m_lostPictures->size()) : 1; }
    QVariant elementForRow(TableView *, const IndexPath &path) override;
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    QString titleForFooter(TableView *, int) override;
    bool canEditRow(TableView *, const IndexPath &) override { return m_lostPictures.has_value(); }
    bool shouldHighlightRow(TableView *, const IndexPath &) override { return m_lostPictures.has_value(); }
    void didSelectRow(TableView *table, const IndexPath &path) override;
    void commitEditing(TableView *table, EditingStyle style, const IndexPath &path) override;

private:
    void showPicture(const QString &path);
    void didDelete(const QString &path);

    KTUISettingsValues m_defaults;
    std::optional<QStringList> m_lostPictures;
    /// Why there may be more.
    QString m_problem;
    QHash<QString, QImage> m_pictures;
};
