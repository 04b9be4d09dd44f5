/*
 * Shows the coordinator's memo: its details, the view for takes while it's open for recording, or
 * an empty view. The coordinator decides what is open. setRecording() only asks it for a change,
 * and follow() hears of changes, takes the memo over into m_recording and brings the editing state
 * in line, so isEditing() means "open for recording" here. follow() and starterDidChange() both
 * lead to showState(), which sets the title, the buttons and the content from the present state.
 * The memo itself is observed too, until another takes its place.
 */
#include "Sonvera/MemoDetail/DetailViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/KTNSNumberFormatter.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/FocusChain.h"
#include "Platform/Interface/InterfaceText.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Kernel/Format.h"
#include "Sonvera/Editing/RefactorRecordingViewController.h"
#include "Sonvera/MemoActions/MemoDeletion.h"
#include "Sonvera/MemoDetail/EmptyDetailView.h"
#include "Sonvera/MemoDetail/MemoDetailsViewController.h"
#include "Sonvera/MemoDetail/RecordingView.h"
#include "Sonvera/MemoDetail/TextLine.h"
#include "Sonvera/MemoDetail/TitleAndTagsSheets.h"
#include "Sonvera/Navigation/RootScreens.h"
#include "Sonvera/Sending/SendScreen.h"
#include "SonveraShared/Model/UserActivityManager.h"

#include <QApplication>

namespace {
/// A memo that was left so near to its end starts over.
constexpr double AboutAtEnd = 1;
/// Who closes one screen after the other with "Done" has pressed once too often before then.
constexpr double UncoveredSeconds = 1;
constexpr double SecondsBetweenPositions = 60;
} // namespace

/// Shows one of three things, in all of its room.
class DetailViewController::Frame : public QWidget {
public:
    void show(QWidget *content) {
        if (m_content == content)
            return;
        if (m_content)
            m_content->hide();
        m_content = content;
        // setParent() hides a widget, so show() has to come after it. What was shown before is
        // only hidden and stays a child, ready to be used again.
        content->setParent(this);
        content->setGeometry(rect());
        content->show();
        setFocusProxy(content->focusPolicy() == Qt::NoFocus ? nullptr : content);
    }
    std::function<void()> resized;
    // These become null if the widget is deleted, and showContent() then makes a new one.
    QPointer<EmptyDetailView> empty;
    QPointer<RecordingView> recording;

protected:
    void resizeEvent(QResizeEvent *) override {
        if (m_content)
            m_content->setGeometry(rect());
        if (resized)
            resized();
    }

private:
    QPointer<QWidget> m_content;
};

/// The bar's title while a take runs.
class DetailViewController::RecordingTitle : public TextLine {
public:
    RecordingTitle()
        : TextLine(Theme::TextStyle::BarTitle, Theme::Color::OnRecord) {
        setText(localizedText("Detail-Recording"));
        setAlignment(Qt::AlignRight);
    }
    // Wider than the text by 10 + 8, where paintEvent() puts the dot.
    QSize sizeHint() const override { return {Dot + Gap + textWidth(), Theme::NavigationBarHeight}; }

protected:
    void paintEvent(QPaintEvent *event) override {
        TextLine::paintEvent(event);
        QPainter painter(this);
        const bool isMirrored = layoutDirection() == Qt::RightToLeft;
        fillRounded(painter, QRectF(isMirrored ? width() - Dot : 0, (height() - Dot) / 2.0, Dot, Dot),
            Dot / 2.0, Theme::color(Theme::Color::OnRecord));
    }

private:
    static constexpr int Dot = 10, Gap = 8;
};

void DetailViewController::init(const RecordingSession::Pointer &session) {
    m_session = session;
    m_coordinator = session->coordinator();
    m_details = make<MemoDetailsViewController>(m_coordinator);

    m_recordItem = BarButtonItem::withIcon(
        u"mic-fill"_s, localizedText("Detail-RecordMore"), [this] { toggleRecording(); },
        BarButtonItem::Style::Red);
    m_convertItem = BarButtonItem::withIcon(
        u"arrow-left-right"_s, localizedText("Convert"), [this] { convertRecording(); });
    m_sendItem = BarButtonItem::withIcon(
        u"send"_s, localizedText("Send"), [this] { SendScreen::present({m_recording}); });
    m_deleteItem = BarButtonItem::withIcon(
        u"trash"_s, interfaceText("DeleteButtonTitle"), [this] { deleteRecording(); });
    m_doneItem = make<BarButtonItem>(
        interfaceText("DoneButtonTitle"),
        [this] {
            // If a sheet above went away at 100.0, a press at 100.6 does nothing and one at 101
            // ends the recording.
            if (MainLoop::shared().uptime() >= m_uncoveredTime + UncoveredSeconds)
                finishRecording();
        },
        BarButtonItem::Style::Done);

    // One step of the coordinator may change several of these, so follow() has to bear repeated
    // calls. It compares with what it noted last before it switches anything.
    for (const QString &key : {RecordingAudioManager::recordingKey, RecordingAudioManager::runningKey,
             RecordingAudioManager::modeKey})
        m_observations.push_back(m_coordinator->observe(key, [this](const Change &) { follow(); }));
    m_observations.push_back(m_coordinator->observe(
        RecordingAudioManager::positionKey, [this](const Change &) { keepPosition(); }));
    m_observations.push_back(
        session->starter()->observe(TakeStarter::stateKey, [this](const Change &) { starterDidChange(); }));
    // Takes over what the coordinator already holds, as the observers above are there for later
    // changes.
    follow();
}

DetailViewController::~DetailViewController() {
    // showState() deletes it when a take ends; this is for a take that still runs when the screen
    // goes.
    delete m_recordingTitle;
}

void DetailViewController::setRecording(const Recording::Pointer &recording, Mode mode) {
    // What is only previewed would make room again.
    if (m_coordinator->recording() != recording || m_coordinator->mode() != mode ||
        (recording && m_coordinator->isPreviewing()))
        m_coordinator->setRecording(recording, mode);
}

std::optional<UserActivity> DetailViewController::userActivity() const {
    if (!m_recording)
        return {};
    UserActivity activity =
        UserActivityManager::activityWithPartialType(UserActivityManagerPartialTypeOpenUID);
    UserActivityManager::updateUserActivity(activity, *m_recording, m_coordinator->position(), isEditing());
    return activity;
}

// Following the coordinator

void DetailViewController::follow() {
    // What is previewed is loaded only for a while, so the screen keeps the memo it has.
    if (m_coordinator->isPreviewing())
        return;
    const auto &recording = m_coordinator->recording();
    const bool isOpen = m_coordinator->isOpenForRecording();
    const bool isOther = recording != m_recording;
    m_recording = recording;
    if (isOther) {
        // Reset by hand, not through playingDidChange(): m_recording is already the new memo, and
        // would be given a position as if it had just been paused. If the new one plays, the
        // comparison further down sees a start and sets up a timer for it.
        m_wasPlaying = false;
        m_positionKeeper.invalidate();
        m_recordingObservations.clear();
        if (recording)
            beginFollowing();
    }
    // A new memo that nothing was recorded into. The keyboard goes to the list first.
    if (auto *screens = !recording && isEditing() ? RootScreens::shared() : nullptr)
        screens->dismissPresentedRecording();
    // What had the keyboard may go away; to pause and go on is what is wanted next.
    const QWidget *focused = isOpen != isEditing() ? QApplication::focusWidget() : nullptr;
    // Asked before the switch, because showState() hides the view that has the keyboard. The
    // keyboard is handed on only at the end, when the new content is in place.
    const auto around = navigationController();
    const bool loses = focused && around && around->view()->isAncestorOf(focused);
    const bool wasFocusShown = showsFocus(focused);
    if (isOpen != isEditing())
        setEditing(isOpen, true);
    const bool isPlaying = recording && !isOpen && m_coordinator->isRunning();
    if (std::exchange(m_wasPlaying, isPlaying) != isPlaying)
        playingDidChange();
    showState();
    // Play, Send and Delete act on it, wherever the keyboard is; but not while a sheet lies above them.
    if (isOther && recording && !isOpen && (!isViewLoaded() || Accessibility::isInReach(view())))
        Accessibility::announce(recording->title());
    if (auto *screens = loses ? RootScreens::shared() : nullptr)
        screens->focusRecording(wasFocusShown ? Qt::OtherFocusReason : Qt::MouseFocusReason);
}

void DetailViewController::beginFollowing() {
    m_recording->checkForConflicts();
    m_recording->queueFileInfoDataRecalculationAndRepairIfNeeded();
    m_recording->requestFileFormatUpdateIfNeeded();
    // Playback goes on where it was left: in a memo of 60 seconds, 40 is restored, but 59.5 isn't,
    // as it lies past 59.
    const double position = m_recording->lastPosition();
    if (!m_coordinator->isOpenForRecording() && position > 0 &&
        position < m_recording->duration() - AboutAtEnd)
        m_coordinator->setPosition(position);
    // The change is handled on the main thread, as it touches the interface. By then another memo
    // may be shown, so recordingDidChange() looks at m_recording and not at the one that reported.
    for (const QString &key : {Recording::totalProgressKey, Recording::deletedKey})
        m_recordingObservations.push_back(
            m_recording->observe(key, whileAlive(this, [](DetailViewController &self, const Change &) {
                onMainWhileAlive(&self, &DetailViewController::recordingDidChange);
            })));
}

void DetailViewController::recordingDidChange() {
    // Progress can forbid converting, so the buttons are set again with each change of it.
    updateToolbar();
    // Its file has gone, or it was deleted from elsewhere.
    if (m_recording && m_recording->isDeleted() && !isEditing() && !m_coordinator->isPreviewing())
        dismissRecording();
}

void DetailViewController::dismissRecording() {
    if (auto *screens = RootScreens::shared())
        screens->dismissPresentedRecording();
    setRecording(nullptr);
}

void DetailViewController::playingDidChange() {
    if (m_wasPlaying) {
        // Reports the position once a minute during playback, as keepPosition() stores none while
        // the coordinator runs. follow() ends this timer before another memo is played.
        m_positionKeeper = MainLoop::shared().repeat(
            SecondsBetweenPositions, [this] { m_recording->playingDidReach(m_coordinator->position()); });
    } else {
        m_positionKeeper.invalidate();
        keepPosition();
    }
}

void DetailViewController::keepPosition() {
    // Called for each change of the position, but stores it only at rest. The coordinator may hold
    // another memo before follow() has run, and its position would then end up in the wrong one.
    if (m_recording && m_recording == m_coordinator->recording() && !m_coordinator->isOpenForRecording() &&
        !m_coordinator->isRunning() && !m_coordinator->isPreviewing())
        m_recording->setLastPosition(m_coordinator->position());
}

// Takes

void DetailViewController::toggleRecording() {
    // A press is tried in this order: start at once what waits for sound, stop a take, record on
    // at a place that is already known, or ask for one.
    if (!m_recording)
        return;
    // The button says "Record": it's pressed when a song begins too softly.
    if (m_session->starter()->state() == TakeStarter::State::WaitsForSound)
        return m_session->starter()->startEarly();
    if (isRecordingOrWaitingForActivation())
        return m_session->starter()->stop();
    // Playback stops first, so that the position named in the question stays put.
    if (!isEditing())
        m_coordinator->pause();
    if (const auto place = m_session->nextPlace())
        m_session->record(*place);
    else
        askForPlace();
}

void DetailViewController::askForPlace() {
    // Read once, so the time in the question is also the place where the take begins.
    const double position = m_coordinator->position();
    const QString time = KTNSNumberFormatter::stringFromTimeInterval(position);
    const auto alert = KTUIAlertControllerManager::alertControllerWithTitle(
        localizedText("Detail-PlaceQuestion"), {}, KTUIAlertControllerManager::Style::Alert);
    const auto add = [&](const QString &title, const RecordingSession::Place &place) {
        // The answer may come after another memo was opened. The place belongs to the one that was
        // asked about, so it's dropped then.
        alert->addActionWithTitle(title, AlertAction::Style::Default,
            whileAlive(this, [recording = m_recording, place](DetailViewController &self, const auto &) {
                if (self.m_recording == recording)
                    self.m_session->record(place);
            }));
    };
    add(format(localizedText("Detail-PlaceInsert"), time), {position, true});
    add(format(localizedText("Detail-PlaceOverwrite"), time), {position, false});
    add(localizedText("Detail-PlaceAppend"), {});
    alert->addCancelActionWithTitle();
    alert->presentFromViewController(sharedFrom(this));
}

void DetailViewController::starterDidChange() {
    // Comes first because the title it sets is what is announced below.
    showState();
    // What only gets ready has no word of its own.
    const auto state = m_session->starter()->state();
    // While a take gets ready, the left side is already true and m_announced isn't touched. So if
    // it goes from Off to Starting and back to Off, nothing is said, as Off was the last state
    // announced.
    if (state == TakeStarter::State::Starting || std::exchange(m_announced, state) == state)
        return;
    const QString title = navigationItem()->title();
    // The length is added only once no take runs, when it tells how much the memo now holds.
    const double duration = m_recording && state == TakeStarter::State::Off ? m_recording->duration() : 0;
    Accessibility::announce(
        duration > 0 ? title + u", "_s + KTNSNumberFormatter::stringFromTimeInterval(duration) : title);
}

void DetailViewController::finishRecording() {
    if (!isEditing())
        return;
    // A memo that nothing was recorded into doesn't stay, so m_recording is looked at only after
    // this, and may be null.
    m_session->finish();
    // Keys act on the memo that is there now. Where it has no row, Play has the keyboard.
    if (auto *screens = RootScreens::shared(); screens && m_recording) {
        if (showsFocus(QApplication::focusWidget()))
            screens->focusRow();
        else
            screens->focusRecording(Qt::MouseFocusReason);
    }
    Accessibility::announce(localizedText("Detail-Ended"));
}

void DetailViewController::convertRecording() {
    if (!m_recording)
        return;
    m_coordinator->pause();
    const auto screen = RefactorRecordingViewController::presentFromViewController(
        sharedFrom(this), {m_recording}, m_coordinator, false);
    // Who only cuts something out doesn't expect worse sound.
    if (m_recording->format() == u"wav")
        screen->setCompressSelected(false);
}

void DetailViewController::deleteRecording() {
    if (m_recording)
        MemoDeletion::deleteRecordings({m_recording}, m_coordinator, sharedFrom(this));
}

// What it shows

QWidget *DetailViewController::loadView() {
    auto *frame = new Frame;
    frame->resized = [this] { m_details->fit(); };
    return frame;
}

void DetailViewController::viewDidLoad() {
    addChildViewController(m_details);
    // showState() has run before, but it leaves out the content until there is a view to put it
    // in.
    showState();
}

void DetailViewController::viewDidAppear(bool) {
    // Only a return from under another screen starts the wait for "Done". On a screen that has
    // just been opened, the button works at once.
    if (std::exchange(m_isCovered, false))
        m_uncoveredTime = MainLoop::shared().uptime();
}

void DetailViewController::viewWillDisappear(Departure departure, bool) {
    m_isCovered = departure == Departure::Covered;
}

QList<std::shared_ptr<ViewController>> DetailViewController::seenChildren() const {
    // The details remain a child controller all the time, but are seen only when they fill the
    // frame. showContent() goes by this to tell them whether they appear.
    return m_recording && !isEditing() ? childViewControllers() : QList<std::shared_ptr<ViewController>>();
}

void DetailViewController::showState() {
    const auto state = m_session->starter()->state();
    const bool isTaking = state == TakeStarter::State::Recording;
    const bool isWaiting =
        state == TakeStarter::State::WaitsForSound || state == TakeStarter::State::CountsDown;
    const auto &item = navigationItem();
    // The first match wins. A memo that is open with no take running or waiting counts as paused
    // if it has a length and as new if it has none.
    item->setTitle(!m_recording                  ? QString()
                   : !isEditing()                ? localizedText("Detail-Memo")
                   : isTaking                    ? localizedText("Detail-Recording")
                   : isWaiting                   ? localizedText("Detail-Waiting")
                   : m_recording->duration() > 0 ? localizedText("Detail-Paused")
                                                 : localizedText("Detail-NewMemo"));
    item->setRed(isTaking);
    if (isTaking && !m_recordingTitle)
        m_recordingTitle = new RecordingTitle;
    // The item lets go of the title here, before it is deleted below.
    item->setTitleView(isTaking ? m_recordingTitle : nullptr);
    // The bar that had it last keeps it otherwise.
    if (!isTaking)
        delete m_recordingTitle;
    // "Done" takes the place of the back button, so that a memo open for recording is left through
    // finishRecording().
    item->setHidesBackButton(isEditing());
    item->setRightItems(isEditing() ? BarButtonItems{m_doneItem} : BarButtonItems());
    updateToolbar();
    if (isViewLoaded())
        showContent();
}

void DetailViewController::updateToolbar() {
    const bool hasDetails = m_recording && !isEditing();
    BarButtonItems items;
    if (hasDetails && m_showsToolbar)
        items = {m_recordItem, m_convertItem, m_deleteItem};
    // Sending goes in third, which leaves deleting at the end: record, convert, send, delete. An
    // empty toolbar stays empty.
    if (!items.isEmpty() && SendScreen::isAvailable())
        items.insert(2, m_sendItem);
    navigationItem()->setToolbarItems(items);
    // The disk is asked only of those that have never been measured.
    m_sendItem->setEnabled(hasDetails && (m_recording->duration() > 0 || m_recording->containsAudio()));
    m_recordItem->setEnabled(hasDetails && m_coordinator->canRecord());
    m_convertItem->setEnabled(hasDetails && !m_recording->hasWritePreventingProgress());
}

void DetailViewController::showContent() {
    auto *frame = static_cast<Frame *>(view());
    if (!m_recording) {
        if (!frame->empty)
            frame->empty = new EmptyDetailView(m_coordinator->recordingList());
        frame->show(frame->empty);
    } else if (isEditing()) {
        // Made at the first take and kept for later ones. The handler reads m_recording when the
        // title is pressed, so it acts on the memo of that time and not on the one the view was
        // made for.
        if (!frame->recording) {
            frame->recording = new RecordingView(m_coordinator, m_session->starter());
            frame->recording->setTitlePressed([this] { presentTitleSheet(sharedFrom(this), m_recording); });
        }
        frame->show(frame->recording);
    } else {
        // The memo is set before the view is shown, so the previous one doesn't come up for a
        // moment.
        m_details->setRecording(m_recording);
        frame->show(m_details->view());
    }
    // Either call opens a change that endAppearanceChange() closes. Until this screen has appeared
    // itself, the details count as covered, even if they are already in the frame.
    if (isAppeared() && seenChildren().contains(m_details))
        m_details->beginAppearing(false);
    else
        m_details->beginDisappearing(Departure::Covered, false);
    m_details->endAppearanceChange();
}
