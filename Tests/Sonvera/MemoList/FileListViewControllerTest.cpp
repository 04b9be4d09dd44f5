/*
 * Puts a list of memos into a shown window and checks it from outside: tests send clicks and key
 * presses, then look at the rows, the alerts, the memos that are left and the clipboard. Screens
 * takes the list's requests, logs them as short strings such as "play First" and passes some on to
 * the coordinator, whose current memo decides what the next click or key means. Results come late,
 * so the main loop has to advance before they are checked: settle() gives it a second, while
 * searches, deletions and copies are polled with wait().
 */
#include "Sonvera/MemoList/FileListViewController.h"

#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Interface/Controllers/KTUIControllerPresenter.h"
#include "InHouseLibrary/Interface/Controls/Progress/KTUICircularProgressView.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/TextField.h"
#include "Sonvera/Editing/AdvancedMergeRecordingsViewController.h"
#include "Sonvera/Editing/RefactorRecordingViewController.h"
#include "Sonvera/Import/ArrivingMemos.h"
#include "Sonvera/MemoList/MemoCell.h"
#include "Sonvera/MemoList/SearchWithFilterController.h"
#include "Sonvera/Recording/RecordingSession.h"
#include "Sonvera/Sending/SendScreen.h"
#include "SonveraShared/Model/Files/PendingSends.h"
#include "SonveraShared/Model/TagList.h"
#include "Tests/Sonvera/Coordinator/CoordinatorTest.h"
#include "Tests/Sonvera/QuietScreens.h"
#include "Tests/Support/Announcements.h"
#include "Tests/Support/InterfaceTest.h"

#include <QClipboard>
#include <QDirIterator>
#include <QMenu>
#include <QMimeData>
#include <QScrollBar>

namespace {

/// Notes what the list asks of the window.
class Screens : public QuietScreens {
public:
    explicit Screens(const RecordingAudioManager::Pointer &coordinator)
        : m_coordinator(coordinator) {}
    QStringList calls;

    Recording::Pointer presentNewRecordingAndStartRecording(bool) override {
        calls << u"new"_s;
        return nullptr;
    }
    // Making the memo current is what lets a test click twice: the first click logs "show", and
    // the second finds the memo already current and logs "play".
    void presentRecordingAndStartPlaying(const Recording::Pointer &recording, bool starts) override {
        calls << (starts ? u"play "_s : u"show "_s) + recording->title();
        m_coordinator->setRecording(recording);
    }
    // Unlike the method for playing, this leaves the coordinator alone, so a recording that a test
    // has loaded stays as it is.
    void presentRecordingAndStartRecording(const Recording::Pointer &recording, bool starts) override {
        calls << (starts ? u"record "_s : u"open "_s) + recording->title();
    }
    // Clears the current memo as well, so a test can tell from the coordinator that a deleted memo
    // was let go.
    void dismissPresentedRecording() override {
        calls << u"dismiss"_s;
        m_coordinator->setRecording(nullptr);
    }
    bool presentationDoneInPopover() const override { return hasTwoColumns; }
    bool isRecordingOrWaitingForActivation() const override { return isWaiting; }
    bool isPresentedRecordingUnasked() const override { return isUnasked; }
    // Tests flip these between clicks to change what the list is told about the window. The
    // defaults describe two columns, with nothing waiting and a memo that somebody has asked for.
    bool hasTwoColumns = true, isWaiting = false, isUnasked = false;

private:
    RecordingAudioManager::Pointer m_coordinator;
};

class FileListViewControllerTest : public CoordinatorTest {
protected:
    void SetUp() override {
        // QApplication keeps a reference to argc and uses argv for as long as it lives, so all of
        // them are static. The application is made by the first test and shared by those that
        // follow.
        static int argc = 1;
        static char name[] = "test", *argv[] = {name, nullptr};
        static auto *application = new QApplication(argc, argv);
        Q_UNUSED(application)
        UserDefaults::setAlwaysDeleteMemo(false);
        screens = std::make_unique<Screens>(coordinator);
        window = std::make_unique<Window>();
        window->resize(1200, 800);
        window->show();
        // A widget has keyboard focus only in the active window, and many tests here check
        // hasFocus() or type into the focused widget.
        window->activateWindow();
        screen = make<FileListViewController>(list, coordinator);
        screen->memosDidLoad();
        window->setRootViewController(make<NavigationController>(screen));
        settle();
    }
    void TearDown() override {
        // The window goes while the coordinator and the list still exist, and the loop then runs
        // once more for what its closing has left behind.
        window.reset();
        settle();
    }
    // The unit is seconds. Tests that depend on exact intervals have to count this one too.
    static void settle() { MainLoop::shared().advance(1); }

    /// A finished memo with sound, the latest in the list.
    Recording::Pointer recorded(const QString &title) {
        const auto memo = newMemo(title);
        load(memo, RecordingAudioManager::RecordingMode);
        record(440, 1);
        // A memo still loaded for recording would change what clicks, Delete and the Record button
        // do, so none is current when a test gets its memo.
        coordinator->setRecording(nullptr);
        finishWork();
        settle();
        return memo;
    }
    // Rows that hold something other than a memo are skipped, so an empty result doesn't mean that
    // the table has no rows.
    QStringList titles() const {
        QStringList titles;
        for (const QVariant &element : screen->rows())
            if (const auto memo = objectOf<Recording>(element))
                titles << memo->title();
        return titles;
    }
    // The click goes to the viewport at the middle of the row, so it takes the same way through
    // the table as a real one. The memo needs a row at that moment.
    void click(const Recording::Pointer &memo) {
        auto *table = screen->tableView();
        const QRect row = table->rectForRow(screen->indexPathOfElement(variantOf(memo)));
        QTest::mouseClick(table->viewport(), Qt::LeftButton, {}, row.center());
        settle();
    }
    // Callers use the result without checking it, so the memo must have a row whose cell exists.
    MemoCell *cellOf(const Recording::Pointer &memo) const {
        return dynamic_cast<MemoCell *>(
            screen->tableView()->cellForRow(screen->indexPathOfElement(variantOf(memo))));
    }
    // Buttons are found by title. isVisible() is also false when a parent is hidden, so this tells
    // what the user sees and not just the button's own state.
    bool showsRecord() const {
        const auto buttons = screen->view()->findChildren<QWidget *>();
        return std::any_of(buttons.begin(), buttons.end(), [](const QWidget *child) {
            const auto *button = dynamic_cast<const Button *>(child);
            return button && button->currentTitle() == u"Record" && button->isVisible();
        });
    }
    // Needs an alert on top of the window and the exact title of one of its actions. A failed
    // assertion leaves only this helper, and the test itself goes on. The return right after
    // choosing keeps FAIL for the case that no title matched.
    void answer(const QString &title) {
        const auto alert = std::dynamic_pointer_cast<AlertController>(window->topViewController());
        ASSERT_TRUE(alert);
        for (const auto &action : alert->actions())
            if (action->title() == title) {
                alert->choose(action);
                settle();
                return;
            }
        FAIL() << "no " << qPrintable(title);
    }

    std::unique_ptr<Screens> screens;
    std::unique_ptr<Window> window;
    FileListViewController::Pointer screen;
};

} // namespace

TEST_F(FileListViewControllerTest, OpensMemosButNeverEndsARecording) {
    const auto first = recorded(u"First"_s), second = newMemo(u"Second"_s);
    settle();
    // The first click makes the memo current through Screens, so the second one, on the current
    // memo, asks to play it.
    click(first);
    click(first);
    EXPECT_EQ(screens->calls, (QStringList{u"show First"_s, u"play First"_s}));
    EXPECT_TRUE(cellOf(first)->isMarked());

    screens->calls.clear();
    // Without two columns, a click on the current memo has to bring up its screen first, so it
    // shows and doesn't play.
    screens->hasTwoColumns = false;
    click(first);
    EXPECT_EQ(screens->calls, QStringList{u"show First"_s});
    screens->hasTwoColumns = true;

    screens->calls.clear();
    screens->isUnasked = true;
    click(first);
    EXPECT_EQ(screens->calls, QStringList{u"show First"_s}) << "nobody has tapped it before";
    screens->isUnasked = false;

    screens->calls.clear();
    // From here on Second is being recorded. A click on First must neither log a call nor change
    // the current memo, and a click on Second only opens it: the single "open Second" below covers
    // both clicks.
    load(second, RecordingAudioManager::RecordingMode);
    ASSERT_TRUE(coordinator->start());
    advance(2.5);
    // The text ends before the last digit of the time, so the check doesn't depend on how many
    // seconds the row has counted.
    EXPECT_TRUE(cellOf(second)->accessibleName().startsWith(u"Second, Recording, 0:0"_s));
    click(first);
    EXPECT_EQ(coordinator->recording(), second);
    click(second);
    EXPECT_EQ(screens->calls, QStringList{u"open Second"_s});
    // A row that can't be edited offers no way to delete the memo while it is being recorded.
    EXPECT_FALSE(screen->canEditRow(screen->tableView(), screen->indexPathOfElement(variantOf(second))));
    // It would begin another memo.
    const auto canRecord = [this] {
        for (auto *child : screen->view()->findChildren<QWidget *>())
            if (const auto *button = dynamic_cast<Button *>(child);
                button && button->currentTitle() == u"Record")
                return button->isEnabled();
        return false;
    };
    // A pause doesn't end the recording, so the Record button stays disabled.
    coordinator->pause();
    EXPECT_FALSE(canRecord());
    // The same click is tried twice on a paused recording. While the window reports that it is
    // waiting, nothing may be logged; once it no longer does, the click has to get through.
    for (const bool isWaiting : {true, false}) {
        screens->isWaiting = isWaiting;
        screens->calls.clear();
        click(first);
        EXPECT_EQ(screens->calls.isEmpty(), isWaiting) << "after a pause by hand, another memo may come";
    }
    // No recording mode is named this time, so the same memo is merely current and the button is
    // enabled again.
    coordinator->setRecording(second);
    EXPECT_TRUE(canRecord());
}

TEST_F(FileListViewControllerTest, TheSpaceBarPlaysAndPauses) {
    const auto memo = recorded(u"Memo"_s);
    load(memo, RecordingAudioManager::PlayingMode);
    ASSERT_TRUE(coordinator->start());
    advance(0.3);
    screen->tableView()->setFocus(Qt::TabFocusReason);
    // While the memo plays, the space bar stops the coordinator directly, without a request to the
    // window. Once it is stopped, the same key goes through the window and is logged as "play
    // Memo".
    QTest::keyClick(screen->tableView(), Qt::Key_Space);
    EXPECT_FALSE(coordinator->isRunning());
    EXPECT_TRUE(screens->calls.isEmpty());
    QTest::keyClick(screen->tableView(), Qt::Key_Space);
    EXPECT_EQ(screens->calls, QStringList{u"play Memo"_s});
}

TEST_F(FileListViewControllerTest, StaysWhereTheUserHasScrolled) {
    // Thirty rows are more than a window 800 high can show, so there is something to scroll.
    for (int i = 0; i < 30; ++i)
        newMemo(u"Memo %1"_s.arg(i));
    settle();
    auto *bar = screen->tableView()->verticalScrollBar();
    // Looks just below the upper edge, so it gives the row that is at the top after scrolling.
    const auto topRow = [&] { return screen->tableView()->indexPathAt({50, 1}); };
    screen->searchController()->setText(u"memo"_s);
    ASSERT_TRUE(wait([&] { return screen->isSearching(); }));
    bar->setValue(640);
    const auto seen = screen->objectForRow<Recording>(topRow());
    // The removal changes the results while the search text stays the same. The list has to take
    // the new results without moving the memo at the top.
    list->removeRecording(screen->objectForRow<Recording>({0, 25}));
    finishWork();
    EXPECT_EQ(screen->objectForRow<Recording>(topRow()), seen) << "the same search";
    screen->searchController()->setText(u"memo 1"_s);
    // Of the titles up to Memo 29, twelve at most contain a 1: Memo 1, Memo 10 to 19 and Memo 21.
    // Fewer than 13 rows therefore means that the narrower results have replaced the 29 earlier
    // ones. A new text starts at the top again, hence the 0 below.
    EXPECT_TRUE(wait([&] { return screen->rows().size() < 13; }));
    EXPECT_EQ(bar->value(), 0);
    screen->searchController()->setText({});

    // Who has opened nothing that was found goes on where they were.
    coordinator->setRecording(screen->objectForRow<Recording>({0, 1}));
    settle();
    // The current memo is in the second row, far above this position. When the search ends, the
    // list must return to 640 and not to the current memo.
    bar->setValue(640);
    screen->searchController()->setText(u"memo"_s);
    ASSERT_TRUE(wait([&] { return screen->isSearching(); }));
    screen->searchController()->setText({});
    settle();
    EXPECT_EQ(bar->value(), 640);

    // While others still come, the list goes to the memo that was imported first, but only once.
    coordinator->setRecording(newMemo(u"Wanted"_s));
    newMemo(u"Next"_s);
    settle();
    // The list has left 640 for the new current memo near the top, although another memo arrived
    // after it.
    EXPECT_LT(bar->value(), 100);
    bar->setValue(900);
    newMemo(u"Last"_s);
    settle();
    // Another arrival mustn't pull the list back to Wanted. The limit is below 900 so that a small
    // shift caused by the new row is allowed.
    EXPECT_GT(bar->value(), 800);
}

TEST_F(FileListViewControllerTest, ARowFollowsItsMemo) {
    const auto memo = newMemo(u"Memo"_s);
    memo->setDate(Date(700000000));
    // 3671 seconds are one hour, one minute and eleven seconds, which the row reads as 1:01:11.
    memo->setDuration(3671);
    settle();
    const QString before = cellOf(memo)->accessibleName();
    EXPECT_TRUE(before.startsWith(u"Memo, "_s) && before.endsWith(u", 1:01:11"_s)) << qPrintable(before);
    // The setters run on another thread that has ended before the loop advances, so the row has to
    // pick up the changes on the main loop.
    std::thread([&] {
        memo->setStar(1);
        memo->setDownloaded(true);
        memo->setTags(TagList::stringFromTags({u"a"_s, u"b"_s}));
        memo->setReminderDate(Date::now().addingSeconds(60));
    }).join();
    settle();
    EXPECT_EQ(cellOf(memo)->accessibleName(), before + u", a, b, starred, sent"_s);
    // The reminder was set 60 seconds ahead. After settle() one second has passed and it isn't
    // due; after these 60 more, 61 have passed and it is. Nothing changes the memo in between, so
    // the row must notice by itself.
    MainLoop::shared().advance(60);
    EXPECT_EQ(cellOf(memo)->accessibleName(), before + u", a, b, starred, reminder due, sent"_s);
    // Gives the progress behind the visible ring in the row, or null when no ring is visible.
    const auto shown = [&]() -> KTNSProgress::Pointer {
        for (auto *widget : cellOf(memo)->findChildren<QWidget *>())
            if (auto *ring = dynamic_cast<KTUICircularProgressView *>(widget); ring && ring->isVisible())
                return ring->progress();
        return nullptr;
    };
    const auto upload = KTNSProgress::progress();
    memo->setUploadProgress(upload);
    settle();
    EXPECT_EQ(shown(), upload);
    // Called without an error, this is an ordinary end of the upload, and the ring has to
    // disappear.
    upload->setProgressFinishedWithError();
    settle();
    EXPECT_FALSE(shown());
}

TEST_F(FileListViewControllerTest, Searches) {
    // Makes a memo with sound, tags and perhaps a transcription, and commits it before it returns,
    // so that a search can find what is saved.
    const auto add = [&](const QString &title, const QStringList &tags, const QString &words) {
        const auto memo = recorded(title);
        memo->setTags(TagList::stringFromTags(tags));
        if (!words.isEmpty())
            memo->setTranscription(SVTranscription({{0, 0.5, words}}));
        EXPECT_TRUE(memo->commitSynchronously(true));
        return memo;
    };
    add(u"Gravel"_s, {u"thesis"_s}, {});
    const auto interview = add(u"Über Marta"_s, {u"thesis"_s, u"work"_s}, u"gravel bars"_s);
    add(u"Choir"_s, {u"work"_s}, u"it's a gravelly voice"_s);
    // With this order the rows come by title, which is the order in which the expected results
    // below are written.
    list->setRecordingsSortingType(1);
    settle();
    const struct {
        // Every word has to match, in any order and from its beginning, without regard to case or
        // accents: "wor voice" finds Choir by its tag work and its transcription. A tag in
        // brackets has to be on the memo, so "[thesis] [work]" leaves only the one that has both.
        // Quotes and punctuation around words don't count, while * and ? stand for other letters,
        // as in "grav*ly" for gravelly.
        QString text;
        // The scope limits where words may match. "gravel" finds three memos in All but one in
        // Titles, and "bars marta" finds nothing in Texts because marta is only in a title.
        int scope;
        QStringList found;
    } cases[] = {
        {u"gravel"_s, SearchWithFilterController::All, {u"Choir"_s, u"Gravel"_s, u"Über Marta"_s}},
        {u"gravel"_s, SearchWithFilterController::Titles, {u"Gravel"_s}},
        {u"GRÁVEL"_s, SearchWithFilterController::Texts, {u"Choir"_s, u"Über Marta"_s}},
        {u"uber"_s, SearchWithFilterController::All, {u"Über Marta"_s}},
        {u"[thesis]"_s, SearchWithFilterController::All, {u"Gravel"_s, u"Über Marta"_s}},
        {u"[thesis] [work] gravel"_s, SearchWithFilterController::All, {u"Über Marta"_s}},
        {u"bars MARTA  gravel"_s, SearchWithFilterController::All, {u"Über Marta"_s}},
        {u"bars marta"_s, SearchWithFilterController::Texts, {}},
        {u"wor voice"_s, SearchWithFilterController::All, {u"Choir"_s}},
        {u"“It’s a gravelly voice,”"_s, SearchWithFilterController::All, {u"Choir"_s}},
        {u"“grav*ly” (vo?ce) –"_s, SearchWithFilterController::Texts, {u"Choir"_s}},
        {u"nowhere"_s, SearchWithFilterController::All, {}},
    };
    auto *bar = screen->searchController()->searchBar();
    Announcements heard;
    for (const auto &search : cases) {
        SCOPED_TRACE(qPrintable(search.text));
        bar->setSelectedScope(search.scope);
        screen->searchController()->setText(search.text);
        // Results come later, and until then the rows of the search before are still there, so the
        // rows are polled until they match.
        EXPECT_TRUE(wait([&] { return screen->isSearching() && titles() == search.found; }))
            << qPrintable(titles().join(u' '));
        // The first row holds a message exactly when nothing was found. titles() doesn't show
        // this, since it skips such rows.
        EXPECT_EQ(screen->showsMessageAt({0, 0}), search.found.isEmpty());
    }
    // Only once typing rests.
    EXPECT_EQ(heard.take(), QStringList());
    // Two of the searches above found nothing, yet none was announced while the texts kept
    // changing. Once a second has passed without input, the last one is announced, and only once.
    MainLoop::shared().advance(1);
    EXPECT_EQ(heard.take(), QStringList{"No memos found"});
    // Nobody remembers at the next search what was chosen for this one.
    screen->searchController()->setText({});
    EXPECT_EQ(bar->selectedScope(), SearchWithFilterController::All);
    // Only the last of two inputs is answered, and the results follow the memos.
    screen->searchController()->setText(u"choir"_s);
    screen->searchController()->setText(u"marta"_s);
    // The first text is replaced before the loop runs, so a late answer for choir mustn't take the
    // place of the one for marta.
    EXPECT_TRUE(wait([&] { return titles() == QStringList{u"Über Marta"_s}; }));
    list->removeRecording(interview);
    // The text is unchanged, but its only result has been removed, so the search has to run again
    // by itself.
    EXPECT_TRUE(wait([&] { return titles().isEmpty(); }));
    // What was written a moment ago isn't saved yet.
    objectOf<Recording>(screen->elementsArray().first())
        ->bookmarks()
        ->addObject(variantOf(Bookmark::bookmarkWithPosition(0.5, u"Budget"_s)));
    screen->searchController()->setText(u"budget"_s);
    EXPECT_TRUE(wait([&] { return titles() == QStringList{u"Choir"_s}; }));
    // A keyboard on the screen leaves no room for the button over the rows.
    window->resize(1200, 250);
    settle();
    EXPECT_FALSE(showsRecord());
    screen->searchController()->setText({});
    // This is checked without waiting: leaving a search takes effect at once, unlike starting one.
    EXPECT_FALSE(screen->isSearching());
    EXPECT_EQ(titles(), (QStringList{u"Choir"_s, u"Gravel"_s}));
    window->resize(1200, 800);
    settle();
    EXPECT_TRUE(showsRecord());
}

TEST_F(FileListViewControllerTest, AsksBeforeItDeletes) {
    const auto loaded = recorded(u"Loaded"_s), kept = recorded(u"Kept"_s), other = recorded(u"Other"_s);
    // Kept from before the deletion, to check at the end that the sound file is gone from the disk
    // too.
    const QString path = loaded->currentURL().path();
    coordinator->setRecording(loaded);
    screen->setSelecting(true);
    screen->addElementsToSelection({variantOf(loaded), variantOf(other)});
    settle();
    // The last item in the toolbar is the one that deletes.
    const auto press = [&] {
        screen->navigationItem()->toolbarItems().last()->perform();
        settle();
    };
    // Cancels each time, so the memos and the selection remain for the next press.
    const auto expectUnsent = [&] {
        press();
        const auto question = std::dynamic_pointer_cast<AlertController>(window->topViewController());
        EXPECT_TRUE(question && question->message().endsWith(u"Not all of them have been sent yet."));
        answer(u"Cancel"_s);
    };
    const auto sending = KTNSProgress::progress();
    other->setUploadProgress(sending);
    expectUnsent();
    // With the upload ended, only the waiting entry written below can still make the alert say
    // that something is unsent.
    sending->setProgressFinishedWithError();
    // Its server is off until tomorrow.
    const PendingSends::Entry waiting{.memo = other->uid(), .destination = u"office"_s};
    PendingSends::write(waiting);
    expectUnsent();
    PendingSends::remove(waiting);
    // Two cancelled questions have neither deleted a memo nor emptied the selection.
    EXPECT_EQ(list->count(), 3);
    EXPECT_EQ(screen->selectionCount(), 2);
    press();
    answer(u"Delete"_s);
    EXPECT_TRUE(wait([&] { return list->count() == 1; }));
    finishWork();
    EXPECT_FALSE(screen->isSelecting());
    // Of the two deleted memos only Loaded was current, so the window is asked once to dismiss.
    EXPECT_EQ(screens->calls, QStringList{u"dismiss"_s});
    EXPECT_EQ(coordinator->recording(), nullptr);
    EXPECT_FALSE(QFile::exists(path));

    // Even with this setting, a memo that still waits to be sent brings up the question. Once its
    // entry is removed, the same deletion goes through with no answer given.
    UserDefaults::setAlwaysDeleteMemo(true);
    const PendingSends::Entry last{.memo = kept->uid(), .destination = u"office"_s};
    PendingSends::write(last);
    screen->commitEditing(screen->tableView(), EditingStyle::Delete, {0, 0});
    settle();
    answer(u"Cancel"_s);
    PendingSends::remove(last);
    screen->commitEditing(screen->tableView(), EditingStyle::Delete, {0, 0});
    settle();
    EXPECT_TRUE(list->isEmpty());
    EXPECT_EQ(std::dynamic_pointer_cast<AlertController>(window->topViewController()), nullptr);
}

TEST_F(FileListViewControllerTest, AsksBeforeItDeletesWhatHasJustFollowedByItself) {
    const auto next = recorded(u"Next"_s), heard = recorded(u"Heard"_s);
    UserDefaults::setAlwaysDeleteMemo(true);
    // The memo that follows has to be Next, and the direction that leads there depends on the
    // order of the two. If Heard is at index 0, Next comes after it, otherwise before.
    coordinator->setActionAtPlaybackEnd(heard == list->recordingAtIndex(0)
                                            ? RecordingAudioManager::PlayNextMemo
                                            : RecordingAudioManager::PlayPreviousMemo);
    // The interval counts from the moment when Next became current by itself. There is no settle()
    // before the key, since its second would be added to the interval.
    const auto pressDeleteAfter = [&](double seconds) {
        load(heard, RecordingAudioManager::PlayingMode);
        ASSERT_TRUE(coordinator->start());
        ASSERT_TRUE(advanceUntil([&] { return coordinator->recording() == next; }));
        MainLoop::shared().advance(seconds);
        screen->tableView()->setFocus(Qt::TabFocusReason);
        QTest::keyClick(screen->tableView(), Qt::Key_Delete);
        MainLoop::shared().runPending();
    };
    // Half a second after the change the user may still mean Heard, so the question comes in spite
    // of the setting. After 2.5 seconds the key counts as meant for Next, which is deleted without
    // a question.
    pressDeleteAfter(0.5);
    answer(u"Cancel"_s);
    EXPECT_EQ(list->count(), 2);
    pressDeleteAfter(2.5);
    EXPECT_TRUE(wait([&] { return titles() == QStringList{u"Heard"_s}; })) << qPrintable(titles().join(u' '));
}

TEST_F(FileListViewControllerTest, DiscardsOnlyAFalseStart) {
    const QDir folder(MemoFolders::localReferenceURL().path());
    // Compared after the discard, to show that no file of the false start is left in the folder.
    const QStringList before = folder.entryList(QDir::Files);
    const auto session = make<RecordingSession>(coordinator);
    QStringList sent;
    session->setRecordedHandler([&](const Recording::Pointer &memo) {
        sent << memo->title();
        return nullptr;
    });
    // Waits until the coordinator is really taking sound, then lets it record for a second. It
    // doesn't stop, so the caller has to.
    const auto take = [&] {
        session->record();
        ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
        advance(1);
    };
    // Tells whether Delete has brought up an alert. It leaves the alert open for the caller to
    // answer.
    const auto press = [&] {
        settle();
        screen->tableView()->setFocus(Qt::TabFocusReason);
        QTest::keyClick(screen->tableView(), Qt::Key_Delete);
        settle();
        return bool(std::dynamic_pointer_cast<AlertController>(window->topViewController()));
    };
    const auto memo = session->beginNew();
    // Both takes belong to a memo that has never been finished, so after the second stop it can
    // still be discarded as a whole. While either of them runs, Delete does nothing.
    for (int i = 0; i < 2; ++i) {
        take();
        EXPECT_FALSE(press()) << "it's being recorded";
        session->starter()->stop();
    }
    ASSERT_TRUE(press());
    answer(u"Delete"_s);
    finishWork();
    EXPECT_TRUE(memo->isDeleted() && list->isEmpty());
    EXPECT_FALSE(coordinator->recording());
    EXPECT_EQ(folder.entryList(QDir::Files), before);
    // The discarded memo mustn't stay noted as unclosed either.
    EXPECT_TRUE(WorkNotes(u"Unclosed Memos"_s).keys().isEmpty());

    const auto kept = session->beginNew();
    take();
    session->finish();
    finishWork();
    // This memo was finished once, so it already has sound from before the new take. Discarding it
    // would lose that as well, and Delete therefore offers nothing.
    coordinator->setRecording(kept, RecordingAudioManager::RecordingMode);
    take();
    session->starter()->stop();
    EXPECT_FALSE(press()) << "only some of it is new";
    session->finish();
    // The same memo is handed over once for each finish(), and the discarded one not at all.
    EXPECT_EQ(sent, (QStringList{kept->title(), kept->title()}));
}

TEST_F(FileListViewControllerTest, AlwaysAsksBeforeItDeletesSeveral) {
    newMemo(u"Choir"_s);
    newMemo(u"Choir and organ"_s);
    UserDefaults::setAlwaysDeleteMemo(true);
    // Whoever wants to search for another word.
    screen->searchController()->setText(u"choir"_s);
    EXPECT_TRUE(wait([&] { return titles().size() == 2; }));
    screen->tableView()->setFocus(Qt::TabFocusReason);
    // Selects both results. The setting that skips the question holds for one memo, so Delete has
    // to ask here.
    QTest::keyClick(screen->tableView(), Qt::Key_A, Qt::ControlModifier);
    QTest::keyClick(screen->tableView(), Qt::Key_Delete);
    settle();
    answer(u"Cancel"_s);
    EXPECT_EQ(list->count(), 2);
}

TEST_F(FileListViewControllerTest, AlwaysAsksForWhatASearchHides) {
    const auto seen = newMemo(u"Choir"_s), hidden = newMemo(u"Gravel"_s);
    UserDefaults::setAlwaysDeleteMemo(true);
    screen->setSelecting(true);
    screen->addElementsToSelection({variantOf(seen), variantOf(hidden)});
    screen->searchController()->setText(u"choir"_s);
    EXPECT_TRUE(wait([&] { return titles() == QStringList{u"Choir"_s}; }));
    // Gravel is still selected although the search hides its row, so the question has to begin by
    // saying that one memo isn't in view.
    screen->navigationItem()->toolbarItems().last()->perform();
    settle();
    const auto alert = std::dynamic_pointer_cast<AlertController>(window->topViewController());
    ASSERT_TRUE(alert);
    EXPECT_TRUE(alert->message().startsWith(u"One of them isn’t in view."_s)) << qPrintable(alert->message());
    answer(u"Cancel"_s);
    EXPECT_EQ(list->count(), 2);
    // The first item leads to converting, and it asks as well while a selected memo is hidden.
    // Only the answer opens the sheet.
    screen->navigationItem()->toolbarItems().first()->perform();
    settle();
    answer(u"Convert"_s);
    const auto sheet = std::dynamic_pointer_cast<NavigationController>(window->topViewController());
    ASSERT_TRUE(sheet);
    EXPECT_TRUE(std::dynamic_pointer_cast<RefactorRecordingViewController>(sheet->topViewController()));
}

TEST_F(FileListViewControllerTest, AnArrivingFileHasARowUntilItIsAMemo) {
    newMemo(u"Choir"_s);
    const auto arriving = make<ArrivingMemo>(u"Lecture.m4a"_s, std::make_shared<KTNSProgress>());
    // The file takes the first row, above Choir, and shows its name without the extension. It
    // isn't a memo yet: its row can't be highlighted, and recordingNear() passes over it to Choir.
    ArrivingMemos::shared()->add({arriving});
    settle();
    EXPECT_EQ(screen->tableView()->cellForRow({0, 0})->text(), u"Lecture");
    EXPECT_FALSE(screen->shouldHighlightRow(screen->tableView(), {0, 0}));
    EXPECT_EQ(screen->recordingNear(nullptr, 0)->title(), u"Choir");
    // Removed from another thread, so the table has to drop the row on the main loop.
    std::thread([&] { ArrivingMemos::shared()->remove(arriving); }).join();
    settle();
    EXPECT_EQ(screen->tableView()->numberOfRows(0), 1);
}

TEST_F(FileListViewControllerTest, TheKeyboardDeletesOneAfterAnotherOrAll) {
    for (const auto &title : {u"Fourth"_s, u"Third"_s, u"Second"_s, u"First"_s})
        newMemo(title);
    settle();
    const auto press = [&](Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        QTest::keyClick(screen->tableView(), key, modifiers);
        settle();
    };
    screen->tableView()->setFocus(Qt::TabFocusReason);
    press(Qt::Key_Down);
    // Fourth is deleted first and Second after it, with no arrow key in between. The highlight has
    // to move to another row by itself, and the focus has to be visible again when the alert has
    // closed.
    for (const auto &left : {u"First Second Third"_s, u"First Third"_s}) {
        press(Qt::Key_Delete);
        answer(u"Delete"_s);
        EXPECT_TRUE(wait([&] { return titles().join(u' ') == left; })) << qPrintable(titles().join(u' '));
        EXPECT_TRUE(screen->tableView()->showsFocus());
    }
    press(Qt::Key_A, Qt::ControlModifier);
    EXPECT_EQ(screen->selectionCount(), 2);
    // Escape leaves the selection without deleting, so both memos have to be selected anew for the
    // last step.
    press(Qt::Key_Escape);
    EXPECT_FALSE(screen->isSelecting());
    press(Qt::Key_A, Qt::ControlModifier);
    press(Qt::Key_Delete);
    answer(u"Delete"_s);
    EXPECT_TRUE(wait([&] { return list->isEmpty(); }));
    // The focus stays in the table even when no row is left to hold it.
    EXPECT_TRUE(screen->tableView()->hasFocus());
}

TEST_F(FileListViewControllerTest, DeletesTheMemoThatIsShown) {
    const auto touched = recorded(u"Touched"_s), shown = recorded(u"Shown"_s);
    settle();
    // The click makes Touched current and is the last thing the user did in the list. The change
    // to Shown comes from the coordinator alone, and Delete has to follow it.
    QTest::mouseClick(cellOf(touched), Qt::LeftButton);
    screen->tableView()->setFocus(Qt::OtherFocusReason);
    // As after an import.
    coordinator->setRecording(shown);
    settle();
    QTest::keyClick(screen->tableView(), Qt::Key_Delete);
    settle();
    answer(u"Delete"_s);
    EXPECT_TRUE(wait([&] { return titles() == QStringList{u"Touched"_s}; }))
        << qPrintable(titles().join(u' '));
}

TEST_F(FileListViewControllerTest, KeepsThoseSelectedThatCouldntBeSent) {
    /// Begins to send at once.
    struct Sending : ViewController, SendScreen {
        // Gives each memo an upload of its own, so the test can end one with an error and the
        // other without.
        void setRecordings(const QList<Recording::Pointer> &recordings) override {
            for (const auto &recording : recordings)
                recording->setUploadProgress(KTNSProgress::progress());
        }
    };
    const QString name = u"KTUISendSelectorViewController"_s;
    // While this name is registered, the first item in the toolbar leads to this screen; in
    // ConvertsButNeverEndsARecording, which doesn't register it, the first item converts. It is
    // removed right after use so that later tests don't find it.
    ClassRegistry::shared().add(
        name, [] { return make<Sending>(); }, KTUIControllerPurpose);
    const auto failed = recorded(u"Failed"_s), sent = recorded(u"Sent"_s);
    screen->setSelecting(true);
    screen->addElementsToSelection({variantOf(failed), variantOf(sent)});
    settle();
    screen->navigationItem()->toolbarItems().first()->perform();
    ClassRegistry::shared().remove(name, KTUIControllerPurpose);
    ASSERT_TRUE(failed->uploadProgress() && sent->uploadProgress());
    // The memo whose upload failed stays selected and can be sent again. The other leaves the
    // selection when its upload ends.
    failed->uploadProgress()->setProgressFailedWithError(Error::url(UrlError::TimedOut));
    sent->uploadProgress()->setProgressFinishedWithError();
    settle();
    EXPECT_EQ(screen->selectedElementsArray(), QVariantList{variantOf(failed)});

    // Chosen anew, while it is still on its way.
    screen->addElementsToSelection({variantOf(sent)});
    sent->setUploadProgress(KTNSProgress::progress());
    screen->setSelecting(false);
    screen->setSelecting(true);
    screen->addElementsToSelection({variantOf(sent)});
    // This upload began under the earlier selection. Its end mustn't take the memo out of the new
    // one, where the user has chosen it for something else.
    sent->uploadProgress()->setProgressFinishedWithError();
    settle();
    EXPECT_EQ(screen->selectedElementsArray(), QVariantList{variantOf(sent)});
}

TEST_F(FileListViewControllerTest, EachSelectionBeginsEmpty) {
    const auto memo = newMemo(u"Memo"_s);
    screen->setSelecting(true);
    screen->addElementsToSelection({variantOf(memo)});
    screen->setSelecting(false);
    // Memos kept from the earlier selection could be deleted or sent by an action meant for
    // others.
    screen->setSelecting(true);
    EXPECT_EQ(screen->selectionCount(), 0);
}

TEST_F(FileListViewControllerTest, ConvertsButNeverEndsARecording) {
    const auto memo = recorded(u"Memo"_s), recording = newMemo(u"Recording"_s);
    // The recording is only loaded and hasn't started, but converting would make another memo
    // current and so end it. The item is disabled until the coordinator is empty.
    load(recording, RecordingAudioManager::RecordingMode);
    screen->setSelecting(true);
    screen->addElementsToSelection({variantOf(memo)});
    settle();
    const auto convert = screen->navigationItem()->toolbarItems().first();
    EXPECT_FALSE(convert->isEnabled());
    coordinator->setRecording(nullptr);
    EXPECT_TRUE(convert->isEnabled());
    convert->perform();
    settle();
    const auto sheet = std::dynamic_pointer_cast<NavigationController>(window->topViewController());
    EXPECT_EQ(sheet->topViewController()->title(), u"Convert"_s);
    // Opening the sheet has made the selected memo the current one.
    EXPECT_EQ(coordinator->recording(), memo);
    // Whoever cancels may want to do something else with them.
    std::static_pointer_cast<RefactorRecordingViewController>(sheet->topViewController())->cancelAction();
    settle();
    EXPECT_EQ(screen->selectionCount(), 1);
}

TEST_F(FileListViewControllerTest, MergesTheEarliestFirst) {
    recorded(u"Part 1"_s);
    recorded(u"Part 2"_s);
    // The list has the latest memo first, so the merge must turn the order round for the parts to
    // be heard as they were recorded.
    ASSERT_EQ(titles(), (QStringList{u"Part 2"_s, u"Part 1"_s}));
    screen->setSelecting(true);
    screen->selectAllAction();
    settle();
    for (const auto &item : screen->navigationItem()->toolbarItems())
        if (item->title() == u"Merge")
            item->perform();
    settle();
    const auto sheet = std::dynamic_pointer_cast<NavigationController>(window->topViewController());
    ASSERT_TRUE(sheet);
    const auto merge =
        std::dynamic_pointer_cast<AdvancedMergeRecordingsViewController>(sheet->topViewController());
    ASSERT_TRUE(merge);
    ASSERT_EQ(merge->portions().size(), 2);
    EXPECT_EQ(merge->portions().first()->recording->title(), u"Part 1");
}

TEST_F(FileListViewControllerTest, KeysRenameMemosAndLeaveTheSearch) {
    const auto memo = recorded(u"Memo"_s);
    screen->tableView()->setFocus(Qt::TabFocusReason);
    QTest::keyClick(screen->tableView(), Qt::Key_F2);
    settle();
    // The keys go to whatever F2 has given the focus. The typed text replaces the old title
    // instead of being added to it, so the result is "Talk" and not "MemoTalk".
    QTest::keyClicks(QApplication::focusWidget(), "Talk");
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    settle();
    EXPECT_EQ(memo->title(), u"Talk");
    EXPECT_TRUE(screen->tableView()->hasFocus());

    auto *search = screen->searchController()->searchBar()->searchTextField();
    search->setFocus(Qt::TabFocusReason);
    // With no text in the field there is no search to leave, and Escape just returns the focus to
    // the table.
    QTest::keyClick(search, Qt::Key_Escape);
    EXPECT_TRUE(screen->tableView()->hasFocus());

    // To what was found.
    recorded(u"Other"_s);
    // Both keys lead from the field to the result that was found. Each round begins without a
    // current memo, or Return in the second round would play Talk instead of showing it.
    for (const auto key : {Qt::Key_Return, Qt::Key_Down}) {
        coordinator->setRecording(nullptr);
        search->setFocus(Qt::TabFocusReason);
        search->clear();
        QTest::keyClicks(search, "tal");
        ASSERT_TRUE(wait([&] { return titles() == QStringList{u"Talk"_s}; }));
        QTest::keyClick(search, key);
        // Drops whatever the key in the search field may have logged, so only the Return that
        // follows counts.
        screens->calls.clear();
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
        EXPECT_EQ(screens->calls, QStringList{u"show Talk"_s});
        // Back from there.
        screen->tableView()->setFocus(Qt::TabFocusReason);
        // In the table, Escape ends the search: both memos are listed again and the focus stays.
        QTest::keyClick(screen->tableView(), Qt::Key_Escape);
        EXPECT_EQ(titles().size(), 2);
        EXPECT_TRUE(screen->tableView()->hasFocus());
    }
}

TEST_F(FileListViewControllerTest, KeysActOnTheHighlightedMemo) {
    const auto open = recorded(u"Talk 1"_s);
    const auto other = recorded(u"Talk 2"_s);
    recorded(u"Talk 3"_s);
    auto *bar = screen->searchController()->searchBar();
    auto *table = screen->tableView();
    // Uses F2 to find out which memo is highlighted: the field that opens holds its title. The
    // result is empty when no field opens. Escape leaves the title as it was, and the focus goes
    // back to the table for the next key.
    const auto renamed = [&] {
        QTest::keyClick(table, Qt::Key_F2);
        settle();
        const auto *title = dynamic_cast<TextField *>(QApplication::focusWidget());
        const QString text = title ? title->text() : QString();
        if (title)
            QTest::keyClick(QApplication::focusWidget(), Qt::Key_Escape);
        settle();
        table->setFocus(Qt::OtherFocusReason);
        return text;
    };
    screen->searchController()->setText(u"talk"_s);
    ASSERT_TRUE(wait([&] { return screen->isSearching(); }));
    table->setFocus(Qt::MouseFocusReason);
    click(open);
    const auto press = [&](int scope, int count) {
        // The three scopes share the width equally, so their middles are at one, three and five
        // sixths. In a bar 600 wide, scope 1 is pressed at 600 * 3 / 6 = 300.
        const QPoint place(bar->width() * (2 * scope + 1) / 6, bar->height() - 20);
        auto *scopes = bar->childAt(place);
        // childAt() may give a widget deep inside the bar, so the place is translated into that
        // widget's own coordinates.
        QTest::mouseClick(scopes, Qt::LeftButton, {}, scopes->mapFrom(bar, place));
        EXPECT_TRUE(wait([&] { return titles().size() == count; }));
        settle();
    };
    press(SearchWithFilterController::Titles, 3);
    // The click on a scope has led to a new search, but Talk 1 is still among the results and
    // keeps its highlight.
    EXPECT_EQ(renamed(), u"Talk 1");

    const QPoint place = table->rectForRow(screen->indexPathOfElement(variantOf(other))).center();
    // Moves far enough to count as a drag and not as a click, so the highlight must stay on Talk
    // 1.
    QTest::mousePress(table->viewport(), Qt::LeftButton, {}, place);
    QTest::mouseMove(table->viewport(), place + QPoint(20, 20));
    QTest::mouseRelease(table->viewport(), Qt::LeftButton, {}, place + QPoint(20, 20));
    finishWork();
    EXPECT_EQ(renamed(), u"Talk 1") << "the other one was only dragged";
    // None is highlighted there.
    open->setTitle(u"Walk"_s);
    // Under its new title the highlighted memo no longer matches "talk". Two results remain,
    // neither is highlighted, and F2 has nothing to rename.
    press(SearchWithFilterController::All, 2);
    EXPECT_EQ(renamed(), QString());
}

TEST_F(FileListViewControllerTest, OthersGetACopy) {
    const auto memo = recorded(u"Memo"_s);
    QMenu menu;
    screen->fillContextMenu(screen->tableView(), screen->indexPathOfElement(variantOf(memo)), menu);
    ASSERT_EQ(menu.actions().last()->text(), u"Copy"_s);
    // Otherwise the wait below could end with something that was on the clipboard before.
    QGuiApplication::clipboard()->clear();
    screen->tableView()->setFocus(Qt::TabFocusReason);
    QTest::keyClick(screen->tableView(), Qt::Key_C, Qt::ControlModifier);
    const QMimeData *data = nullptr;
    ASSERT_TRUE(wait([&] {
        data = QGuiApplication::clipboard()->mimeData();
        return data && data->hasUrls();
    }));
    QFile copy(data->urls().first().toLocalFile()), own(memo->currentURL().path());
    // The clipboard has to name a different file with the same bytes, so that whoever pastes it
    // can't change the memo's own sound.
    EXPECT_NE(copy.fileName(), own.fileName());
    ASSERT_TRUE(copy.open(QFile::ReadOnly) && own.open(QFile::ReadOnly));
    EXPECT_EQ(copy.readAll(), own.readAll());
    EXPECT_TRUE(screen->canDrop(screen->tableView(), data));

    const auto other = recorded(u"Other"_s), empty = newMemo(u"Empty"_s);
    // Counts the files in the temporary folder at any depth. The tests below compare counts to see
    // whether a copy was made.
    const auto copies = [] {
        int count = 0;
        QDirIterator files(
            KT_sharedTemporaryDirectoryURL().path(), QDir::Files, QDirIterator::Subdirectories);
        for (; files.hasNext(); files.next())
            ++count;
        return count;
    };
    settle();
    const int before = copies();
    QStringList alerts;
    // Catches the alerts as text. The function refers to a variable of this test, so it has to be
    // taken out again before the test ends.
    UserAlert::presenter() = [&](const UserAlert &alert) { alerts << alert.message; };
    QTest::keyClick(screen->tableView(), Qt::Key_A, Qt::ControlModifier);
    QTest::keyClick(screen->tableView(), Qt::Key_C, Qt::ControlModifier);
    // Three memos are selected, but Empty has no sound. The other two are copied all the same, and
    // the alert names the one left out.
    EXPECT_TRUE(wait([&] { return QGuiApplication::clipboard()->mimeData()->urls().size() == 2; }));
    data = QGuiApplication::clipboard()->mimeData();
    // File managers read this format: the word copy, then one encoded address to a line, with no
    // line break at the end.
    EXPECT_EQ(data->data(u"x-special/gnome-copied-files"_s),
        "copy\n" + data->urls()[0].toEncoded() + '\n' + data->urls()[1].toEncoded());
    settle();
    EXPECT_EQ(alerts, QStringList{u"Empty: It has no sound yet."_s});
    UserAlert::presenter() = {};
    // What a search hides would go to others unseen.
    screen->searchController()->setText(u"other"_s);
    ASSERT_TRUE(wait([&] { return titles() == QStringList{u"Other"_s}; }));
    // All three are still selected, but only Other is in view, so only it is copied.
    QTest::keyClick(screen->tableView(), Qt::Key_C, Qt::ControlModifier);
    EXPECT_TRUE(wait([&] { return QGuiApplication::clipboard()->mimeData()->urls().size() == 1; }));
    screen->searchController()->setText({});
    screen->setSelecting(false);
    // Two copies came from the whole selection and one from the search, on top of those counted
    // before.
    EXPECT_EQ(copies(), before + 3);

    // An unsteady hand presses a row.
    const QPoint place =
        screen->tableView()->rectForRow(screen->indexPathOfElement(variantOf(memo))).center();
    QTest::mousePress(screen->tableView()->viewport(), Qt::LeftButton, {}, place);
    // Nine pixels each way is a slip during a press, much less than the twenty used for a real
    // drag above. No copy may be made for it.
    QTest::mouseMove(screen->tableView()->viewport(), place + QPoint(9, 9));
    QTest::mouseRelease(screen->tableView()->viewport(), Qt::LeftButton, {}, place + QPoint(9, 9));
    finishWork();
    EXPECT_TRUE(wait([&] { return copies() == before + 3; }));

    // Nor does a copy come when a conversion ends.
    auto hold = memo->fileLock()->take();
    ASSERT_TRUE(memo->convertToAAC(22050));
    alerts.clear();
    UserAlert::presenter() = [&](const UserAlert &alert) { alerts << alert.message; };
    screen->copyRow(screen->tableView(), screen->indexPathOfElement(variantOf(memo)));
    EXPECT_TRUE(wait([&] { return !alerts.isEmpty(); }));
    EXPECT_TRUE(alerts.value(0).contains(u"Try again when that has finished"_s))
        << alerts.value(0).toStdString();
    UserAlert::presenter() = {};
    // Lets the conversion go on and finish before the memo is loaded for recording.
    hold = {};
    finishWork();

    // The copy would come whenever somebody ends the recording, and take the clipboard then.
    load(memo, RecordingAudioManager::RecordingMode);
    menu.clear();
    screen->fillContextMenu(screen->tableView(), screen->indexPathOfElement(variantOf(memo)), menu);
    // For a memo loaded for recording, Copy is missing, and the entry before it is now the last.
    EXPECT_EQ(menu.actions().last()->text(), u"Star"_s);
}
