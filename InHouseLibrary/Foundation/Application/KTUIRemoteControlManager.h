#pragma once

/// What the buttons of another device ask for.
enum class RemoteControlEvent : int { TogglePlayPause = 103, NextTrack = 104, PreviousTrack = 105 };

class KTUIRemoteControlManagerResponder {
public:
    virtual ~KTUIRemoteControlManagerResponder() = default;
    virtual void remoteControlReceivedWithEvent(RemoteControlEvent event) = 0;
    virtual void responderWillStartReceivingRemoteControlEvents() {}
    virtual void responderDidStopReceivingRemoteControlEvents() {}
};

/// Passes the buttons of other devices, such as a watch, to whoever plays. The desktop's own media keys take
/// another way (MediaControls). Main thread only.
class KTUIRemoteControlManager {
public:
    static KTUIRemoteControlManager &sharedManager();

    /// The responder resigns before it goes.
    void setCurrentResponder(KTUIRemoteControlManagerResponder *responder);
    void resignCurrentResponder(const KTUIRemoteControlManagerResponder *responder);
    void remoteControlReceivedWithEvent(RemoteControlEvent event) const;
    void sendTogglePlayPauseCommand() const {
        remoteControlReceivedWithEvent(RemoteControlEvent::TogglePlayPause);
    }
    void sendNextTrackCommand() const { remoteControlReceivedWithEvent(RemoteControlEvent::NextTrack); }
    void sendPreviousTrackCommand() const {
        remoteControlReceivedWithEvent(RemoteControlEvent::PreviousTrack);
    }

private:
    KTUIRemoteControlManagerResponder *m_currentResponder = nullptr;
};
