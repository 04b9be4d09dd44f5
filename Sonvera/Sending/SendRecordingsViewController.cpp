/*
 * Ties the general send screen to memos: it turns them into items and passes the progresses of
 * sending on to their rows. init() comes first, since setRecordings() needs the coordinator, and
 * setRecordings() comes before sending, since followMemos() pairs the progresses with the memos
 * kept there.
 */
#include "Sonvera/Sending/SendRecordingsViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Controllers/KTUIControllerPresenter.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/Format.h"
#include "Sonvera/Sending/MemoSending.h"
#include "SonveraShared/Settings/UserDefaults.h"

void SendRecordingsViewController::registerScreen() {
    ClassRegistry::shared().add(
        u"KTUISendSelectorViewController"_s,
        [] {
            return make<SendRecordingsViewController>(RecordingAudioManager::sharedRecordingAudioManager());
        },
        KTUIControllerPurpose);
}

void SendRecordingsViewController::init(const RecordingAudioManager::Pointer &coordinator) {
    KTUISendSelectorViewController::init();
    m_coordinator = coordinator;
    setSendSelectorDelegate(sharedFrom(this));
    setShowsEncryptionOption(true);
    // In front of what the memos say of themselves. Without one, a note service would get files without a
    // note.
    setMailBody(u""_s);
    setCanEditAccounts(UserDefaults::isAccountListEditable());
    restoreType();
}

void SendRecordingsViewController::setRecordings(const QList<Recording::Pointer> &recordings) {
    m_recordings = recordings;
    // The items are in the order of m_recordings, so the progress at an index is that of the memo
    // there.
    setItems(MemoSending::itemsForMemos(m_coordinator, recordings));
    if (recordings.size() > 1)
        setTitle(format(localizedText(u"Send-SeveralMemos"_s), recordings.size()));
}

void SendRecordingsViewController::setSendProgresses(const Progresses &progresses) {
    KTUISendSelectorViewController::setSendProgresses(progresses);
    MemoSending::followMemos(m_recordings, progresses);
}

void SendRecordingsViewController::sendSelectorWillDisappear(KTUISendSelectorViewController *) {
    // With a related setting, the screen chooses for that setting, and the type that restoreType()
    // brings back next time stays as it was.
    if (relatedSetting().isEmpty())
        saveType();
}
