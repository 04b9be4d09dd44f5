#pragma once

#include "Platform/Interface/ViewController.h"

/// A screen with a bar below the one that it encloses.
class BottomBarContainer {
public:
    virtual ~BottomBarContainer() = default;
    /// Of the bar. It may change at any time.
    virtual int contentHeight() = 0;
    virtual QWidget *bottomBar() const = 0;

    /// Null where none encloses the screen.
    static BottomBarContainer *around(const ViewController &controller) {
        for (auto around = controller.parentViewController(); around; around = around->parentViewController())
            if (auto *container = dynamic_cast<BottomBarContainer *>(around.get()))
                return container;
        return nullptr;
    }
};

/// How high the bar below a screen is; 0 where no container with one encloses it.
inline int KT_bottomLayoutGuide(const ViewController &controller) {
    auto *container = BottomBarContainer::around(controller);
    return container ? container->contentHeight() : 0;
}
