#pragma once

#include "Sonvera/Navigation/RootScreens.h"

/// The window around a screen that is tested alone. It shows nothing; tests override what they want to know.
class QuietScreens : public RootScreens {
public:
    QuietScreens() { setShared(this); }
    ~QuietScreens() override { setShared(nullptr); }

    Recording::Pointer presentNewRecordingAndStartRecording(bool) override { return nullptr; }
    void presentRecordingAndStartPlaying(const Recording::Pointer &, bool) override {}
    void presentRecordingAndStartRecording(const Recording::Pointer &, bool) override {}
    void dismissPresentedRecording() override {}
    void toggleRecording() override {}
    bool isRecordingControllerHidden() const override { return true; }
    bool presentationDoneInPopover() const override { return false; }
    void presentViewController(
        const std::shared_ptr<ViewController> &, bool, const ScreenOrigin &, bool) override {}
    void presentBookmark(
        const Bookmark::Pointer &, const Recording::Pointer &, const ScreenOrigin &) override {}
};
