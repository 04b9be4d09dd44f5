/*
 * Registers scenes of the memo's details: playing, editing its tags, date and reminder, recording,
 * and with nothing to show. They build on showDetail(), which wraps the details in a navigation
 * stack and the play bar. Scenes with an existing memo hand it to setRecording() on the result;
 * those for a take go through showNewMemo(), which begins a memo in the session and waits until
 * the coordinator can start. Changes to the sample memos come after fresh(), as it resets them.
 */
#include "Tests/Scenes/SampleMemos.h"
#include "Tests/Scenes/Scene.h"

#include "InHouseLibrary/Interface/Lists/KTUITableViewWithDatePickerViewController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/TextField.h"
#include "Sonvera/MemoDetail/DetailViewController.h"
#include "Sonvera/MemoDetail/TitleAndTagsSheets.h"
#include "Sonvera/PlayBar/OverlayViewController.h"
#include "SonveraShared/Model/TagList.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QApplication>

namespace {
using Detail = std::shared_ptr<DetailViewController>;

// Takes the session from outside so that showNewMemo() can call beginNew() on the very session the
// screen was built with.
Detail showDetail(Stage &stage, const SampleMemos &memos, const RecordingSession::Pointer &session) {
    UserDefaults::setShowStartupTips(false);
    const Detail detail = make<DetailViewController>(session);
    stage.show(make<OverlayViewController>(make<NavigationController>(detail), memos.coordinator));
    return detail;
}

Detail showDetail(Stage &stage, const SampleMemos &memos) {
    return showDetail(stage, memos, make<RecordingSession>(memos.coordinator));
}

/// A memo without sound, open for recording; a take begins in that way.
Detail showNewMemo(Stage &stage, SampleMemos &memos, int mode = 0) {
    // fresh() sets these two back to 0 and false, so they must be set after it. That holds here,
    // as the callers pass in its result.
    UserDefaults::setDefaultRecordingControllerType(mode);
    UserDefaults::setDefaultRecordingStereo(true);
    const auto session = make<RecordingSession>(memos.coordinator);
    const Detail detail = showDetail(stage, memos, session);
    UserDefaults::setDefaultRecordingTitle(u"2026-11-15 09:41"_s);
    session->beginNew();
    // Readiness comes while the main loop runs, so it is awaited here, before the callers go on to
    // toggleRecording().
    MainLoop::shared().runUntil([&] { return memos.coordinator->isReadyToStart(); }, 5);
    return detail;
}

// Lets a take run in steps of half a second: 12 seconds make 24 turns, and 0.7 would make two.
// After its wait, a turn also holds until the position has moved by more than 0.3, so on a slow
// machine the take still grows. With no turn running out of time, 12 seconds give a take of at
// least 7.2.
void record(Stage &stage, const SampleMemos &memos, double seconds) {
    for (; seconds > 0; seconds -= 0.5) {
        const double position = memos.coordinator->position();
        stage.wait(0.5);
        MainLoop::shared().runUntil([&] { return memos.coordinator->position() > position + 0.3; }, 5);
    }
}

const Scene details("detail-playing", [](Stage &stage) {
    const auto &memos = SampleMemos::fresh();
    memos.interview()->setLastPosition(1106);
    showDetail(stage, memos)->setRecording(memos.interview());
});

const Scene longTitle("detail-long", [](Stage &stage) {
    const auto &memos = SampleMemos::fresh();
    // Looked up once and kept, because memoTitled() can't find the memo by its old title after the
    // change below.
    const auto memo = memos.interview();
    memo->setTitle(
        u"Interview with Marta Olsen about the reservoir, its birds, and all that lives and has lived there "
        "since the dam was built"_s);
    memo->setTags(u"\"interview\", \"thesis\", \"reservoir\", \"birds\", \"hydrology\""_s);
    // 86400 seconds put the reminder one day ahead, whenever the scene is run.
    memo->setReminderDate(Date::now().addingSeconds(86400));
    showDetail(stage, memos)->setRecording(memo);
});

const Scene tags("detail-tags", [](Stage &stage) {
    const auto &memos = SampleMemos::fresh();
    TagList::sharedList()->setTags({u"interview"_s, u"thesis"_s, u"fieldwork"_s, u"hydrology"_s, u"work"_s,
        u"choir"_s, u"family"_s, u"music"_s});
    const Detail detail = showDetail(stage, memos);
    detail->setRecording(memos.interview());
    stage.wait();
    presentTagsSheet(detail, memos.interview());
    stage.wait();
    // Types into whichever text field has the focus once the sheet is up. With no focus, or the
    // focus on another kind of widget, the cast gives null and nothing is typed.
    if (auto *field = dynamic_cast<TextField *>(QApplication::focusWidget()))
        field->insert(u"riv"_s);
});

const Scene question("detail-question", [](Stage &stage) {
    const auto &memos = SampleMemos::fresh();
    memos.interview()->setLastPosition(1106);
    const Detail detail = showDetail(stage, memos);
    detail->setRecording(memos.interview());
    // The memo already has sound and stands at 1106 of 2892, so this asks to record in the middle
    // of an existing memo.
    detail->toggleRecording();
});

const Scene date("detail-date", [](Stage &stage) {
    const auto &memos = SampleMemos::fresh();
    const Detail detail = showDetail(stage, memos);
    detail->setRecording(memos.interview());
    // Relies on the table being the first child controller of the details. If another child is put
    // before it, the cast gives null and the next call fails.
    const auto table = std::dynamic_pointer_cast<KTUITableViewWithDatePickerViewController>(
        detail->childViewControllers().first());
    table->presentDatePickerForEditingDateAtIndexPath({0, 2});
});

const Scene reminder("detail-reminder", [](Stage &stage) {
    const auto &memos = SampleMemos::fresh();
    const Detail detail = showDetail(stage, memos);
    detail->setRecording(memos.interview());
    presentReminderSheet(detail, memos.interview());
});

const Scene newMemo("detail-new", [](Stage &stage) { showNewMemo(stage, SampleMemos::fresh()); });

const Scene recording("detail-recording", [](Stage &stage) {
    auto &memos = SampleMemos::fresh();
    showNewMemo(stage, memos)->toggleRecording();
    record(stage, memos, 12);
});

const Scene waiting("detail-waiting", [](Stage &stage) {
    auto &memos = SampleMemos::fresh();
    // Must follow fresh(), which puts 0.4 back. The sound generator reads this field anew for each
    // buffer, so the take is quiet from its start, with peaks of 0.01.
    memos.loudness = 0.01f;
    showNewMemo(stage, memos, 1)->toggleRecording();
});

const Scene countdown(
    "detail-countdown", [](Stage &stage) { showNewMemo(stage, SampleMemos::fresh(), 2)->toggleRecording(); });

// The list is full here, but no memo is chosen; in the next scene the list itself is empty.
const Scene none("detail-none", [](Stage &stage) { showDetail(stage, SampleMemos::fresh()); });

const Scene empty("detail-empty", [](Stage &stage) {
    const auto &memos = SampleMemos::fresh();
    memos.list->removeRecordings(memos.list->arrayCopy());
    showDetail(stage, memos);
});
} // namespace
