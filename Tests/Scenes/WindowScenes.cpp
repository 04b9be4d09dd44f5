#include "Sonvera/Launch/RootViewControllerManager.h"
#include "Sonvera/MemoList/FileListViewController.h"
#include "Tests/Scenes/SampleMemos.h"
#include "Tests/Scenes/Scene.h"

namespace {
RootViewControllerManager &showWindow(Stage &stage, const SampleMemos &memos) {
    // It lives as long as its window, as in the program.
    static std::shared_ptr<RootViewControllerManager> screens;
    screens = make<RootViewControllerManager>(memos.list, memos.coordinator);
    screens->memosDidLoad();
    stage.show(screens->rootViewController());
    return *screens;
}

const Scene list("window-list", [](Stage &stage) { showWindow(stage, SampleMemos::fresh()); });

const Scene memo("window-memo", [](Stage &stage) {
    const auto &memos = SampleMemos::fresh();
    showWindow(stage, memos).presentRecordingAndStartPlaying(memos.interview(), false);
});

const Scene recording("window-recording", [](Stage &stage) {
    const auto &memos = SampleMemos::fresh();
    showWindow(stage, memos).presentNewRecordingAndStartRecording(true);
    MainLoop::shared().runUntil([&] { return memos.coordinator->isRunning(); }, 5);
    stage.wait(8);
});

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
    auto &screens = showWindow(stage, memos);
    screens.presentRecordingAndStartPlaying(memos.interview(), false);
    screens.showMemoList();
    stage.wait();
    RootScreens::setShared(&screens);
    listIn(screens.rootViewController())->navigationItem()->leftItems()[button]->perform();
    RootScreens::setShared(nullptr);
}

const Scene settings("window-settings", [](Stage &stage) { openFromList(stage, 0); });
const Scene information("window-information", [](Stage &stage) { openFromList(stage, 1); });
} // namespace
