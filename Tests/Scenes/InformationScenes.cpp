/*
 * Registers scenes of the information, help and welcome screens, presented over an empty
 * controller. The help scenes build on information(), pushing further screens onto its stack
 * before present() brings it up, so the stack is complete when it first appears.
 */
#include "Tests/Scenes/Scene.h"

#include "Platform/Interface/NavigationController.h"
#include "Sonvera/Information/HelpTOCController.h"
#include "Sonvera/Information/HelpViewController.h"
#include "Sonvera/Information/InfoViewController.h"
#include "Sonvera/Information/MessagesViewController.h"

namespace {

void present(Stage &stage, const std::shared_ptr<ViewController> &controller) {
    auto ground = make<ViewController>();
    stage.show(ground);
    ground->present(controller);
}

std::shared_ptr<NavigationController> information() {
    auto info = make<InfoViewController>();
    auto stack = make<NavigationController>(info);
    // The stack takes over the size its first screen prefers, so it keeps that size when help
    // pages are pushed.
    stack->setPreferredContentSize(info->preferredContentSize());
    return stack;
}

const Scene info("information", [](Stage &stage) { present(stage, information()); });

const Scene contents("help-contents", [](Stage &stage) {
    auto stack = information();
    stack->push(make<HelpTOCController>(), false);
    present(stage, stack);
});

const Scene page("help-page", [](Stage &stage) {
    auto stack = information();
    stack->push(make<HelpTOCController>(), false);
    // Pushed after the contents, so the page lies above them and going back leads there.
    stack->push(make<HelpViewController>("Recording", "recording"), false);
    present(stage, stack);
});

const Scene welcome("welcome", [](Stage &stage) { present(stage, make<MessagesViewController>(nullptr)); });

} // namespace
