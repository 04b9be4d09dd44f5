#pragma once

#include "Sonvera/Coordinator/RecordingAudioManager.h"
#include "Sonvera/Navigation/BottomLayoutGuide.h"

class PlayBar;

/// Lays the play bar below the screen that it encloses, which ends where the bar begins.
class OverlayViewController : public ViewController, public BottomBarContainer {
public:
    void init(
        const std::shared_ptr<ViewController> &content, const RecordingAudioManager::Pointer &coordinator);

    const std::shared_ptr<ViewController> &contentViewController() const { return m_content; }
    int contentHeight() override;
    QWidget *bottomBar() const override;
    void focusRoundButton(Qt::FocusReason reason);

protected:
    QWidget *loadView() override;

private:
    class Frame;
    std::shared_ptr<ViewController> m_content;
    RecordingAudioManager::Pointer m_coordinator;
    QPointer<PlayBar> m_bar;
};
