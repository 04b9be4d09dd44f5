/*
 * Registers three scenes of the conversion screen, presented over a memo's details with the play
 * bar around them. The scenes take new memos from SampleMemos::fresh(), and showMemo() puts the
 * details on the stage and returns the outer screen, which then presents the conversion. Two
 * scenes go on to use the presented screen, after a wait.
 */
#include "Tests/Scenes/SampleMemos.h"
#include "Tests/Scenes/Scene.h"

#include "Platform/Interface/NavigationController.h"
#include "Sonvera/Editing/ConversionCells.h"
#include "Sonvera/Editing/RefactorRecordingViewController.h"
#include "Sonvera/MemoDetail/DetailViewController.h"
#include "Sonvera/PlayBar/OverlayViewController.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {

// Turns compression on, which fresh() turns off only on its first call, so the setting outlasts
// this scene.
std::shared_ptr<ViewController> showMemo(Stage &stage, const SampleMemos &memos) {
    UserDefaults::setCompressNewRecordings(true);
    const auto detail = make<DetailViewController>(make<RecordingSession>(memos.coordinator));
    const auto screen = make<OverlayViewController>(make<NavigationController>(detail), memos.coordinator);
    detail->setRecording(memos.interview());
    stage.show(screen);
    return screen;
}

const Scene part("convert-part", [](Stage &stage) {
    auto &memos = SampleMemos::fresh();
    const auto around = showMemo(stage, memos);
    const auto screen = RefactorRecordingViewController::presentFromViewController(
        around, {memos.interview()}, memos.coordinator, true);
    stage.wait();
    auto *portion = dynamic_cast<PortionCell *>(screen->tableView()->cellForRow({0, 0}))->portionSlider();
    // The portion runs from 463 to 2045, so 1582 of the interview's 2892 are kept and both ends
    // are cut.
    portion->setRightValue(2045);
    portion->setLeftValue(463);
});

const Scene several("convert-several", [](Stage &stage) {
    auto &memos = SampleMemos::fresh();
    RefactorRecordingViewController::presentFromViewController(
        showMemo(stage, memos), memos.list->arrayCopy().first(3), memos.coordinator, true);
});

const Scene question("convert-question", [](Stage &stage) {
    auto &memos = SampleMemos::fresh();
    const auto screen = RefactorRecordingViewController::presentFromViewController(
        showMemo(stage, memos), {memos.interview()}, memos.coordinator, false);
    stage.wait();
    screen->doneAction();
});

} // namespace
