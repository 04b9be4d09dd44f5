/*
 * Registers scenes of running operations and of messages, with made-up progress and no real work
 * behind it. progress() makes the operations, which go into a list, a sheet of their own or a
 * waiting message. present() then shows the finished controller over an empty one, so contents and
 * sizes are set before it appears.
 */
#include "Tests/Scenes/Scene.h"

#include "InHouseLibrary/Interface/Controllers/KTUIMessageViewController.h"
#include "InHouseLibrary/Interface/Controllers/KTUIProgressViewController.h"
#include "InHouseLibrary/Interface/Lists/KTUIProgressInfoViewController.h"
#include "Platform/Interface/NavigationController.h"

namespace {

// The part is a fraction from 0 to 1, as in 0.62 for 62 percent. Nothing moves it on afterwards,
// so the bars look the same in each run.
KTNSProgress::Pointer progress(const QString &name, float part, bool isCancelable = true) {
    auto made = KTNSProgress::progress();
    made->setName(name);
    made->setCancelable(isCancelable);
    made->setCurrentProgress(part);
    return made;
}

void present(Stage &stage, const std::shared_ptr<ViewController> &controller) {
    auto ground = make<ViewController>();
    stage.show(ground);
    ground->present(controller);
}

const Scene operations("operations", [](Stage &stage) {
    auto failed = progress("Uploading Call with the landlord", 0.4f);
    // Ends the operation with an error after 0.4 of its way, so the list has a failed row beside
    // two running ones and a finished one.
    failed->setProgressFailedWithError(Error("Test", 1, "The server took too long to answer."));
    auto done = progress("Compressing Planning, week 47", 1);
    done->setProgressFinishedWithError();
    auto list = make<KTUIProgressInfoViewController>(
        QList{progress("Transcribing Lecture 7: Sediment transport", 0.62f),
            progress("Uploading Choir rehearsal, alto part", 0.24f), failed, done});
    auto root = make<ViewController>();
    root->setTitle("Information");
    auto stack = make<NavigationController>(root);
    stack->setPreferredContentSize({540, 480});
    // The list lies second in the stack, above an empty screen titled "Information", so there is a
    // screen to go back to.
    stack->push(list, false);
    present(stage, stack);
});

const Scene operation("operation-sheet", [](Stage &stage) {
    present(stage, make<KTUIProgressViewController>(progress("Uploading Choir rehearsal, alto part", 0.24f)));
});

const Scene question("message-question", [](Stage &stage) {
    auto messages = make<KTUIMessageViewController>();
    // One map describes one message, and the list here holds a single one. The keys are plain
    // strings, so a misspelt key would still compile.
    messages->setMessageDescriptions({{{"type", KTUIMessageViewController::Question},
        {"title", "Keep memos in iCloud?"}, {"msg", "They are then on all your devices."},
        {"other1", "Keep in iCloud"}, {"other2", "Not now"}}});
    messages->setNumberOfPages(3);
    present(stage, messages);
});

const Scene wait("message-wait", [](Stage &stage) {
    auto messages = make<KTUIMessageViewController>();
    // A QVariant gives back just the type it was filled with, so the progress is wrapped as an
    // ObjectPointer and not stored under its own pointer type.
    messages->setMessageDescriptions({{{"type", KTUIMessageViewController::CancelableWait},
        {"title", "Moving your memos"}, {"msg", "This may take a few minutes."},
        {"progress", QVariant::fromValue(ObjectPointer(progress("Moving", 0.4f)))}}});
    present(stage, messages);
});

} // namespace
