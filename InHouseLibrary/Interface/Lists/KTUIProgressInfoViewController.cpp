/*
 * Lists progresses from one of two sources: a fixed list or an array observed under a key. Setting
 * one source gives up the other, and wantedRows() takes the fixed list whenever it has entries.
 * The base class turns changes of the wanted rows into changes of the table. A tap shows a
 * progress's name and error, and where cancelling is allowed, both the button in the cell and the
 * row's delete button cancel it.
 */
#include "InHouseLibrary/Interface/Lists/KTUIProgressInfoViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Interface/Lists/KTUIProgressInfoCell.h"

KTUIProgressInfoViewController::KTUIProgressInfoViewController()
    : KTUIObservingTableView(TableView::Style::Plain) {
    setTitle(localizedText(u"Progresses"_s));
}

std::shared_ptr<KTUIProgressInfoViewController>
KTUIProgressInfoViewController::allProgressesInfoViewController() {
    auto controller = make<KTUIProgressInfoViewController>();
    controller->displayArrayForKeyPath(u"allProgresses"_s, KTNSProgress::allProgressesObject());
    controller->m_canCancelProgresses = false;
    return controller;
}

void KTUIProgressInfoViewController::viewDidLoad() {
    KTUIObservingTableView::viewDidLoad();
    // Enlarged names may take two lines.
    tableView()->setRowHeight(60, 76);
}

void KTUIProgressInfoViewController::setProgresses(const QList<KTNSProgress::Pointer> &progresses) {
    m_progresses.clear();
    for (const auto &progress : progresses)
        m_progresses << variantOf(progress);
    // Ends the observation and empties elementsArray(). The base class is named because the
    // override here would clear m_progresses again.
    KTUIObservingTableView::displayArrayForKeyPath({}, nullptr);
    // Needed because the base class leaves the rows alone when its own array hasn't changed, for
    // example when it was empty before.
    updateRows();
}

void KTUIProgressInfoViewController::displayArrayForKeyPath(const QString &key, const ObjectPointer &object) {
    // Cleared first, since wantedRows() would otherwise still prefer the old list while the base
    // class updates the rows.
    m_progresses.clear();
    KTUIObservingTableView::displayArrayForKeyPath(key, object);
    updateRows();
}

// An empty list says so in a row.
QVariantList KTUIProgressInfoViewController::wantedRows() const {
    const QVariantList &rows = m_progresses.isEmpty() ? elementsArray() : m_progresses;
    // The text is only a mark that cellForRow() knows by its type. It isn't what the row shows.
    return rows.isEmpty() ? QVariantList{u"IsEmpty"_s} : rows;
}

void KTUIProgressInfoViewController::setCanCancelProgresses(bool canCancel) {
    m_canCancelProgresses = canCancel;
    // The rows stand for the same progresses as before, so updateRows() would find no difference
    // and leave the cells as they are.
    if (isViewLoaded())
        tableView()->reloadData();
}

void KTUIProgressInfoViewController::setUserInfoKeyForName(const QString &key) {
    m_userInfoKeyForName = key;
    if (isViewLoaded())
        tableView()->reloadData();
}

TableViewCell *KTUIProgressInfoViewController::cellForRow(TableView *table, const IndexPath &path) {
    if (rows().value(path.row).metaType() == QMetaType::fromType<QString>()) {
        auto *cell = table->dequeue(u"No"_s);
        cell->setText(localizedText(u"Progresses-IsEmpty"_s));
        cell->setGroundHidden(true);
        cell->setTextColor(Theme::Color::SecondaryLabel);
        cell->setTextStyle(Theme::TextStyle::MessageText);
        cell->setTextAlignment(Qt::AlignHCenter);
        return cell;
    }
    auto *cell = table->dequeue<KTUIProgressInfoCell>(u"Cell"_s);
    // The key and the cancel setting come before the progress, so that the cell's first look at it
    // uses them already.
    cell->setUserInfoKeyForName(m_userInfoKeyForName);
    cell->setShowsCancel(m_canCancelProgresses);
    cell->setProgress(objectForRow<KTNSProgress>(path));
    return cell;
}

bool KTUIProgressInfoViewController::shouldHighlightRow(TableView *, const IndexPath &path) {
    // False for the row of an empty list, and for a progress that has gone in the meantime.
    return objectForRow<KTNSProgress>(path) != nullptr;
}

void KTUIProgressInfoViewController::didSelectRow(TableView *table, const IndexPath &path) {
    table->deselectRow(path, true);
    const auto progress = objectForRow<KTNSProgress>(path);
    if (!progress)
        return;
    const Error error = progress->error();
    KTUIAlertControllerManager::infoAlertControllerWithTitle(
        progress->name(), error ? UserAlert::reasonOf(error) : QString())
        ->presentFromViewController(sharedFrom(this), table->cellForRow(path));
}

bool KTUIProgressInfoViewController::canEditRow(TableView *, const IndexPath &path) {
    const auto progress = objectForRow<KTNSProgress>(path);
    // The same condition as for the button in the cell: a progress that has stopped or can't be
    // cancelled offers neither.
    return m_canCancelProgresses && progress && progress->isCancelable() && !progress->isStopped();
}

QString KTUIProgressInfoViewController::titleForDeleteButton(TableView *, const IndexPath &) {
    return localizedText(u"CancelButtonTitle"_s);
}

void KTUIProgressInfoViewController::commitEditing(
    TableView *table, EditingStyle style, const IndexPath &path) {
    // Deleting here means cancelling. The row isn't removed, but stays until its source changes,
    // so its editing state has to be ended explicitly.
    if (const auto progress = objectForRow<KTNSProgress>(path); progress && style == EditingStyle::Delete)
        progress->cancel();
    table->endRowEditing();
}
