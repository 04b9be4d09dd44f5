#pragma once

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"

/// A sheet of its own for a screen, to be presented. The Escape key cancels, wherever the focus is.
template <typename Screen>
std::shared_ptr<NavigationController> sheetAround(
    const std::shared_ptr<Screen> &screen, const QSize &size, void (Screen::*cancel)()) {
    const auto sheet = make<NavigationController>(screen);
    sheet->setPreferredContentSize(size);
    sheet->presentation()->setEscape(whileAlive(screen.get(), cancel));
    return sheet;
}

/// Cancels a screen with changes only if the user agrees.
template <typename Screen>
void askBeforeCancelling(const std::shared_ptr<Screen> &screen, void (Screen::*cancel)()) {
    const auto question = KTUIAlertControllerManager::alertControllerWithTitle(
        localizedText("DiscardChanges"), {}, KTUIAlertControllerManager::Style::Alert);
    question->addActionWithTitle(
        localizedText("Bookmark-Discard"), AlertAction::Style::Destructive, whileAlive(screen.get(), cancel));
    question->addCancelActionWithTitle();
    question->presentFromViewController(screen);
}
