#pragma once

#include "SonveraShared/Model/Recording.h"

#include <QRect>

class BarButtonItem;
class QWidget;
class ViewController;

/// Where a screen points from. Each may be missing.
struct ScreenOrigin {
    std::shared_ptr<BarButtonItem> item;
    QWidget *view = nullptr;
    QRect part;
};

/// What every screen may ask of the window around it: to show a memo, or another screen. Main thread only.
class RootScreens {
public:
    virtual ~RootScreens() = default;

    /// The screens of the running program; null before its window stands, and in most tests.
    static RootScreens *shared() { return s_shared; }
    static void setShared(RootScreens *screens) { s_shared = screens; }

    // Memos

    /// Makes a memo in the list and shows it, ready to be recorded into. Null when it can't be made.
    virtual Recording::Pointer presentNewRecordingAndStartRecording(bool startsRecording) = 0;
    virtual void presentRecordingAndStartPlaying(const Recording::Pointer &recording, bool startsPlaying) = 0;
    /// Stands at the memo's end.
    virtual void presentRecordingAndStartRecording(
        const Recording::Pointer &recording, bool startsRecording) = 0;
    /// The detail and the coordinator let go of their memo, and the list is seen.
    virtual void dismissPresentedRecording() = 0;
    /// Scrolls the list to a new memo; what else is shown stays.
    virtual void showInList(const Recording::Pointer &) {}
    /// The round button of the play bar while a memo is open for recording: begins a take in the way the
    /// user has set, which may ask or wait first, or pauses it.
    virtual void toggleRecording() = 0;
    /// Gives the keyboard to where Space does the same: that button, or after a press with the mouse the list
    /// beside the memo.
    virtual void focusRecording(Qt::FocusReason) {}
    /// Gives the keyboard to the memo's row in the list beside it, if there is one.
    virtual void focusRow() {}
    /// False while the detail records, waits for a take to begin, or edits.
    virtual bool isRecordingControllerHidden() const = 0;
    /// Whether the detail records, or waits for a take to begin.
    virtual bool isRecordingOrWaitingForActivation() const { return false; }
    /// Whether the detail's memo only fills the room beside the list: nobody has asked for it or uses it.
    virtual bool isPresentedRecordingUnasked() const { return false; }

    /// Answers one progress over all; null when nothing is sent. Where a destination is set that can't be
    /// used, the user is told once.
    virtual KTNSProgress::Pointer sendRecordingsToDefaultDestination(const QList<Recording::Pointer> &) {
        return nullptr;
    }

    // Other screens

    /// Whether a screen with an origin comes as a popover: the window has room for two columns.
    virtual bool presentationDoneInPopover() const = 0;
    /// A popover at its origin where there is room; else modal, or pushed onto the list's stack.
    virtual void presentViewController(const std::shared_ptr<ViewController> &controller, bool modally,
        const ScreenOrigin &origin = {}, bool animated = true) = 0;
    /// One bookmark of a memo, ready to be edited.
    virtual void presentBookmark(const Bookmark::Pointer &bookmark, const Recording::Pointer &recording,
        const ScreenOrigin &origin) = 0;

private:
    inline static RootScreens *s_shared = nullptr;
};
