#include "Sonvera/PlayBar/BookmarkScreens.h"

#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Interface/Window.h"
#include "Sonvera/Editing/BookmarkEditingViewController.h"
#include "Sonvera/Editing/BookmarksViewController.h"
#include "Sonvera/PlayBar/OverlayViewController.h"

namespace {
/// Escape leaves one screen after the other. What was typed there stays.
void followEscape(ViewController &shown, const std::shared_ptr<NavigationController> &screens) {
    const std::weak_ptr<Presentation> presentation = shown.presentation();
    shown.presentation()->setEscape([presentation, screens = std::weak_ptr(screens)] {
        const auto stack = screens.lock();
        const auto around = presentation.lock();
        if (around && (!stack || !stack->pop()))
            around->endByUser();
    });
}

void present(const std::shared_ptr<ViewController> &screen, const RecordingAudioManager::Pointer &coordinator,
    const ScreenOrigin &origin) {
    auto navigation = make<NavigationController>(screen);
    navigation->setPreferredContentSize(screen->preferredContentSize());
    auto *screens = RootScreens::shared();
    if (screens && screens->presentationDoneInPopover()) {
        followEscape(*navigation, navigation);
        screens->presentViewController(navigation, true, origin);
        return;
    }
    const Window *window = origin.view ? Window::around(origin.view) : Window::keyWindow();
    if (!window || !window->topViewController())
        return;
    const auto overlay = make<OverlayViewController>(navigation, coordinator);
    overlay->setTitle(screen->title());
    followEscape(*overlay, navigation);
    window->topViewController()->present(overlay);
}
} // namespace

void presentBookmarks(const RecordingAudioManager::Pointer &coordinator, const ScreenOrigin &origin) {
    present(make<BookmarksViewController>(coordinator), coordinator, origin);
}

void presentBookmark(const RecordingAudioManager::Pointer &coordinator, const Bookmark::Pointer &bookmark,
    const Recording::Pointer &recording, const ScreenOrigin &origin) {
    const auto editor =
        make<BookmarkEditingViewController>(recording->bookmarks(), bookmark, recording->duration());
    editor->setEditing(true);
    present(editor, coordinator, origin);
}
