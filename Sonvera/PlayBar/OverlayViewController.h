#pragma once

#include "Platform/Interface/ViewController.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"

class PlayBar;

/// Lays the play bar below the screen that it encloses, which ends where the bar begins.
class OverlayViewController : public ViewController {
public:
    void init(
        const std::shared_ptr<ViewController> &content, const RecordingAudioManager::Pointer &coordinator);

    const std::shared_ptr<ViewController> &contentViewController() const { return m_content; }
    /// Of the play bar. It changes while the bar opens and closes.
    int contentHeight();

protected:
    QWidget *loadView() override;
    void viewDidAppear(bool animated) override;

private:
    class Frame;
    std::shared_ptr<ViewController> m_content;
    RecordingAudioManager::Pointer m_coordinator;
    QPointer<PlayBar> m_bar;
};

/// How high the play bar below a screen is; 0 where no bar encloses it.
int KT_bottomLayoutGuide(ViewController &controller);
