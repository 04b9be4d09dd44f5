/*
 * Works the merge screen as a user would, with memos made of pure tones, so that the merged memo
 * tells by frequency and length which parts it got and in which order. The fixture's show puts up
 * the screen that choose, portion, cell and movePosition then work on, so it or another
 * presentation has to come first. Merging goes on after the button is pressed, and tests finish
 * that work before they look at the list or files. Beyond the sound, they check that coordinator,
 * originals and list are left as they were when a merge is cancelled, fails or meets other events.
 */
#include "Sonvera/Editing/AdvancedMergeRecordingsViewController.h"
#include "Tests/Sonvera/ScreenTest.h"

#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Sonvera/Editing/PlaySlider.h"
#include "Sonvera/MemoDetail/DetailViewController.h"
#include "Sonvera/PlayBar/OverlayViewController.h"
#include "Sonvera/PlayBar/PlayBarSliderView.h"
#include "SonveraShared/Model/Editing/RunningMerge.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "Tests/Support/FailingFileWrites.h"

#include <QDir>

namespace {

// Alerts are gathered by title instead of shown, so tests can count them and nothing waits for an
// answer. The presenter is shared by all tests and refers to this object, so the destructor has to
// take it back.
class AdvancedMergeRecordingsViewControllerTest : public ScreenTest {
protected:
    AdvancedMergeRecordingsViewControllerTest() {
        UserAlert::presenter() = [this](const UserAlert &alert) { alerts << alert.title; };
        hands.window->setRootViewController(root);
    }
    ~AdvancedMergeRecordingsViewControllerTest() override { UserAlert::presenter() = {}; }

    // The sound is written straight to the memo's file, so length and format have to be read from
    // there again before they are saved. Portions and their sliders depend on that length.
    Recording::Pointer memoOfTone(
        const QString &title, const QString &format, AudioFormat sound, double frequency, double seconds) {
        const auto memo = newMemo(title, format);
        saveSound(memo->currentURL().path(), tone(sound, seconds, frequency));
        memo->recalculateFileInfoData();
        EXPECT_TRUE(memo->commitSynchronously(true));
        return memo;
    }
    void show(const QList<Recording::Pointer> &memos) {
        screen = AdvancedMergeRecordingsViewController::presentFromViewController(root, memos, coordinator);
        settle();
    }
    void choose(int row) { screen->didSelectRow(screen->tableView(), {0, row}); }
    const RecordingPortion::Pointer &portion(int row) const { return screen->portions()[row]; }
    // Gives null where the row has no cell of a portion.
    RecordingSelectionTableViewCell *cell(int row) const {
        return dynamic_cast<RecordingSelectionTableViewCell *>(screen->tableView()->cellForRow({0, row}));
    }
    /// As the user drags it.
    void movePosition(int row, double position) const {
        cell(row)->playSlider()->adjustTo(position);
        settle();
    }
    /// What the merge has added to the list, once it is done.
    Recording::Pointer merged(const QString &title) {
        // The work comes first, as the new memo's sound may still be missing. Null means that no
        // memo has this title.
        finishWork();
        for (const auto &memo : list->arrayCopy())
            if (memo->title() == title)
                return memo;
        return nullptr;
    }
    // Hidden files are listed too, so leftovers of a failed merge show up, and sorting by name
    // makes two lists comparable.
    static QStringList files() {
        return QDir(MemoFolders::documentsReferencePath()).entryList(QDir::Files | QDir::Hidden, QDir::Name);
    }

    const std::shared_ptr<ViewController> root = make<ViewController>();
    AdvancedMergeRecordingsViewController::Pointer screen;
    QStringList alerts;
};

} // namespace

TEST_F(AdvancedMergeRecordingsViewControllerTest, MergesPartsOfAllKindsOfMemos) {
    // File type, sample rate and number of channels differ on purpose: the merge has to bring them
    // to one format.
    const auto low = memoOfTone(u"Low"_s, u"wav"_s, {44100, 1}, 440, 3),
               middle = memoOfTone(u"Middle"_s, u"m4a"_s, {22050, 2}, 880, 2),
               high = memoOfTone(u"High"_s, u"mp3"_s, {48000, 1}, 1320, 2);
    for (const double position : {0.5, 1.5, 2.8})
        low->bookmarks()->addBookmarkAtPosition(position);
    high->bookmarks()->addBookmarkAtPosition(1);
    middle->setTranscription(SVTranscription({{0.5, 0.3, u"Middle"_s}}));
    low->setTranscription(SVTranscription({{0.2, 0.3, u"before"_s}, {1.4, 0.3, u"low"_s}}));
    finishWork();

    show({low, middle, high});
    choose(0);
    // Cuts the low tone to 1 until 2.5, which leaves 1.5 seconds.
    cell(0)->timeSelectionSlider()->leftElement()->adjustTo(1);
    cell(0)->timeSelectionSlider()->rightElement()->adjustTo(2.5);
    press(u"Duplicate"_s);
    // One of the two equal portions goes, and the one that stays must still have the ends set
    // before.
    screen->commitEditing(screen->tableView(), EditingStyle::Delete, {0, 0});
    // The middle one to the top.
    screen->moveRow(screen->tableView(), {0, 1}, {0, 0});
    press(u"Merge"_s);

    const auto memo = merged(u"Middle + Low + High"_s);
    ASSERT_TRUE(memo);
    EXPECT_EQ(alerts, QStringList());
    expectSound(*memo, {{880, 2}, {440, 1.5}, {1320, 2}});
    QList<double> positions;
    // Of the low memo's bookmarks just 1.5 lies within its part: less the start of 1 and after 2
    // seconds of the middle memo, that is 2.5. The high one's at 1 comes after 2 and 1.5 seconds,
    // at 4.5. Rounding to tenths forgives small shifts.
    for (const auto &bookmark : memo->bookmarks()->bookmarks())
        positions << std::round(bookmark->position() * 10) / 10;
    EXPECT_EQ(positions, (QList<double>{2.5, 4.5}));
    // Asked for once ahead, so that whatever this sets going is finished before the text is
    // compared. The word at 0.2 lies before the cut and must be missing.
    memo->transcription();
    finishWork();
    EXPECT_EQ(memo->transcription().formattedString(), u"Middle low"_s);
    EXPECT_EQ(list->count(), 4);
}

TEST_F(AdvancedMergeRecordingsViewControllerTest, MergesWhatIsSeenBeforeConversionsThatWait) {
    const auto first = memoOfTone(u"First"_s, u"wav"_s, {44100, 1}, 440, 2),
               second = memoOfTone(u"Second"_s, u"wav"_s, {44100, 1}, 880, 2);
    Recording::Pointer merged;
    {
        // As long as these two live, the conversions begun below have to wait. The braces end
        // that, and their order matters for the checks before and after.
        const ConversionTurn one(KTNSProgress::progress()), other(KTNSProgress::progress());
        const RecordingMergeOptions replacing{
            .format = u"m4a"_s, .recordingOwnsFiles = true, .useTrashcan = true};
        ASSERT_TRUE(first->mergeRecordingDescriptions({{first}}, replacing));
        // Cuts the second memo to its first second, whereas the first one changes its format and
        // keeps all its sound. The merge has to treat these two differently.
        ASSERT_TRUE(second->mergeRecordingDescriptions({{second, 0, 1}}, replacing));
        show({first, second});
        press(u"Merge"_s);
        EXPECT_EQ(alerts.size(), 1) << "nobody gets what is being cut out";
        EXPECT_EQ(list->count(), 2);
        // Without the cut that was to come, the memo's present sound is what stays, so the same
        // merge is now allowed.
        second->convertionProgress()->cancel();
        ASSERT_TRUE(wait([&] { return !second->convertionProgress(); }));
        press(u"Merge"_s);
        const auto memos = list->arrayCopy();
        const auto found = std::ranges::find(memos, u"First + Second"_s, &Recording::title);
        ASSERT_NE(found, memos.end());
        merged = *found;
        // The merge is done although both turns are still taken, and the first memo's own
        // conversion hasn't begun: its format is still wav.
        EXPECT_TRUE(wait([&] { return !merged->convertionProgress(); }));
        EXPECT_EQ(first->format(), u"wav"_s);
    }
    finishWork();
    // Two seconds of the second tone show that the cancelled cut took nothing away.
    expectSound(*merged, {{440, 2}, {880, 2}});
    EXPECT_EQ(first->format(), u"m4a"_s);
}

// Its file is still to come then, and people delete the originals as soon as they see it.
TEST_F(AdvancedMergeRecordingsViewControllerTest, GoesOnWhileTheWindowIsMinimisedAndShownAgain) {
    const auto first = memoOfTone(u"First"_s, u"wav"_s, {44100, 1}, 440, 2),
               second = memoOfTone(u"Second"_s, u"wav"_s, {44100, 1}, 880, 2);
    // Keeps the merge waiting.
    Semaphore isBusy, canGoOn;
    const Url none = Url::fromFilePath(MemoFolders::absoluteFilePathFor(u"None.wav"_s), false);
    AudioFileConverter::convertURL(none, none, 2, [&](bool, const Error &) {
        isBusy.signal();
        canGoOn.wait();
    });
    isBusy.wait();
    show({first, second});
    press(u"Merge"_s);
    // A merged memo counts as announced when its progress names the file that is to come. Such a
    // memo has no sound yet.
    const auto isAnnounced = [](const auto &memo) {
        const auto progress = memo->convertionProgress();
        return progress && progress->userInfo().contains(Recording::conversionDestinationURLKey);
    };
    EXPECT_TRUE(wait([&] { return std::ranges::any_of(list->arrayCopy(), isAnnounced); }));
    list->eraseAndRemoveRecordings({first, second});
    for (const auto state : {AppLifecycle::State::Inactive, AppLifecycle::State::Active})
        AppLifecycle::shared()->setState(state);
    // Whatever the deletion and the change of state put on the list's queue is done while the
    // merge still waits, so it meets the announced memo in its unfinished state.
    RecordingList::listOperationQueue()->drain();
    canGoOn.signal();

    const auto memo = merged(u"First + Second"_s);
    ASSERT_TRUE(memo);
    expectSound(*memo, {{440, 2}, {880, 2}});
    EXPECT_TRUE(first->isDeleted() && second->isDeleted());
    EXPECT_EQ(alerts, QStringList());
}

TEST_F(AdvancedMergeRecordingsViewControllerTest, PlaysThePartsAndLeavesTheRestAsItWas) {
    const auto first = memoOfTone(u"First"_s, u"wav"_s, {44100, 1}, 440, 2),
               second = memoOfTone(u"Second"_s, u"wav"_s, {44100, 1}, 880, 2),
               other = memoOfTone(u"Other"_s, u"wav"_s, {44100, 1}, 1320, 2);
    // Memo, position, speed and the action at the end are given values that can be told apart from
    // those used for the parts, so it shows whether each is brought back.
    load(other, RecordingAudioManager::PlayingMode);
    coordinator->setPosition(1.2);
    coordinator->setActionAtPlaybackEnd(RecordingAudioManager::PlayNextMemo);
    coordinator->setSpeedMultiplier(1.5);
    second->setLastPosition(0.7);
    const auto detail = make<DetailViewController>(make<RecordingSession>(coordinator));
    const auto beneath = make<OverlayViewController>(detail, coordinator);
    hands.window->setRootViewController(beneath);
    const auto *slider = find<PlayBarSliderView>();
    ASSERT_TRUE(slider);
    // While parts are played, the screen beneath must go on showing the other memo at 1.2. This is
    // checked at each change of position as well as at the end.
    const auto expectBeneath = [&] {
        EXPECT_EQ(detail->recording(), other);
        EXPECT_EQ(slider->value(), 1.2);
        EXPECT_EQ(slider->marks(), other->bookmarks());
    };

    // Presented by hand, because show would use the fixture's root instead of the overlay.
    screen = AdvancedMergeRecordingsViewController::presentFromViewController(
        beneath, {first, second}, coordinator);
    settle();
    choose(0);
    cell(0)->timeSelectionSlider()->rightElement()->adjustTo(1);
    ASSERT_TRUE(wait([&] { return coordinator->isReadyToStart(); }));
    press(u"Play"_s);
    QStringList heard;
    // Notes a title when it differs from the last one, so many positions within a part leave one
    // entry. A part played twice with another in between would show as a third.
    const auto listen = coordinator->observe(RecordingAudioManager::positionKey, [&](const Change &) {
        const QString title = coordinator->recording() ? coordinator->recording()->title() : QString();
        if (coordinator->isRunning() && (heard.isEmpty() || heard.last() != title))
            heard << title;
        expectBeneath();
    });
    // Ends when both parts were heard and nothing runs, or after 100 rounds if playing got stuck.
    // Each round waits until the coordinator is ready, as the change to the next part has to load
    // it.
    for (int i = 0; i < 100 && !(heard.size() > 1 && !coordinator->isRunning()); ++i) {
        wait([&] { return coordinator->isReadyToStart(); });
        MainLoop::shared().advance(0.1);
        // As media keys do.
        if (i == 2)
            coordinator->pause();
        // Two rounds after the pause playing is started from outside the screen, and the second
        // part must still follow the first.
        if (i == 4)
            coordinator->start();
    }
    advance(1);
    EXPECT_EQ(heard, (QStringList{u"First"_s, u"Second"_s}));
    EXPECT_FALSE(coordinator->isRunning());
    EXPECT_FALSE(cell(1)->isPlayControls());

    press(u"Cancel"_s);
    EXPECT_EQ(coordinator->recording(), other);
    EXPECT_EQ(coordinator->position(), 1.2);
    EXPECT_EQ(coordinator->speedMultiplier(), 1.5);
    expectBeneath();
    EXPECT_EQ(coordinator->actionAtPlaybackEnd(), RecordingAudioManager::PlayNextMemo);
    // Playing the part must not move the place where the user had stopped in that memo.
    EXPECT_EQ(second->lastPosition(), 0.7);
    finishWork();
    EXPECT_EQ(list->count(), 3);
}

TEST_F(AdvancedMergeRecordingsViewControllerTest, LeavesARecordingAloneThatBeginsMeanwhile) {
    const auto memo = memoOfTone(u"Memo"_s, u"wav"_s, {44100, 1}, 440, 2), take = newMemo(u"Take"_s);
    show({memo});
    choose(0);
    press(u"Play"_s);
    load(take, RecordingAudioManager::RecordingMode);
    ASSERT_TRUE(coordinator->start());
    // The coordinator now belongs to the take. Neither playing a part nor leaving the screen may
    // stop it or put the former memo back.
    press(u"Play"_s);
    press(u"Cancel"_s);
    EXPECT_EQ(coordinator->recording(), take);
    EXPECT_TRUE(coordinator->isRunning());
    coordinator->pause();
}

TEST_F(AdvancedMergeRecordingsViewControllerTest, KeepsTheMemoThatAReminderShowsMeanwhile) {
    const auto part = memoOfTone(u"Part"_s, u"wav"_s, {44100, 1}, 440, 2),
               former = memoOfTone(u"Former"_s, u"wav"_s, {44100, 1}, 880, 2),
               other = memoOfTone(u"Other"_s, u"wav"_s, {44100, 1}, 1320, 2);
    const auto detail = make<DetailViewController>(make<RecordingSession>(coordinator));
    // The memo of the part itself is the harder case: the coordinator then holds the same
    // recording as while the part was played, and yet it must not be replaced by the former one.
    for (const auto &reminded : {other, part})
        for (const bool playsOn : {false, true}) {
            SCOPED_TRACE(qPrintable(reminded->title()));
            load(former, RecordingAudioManager::PlayingMode);
            show({part});
            choose(0);
            press(u"Play"_s);
            detail->setRecording(reminded, RecordingAudioManager::PlayingMode);
            EXPECT_EQ(detail->recording(), reminded);
            // Playing a part once more after the reminder must not make the screen bring back what
            // was there before the reminder.
            if (playsOn) {
                settle();
                press(u"Play"_s);
            }
            press(u"Cancel"_s);
            EXPECT_EQ(detail->recording(), reminded);
            EXPECT_EQ(coordinator->recording(), reminded);
        }
}

TEST_F(AdvancedMergeRecordingsViewControllerTest, SplitsOnlyWhereBothSidesHaveSound) {
    const auto memo = memoOfTone(u"Memo"_s, u"wav"_s, {44100, 1}, 440, 3);
    show({memo});
    // Nothing is chosen yet, so there is no portion to split.
    EXPECT_FALSE(control(u"Split"_s)->isEnabled());
    choose(0);
    settle(1);
    // The length is 3, so 0.05 and 2.95 would leave one side with a twentieth of a second, which
    // is too little.
    for (const auto &[position, canSplit] :
        {std::pair(0., false), {0.05, false}, {1., true}, {2.95, false}, {3., false}}) {
        movePosition(0, position);
        EXPECT_EQ(control(u"Split"_s)->isEnabled(), canSplit) << position;
    }
    movePosition(0, 1);
    press(u"Split"_s);
    ASSERT_EQ(screen->portions().size(), 2);
    // Both portions meet at 1 and the second keeps the old end, so no sound is lost or doubled.
    EXPECT_EQ(portion(0)->end, 1);
    EXPECT_EQ(portion(1)->start, 1);
    EXPECT_EQ(portion(1)->end, memo->duration());

    // One without sound is left out, and doesn't stand for all of its memo.
    cell(1)->timeSelectionSlider()->leftElement()->adjustTo(3);
    EXPECT_TRUE(cell(1)->isPlayControls());
    press(u"Merge"_s);
    finishWork();
    ASSERT_EQ(list->count(), 2);
    for (const auto &one : list->arrayCopy())
        if (one != memo)
            expectSound(*one, {{440, 1}});
}

TEST_F(AdvancedMergeRecordingsViewControllerTest, MovesEndsToBookmarks) {
    const auto memo = memoOfTone(u"Memo"_s, u"wav"_s, {44100, 1}, 440, 3);
    memo->bookmarks()->addBookmarkAtPosition(1);
    memo->bookmarks()->addBookmarkAtPosition(2);
    show({memo});
    choose(0);
    press(u"Next bookmark"_s);
    EXPECT_EQ(portion(0)->start, 1);
    EXPECT_TRUE(find<KTUIPopupLabelView>()) << "says where that is";
    // The bookmark buttons move the start until this is set to 1; from then on they move the end.
    find<Control>(u"End that goes to bookmarks"_s)->adjustTo(1);
    press(u"Previous bookmark"_s);
    EXPECT_EQ(portion(0)->end, 2);
    // The end went from 3 to 2. The next press takes it to 1, where the start is, and the last one
    // has no effect. The portion is then empty and there is nothing to merge.
    press(u"Previous bookmark"_s);
    press(u"Previous bookmark"_s);
    EXPECT_EQ(portion(0)->end, 1) << "not beyond the start";
    EXPECT_FALSE(control(u"Merge"_s)->isEnabled());
}

TEST_F(AdvancedMergeRecordingsViewControllerTest, EveryWayOutMergesOrDoesnt) {
    const auto memo = memoOfTone(u"Memo"_s, u"wav"_s, {44100, 1}, 440, 1);
    // The loop further down picks Escape and the click by their places 1 and 2, so new ways belong
    // at the end.
    const struct {
        const char *name;
        std::function<void()> leave;
        int added;
    } ways[] = {
        {"Cancel", [&] { press(u"Cancel"_s); }, 0},
        {"Escape", [&] { QTest::keyClick(hands.window->focusWidget(), Qt::Key_Escape); }, 0},
        {"a click beside it", [&] { screen->navigationController()->presentation()->endByUser(); }, 0},
        {"Merge", [&] { press(u"Merge"_s); }, 1},
    };
    for (const auto &way : ways) {
        SCOPED_TRACE(way.name);
        // Counted anew for each way, as merging adds a memo to the list that the next would find.
        const qint64 before = list->count();
        show({memo});
        way.leave();
        settle();
        EXPECT_EQ(root->presentedViewController(), nullptr);
        finishWork();
        EXPECT_EQ(list->count(), before + way.added);
    }

    // What was put together isn't thrown away by mistake.
    const std::function<void()> changes[] = {
        [&] { press(u"Duplicate"_s); },
        [&] { cell(0)->timeSelectionSlider()->leftElement()->adjustTo(0.5); },
        [&] {
            screen->commitEditing(screen->tableView(), EditingStyle::Delete, {0, 0});
        },
    };
    for (const auto &change : changes)
        for (const int way : {1, 2}) {
            SCOPED_TRACE(ways[way].name);
            // Shows the memo twice, so that one portion is left after the deletion.
            show({memo, memo});
            choose(0);
            change();
            settle();
            // Taken after the change, to show that staying on the screen keeps the change too.
            const auto portions = screen->portions();
            ways[way].leave();
            settle();
            // This answers the question that leaving has brought up, and the screen stays. Leaving
            // again brings the question back, and Discard then closes it.
            press(u"Cancel"_s);
            EXPECT_EQ(screen->portions(), portions);
            EXPECT_NE(root->presentedViewController(), nullptr);
            ways[way].leave();
            settle();
            press(u"Discard"_s);
            EXPECT_EQ(root->presentedViewController(), nullptr);
        }
}

TEST_F(AdvancedMergeRecordingsViewControllerTest, AddsMemosFromTheList) {
    const auto memo = memoOfTone(u"Memo"_s, u"wav"_s, {44100, 1}, 440, 1),
               other = memoOfTone(u"Other"_s, u"wav"_s, {44100, 1}, 880, 1);
    newMemo(u"Without sound"_s);
    show({memo});
    // With a single portion, row 1 is the one below it, which opens the choice of further memos.
    choose(1);
    settle();
    const auto around = std::dynamic_pointer_cast<NavigationController>(
        screen->navigationController()->presentedViewController());
    ASSERT_TRUE(around);
    const auto selector = std::dynamic_pointer_cast<KTUIValueSelectorController>(around->topViewController());
    // Memo and Other are offered; the one without sound isn't.
    ASSERT_EQ(selector->values().size(), 2);
    // The row is looked up by the memo, so the test doesn't depend on how the choice is sorted.
    selector->didSelectRow(selector->tableView(), {0, int(selector->values().indexOf(variantOf(other)))});
    settle();
    ASSERT_EQ(screen->portions().size(), 2);
    EXPECT_EQ(portion(1)->recording, other);
    EXPECT_EQ(screen->navigationController()->presentedViewController(), nullptr);
}

TEST_F(AdvancedMergeRecordingsViewControllerTest, AFullDiskLeavesAllAsItWas) {
    const auto first = memoOfTone(u"First"_s, u"wav"_s, {44100, 1}, 440, 1),
               second = memoOfTone(u"Second"_s, u"m4a"_s, {44100, 1}, 880, 1);
    const QStringList before = files();
    // The numbers let the writing fail at different points, early and late in the merge. After
    // each the list, the names of the files and the number of alerts must be the same.
    for (const int n : {1, 3, 6, 10}) {
        const FailingFileWrites full(n);
        show({first, second});
        press(u"Merge"_s);
        finishWork();
        EXPECT_EQ(list->count(), 2) << n;
        EXPECT_EQ(files(), before) << n;
        EXPECT_EQ(alerts.size(), 1) << n;
        // Emptied so that the next pass again expects exactly one.
        alerts.clear();
    }
    // Equal file names don't prove equal contents, so both originals are listened to.
    expectSound(*first, {{440, 1}});
    expectSound(*second, {{880, 1}});
}
