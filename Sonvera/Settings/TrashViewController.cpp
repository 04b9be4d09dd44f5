#include "Sonvera/Settings/TrashViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Files/KTNSFileAttributes.h"
#include "InHouseLibrary/Foundation/Values/KTNSNumberFormatter.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Interface/Controls/KTUILabel.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Formats/DatePattern.h"
#include "Platform/Formats/NumberText.h"
#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/FocusChain.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"
#include "Sonvera/Import/MemoImport.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/CopiesForOthers.h"
#include "SonveraShared/Model/Files/FileRemovals.h"
#include "SonveraShared/Model/Files/GoneTitles.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/TrashedFiles.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QApplication>

namespace {

constexpr int rowHeight = 64, textHeight = 35;

/// One job after the other, so that a list is never older than what was done before it.
const std::shared_ptr<DispatchQueue> &queue() {
    static const auto queue = DispatchQueue::serial(u"Trash"_s);
    return queue;
}

/// Files that are on their way back. For the main thread.
struct Restoring {
    QSet<Url> files;
    /// Whether some of the last ones are still in the trash.
    bool hasFailed = false;
    std::vector<std::function<void(bool areAllRestored)>> waiting;
};

Restoring &restoring() {
    static auto &restoring = *new Restoring;
    return restoring;
}

void didRestore(const QList<Url> &files, bool areAllRestored) {
    Restoring &all = restoring();
    all.files.subtract(QSet(files.begin(), files.end()));
    all.hasFailed |= !areAllRestored;
    if (!all.files.isEmpty())
        return;
    const bool hasFailed = std::exchange(all.hasFailed, false);
    for (const auto &call : std::exchange(all.waiting, {}))
        call(!hasFailed);
}

void forgetGoneMemos() {
    const auto list = RecordingList::sharedRecordingList();
    if (!list->knowsItsRecordings())
        return;
    waitForRemovals();
    // What is still in the trash can be restored.
    if (const auto trashed = TrashedFiles().memos())
        removeCopiesForOthers(
            [&](const QString &uid) { return !trashed->contains(uid) && !list->recordingForUid(uid); });
    forgetGoneTitles(list);
}

/// Runs the work, which removes files, off the main thread, then tells of its failure, if there was one, and
/// goes on.
void run(std::function<void(KTNSFileManagerTrash &, Error *)> work, std::function<void()> completion) {
    queue()->async([work = std::move(work), completion = std::move(completion)] {
        Error error;
        work(*KTNSFileManagerTrash::defaultManager(), &error);
        forgetGoneMemos();
        if (error)
            UserAlert::ofFailure(localizedText("Trash-DeleteFailed"), error).present();
        if (completion)
            MainLoop::shared().post(completion);
    });
}

void removeFiles(const QList<Url> &files, const std::function<void()> &completion) {
    run(
        [files](KTNSFileManagerTrash &trash, Error *error) {
            for (const Url &file : files)
                trash.removeItemAtURL(trash.localURLForFileName(file.lastPathComponent()), error);
        },
        completion);
}

} // namespace

std::optional<quint64> TrashViewController::s_size;

void TrashViewController::init() {
    setTitle(localizedText("Trash-Title"));
}

void TrashViewController::updateTrashSize(std::function<void()> completion) {
    queue()->async([completion = std::move(completion)] {
        const auto size = quint64(KTNSFileManagerTrash::defaultManager()->recentList()->totalWeight());
        MainLoop::shared().post([size, completion] {
            s_size = size;
            if (completion)
                completion();
        });
    });
}

bool TrashViewController::hasTrash() {
    // Before it is known, nothing speaks against emptying it.
    return s_size.value_or(1) > 0;
}

void TrashViewController::emptyTrash(std::function<void()> completion) {
    const auto end = [completion = std::move(completion)] { updateTrashSize(completion); };
    if (restoring().files.isEmpty())
        return run(
            [](KTNSFileManagerTrash &trash, Error *error) { trash.emptyTrashAndReturnError(error); }, end);
    // Restoring may wait for a long import. What is thrown away meanwhile stays.
    const auto names = std::make_shared<QStringList>();
    queue()->async([names, restored = restoring().files] {
        const Url folder = KTNSFileManagerTrash::defaultManager()->baseURL();
        *names = FileManager::defaultManager().contentsOfFolder(folder.path());
        names->removeIf(
            [&](const QString &name) { return restored.contains(folder.appendingPathComponent(name)); });
    });
    restoring().waiting.push_back([names, end](bool areAllRestored) {
        // The user wants back what couldn't be restored, too.
        if (!areAllRestored)
            return end();
        run(
            [names](KTNSFileManagerTrash &trash, Error *error) {
                for (const QString &name : std::as_const(*names)) {
                    const Url file = trash.baseURL().appendingPathComponent(name);
                    if (KT_fileExistsAtURL(file) && !DiskFile::isOpenForWriting(file.path()))
                        trash.removeItemAtURL(trash.localURLForFileName(name), error);
                }
            },
            end);
    });
}

QString TrashViewController::descriptionForSetting(const QVariantMap &, const QVariantMap &) const {
    return s_size ? KTNSNumberFormatter::stringFromFileSize(*s_size) : QString();
}

TrashViewController::Items TrashViewController::loadItems(bool isRecording) {
    Items items;
    const Url folder = KTNSFileManagerTrash::defaultManager()->baseURL();
    // Parts would seem to be memos.
    waitForRemovals();
    const auto list = RecordingList::sharedRecordingList();
    const TrashedFiles files;
    items.problem = files.error();
    for (const QVariantMap &item : files.items()) {
        const QString fileName = item.value(KTNSFileName).toString();
        // Safety copies were recorded right there.
        const Url origin = item.value(KTNSFileTrashedFrom).value<Url>();
        const bool isCopy = !origin || isInTrash(origin);
        // A copy that is still being written has no origin yet.
        if (!origin && isRecording)
            continue;
        (isCopy ? items.copies : items.deleted)
            .append({folder.appendingPathComponent(fileName),
                titleForFileName(item.value(KTNSFileDisplayName, fileName).toString()),
                dateOf(item.value(KTNSFileExpirationDate)),
                isCopy ? QList<Url>() : files.partsOf(folder.appendingPathComponent(fileName)).values()});
    }
    // A memo is one item, however many files it has.
    QSet<Url> parts;
    for (const Item &item : std::as_const(items.deleted))
        parts.unite(QSet(item.parts.begin(), item.parts.end()));
    items.deleted.removeIf([&](const Item &item) { return parts.contains(item.file); });
    // What was deleted last stands first, and what was deleted together by name.
    for (QList<Item> *part : {&items.deleted, &items.copies})
        std::stable_sort(part->begin(), part->end(), [](const Item &one, const Item &other) {
            return one.removalDate && (!other.removalDate || *other.removalDate < *one.removalDate);
        });
    QSet<QString> later;
    for (Item &item : items.deleted) {
        const QVariantMap notes =
            RecordingFile::recordingFileWithURL(item.file)->loadMetadataAndReturnError();
        // The file's name doesn't follow the title of an imported memo.
        if (const QString title = notes.value(RecordingFileMetadataKeyTitle).toString(); !title.isEmpty())
            item.title = title;
        const QString uid = notes.value(RecordingFileMetadataKeyUID).toString();
        const auto memo = uid.isEmpty() ? nullptr : list->recordingForUid(uid);
        item.isEarlierVersion = (memo && !memo->isDeleted()) || later.contains(uid);
        if (item.isEarlierVersion && item.parts.isEmpty())
            item.duration = RecordingFile::recordingFileWithURL(item.file)
                                ->loadAudioPropertiesAndReturnError()
                                .value(RecordingFileAudioPropertyKeyDuration)
                                .toDouble();
        if (!uid.isEmpty())
            later << uid;
    }
    for (QList<Item> *part : {&items.deleted, &items.copies}) {
        for (auto begin = part->begin(); begin != part->end();) {
            auto end = std::adjacent_find(begin, part->end(), [](const Item &one, const Item &next) {
                return one.removalDate &&
                       (!next.removalDate || one.removalDate->secondsSince(*next.removalDate) > 1);
            });
            if (end != part->end())
                ++end;
            std::stable_sort(begin, end, [](const Item &one, const Item &other) {
                return localizedCaseInsensitiveCompare(one.title, other.title) < 0;
            });
            begin = end;
        }
    }
    return items;
}

void TrashViewController::viewDidLoad() {
    KTUITableViewOrientable::viewDidLoad();
    m_restore = BarButtonItem::withIcon(
        u"arrow-counterclockwise"_s, localizedText("Trash-Restore"), [this] { restoreChecked(); });
    m_delete =
        BarButtonItem::withIcon(u"trash"_s, localizedText("DeleteButtonTitle"), [this] { deleteChecked(); });
    m_selectAll = make<BarButtonItem>(localizedText("Import-All"), [this] { selectAll(); });
    m_empty = make<BarButtonItem>(localizedText("Trash-Empty"), [this] {
        confirm(localizedText("Trash-EmptyQuestion"), {}, m_empty, [this] { emptyTrash(reloader()); });
    });
    navigationItem()->setToolbarItems({m_selectAll, m_restore, m_delete});
    setRightBarButtonItems(BarButtonItems{m_empty}, 0);
    m_emptyLabel = KTUILabel::forEmptyList({});
    m_emptyLabel->setParent(tableView()->viewport());
    // The copies' title may stand below it.
    m_emptyLabel->setContentsMargins(QMargins() + Theme::OuterMargin);
    tableView()->setRowHeight(rowHeight, textHeight);
    tableView()->setAllowsMultipleSelectionDuringEditing(true);
    tableView()->setEditing(true);
    updateButtons();
}

void TrashViewController::viewWillAppear(bool animated) {
    KTUITableViewOrientable::viewWillAppear(animated);
    reload();
}

void TrashViewController::reload() {
    const bool isRecording = RecordingAudioManager::sharedRecordingAudioManager()->isOpenForRecording();
    const auto show = postedWhileAlive(this, [](TrashViewController &self, const Items &items) {
        self.m_items = items;
        const bool wasLoaded = std::exchange(self.m_isLoaded, true);
        self.m_emptyLabel->setText(items.problem
                                       ? UserAlert::reasonOf(items.problem)
                                       : localizedText(self.keepsMemos() ? "Trash-IsEmpty" : "Trash-IsOff"));
        self.m_emptyLabel->setVisible(items.deleted.isEmpty());
        auto *table = self.tableView();
        table->reloadData();
        // From what was restored or deleted, the keyboard goes on to what is in view.
        if (wasLoaded && table->hasFocus())
            table->goOnFrom(table->indexPathAt({table->viewport()->width() / 2, 1}));
        self.updateButtons();
    });
    queue()->async([show, isRecording] { show(loadItems(isRecording)); });
    updateTrashSize();
}

bool TrashViewController::keepsMemos() const {
    const QVariant changed =
        m_defaults ? m_defaults->value(UserDefaults::isTrashcanEnabled.key()) : QVariant();
    return changed.isValid() ? changed.toBool() : UserDefaults::isTrashcanEnabled();
}

QVariant TrashViewController::elementForRow(TableView *, const IndexPath &path) {
    return itemsIn(path.section).value(path.row).file.path();
}

TableViewCell *TrashViewController::cellForRow(TableView *table, const IndexPath &path) {
    const Item &item = itemsIn(path.section)[path.row];
    auto *cell = table->dequeue(u"TrashCell"_s);
    cell->setText(item.title);
    static const DatePattern pattern = DatePattern::monthAndDay();
    QStringList details;
    if (item.isEarlierVersion)
        details << localizedText("Trash-EarlierVersion");
    if (item.duration > 0)
        details << NumberText::playingTime(item.duration);
    if (item.removalDate)
        details << format(localizedText("Trash-RemovalDate"), pattern.text(*item.removalDate));
    cell->setDetailText(details.join(u" · "_s));
    return cell;
}

QString TrashViewController::titleForHeader(TableView *, int section) {
    return section == 0 ? QString() : localizedText("Trash-Copies");
}

QString TrashViewController::titleForFooter(TableView *, int section) {
    if (section != 0)
        return localizedText("Trash-CopiesNote");
    return {};
}

QWidget *TrashViewController::viewForFooter(TableView *, int section) {
    return section == 0 && m_isLoaded && m_items.deleted.isEmpty() ? m_emptyLabel : nullptr;
}

void TrashViewController::updateButtons() {
    const bool hasChecked = tableView()->indexPathForSelectedRow().isValid();
    // The keyboard stays with what is left.
    const QWidget *focused = QApplication::focusWidget();
    if (!hasChecked && focused && (focused == m_restore->view() || focused == m_delete->view()))
        tableView()->setFocus(showsFocus(focused) ? Qt::TabFocusReason : Qt::OtherFocusReason);
    m_restore->setEnabled(hasChecked);
    m_delete->setEnabled(hasChecked);
    m_selectAll->setTitle(localizedText(hasChecked ? "Import-None" : "Import-All"));
    m_selectAll->setEnabled(!m_items.deleted.isEmpty() || hasChecked);
    m_empty->setEnabled(!m_items.deleted.isEmpty() || !m_items.copies.isEmpty());
}

void TrashViewController::selectAll() {
    auto *table = tableView();
    const bool selects = table->indexPathsForSelectedRows().isEmpty();
    table->deselectAll();
    for (int row = 0; selects && row < m_items.deleted.size(); ++row)
        if (isChosenWithAll(table, {0, row}))
            table->selectRow({0, row});
    updateButtons();
}

QList<TrashViewController::Item> TrashViewController::checkedItems() {
    QList<Item> items;
    for (const IndexPath &path : tableView()->indexPathsForSelectedRows())
        items.append(itemsIn(path.section).value(path.row));
    return items;
}

std::function<void()> TrashViewController::reloader() {
    return whileAlive(this, &TrashViewController::reload);
}

void TrashViewController::restoreChecked() {
    QList<Url> files;
    for (const Item &item : checkedItems())
        files.append(item.file);
    restoring().files.unite(QSet(files.begin(), files.end()));
    // Only what is a memo again leaves the trash.
    MemoImport::importFiles(RecordingList::sharedRecordingList(), files,
        [files, reload = reloader()](const QList<Recording::Pointer> &memos) {
            didRestore(files, memos.size() == files.size());
            reload();
            if (!memos.isEmpty())
                Accessibility::announce(memos.size() == 1
                                            ? format(localizedText("Trash-Restored"), memos.first()->title())
                                            : format(localizedText("Trash-RestoredSeveral"), memos.size()));
        });
    // A second press would bring them back twice.
    tableView()->deselectAll();
    updateButtons();
}

void TrashViewController::deleteChecked() {
    QList<Item> items = checkedItems();
    items.removeIf([](const Item &item) { return restoring().files.contains(item.file); });
    if (items.isEmpty())
        return;
    QList<Url> files;
    for (const Item &item : items)
        files += QList{item.file} + item.parts;
    const bool leavesCopies =
        std::ranges::any_of(m_items.copies, [&](const Item &copy) { return !files.contains(copy.file); });
    confirm(items.size() == 1 ? localizedText("Trash-DeleteQuestion")
                              : format(localizedText("Trash-DeleteQuestionSeveral"), items.size()),
        leavesCopies ? localizedText("Trash-CopiesStay") : QString(), m_delete,
        [this, files] { removeFiles(files, reloader()); });
}

void TrashViewController::confirm(const QString &question, const QString &message,
    const std::shared_ptr<BarButtonItem> &button, std::function<void()> action) {
    using Alert = KTUIAlertControllerManager;
    const auto alert = Alert::alertControllerWithTitle(question, message, Alert::Style::ActionSheet);
    alert->addActionWithTitle(button->title(), AlertAction::Style::Destructive,
        [self = sharedFrom(this), action = std::move(action)](const Alert::Action &) { action(); });
    alert->addCancelActionWithTitle();
    alert->presentFromViewController(sharedFrom(this), button);
}
