#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Interface/Lists/KTUIObservingTableView.h"

/// Lists operations: how far they are, how they ended. Those of a given list can be cancelled. Choosing one
/// tells why it failed.
class KTUIProgressInfoViewController : public KTUIObservingTableView {
public:
    KTUIProgressInfoViewController();
    void init(const QList<KTNSProgress::Pointer> &progresses = {}) { setProgresses(progresses); }
    /// Follows every living progress.
    static std::shared_ptr<KTUIProgressInfoViewController> allProgressesInfoViewController();

    /// In place of an array that is followed.
    void setProgresses(const QList<KTNSProgress::Pointer> &progresses);
    /// In place of a given list.
    void displayArrayForKeyPath(const QString &key, const ObjectPointer &object);
    void setCanCancelProgresses(bool canCancel);
    /// A key of the progress's user information, whose value is shown in place of its name.
    void setUserInfoKeyForName(const QString &key);

    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    bool shouldHighlightRow(TableView *table, const IndexPath &path) override;
    void didSelectRow(TableView *table, const IndexPath &path) override;
    bool canEditRow(TableView *table, const IndexPath &path) override;
    QString titleForDeleteButton(TableView *table, const IndexPath &path) override;
    void commitEditing(TableView *table, EditingStyle style, const IndexPath &path) override;

protected:
    void viewDidLoad() override;
    QVariantList wantedRows() const override;

private:
    QVariantList m_progresses;
    QString m_userInfoKeyForName;
    bool m_canCancelProgresses = true;
};
