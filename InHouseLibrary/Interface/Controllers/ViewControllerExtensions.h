#pragma once

#include "Platform/Interface/ViewController.h"

// What the library adds to view controllers. Main thread only.

/// The one that the user sees when this controller is on screen: the end of what it presents and navigates
/// to.
std::shared_ptr<ViewController> KT_visibleViewController(std::shared_ptr<ViewController> controller);
/// The end of what it presents; itself when it presents nothing.
std::shared_ptr<ViewController> KT_visibleModalViewController(std::shared_ptr<ViewController> controller);
/// Leaves in the right way: goes back where there is a screen to go back to, else ends the presentation.
void KT_disappear(ViewController *controller, bool animated = true);
