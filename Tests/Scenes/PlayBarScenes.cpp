/*
 * Registers scenes of the play bar below an empty screen: closed, open, recording, at a middle
 * width, without a memo and with its speed button pressed. The scenes first give the coordinator
 * its memo, then showBar() builds the overlay around that coordinator and returns the bar found in
 * it. Recording scenes start the take only after the bar is shown and the coordinator is ready.
 * Startup tips are turned off before the bar is built.
 */
#include "Tests/Scenes/SampleMemos.h"
#include "Tests/Scenes/Scene.h"

#include "Platform/Interface/Button.h"
#include "Platform/Interface/NavigationController.h"
#include "Sonvera/PlayBar/OverlayViewController.h"
#include "Sonvera/PlayBar/PlayBar.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {

/// An empty screen with the play bar below it.
PlayBar *showBar(Stage &stage, const SampleMemos &memos) {
    auto content = make<ViewController>();
    content->setTitle("Memo");
    auto overlay = make<OverlayViewController>(make<NavigationController>(content), memos.coordinator);
    stage.show(overlay);
    // Looks through the widgets at any depth and takes the first PlayBar. Some callers use the
    // result without a check, so the overlay must have built its bar by the time it is shown.
    for (auto *child : overlay->view()->findChildren<QWidget *>())
        if (auto *bar = dynamic_cast<PlayBar *>(child))
            return bar;
    return nullptr;
}

// The memo is set before the position, as 1106 is meant within this memo, which lasts 2892.
void standInInterview(const SampleMemos &memos) {
    memos.coordinator->setRecording(memos.interview());
    memos.coordinator->setPosition(1106);
}

const Scene paused("playbar-paused", [](Stage &stage) {
    auto &memos = SampleMemos::fresh();
    UserDefaults::setShowStartupTips(false);
    standInInterview(memos);
    showBar(stage, memos);
});

const Scene open("playbar-open", [](Stage &stage) {
    auto &memos = SampleMemos::fresh();
    UserDefaults::setShowStartupTips(false);
    standInInterview(memos);
    showBar(stage, memos)->setOpen(true, false);
    memos.coordinator->setSpeedMultiplier(1.5);
    // Set once more after opening the bar and changing the speed, so the scene ends at 1106
    // whatever those steps did to the position.
    memos.coordinator->setPosition(1106);
});

const Scene recording("playbar-recording", [](Stage &stage) {
    auto &memos = SampleMemos::fresh();
    UserDefaults::setShowStartupTips(false);
    const auto memo = memos.addNewMemo("2026-11-15 09:41");
    memos.coordinator->setRecording(memo, RecordingAudioManager::RecordingMode);
    showBar(stage, memos)->setOpen(true, false);
    MainLoop::shared().runUntil([&] { return memos.coordinator->isReadyToStart(); }, 60);
    memos.coordinator->start();
    for (int second = 0; second < 12; ++second) {
        stage.wait(1);
        // True for second 3 and 8 only, as 13 is past the end of the loop, so the take gets two
        // bookmarks. They fall after the fourth and ninth wait.
        if (second % 5 == 3)
            memos.coordinator->addBookmarkWithOffset(0);
    }
});

// Between a phone and a desktop.
const Scene medium(
    "playbar-medium",
    [](Stage &stage) {
        auto &memos = SampleMemos::fresh();
        UserDefaults::setShowStartupTips(false);
        // The window gets its width before the bar is built, so the bar is laid out for it from
        // the start.
        stage.window().resize(620, 400);
        memos.coordinator->setRecording(
            memos.addNewMemo("2026-11-15 09:41"), RecordingAudioManager::RecordingMode);
        showBar(stage, memos);
        MainLoop::shared().runUntil([&] { return memos.coordinator->isReadyToStart(); }, 60);
        memos.coordinator->start();
        stage.wait(5);
    },
    Scene::Desktop);

const Scene nothing("playbar-nothing", [](Stage &stage) {
    auto &memos = SampleMemos::fresh();
    UserDefaults::setShowStartupTips(false);
    showBar(stage, memos);
});

const Scene speed(
    "playbar-speed",
    [](Stage &stage) {
        auto &memos = SampleMemos::fresh();
        UserDefaults::setShowStartupTips(false);
        standInInterview(memos);
        // Finds the button by its label, so it must read "1×" at this moment; under another label
        // it isn't found and nothing is pressed.
        for (auto *child : showBar(stage, memos)->findChildren<QWidget *>())
            if (auto *button = dynamic_cast<Button *>(child); button && button->currentTitle() == "1×")
                button->activate();
    },
    Scene::Desktop);

} // namespace
