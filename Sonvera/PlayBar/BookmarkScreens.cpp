/*
 * Shows the bookmark screens and sees to it that changes aren't lost when the user leaves them.
 * present() puts a screen on a navigation stack and shows that either through the root screens as
 * a popover or inside an overlay on the window. letUserLeave() hooks into the ending of whichever
 * is presented, and askAboutChanges() holds the ending back until the user has answered. The
 * closures hold screens and presentations weakly, and do nothing once these are gone.
 */
#include "Sonvera/PlayBar/BookmarkScreens.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Interface/Window.h"
#include "Sonvera/Editing/BookmarkEditingViewController.h"
#include "Sonvera/Editing/BookmarksViewController.h"
#include "Sonvera/PlayBar/OverlayViewController.h"

namespace {
/// Asks what becomes of changes, and then goes on; false where there are none.
bool askAboutChanges(const std::shared_ptr<ViewController> &screen, const std::function<void()> &goOn) {
    // Null for a screen that can't be edited, and also when there is no screen; both go on without
    // a question.
    const auto *edited = dynamic_cast<EditedScreen *>(screen.get());
    if (!edited || !edited->hasChanges())
        return false;
    const auto alert = KTUIAlertControllerManager::alertControllerWithTitle(
        localizedText(u"Bookmark-Changes"_s), {}, KTUIAlertControllerManager::Style::Alert);
    // Carries out the answer on the screen first and goes on after it, so that what follows finds
    // the changes kept or discarded.
    const auto add = [&](const QString &title, AlertAction::Style style, void (EditedScreen::*answer)()) {
        alert->addActionWithTitle(title, style, [weak = std::weak_ptr(screen), answer, goOn](const auto &) {
            const auto screen = weak.lock();
            if (!screen)
                return;
            (dynamic_cast<EditedScreen &>(*screen).*answer)();
            goOn();
        });
    };
    add(localizedText(u"Bookmark-Keep"_s), AlertAction::Style::Default, &EditedScreen::keepChanges);
    add(localizedText(u"Bookmark-Discard"_s), AlertAction::Style::Destructive, &EditedScreen::discardChanges);
    // Cancel has no handler that goes on: the screen stays, with its changes.
    alert->addCancelActionWithTitle();
    alert->presentFromViewController(screen);
    // The caller must now wait; goOn takes over if the user decides.
    return true;
}

/// Escape leaves one screen after the other, a press beside them all at once.
void letUserLeave(ViewController &shown, const std::shared_ptr<NavigationController> &screens) {
    // Weak, because the presentation keeps these closures itself and would otherwise keep itself
    // alive.
    const auto end = [presentation = std::weak_ptr(shown.presentation())] {
        if (const auto around = presentation.lock())
            around->endByUser();
    };
    shown.presentation()->setShouldEnd([end, screens = std::weak_ptr(screens)] {
        const auto stack = screens.lock();
        // Refuses to end while the question stands; the answer then calls end.
        return !stack || !askAboutChanges(stack->topViewController(), end);
    });
    shown.presentation()->setEscape([end, screens = std::weak_ptr(screens)] {
        const auto stack = screens.lock();
        // The top screen is remembered, since an answer may come later, when another one is on
        // top.
        const auto top = stack ? stack->topViewController() : nullptr;
        const auto leave = [end, screens, top = std::weak_ptr(top)] {
            const auto stack = screens.lock();
            // The end of editing may have left it already.
            if (stack && stack->topViewController() == top.lock() && !stack->pop())
                end();
        };
        // With an editor on top of the list, the first Escape pops the editor. The next finds
        // nothing to pop and ends the presentation.
        if (!askAboutChanges(top, leave))
            leave();
    });
}

// Gives the presentation, or null when there is no window to show the screen on.
std::shared_ptr<Presentation> present(const std::shared_ptr<ViewController> &screen,
    const RecordingAudioManager::Pointer &coordinator, const ScreenOrigin &origin) {
    auto navigation = make<NavigationController>(screen);
    // The stack is what gets presented, so it has to ask for the size that its screen wants.
    navigation->setPreferredContentSize(screen->preferredContentSize());
    auto *screens = RootScreens::shared();
    if (screens && screens->presentationDoneInPopover()) {
        letUserLeave(*navigation, navigation);
        screens->presentViewController(navigation, true, origin);
        return navigation->presentation();
    }
    const Window *window = origin.view ? Window::around(origin.view) : Window::keyWindow();
    if (!window || !window->topViewController())
        return nullptr;
    const auto overlay = make<OverlayViewController>(navigation, coordinator);
    overlay->setTitle(screen->title());
    // The overlay is what ends here, but the questions still concern the stack inside it.
    letUserLeave(*overlay, navigation);
    window->topViewController()->present(overlay);
    return overlay->presentation();
}
} // namespace

void presentBookmarks(const RecordingAudioManager::Pointer &coordinator, const ScreenOrigin &origin) {
    // The button can still be pressed while they are shown, and what is being edited there may ask first.
    static std::weak_ptr<Presentation> shown;
    // The weak pointer may still reach a presentation that is closing. A press then opens the
    // bookmarks anew instead of ending them a second time.
    if (const auto former = shown.lock(); former && !former->isEnding() && !former->hasEnded()) {
        former->endByUser();
        return;
    }
    // Where nothing could be shown this stays empty, and the next press tries again.
    shown = present(make<BookmarksViewController>(coordinator), coordinator, origin);
}

void presentBookmark(const RecordingAudioManager::Pointer &coordinator, const Bookmark::Pointer &bookmark,
    const Recording::Pointer &recording, const ScreenOrigin &origin) {
    const auto editor =
        make<BookmarkEditingViewController>(recording->bookmarks(), bookmark, recording->duration());
    editor->setMemo(recording);
    // Before it is shown, so that it opens ready for editing.
    editor->setEditing(true);
    // Not remembered as shown, so a press on the bookmarks button doesn't close it.
    present(editor, coordinator, origin);
}
