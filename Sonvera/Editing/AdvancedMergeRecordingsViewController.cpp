/*
 * Builds one new memo from parts of existing ones, edited as a list and previewed through the
 * coordinator that plays memos. Row n of the table is m_portions[n], with one extra row at the end
 * for adding, so a change to the list goes together with one to the table. m_chosen is the part
 * with the play controls; playing, splitting, duplicating and bookmark moves act on it.
 * Notifications about position and running carry playback from one part to the next. Merging turns
 * the parts into ranges for the recording list, at most once until setRecordings starts afresh.
 */
#include "Sonvera/Editing/AdvancedMergeRecordingsViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/InterfaceText.h"
#include "Platform/Interface/SecondPress.h"
#include "Platform/Interface/SegmentedControl.h"
#include "Platform/Kernel/Format.h"
#include "Sonvera/Editing/PlaySlider.h"
#include "Sonvera/MemoActions/MemoText.h"
#include "Sonvera/Navigation/RootScreens.h"
#include "Sonvera/Navigation/Sheet.h"
#include "SonveraShared/Model/Editing/ConversionFailure.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {
constexpr QSize SheetSize(540, 480);
constexpr int RowHeight = 60, RowTextHeight = 17;
// Seconds for which moves of the play slider are gathered before the coordinator is told.
constexpr double MoveDelay = 0.2;
/// From here on, a timer waits for the end of the part: positions are told too seldom for that.
constexpr double NearEnd = 0.2;
/// A memo may end a little before it should.
constexpr double AboutAtEnd = 0.3;

/// Several memos may have one title.
class MemoSelector : public KTUIValueSelectorController {
public:
    MemoSelector()
        : KTUIValueSelectorController(TableView::Style::Plain) {}
    void viewDidLoad() override {
        KTUIValueSelectorController::viewDidLoad();
        // Cells here have a line of details under the title, so 34 for the text instead of the 17
        // used by the list of parts.
        tableView()->setRowHeight(RowHeight, 2 * RowTextHeight);
    }
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override {
        auto *cell = KTUIValueSelectorController::cellForRow(table, path);
        if (const auto memo = objectOf<Recording>(values().value(path.row)))
            cell->setDetailText(MemoText::joined(MemoText::details(*memo)));
        return cell;
    }
};
} // namespace

void AdvancedMergeRecordingsViewController::init(const RecordingAudioManager::Pointer &coordinator) {
    m_coordinator = coordinator;
    setTitle(localizedText("Merge"));
    // Has to exist before makeToolbar() is called, because that ends in updateButtons(), which
    // uses it without a check.
    m_mergeItem = make<BarButtonItem>(
        localizedText("Merge"), [this] { mergeAction(); }, BarButtonItem::Style::Done);
    setLeftBarButtonItems(
        BarButtonItems{make<BarButtonItem>(localizedText("CancelButtonTitle"), [this] { cancelAction(); })},
        0);
    setRightBarButtonItems(BarButtonItems{m_mergeItem}, 0);
    makeToolbar();
}

AdvancedMergeRecordingsViewController::Pointer
AdvancedMergeRecordingsViewController::presentFromViewController(
    const std::shared_ptr<ViewController> &presenter, const QList<Recording::Pointer> &recordings,
    const RecordingAudioManager::Pointer &coordinator) {
    const auto screen = make<AdvancedMergeRecordingsViewController>(coordinator);
    screen->setRecordings(recordings);
    const auto sheet = sheetAround(screen, SheetSize, &AdvancedMergeRecordingsViewController::leave);
    // The sheet's question holds the screen weakly, so it doesn't keep it alive; a screen that is
    // gone holds nothing back. When mayLeave() returns false the sheet stays, and the user's
    // answer decides.
    sheet->presentation()->setShouldEnd([weak = std::weak_ptr(screen)] {
        const auto screen = weak.lock();
        return !screen || screen->mayLeave();
    });
    presenter->present(sheet);
    return screen;
}

// Runs again whenever portion selection is switched. All five items are made in either case, even
// those that the short toolbar leaves out, since updateButtons() sets every one of them.
void AdvancedMergeRecordingsViewController::makeToolbar() {
    const auto add = [](const QString &icon, const QString &title, std::function<void()> action) {
        const auto item = BarButtonItem::withIcon(icon, title, std::move(action));
        item->setShowsTitle(false);
        return item;
    };
    m_playItem = add(u"play-fill"_s, localizedText("PlayButtonTitle"), [this] { playAction(); });
    m_splitItem = add(
        u"arrow.left.and.line.vertical.and.arrow.right"_s, localizedText("Split"), [this] { splitAction(); });
    m_doubleItem = add(u"plus.square.on.square"_s, localizedText("Duplicate"), [this] { doubleAction(); });
    m_previousItem =
        add(u"backward.fill"_s, localizedText("Previous bookmark"), [this] { moveToBookmark(false); });
    m_nextItem = add(u"forward.fill"_s, localizedText("Next bookmark"), [this] { moveToBookmark(true); });
    if (m_isPortionSelectionEnabled) {
        // The order matters: moveToBookmark() takes index 1 for the right end and anything else
        // for the left.
        m_capSegment = new SegmentedControl({localizedText("Left"), localizedText("Right")});
        m_capSegment->setIcons({u"range.left"_s, u"range.right"_s});
        m_capSegment->setAccessibleName(localizedText("Convert-Edge"));
        navigationItem()->setToolbarItems({m_playItem, m_splitItem, m_doubleItem,
            BarButtonItem::withView(m_capSegment), m_previousItem, m_nextItem});
    } else {
        navigationItem()->setToolbarItems({m_playItem, BarButtonItem::flexibleSpace(), m_doubleItem});
    }
    updateButtons();
}

void AdvancedMergeRecordingsViewController::updateButtons() {
    // One part with sound is enough to merge or play; empty ones are skipped by both.
    const bool hasSound = std::any_of(m_portions.begin(), m_portions.end(),
        [](const RecordingPortion::Pointer &portion) { return !portion->isEmpty(); });
    m_mergeItem->setEnabled(hasSound);
    m_playItem->setEnabled(hasSound);
    m_splitItem->setEnabled(m_chosen && m_chosen->canBeSplitAt(m_chosen->position));
    for (const auto &item : {m_doubleItem, m_previousItem, m_nextItem})
        item->setEnabled(m_chosen != nullptr);
    // m_isPlaying is asked first, which keeps m_preview from being used before the screen has
    // appeared, when it is still null.
    const bool isRunning = m_isPlaying && m_preview->isRunning();
    m_playItem->setIcon(isRunning ? u"pause-fill"_s : u"play-fill"_s);
    m_playItem->setTitle(localizedText(isRunning ? "PauseButtonTitle" : "PlayButtonTitle"));
}

void AdvancedMergeRecordingsViewController::setPortionSelectionEnabled(bool isEnabled) {
    m_isPortionSelectionEnabled = isEnabled;
    makeToolbar();
    if (isViewLoaded())
        tableView()->reloadData();
}

// The list

void AdvancedMergeRecordingsViewController::setRecordings(const QList<Recording::Pointer> &recordings) {
    // The old choice is given up while its part is still in the list, because cellOf() finds the
    // row by its index there.
    choose(nullptr);
    m_portions.clear();
    for (const auto &recording : recordings)
        if (recording->containsAudio())
            m_portions << make<RecordingPortion>(recording);
    // Clearing m_isFinished lets merge() work again, so one screen can serve for another set of
    // memos.
    m_isFinished = m_isChanged = false;
    updateButtons();
    if (isViewLoaded())
        tableView()->reloadData();
}

QVariant AdvancedMergeRecordingsViewController::elementForRow(TableView *, const IndexPath &path) {
    // portionAt() yields null for an index past the end, which is how the row for adding is told
    // from the parts here and in the methods below. With three parts, rows 0 to 2 are parts and
    // row 3 adds.
    const auto portion = portionAt(path);
    return portion ? variantOf(portion) : QVariant(u"Add"_s);
}

TableViewCell *AdvancedMergeRecordingsViewController::cellForRow(TableView *table, const IndexPath &path) {
    const auto portion = portionAt(path);
    if (!portion) {
        auto *cell = table->dequeue(u"Add"_s);
        cell->setText(localizedText("Add") + u"..."_s);
        return cell;
    }
    // Cells are reused, so everything that depends on the part is set again, including whether it
    // has the play controls.
    auto *cell = table->dequeue<RecordingSelectionTableViewCell>(u"Portion"_s);
    cell->setPortionSelectionEnabled(m_isPortionSelectionEnabled);
    cell->setPortion(portion);
    cell->setPlayControls(portion == m_chosen);
    cell->setChanged([this](RecordingSelectionTableViewCell::Change change) { portionDidChange(change); });
    return cell;
}

RecordingSelectionTableViewCell *AdvancedMergeRecordingsViewController::cellOf(
    const RecordingPortion::Pointer &portion) {
    // Looked up afresh each time, as rows move and cells change hands; a cell shouldn't be kept
    // beyond the call.
    const qsizetype index = portion && isViewLoaded() ? m_portions.indexOf(portion) : -1;
    return index < 0
               ? nullptr
               : dynamic_cast<RecordingSelectionTableViewCell *>(tableView()->cellForRow({0, int(index)}));
}

EditingStyle AdvancedMergeRecordingsViewController::editingStyleForRow(TableView *, const IndexPath &path) {
    return portionAt(path) ? EditingStyle::Delete : EditingStyle::Insert;
}

void AdvancedMergeRecordingsViewController::commitEditing(
    TableView *table, EditingStyle style, const IndexPath &path) {
    const auto portion = portionAt(path);
    // The row for adding has the Insert style, so its button ends up here and opens the choice of
    // memos.
    if (style != EditingStyle::Delete || !portion)
        return chooseMemo();
    // Stops the preview and empties the choice before the part goes; otherwise m_chosen would
    // point to something outside the list and playNext() would start from the top.
    if (portion == m_chosen)
        choose(nullptr);
    // The list is shortened before the table is told, so that numberOfRows() already gives the new
    // count when the table asks.
    m_portions.removeAt(path.row);
    m_isChanged = true;
    table->deleteRows({path});
    updateButtons();
}

IndexPath AdvancedMergeRecordingsViewController::targetForMove(
    TableView *, const IndexPath &from, const IndexPath &proposed) {
    // A drop on the row for adding puts the part back where it came from, which keeps that row
    // last.
    return portionAt(proposed) ? proposed : from;
}

void AdvancedMergeRecordingsViewController::moveRow(TableView *, const IndexPath &from, const IndexPath &to) {
    // m_chosen is a pointer and not an index, so the choice survives the move, and playback goes
    // on in the new order.
    m_portions.move(from.row, to.row);
    m_isChanged = true;
}

void AdvancedMergeRecordingsViewController::didSelectRow(TableView *table, const IndexPath &path) {
    table->deselectRow(path);
    if (const auto portion = portionAt(path))
        choose(portion);
    else
        chooseMemo();
}

void AdvancedMergeRecordingsViewController::insertPortion(
    const RecordingPortion::Pointer &portion, qsizetype index) {
    // The list grows first, then the table, for the same reason as when deleting.
    m_portions.insert(index, portion);
    m_isChanged = true;
    tableView()->insertRows({{0, int(index)}});
    tableView()->scrollToRow({0, int(index)}, TableView::Scroll::Nearest);
    updateButtons();
}

void AdvancedMergeRecordingsViewController::chooseMemo() {
    QVariantList memos;
    // Offers just memos with sound, the same rule as in setRecordings(). Without a recording list
    // the selector opens empty.
    if (const auto &list = m_coordinator->recordingList())
        for (const auto &recording : list->arrayCopy())
            if (recording->containsAudio())
                memos << variantOf(recording);
    const auto selector = make<MemoSelector>();
    selector->setTitle(localizedText("Add"));
    selector->setValues(memos);
    selector->setShowsCancelButton(true);
    selector->setDelegate(std::weak_ptr<KTUIValueSelectorControllerDelegate>(sharedFrom(this)));
    const auto around = make<NavigationController>(selector);
    around->setPreferredContentSize(SheetSize);
    present(around);
}

void AdvancedMergeRecordingsViewController::valueSelectorControllerDidSelectValue(
    KTUIValueSelectorController *selector, const QVariant &value) {
    if (const auto recording = objectOf<Recording>(value)) {
        insertPortion(make<RecordingPortion>(recording), m_portions.size());
        // The size already counts the new part, so this is the row for adding. With two parts
        // before, the new one is row 2 and row 3 is brought into view, ready for the next memo.
        tableView()->scrollToRow({0, int(m_portions.size())}, TableView::Scroll::Nearest);
    }
    selector->dismiss();
}

void AdvancedMergeRecordingsViewController::valueSelectorControllerDidCancel(
    KTUIValueSelectorController *selector) {
    selector->dismiss();
}

void AdvancedMergeRecordingsViewController::splitAction() {
    if (!m_chosen || !m_chosen->canBeSplitAt(m_chosen->position))
        return;
    // The second half is a part of its own, and the first keeps the play controls. Split at 30, a
    // part from 10 to 50 becomes 10 to 30, and the new one after it 30 to 50.
    const auto rest = make<RecordingPortion>(m_chosen->recording);
    rest->start = rest->position = m_chosen->position;
    // The exchange hands the old end to the new part and cuts the chosen one in a single step;
    // cutting first would lose the old end.
    rest->end = std::exchange(m_chosen->end, m_chosen->position);
    if (auto *cell = cellOf(m_chosen))
        cell->showPortion();
    insertPortion(rest, m_portions.indexOf(m_chosen) + 1);
}

void AdvancedMergeRecordingsViewController::doubleAction() {
    if (!m_chosen)
        return;
    const auto copy = make<RecordingPortion>(m_chosen->recording);
    // The copy begins at its start, wherever the original is being played.
    copy->start = copy->position = m_chosen->start;
    copy->end = m_chosen->end;
    insertPortion(copy, m_portions.indexOf(m_chosen) + 1);
}

void AdvancedMergeRecordingsViewController::moveToBookmark(bool isForward) {
    if (!m_chosen)
        return;
    const auto &recording = m_chosen->recording;
    const bool isRight = m_capSegment && m_capSegment->selectedIndex() == 1;
    // A reference, so the assignments below change the part itself.
    double &edge = isRight ? m_chosen->end : m_chosen->start;
    edge = isForward ? recording->bookmarks()->positionAfterPosition(edge, recording->duration())
                     : recording->bookmarks()->positionBeforePosition(edge, 0);
    // The ends may meet but not cross. If the left end of a part from 10 to 50 is sent to a
    // bookmark at 70, it stops at 50.
    edge = isRight ? std::max(edge, m_chosen->start) : std::min(edge, m_chosen->end);
    // The play position has to stay inside the part, so it is carried along when an end passes it.
    m_chosen->position = std::clamp(m_chosen->position, m_chosen->start, m_chosen->end);
    if (auto *cell = cellOf(m_chosen)) {
        cell->showPortion();
        cell->timeSelectionSlider()->showMovedEnd(isRight);
    }
    // Reported as if the user had dragged the end, which marks the list as changed and moves the
    // player at once.
    portionDidChange(RecordingSelectionTableViewCell::Change::Ends);
}

// Merging

void AdvancedMergeRecordingsViewController::merge() {
    // The first call sets the flag and goes on; later ones, and those after a cancel, return here
    // without calling the handler.
    if (std::exchange(m_isFinished, true))
        return;
    if (m_doneHandler)
        m_doneHandler();
    QList<MemoRange> ranges;
    QStringList titles;
    for (const auto &portion : std::as_const(m_portions)) {
        if (portion->isEmpty())
            continue;
        const auto &recording = portion->recording;
        // How long a memo is may be known a little less exactly than its file has it.
        const bool isToEnd = portion->end > recording->duration() - RecordingPortion::Shortest;
        // A length of 0 is passed for a part that reaches the end of its memo. In a memo of 60
        // seconds, 10 to 60 gives start 10 and length 0, while 10 to 30 gives start 10 and length
        // 20.
        ranges += recording->recordingDescriptionsChangingPosition(portion->start,
            isToEnd ? 0 : portion->end - portion->start, UserDefaults::isNormalizeVolumeFilterEnabled());
        if (const QString title = recording->title(); !title.isEmpty())
            titles << title;
    }
    // Reached after the done handler has been called, so the handler also hears of a merge that
    // had nothing to join.
    const auto &list = m_coordinator->recordingList();
    if (ranges.isEmpty() || !list)
        return;
    // Each part adds its memo's title, so two parts of "A" followed by one of "B" give "A + A +
    // B". Untitled memos add nothing.
    const QString title = titles.join(u" + "_s);
    const auto merged = list->addRecordingMergingRecordingDescriptions(
        ranges, {.format = UserDefaults::newRecordingFormat(), .beginsAtOnce = true}, title);
    if (!merged) {
        conversionFailure(title).present();
        return;
    }
    Accessibility::announce(format(interfaceText("ItemAdded"), merged->title()));
    if (auto *screens = RootScreens::shared())
        screens->showInList(merged);
}

void AdvancedMergeRecordingsViewController::mergeAction() {
    // Checked before merge() sets its flag, so the screen stays open and usable and the user can
    // try again later.
    for (const auto &portion : std::as_const(m_portions))
        if (const auto &recording = portion->recording; !portion->isEmpty() && recording->isBeingCut()) {
            conversionFailure(recording->title(), localizedText("Convert-Busy")).present();
            return;
        }
    merge();
    disappear();
}

void AdvancedMergeRecordingsViewController::cancelAction() {
    // Keeps a later merge() from doing anything.
    m_isFinished = true;
    disappear();
}

bool AdvancedMergeRecordingsViewController::mayLeave() {
    if (!m_isChanged)
        return true;
    // Nothing is decided yet: cancelAction is handed over for the user's answer, and until then
    // the caller must not close the screen.
    askBeforeCancelling(sharedFrom(this), &AdvancedMergeRecordingsViewController::cancelAction);
    return false;
}

void AdvancedMergeRecordingsViewController::leave() {
    if (mayLeave())
        cancelAction();
}

// The preview

void AdvancedMergeRecordingsViewController::viewDidLoad() {
    KTUITableViewOrientable::viewDidLoad();
    tableView()->setRowHeight(RowHeight, RowTextHeight);
    // The list stays in editing mode for its delete, insert and move controls; without this, a
    // press on a row wouldn't choose its part.
    tableView()->setAllowsSelectionDuringEditing(true);
    tableView()->setEditing(true);
}

void AdvancedMergeRecordingsViewController::viewWillAppear(bool animated) {
    KTUITableViewOrientable::viewWillAppear(animated);
    // Coming back from a screen that covered this one: the preview and its observations were kept,
    // and a second set would handle every change twice.
    if (m_preview)
        return;
    m_preview = std::make_unique<MemoPreview>(m_coordinator);
    m_observations.push_back(m_coordinator->observe(
        RecordingAudioManager::runningKey, [this](const Change &) { runningDidChange(); }));
    m_observations.push_back(m_coordinator->observe(
        RecordingAudioManager::positionKey, [this](const Change &) { positionDidChange(); }));
}

void AdvancedMergeRecordingsViewController::viewWillDisappear(Departure departure, bool animated) {
    KTUITableViewOrientable::viewWillDisappear(departure, animated);
    pause();
    // While merely covered, for example by the choice of memos, the part keeps its controls and
    // position; only the sound stops.
    if (departure == Departure::Covered)
        return;
    choose(nullptr);
    // The observations end before the preview does, since their handlers use m_preview.
    m_observations.clear();
    m_preview.reset();
}

void AdvancedMergeRecordingsViewController::choose(const RecordingPortion::Pointer &portion, bool goesOn) {
    if (portion == m_chosen)
        return;
    // Two neighbouring parts of one memo can follow each other without a stop. Without goesOn the
    // preview isn't looked at, so this also works before it exists.
    if (!goesOn || !portion || !m_preview->isLoaded(portion->recording))
        pause();
    // Both timers belong to the part that is being left; a late m_end would skip the new part.
    m_move.invalidate();
    m_end.invalidate();
    if (auto *cell = cellOf(m_chosen))
        cell->setPlayControls(false);
    m_chosen = portion;
    // Every newly chosen part begins at its start, also one that was played halfway before.
    if (portion)
        portion->position = portion->start;
    if (m_preview)
        m_preview->load(portion ? portion->recording : nullptr);
    setPosition();
    if (auto *cell = cellOf(portion)) {
        cell->showPortion();
        cell->setPlayControls(true);
    }
    updateButtons();
}

void AdvancedMergeRecordingsViewController::playAction() {
    // A double click plays, too.
    SecondPress::ignore();
    // m_isPlaying is already set while the memo loads. A press in that time calls the playback off
    // instead of asking for it again.
    if (m_isPlaying && (m_preview->isRunning() || !m_coordinator->isReadyToStart()))
        return pause();
    if (!m_chosen || m_chosen->isEmpty())
        return playNext();
    // At its end, the part is played from the start again. This is also the case right after a
    // split, when the position is the new end.
    if (m_chosen->position >= m_chosen->end - RecordingPortion::Shortest)
        m_chosen->position = m_chosen->start;
    play();
}

void AdvancedMergeRecordingsViewController::play() {
    if (!m_preview->load(m_chosen->recording))
        return;
    // Set before the start, so that the notifications it brings find a part being played and don't
    // ignore it.
    m_isPlaying = true;
    setPosition();
    m_coordinator->start();
}

void AdvancedMergeRecordingsViewController::pause() {
    m_isPlaying = false;
    // Otherwise the timer for the end of the part would start the next one although the user has
    // paused.
    m_end.invalidate();
    if (m_preview)
        m_preview->pause();
    updateButtons();
}

void AdvancedMergeRecordingsViewController::playNext() {
    // Without a choice indexOf() gives -1, so the search begins at row 0. With row 1 chosen it
    // begins at row 2.
    const auto next = std::find_if(m_portions.begin() + m_portions.indexOf(m_chosen) + 1, m_portions.end(),
        [](const RecordingPortion::Pointer &portion) { return !portion->isEmpty(); });
    // After the last part the play controls are taken away, so the next press on play begins at
    // the top of the list.
    if (next == m_portions.end())
        return choose(nullptr);
    // Asked before choose() replaces m_chosen. The list scrolls along only if the part that ended
    // was in view, so a user who has scrolled elsewhere isn't pulled back.
    const bool follows = !m_chosen || cellOf(m_chosen);
    choose(*next, m_isPlaying);
    play();
    if (follows)
        tableView()->scrollToRow({0, int(next - m_portions.begin())}, TableView::Scroll::Nearest);
}

void AdvancedMergeRecordingsViewController::portionDidChange(RecordingSelectionTableViewCell::Change change) {
    // Worked out for the old end and position; positionDidChange() sets it again if it is still
    // needed.
    m_end.invalidate();
    const bool areEndsMoved = change == RecordingSelectionTableViewCell::Change::Ends;
    m_isChanged |= areEndsMoved;
    // A moved end takes effect at once. For a moved position the first change starts the timer and
    // the others wait for it: changes at 0, 0.05 and 0.1 seconds give one move at 0.2, to the
    // latest position.
    if (areEndsMoved)
        setPosition();
    else if (!m_move.isValid())
        m_move = MainLoop::shared().after(MoveDelay, [this] { setPosition(); });
    updateButtons();
}

void AdvancedMergeRecordingsViewController::setPosition() {
    // Also ends the wait when the timer itself calls this, so that positionDidChange() listens to
    // the player again.
    m_move.invalidate();
    if (m_chosen && m_preview && m_preview->isLoaded(m_chosen->recording))
        m_coordinator->setPosition(m_chosen->position);
}

void AdvancedMergeRecordingsViewController::positionDidChange() {
    // While a move is waiting, the player still tells the old position, which would throw the
    // slider back under the user's hand.
    if (!m_isPlaying || !m_preview->isRunning() || m_move.isValid())
        return;
    const double position = m_coordinator->position();
    m_chosen->position = std::clamp(position, m_chosen->start, m_chosen->end);
    if (auto *cell = cellOf(m_chosen))
        cell->playSlider()->setValue(m_chosen->position);
    // The rest is in seconds of the memo and the timer in real ones: 0.15 left at speed 1.5 is a
    // wait of 0.1. A position already past the end gives a negative rest, hence the 0.
    if (const double rest = m_chosen->end - position; rest <= NearEnd)
        m_end = MainLoop::shared().after(
            std::max(rest, 0.0) / m_coordinator->speedMultiplier(), [this] { playNext(); });
    updateButtons();
}

void AdvancedMergeRecordingsViewController::runningDidChange() {
    const bool isLoaded = m_chosen && m_preview->isLoaded(m_chosen->recording);
    // Media keys start it, too.
    if (isLoaded && m_coordinator->isRunning())
        m_isPlaying = true;
    updateButtons();
    if (!m_isPlaying || m_preview->isRunning())
        return;
    // A stop close to the end counts as the end of the part: for one that ends at 50, a stop at
    // 49.8 goes on to the next, one at 42 pauses. The timer of 0 lets this notification finish
    // before another memo is loaded.
    if (isLoaded && m_coordinator->position() >= m_chosen->end - AboutAtEnd)
        m_end = MainLoop::shared().after(0, [this] { playNext(); });
    else
        // Somebody else has paused it.
        pause();
}
