// Labels: threads
#include "Sonvera/MemoDetail/DetailViewController.h"
#include "SonveraShared/Audio/RecordingQuality.h"
#include "Tests/Sonvera/ScreenTest.h"
#include "Tests/Support/Announcements.h"

#include "InHouseLibrary/Foundation/Application/KTUIRemoteControlManager.h"
#include "InHouseLibrary/Interface/Settings/KTUISettingsViewController.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/SegmentedControl.h"
#include "Platform/Interface/Slider.h"
#include "Platform/Interface/Switch.h"
#include "Platform/Interface/TableView.h"
#include "Platform/Interface/TextScale.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Sonvera/Editing/Conversion.h"
#include "Sonvera/Editing/RefactorRecordingViewController.h"
#include "Sonvera/MemoDetail/DetailCells.h"
#include "Sonvera/MemoDetail/TitleAndTagsSheets.h"
#include "Sonvera/Recording/TakeStarter.h"
#include "SonveraShared/Model/UserActivityManager.h"
#include "SonveraShared/Settings/TitleFormat.h"
#include "Tests/Support/FailingFileWrites.h"

#include <QLabel>
#include <QScrollBar>

using Mode = RecordingAudioManager::Mode;

namespace {

// Shows a DetailViewController in the test window, with a session on the coordinator of
// ScreenTest. Tests press its controls, set frequency for what the microphone hears, and let time
// go with advance() or settle(). Settings are shared, so a test that changes more than the
// constructor resets has to put it back.
class DetailViewControllerTest : public ScreenTest {
protected:
    DetailViewControllerTest() {
        // With these, a take starts as soon as Record is pressed, and the screen asks where it
        // goes if it is not plainly at the end.
        UserDefaults::setDefaultRecordingControllerType(TakeStarter::AtOnce);
        UserDefaults::setAlwaysInsertAudio(false);
        UserDefaults::setAlwaysOverwriteAudio(false);
        hands.window->setRootViewController(make<NavigationController>(detail));
        settle();
    }
    ~DetailViewControllerTest() override {
        // The screen leaves the window before the remaining work is done and the members are
        // destroyed.
        hands.window->setRootViewController(nullptr);
        finishWork();
    }

    QString title() const { return detail->navigationItem()->title(); }
    /// Makes a memo and opens it for recording.
    Recording::Pointer openNewMemo(const QString &title = u"New"_s) {
        // Has to be stored first, since the session takes the title from the settings when it
        // begins the memo.
        UserDefaults::setDefaultRecordingTitle(title);
        const auto memo = session->beginNew();
        // After this a test may call toggleRecording() without waiting.
        wait([&] { return coordinator->isReadyToStart(); });
        return memo;
    }
    /// A memo of `seconds` of a tone of 300 Hz, shown with its details.
    Recording::Pointer showMemo(double seconds) {
        const auto memo = openNewMemo();
        // Stays at 300 afterwards. Whoever adds a take sets another frequency first, so that the
        // two can be told apart in the result.
        frequency = 300;
        detail->toggleRecording();
        advance(seconds);
        finish();
        return memo;
    }
    // Ends the take and waits until its file is converted. The memo may be gone by then, because
    // an untouched one is removed, and no memo counts as done.
    void finish() {
        detail->finishRecording();
        finishWork();
        wait([&] { return !detail->recording() || !detail->recording()->convertionProgress(); });
        finishWork();
    }
    /// The title and message of the alert on top.
    QStringList alert() const {
        // Null if something else is on top, which gives an empty list, the sign for no alert.
        const auto alert = std::dynamic_pointer_cast<AlertController>(hands.window->topViewController());
        QStringList texts;
        if (alert)
            texts << alert->title() << alert->message();
        // An alert without a title or message yields only the text that it has.
        texts.removeAll(QString());
        return texts;
    }
    /// Lets time go until it holds.
    static bool settleUntil(const std::function<bool()> &condition) {
        // Gives up after 3000 rounds of 0.02 seconds, which is 60 seconds in settle() alone. The
        // condition is asked once more at the end, so the result is that of the last moment.
        for (int i = 0; i < 3000 && !condition(); ++i) {
            settle(0.02);
            MainLoop::shared().runUntil(condition, 0.02);
        }
        return condition();
    }
    // Goes by what the user reads, so "Waiting" and "Paused" both count as not taking.
    bool isTaking() const { return title() == "Recording"; }
    // A frequency of 0 is silence, and 440 is a tone loud enough to start a take by sound.
    void quiet(bool isQuiet) { frequency = isQuiet ? 0 : 440; }

    // Stands before detail, which is built from it.
    const RecordingSession::Pointer session = make<RecordingSession>(coordinator);
    // Not const, because a test with another text scale builds the screen anew.
    std::shared_ptr<DetailViewController> detail = make<DetailViewController>(session);
};

TEST_F(DetailViewControllerTest, RecordsAMemo) {
    UserDefaults::setDefaultRecordingQuality(1);
    UserDefaults::setDefaultRecordingStereo(true);
    UserDefaults::setDefaultRecordingReminderDescription(u"3600"_s);
    const auto memo = openNewMemo();
    // The memo took its settings when it was begun. Changed back now, they must not reach it any
    // more, which the checks below show.
    UserDefaults::setDefaultRecordingStereo(false);
    UserDefaults::setDefaultRecordingReminderDescription({});
    EXPECT_EQ(memo->sampleRate(), 16000);
    EXPECT_EQ(memo->numberOfChannels(), 2);
    EXPECT_TRUE(memo->reminderDate());
    EXPECT_EQ(title(), "New memo");
    EXPECT_TRUE(detail->isEditing());

    detail->toggleRecording();
    EXPECT_TRUE(detail->isRecordingOrWaitingForActivation());
    EXPECT_EQ(title(), "Recording");
    EXPECT_TRUE(detail->navigationItem()->isRed());
    advance(2);
    detail->toggleRecording();
    EXPECT_EQ(title(), "Paused");
    EXPECT_FALSE(detail->navigationItem()->isRed());
    detail->toggleRecording();
    advance(2);
    press("Done");
    finishWork();
    EXPECT_EQ(title(), "Memo");
    EXPECT_FALSE(detail->isEditing());
    EXPECT_EQ(detail->recording(), memo);
    // Two takes of 2 seconds with a pause between them make one sound of 4 seconds, without a gap.
    expectSound(*memo, {{440, 4}});
    EXPECT_TRUE(list->containsObject(variantOf(memo)));
    EXPECT_EQ(alert(), QStringList());
    // The former memo's title may change just before the next one comes.
    memo->setTitle(u"Former"_s);
    openNewMemo(u"Next"_s);
    settle();
    EXPECT_TRUE(control("Next"));
    EXPECT_FALSE(control("Former"));
}

// A click meant for Record may land on the gain once the controls have changed places.
TEST_F(DetailViewControllerTest, RecordPressedOnceTooOftenLeavesTheGain) {
    hands.window->resize(360, 680);
    openNewMemo();
    detail->toggleRecording();
    settle();
    auto *gain = find<Slider>(u"Gain"_s);
    ASSERT_TRUE(gain);
    // Drags from the given point to the right end and tells whether the gain has changed.
    const auto drag = [&](const QPoint &from) {
        const double before = gain->value();
        QTest::mousePress(gain, Qt::LeftButton, {}, from);
        QTest::mouseMove(gain, {gain->width() - 20, from.y()});
        QTest::mouseRelease(gain, Qt::LeftButton, {}, {gain->width() - 20, from.y()});
        return gain->value() != before;
    };
    // A press beside the thumb must not move it, even if the mouse is then dragged; only a drag
    // that begins on the thumb does.
    EXPECT_FALSE(drag({gain->width() / 5, gain->height() / 2}));
    EXPECT_TRUE(drag(gain->currentThumbRect().center().toPoint()));
    finish();
}

TEST_F(DetailViewControllerTest, ALevelThatTheSystemGivesAMicrophoneDuringATakeIsItsGain) {
    hands.window->resize(360, 680);
    // turnedTo is the level that the system sets during the take, and next is the gain that the
    // slider shows and the following take uses. Muting is not taken over, so the gain stays at
    // 0.4, and without a gain of one's own the level remains 0.5.
    const struct {
        const char *name;
        bool hasGain;
        float turnedTo, next;
    } cases[] = {
        {"turned up", true, 0.8f, 0.8f},
        {"muted", true, 0, 0.4f},
        {"gain never moved", false, 0.8f, 0.5f},
    };
    const auto shown = [&] { return find<Slider>(u"Gain"_s)->value(); };
    const auto level = [&] { return *devices->inputGain(u"mic"_s); };
    for (const auto &[name, hasGain, turnedTo, next] : cases) {
        SCOPED_TRACE(name);
        // The gain left by the case before would otherwise count for this one.
        UserDefaults::setInputGains({});
        openNewMemo();
        settle();
        // One step down takes the gain from 0.5 to 0.4, and from then on the microphone has a gain
        // of its own.
        if (hasGain)
            QTest::keyClick(find<Slider>(u"Gain"_s), Qt::Key_PageDown);
        detail->toggleRecording();
        advance(1);
        EXPECT_FLOAT_EQ(level(), hasGain ? 0.4f : 0.5f);
        devices->setInputGain(u"mic"_s, turnedTo, nullptr);
        detail->toggleRecording();
        settle();
        EXPECT_NEAR(shown(), next, 0.001);
        // Between takes the microphone has its former level again, whatever was set while
        // recording.
        EXPECT_FLOAT_EQ(level(), 0.5f);
        finish();
        settle(2);

        openNewMemo();
        settle();
        EXPECT_NEAR(shown(), next, 0.001);
        detail->toggleRecording();
        advance(1);
        // The gain reaches the microphone only when a take runs, so this is asked after
        // toggleRecording().
        EXPECT_FLOAT_EQ(level(), next);
        // Only a gain that the user has moved is stored; a change by the system alone stores none.
        EXPECT_EQ(UserDefaults::inputGains().contains(u"mic"_s), hasGain);
        finish();
    }
    UserDefaults::setInputGains({});
}

TEST_F(DetailViewControllerTest, DonePressedOnceTooOftenEndsNoRecording) {
    hands.window->resize(390, 844);
    openNewMemo();
    detail->toggleRecording();
    advance(1);
    // Any sheet will do. What matters is that it has just gone when Done is pressed.
    const auto bookmarks = make<NavigationController>(make<ViewController>());
    detail->present(bookmarks);
    settle();
    bookmarks->dismiss();
    settle();
    // So soon after the sheet has closed, the press counts as one too many on the sheet's own
    // button and must not end the take. After settle() the same press does.
    press("Done");
    EXPECT_TRUE(isTaking());
    settle();
    press("Done");
    EXPECT_FALSE(detail->isEditing());
    finishWork();
}

TEST_F(DetailViewControllerTest, LargeTextsPushNoControlOut) {
    Theme::setTextScale(2);
    // Built again after the scale is set, so that the whole screen is made with the large texts.
    detail = make<DetailViewController>(session);
    hands.window->setRootViewController(make<NavigationController>(detail));
    // From a wide window down to a small phone, since the controls have to find room in each.
    for (const QSize &size :
        {QSize(1200, 800), QSize(820, 800), QSize(620, 600), QSize(390, 844), QSize(360, 600)}) {
        hands.window->resize(size);
        const auto memo = openNewMemo();
        settle();
        for (const QString &name :
            {u"Start"_s, u"Gain"_s, u"Quality, "_s + textForSampleRate(memo->sampleRate())})
            EXPECT_NE(control(name), nullptr) << size.width() << ' ' << qPrintable(name);
    }
    // The scale is global, so the tests that follow need it back.
    Theme::setTextScale(1);
}

TEST_F(DetailViewControllerTest, LargeTextsLeaveATagReadable) {
    Theme::setTextScale(2);
    TagsCell cell;
    cell.setText(u"Tags"_s);
    cell.setTags({u"interview"_s});
    cell.resize(300, Theme::rowHeight());
    const QImage image = cell.grab().toImage();
    // The tag has a ground, while a mere number of tags has none.
    const QRgb ground = Theme::color(Theme::Color::Tint).rgb();
    // Counts only pixels of exactly the tint, so blended edges are left out. More than 1000 of
    // them can't come from a few stray pixels.
    int count = 0;
    for (int x = 0; x < image.width(); ++x)
        for (int y = 0; y < image.height(); ++y)
            count += image.pixel(x, y) == ground;
    EXPECT_GT(count, 1000);
    Theme::setTextScale(1);
}

TEST_F(DetailViewControllerTest, ANarrowToolbarCutsNoTitle) {
    showMemo(1);
    // What half of a small screen leaves beside the list.
    hands.window->resize(240, 700);
    settle();
    // Without items the loop below would check nothing and pass.
    ASSERT_FALSE(detail->navigationItem()->toolbarItems().isEmpty());
    // An item narrower than its size hint would have to cut its title.
    for (const auto &item : detail->navigationItem()->toolbarItems())
        EXPECT_GE(item->view()->width(), item->view()->sizeHint().width()) << qPrintable(item->title());
}

TEST_F(DetailViewControllerTest, AToolbarWithSmallTitlesComesToRest) {
    // Counts the requests for a new layout. It returns false, so the toolbar still gets each event
    // and behaves as usual.
    struct Layouts : QObject {
        int count = 0;
        bool eventFilter(QObject *, QEvent *event) override {
            count += event->type() == QEvent::LayoutRequest;
            return false;
        }
    } layouts;
    Theme::setTextScale(2);
    showMemo(1);
    hands.window->resize(240, 700);
    settle();
    // Installed only after settle(), on the widget that holds the items, so the layouts caused by
    // resizing are not counted.
    detail->navigationItem()->toolbarItems().first()->view()->parentWidget()->installEventFilter(&layouts);
    // A layout that sets itself off again would post a new request in these rounds.
    for (int i = 0; i < 5; ++i)
        QCoreApplication::processEvents();
    EXPECT_EQ(layouts.count, 0);
    Theme::setTextScale(1);
}

TEST_F(DetailViewControllerTest, ATitleHasTheLinesThatItNeeds) {
    showMemo(5)->setTitle(u"A title of many words"_s);
    settle();
    const auto *shown =
        dynamic_cast<TitleCell *>(detail->view()->findChild<TableView *>()->cellForRow({0, 0}));
    ASSERT_TRUE(shown);
    // Its row is as high as a cell says that stands in no list yet.
    TitleCell measured;
    // Text and accessory have to be the same as in the shown cell, as both decide how much room a
    // line has.
    measured.setText(shown->text());
    measured.setAccessory(TableViewCell::Accessory::Disclosure);
    // Tries each width from 100 to 399, because the two could differ just where a word moves to
    // the next line.
    for (int width = 100; width < 400; ++width)
        ASSERT_EQ(measured.heightForWidth(width), shown->heightForWidth(width)) << width;
}

TEST_F(DetailViewControllerTest, AnotherMemoIsReadFromItsTitleOn) {
    showMemo(5);
    const auto *rows = detail->view()->findChild<TableView *>();
    const auto other = newMemo();
    // Low enough to scroll.
    detail->view()->window()->resize(390, 500);
    settle();
    rows->verticalScrollBar()->setValue(rows->verticalScrollBar()->maximum());
    // If the list didn't scroll, the 0 at the end would prove nothing.
    ASSERT_GT(rows->verticalScrollBar()->value(), 0);
    detail->setRecording(other);
    settle();
    EXPECT_EQ(rows->verticalScrollBar()->value(), 0);
}

TEST_F(DetailViewControllerTest, AsksWhereATakeGoes) {
    // Stand for lengths that are known only after the recording: Take for what was recorded, Rest
    // for what overwriting left of the old sound. They are negative, so no real length can be
    // mistaken for them.
    constexpr double Take = -1, Rest = -2;
    // The settings decide unasked, and inserting comes before overwriting if both are on.
    // Overwriting from 0 would replace the whole memo, so that is asked all the same. A position
    // of 4 means the end, where a take is simply appended.
    const struct {
        const char *name;
        double position;
        bool inserts, overwrites;
        /// None where nothing is asked.
        QString answer;
        QList<Stretch> sound;
    } cases[] = {
        {"inserts", 2, false, false, "Insert at 0:02", {{300, 2}, {500, Take}, {300, 2}}},
        {"overwrites", 2, false, false, "Overwrite from 0:02", {{300, 2}, {500, Take}, {300, Rest}}},
        {"appends", 2, false, false, "Append at the end", {{300, 4}, {500, Take}}},
        {"does nothing", 2, false, false, "Cancel", {{300, 4}}},
        {"always inserts", 2, true, false, {}, {{300, 2}, {500, Take}, {300, 2}}},
        {"always overwrites", 2, false, true, {}, {{300, 2}, {500, Take}, {300, Rest}}},
        {"rather inserts", 2, true, true, {}, {{300, 2}, {500, Take}, {300, 2}}},
        {"never overwrites all of it unasked", 0, false, true, "Append at the end", {{300, 4}, {500, Take}}},
        {"appends at the end", 4, true, true, {}, {{300, 4}, {500, Take}}},
    };
    // Copies each case instead of binding a reference, because sound is filled in below.
    for (auto [name, position, inserts, overwrites, answer, sound] : cases) {
        SCOPED_TRACE(name);
        // Off while showMemo() records the memo itself; the settings of the case are set only
        // after that.
        UserDefaults::setAlwaysInsertAudio(false);
        UserDefaults::setAlwaysOverwriteAudio(false);
        const auto memo = showMemo(4);
        const double before = memo->duration();
        ASSERT_TRUE(wait([&] { return coordinator->isReadyToStart(); }));
        UserDefaults::setAlwaysInsertAudio(inserts);
        UserDefaults::setAlwaysOverwriteAudio(overwrites);
        // The memo is only about 4 seconds long, so its true duration is used for the end. A
        // position just before it would not be appended unasked.
        coordinator->setPosition(position == 4 ? before : position);
        frequency = 500;
        detail->toggleRecording();
        EXPECT_EQ(alert().isEmpty(), answer.isEmpty());
        if (!answer.isEmpty()) {
            EXPECT_FALSE(detail->isEditing()) << "the details stay behind the question";
            settle();
            press(answer);
        }
        double taken = 0;
        if (answer != "Cancel") {
            ASSERT_TRUE(settleUntil([&] { return isTaking(); }));
            // Records twice 0.7 seconds with a pause between them. The second part must go on
            // where the first ended, without another question.
            for (const bool isLast : {false, true}) {
                advance(0.7);
                detail->toggleRecording();
                if (isLast)
                    break;
                detail->toggleRecording();
                EXPECT_EQ(alert(), QStringList()) << "after a pause it goes on there";
                ASSERT_TRUE(settleUntil([&] { return isTaking(); }));
            }
            // The length is the position reached less the place where the take began. Inserted at
            // 2 and ending at 3.4 that is 1.4, and an appended one is measured from the former
            // end.
            taken =
                coordinator->position() - (answer.startsWith("Append") || position == 4 ? before : position);
            EXPECT_GT(taken, 0.5);
        }
        finish();
        EXPECT_FALSE(memo->containsSourceFileDescriptions()) << "all takes are in one file";
        // Puts the measured lengths in. With 4 seconds before, a position of 2 and 1.4 taken, Rest
        // becomes 4 - 2 - 1.4 = 0.6.
        for (Stretch &stretch : sound)
            stretch.seconds = stretch.seconds == Take   ? taken
                              : stretch.seconds == Rest ? before - position - taken
                                                        : stretch.seconds;
        expectSound(*memo, sound);
    }
}

// Two takes, each ended with Done, go in one behind the other, and the second is placed without
// setting the position again.
TEST_F(DetailViewControllerTest, ReplacesNothingUnaskedAfterDone) {
    const auto memo = showMemo(4);
    ASSERT_TRUE(wait([&] { return coordinator->isReadyToStart(); }));
    UserDefaults::setAlwaysInsertAudio(true);
    coordinator->setPosition(2);
    QList<Stretch> sound{{300, 2}};
    double end = 2;
    for (const double tone : {500., 700.}) {
        frequency = tone;
        detail->toggleRecording();
        ASSERT_TRUE(settleUntil([&] { return isTaking(); }));
        advance(1);
        finish();
        ASSERT_TRUE(wait([&] { return coordinator->isReadyToStart(); }));
        // exchange() returns the former end and stores the new one, so the difference is the
        // length of this take: if it ends at 3 after starting at 2, it is 1 and the next counts
        // from 3.
        sound.append({tone, coordinator->position() - std::exchange(end, coordinator->position())});
    }
    sound.append({300, 2});
    expectSound(*memo, sound);
    // With the setting off, the earlier insertions give no leave for this take, so the question
    // has to come.
    UserDefaults::setAlwaysInsertAudio(false);
    detail->toggleRecording();
    ASSERT_FALSE(alert().isEmpty());
    settle();
    press(u"Cancel"_s);
}

TEST_F(DetailViewControllerTest, StillInsertsAfterAnotherTakeWasCalledOff) {
    const auto memo = showMemo(4);
    ASSERT_TRUE(wait([&] { return coordinator->isReadyToStart(); }));
    coordinator->setPosition(2);
    frequency = 500;
    detail->toggleRecording();
    settle();
    press(u"Insert at 0:02"_s);
    ASSERT_TRUE(settleUntil([&] { return isTaking(); }));
    advance(1);
    detail->toggleRecording();
    // The end of the paused insertion, where it is to go on later.
    const double end = coordinator->position();
    // A second take is begun at the end of the memo by timer and called off while it counts down.
    // It records nothing, and must not make the screen forget the insertion.
    UserDefaults::setDefaultRecordingControllerType(TakeStarter::ByTimer);
    coordinator->setPosition(coordinator->duration());
    detail->toggleRecording();
    EXPECT_EQ(session->starter()->state(), TakeStarter::State::CountsDown);
    detail->toggleRecording();
    UserDefaults::setDefaultRecordingControllerType(TakeStarter::AtOnce);
    // As a bookmark does.
    coordinator->setPosition(end);
    // Back at the end of the paused take, this goes on inserting without a question; overwriting
    // or appending would give another sound.
    detail->toggleRecording();
    ASSERT_TRUE(settleUntil([&] { return isTaking(); }));
    advance(1);
    detail->toggleRecording();
    // Both parts together, as the insertion began at 2.
    const double taken = coordinator->position() - 2;
    finish();
    expectSound(*memo, {{300, 2}, {500, taken}, {300, 2}});
}

TEST_F(DetailViewControllerTest, GoesOnAfterACallWhereItWas) {
    const auto memo = showMemo(4);
    ASSERT_TRUE(wait([&] { return coordinator->isReadyToStart(); }));
    UserDefaults::setAlwaysOverwriteAudio(true);
    coordinator->setPosition(2);
    frequency = 500;
    detail->toggleRecording();
    ASSERT_TRUE(settleUntil([&] { return isTaking(); }));
    advance(0.7);
    // Stops the take as a call would, without the user pressing anything.
    devices->interrupt();
    settle(0.1);
    ASSERT_FALSE(isTaking());
    // Moves the position away during the interruption. The take must still go on where it stopped,
    // at about 2.7, and not at 0.5.
    coordinator->setPosition(0.5);
    devices->endInterruption(true);
    ASSERT_TRUE(settleUntil([&] { return isTaking(); }));
    advance(0.7);
    detail->toggleRecording();
    // With about 1.4 seconds taken in two parts, 2 - 1.4 = 0.6 seconds of the old sound are left
    // behind it.
    const double taken = coordinator->position() - 2;
    finish();
    expectSound(*memo, {{300, 2}, {500, taken}, {300, 2 - taken}});
}

TEST_F(DetailViewControllerTest, StartsAndPausesBySound) {
    UserDefaults::setDefaultRecordingControllerType(TakeStarter::BySound);
    UserDefaults::setDefaultSoundActivationLevel(0.3f);
    UserDefaults::setDefaultSoundActivationDecay(1);
    // With 0 all sounds go into one memo, and with -1 each sound gets its own.
    for (const double split : {0., -1.}) {
        SCOPED_TRACE(split);
        UserDefaults::setAutoSplitRecordingTime(split);
        quiet(true);
        const auto memo = openNewMemo(u"Birds"_s);
        detail->toggleRecording();
        advance(2);
        EXPECT_EQ(title(), "Waiting");
        EXPECT_TRUE(detail->isRecordingOrWaitingForActivation());
        // While it waits for a sound, the screen counts as active but the coordinator is not
        // recording.
        EXPECT_FALSE(coordinator->isRunning());
        for (int sound = 0; sound < 2; ++sound) {
            quiet(false);
            ASSERT_TRUE(settleUntil([&] { return isTaking(); }));
            advance(3);
            EXPECT_EQ(title(), "Recording");
            quiet(true);
            ASSERT_TRUE(settleUntil([&] { return !isTaking(); }));
            EXPECT_FALSE(coordinator->isRunning());
            EXPECT_EQ(title(), "Waiting") << "for the next sound";
            advance(1);
            // Moved away from the end while it waits. This must not cost any sound: the lengths
            // below still count both in full.
            coordinator->setPosition(1);
        }
        // With a memo for each sound, the screen has gone on to the second by now.
        EXPECT_EQ(detail->recording() == memo, split == 0);
        EXPECT_EQ(detail->recording()->title(), split == 0 ? "Birds" : "Birds 2");
        // With the half second before each sound, and the one after it.
        const double length = split == 0 ? 10 : 5;
        // Each sound gives about 5 seconds, so a memo with both has 10 and two separate ones have
        // 5 each.
        EXPECT_NEAR(detail->recording()->duration(), length, 1);
        EXPECT_NEAR(memo->duration(), length, 1);
        // A song may begin too softly.
        detail->toggleRecording();
        ASSERT_TRUE(settleUntil([&] { return isTaking(); }));
        // Pressing Record while it waits starts at once. Five seconds of silence are longer than
        // the decay, but they don't pause the take until it has heard a sound.
        advance(5);
        EXPECT_TRUE(isTaking());
        EXPECT_EQ(detail->recording()->title(), split == 0 ? "Birds" : "Birds 3");
        quiet(false);
        advance(1);
        quiet(true);
        ASSERT_TRUE(settleUntil([&] { return title() == "Waiting"; }));
        finish();
    }
    UserDefaults::setAutoSplitRecordingTime(0);
}

TEST_F(DetailViewControllerTest, GivesEachSoundAMemoOfItsOwnWithAllOfIt) {
    UserDefaults::setDefaultRecordingControllerType(TakeStarter::BySound);
    UserDefaults::setDefaultSoundActivationLevel(0.3f);
    UserDefaults::setDefaultSoundActivationDecay(1);
    UserDefaults::setAutoSplitRecordingTime(-1);
    // Seconds of audible sound in a memo: renders its parts as one and counts the samples above
    // 0.01, so silence around the sound adds nothing. With one channel at 16000 samples a second,
    // 32000 loud samples make 2 seconds. A memo without an asset gives 0.
    const auto soundOf = [](const Recording &memo) {
        const auto asset = AudioFileConverter::assetMergingFiles(memo.soundParts(), false, false, nullptr);
        if (!asset)
            return 0.;
        RenderGraph graph(asset->tracks, asset->format());
        const AudioBuffer sound = readAll(graph);
        const auto isHeard = [](float sample) { return std::abs(sample) > 0.01; };
        return double(std::count_if(sound.samples(), sound.samples(sound.frames()), isHeard)) /
               sound.format().channels / sound.format().sampleRate;
    };
    // Memos made earlier today count too, so the expected numbers start from the count as it
    // stands.
    const int today = int(UserDefaults::createdRecordingsDailyCount());
    const auto answer = [&](int number) { return u"Answer %1"_s.arg(today + number); };
    // The third memo of each case is renamed by hand. Its number is used up all the same, so the
    // fourth is 4 and not 3.
    const struct {
        QString format;
        QStringList titles;
    } cases[] = {
        {u"Answer $N"_s, {answer(0), answer(1), u"Crow"_s, answer(3), answer(4)}},
        {u"Frogs"_s, {u"Frogs 1"_s, u"Frogs 2"_s, u"Toad"_s, u"Frogs 4"_s, u"Frogs 5"_s}},
    };
    for (const auto &[format, titles] : cases) {
        SCOPED_TRACE(qPrintable(format));
        quiet(true);
        QList<Recording::Pointer> memos{openNewMemo(format)};
        QList<double> lengths;
        detail->toggleRecording();
        for (int sound = 0; sound < titles.size(); ++sound) {
            ASSERT_TRUE(settleUntil([&] { return title() == "Waiting"; }));
            // Whoever waits for a sound has time, and the next memo is ready.
            finishWork();
            // Measures the sound itself, from where it starts to where it ends, for comparison
            // with what the memo holds. A beginning cut off while the take starts would show.
            const double begin = MainLoop::shared().uptime();
            quiet(false);
            ASSERT_TRUE(settleUntil([&] { return isTaking(); }));
            // The first sound goes into the memo that was opened above; each later one brings its
            // own.
            if (sound > 0)
                memos << detail->recording();
            advance(2);
            quiet(true);
            lengths << MainLoop::shared().uptime() - begin;
            ASSERT_TRUE(settleUntil([&] { return !isTaking(); }));
            // Renames and tags the third memo while it is on the screen, then stops the waiting
            // and takes it up again. None of that may pass on to the next memo.
            if (sound == 2) {
                memos.last()->setTitle(titles[sound]);
                memos.last()->setTags(u"\"loud\""_s);
                session->starter()->stop();
                EXPECT_EQ(title(), "Paused");
                detail->toggleRecording();
            }
            EXPECT_EQ(detail->recording(), memos.last()) << "until the next sound comes";
        }
        finish();
        for (int sound = 0; sound < titles.size(); ++sound) {
            const auto &memo = memos[sound];
            EXPECT_EQ(memo->title(), titles[sound]);
            EXPECT_EQ(memo->fileName(), titles[sound] + u".wav"_s);
            EXPECT_EQ(memo->tags().isEmpty(), sound != 2);
            // The tolerance is far below the length of a sound, so losing even a tenth of a second
            // at its start fails.
            EXPECT_NEAR(soundOf(*memo), lengths[sound], 0.05);
        }
    }
    UserDefaults::setAutoSplitRecordingTime(0);
}

TEST_F(DetailViewControllerTest, TitlesEachSoundWithItsTime) {
    giveEachSoundAMemo();
    quiet(true);
    QList<Recording::Pointer> memos{openNewMemo(u"Call $H-$m"_s)};
    detail->toggleRecording();
    MainLoop::shared().advance(60);
    QStringList times;
    // The second sound comes at second 10, in a later minute than the first at 40, and the third
    // at 25 of the same minute as the second. That gives one new title and one that is already
    // taken.
    for (const int secondOfMinute : {40, 10, 25}) {
        do
            MainLoop::shared().advance(1);
        while (int(Date::now().secondsSince2001()) % 60 != secondOfMinute);
        // Lets the next memo be prepared while it waits. A title made at that time would be too
        // early if it were kept.
        finishWork();
        quiet(false);
        ASSERT_TRUE(settleUntil([&] { return isTaking(); }));
        if (!times.isEmpty())
            memos << detail->recording();
        // What the title format gives at the moment the sound begins, which is what the memo has
        // to be called.
        times << defaultTitle();
        // The date, too, is that of the sound and not of the preparation.
        EXPECT_NEAR(memos.last()->date()->secondsSinceNow(), 0, 1);
        advance(2);
        quiet(true);
        ASSERT_TRUE(settleUntil([&] { return !isTaking(); }));
    }
    finish();
    EXPECT_NE(times[0], times[1]);
    // Two titles of the same minute would be alike, so the later one gets a number.
    times[2] += u" 2"_s;
    for (int sound = 0; sound < 3; ++sound) {
        EXPECT_EQ(memos[sound]->title(), times[sound]);
        EXPECT_EQ(memos[sound]->fileName(), times[sound] + u".wav"_s);
    }
    UserDefaults::setAutoSplitRecordingTime(0);
}

TEST_F(DetailViewControllerTest, PausesInSilenceOnlyWhatSoundHasBegun) {
    quiet(true);
    openNewMemo();
    detail->toggleRecording();
    ASSERT_TRUE(isTaking());
    // Only the setting changes, after the take was begun by hand. Ten seconds of silence would
    // pause a take begun by sound, but not this one.
    UserDefaults::setDefaultRecordingControllerType(TakeStarter::BySound);
    advance(10);
    EXPECT_TRUE(isTaking());
    finish();
}

TEST_F(DetailViewControllerTest, BeginsTheNextMemoBySoundOnlyIfTheSettingsSaySo) {
    using enum TakeStarter::Mode;
    quiet(true);
    // Ends the memo on the screen, opens a new one and returns its Start control, so each call
    // shows what the former choice has left behind.
    const auto next = [&] {
        finish();
        openNewMemo();
        settle();
        return find<SegmentedControl>(u"Start"_s);
    };
    // First the way chosen for one memo, then the way that the next one offers. By sound holds for
    // one memo only, while the timer and at once are kept.
    for (const auto &[chosen, then] :
        {std::pair(BySound, AtOnce), std::pair(ByTimer, ByTimer), std::pair(AtOnce, AtOnce)}) {
        next()->adjustTo(chosen);
        detail->toggleRecording();
        settle();
        EXPECT_EQ(title(), chosen == AtOnce ? "Recording" : "Waiting");
        EXPECT_EQ(next()->selectedIndex(), then);
    }
    // Who has pressed Record chooses while it records.
    UserDefaults::setAutoSplitRecordingTime(-1);
    const auto memo = detail->recording();
    detail->toggleRecording();
    find<SegmentedControl>(u"Start"_s)->adjustTo(BySound);
    // Silence makes the take wait although it was begun by hand, because by sound was chosen
    // during it. The sound that follows soon stays in the same memo.
    for (const bool isLoud : {false, true, false}) {
        quiet(!isLoud);
        EXPECT_TRUE(settleUntil([&] { return title() == (isLoud ? "Recording" : "Waiting"); }));
        EXPECT_EQ(detail->recording(), memo);
    }
    // What comes sooner belongs to the memo before.
    settle();
    quiet(false);
    // After a longer wait the sound gets a memo of its own, as the split of -1 demands.
    EXPECT_TRUE(settleUntil([&] { return title() == "Recording" && detail->recording() != memo; }));
    finish();
    UserDefaults::setAutoSplitRecordingTime(0);
}

TEST_F(DetailViewControllerTest, RecordsInTheWayThatIsChosenWhileItWaits) {
    using enum TakeStarter::Mode;
    UserDefaults::setDefaultSoundActivationLevel(0.3f);
    // The way in which it waits at first, and the one that is chosen while it waits.
    for (const auto &[former, chosen] : {std::pair(ByTimer, AtOnce), std::pair(BySound, AtOnce),
             std::pair(BySound, ByTimer), std::pair(ByTimer, BySound)}) {
        // Shows both ways as one number, the former in the tens and the chosen one in the units.
        SCOPED_TRACE(former * 10 + chosen);
        UserDefaults::setDefaultRecordingControllerType(former);
        quiet(true);
        const auto memo = openNewMemo();
        detail->toggleRecording();
        settle();
        ASSERT_EQ(title(), "Waiting");
        find<SegmentedControl>(u"Start"_s)->adjustTo(chosen);
        settle();
        // At once has to begin in this silence without another press, while the other two go on
        // waiting.
        EXPECT_EQ(title(), chosen == AtOnce ? "Recording" : "Waiting");
        // Ends the waiting for a sound; a timer runs out by itself within settleUntil().
        quiet(false);
        ASSERT_TRUE(settleUntil([&] { return isTaking(); }));
        advance(1);
        finish();
        EXPECT_GE(memo->duration(), 1);
    }
}

TEST_F(DetailViewControllerTest, KeepsThePlaceOfAMemoThatPlaysOnForHours) {
    const auto memo = showMemo(75);
    coordinator->setPosition(0);
    coordinator->start();
    ASSERT_TRUE(wait([&] { return coordinator->isRunning(); }));
    // Its file gets another name.
    memo->setTitle(u"Renamed"_s);
    finishWork();
    // Plays past the first minute but not to the end of the 75 seconds, so nothing but the playing
    // itself can have stored the place.
    advance(64);
    finishWork();
    EXPECT_TRUE(coordinator->isRunning());
    // Reads the row from the database and not the memo, because only what is stored survives if
    // the program is killed.
    const auto rows = memo->database()->rows(false);
    const auto row = std::ranges::find(rows, memo->uid(), &RecordingRow::uid);
    ASSERT_NE(row, rows.end());
    // At 64 seconds the stored place is about 60, so it is written from time to time and may lag a
    // little.
    EXPECT_NEAR(row->lastPosition, 60, 2);
    coordinator->pause();
}

TEST_F(DetailViewControllerTest, ComesBackFromAMemoTooFar) {
    // The list's order decides where the next track leads; in this one the second memo follows the
    // first.
    list->setRecordingsSortingType(4);
    const auto first = showMemo(10);
    const auto second = showMemo(10);
    // True once the given memo is loaded and running; a change of track takes a moment.
    const auto play = [&](const Recording::Pointer &memo) {
        return wait([&] { return coordinator->recording() == memo && coordinator->isRunning(); });
    };
    // The second memo starts at its last position, so half a second of playing leaves it at about
    // 5.5.
    second->setLastPosition(5);
    detail->setRecording(first, Mode::PlayingMode);
    coordinator->setPosition(3);
    coordinator->start();
    ASSERT_TRUE(play(first));
    const auto &headset = KTUIRemoteControlManager::sharedManager();
    headset.sendNextTrackCommand();
    ASSERT_TRUE(play(second));
    advance(0.5);
    // Pressed so soon after the change, the command leads back to the first memo, at the place
    // where it was left.
    headset.sendPreviousTrackCommand();
    ASSERT_TRUE(play(first));
    EXPECT_NEAR(coordinator->position(), 3, 0.3);
    EXPECT_NEAR(second->lastPosition(), 5.5, 0.3);
    headset.sendNextTrackCommand();
    ASSERT_TRUE(play(second));
    advance(2);
    // After 2 seconds of playing the same command means the beginning of this memo, so it doesn't
    // change to the first.
    headset.sendPreviousTrackCommand();
    EXPECT_TRUE(play(second));
    EXPECT_LT(coordinator->position(), 1);
    coordinator->pause();
}

TEST_F(DetailViewControllerTest, StartsByTimer) {
    UserDefaults::setDefaultRecordingControllerType(TakeStarter::ByTimer);
    UserDefaults::setDefaultRecordingActivationTimer(5);
    Announcements heard;
    openNewMemo();
    detail->toggleRecording();
    settle(4);
    EXPECT_EQ(title(), "Waiting");
    // A second press calls the countdown off.
    detail->toggleRecording();
    // Together with the 4 seconds before, this is longer than the timer's 5, so a countdown still
    // running would have started the take.
    settle(4);
    EXPECT_FALSE(coordinator->isRunning()) << "cancelled";
    EXPECT_EQ(title(), "New memo");
    detail->toggleRecording();
    // The new countdown begins at 5 again and does not go on from the old one, so it takes a
    // little more than 5 seconds.
    settle(5.2);
    EXPECT_EQ(title(), "Recording");
    EXPECT_TRUE(coordinator->isRunning());
    // Each call of take() brings what was announced since the last one. Calling off the countdown
    // is heard as the return to "New memo".
    EXPECT_EQ(heard.take(), QStringList({"Waiting", "New memo", "Waiting", "Recording"}));
    advance(2);
    detail->toggleRecording();
    EXPECT_EQ(heard.take(), QStringList{"Paused, 0:02"});
    const auto memo = detail->recording();
    finish();
    // Only the first announcement is checked here, as others may follow it.
    EXPECT_EQ(heard.take().value(0), "Recording ended");
    // An empty screen has nothing to say, while a memo that is opened is announced by its title.
    detail->setRecording(nullptr, RecordingAudioManager::PlayingMode);
    EXPECT_EQ(heard.take(), QStringList());
    detail->setRecording(memo, RecordingAudioManager::PlayingMode);
    EXPECT_EQ(heard.take(), QStringList{memo->title()});
}

// A new memo goes if it is left as it was begun, and one change by the user is enough to keep it.
TEST_F(DetailViewControllerTest, RemovesOnlyMemosThatNobodyMisses) {
    const struct {
        const char *name;
        std::function<void(Recording &)> does;
        bool stays;
    } cases[] = {
        {"nothing", [](Recording &) {}, false},
        {"a title", [](Recording &memo) { memo.setTitle(u"Mine"_s); }, true},
        {"tags", [](Recording &memo) { memo.setTags(u"\"work\""_s); }, true},
        {"a bookmark", [&](Recording &) { coordinator->addBookmarkWithOffset(0); }, true},
        {"a take",
            [&](Recording &) {
                detail->toggleRecording();
                advance(1);
            },
            true},
    };
    for (const auto &[name, does, stays] : cases) {
        SCOPED_TRACE(name);
        const auto memo = openNewMemo();
        does(*memo);
        finish();
        EXPECT_TRUE(
            settleUntil([&, stays = stays] { return list->containsObject(variantOf(memo)) == stays; }));
        // Once its memo is removed, the screen must not hold on to it.
        EXPECT_EQ(detail->recording() == memo, stays);
    }

    // One that stands in the list without sound was kept before.
    const auto kept = newMemo(u"Kept"_s);
    // Shown first and then opened for recording, without a take. It looks as empty as a new memo,
    // but it was in the list before.
    detail->setRecording(kept);
    detail->setRecording(kept, Mode::RecordingMode);
    finish();
    EXPECT_TRUE(list->containsObject(variantOf(kept)));
}

TEST_F(DetailViewControllerTest, LetsTheProgramEnd) {
    const auto memo = openNewMemo();
    // The untouched memo must be gone by the time post() returns, since no later work can be
    // counted on when the program ends.
    NotificationCenter::defaultCenter().post(AppLifecycle::willTerminate);
    EXPECT_TRUE(memo->isDeleted());
    const auto other = openNewMemo(u"Other"_s);
    detail->toggleRecording();
    advance(2);
    // This time a take is running. It has to be ended and kept with its 2 seconds.
    NotificationCenter::defaultCenter().post(AppLifecycle::willTerminate);
    EXPECT_FALSE(other->isDeleted());
    EXPECT_TRUE(list->commitSynchronously(true)) << "nobody holds its file";
    EXPECT_NEAR(other->duration(), 2, 0.3);
}

TEST_F(DetailViewControllerTest, TellsWhyNothingIsRecorded) {
    using Operation = SimulatedAudioDevices::Operation;
    // breaks causes the fault before Record is pressed, and mends undoes it so that the next try
    // can succeed.
    const struct {
        const char *name;
        std::function<void()> breaks, mends;
        QString title, message;
    } cases[] = {
        {"no microphone", [&] { devices->refuse(Operation::Open, Error::posix(ENODEV)); },
            [&] { devices->refuse(Operation::Open, {}); }, "Can’t record",
            "No microphone is connected. Connect one, or choose another one, then try again."},
        {"dead sound service", [&] { devices->refuse(Operation::Open, Error::posix(ECONNREFUSED)); },
            [&] { devices->refuse(Operation::Open, {}); }, "Can’t record",
            "The system’s sound service doesn’t answer. Try again in a moment, or restart the computer."},
        {"refused microphone", [&] { devices->setRecordPermission(RecordPermission::Denied); },
            [&] { devices->setRecordPermission(RecordPermission::Granted); }, "Can’t record",
            "Sonvera may not use the microphone. Allow it in the system’s settings."},
    };
    // Waiting for a sound needs the microphone as well, so it must report the same faults as
    // recording at once.
    for (const auto mode : {TakeStarter::AtOnce, TakeStarter::BySound}) {
        UserDefaults::setDefaultRecordingControllerType(mode);
        for (const auto &[name, breaks, mends, title, message] : cases) {
            SCOPED_TRACE(name);
            openNewMemo();
            breaks();
            detail->toggleRecording();
            settle(1);
            EXPECT_EQ(alert(), QStringList({title, message}));
            EXPECT_FALSE(detail->isRecordingOrWaitingForActivation());
            // The title of the case hides the method of that name here, hence this->.
            EXPECT_EQ(this->title(), "New memo");
            // Mended while the alert is still up, so that after OK nothing but the new press is
            // needed.
            mends();
            press("OK");
            settle(1);
            detail->toggleRecording();
            EXPECT_TRUE(settleUntil([&] { return isTaking(); })) << "the next try succeeds";
            finish();
        }
    }
}

TEST_F(DetailViewControllerTest, TellsWhyARecordingStopped) {
    // Kept, because the last case unplugs it and it has to be plugged in again.
    const AudioPort microphone = AudioSession::shared()->ports(AudioDevices::Direction::Input).first();
    // Stands outside the table so that the failure of writing lasts from breaks() until it is
    // reset below.
    std::unique_ptr<FailingFileWrites> full;
    const struct {
        const char *name;
        std::function<void()> breaks;
        QString message;
    } cases[] = {
        {"dead sound service", [&] { devices->failStreams(Error::posix(ECONNRESET)); },
            "The system’s sound service doesn’t answer. Try again in a moment, or restart the computer."},
        {"sound service that hangs", [&] { devices->setStandingStill(true); },
            "The system’s sound service doesn’t answer. Try again in a moment, or restart the computer."},
        {"full disk", [&] { full = std::make_unique<FailingFileWrites>(1); },
            "The disk is full. Empty the trash in the settings, under “More”, or delete other files, then go "
            "on."},
        {"unplugged microphone", [&] { devices->unplug(microphone.uid); },
            "No microphone is connected. Connect one, or choose another one, then try again."},
    };
    for (const auto &[name, breaks, message] : cases) {
        SCOPED_TRACE(name);
        const auto memo = openNewMemo();
        detail->toggleRecording();
        ASSERT_TRUE(settleUntil([&] { return isTaking(); }));
        // The fault comes in the middle of a take, so there is something to lose.
        advance(2);
        breaks();
        // Some faults, such as a service that hangs, show only after a while.
        ASSERT_TRUE(settleUntil([&] { return !isTaking(); }));
        settle();
        // All faults are undone, whichever the case has caused, before finish() has to write the
        // memo.
        full = nullptr;
        devices->setStandingStill(false);
        devices->plug(AudioDevices::Direction::Input, microphone);
        EXPECT_EQ(alert(), QStringList({"Recording stopped", message}));
        EXPECT_FALSE(detail->isRecordingOrWaitingForActivation());
        // Stopped by a fault, the take is paused and not ended, so the user may go on with it.
        EXPECT_EQ(title(), "Paused");
        press("OK");
        finish();
        EXPECT_NEAR(memo->duration(), 2, 0.5) << "what was recorded is kept";
    }
}

TEST_F(DetailViewControllerTest, GoesOnPlayingWhereItWasLeft) {
    const auto memo = showMemo(5), other = showMemo(2);
    // Left at 3 of 5 seconds, the memo goes on there. Left at 4.5 it is nearly over and starts
    // from 0.
    const struct { double left, found; } cases[] = {{3, 3}, {4.5, 0}};
    for (const auto &[left, found] : cases) {
        detail->setRecording(memo);
        ASSERT_TRUE(wait([&] { return coordinator->isReadyToStart(); }));
        coordinator->setPosition(left);
        const auto activity = detail->userActivity();
        ASSERT_TRUE(activity);
        EXPECT_EQ(UserActivityManager::uidOfOpenUIDActivity(*activity), memo->uid());
        // The activity carries the position along with the uid, so that it can be taken up at the
        // same place.
        EXPECT_EQ(activity->userInfo.value(UserActivityManagerActivityPosition), left);
        ASSERT_TRUE(coordinator->start());
        settle(0.1);
        // Opening another memo while this one plays is what has to store its place.
        detail->setRecording(other);
        EXPECT_EQ(detail->recording(), other);
        detail->setRecording(memo);
        // Playing went on for a tenth of a second before the change, which the tolerance allows
        // for.
        EXPECT_NEAR(coordinator->position(), found, 0.2);
    }
}

TEST_F(DetailViewControllerTest, StaysWhereItWasWhenAPartBeforeIsCutOut) {
    const auto memo = showMemo(5);
    detail->setRecording(memo);
    ASSERT_TRUE(wait([&] { return coordinator->isReadyToStart(); }));
    coordinator->setPosition(4);
    Conversion conversion;
    // Cuts out seconds 1 to 3. Of 5 seconds 3 are left, and the position of 4 moves to 2, which is
    // the same place in the sound.
    conversion.part = Conversion::Part{1, 3, true};
    conversion.options.format = memo->format();
    ASSERT_TRUE(conversion.replace(memo));
    ASSERT_TRUE(wait([&] { return !memo->convertionProgress(); }));
    finishWork();
    settle();
    EXPECT_NEAR(memo->duration(), 3, 0.1);
    EXPECT_NEAR(coordinator->position(), 2, 0.1);
}

TEST_F(DetailViewControllerTest, CuttingCompressesNothingUnasked) {
    detail->setRecording(showMemo(2));
    // Turned on only after the memo was recorded, so the memo itself is still a wav file.
    UserDefaults::setCompressNewRecordings(true);
    detail->navigationItem()->toolbarItems()[1]->perform();
    settle();
    const auto sheet = std::dynamic_pointer_cast<NavigationController>(hands.window->topViewController());
    // Null if the sheet is missing or shows something else, so the ASSERT reports it instead of a
    // crash.
    const auto screen = std::dynamic_pointer_cast<RefactorRecordingViewController>(
        sheet ? sheet->topViewController() : nullptr);
    ASSERT_TRUE(screen);
    // The format offered is that of the memo and not the one that the setting would give.
    EXPECT_EQ(screen->conversion().options.format, u"wav"_s);
    screen->cancelAction();
    settle();
}

TEST_F(DetailViewControllerTest, FollowsALongTakeIntoTheNextMemo) {
    UserDefaults::setAutoSplitRecordingTime(3);
    const auto memo = openNewMemo(u"Talk"_s);
    detail->toggleRecording();
    // Half a second longer than the split, so the take has to run over into a second memo.
    advance(3.5);
    ASSERT_TRUE(wait([&] { return detail->recording() != memo; }));
    EXPECT_EQ(title(), "Recording");
    EXPECT_EQ(detail->recording()->title(), "Talk 2");
    advance(1);
    finish();
    UserDefaults::setAutoSplitRecordingTime(0);
    // The first memo gets its number only when a second one exists; it began as plain "Talk".
    EXPECT_EQ(memo->title(), "Talk 1");
    // It holds what came after the split and the second recorded since, so nothing was lost in the
    // change.
    EXPECT_GT(detail->recording()->duration(), 0.5);
    EXPECT_GT(memo->duration(), 2.9);
}

TEST_F(DetailViewControllerTest, ChangesTheMemo) {
    const auto memo = newMemo();
    detail->setRecording(memo);
    settle(0.1);
    press("Star");
    press("Mark as sent");
    EXPECT_TRUE(memo->star());
    EXPECT_TRUE(memo->downloaded());
    // Changed on the memo and not through the switch, which has to follow it.
    memo->setStar(0);
    settle(0.5);
    EXPECT_FALSE(find<Switch>("Star")->isOn());
}

TEST_F(DetailViewControllerTest, ShowsThatAnImportedFileHasATranscript) {
    const auto memo = newMemo();
    memo->setTranscription(SVTranscription({{0, 0.5, u"Word"_s}}));
    // The type says nothing about the transcript here, so the screen has to go by the transcript
    // itself.
    ASSERT_EQ(memo->transcriptionType(), 0);
    detail->setRecording(memo);
    settle();
    EXPECT_NE(find<QWidget>("Transcript, Word"), nullptr);
}

TEST_F(DetailViewControllerTest, BoostsTheVolumeOnlyWhereThatWorks) {
    detail->setRecording(newMemo());
    // The setting changes while the memo is shown, so the row has to come without opening the
    // screen again.
    for (const bool evensOut : {false, true}) {
        UserDefaults::setNormalizeVolumeFilterEnabled(evensOut);
        settle();
        EXPECT_EQ(find<Slider>("Volume boost") != nullptr, evensOut);
    }
    UserDefaults::setNormalizeVolumeFilterEnabled(false);
}

TEST_F(DetailViewControllerTest, SetsAReminder) {
    const auto memo = newMemo();
    detail->setRecording(memo);
    // The cases run one after another on the same memo: the third removes the reminder that the
    // second has set, and the last sets one from none.
    const struct {
        IndexPath row;
        /// None for no reminder.
        std::optional<double> delay;
    } cases[] = {{{0, 1}, 3600}, {{0, 2}, 86400}, {{0, 0}, {}}, {{1, 0}, 3600}};
    for (const auto &[row, delay] : cases) {
        presentReminderSheet(detail, memo);
        settle();
        auto *sheet = hands.window->topViewController()->view();
        TableView *table = nullptr;
        // Should the sheet hold several tables, the last one found is used.
        for (auto *view : sheet->findChildren<QWidget *>())
            if (auto *found = dynamic_cast<TableView *>(view))
                table = found;
        ASSERT_NE(table, nullptr);
        QTest::mouseClick(table->viewport(), Qt::LeftButton, {}, table->rectForRow(row).center());
        press("Done");
        const auto date = memo->reminderDate();
        // Compared first, because the delay may be read only where there is one.
        ASSERT_EQ(date.has_value(), delay.has_value());
        if (date)
            EXPECT_NEAR(date->secondsSinceNow(), *delay, 60);
    }
}

TEST_F(DetailViewControllerTest, NamesTheMicrophoneAsItIsCalled) {
    // The name holds markup on purpose. It must appear letter by letter and not as bold text.
    const AudioPort port{.type = AudioPortType::Usb, .uid = "desk", .name = "Desk <b>1</b>", .channels = 1};
    devices->plug(AudioDevices::Direction::Input, port);
    openNewMemo();
    settle();
    QStringList names;
    // Reads the accessible names, which are what a screen reader speaks.
    for (auto *label : detail->view()->findChildren<QLabel *>())
        names << QAccessible::queryAccessibleInterface(label)->text(QAccessible::Name);
    EXPECT_TRUE(names.contains(port.name)) << names.join(u'|').toStdString();
}

TEST_F(DetailViewControllerTest, TheFirstMemosButtonFitsOnAPhoneThatLiesOnItsSide) {
    // The heights left below the navigation bar; the first two are those of a phone on its side.
    for (const int height : {140, 180, 600}) {
        hands.window->resize(340, Theme::NavigationBarHeight + height);
        settle();
        const auto *button = control("Record");
        ASSERT_TRUE(button);
        // The button must neither be made too small to touch nor be squeezed below the size that
        // it needs.
        EXPECT_GE(button->sizeHint().height(), Theme::TouchSize);
        EXPECT_GE(button->height(), button->sizeHint().height());
        const QWidget *around = button->parentWidget();
        EXPECT_TRUE(around->rect().contains(button->geometry())) << height;
        // The texts around it must fit as well, neither cut off at the edge nor lying on the
        // button.
        for (const auto *text : around->findChildren<QLabel *>()) {
            EXPECT_TRUE(around->rect().contains(text->geometry())) << height;
            EXPECT_FALSE(text->geometry().intersects(button->geometry())) << height;
        }
    }
}
} // namespace
