#pragma once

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
