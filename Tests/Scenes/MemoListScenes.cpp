/*
 * Registers scenes of the whole window with its memo list: plain, empty, while recording,
 * selecting and searching. They prepare the sample memos, then showList() builds the window
 * through its manager and finds the list controller in it. What the scenes do to the list itself
 * goes through the Screens it returns.
 */
#include "Tests/Scenes/SampleMemos.h"
#include "Tests/Scenes/Scene.h"

#include "InHouseLibrary/Interface/Controls/KTUIAdvancedSearchBar.h"
#include "Platform/Interface/NavigationController.h"
#include "Sonvera/Launch/RootViewControllerManager.h"
#include "Sonvera/MemoList/FileListViewController.h"
#include "Sonvera/MemoList/SearchWithFilterController.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {

/// The whole window, with its list.
struct Screens {
    std::shared_ptr<RootViewControllerManager> manager;
    FileListViewController::Pointer list;
};

Screens showList(Stage &stage, const SampleMemos &memos) {
    UserDefaults::setShowStartupTips(false);
    // Takes the tags from the memos in the list, so memos must be added or removed before
    // showList() is called.
    memos.list->setPersistentTagsToUsedTags();
    Screens screens;
    screens.manager = make<RootViewControllerManager>(memos.list, make<RecordingSession>(memos.coordinator));
    screens.manager->memosDidLoad();
    stage.show(screens.manager->rootViewController());
    // Walks down the tree of child controllers. It is a std::function because it calls itself by
    // name, which a lambda held in an auto variable can't do. If there were several lists, the
    // last one found would be kept.
    std::function<void(const std::shared_ptr<ViewController> &)> find = [&](const auto &controller) {
        if (const auto list = std::dynamic_pointer_cast<FileListViewController>(controller))
            screens.list = list;
        for (const auto &child : controller->childViewControllers())
            find(child);
    };
    find(screens.manager->rootViewController());
    stage.wait();
    return screens;
}

const Scene list("memos-list", [](Stage &stage) {
    auto &memos = SampleMemos::fresh();
    // With a maximum of 1, a progress of 0.6 is 60 percent. It is set before the window is built,
    // so the row has it from the start.
    const auto progress = KTNSProgress::progress();
    progress->setMaxProgress(1);
    progress->setCurrentProgress(0.6f);
    memos.memoTitled("Lecture 7: Sediment transport")->setTranscriptionProgress(progress);
    const auto screens = showList(stage, memos);
    memos.coordinator->setRecording(memos.interview());
    memos.coordinator->setPosition(1106);
    stage.wait();
});

const Scene empty("memos-empty", [](Stage &stage) {
    auto &memos = SampleMemos::fresh();
    memos.list->removeRecordings(memos.list->arrayCopy());
    showList(stage, memos);
    stage.wait();
});

const Scene recording("memos-recording", [](Stage &stage) {
    auto &memos = SampleMemos::fresh();
    // Added before the window is shown, so the list already has the memo when it first loads.
    const auto memo = memos.addNewMemo("2026-11-15 09:41");
    memos.coordinator->setRecording(memo, RecordingAudioManager::RecordingMode);
    const auto screens = showList(stage, memos);
    // start() must wait for the coordinator to be ready, which it becomes while the main loop
    // runs.
    MainLoop::shared().runUntil([&] { return memos.coordinator->isReadyToStart(); }, 60);
    memos.coordinator->start();
    stage.wait(12);
});

const Scene selecting("memos-selecting", [](Stage &stage) {
    auto &memos = SampleMemos::fresh();
    const auto screens = showList(stage, memos);
    memos.coordinator->setRecording(memos.interview());
    screens.list->setSelecting(true);
    // Picks rows that aren't all neighbours, after selecting has been turned on, so that chosen
    // and unchosen rows stand side by side.
    for (int row : {1, 4, 6})
        screens.list->setSelectionContains(true, {0, row});
    stage.wait();
});

void search(Stage &stage, const QString &text) {
    auto &memos = SampleMemos::fresh();
    const auto screens = showList(stage, memos);
    memos.coordinator->setRecording(memos.interview());
    screens.list->searchController()->setText(text);
    MainLoop::shared().runUntil([&] { return screens.list->isSearching(); }, 60);
}
// Both samples tagged "hydrology" are lectures, so tag and word fit the same two memos.
const Scene searching("memos-search", [](Stage &stage) { search(stage, "[hydrology] lecture"); });
// No sample has "gravel" in its title or its tags.
const Scene nothingFound("memos-nothing-found", [](Stage &stage) { search(stage, "gravel"); });

} // namespace
