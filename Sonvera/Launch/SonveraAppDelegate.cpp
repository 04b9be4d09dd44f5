/*
 * Starts the application, builds its window and answers what comes from outside: arguments,
 * addresses, activities and opened notices. launch() has the memos loaded on a queue while it
 * makes the screens and the window; calls that come too early wait in m_waiting until
 * memosDidLoad() runs them. From there the start goes on by timers, through messages and the look
 * at all memos to the transfers that were cut off. Slow work runs on the global queue with copies
 * of the shared pointers it needs, and posts back what the delegate has to do next. showMemo()
 * waits for the lock and leaves a running take alone.
 */
#include "Sonvera/Launch/SonveraAppDelegate.h"

#include "InHouseLibrary/Accounts/AccountTransfers.h"
#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Foundation/Application/KTLibraryBundle.h"
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/KTNSSharedThread.h"
#include "InHouseLibrary/Foundation/Application/KTUIIdleTimerManager.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Interface/Settings/KTUILogsViewController.h"
#include "InHouseLibrary/Services/Actions/KTSCommandDoSetNotification.h"
#include "InHouseLibrary/Services/KTCheckIn.h"
#include "InHouseLibrary/Services/RemoteMessages.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "InHouseLibrary/Usage/Prompts/KTAKExpectation.h"
#include "Platform/Audio/AudioLibraries.h"
#include "Platform/AudioDevices/AudioSession.h"
#include "Platform/Files/FileReading.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/Values.h"
#include "Sonvera/Coordinator/GoneMemos.h"
#include "Sonvera/Coordinator/MissingWords.h"
#include "Sonvera/Coordinator/NewMemos.h"
#include "Sonvera/Import/MemoImport.h"
#include "Sonvera/Import/PendingImports.h"
#include "Sonvera/Import/StorageImport.h"
#include "Sonvera/Information/MessagesViewController.h"
#include "Sonvera/Information/TranscriptionOffer.h"
#include "Sonvera/Launch/RootViewControllerManager.h"
#include "Sonvera/Launch/SetupManager.h"
#include "Sonvera/Lock/ApplicationLock.h"
#include "Sonvera/MemoDetail/DetailViewController.h"
#include "Sonvera/MemoList/FileListViewController.h"
#include "Sonvera/Recording/FinishedRecording.h"
#include "Sonvera/Recording/UnclosedMemos.h"
#include "Sonvera/Sending/MemoSending.h"
#include "Sonvera/Sending/RecordingRestorationManager.h"
#include "Sonvera/Sending/SendScreen.h"
#include "Sonvera/Serving/MemoSharing.h"
#include "Sonvera/Serving/SVFileManager.h"
#include "Sonvera/Settings/CloudSetting.h"
#include "Sonvera/Transcription/ServiceDownload.h"
#include "Sonvera/Transcription/TranscriptDrafts.h"
#include "Sonvera/Transcription/TranscriptionTaskCoordinator.h"
#include "Sonvera/Watch/ParentApplicationManager.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/GoneTitles.h"
#include "SonveraShared/Model/Files/KeptPictures.h"
#include "SonveraShared/Model/Files/MemoFileLock.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/NotificationManager.h"
#include "SonveraShared/Model/UserActivityManager.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QDir>
#include <QDropEvent>
#include <QGuiApplication>
#include <QRegularExpression>
#include <QScopedValueRollback>
#include <QScreen>
#include <QShortcut>

namespace {
/// Seconds after the launch: first the user gets the processor.
constexpr double StartupDelay = 0.1, BackgroundDelay = 1;
// goOnWithTransfers() calls attempt 10 the last one. From attempt 1 that is nine waits of 30
// seconds, 270 in all, and more if the settings file is still unread, since such tries aren't
// counted.
constexpr int MostAttempts = 10;
constexpr double TimeBetweenAttempts = 30, TimeBetweenLaterAttempts = 120;
/// So long the window waits for the memos, which are mostly there by then: an empty list would flash up.
constexpr double LongestWindowDelay = 0.01;
/// So long a window that is closed waits for transcripts to reach their memos, and for changes to be saved.
constexpr double MostSecondsToStore = 5;

// Compared with UserDefaults::screenSleepType(), so it has to stay the number that the settings
// store for this choice.
constexpr qint64 ScreenStaysOn = 2;
/// What the desktop may put above a window, at most.
constexpr int TitleBarHeight = 40;
/// What its panels take, at most. Wayland tells no program.
constexpr int PanelsHeight = 48;

// willTerminate() writes under this key and makeWindow() reads it at the next start. With another
// text, windows would lose the place that was saved.
const QString windowGeometryKey = u"WindowGeometry"_s;

// Tells addresses from file names among the arguments. "sonvera:create" matches without a slash;
// other schemes need one after the colon, as in "file:/tmp/a.wav". So "Monday: plans.wav" is still
// a file name.
bool isAddress(const QString &argument) {
    static const QRegularExpression scheme(
        u"^(sonvera:|[a-z][a-z0-9+.-]*:/)"_s, QRegularExpression::CaseInsensitiveOption);
    return scheme.match(argument).hasMatch();
}

// The handler for trouble with the settings, from the end of the first load until willTerminate()
// takes it away. A new kind of trouble needs its own case here, or it passes without a word.
void tellSettingsTrouble(Defaults::Trouble trouble) {
    const auto tell = [](const QString &title, const QString &message) {
        UserAlert{localizedText(title), localizedText(message), {}}.present();
    };
    switch (trouble) {
    case Defaults::Trouble::Damaged:
        return tell(u"Launch-DamagedSettingsTitle"_s, u"Launch-DamagedSettingsMessage"_s);
    case Defaults::Trouble::Unread:
        return tell(u"Launch-UnreadSettingsTitle"_s, u"Launch-UnreadSettingsMessage"_s);
    case Defaults::Trouble::Unsaved:
        return tell(u"Launch-UnsavedSettingsTitle"_s, u"Launch-UnsavedSettingsMessage"_s);
    case Defaults::Trouble::UnsavedSecret:
        return tell(u"Launch-UnsavedPasswordTitle"_s, u"Launch-UnsavedPasswordMessage"_s);
    }
}

/// Where a window may stand without its title bar.
QRect roomOn(const QScreen &screen) {
    // On a Wayland screen of 1920 by 1080 that reports no panels, 1080 - 40 - 48 leaves a height
    // of 992; elsewhere only the title bar is taken off what is available.
    const bool isWayland = QGuiApplication::platformName().startsWith(u"wayland");
    return screen.availableGeometry().adjusted(0, TitleBarHeight, 0, isWayland ? -PanelsHeight : 0);
}

/// The monitor that the window stood on may be gone, or smaller.
void moveOntoScreen(QWidget &window) {
    // What is left of the window after each monitor's area is cut out of it. A window that spans
    // two monitors leaves nothing, and so stays where it is.
    QRegion outside(window.geometry());
    for (const QScreen *screen : QGuiApplication::screens())
        outside -= screen->geometry();
    if (outside.isEmpty() || window.isMaximized() || window.isFullScreen())
        return;
    // Null when the window's centre lies on no monitor; the primary one takes it then.
    const QScreen *screen = QGuiApplication::screenAt(window.geometry().center());
    const QRect room = roomOn(screen ? *screen : *QGuiApplication::primaryScreen());
    // The size is cut down first: otherwise the upper bound below could fall under the lower one,
    // which std::clamp doesn't allow.
    QRect place(window.pos(), window.size().boundedTo(room.size()));
    // right() is the last column inside, hence the 1. In a room from 0 to 1919, a window 1200 wide
    // may start at 720 at most, so one at 1500 moves to 720.
    place.moveLeft(std::clamp(place.left(), room.left(), room.right() + 1 - place.width()));
    place.moveTop(std::clamp(place.top(), room.top(), room.bottom() + 1 - place.height()));
    window.setGeometry(place);
}

/// Takes sound that is dropped anywhere in the window, unless a sheet lies above.
class DropTarget : public QObject {
public:
    // The window is the parent and deletes this object, so m_window stays valid as long as the
    // filter runs.
    DropTarget(Window *window, RecordingList::Pointer list)
        : QObject(window)
        , m_window(window)
        , m_list(std::move(list)) {
        window->setAcceptDrops(true);
        window->installEventFilter(this);
    }

protected:
    bool eventFilter(QObject *, QEvent *event) override {
        // A drag has to be accepted when it enters, or Qt sends no drop. Both events are therefore
        // judged by the same tests.
        if (event->type() != QEvent::DragEnter && event->type() != QEvent::Drop)
            return false;
        // Holds for both types, since QDragEnterEvent derives from QDropEvent.
        auto *drop = static_cast<QDropEvent *>(event);
        // The top controller differs from the root while something is presented above it. A source
        // is set only for drags that began in this program, and these are refused as well.
        const bool isCovered = m_window->topViewController() != m_window->rootViewController();
        if (isCovered || drop->source() || !MemoImport::canImport(drop->mimeData())) {
            // Refused and yet reported as handled, so that the window doesn't get the event and
            // accept it after all.
            drop->ignore();
            return true;
        }
        // What is dropped stays where it came from.
        drop->setDropAction(Qt::CopyAction);
        // Not acceptProposedAction(), which would put back the action that the other program
        // proposed, perhaps a move.
        drop->accept();
        if (event->type() == QEvent::Drop)
            MemoImport::importData(m_list, drop->mimeData(), MemoImport::showFirst);
        return true;
    }

private:
    Window *m_window;
    RecordingList::Pointer m_list;
};

/// Keeps the window open while that would end what its user is at, and while the memos' last changes can't be
/// saved, unless its user wants it gone.
class CloseGuard : public QObject {
public:
    CloseGuard(Window *window, RecordingSession::Pointer session, RecordingList::Pointer list)
        : QObject(window)
        , m_window(window)
        , m_session(std::move(session))
        , m_list(std::move(list)) {
        // The filter sits on the application because QEvent::Quit goes there and not to the
        // window. It therefore sees the events of all objects on this thread, has to be quick, and
        // must compare the watched object.
        qApp->installEventFilter(this);
    }

protected:
    bool eventFilter(QObject *watched, QEvent *event) override {
        // Nobody answers when the system ends the program, which closes the window before this call returns.
        if (event->type() == QEvent::Quit) {
            // Holds for this turn of the main loop, in which the window gets its Close event, and
            // mustAsk() then lets it pass. The posted call takes it back in case the window stays
            // open because saving failed; the guard may be gone by then, hence the QPointer.
            m_isEnding = true;
            MainLoop::shared().post([self = QPointer(this)] {
                if (self)
                    self->m_isEnding = false;
            });
        }
        // keepsOpen() comes last, since it asks, waits and saves. With m_closesAnyway the event
        // goes straight to the window.
        return watched == m_window && event->type() == QEvent::Close && !m_closesAnyway &&
               keepsOpen(*watched, event);
    }

private:
    // True means that the event was refused here; false lets it go on to the window. The order is
    // to ask, to let the sheets hand over their input, to wait for transcripts, and then to save
    // the rows, so that the rows contain what came before.
    bool keepsOpen(QObject &window, QEvent *event) {
        // The waits below keep the main loop running, so a second Close may arrive in the middle
        // of them. It is refused without a question.
        if (m_isSaving || mustAsk()) {
            event->ignore();
            return true;
        }
        const QScopedValueRollback saving(m_isSaving, true);
        // First, open sheets give their memos what was entered. A lock stays until the window goes.
        if (!m_window->isLocked()) {
            // A direct call passes by the event filters, which would otherwise lead back here.
            // QWidget makes event() protected, hence the QObject reference. After a successful
            // save the same event reaches the window once more in the usual way.
            window.event(event);
            // Whether all were stored in time isn't looked at: after five seconds the rows are
            // saved as they are.
            MainLoop::shared().runUntil(TranscriptionTaskCoordinator::areAllStored, MostSecondsToStore);
        }
        const QString problem = saveRows();
        // Null, and not just empty, stands for success, as saveRows() returns it.
        if (problem.isNull())
            return false;
        UserAlert{localizedText(u"Launch-NotSavedTitle"_s), problem,
            {{localizedText(u"Launch-NotSavedQuit"_s),
                [this] {
                    // Set before close(), whose event comes back to the filter at once and would
                    // otherwise start another save.
                    m_closesAnyway = true;
                    m_window->close();
                }}}}
            .present();
        event->ignore();
        return true;
    }

    /// Answers whether the user has yet to say that what runs may end.
    bool mustAsk() {
        // While the program is ending, after a yes, or behind the lock nothing is asked, but the
        // rows are still saved.
        if (m_isEnding || m_mayEnd || m_window->isLocked())
            return false;
        QStringList ends;
        if (m_session->isTakeUnderWay())
            ends << localizedText(u"Launch-QuitEndsRecording"_s);
        if (std::ranges::any_of(m_list->arrayCopy(), [](const auto &memo) { return memo->isBeingEdited(); }))
            ends << localizedText(u"Launch-QuitEndsEditing"_s);
        if (ends.isEmpty())
            return false;
        // It may have been closed in the taskbar.
        m_window->bringToFront();
        // A second attempt to close, while the question is still open, brings the window forward
        // but adds no second alert.
        if (std::exchange(m_isAsking, true))
            return true;
        const auto alert = KTUIAlertControllerManager::alertControllerWithTitle(
            localizedText(u"Launch-QuitTitle"_s), ends.join(u'\n'), KTUIAlertControllerManager::Style::Alert);
        alert->addActionWithTitle(
            localizedText(u"Launch-Quit"_s), AlertAction::Style::Destructive, [this](const auto &) {
                // close() delivers its event before it returns, so the permission covers just this
                // attempt. If the save then fails, the next attempt asks again.
                const QScopedValueRollback allowed(m_mayEnd, true);
                m_window->close();
            });
        alert->addCancelActionWithTitle();
        // Without this, m_isAsking would stay true after a cancel, and further attempts to close
        // would be refused without a question.
        alert->setCompletionHandler([self = QPointer(this)](bool) {
            if (self)
                self->m_isAsking = false;
        });
        alert->presentFromViewController(m_window->rootViewController());
        return true;
    }

    /// Null, or why it can't be done. A disk that hangs doesn't hold up the window.
    QString saveRows() const {
        // Held by both threads. When the main thread gives up after five seconds, the work on the
        // queue still has a place to write to.
        struct Saving {
            Error error;
            std::atomic<bool> hasEnded = false;
        };
        const auto saving = std::make_shared<Saving>();
        // The first memo that can't be saved ends the loop, and its error is the one shown. Memos
        // without a database and deleted ones have no row to write.
        DispatchQueue::global()->async([saving, memos = m_list->arrayCopy()] {
            for (const auto &memo : memos)
                if (memo->database() && !memo->isDeleted() && !memo->commitRow(&saving->error))
                    break;
            // Set after the last write to the error: the main thread reads the error only once it
            // has seen this flag, which makes that write visible to it.
            saving->hasEnded = true;
        });
        // This wait may follow the one for transcripts, so closing can take up to about ten
        // seconds. After a timeout the error isn't touched, because the queue may still be writing
        // it.
        if (!MainLoop::shared().runUntil([&] { return saving->hasEnded.load(); }, MostSecondsToStore))
            return localizedText(u"Failure-DiskSilent"_s);
        return saving->error ? UserAlert::reasonOf(saving->error) : QString();
    }

    Window *m_window;
    RecordingSession::Pointer m_session;
    RecordingList::Pointer m_list;
    // m_isSaving and m_mayEnd last as long as one call, m_isEnding until the main loop's next
    // turn, and m_isAsking while the question is open. m_closesAnyway is never taken back.
    bool m_closesAnyway = false, m_isSaving = false, m_isEnding = false, m_mayEnd = false, m_isAsking = false;
};
} // namespace

void SonveraAppDelegate::launch(const QString &folder, const QStringList &arguments) {
    KTLibraryBundle::mainBundle()->setOverrideBundle(Bundle::mainBundle());
    KTNSLogger::setupLoggerForIdentifier(u"KTAVFramework"_s, RecordingAudioManager::audioLogger());
    for (const QString &identifier : {u"UserAlert"_s, u"Notes"_s})
        KTNSLogger::setupLoggerForIdentifier(identifier, MemoWork::memosLogger());
    for (const QString &identifier : {u"KTNSFileManagerWebDAV"_s, u"KTNSFileManagerSFTP"_s, u"Evernote"_s})
        KTNSLogger::setupLoggerForIdentifier(identifier, KTNSURLDownload::logger());
    m_list = RecordingListWithDBStorage::sharedRecordingList();
    m_coordinator = RecordingAudioManager::sharedRecordingAudioManager();
    // The memos aren't loaded yet. memosDidLoad() passes the same list again when they are.
    m_coordinator->setRecordingList(m_list);
    m_session = make<RecordingSession>(m_coordinator);
    // Begun this early so that the memos load while the screens are made. memosDidLoad() uses
    // m_screens, m_window and m_lock, which are set further down, so the completion must not come
    // before launch() is through.
    loadMemos();
    KTCheckIn::shared()->applicationDidStartWithCompletion(
        whileAlive(this, &SonveraAppDelegate::serviceDidAnswer));

    m_screens = make<RootViewControllerManager>(m_list, m_session);
    // A plain pointer that owns nothing; the destructor takes it back.
    RootScreens::setShared(m_screens.get());
    const auto &watch = ParentApplicationManager::sharedManager();
    watch->setRootViewControllerManager(m_screens);
    watch->setRecordingAudioManager(m_coordinator);
    m_coordinator->setStartNewRecording([this] { startAutoRecord(); });
    m_session->setRecordedHandler(
        [this](const auto &memo) { return m_screens->sendRecordingsToDefaultDestination({memo}); });
    RecordingRestorationManager::registerForList(m_list);
    applySettings();
    KTUILogsViewController::updateLoggingForDefaultSettingsIdentifiers();
    makeWindow();

    m_observations.push_back(
        UserDefaults::follow({UserDefaults::isTrashcanEnabled, UserDefaults::defaultActionAtPlaybackEnd,
                                 UserDefaults::screenSleepType},
            [this] { applySettings(); }));
    // Playback can begin and end while another program is in front, and keepScreenOn() counts it
    // as use.
    m_observations.push_back(m_coordinator->observe(
        RecordingAudioManager::runningKey, [this](const Change &) { keepScreenOn(); }));
    m_observations.push_back(Defaults::standard().follow(KTUILogsViewController::settingsKeys(),
        KTUILogsViewController::updateLoggingForDefaultSettingsIdentifiers));
    // That also deletes sent memos whose time is over.
    m_observations.push_back(
        UserDefaults::follow({UserDefaults::isUseiCloud, UserDefaults::deleteRecordingAfterSendAfter},
            [this] { m_list->updateAndAddRecordingsForReferenceLocations(); }));
    m_observations.push_back(
        UserDefaults::follow({UserDefaults::isWebDAVServerEnabled, UserDefaults::webDAVServerPreferedHTTPPort,
                                 UserDefaults::isWebDAVServerRequiresAuthentication,
                                 UserDefaults::webDAVUserName, UserDefaults::webDAVPassword},
            [this] { serveMemos(); }));
    m_observations.push_back(
        UserDefaults::follow({UserDefaults::defaultRecordingTitle, UserDefaults::defaultRecordingQuality},
            [] { ParentApplicationManager::sharedManager()->sendSettingsUpdateForModifiedKeys(); }));
    observe(AppLifecycle::willResignActive, &SonveraAppDelegate::didLeaveFront);
    observe(AppLifecycle::didEnterBackground, &SonveraAppDelegate::didEnterBackground);
    observe(AppLifecycle::willEnterForeground, &SonveraAppDelegate::updateInBackground);
    observe(AppLifecycle::willEnterForeground, &SonveraAppDelegate::serveMemos);
    observe(AppLifecycle::willTerminate, &SonveraAppDelegate::willTerminate);
    m_observations.push_back(NotificationCenter::defaultCenter().addObserver(
        AppLifecycle::didReceiveMemoryWarning, [this](const Notification &) { m_list->memoryWarning(); }));
    NoticeSchedule::shared()->setOpenHandler(
        localizedText(u"Notification-Open"_s), whileAlive(this, &SonveraAppDelegate::noticeWasOpened));

    // The memos aren't there yet, so open() puts itself into m_waiting. Whoever opens something
    // gets no recording at the start, even if the setting asks for one.
    if (!arguments.isEmpty())
        open(folder, arguments);
    else
        m_recordsAtStart = UserDefaults::isStartRecordingWhenAppStarts();
}

SonveraAppDelegate::~SonveraAppDelegate() {
    // Runs before the members are destroyed, so nobody finds a pointer to screens that have gone.
    RootScreens::setShared(nullptr);
}

void SonveraAppDelegate::observe(const QString &notification, void (SonveraAppDelegate::*call)()) {
    m_observations.push_back(
        NotificationCenter::defaultCenter().addObserver(notification, whileAlive(this, call)));
}

// Launch

void SonveraAppDelegate::loadMemos() {
    SetupManager::sharedManager()->genericSetupWithCompletion(
        whileAlive(this, &SonveraAppDelegate::memosDidLoad));
}

// Runs once for each loadMemos(), so again after a "Try again". What may happen only at the first
// pass stands below the test of m_hasFinishedStartup.
void SonveraAppDelegate::memosDidLoad(const Error &error) {
    if (error) {
        // New memos can be recorded: their files bring them back.
        MemoWork::memosLogger()->errorWithError(error);
        const QString remedy = UserAlert::remedyFor(error);
        // There is no return after this: the program also starts without its memos, and the
        // alert's button leads back here through loadMemos().
        UserAlert{localizedText(u"Launch-NoMemosTitle"_s),
            remedy.isEmpty() ? localizedText(u"Launch-NoMemosMessage"_s) : remedy,
            {{localizedText(u"Launch-TryAgain"_s), [this] { loadMemos(); }}}}
            .present();
    }
    // Now the memos are there whose takes and transcriptions were cut off.
    m_coordinator->setRecordingList(m_list);
    TranscriptionTaskCoordinator::beginUnfinishedTasks(m_list);
    ServiceDownload::resume();
    // Has to be set before the waiting calls run: open() and startAutoRecord() test it, and would
    // put themselves back into m_waiting.
    m_areMemosLoaded = true;
    m_screens->memosDidLoad();
    // The list follows with the next turn.
    MainLoop::shared().post([this] {
        // Does nothing if the timer of makeWindow() has already shown the window.
        m_window->show();
        // The window itself has the focus only while no field or list has taken it, so a user who
        // was quicker keeps their place.
        m_lock->whenUnlocked([this] {
            if (m_window->focusWidget() == m_window.get())
                m_screens->focusStart();
        });
    });
    // Emptied before the first call, so that a call may add to m_waiting without changing the list
    // being walked, and none runs again after another load.
    for (const auto &call : std::exchange(m_waiting, {}))
        call();
    if (std::exchange(m_hasFinishedStartup, true)) {
        // The first time, there were no memos to compare the folders with.
        updateInBackground();
        return;
    }
    CloudSetting::shared()->finishBringingBack();
    // asksForTranscription() is known only after the load, so this can't move up into launch().
    showMessages();
    UserDefaults::standardUserDefaults().setTroubleHandler(tellSettingsTrouble);
    // m_startup may still hold the timer that shows the window. It can be replaced, since the call
    // posted above shows the window too.
    m_startup = MainLoop::shared().after(StartupDelay, [this] { finishStartup(); });
}

// The answer may come before or after the user has read the messages. It is kept here, and
// whichever of the two comes last has it shown.
void SonveraAppDelegate::serviceDidAnswer(const QVariantMap &answer) {
    m_serviceAnswer = answer;
    if (m_areMessagesRead)
        m_lock->whenUnlocked([this] {
            // Taken out as it is handed over, so it isn't shown twice. The map is empty if the
            // messages were read before the service answered.
            KT_presentMessageFromLoginDictionary(
                std::exchange(m_serviceAnswer, {}), m_screens->rootViewController());
        });
}

void SonveraAppDelegate::showMessages() {
    const auto &setup = *SetupManager::sharedManager();
    // Each of the three ways below ends here: the service's message may now appear, and then a
    // recording that the settings want at the start begins, once.
    const auto completion = whileAlive(this, [](SonveraAppDelegate &self) {
        self.m_areMessagesRead = true;
        self.serviceDidAnswer(self.m_serviceAnswer);
        if (std::exchange(self.m_recordsAtStart, false))
            self.m_lock->whenUnlocked([&self] { self.startAutoRecord(); });
    });
    const auto &screen = m_screens->rootViewController();
    if (setup.isFirstRun()) {
        const auto messages = make<MessagesViewController>(m_list);
        messages->presentation()->addEndHandler(
            [completion, screens = std::weak_ptr(m_screens)](Presentation::End how) {
                // When the window itself goes, nothing may be presented or recorded any more.
                if (how == Presentation::End::WindowClosed)
                    return;
                if (const auto shown = screens.lock())
                    shown->focusStart();
                completion();
            });
        screen->present(messages);
    } else if (setup.asksForTranscription()) {
        offerTranscription(screen, completion);
    } else {
        completion();
    }
}

void SonveraAppDelegate::finishStartup() {
    KTAKExpectation::sharedExpectation()->setupWithAppIdentifier(
        Identity::name, {u"ReviewInline"_s, u"ReviewCustom"_s});
    // On a queue, so that the loading doesn't hold up the window.
    DispatchQueue::global()->async(loadAudioLibraries);
    serveMemos();
    if (UserDefaults::isUseiCloud())
        DispatchQueue::global()->async([] {
            if (!MemoFolders::isCloudFolderInReach())
                UserAlert{
                    localizedText(u"Launch-NoCloudTitle"_s), localizedText(u"Launch-NoCloudMessage"_s), {}}
                    .present();
        });
    UserDefaults::registerForManagedConfiguration();
    // Reuses m_startup, whose timer has just run out. This comes about 1.1 seconds after the load:
    // 0.1 for finishStartup() and 1 more.
    m_startup = MainLoop::shared().after(BackgroundDelay, [this] {
        updateInBackground();
        joinTakes();
        // Thousands may be on record. Once they were read, nobody waits for the disk to read them again.
        DispatchQueue::global()->async(
            [goOn = postedWhileAlive(this, [](SonveraAppDelegate &self, bool areAnyLeft) {
                resumeAccountTransfers(areAnyLeft, [&self] { self.goOnWithTransfers(); });
            })] {
                // Read on a line of its own so that both lists are read here in any case. Behind
                // the || it would be skipped whenever sends are pending, and the main thread would
                // have to read it later.
                const bool areImportsLeft = !PendingImports::all().isEmpty();
                goOn(!PendingSends::all().isEmpty() || areImportsLeft);
            });
    });
}

void SonveraAppDelegate::goOnWithTransfers(int attempt) {
    // Puts its timer into m_nextAttempt, so one attempt is planned at a time. While the settings
    // are unread, the same number is passed on, and the attempt doesn't count.
    const auto tryAgain = [this](int next) {
        m_nextAttempt =
            MainLoop::shared().after(TimeBetweenAttempts, [this, next] { goOnWithTransfers(next); });
    };
    // Without them, all accounts would seem to have gone.
    if (!UserDefaults::standardUserDefaults().isFileRead())
        return tryAgain(attempt);
    // The network may only be coming up, or the memos' database be locked.
    const bool isLastAttempt = attempt == MostAttempts;
    StorageImport::resume(m_list, isLastAttempt);
    MemoSending::resume(m_coordinator, m_screens->rootViewController(), isLastAttempt);
    UnclosedMemos::find(m_list, [this](QList<Recording::Pointer> memos) {
        // What is opened again waits until it's closed.
        memos.removeIf([this](const auto &memo) { return m_coordinator->isOpenForRecording(*memo); });
        // Those that pending sends take care of are left out below, or they would go out twice.
        QList<Recording::Pointer> unsent = memos;
        // Who was offline for long has hundreds of both.
        unsent.removeIf([pending = PendingSends::all()](
                            const auto &memo) { return MemoSending::isSentByItself(memo, pending); });
        for (const auto &memo : std::as_const(memos))
            UnclosedMemos::add(*memo);
        // Null if nothing is left to send. All memos stand in UnclosedMemos while the sending
        // begins; remove() then gets the sending along with each.
        const auto sending =
            unsent.isEmpty() ? nullptr : m_screens->sendRecordingsToDefaultDestination(unsent);
        for (const auto &memo : std::as_const(memos))
            UnclosedMemos::remove(*memo, sending);
    });
    // Attempt 3 is followed by 4, but 10 by min(11, 10) = 10: as long as the list doesn't know its
    // recordings, last attempts go on every 30 seconds. After that only the sends are resumed,
    // every 120 seconds.
    if (!isLastAttempt || !m_list->knowsItsRecordings())
        return tryAgain(std::min(attempt + 1, MostAttempts));
    // Servers and networks come back at any time.
    m_nextAttempt = MainLoop::shared().repeat(TimeBetweenLaterAttempts,
        [this] { MemoSending::resume(m_coordinator, m_screens->rootViewController()); });
}

// Takes that a crash or the end of the program has left beside each other.
void SonveraAppDelegate::joinTakes() {
    // Captures the list and the coordinator instead of the delegate, so the work may outlast it.
    DispatchQueue::global()->async([list = m_list, coordinator = m_coordinator] {
        for (const auto &memo : list->arrayCopy())
            if (memo->containsSourceFileDescriptions())
                completeRecording(coordinator, memo);
    });
}

// Compares the memos with what lies in the folders: after the start, on each return to the front,
// after a repeated load, and when the last suspect was read. The main thread takes in the watch's
// files, a queue does the long part, and the result comes back to keepNotes() and readSuspects().
void SonveraAppDelegate::updateInBackground() {
    ParentApplicationManager::sharedManager()->importInbox();
    const auto goOn = postedWhileAlive(this, [](SonveraAppDelegate &self, const auto &withoutKeptNotes) {
        self.m_withoutKeptNotes = withoutKeptNotes;
        self.keepNotes();
        self.readSuspects();
    });
    // The order matters: first cut-off takes are completed, then new files and folders are taken
    // in, and only then do the dropUnknown() calls compare their records with the list. Done
    // earlier, they would meet a list that still lacks memos.
    DispatchQueue::global()->async([list = m_list, coordinator = m_coordinator, goOn] {
        // What a crash has left belongs to its memos first.
        TakeNotes::waitForAll();
        // One that was begun just before the crash may be shown by now, being the newest.
        for (const auto &memo : list->arrayCopy())
            if (!NewMemos::isWorthKeeping(*memo))
                completeRecording(coordinator, memo);
        MemoImport::importInbox(list);
        list->updateAndAddRecordingsForReferenceLocations();
        TranscriptDrafts::dropUnknown(list);
        MissingWords::dropUnknown(list);
        MemoSending::dropUnknown(list);
        UnclosedMemos::dropUnknown(list);
        SVFileManager::dropUnknownNames(list);
        findGoneMemos(list, KeptPictures::dropUnknown);
        KTNSFileManagerTrash::defaultManager()->recentList()->updateItemsRemovingNonCompliantIfNeeded();
        forgetGoneTitles(list);
        // What a crash has left, such as of memos that were being merged.
        FileManager::defaultManager().removeUnfinishedItems();
        // Copies that were made for other programs.
        KT_removeOldTemporaryItemsReturningError();
        // An empty call that waits its turn behind what the steps above have put on the list's
        // queue, so that the next line sees their results.
        RecordingList::listOperationQueue()->sync([] {});
        goOn(list->recordingsWithoutKeptNotes());
    });
}

// Works through m_withoutKeptNotes one memo at a time: a timer, a job on the queue, and back here
// until the list is empty. With 0.05 seconds between them, 1000 memos spend at least 50 seconds in
// pauses, which leaves the disk to the user.
void SonveraAppDelegate::keepNotes() {
    constexpr double secondsBetweenMemos = 0.05, secondsWhileRecording = 10;
    if (m_withoutKeptNotes.isEmpty())
        return;
    const bool isTaking = m_coordinator->isTaking();
    // Since one member holds the timer, a call from updateInBackground() replaces a planned step
    // rather than adding a second chain.
    m_nextNotes = MainLoop::shared().after(isTaking ? secondsWhileRecording : secondsBetweenMemos, [this] {
        // The next look at all memos may have found none.
        if (m_coordinator->isTaking() || m_withoutKeptNotes.isEmpty())
            return keepNotes();
        // Taken off the list on the main thread before the job starts, so no memo is handed out
        // twice.
        DispatchQueue::global()->async([memo = m_withoutKeptNotes.takeLast(),
                                           goOn = postedWhileAlive(this, &SonveraAppDelegate::keepNotes)] {
            memo->keepNotesOfFile();
            goOn();
        });
    });
}

// Reads the files in FileReading::waiting() one after the other, and only while nothing plays,
// records or is interrupted.
void SonveraAppDelegate::readSuspects() {
    const QStringList suspects = FileReading::waiting();
    if (suspects.isEmpty() || m_isReadingSuspect)
        return;
    if (m_coordinator->isRunningOrStarting() || m_coordinator->isInterrupted()) {
        m_nextSuspect = MainLoop::shared().after(TimeBetweenAttempts, [this] { readSuspects(); });
        return;
    }
    // updateInBackground() may call readSuspects() again while a file is being read; this keeps it
    // to one at a time.
    m_isReadingSuspect = true;
    DispatchQueue::global()->async(
        [path = suspects.first(), goOn = postedWhileAlive(this, [](SonveraAppDelegate &self) {
            self.m_isReadingSuspect = false;
            // After the last file the folders are compared once more. That leads back to
            // readSuspects(), which finds nothing waiting and stops.
            if (FileReading::waiting().isEmpty())
                self.updateInBackground();
            else
                self.readSuspects();
        })] {
            const auto file = RecordingFile::recordingFileWithURL(Url::fromFilePath(path, false));
            file->loadAudioPropertiesAndReturnError();
            file->loadMetadataAndReturnError();
            // Comes after both reads, so that the path counts as waiting while its file is being
            // read, and before goOn(), which would otherwise begin with the same path again.
            FileReading::stopWaiting(path);
            goOn();
        });
}

// Life cycle

void SonveraAppDelegate::applySettings() {
    KTNSFileManagerTrash::defaultManager()->setTrashEnabled(UserDefaults::isTrashcanEnabled());
    // The stored number is cast as it is, so the enumerators have to keep their values.
    m_coordinator->setActionAtPlaybackEnd(
        RecordingAudioManager::ActionAtPlaybackEnd(UserDefaults::defaultActionAtPlaybackEnd()));
    keepScreenOn();
}

// Called whenever one of its conditions changes: the setting, the start or end of sound, and the
// application's state.
void SonveraAppDelegate::keepScreenOn() {
    const bool isInUse =
        QGuiApplication::applicationState() == Qt::ApplicationActive || m_coordinator->isRunning();
    KTUIIdleTimerManager::sharedManager()->setDefaultTimerEnabled(
        isInUse && UserDefaults::screenSleepType() == ScreenStaysOn);
}

void SonveraAppDelegate::serveMemos() {
    // Compares by the order of the enumerators: those before Background count as in use, so a new
    // state's place among them matters here.
    if (AppLifecycle::shared()->state() < AppLifecycle::State::Background)
        MemoSharing::shared()->update();
}

// Posted, so that the screens that hear of the same event store their text first and
// noteChangesNow() finds it.
void SonveraAppDelegate::didLeaveFront() {
    // Screens hear of it, too, and give the memos what is being typed.
    MainLoop::shared().post([list = m_list] { list->noteChangesNow(); });
}

void SonveraAppDelegate::didEnterBackground() {
    // What plays would go on aloud wherever the lid is opened.
    if (!m_coordinator->isTaking() && !m_coordinator->isInterrupted())
        m_coordinator->stop();
    m_list->commitSynchronously(false);
    // Somebody else may get the files before the next start.
    const auto lifecycle = AppLifecycle::shared();
    // Asks for time until the titles are forgotten. The id has to reach endBackgroundTask() in the
    // end, which is posted to the main loop once the queue is done.
    const qint64 task = lifecycle->beginBackgroundTask(u"Forgetting titles"_s);
    DispatchQueue::global()->async([list = m_list, lifecycle, task] {
        forgetGoneTitles(list);
        MainLoop::shared().post([lifecycle, task] { lifecycle->endBackgroundTask(task); });
    });
}

void SonveraAppDelegate::willTerminate() {
    // Nobody is left to do it a second after the last take. The microphones get their levels back.
    AudioSession::shared()->setActive(false);
    FileReading::closeRecord();
    // Before the settings are written below: an alert about trouble with them would find nobody to
    // answer it.
    UserDefaults::standardUserDefaults().setTroubleHandler({});
    UserDefaults::standardUserDefaults().set(windowGeometryKey, m_window->saveGeometry());
    m_screens->keepChosenRecording();
    // The server gives out memos, so it stops before their database is closed.
    MemoSharing::shared()->stop();
    NoticeSchedule::shared()->takeBackShown();
    // Whoever still has a memo's file can't keep the program from ending.
    MemoFileLock::limitWaits();
    // After limitWaits(), so that a lock on a memo's file holds this up for a limited time only.
    m_list->closeDatabase();
    KTNSSharedThread::cancelAllSharedThreads();
}

// Window

void SonveraAppDelegate::makeWindow() {
    m_window = std::make_unique<Window>();
    m_window->setWindowTitle(Identity::name);
    // Phones lie on their side, and a keyboard covers half of the screen.
    m_window->setMinimumWidth(320);
    // The play bar would lie below a small screen.
    m_window->resize(QSize(1200, 800).boundedTo(roomOn(*m_window->screen()).size()));
    // Without a saved place this changes nothing and the size from above stays. A Wayland screen
    // of 1366 by 768 without reported panels gives 1200 by 680, as 768 - 40 - 48 = 680.
    m_window->restoreGeometry(UserDefaults::standardUserDefaults().data(windowGeometryKey));
    // Only after the restoring, since the saved place may belong to a monitor that has gone.
    moveOntoScreen(*m_window);
    addShortcuts();
    // The window becomes the parent of both objects and deletes them.
    new DropTarget(m_window.get(), m_list);
    new CloseGuard(m_window.get(), m_session, m_list);
    m_window->setRootViewController(m_screens->rootViewController());
    // With the window as its context, the connection ends when the window does.
    QObject::connect(qApp, &QGuiApplication::applicationStateChanged, m_window.get(),
        whileAlive(this, [](SonveraAppDelegate &self, Qt::ApplicationState state) {
            self.keepScreenOn();
            if (state != Qt::ApplicationActive)
                self.didLeaveFront();
        }));
    // Before the window is seen.
    m_lock = make<ApplicationLock>(m_screens->rootViewController(),
        [coordinator = m_coordinator](bool isLocked) { coordinator->setLocked(isLocked); });
    // Shows the window even if the memos take longer; memosDidLoad() then fills a window that is
    // already open.
    m_startup = MainLoop::shared().after(LongestWindowDelay, [this] { m_window->show(); });
}

void SonveraAppDelegate::addShortcuts() {
    const auto add = [this](QKeyCombination keys, const std::function<void()> &call) {
        // Each shortcut belongs to the window and works only within it.
        QObject::connect(new QShortcut(keys, m_window.get()), &QShortcut::activated, call);
    };
    add(Qt::CTRL | Qt::Key_N, [this] { beginNewMemo(); });
    add(Qt::CTRL | Qt::Key_F, [this] { m_screens->beginSearch(); });
    add(Qt::CTRL | Qt::Key_Comma, FileListViewController::showSettings);
}

// Ways in

void SonveraAppDelegate::open(const QString &folder, const QStringList &arguments) {
    // The folder is captured too, since relative names still need it when the call is made up for.
    if (!m_areMemosLoaded) {
        m_waiting.push_back([this, folder, arguments] { open(folder, arguments); });
        return;
    }
    m_window->bringToFront();
    QList<Url> files;
    for (const QString &argument : arguments) {
        // Relative names count from the given folder: "b.wav" in "/home/a" becomes
        // "/home/a/b.wav". Absolute ones stay as they are.
        const Url url = isAddress(argument)
                            ? Url::fromString(argument)
                            : Url::fromFilePath(QDir(folder).absoluteFilePath(argument), false);
        // Files are gathered and imported in one go after the loop, while each address is opened
        // by itself and reported if nobody knows it.
        if (url.isFileUrl())
            files.append(url);
        else if (!openURL(url))
            UserAlert{localizedText(u"Launch-UnknownAddress"_s), argument, {}}.present();
    }
    if (!files.isEmpty())
        importFiles(files);
}

void SonveraAppDelegate::importFiles(const QList<Url> &files) {
    m_lock->whenUnlocked([this, files] { MemoImport::importFiles(m_list, files, MemoImport::showFirst); });
}

// Answers whether the address was understood, not whether something is already on the screen:
// behind the lock, the rest happens later.
bool SonveraAppDelegate::openURL(const Url &url) {
    // Asked first, before the scheme is tested, so that it gets to see addresses that aren't the
    // program's own.
    if (KTACAccountType::resumeLinkingHandlingOpenURL(url))
        return true;
    if (url.isFileUrl()) {
        importFiles({url});
        return true;
    }
    if (!url.scheme().startsWith(u"sonvera", Qt::CaseInsensitive))
        return false;
    // Empty parts are skipped, so "/memos" and "/memos/" both give the one part "memos".
    const QStringList parts = url.path().split(u'/', Qt::SkipEmptyParts);
    if (parts == QStringList{u"create"_s})
        return continueUserActivity(UserActivityManager::createRecordingActivity());
    const QString searchKey = u"search="_s;
    // Has to stand before the test for the plain list below, which has the same path and would
    // swallow the search.
    if (parts == QStringList{u"memos"_s} && url.query().startsWith(searchKey)) {
        // A bracket would begin a tag.
        const QString words = url.query().sliced(searchKey.size()).replace(u'[', u"\\["_s);
        m_lock->whenUnlocked([this, words] { m_screens->beginSearch(words); });
        return true;
    }
    if (parts == QStringList{u"memos"_s})
        return continueUserActivity(UserActivityManager::listActivity());
    // If sending isn't available, the address falls through to the end, finds no memo, and counts
    // as unknown.
    if (parts == QStringList{u"export"_s} && SendScreen::isAvailable()) {
        m_lock->whenUnlocked([this] {
            // Looked up only after unlocking, so it is the memo shown by then. Without one nothing
            // opens, though the address counts as handled.
            if (const auto memo = m_screens->detailViewController()->recording())
                SendScreen::present({memo});
        });
        return true;
    }
    // A uid needs exactly two parts. For files only the last part counts: "files/a/b.m4a" looks
    // for "b.m4a".
    Recording::Pointer memo;
    if (parts.size() == 2 && parts[0] == u"memos")
        memo = m_list->recordingForUid(parts[1]);
    else if (parts.size() >= 2 && parts[0] == u"files")
        memo = m_list->recordingForFileName(parts.back());
    if (!memo)
        return false;
    // Plays unless the query is exactly "show"; an address without a query therefore plays, too.
    const bool startsPlaying = url.query() != u"show";
    showMemo(memo,
        [this, memo, startsPlaying] { m_screens->presentRecordingAndStartPlaying(memo, startsPlaying); });
    return true;
}

// False for activities of no known type, and for a uid that the list doesn't have.
bool SonveraAppDelegate::continueUserActivity(const UserActivity &activity) {
    using namespace UserActivityManager;
    if (isActivityAudioActivity(activity)) {
        m_coordinator->performAudioUserActivity(activity);
        return true;
    }
    if (isActivityOfPartialType(activity, UserActivityManagerPartialTypeCreateRecording)) {
        MainLoop::shared().post([this] { beginNewMemo(); });
        return true;
    }
    if (isActivityOfPartialType(activity, UserActivityManagerPartialTypeListRecordings)) {
        m_lock->whenUnlocked([this] { m_screens->showMemoList(); });
        return true;
    }
    if (!isActivityOfPartialType(activity, UserActivityManagerPartialTypeOpenUID))
        return false;
    const auto memo = m_list->recordingForUid(uidOfOpenUIDActivity(activity));
    if (!memo)
        return false;
    // Copies the user info, because the activity is only a reference and the call may have to wait
    // for the lock.
    showMemo(memo, [this, memo, userInfo = activity.userInfo] {
        if (userInfo.value(UserActivityManagerActivityEditing).toBool())
            m_screens->presentRecordingAndStartRecording(memo, false);
        else
            m_screens->presentRecordingAndStartPlaying(memo, false);
        const QVariant position = userInfo.value(UserActivityManagerActivityPosition);
        // Set only after the memo was presented, and never past its end: 90 seconds in a memo of
        // 60 becomes 60.
        if (isNumber(position))
            m_coordinator->setPosition(std::min(position.toDouble(), memo->duration()));
    });
    return true;
}

void SonveraAppDelegate::beginNewMemo() {
    // Any page may hold a link to this: a recording goes on, and what waits for its sound or for a call's end
    // still does.
    if (m_session->isTakeUnderWay())
        return;
    const Recording::Pointer &open = m_session->recording();
    // An empty one is as good as another.
    if (open && open->duration() <= 0)
        return m_session->record();
    // Ends what is open but not under way, so that startAutoRecord() begins with a free session.
    m_session->finish();
    startAutoRecord();
}

void SonveraAppDelegate::startAutoRecord() {
    // Before the load this puts itself into m_waiting, as open() does.
    if (!m_areMemosLoaded) {
        m_waiting.push_back([this] { startAutoRecord(); });
        return;
    }
    const auto memo = m_session->beginNew();
    // Without a new memo nothing is recorded, and the screen stays as it was.
    if (!memo)
        return;
    m_session->record();
    // False, since record() was already called on the line before.
    m_screens->presentRecordingAndStartRecording(memo, false);
}

// Expects at least one notice, since first() may not be called on an empty list. Several at once
// lead to the list, as no single memo would be the right one.
void SonveraAppDelegate::noticeWasOpened(const QList<ScheduledNotice> &opened) {
    m_window->bringToFront();
    if (opened.size() > 1)
        return m_lock->whenUnlocked([this] { m_screens->showMemoList(); });
    const QVariantMap &userInfo = opened.first().userInfo;
    // An action that the notice carries goes first. If there is none, its memo is shown, and if
    // that has gone, the window just comes forward.
    if (KTSCommandDoSetNotification::executeActionInNotification(userInfo, {m_screens->rootViewController()}))
        return;
    if (const auto memo = m_list->recordingForUid(NotificationManager::uidFromUserInfo(userInfo)))
        showMemo(memo, [this, memo] { m_screens->presentRecordingAndStartPlaying(memo, false); });
}

void SonveraAppDelegate::showMemo(const Recording::Pointer &memo, std::function<void()> show) {
    // All tests are made after unlocking, because the session may have changed while the lock was
    // up.
    m_lock->whenUnlocked([this, memo, show = std::move(show)] {
        // The session's own memo goes to the recording page, and the passed call is dropped, and
        // with it any wish to play or to move to a position.
        if (memo == m_session->recording())
            return m_screens->presentRecordingAndStartRecording(memo, false);
        // Any page may hold a link to a memo: a recording goes on, unless its user has paused it.
        if (m_session->isTakeUnderWay())
            return;
        // Closes what is paused before another memo takes its place on the screen.
        m_session->finish();
        show();
    });
}
