/*
 * Registers pictures of the selector lists. Each static object stores a function that is played
 * later, once for every wanted size and look. Most scenes put an empty screen on the stage and
 * present a selector over it, directly or through a coordinator; the value list is pushed in a
 * navigation instead. The caller lets the last second go, so a scene waits itself only when a
 * later step needs the sheet on screen.
 */
#include "Tests/Scenes/SampleMemos.h"
#include "Tests/Scenes/Scene.h"

#include "InHouseLibrary/Interface/Lists/KTUIMultipleTextSelectorViewController.h"
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorCoordinator.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "SonveraShared/Audio/AudioDeviceSelectorCoordinator.h"

namespace {

// Read only when a scene is played, which main() does after the static objects are made.
const QVariantList tags{"interview", "thesis", "fieldwork", "hydrology", "work", "choir", "family", "music",
    "nature", "practice"};

// The screen is already the root of the window when it is returned, so the caller can present from
// it at once.
std::shared_ptr<ViewController> showGround(Stage &stage) {
    auto screen = make<ViewController>();
    stage.show(screen);
    return screen;
}

const Scene texts("selector-texts", [](Stage &stage) {
    auto selector = make<KTUIMultipleTextSelectorViewController>();
    selector->setTitle("Tags");
    selector->setValues(tags);
    selector->setItems({"interview", "thesis"});
    auto around = make<NavigationController>(selector);
    around->setPreferredContentSize({540, 480});
    showGround(stage)->present(around);
    stage.wait();
    // Typed only after the sheet has been up for a second. None of the tags contains these
    // letters.
    selector->textField()->insert("riv");
});

const Scene text("selector-text", [](Stage &stage) {
    auto selector = make<KTUIValueSelectorWithTextFieldController>();
    selector->setTitle("Title");
    selector->setValues({"Choir rehearsal, alto part", "Bird calls by the reservoir"});
    selector->setText("Interview with Marta Olsen");
    showGround(stage)->present(make<NavigationController>(selector));
});

const Scene value("selector-value", [](Stage &stage) {
    auto selector = make<KTUIValueSelectorController>();
    selector->setTitle("Quality");
    selector->setValues({"8 kHz", "16 kHz", "44.1 kHz", "48 kHz"});
    selector->setIndexForSelectedValue(2);
    auto navigation = make<NavigationController>(make<ViewController>());
    navigation->viewControllers()[0]->setTitle("Recording");
    stage.show(navigation);
    navigation->push(selector);
});

const Scene coordinated("selector-coordinated", [](Stage &stage) {
    registerValueSelectors();
    auto coordinator =
        make<KTUIValueSelectorCoordinator>(showGround(stage), tags, QVariantList{"choir", "music"}, nullptr);
    coordinator->setAllowsMultipleSelection(true);
    coordinator->startCoordinator();
});

const Scene devices("selector-devices", [](Stage &stage) {
    const auto simulated = SampleMemos::fresh().devices;
    registerAudioDeviceSelector();
    simulated->plug(
        AudioDevices::Direction::Input, {.type = AudioPortType::Usb, .uid = "desk", .name = "Desk"});
    auto coordinator = make<AudioDeviceSelectorCoordinator>(
        showGround(stage), nullptr, KTAVAudioDevice::Input, KTUIValueSelectorCoordinator::Completion());
    coordinator->startCoordinator();
    // The devices are shared by all scenes. Left plugged in, this one would still be there when
    // the next look plugs it in again.
    simulated->unplug("desk");
});

const Scene loading("selector-loading", [](Stage &stage) {
    registerValueSelectors();
    auto coordinator =
        make<KTUIValueSelectorCoordinator>(showGround(stage), QVariantList(), QVariantList(), nullptr);
    coordinator->startCoordinator();
    // The cast isn't checked, so it relies on the coordinator having made a controller of this
    // class.
    std::static_pointer_cast<KTUIValueSelectorViewController>(coordinator->controller())
        ->setFetchingValues(true);
});

const Scene renaming("selector-suggestions", [](Stage &stage) {
    registerValueSelectors();
    // No variable keeps the coordinator: this pointer is gone at the end of the statement, so what
    // the picture needs must be held elsewhere.
    make<KTUITextSelectorCoordinator>(
        showGround(stage), QVariantList{"Meeting", "Lecture"}, u"2026-11-14 08:32"_s, nullptr)
        ->startCoordinator();
});

} // namespace
