#pragma once

#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"
#include "Sonvera/Sending/SendScreen.h"

/// Sends memos where the user wants them to go. In the settings, it chooses where recordings go by
/// themselves.
class SendRecordingsViewController : public KTUISendSelectorViewController,
                                     public SendScreen,
                                     public KTUISendSelectorViewControllerDelegate {
public:
    /// Has SendScreen and the settings know it.
    static void registerScreen();

    void init(const RecordingAudioManager::Pointer &coordinator);
    void setRecordings(const QList<Recording::Pointer> &recordings) override;
    void sendSelectorWillDisappear(KTUISendSelectorViewController *) override;

protected:
    void setSendProgresses(const Progresses &progresses) override;

private:
    RecordingAudioManager::Pointer m_coordinator;
    QList<Recording::Pointer> m_recordings;
};
