#include "Sonvera/MemoList/FileListViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Controls/Progress/KTUICircularProgressView.h"
#include "InHouseLibrary/Interface/Settings/KTUISettingsViewController.h"
#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/DeviceIdiom.h"
#include "Platform/Interface/FocusChain.h"
#include "Platform/Interface/Icon.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Linux/FileDialogs.h"
#include "Sonvera/Editing/AdvancedMergeRecordingsViewController.h"
#include "Sonvera/Editing/RefactorRecordingViewController.h"
#include "Sonvera/Import/ArrivingMemos.h"
#include "Sonvera/Import/MemoImport.h"
#include "Sonvera/Import/StorageImport.h"
#include "Sonvera/Information/InfoViewController.h"
#include "Sonvera/MemoActions/MemoCopy.h"
#include "Sonvera/MemoActions/MemoDeletion.h"
#include "Sonvera/MemoDetail/TitleAndTagsSheets.h"
#include "Sonvera/MemoList/MemoCell.h"
#include "Sonvera/MemoList/SearchWithFilterController.h"
#include "Sonvera/Navigation/RootScreens.h"
#include "Sonvera/PlayBar/RoundButton.h"
#include "Sonvera/Sending/SendScreen.h"
#include "SonveraShared/AudioFiles/MemoFormats.h"

#include <QApplication>
#include <QClipboard>
#include <QFileDialog>
#include <QKeyEvent>
#include <QMenu>
#include <QStandardPaths>
#include <QStyle>
#include <algorithm>

#include <atomic>

namespace {
constexpr int RoundDiameter = 68, SmallDiameter = 36, RoundMargin = 10, WideHeight = 48, WideMargin = 8,
              SearchMargin = 8;
// For the focus rings of buttons.
constexpr int RingMargin = 4;

/// A file that isn't a memo yet, and how much of it is there.
class ArrivingCell : public TableViewCell {
public:
    ArrivingCell()
        : m_ring(new KTUICircularProgressView) {
        setAccessoryView(m_ring);
        setDetailText(localizedText(u"Import-Progress"_s));
    }
    void setMemo(const ArrivingMemo &memo) {
        setText(memo.title);
        m_ring->setProgress(memo.progress);
    }
    void prepareForReuse() override {
        TableViewCell::prepareForReuse();
        m_ring->setProgress(nullptr);
    }

private:
    KTUICircularProgressView *const m_ring;
};

QList<Recording::Pointer> recordingsOf(const QVariantList &elements) {
    QList<Recording::Pointer> recordings;
    for (const QVariant &element : elements)
        recordings << objectOf<Recording>(element);
    return recordings;
}
} // namespace

void FileListViewController::showSettings() {
    showSetting({});
}

void FileListViewController::showSetting(const QString &key) {
    auto *screens = RootScreens::shared();
    const auto settings = KTUISettingsViewController::sharedController();
    if (!screens || !settings)
        return;
    settings->reset();
    settings->updateSettingsDescription();
    screens->presentViewController(
        KTUISettingsViewController::sharedControllerInNavigationController(), true);
    if (!key.isEmpty())
        settings->cellManager()->openScreenForKey(key);
}

class FileListViewController::Frame : public QWidget {
public:
    explicit Frame(FileListViewController *controller)
        : m_controller(controller) {}

protected:
    void resizeEvent(QResizeEvent *) override { m_controller->layOut(); }
    void keyPressEvent(QKeyEvent *event) override {
        if (!m_controller->pressKey(*event))
            QWidget::keyPressEvent(event);
    }

private:
    FileListViewController *m_controller;
};

void FileListViewController::init(
    const RecordingList::Pointer &list, const RecordingAudioManager::Pointer &coordinator) {
    m_list = list;
    m_coordinator = coordinator;
    m_search = make<SearchWithFilterController>(list, [this](const std::optional<QVariantList> &found) {
        // It's repeated whenever memos come or go.
        const auto *bar = m_search->searchBar();
        const auto shown = found ? std::optional(std::pair(bar->text(), bar->selectedScope())) : std::nullopt;
        const bool isSame = std::exchange(m_shownSearch, shown) == shown;
        if (found) {
            m_isLoadedNew &= isSearching();
            showSearchElements(*found, isSame);
            // Who presses another part of the search goes on from the highlighted memo.
            if (!isSame && (!tableView()->hasFocus() || tableView()->showsFocus()))
                tableView()->goOnFrom({0, 0});
        } else if (isSearching()) {
            dismissSearch();
            // Who has opened no other memo goes on where they were.
            if (std::exchange(m_isLoadedNew, false))
                showMemo(m_loaded);
            else
                goOnFromLoaded();
        }
        // Once typing rests.
        constexpr double RestSeconds = 1;
        if (!found)
            m_tellingResults = {};
        else if (!isSame && Accessibility::isActive())
            m_tellingResults = MainLoop::shared().after(RestSeconds, [this] {
                const auto count = isSearching() ? searchElementsArray().size() : 0;
                Accessibility::announce(count == 0   ? localizedText(u"NoMemosFound"_s)
                                        : count == 1 ? localizedText(u"OneMemoFound"_s)
                                                     : format(localizedText(u"MemosFound"_s), count));
            });
    });
    setTitle(localizedText(u"RecordingsTitle"_s));
    displayArrayForKeyPath(KTNSSortedArrayArrayKey, list);
}

QWidget *FileListViewController::loadView() {
    auto *frame = new Frame(this);
    frame->setBackgroundRole(QPalette::Base);
    frame->setAutoFillBackground(true);
    m_search->makeSearchBar()->setParent(frame);
    KTUISelectableTableView::loadView()->setParent(frame);
    frame->setFocusProxy(tableView());
    tableView()->setRowHeight(MemoCell::Height, MemoCell::TextHeight);
    tableView()->setAccessibleName(title());

    const QString record = localizedText(u"RecordButtonTitle"_s);
    const auto begin = [] {
        if (auto *screens = RootScreens::shared())
            screens->presentNewRecordingAndStartRecording(true);
    };
    m_roundButton = new RoundButton(frame, RoundDiameter);
    m_roundButton->show(u"mic-fill"_s, record, true);
    m_roundButton->addHandler(Control::PrimaryAction, begin);
    m_wideButton = new Button(record, Button::Look::Red, frame);
    m_wideButton->setIcon(u"mic-fill"_s);
    m_wideButton->setDrawnHeight(WideHeight);
    m_wideButton->setFont(Theme::font(Theme::TextStyle::BarTitle));
    m_wideButton->addHandler(Control::PrimaryAction, begin);
    return frame;
}

void FileListViewController::viewDidLoad() {
    KTUISelectableTableView::viewDidLoad();
    const auto add = BarButtonItem::withIcon(u"plus-lg"_s, localizedText(u"Add"_s), {});
    add->setMenu([this](QMenu &menu) { fillAddMenu(menu); });
    const auto settings = BarButtonItem::withIcon(u"gear"_s, localizedText(u"Settings"_s), showSettings);
    const auto information = BarButtonItem::withIcon(u"info-circle"_s, localizedText(u"Information"_s), [] {
        if (auto *screens = RootScreens::shared())
            screens->presentViewController(make<InfoViewController>(), true);
    });
    setLeftBarButtonItems(BarButtonItems{settings, information}, 0);
    setRightBarButtonItems(BarButtonItems{editButtonItem(), add}, 0);
    m_sendItem = BarButtonItem::withIcon(u"send"_s, localizedText(u"Send"_s),
        [this] { runUnlessUnseen(localizedText(u"Send"_s), &FileListViewController::sendSelected); });
    m_convertItem = BarButtonItem::withIcon(u"arrow-left-right"_s, localizedText(u"Convert"_s),
        [this] { runUnlessUnseen(localizedText(u"Convert"_s), &FileListViewController::convertSelected); });
    m_mergeItem =
        BarButtonItem::withIcon(u"intersect"_s, localizedText(u"Merge"_s), [this] { mergeSelected(); });
    m_deleteItem = BarButtonItem::withIcon(u"trash"_s, localizedText(u"DeleteButtonTitle"_s),
        [this] { deleteRecordings(selectedElementsArray()); });

    m_search->setLayoutHandler([this] { layOut(); });
    m_search->setLeaveHandler([this] { tableView()->setFocus(Qt::TabFocusReason); });
    for (const QString &key : {RecordingAudioManager::recordingKey, RecordingAudioManager::runningKey,
             RecordingAudioManager::modeKey})
        m_observations.push_back(
            m_coordinator->observe(key, [this](const Change &) { coordinatorDidChange(); }));
    m_observations.push_back(
        m_coordinator->observe(RecordingAudioManager::positionKey, [this](const Change &) {
            if (!m_coordinator->isTaking())
                return;
            const IndexPath path = indexPathOfElement(variantOf(m_coordinator->recording()));
            if (auto *cell = dynamic_cast<MemoCell *>(tableView()->cellForRow(path)))
                showRole(cell);
        }));
    // Thousands of files may arrive one right after the other.
    const auto isPosted = std::make_shared<std::atomic<bool>>(false);
    const auto update = postedWhileAlive(this, [isPosted](auto &self) {
        *isPosted = false;
        self.updateRows();
    });
    m_observations.push_back(
        ArrivingMemos::shared()->observe(ArrivingMemos::memosKey, [isPosted, update](const Change &) {
            if (!isPosted->exchange(true))
                update();
        }));
    // No timer runs while the machine sleeps, and "Today" may be over.
    m_observations.push_back(NotificationCenter::defaultCenter().addObserver(
        AppLifecycle::didBecomeActive, [this](const Notification &) {
            for (const IndexPath &path : tableView()->visibleRows())
                if (auto *cell = dynamic_cast<MemoCell *>(tableView()->cellForRow(path)))
                    cell->setRecording(cell->recording());
        }));
    coordinatorDidChange();
    rowsDidChange();
}

void FileListViewController::layOut() {
    auto *bar = m_search->searchBar();
    const int height = view()->window()->height();
    const bool isLow = height < Theme::CompactHeight, isTyping = bar->searchTextField()->isEditing();
    // This may change the view's size.
    navigationItem()->setHidesBar(isTyping && height < Theme::TypingHeight);
    const QRect all = view()->rect();
    const bool isSearching = isTyping || !bar->text().isEmpty();
    // The toolbar needs its room.
    bar->setHidden(isLow && isSelecting() && !isSearching);
    const int barHeight = bar->sizeHint().height();
    const int margin = deviceIdiom() == DeviceIdiom::Phone ? SearchMargin / 2 : SearchMargin;
    const bool isRound = isLow || isCompact();
    m_roundButton->setDiameter(isLow ? SmallDiameter : RoundDiameter);
    const QSize round = m_roundButton->sizeHint();
    // In a low window, the button stands beside the search, and takes nothing from the rows.
    const int beside = isLow && !isSelecting() ? round.width() + SearchMargin - RingMargin : 0;
    const auto place = [&](QWidget *widget, const QRect &rect) {
        widget->setGeometry(QStyle::visualRect(widget->layoutDirection(), all, rect));
    };
    place(bar, {Theme::OuterMargin, margin, all.width() - 2 * Theme::OuterMargin - beside, barHeight});
    tableView()->setGeometry(all.adjusted(0, bar->isHidden() ? 0 : barHeight + 2 * margin, 0, 0));

    const int room = isLow ? 0 : isRound ? RoundDiameter + 2 * RoundMargin : WideHeight + WideMargin;
    // A keyboard on the screen leaves little to what is found.
    constexpr int LeastRows = 2;
    const bool showsButton =
        !isSelecting() &&
        (isLow || !isSearching || tableView()->height() - room >= LeastRows * MemoCell::Height);
    m_roundButton->setVisible(isRound && showsButton);
    m_wideButton->setVisible(!isRound && showsButton);
    if (isLow)
        place(m_roundButton, {QPoint(all.width() - Theme::OuterMargin + RingMargin - round.width(),
                                  margin + (bar->searchTextField()->height() - round.height()) / 2),
                                 round});
    else
        m_roundButton->setGeometry((all.width() - round.width()) / 2,
            all.height() - RoundMargin - RoundDiameter - RingMargin, round.width(), round.height());
    m_wideButton->setGeometry(Theme::OuterMargin - RingMargin,
        all.height() - WideMargin - WideHeight - RingMargin,
        all.width() - 2 * (Theme::OuterMargin - RingMargin), WideHeight + 2 * RingMargin);
    tableView()->setBottomInset(showsButton ? room : 0);
}

bool FileListViewController::pressKey(const QKeyEvent &event) {
    if (event.matches(QKeySequence::SelectAll) && editButtonItem()->isEnabled()) {
        setSelecting(true, true);
        selectAllAction();
    } else if (isSelecting() && event.key() == Qt::Key_Escape) {
        setSelecting(false, true);
    } else if (m_search->isActive() && event.key() == Qt::Key_Escape) {
        m_search->setText({});
    } else if (isSelecting() && event.key() == Qt::Key_Delete && selectionCount() > 0) {
        deleteRecordings(selectedElementsArray());
    } else {
        return false;
    }
    return true;
}

void FileListViewController::focusList() {
    m_goesOn = true;
    tableView()->setFocus(
        showsFocus(QApplication::focusWidget()) ? Qt::TabFocusReason : Qt::OtherFocusReason);
}

void FileListViewController::focusLoaded() {
    if (!indexPathOfElement(variantOf(m_loaded)).isValid())
        return;
    goOnFromLoaded();
    focusList();
}

void FileListViewController::hideFocus() {
    if (isSelecting() || !tableView()->hasFocus())
        return;
    tableView()->setShowsFocus(false);
    goOnFromLoaded();
}

void FileListViewController::focusStart() {
    if (!elementsArray().isEmpty())
        return focusList();
    QWidget *record = m_wideButton->isHidden() ? static_cast<QWidget *>(m_roundButton) : m_wideButton;
    record->setFocus(showsFocus(QApplication::focusWidget()) ? Qt::TabFocusReason : Qt::MouseFocusReason);
}

// What plays and records

void FileListViewController::coordinatorDidChange() {
    if (!m_coordinator->isPreviewing() &&
        std::exchange(m_loaded, m_coordinator->recording()) != m_coordinator->recording()) {
        m_isLoadedNew = true;
        showMemo(m_loaded);
    }
    const bool isTaking = m_coordinator->isTaking();
    navigationItem()->setRed(isTaking);
    // After a pause, the play bar's button goes on; this one would begin another memo.
    const bool canBegin = !m_coordinator->isOpenForRecording();
    // What was begun here by a key or a click can be paused with the next key, unless the user types.
    const QWidget *focused = QApplication::focusWidget();
    const auto around = navigationController();
    if (auto *screens = RootScreens::shared(); screens && !canBegin && m_wideButton->isEnabled() && focused &&
                                               around && around->view()->isAncestorOf(focused) &&
                                               !focused->testAttribute(Qt::WA_InputMethodEnabled))
        screens->focusRecording(showsFocus(focused) ? Qt::OtherFocusReason : Qt::MouseFocusReason);
    m_roundButton->setEnabled(canBegin);
    m_wideButton->setEnabled(canBegin);
    for (const IndexPath &path : tableView()->visibleRows())
        if (auto *cell = dynamic_cast<MemoCell *>(tableView()->cellForRow(path)))
            showRole(cell);
    if (isSelecting())
        updateSelectionUINow();
}

void FileListViewController::showMemo(const Recording::Pointer &memo) {
    m_wanted = memo;
    scrollToWanted();
}

void FileListViewController::scrollToWanted() {
    const IndexPath path = m_wanted ? indexPathOfElement(variantOf(m_wanted)) : IndexPath();
    if (!path.isValid())
        return;
    tableView()->scrollToRow(path, TableView::Scroll::Nearest);
    // Of one that only comes into view, the user sees that it isn't the marked one.
    if (m_wanted == m_loaded)
        tableView()->goOnFrom(path);
    // During an import, others still come before it.
    constexpr double QuietSeconds = 1.5;
    m_settling = MainLoop::shared().after(QuietSeconds, [this] { m_wanted = nullptr; });
}

void FileListViewController::goOnFromLoaded() {
    if (m_loaded)
        tableView()->goOnFrom(indexPathOfElement(variantOf(m_loaded)));
}

void FileListViewController::didScrollByUser(TableView *table) {
    m_wanted = nullptr;
    // A finger that scrolls has chosen nothing.
    if (!isSelecting() && table->hasFocus())
        goOnFromLoaded();
}

bool FileListViewController::pressSpace(TableView *, const IndexPath &path) {
    if (isSelecting() || objectForRow<Recording>(path) != m_coordinator->recording())
        return false;
    if (auto *screens = RootScreens::shared(); screens && m_coordinator->isOpenForRecording())
        screens->toggleRecording();
    else if (m_coordinator->isRunningOrStarting())
        m_coordinator->pause();
    else
        return false;
    return true;
}

void FileListViewController::showRole(MemoCell *cell) const {
    const bool isLoaded = cell->recording() && cell->recording() == m_loaded;
    if (isLoaded && m_coordinator->isTaking()) {
        cell->setRecordedSeconds(m_coordinator->duration());
        cell->setRole(MemoCell::Role::Recording);
    } else {
        cell->setRole(isLoaded && !isSelecting() ? MemoCell::Role::Loaded : MemoCell::Role::None);
    }
}

// Rows

TableViewCell *FileListViewController::cellForRow(TableView *table, const IndexPath &path) {
    if (showsMessageAt(path)) {
        auto *cell = KTUISelectableTableView::cellForRow(table, path);
        cell->setTextStyle(Theme::TextStyle::MessageText);
        cell->setTextColor(Theme::Color::SecondaryLabel);
        cell->setGroundHidden(true);
        return cell;
    }
    if (const auto arriving = objectForRow<ArrivingMemo>(path)) {
        auto *cell = table->dequeue<ArrivingCell>(u"Arriving"_s);
        cell->setMemo(*arriving);
        return cell;
    }
    auto *cell = table->dequeue<MemoCell>(u"Memo"_s);
    cell->setRecording(objectForRow<Recording>(path));
    showRole(cell);
    return cell;
}

QVariantList FileListViewController::wantedRows() const {
    QVariantList rows = KTUISelectableTableView::wantedRows();
    rows.removeIf([](const QVariant &element) {
        const auto recording = objectOf<Recording>(element);
        return recording && recording->isDeleted();
    });
    const QVariantList arriving = isSearching() ? QVariantList() : ArrivingMemos::shared()->memos();
    // Something is there soon.
    if (!arriving.isEmpty() && elementsArray().isEmpty())
        return arriving;
    return arriving + rows;
}

QString FileListViewController::noElementsMessage() const {
    return localizedText(isSearching() ? u"NoMemosFound"_s : u"NoMemos"_s);
}

void FileListViewController::updateSearchResults() {
    m_search->search();
}

void FileListViewController::rowsDidChange() {
    KTUISelectableTableView::rowsDidChange();
    editButtonItem()->setEnabled(isSelecting() || !elementsArray().isEmpty());
    if (m_goesOn && tableView()->goOnFromGoneRow())
        m_goesOn = false;
    scrollToWanted();
    if (m_rowsHandler)
        m_rowsHandler();
}

Recording::Pointer FileListViewController::recordingNear(const Recording::Pointer &memo, int row) const {
    if (memo && !memo->isDeleted() && indexPathOfElement(variantOf(memo)).isValid())
        return memo;
    const auto at = [this](int place) {
        const auto memo = objectForRow<Recording>({0, place});
        return memo && !memo->isDeleted() ? memo : nullptr;
    };
    for (int below = row; below < rows().size(); ++below)
        if (const auto memo = at(below))
            return memo;
    for (int above = std::min(row, int(rows().size())) - 1; above >= 0; --above)
        if (const auto memo = at(above))
            return memo;
    return nullptr;
}

bool FileListViewController::shouldHighlightRow(TableView *table, const IndexPath &path) {
    if (!KTUISelectableTableView::shouldHighlightRow(table, path) || objectForRow<ArrivingMemo>(path))
        return false;
    // Another memo would end the recording, or the waiting for it.
    const auto *screens = RootScreens::shared();
    const bool isRecording =
        m_coordinator->isTaking() || (screens && screens->isRecordingOrWaitingForActivation());
    return isSelecting() || !isRecording || objectForRow<Recording>(path) == m_coordinator->recording();
}

void FileListViewController::didSelectRow(TableView *table, const IndexPath &path) {
    KTUISelectableTableView::didSelectRow(table, path);
    if (isSelecting())
        return;
    table->deselectRow(path);
    const auto recording = objectForRow<Recording>(path);
    auto *screens = RootScreens::shared();
    if (!screens || recording->hasReadPreventingProgress())
        return;
    // Where the memo's page takes the list's place, that is the way back to it.
    const bool plays = recording == m_coordinator->recording() && screens->presentationDoneInPopover() &&
                       !screens->isPresentedRecordingUnasked();
    if (m_coordinator->isOpenForRecording(*recording))
        screens->presentRecordingAndStartRecording(recording, false);
    else
        screens->presentRecordingAndStartPlaying(recording, plays);
}

// Selecting and deleting

void FileListViewController::setEditing(bool isEditing, bool animated) {
    KTUISelectableTableView::setEditing(isEditing, animated);
    // The next selection may be made in search results, and would delete these memos unseen.
    if (!isEditing) {
        removeAllSelection();
        m_sending.clear();
        m_sentSelection.reset();
    }
    BarButtonItems items;
    if (isEditing)
        items = {m_convertItem, m_mergeItem, m_deleteItem};
    if (isEditing && SendScreen::isAvailable())
        items.prepend(m_sendItem);
    navigationItem()->setToolbarItems(items);
    layOut();
    coordinatorDidChange();
    rowsDidChange();
    // It shows again which memo is loaded.
    if (!isEditing)
        goOnFromLoaded();
}

void FileListViewController::updateSelectionUINow() {
    KTUISelectableTableView::updateSelectionUINow();
    // The keyboard stays with the list when its buttons rest.
    const QWidget *focused = QApplication::focusWidget();
    if (selectionCount() == 0 && focused &&
        std::ranges::any_of(navigationItem()->toolbarItems(),
            [focused](const auto &item) { return item->view() == focused; }))
        focusList();
    m_deleteItem->setEnabled(selectionCount() > 0);
    const bool isOpenForRecording = m_coordinator->isOpenForRecording();
    // That waits for the recording's end, which a mail's sheet would cover.
    m_sendItem->setEnabled(
        selectionCount() > 0 &&
        !(isOpenForRecording && selectedElementsSet().contains(variantOf(m_coordinator->recording()))));
    // Listening to parts would take the memo away that is open for recording.
    m_convertItem->setEnabled(selectionCount() > 0 && !isOpenForRecording);
    m_mergeItem->setEnabled(selectionCount() > 0 && !isOpenForRecording);
}

qsizetype FileListViewController::numberOfUnseen(const QVariantList &elements) const {
    const ElementSet seen(rows().begin(), rows().end());
    return std::ranges::count_if(elements, [&](const QVariant &element) { return !seen.contains(element); });
}

void FileListViewController::runUnlessUnseen(const QString &action, void (FileListViewController::*run)()) {
    const qsizetype unseen = numberOfUnseen(selectedElementsArray());
    if (unseen == 0)
        return (this->*run)();
    const auto alert = KTUIAlertControllerManager::alertControllerWithTitle(navigationItem()->title(),
        MemoDeletion::unseenText(unseen), KTUIAlertControllerManager::Style::Alert);
    alert->addCancelActionWithTitle();
    alert->addActionWithTitle(action, AlertAction::Style::Default,
        [self = sharedFrom(this), run](const auto &) { (self.get()->*run)(); });
    alert->presentFromViewController(sharedFrom(this));
}

void FileListViewController::sendSelected() {
    const auto recordings = recordingsOf(selectedElementsArray());
    m_sending.clear();
    m_sentSelection = std::make_shared<char>();
    for (const auto &recording : recordings)
        m_sending.push_back(recording->observe(Recording::uploadProgressKey,
            [this, memo = std::weak_ptr(recording)](const Change &) { followSending(memo.lock()); }));
    SendScreen::present(recordings);
}

void FileListViewController::followSending(const Recording::Pointer &recording) {
    const auto progress = recording ? recording->uploadProgress() : nullptr;
    if (!progress)
        return;
    // What is still selected then failed, and can be sent again.
    progress->addProgressListeningBlock(
        [list = std::weak_ptr(sharedFrom(this)), recording, selection = std::weak_ptr(m_sentSelection)](
            const KTNSProgress::Pointer &ended) {
            if (ended->isComplete())
                MainLoop::shared().post([list, recording, selection] {
                    // It may have been chosen anew, for something else.
                    const auto self = selection.expired() ? nullptr : list.lock();
                    if (self)
                        self->removeElementFromSelection(variantOf(recording));
                });
        });
}

void FileListViewController::convertSelected() {
    RefactorRecordingViewController::presentFromViewController(
        sharedFrom(this), recordingsOf(selectedElementsArray()), m_coordinator, true)
        ->setDoneHandler(whileAlive(this, [](auto &self) { self.setSelecting(false, true); }));
}

void FileListViewController::mergeSelected() {
    constexpr qint64 ByTitle = 1;
    auto recordings = recordingsOf(selectedElementsArray());
    // What was told in parts begins with the first one, though the latest stands at the top.
    if (m_list->recordingsSortingType() != ByTitle)
        std::sort(recordings.begin(), recordings.end(),
            [](const auto &one, const auto &other) { return one->compareDatesOlderFirst(*other) < 0; });
    AdvancedMergeRecordingsViewController::presentFromViewController(
        sharedFrom(this), recordings, m_coordinator)
        ->setDoneHandler(whileAlive(this, [](auto &self) { self.setSelecting(false, true); }));
}

bool FileListViewController::canEditRow(TableView *table, const IndexPath &path) {
    if (!KTUISelectableTableView::canEditRow(table, path) || objectForRow<ArrivingMemo>(path))
        return false;
    return isSelecting() || MemoDeletion::isPossible(*objectForRow<Recording>(path), *m_coordinator);
}

void FileListViewController::commitEditing(TableView *, EditingStyle, const IndexPath &path) {
    deleteRecordings({elementForRow(tableView(), path)});
}

void FileListViewController::deleteRecordings(const QVariantList &elements) {
    m_goesOn = true;
    MemoDeletion::deleteRecordings(recordingsOf(elements), m_coordinator, sharedFrom(this),
        whileAlive(this,
            [](auto &self) {
                if (self.isSelecting()) {
                    // The toolbar goes.
                    self.focusList();
                    self.setSelecting(false, true);
                }
                self.updateRows();
            }),
        numberOfUnseen(elements));
}

void FileListViewController::fillContextMenu(TableView *, const IndexPath &path, QMenu &menu) {
    const auto recording = objectForRow<Recording>(path);
    if (!recording || isSelecting())
        return;
    const bool hasStar = recording->star() != 0;
    menu.addAction(Icon::icon(u"star-fill"_s),
        localizedText(hasStar ? u"MemoRow-RemoveStar"_s : u"RecordingIdStar"_s), [recording, hasStar] {
            recording->setStar(!hasStar);
            recording->commit();
        });
    // Both wait until nothing is recorded into the memo any more.
    if (m_coordinator->isOpenForRecording(*recording))
        return;
    if (recording->hasDictionaryForPasteboard())
        menu.addAction(Icon::icon(u"files"_s), localizedText(u"CopyButtonTitle"_s),
            [this, recording] { MemoCopy::toClipboard({recording}, m_coordinator); });
    if (SendScreen::isAvailable() && recording->containsAudio())
        menu.addAction(Icon::icon(u"send"_s), localizedText(u"Send"_s),
            [recording] { SendScreen::present({recording}); });
}

void FileListViewController::renameRow(TableView *, const IndexPath &path) {
    const auto recording = objectForRow<Recording>(path);
    if (recording && !isSelecting())
        presentTitleSheet(sharedFrom(this), recording);
}

// Adding

void FileListViewController::fillAddMenu(QMenu &menu) {
    menu.addAction(localizedText(u"Add-Files"_s), [this] { chooseFiles({}); });
    menu.addAction(localizedText(u"Add-Music"_s),
        [this] { chooseFiles(QStandardPaths::writableLocation(QStandardPaths::MusicLocation)); });
    menu.addAction(
        localizedText(u"Add-StorageAccount"_s), [this] { StorageImport::present(sharedFrom(this), m_list); });
    if (MemoImport::canImport(QGuiApplication::clipboard()->mimeData()))
        menu.addAction(localizedText(u"Add-Paste"_s), [this] {
            MemoImport::importData(m_list, QGuiApplication::clipboard()->mimeData(), MemoImport::showFirst);
        });
}

void FileListViewController::chooseFiles(const QString &folder) {
    auto *dialog = new QFileDialog(view()->window(), localizedText(u"Add-Title"_s), folder);
    dialog->setFileMode(QFileDialog::ExistingFiles);
    QStringList patterns;
    for (const QString &extension : MemoFormats::recognizedFileExtensions())
        patterns << u"*."_s + extension << u"*."_s + extension.toUpper();
    dialog->setNameFilter(localizedText(u"Add-Sound"_s) + u" ("_s + patterns.join(u' ') + u')');
    QObject::connect(dialog, &QFileDialog::filesSelected, dialog, [list = m_list](const QStringList &names) {
        QList<Url> files;
        for (const QString &name : names)
            files << Url::fromFilePath(name, false);
        MemoImport::importFiles(list, files, MemoImport::showFirst);
    });
    FileDialogs::show(dialog);
}

QList<Recording::Pointer> FileListViewController::seenSelection() const {
    QVariantList elements = selectedElementsArray();
    const ElementSet seen(rows().begin(), rows().end());
    elements.removeIf([&](const QVariant &element) { return !seen.contains(element); });
    return recordingsOf(elements);
}

void FileListViewController::copyRow(TableView *, const IndexPath &path) {
    const auto recording = objectForRow<Recording>(path);
    if (isSelecting())
        MemoCopy::toClipboard(seenSelection(), m_coordinator);
    else if (recording)
        MemoCopy::toClipboard({recording}, m_coordinator);
}

void FileListViewController::didPullRow(TableView *table, const IndexPath &path) {
    const auto recording = objectForRow<Recording>(path);
    if (!recording)
        return;
    const bool isChosen = isSelecting() && selectionContainsIndexPath(path);
    MemoCopy::drag(isChosen ? seenSelection() : QList{recording}, m_coordinator, table,
        table->viewport()->grab(table->rectForRow(path)));
    hideFocus();
}

bool FileListViewController::canDrop(TableView *, const QMimeData *data) {
    return MemoImport::canImport(data);
}

void FileListViewController::drop(TableView *, const QMimeData *data, const IndexPath &) {
    MemoImport::importData(m_list, data, MemoImport::showFirst);
}
