/*
 * Registers a scene of the screen that merges memos, opened with three of them over the details of
 * the interview. The portions are changed first, then the table is loaded again and the middle row
 * is chosen, so that its play slider can be moved.
 */
#include "Tests/Scenes/SampleMemos.h"
#include "Tests/Scenes/Scene.h"

#include "Platform/Interface/NavigationController.h"
#include "Sonvera/Editing/AdvancedMergeRecordingsViewController.h"
#include "Sonvera/Editing/PlaySlider.h"
#include "Sonvera/MemoDetail/DetailViewController.h"
#include "Sonvera/PlayBar/OverlayViewController.h"

namespace {

const Scene merge("merge", [](Stage &stage) {
    auto &memos = SampleMemos::fresh();
    const auto detail = make<DetailViewController>(make<RecordingSession>(memos.coordinator));
    const auto around = make<OverlayViewController>(make<NavigationController>(detail), memos.coordinator);
    detail->setRecording(memos.interview());
    stage.show(around);
    const auto screen = AdvancedMergeRecordingsViewController::presentFromViewController(around,
        {memos.memoTitled(u"Planning, week 47"_s), memos.interview(),
            memos.memoTitled(u"Ideas for Dad’s speech"_s)},
        memos.coordinator);
    // Keeps 505 to 2060 of the interview, 1555 in length, and the first 160 of the speech's 258;
    // the first memo stays whole.
    screen->portions()[1]->start = 505;
    screen->portions()[1]->end = 2060;
    screen->portions()[2]->end = 160;
    stage.wait();
    // The portions were written directly into their fields, which tells the table nothing, so it
    // must load its rows again.
    screen->tableView()->reloadData();
    screen->didSelectRow(screen->tableView(), {0, 1});
    stage.wait();
    const auto *cell =
        dynamic_cast<RecordingSelectionTableViewCell *>(screen->tableView()->cellForRow({0, 1}));
    // 1050 lies inside the portion from 505 to 2060.
    cell->playSlider()->adjustTo(1050);
    stage.wait();
});

} // namespace
