#include "Sonvera/Launch/RootViewControllerManager.h"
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
} // namespace
