#include "Tests/Scenes/SampleMemos.h"
#include "Tests/Scenes/Scene.h"

#include "Platform/Interface/NavigationController.h"
#include "Sonvera/MemoDetail/DetailViewController.h"

namespace {
std::shared_ptr<DetailViewController> showDetail(Stage &stage, const SampleMemos &memos) {
    auto detail = make<DetailViewController>(memos.coordinator);
    stage.show(make<NavigationController>(detail));
    return detail;
}

const Scene details("detail-playing", [](Stage &stage) {
    const auto &memos = SampleMemos::fresh();
    showDetail(stage, memos)->setRecording(memos.interview());
});

const Scene recording("detail-recording", [](Stage &stage) {
    const auto &memos = SampleMemos::fresh();
    const auto detail = showDetail(stage, memos);
    detail->setRecording(
        memos.addNewMemo(QStringLiteral("2026-11-15 09:41")), RecordingAudioManager::RecordingMode);
    detail->toggleRecording();
    MainLoop::shared().runUntil([&] { return memos.coordinator->isRunning(); }, 5);
    stage.wait(12);
});

const Scene empty("detail-none", [](Stage &stage) { showDetail(stage, SampleMemos::fresh()); });
} // namespace
