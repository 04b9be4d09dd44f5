#include "Sonvera/Launch/RootViewControllerManager.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Sonvera/Launch/ColumnsViewController.h"
#include "Sonvera/MemoDetail/DetailViewController.h"
#include "Sonvera/MemoList/FileListViewController.h"
#include "Sonvera/MemoList/SearchWithFilterController.h"
#include "Sonvera/PlayBar/BookmarkScreens.h"
#include "Sonvera/PlayBar/OverlayViewController.h"
#include "Sonvera/Sending/MemoSending.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QApplication>

static const QString chosenMemoKey = u"ChosenMemo"_s;

/// Notices when the user does something with the memo that is shown.
class RootViewControllerManager::Watch : public QObject {
public:
    explicit Watch(RootViewControllerManager *screens)
        : m_screens(screens) {
        qApp->installEventFilter(this);
    }

protected:
    bool eventFilter(QObject *watched, QEvent *event) override {
        const bool isPress = event->type() == QEvent::MouseButtonPress || event->type() == QEvent::KeyPress;
        const auto *widget = isPress ? qobject_cast<QWidget *>(watched) : nullptr;
        if (widget && event->type() == QEvent::MouseButtonPress)
            m_screens->m_memos->hideFocus();
        const QWidget *detail = m_screens->m_detailNavigation->view();
        if (widget && (widget == detail || detail->isAncestorOf(widget))) {
            m_screens->m_hasChosen = true;
            m_screens->m_isInList = false;
            // The search has ended.
            const auto *field = m_screens->m_memos->searchController()->searchBar()->searchTextField();
            if (event->type() == QEvent::MouseButtonPress && field->hasFocus())
                m_screens->m_memos->focusList();
        }
        return false;
    }

private:
    RootViewControllerManager *const m_screens;
};

void RootViewControllerManager::init(
    const RecordingList::Pointer &list, const RecordingSession::Pointer &session) {
    m_list = list;
    m_session = session;
    m_coordinator = session->coordinator();
    m_memos = make<FileListViewController>(list, m_coordinator);
    m_detail = make<DetailViewController>(session);
    m_listNavigation = make<NavigationController>(m_memos);
    m_detailNavigation = make<NavigationController>(m_detail);
    m_columns = make<ColumnsViewController>(m_listNavigation, m_detailNavigation);
    m_columns->setCollapseHandler([this] { arrangeColumns(); });
    m_root = make<OverlayViewController>(m_columns, m_coordinator);
    // While a recording runs, it's seen from the list, too.
    m_detailBar = m_detail->navigationItem()->observe(NavigationItem::appearanceKey, [this](const Change &) {
        const bool isRed = m_detail->navigationItem()->isRed();
        m_memos->navigationItem()->setRed(isRed);
        m_columns->setBarsRed(isRed);
    });
    m_memos->setRowsHandler([this] { fillDetailSoon(); });
    m_listState = m_memos->observe(KTUIViewControllerStateManager::stateKey,
        [this](const Change &) { m_detail->setShowsToolbar(!m_memos->isSelecting()); });
    // "No memos yet" would be said too early.
    m_root->view();
    m_memos->view()->hide();
    m_detail->view()->hide();
    m_watch = std::make_unique<Watch>(this);
}

RootViewControllerManager::~RootViewControllerManager() {
    m_columns->setCollapseHandler({});
}

// Columns

void RootViewControllerManager::arrangeColumns() {
    auto screens = m_listNavigation->viewControllers();
    if (m_columns->isCollapsed()) {
        const auto moved = m_detailNavigation->viewControllers();
        m_detailNavigation->setViewControllers({});
        // A list that stands alone has no memo chosen for the user.
        if (isPresentedRecordingUntouched())
            m_detail->setRecording(nullptr);
        const bool staysInList = isRecordingControllerHidden() && (m_isInList || m_memos->isSelecting());
        if (m_detail->recording() && !isPresentedRecordingUnasked() && !staysInList)
            m_listNavigation->setViewControllers(screens + moved);
        return;
    }
    const qsizetype place = screens.indexOf(m_detail);
    m_isInList = place < 0;
    const auto moved = place < 0 ? QList<std::shared_ptr<ViewController>>{m_detail} : screens.mid(place);
    if (place >= 0)
        m_listNavigation->setViewControllers(screens.first(place));
    m_detailNavigation->setViewControllers(moved);
    // A phone that lies on its side shows only two rows.
    if (!m_isInList)
        showInList(m_detail->recording());
    fillDetailSoon();
}

void RootViewControllerManager::fillDetailSoon() {
    MainLoop::shared().post([weak = std::weak_ptr(sharedFrom(this))] {
        if (const auto self = weak.lock())
            self->fillDetail();
    });
}

void RootViewControllerManager::fillDetail() {
    m_busyMemo.end();
    // At the first start, memos arrive one after the other.
    const bool isOnTop = isPresentedRecordingUntouched() && !m_root->presentedViewController();
    if (!m_areMemosLoaded || m_columns->isCollapsed() || (m_coordinator->recording() && !isOnTop) ||
        m_coordinator->isPreviewing())
        return;
    const auto memo = m_memos->recordingNear(m_lastMemo.lock(), m_lastRow);
    if (!memo || memo == m_coordinator->recording())
        return;
    if (memo->hasReadPreventingProgress())
        m_busyMemo = memo->observe(
            Recording::totalProgressKey, [weak = std::weak_ptr(sharedFrom(this))](const Change &) {
                if (const auto self = weak.lock())
                    self->fillDetailSoon();
            });
    else
        m_detail->setRecording(memo, RecordingAudioManager::PlayingMode);
    m_filledMemo = memo;
    m_isFilled = true;
}

void RootViewControllerManager::showDetail() {
    m_isFilled = false;
    m_hasChosen = true;
    m_isInList = false;
    endSearchWithout(m_detail->recording());
    if (m_columns->isCollapsed())
        m_listNavigation->push(m_detail);
    else
        m_detailNavigation->popToRoot();
}

void RootViewControllerManager::endSearchWithout(const Recording::Pointer &recording) {
    const auto &search = m_memos->searchController();
    if (search->isActive() && !m_memos->indexPathOfElement(variantOf(recording)).isValid())
        search->setText({});
}

void RootViewControllerManager::showMemoList() {
    m_listNavigation->popToRoot();
}

void RootViewControllerManager::beginSearch(const QString &text) {
    showMemoList();
    if (!text.isEmpty()) {
        m_memos->searchController()->searchBar()->setSelectedScope(SearchWithFilterController::All);
        m_memos->searchController()->setText(text);
    }
    auto *field = m_memos->searchController()->searchBar()->searchTextField();
    field->beginEditing();
    field->selectAll();
}

void RootViewControllerManager::memosDidLoad() {
    m_areMemosLoaded = true;
    m_lastMemo = m_list->recordingForUid(UserDefaults::standardUserDefaults().string(chosenMemoKey));
    m_memos->view()->show();
    m_detail->view()->show();
    if (m_list->knowsItsRecordings())
        m_memos->memosDidLoad();
    fillDetailSoon();
}

void RootViewControllerManager::keepChosenRecording() const {
    const auto memo = m_detail->recording();
    const bool isChosen = memo && (m_hasChosen || memo == m_lastMemo.lock());
    UserDefaults::standardUserDefaults().set(chosenMemoKey, isChosen ? memo->uid() : QString());
}

void RootViewControllerManager::focusStart() {
    m_memos->focusStart();
}

// Memos

Recording::Pointer RootViewControllerManager::presentNewRecordingAndStartRecording(bool startsRecording) {
    const auto recording = m_session->beginNew();
    if (recording)
        presentRecordingAndStartRecording(recording, startsRecording);
    return recording;
}

void RootViewControllerManager::presentRecordingAndStartPlaying(
    const Recording::Pointer &recording, bool startsPlaying) {
    m_detail->setRecording(recording, RecordingAudioManager::PlayingMode);
    showDetail();
    if (startsPlaying)
        m_coordinator->start();
}

void RootViewControllerManager::presentRecordingAndStartRecording(
    const Recording::Pointer &recording, bool startsRecording) {
    m_detail->setRecording(recording, RecordingAudioManager::RecordingMode);
    showDetail();
    if (startsRecording && !m_detail->isRecordingOrWaitingForActivation())
        m_detail->toggleRecording();
}

void RootViewControllerManager::dismissPresentedRecording() {
    // What has the keyboard in the detail or the play bar may go or rest without a memo.
    m_memos->focusList();
    m_hasChosen = true;
    if (const auto memo = m_detail->recording()) {
        m_lastMemo = memo;
        m_lastRow = std::max(0, m_memos->indexPathOfElement(variantOf(memo)).row);
    }
    m_detail->setRecording(nullptr);
    showMemoList();
    fillDetailSoon();
}

void RootViewControllerManager::showInList(const Recording::Pointer &recording) {
    if (recording)
        endSearchWithout(recording);
    // The detail may be filled first, and the list then scrolls to its memo.
    MainLoop::shared().post(
        whileAlive(m_memos.get(), [recording](auto &memos) { memos.showMemo(recording); }));
}

void RootViewControllerManager::toggleRecording() {
    m_detail->toggleRecording();
}

void RootViewControllerManager::focusRecording(Qt::FocusReason reason) {
    // Who has clicked and now takes notes elsewhere, or believes to, presses nothing there.
    if (reason == Qt::MouseFocusReason && presentationDoneInPopover())
        m_memos->focusList();
    else
        static_cast<OverlayViewController &>(*m_root).focusRoundButton(reason);
}

void RootViewControllerManager::focusRow() {
    if (presentationDoneInPopover())
        m_memos->focusLoaded();
}

bool RootViewControllerManager::isRecordingControllerHidden() const {
    return !m_detail->isEditing() && !isRecordingOrWaitingForActivation();
}

bool RootViewControllerManager::isRecordingOrWaitingForActivation() const {
    return m_detail->isRecordingOrWaitingForActivation();
}

bool RootViewControllerManager::isPresentedRecordingUnasked() const {
    return m_isFilled && !m_coordinator->isRunning() && !m_coordinator->isPreviewing() &&
           isRecordingControllerHidden();
}

bool RootViewControllerManager::isPresentedRecordingUntouched() const {
    return !m_hasChosen && m_filledMemo.lock() == m_coordinator->recording() &&
           isPresentedRecordingUnasked() && m_coordinator->position() == 0;
}

KTNSProgress::Pointer RootViewControllerManager::sendRecordingsToDefaultDestination(
    const QList<Recording::Pointer> &recordings) {
    Error error;
    const auto progress = MemoSending::sendToDefaultDestination(m_coordinator, recordings, m_root, &error);
    // Once for each cause; after a success, or a restart, anew.
    const QString told =
        error ? error.localizedDescription() + u'\n' + UserDefaults::defaultSendServerDescription()
              : QString();
    if (std::exchange(m_toldDestination, told) == told || progress || !error)
        return progress;
    using Alert = KTUIAlertControllerManager;
    const auto alert = Alert::alertControllerWithTitle(
        localizedText(u"Send-NoDestination"_s), error.localizedDescription(), Alert::Style::Alert);
    alert->addActionWithTitle(localizedText(u"Send-Choose"_s), AlertAction::Style::Default, [](const auto &) {
        FileListViewController::showSetting(UserDefaults::defaultSendServerDescription.key());
    });
    alert->addCancelActionWithTitle();
    alert->tryPresentInKeyWindow();
    return nullptr;
}

// Other screens

bool RootViewControllerManager::presentationDoneInPopover() const {
    return !m_columns->isCollapsed();
}

void RootViewControllerManager::presentViewController(const std::shared_ptr<ViewController> &controller,
    bool modally, const ScreenOrigin &origin, bool animated) {
    const bool hasOrigin = origin.item || origin.view;
    const bool isPopover = presentationDoneInPopover() && hasOrigin;
    if (!isPopover && !modally && m_columns->isCollapsed()) {
        m_listNavigation->push(controller, animated);
        return;
    }
    std::shared_ptr<ViewController> shown = controller;
    if (!std::dynamic_pointer_cast<NavigationController>(controller)) {
        shown = make<NavigationController>(controller);
        shown->setPreferredContentSize(controller->preferredContentSize());
        shown->presentation()->setStyle(controller->presentation()->style());
    }
    if (isPopover) {
        shown->presentation()->setStyle(Presentation::Style::Popover);
        // The play bar stays in reach.
        shown->presentation()->setBottomView(static_cast<OverlayViewController &>(*m_root).bottomBar());
        if (origin.item)
            shown->presentation()->setAnchor(origin.item);
        else
            shown->presentation()->setAnchor(origin.view, origin.part);
    }
    m_root->present(shown, animated);
}

void RootViewControllerManager::presentBookmark(
    const Bookmark::Pointer &bookmark, const Recording::Pointer &recording, const ScreenOrigin &origin) {
    ::presentBookmark(m_coordinator, bookmark, recording, origin);
}
