/*
 * Shows the main window in its various states: with memos, without any, with a memo open, while
 * recording, and with what the list's buttons open. Each scene takes fresh sample memos, shows
 * their window and drives the screens that showWindow() returns.
 */
#include "Sonvera/Launch/RootViewControllerManager.h"
#include "Sonvera/MemoList/FileListViewController.h"
#include "Tests/Scenes/SampleMemos.h"
#include "Tests/Scenes/Scene.h"

namespace {
const Scene list("window-list", [](Stage &stage) { SampleMemos::fresh().showWindow(stage); });

const Scene empty("window-empty", [](Stage &stage) {
    const auto &memos = SampleMemos::fresh();
    // Emptied before the window is shown. The copy keeps the removal from changing the very list
    // it works through.
    memos.list->removeRecordings(memos.list->arrayCopy());
    memos.showWindow(stage);
});

const Scene memo("window-memo", [](Stage &stage) {
    const auto &memos = SampleMemos::fresh();
    memos.showWindow(stage).presentRecordingAndStartPlaying(memos.interview(), false);
});

const Scene recording("window-recording", [](Stage &stage) {
    const auto &memos = SampleMemos::fresh();
    memos.showWindow(stage).presentNewRecordingAndStartRecording(true);
    // The wait that follows counts from when recording runs, so a slow start, up to the limit of
    // 5, doesn't shorten it.
    MainLoop::shared().runUntil([&] { return memos.coordinator->isRunning(); }, 5);
    stage.wait(8);
});

// Looks at the screen itself, then depth first through its children; null if there is no list
// among them.
std::shared_ptr<FileListViewController> listIn(const std::shared_ptr<ViewController> &screen) {
    if (const auto list = std::dynamic_pointer_cast<FileListViewController>(screen))
        return list;
    for (const auto &child : screen->childViewControllers())
        if (const auto list = listIn(child))
            return list;
    return nullptr;
}

/// Presses a button at the left of the list's bar.
void openFromList(Stage &stage, int button) {
    const auto &memos = SampleMemos::fresh();
    auto &screens = memos.showWindow(stage);
    screens.presentRecordingAndStartPlaying(memos.interview(), false);
    screens.showMemoList();
    stage.wait();
    // Set just for the press, so that code which asks for the shared screens finds these, and
    // cleared before they can go away.
    RootScreens::setShared(&screens);
    listIn(screens.rootViewController())->navigationItem()->leftItems()[button]->perform();
    RootScreens::setShared(nullptr);
}

const Scene settings("window-settings", [](Stage &stage) { openFromList(stage, 0); });
const Scene information("window-information", [](Stage &stage) { openFromList(stage, 1); });
} // namespace
