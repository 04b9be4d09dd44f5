#include "Sonvera/PlayBar/PlayBar.h"
#include "Tests/Sonvera/QuietScreens.h"
#include "Tests/Sonvera/ScreenTest.h"
#include "Tests/Support/Announcements.h"

#include "Platform/Interface/DeviceIdiom.h"
#include "Sonvera/PlayBar/OverlayViewController.h"
#include "Sonvera/PlayBar/PlayBarSliderView.h"
#include "Sonvera/Recording/LevelMeters.h"

#include <QLineEdit>

namespace {

class Screens : public QuietScreens {
public:
    void toggleRecording() override { ++toggles; }
    int toggles = 0;
};

/// A play bar below an empty screen, for a coordinator with simulated devices.
class PlayBarTest : public ScreenTest {
protected:
    PlayBarTest() {
        QLocale::setDefault(QLocale(QLocale::English, QLocale::UnitedStates));
        UserDefaults::setShowStartupTips(false);
        overlay = make<OverlayViewController>(make<ViewController>(), coordinator);
        hands.window->setRootViewController(overlay);
        MainLoop::shared().advance(0);
    }
    QStringList enabled() const {
        QStringList names;
        for (const char *name : {"Previous memo", "Back 15 seconds", "Play", "Pause", "Record",
                 "Pause recording", "Forward 15 seconds", "Next memo", "Position", "Bookmarks",
                 "Previous bookmark", "Add bookmark", "Next bookmark", "Speed 1×"})
            if (const auto *found = control(name); found && found->isEnabled())
                names << name;
        return names;
    }

    Screens screens;
    std::shared_ptr<OverlayViewController> overlay;
};

TEST_F(PlayBarTest, OffersWhatIsPossible) {
    EXPECT_EQ(enabled(), QStringList()) << "no memos";
    // As at the start of the program, which shows its window before it knows its memos.
    coordinator->setRecordingList(nullptr);
    const auto memo = memoOf(20);
    EXPECT_EQ(enabled(), QStringList());
    coordinator->setRecordingList(list);
    EXPECT_EQ(enabled(), QStringList({"Previous memo", "Next memo"}));

    coordinator->setRecording(memo);
    const QStringList bookmarks{"Bookmarks", "Previous bookmark", "Add bookmark", "Next bookmark"};
    EXPECT_EQ(enabled(), QStringList({"Previous memo", "Back 15 seconds", "Play", "Forward 15 seconds",
                             "Next memo", "Position"}) +
                             bookmarks + QStringList{"Speed 1×"});

    control("Speed 1×")->setFocus();
    const auto empty = newMemo();
    load(empty, RecordingAudioManager::RecordingMode);
    EXPECT_TRUE(control("Record")->hasFocus()) << "the keyboard stays in the bar";
    EXPECT_EQ(enabled(), QStringList({"Record", "Position"}) + bookmarks);
    press("Record");
    EXPECT_EQ(screens.toggles, 1) << "how a take begins is the screen's business";

    ASSERT_TRUE(coordinator->start());
    advance(1);
    EXPECT_EQ(enabled(), QStringList({"Pause recording", "Position", "Bookmarks", "Add bookmark"}));
    auto *slider = find<PlayBarSliderView>();
    EXPECT_EQ(slider->labelConfigurations().size(), 1) << "only the time gone";
    EXPECT_EQ(slider->value(), slider->maximumValue());
    EXPECT_NE(find<LevelMeters>(), nullptr);
    const auto places = [&] {
        const auto *bar = find<PlayBar>();
        return std::pair(control("Add bookmark")->mapTo(bar, QPoint()), slider->geometry());
    };
    const auto before = places();
    coordinator->pause();
    EXPECT_NE(find<LevelMeters>(), nullptr) << "their place isn't empty";
    EXPECT_EQ(places(), before) << "a pause moves nothing";
    EXPECT_TRUE(enabled().contains("Record"));
}

TEST_F(PlayBarTest, Plays) {
    const auto memo = newMemo();
    load(memo, RecordingAudioManager::RecordingMode);
    record(300, 4);
    load(memo, RecordingAudioManager::PlayingMode);
    press("Play");
    EXPECT_TRUE(coordinator->isRunning());
    advance(1);
    EXPECT_GT(coordinator->position(), 0.9);
    EXPECT_NEAR(find<PlayBarSliderView>()->value(), coordinator->position(), 0.1);
    press("Pause");
    EXPECT_FALSE(coordinator->isRunning());
    EXPECT_NE(control("Play"), nullptr);
    QTest::keyClick(control("Position"), Qt::Key_Space);
    EXPECT_TRUE(coordinator->isRunning());
    press("Pause");

    doubleClick("Play");
    EXPECT_TRUE(coordinator->isRunning()) << "a double click plays, too";
}

TEST_F(PlayBarTest, MovesWithinTheMemo) {
    const auto memo = memoOf(40);
    coordinator->setRecording(memo);
    const struct {
        double from;
        const char *name;
        double to;
    } cases[] = {{5, "Back 15 seconds", 0}, {5, "Forward 15 seconds", 20}, {35, "Forward 15 seconds", 40}};
    Announcements heard;
    for (const auto &[from, name, to] : cases) {
        coordinator->setPosition(from);
        press(name);
        EXPECT_EQ(coordinator->position(), to) << name;
    }
    EXPECT_EQ(heard.take(), QStringList({"0:00", "0:20", "0:40"}));
    coordinator->setPosition(10);
    QTest::keyClick(control("Position"), Qt::Key_Right);
    EXPECT_EQ(coordinator->position(), 15);
    QTest::mouseClick(control("Position"), Qt::LeftButton);
    const double clicked = coordinator->position();
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Left);
    EXPECT_EQ(coordinator->position(), clicked - 5);

    // How long it is may be found out when it's here already.
    memo->setDuration(60);
    MainLoop::shared().advance(0.1);
    auto *slider = find<PlayBarSliderView>();
    EXPECT_EQ(slider->maximumValue(), 60);
    const auto end = [&] { return slider->labelText(slider->labelConfigurations().last()); };
    EXPECT_EQ(end(), "-0:45");
    press("Time left. Shows the length");
    EXPECT_EQ(end(), "1:00");

    // Who writes down what is said writes on.
    auto *text = new QLineEdit(overlay->view());
    text->show();
    text->setFocus();
    QTest::mouseClick(control("Position"), Qt::LeftButton);
    EXPECT_TRUE(text->hasFocus());
}

TEST_F(PlayBarTest, GoesFromMemoToMemo) {
    for (const char *title : {"a", "b", "c"})
        memoOf(40, title)->bookmarks()->addBookmarkAtPosition(10);
    const auto first = list->recordingAtIndex(0), second = list->recordingAtIndex(1);
    press("Next memo");
    EXPECT_EQ(coordinator->recording(), first);
    // The bookmarks have buttons of their own.
    coordinator->setPosition(5);
    press("Next memo");
    EXPECT_EQ(coordinator->recording(), second);
    coordinator->setPosition(20);
    press("Previous memo");
    EXPECT_EQ(coordinator->recording(), first);
}

TEST_F(PlayBarTest, MarksMomentsThatHaveJustPassed) {
    const auto memo = memoOf(40);
    coordinator->setRecording(memo);
    coordinator->setPosition(20);
    doubleClick("Add bookmark");
    auto *add = control("Add bookmark");
    QTest::mousePress(add, Qt::LeftButton);
    MainLoop::shared().advance(1);
    auto *earlier = control("15 seconds back");
    ASSERT_NE(earlier, nullptr);
    QTest::mouseMove(add, add->mapFromGlobal(earlier->mapToGlobal(earlier->rect().center())));
    QTest::mouseRelease(
        add, Qt::LeftButton, {}, add->mapFromGlobal(earlier->mapToGlobal(earlier->rect().center())));
    QList<double> positions;
    for (const auto &bookmark : memo->bookmarks()->bookmarks())
        positions << bookmark->position();
    EXPECT_EQ(positions, QList<double>({5, 20}));
    press("Previous bookmark");
    EXPECT_EQ(coordinator->position(), 5);
    press("Next bookmark");
    EXPECT_EQ(coordinator->position(), 20);
    coordinator->setPosition(25);
    press("Next bookmark");
    EXPECT_EQ(coordinator->position(), 25) << "there is none after the last one";
}

TEST_F(PlayBarTest, BesideTheRoundButtonNothingPlays) {
    coordinator->setRecording(memoOf(40));
    auto *button = control("Play");
    const QRect inside = button->rect().adjusted(3, 3, -3, -3);
    for (const QPoint &corner : {inside.topLeft(), inside.bottomRight()}) {
        QTest::mouseClick(button, Qt::LeftButton, {}, corner);
        EXPECT_FALSE(coordinator->isRunningOrStarting());
    }
    QTest::mouseClick(button, Qt::LeftButton, {}, button->rect().center() - QPoint(21, 21));
    EXPECT_TRUE(coordinator->isRunningOrStarting());
}

TEST_F(PlayBarTest, OpensTheBookmarksAboveABarOfTheirOwn) {
    const auto memo = memoOf(40);
    memo->bookmarks()->addBookmarkAtPosition(20);
    coordinator->setRecording(memo);
    hands.window->resize(390, 800);
    overlay->view();
    settle();
    press("More controls");
    press("Bookmarks");
    const auto presented = overlay->presentedViewController();
    ASSERT_NE(presented, nullptr);
    auto *list = dynamic_cast<OverlayViewController *>(presented.get());
    ASSERT_NE(list, nullptr);
    EXPECT_GT(list->contentHeight(), 100);
    press("Done");
    EXPECT_EQ(overlay->presentedViewController(), nullptr);
}

TEST_F(PlayBarTest, ChoosesTheSpeedOfOneMemo) {
    coordinator->setRecording(memoOf(40));
    press("Speed 1×");
    MainLoop::shared().advance(1);
    auto *slider = control("Speed");
    ASSERT_NE(slider, nullptr);
    slider->adjustTo(1.52);
    EXPECT_EQ(coordinator->speedMultiplier(), 1.5);
    EXPECT_EQ(UserDefaults::customPlaybackSpeed(), 1.5);
    QTest::keyClick(slider, Qt::Key_Escape);
    MainLoop::shared().advance(1);
    EXPECT_EQ(control("Speed"), nullptr);
    EXPECT_NE(control("Speed 1.5×"), nullptr);
    coordinator->setRecording(memoOf(30));
    EXPECT_NE(control("Speed 1×"), nullptr);
}

TEST_F(PlayBarTest, LeavesRoomForTheScreenAboveIt) {
    coordinator->setRecording(memoOf(40));
    auto &content = *overlay->contentViewController();
    const auto fits = [&] {
        const int height = KT_bottomLayoutGuide(content);
        return content.view()->height() == overlay->view()->height() - height ? height : -1;
    };
    EXPECT_EQ(fits(), 72);
    hands.window->resize(700, 800);
    settle();
    EXPECT_EQ(fits(), 111);
    hands.window->resize(390, 800);
    settle();
    EXPECT_EQ(fits(), 111);
    EXPECT_EQ(control("Add bookmark"), nullptr);
    press("More controls");
    settle();
    EXPECT_GT(fits(), 200);
    EXPECT_NE(control("Add bookmark"), nullptr);
    EXPECT_EQ(KT_bottomLayoutGuide(*overlay), 0);
    // Nor does it stay open above a phone's keyboard.
    setDeviceIdiom(DeviceIdiom::Phone);
    for (const int height : {440, 800}) {
        hands.window->resize(390, height);
        settle();
        EXPECT_EQ(fits() > 111, height == 800);
        EXPECT_EQ(control("Add bookmark") != nullptr, height == 800);
    }
    // Nor can it be opened there.
    find<PlayBar>()->setOpen(false, false);
    for (const int height : {440, 800}) {
        hands.window->resize(390, height);
        settle();
        EXPECT_EQ(control("More controls") != nullptr, height == 800);
    }
    find<PlayBar>()->setOpen(true, false);
    setDeviceIdiom(DeviceIdiom::Pad);
    // A phone that lies on its side has room for what is needed most, and none above its keyboard.
    hands.window->resize(720, 330);
    settle();
    EXPECT_EQ(fits(), 72);
    EXPECT_EQ(enabled(), QStringList({"Back 15 seconds", "Play", "Forward 15 seconds", "Position",
                             "Bookmarks", "Add bookmark", "Speed 1×"}));
    hands.window->resize(720, 190);
    settle();
    // A desktop's window may be made so low to have little but the bar.
    EXPECT_EQ(fits(), 72);
    setDeviceIdiom(DeviceIdiom::Phone);
    hands.window->resize(720, 189);
    settle();
    EXPECT_EQ(fits(), 0);
    EXPECT_EQ(enabled(), QStringList());
    setDeviceIdiom(DeviceIdiom::Pad);
}

TEST_F(PlayBarTest, ALongPressShowsTheSettingsOfLogs) {
    UserDefaults::setShowLogSettings(false);
    auto *bar = find<PlayBar>();
    QTest::mouseClick(bar, Qt::LeftButton, {}, {5, 5});
    MainLoop::shared().advance(3);
    EXPECT_FALSE(UserDefaults::isShowLogSettings());
    QTest::mousePress(bar, Qt::LeftButton, {}, {5, 5});
    MainLoop::shared().advance(3);
    EXPECT_TRUE(UserDefaults::isShowLogSettings());
    QTest::mouseRelease(bar, Qt::LeftButton, {}, {5, 5});
}

} // namespace
