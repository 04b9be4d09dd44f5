/*
 * Finds picture files that no memo uses and lists them with small previews. Each time the view
 * appears, a search runs on the list's own queue and posts its result to setLostPictures. Until
 * the first result, m_lostPictures is unset and a single row says that the search is on;
 * afterwards its order is that of the rows. Searching, loading and deleting end later than they
 * began, so their results are matched by path and not by row.
 */
#include "Sonvera/Settings/LostPicturesViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Interface/Controls/KTUILabel.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Interface/ActivityIndicator.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Paths.h"
#include "Sonvera/Editing/BookmarkPictures.h"
#include "Sonvera/Editing/PictureCell.h"
#include "SonveraShared/Model/RecordingList.h"

#include <QSet>

namespace {

struct Found {
    QStringList paths;
    QString problem;
};

// The files are listed before the names in use are read. The other way round, a picture added in
// between would be found in the folder but not among the names, and would count as lost.
Found findLostPictures(const RecordingList &list) {
    Error error;
    const QString folder = Bookmark::absoluteImagesFilePath();
    const auto files = FileManager::defaultManager().filesInFolder(folder, &error);
    // A missing folder only means that there are no pictures yet, so it isn't reported as a
    // problem.
    if (!files)
        return {{}, error.isNoSuchFile() ? QString() : error.localizedDescription()};
    if (files->isEmpty())
        return {};
    // Without the complete names, a picture in use could be offered for deletion, so none is
    // listed and the problem is given instead.
    const auto used = list.usedPictureFileNames();
    if (!used)
        return {{}, localizedText("LostPictures-Unknown")};
    // With a.jpg and b.jpg in the folder and only a.jpg in use, the result is the full path of
    // b.jpg.
    Found found;
    for (const FolderFile &file : *files)
        if (!used->contains(file.name))
            found.paths.append(folder + u'/' + file.name);
    found.paths.sort();
    return found;
}

// The functions for pictures take a bookmark, so the file gets a temporary one that belongs to no
// memo.
Bookmark::Pointer bookmarkWithPicture(const QString &path) {
    auto bookmark = make<Bookmark>();
    bookmark->setImageFileName(path);
    return bookmark;
}

} // namespace

void LostPicturesViewController::init() {
    setTitle(localizedText("Settings-LostPictures"));
}

void LostPicturesViewController::viewDidLoad() {
    KTUITableViewOrientable::viewDidLoad();
    tableView()->setRowHeight(PictureCell::LargestPicture.height() + 2 * PictureCell::Margin);
}

void LostPicturesViewController::viewDidAppear(bool animated) {
    KTUITableViewOrientable::viewDidAppear(animated);
    performSearch();
}

void LostPicturesViewController::performSearch() {
    const auto show = postedWhileAlive(this, [](LostPicturesViewController &self, const Found &found) {
        // Set first, because setLostPictures reads it to decide about the footer.
        self.m_problem = found.problem;
        self.setLostPictures(found.paths);
    });
    // The list is loaded there: whoever waits in the queue finds it complete.
    RecordingList::listOperationQueue()->async(
        [show, list = RecordingList::sharedRecordingList()] { show(findLostPictures(*list)); });
}

void LostPicturesViewController::setLostPictures(const std::optional<QStringList> &paths) {
    m_lostPictures = paths;
    // What couldn't be read may be readable now.
    m_pictures.removeIf([](const auto &picture) { return picture.value().isNull(); });
    // The text for an empty list appears only after a search without problems; otherwise
    // titleForFooter says what went wrong.
    const bool isEmpty = paths && paths->isEmpty() && m_problem.isEmpty();
    tableView()->setFooterView(
        isEmpty ? KTUILabel::forEmptyList(localizedText("LostPictures-None")) : nullptr);
    tableView()->reloadData();
}

QVariant LostPicturesViewController::elementForRow(TableView *, const IndexPath &path) {
    return m_lostPictures ? m_lostPictures->value(path.row) : QString();
}

TableViewCell *LostPicturesViewController::cellForRow(TableView *table, const IndexPath &path) {
    if (!m_lostPictures) {
        auto *cell = table->dequeue(u"Searching"_s);
        cell->setText(localizedText("LostPictures-Searching"));
        auto *activity = new ActivityIndicator;
        activity->startAnimating();
        cell->setAccessoryView(activity);
        return cell;
    }
    const QString file = m_lostPictures->at(path.row);
    auto *cell = table->dequeue<PictureCell>(u"Cell"_s);
    cell->setText(Paths::lastPathComponent(file));
    cell->setAccessibleName(cell->text());
    // Null while the picture is still loading, which also clears what a reused cell showed for
    // another file.
    cell->setPicture(m_pictures.value(file));
    if (!m_pictures.contains(file))
        showPicture(file);
    return cell;
}

void LostPicturesViewController::showPicture(const QString &path) {
    // The empty entry marks the picture as requested, so cellForRow doesn't load it again whenever
    // the row is drawn. If loading fails, it stays null until the next search removes it.
    m_pictures.insert(path, {});
    loadBookmarkPicture(bookmarkWithPicture(path), PictureCell::LargestPicture * 2,
        whileAlive(this, [path](LostPicturesViewController &self, const QImage &image) {
            self.m_pictures.insert(path, image);
            // Looked up again because rows may have moved, or the file may have gone, while the
            // picture was loading.
            const qsizetype row = self.m_lostPictures ? self.m_lostPictures->indexOf(path) : -1;
            if (auto *cell = dynamic_cast<PictureCell *>(self.tableView()->cellForRow({0, int(row)})))
                cell->setPicture(image);
        }));
}

QString LostPicturesViewController::titleForFooter(TableView *, int) {
    return m_lostPictures ? m_problem : QString();
}

void LostPicturesViewController::didSelectRow(TableView *table, const IndexPath &path) {
    table->deselectRow(path, true);
    const QString file = m_lostPictures->at(path.row);
    // Other files can only be deleted.
    if (!m_pictures.value(file).isNull())
        showBookmarkPicture(*this, bookmarkWithPicture(file), true);
}

void LostPicturesViewController::commitEditing(TableView *, EditingStyle, const IndexPath &path) {
    // The path is taken now, while the row number still fits; by the time the file is gone, the
    // row may be another one.
    DispatchQueue::global()->async(
        [didDelete = postedWhileAlive(this, &LostPicturesViewController::didDelete),
            file = m_lostPictures->at(path.row)] {
            Error error;
            // A file that is already gone counts as deleted, so its row goes too. After other
            // errors the row stays.
            if (!FileManager::defaultManager().removeItem(file, &error) && !error.isNoSuchFile()) {
                UserAlert::ofFailure(localizedText("DeletingFailedTitle"), error).present();
                return;
            }
            didDelete(file);
        });
}

void LostPicturesViewController::didDelete(const QString &path) {
    // Of two files deleted in quick succession from rows 0 and 1, the second is in row 0 once the
    // first has gone.
    const qsizetype row = m_lostPictures ? m_lostPictures->indexOf(path) : -1;
    if (row < 0)
        return;
    // The list has to shrink before deleteRows, since numberOfRows reads its size.
    m_lostPictures->removeAt(row);
    m_pictures.remove(path);
    tableView()->deleteRows({{0, int(row)}});
}
