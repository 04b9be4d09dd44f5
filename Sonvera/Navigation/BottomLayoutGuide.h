#pragma once

#include "Platform/Interface/ViewController.h"

/// A screen with a bar below the one that it encloses.
class BottomBarContainer {
public:
    virtual ~BottomBarContainer() = default;
    /// Of the bar. It may change at any time.
    virtual int contentHeight() = 0;
};

/// How high the bar below a screen is; 0 where no container with one encloses it.
inline int KT_bottomLayoutGuide(ViewController &controller) {
    for (auto around = controller.parentViewController(); around; around = around->parentViewController()) {
        if (auto *container = dynamic_cast<BottomBarContainer *>(around.get()))
            return container->contentHeight();
    }
    return 0;
}
