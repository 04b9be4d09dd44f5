/*
 * Carries out the commands that the watch sends. A message is moved to the main thread, offered to
 * the sync watch first, and otherwise looked up by its command in a table of member functions that
 * all take the message and the reply. Those act through the screens, the audio manager or the
 * remote control manager. What the replies say about playing, recording and editing isn't stored
 * here but read from the screens and the audio manager once the command has been given. Screens,
 * audio manager and reply may each be missing.
 */
#include "InHouseLibrary/Foundation/Application/KTUIRemoteControlManager.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "InHouseLibrary/Watch/KTMPSharedNowPlayingInfoCenter.h"
#include "InHouseLibrary/Watch/KTNSSharedObjectSyncWatch.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Values.h"
#include "Sonvera/Navigation/RootScreens.h"
#include "Sonvera/Watch/ParentApplicationManager.h"

namespace {
// A message without parameters gives an empty map, so the commands then read an empty string,
// false or an invalid value instead of failing.
QVariantMap parametersOf(const QVariantMap &message) {
    return message.value(ParentApplicationManagerParametersKey).toMap();
}

// A sender that wants no answer leaves the reply empty, and calling an empty std::function would
// throw. An empty map stands for plain success.
void answer(const WatchSession::Reply &reply, const QVariantMap &values = {}) {
    if (reply)
        reply(values);
}

void answerWith(const WatchSession::Reply &reply, const QVariant &value) {
    answer(reply, {{ParentApplicationManagerParametersKey, value}});
}

void refuse(const WatchSession::Reply &reply, const QString &reason) {
    answer(reply, {{ParentApplicationManagerErrorKey, reason}});
}
} // namespace

void ParentApplicationManager::sessionDidReceiveMessage(const QVariantMap &message, const Reply &reply) {
    logger()->debug("Received message");
    // Message and reply are captured by value, because the references may no longer hold when the
    // block runs. A message that the sync watch claims goes no further, and its reply is left to
    // that object.
    onMainWhileAlive(this, [message, reply](ParentApplicationManager &self) {
        if (!self.m_syncWatch || !self.m_syncWatch->processSharedObjectSyncWatchMessage(message, reply))
            self.handleWatchKitExtensionRequest(message, reply);
    });
}

void ParentApplicationManager::handleWatchKitExtensionRequest(
    const QVariantMap &message, const Reply &reply) {
    using Self = ParentApplicationManager;
    // Built once, at the first message. A new command needs an entry here and a method of the same
    // signature.
    static const QHash<QString, void (Self::*)(const QVariantMap &, const Reply &)> commands{
        {ParentApplicationManagerCommandOpen, &Self::executeOpenCommand},
        {ParentApplicationManagerCommandStatus, &Self::executeStatusCommand},
        {ParentApplicationManagerCommandSync, &Self::executeFileSyncCommand},
        {ParentApplicationManagerCommandAddMarker, &Self::executeAddMarkerCommand},
        {ParentApplicationManagerCommandTogglePlayRecordPause, &Self::executePlayRecordPauseCommand},
        {ParentApplicationManagerCommandPreviousTrack, &Self::executePreviousTrackCommand},
        {ParentApplicationManagerCommandNextTrack, &Self::executeNextTrackCommand},
        {ParentApplicationManagerCommandNotifyTransferCompletion, &Self::executeTransferCompletionCommand},
        {ParentApplicationManagerCommandInfo, &Self::executeInfoCommand},
    };
    const QString command = message.value(ParentApplicationManagerCommandKey).toString();
    logger()->debug("Received command: %@", command);
    // An unknown command yields a null member pointer, which is what leads to the refusal.
    if (const auto execute = commands.value(command))
        (this->*execute)(message, reply);
    else
        refuse(reply, u"Command not found"_s);
}

// What is only about to start counts as well, so a reply made right after a command needn't wait
// for the audio to run.
bool ParentApplicationManager::isRunning() const {
    const auto screens = m_screens.lock();
    return (m_coordinator && m_coordinator->isRunningOrStarting()) ||
           (screens && screens->isRecordingOrWaitingForActivation());
}

// Editing means that the recording controller is showing; without screens it's false.
bool ParentApplicationManager::isEditing() const {
    const auto screens = m_screens.lock();
    return screens && !screens->isRecordingControllerHidden();
}

// Always asks for a start, so opening from the watch also plays, or records when editing is set. A
// missing editing flag means playing.
void ParentApplicationManager::executeOpenCommand(const QVariantMap &message, const Reply &reply) {
    const QVariantMap parameters = parametersOf(message);
    executeOpenFileNamed(parameters.value(ParentApplicationManagerCommandOpenFileNameStringKey).toString(),
        parameters.value(ParentApplicationManagerCommandOpenEditingKey).toBool(), true,
        [reply](bool start, bool editing) {
            answerWith(reply, QVariantMap{{ParentApplicationManagerCommandOpenStartKey, start},
                                  {ParentApplicationManagerCommandOpenEditingKey, editing}});
        });
}

void ParentApplicationManager::executeOpenFileNamed(
    const QString &fileName, bool editing, bool shouldStart, const std::function<void(bool, bool)> &reply) {
    const auto screens = m_screens.lock();
    const auto memo = recordingList()->recordingForFileName(fileName);
    if (memo)
        KTAKAnalyticsHelper::logEvent(
            u"Audio/Watch played recording"_s, {.counterName = u"SVWatchPlayedRecording"_s});
    // A memo that only fills the room beside the list was opened by nobody.
    const bool isOpen = memo && screens && m_coordinator && memo == m_coordinator->recording() &&
                        !screens->isPresentedRecordingUnasked();
    // A memo that is open in the wanted mode is left alone, so what runs isn't interrupted. The
    // comparison finds the wrong mode: editing true and controller hidden true are equal, so it
    // switches to recording; editing true and hidden false differ, so nothing happens; editing
    // false and hidden false are equal, so it switches to playing.
    if (screens && memo && (!isOpen || editing == screens->isRecordingControllerHidden())) {
        if (editing)
            screens->presentRecordingAndStartRecording(memo, shouldStart);
        else
            screens->presentRecordingAndStartPlaying(memo, shouldStart);
    } else if (screens && !memo && editing) {
        // Only a request to edit makes a new memo for a name that isn't in the list. A request to
        // play such a name opens nothing, and the reply just gives the present state.
        screens->presentNewRecordingAndStartRecording(shouldStart);
    }
    // Read after the screens have been told, so the watch learns what came of its request and not
    // merely what it asked for.
    if (reply)
        reply(isRunning(), isEditing());
}

void ParentApplicationManager::executeStatusCommand(const QVariantMap &, const Reply &reply) {
    KTMPSharedNowPlayingInfoCenter::defaultCenter()->requestNotifyObservers();
    QVariantMap state{{ParentApplicationManagerCommandOpenStartKey, isRunning()},
        {ParentApplicationManagerCommandOpenEditingKey, isEditing()}};
    // The name is left out when no memo is loaded or it has no file name yet, so the receiver must
    // expect the key to be missing.
    if (const auto memo = m_coordinator ? m_coordinator->recording() : nullptr;
        memo && !memo->fileName().isEmpty())
        state.insert(ParentApplicationManagerCommandOpenFileNameStringKey, memo->fileName());
    answerWith(reply, state);
}

void ParentApplicationManager::executeAddMarkerCommand(const QVariantMap &message, const Reply &reply) {
    const QVariant date = parametersOf(message).value(ParentApplicationManagerCommandAddMarkerDateKey);
    // The date makes up for the time that the message took: sent at 1000 and handled at 1003,
    // secondsSinceNow() is -3 and the offset 3. A date 2 seconds in the future would give -2,
    // which is raised to 0. While nothing runs the position stands still, so the offset stays 0,
    // as it does without a date.
    double offset = 0;
    // The watch's clock may be ahead.
    if (isNumber(date) && m_coordinator && m_coordinator->isRunning())
        offset = std::max(0.0, -Date(date.toDouble()).secondsSinceNow());
    if (m_coordinator && m_coordinator->addBookmarkWithOffset(offset))
        answer(reply);
    else
        refuse(reply, u"No memo is open"_s);
}

void ParentApplicationManager::executePlayRecordPauseCommand(const QVariantMap &, const Reply &reply) {
    // Goes the way of the remote control buttons instead of calling the audio manager. The reply
    // only says that the command was passed on.
    KTUIRemoteControlManager::sharedManager().sendTogglePlayPauseCommand();
    answer(reply);
}

void ParentApplicationManager::executePreviousTrackCommand(const QVariantMap &message, const Reply &reply) {
    executePreviousOrNextTrackCommand(false, message, reply);
}

void ParentApplicationManager::executeNextTrackCommand(const QVariantMap &message, const Reply &reply) {
    executePreviousOrNextTrackCommand(true, message, reply);
}

void ParentApplicationManager::executePreviousOrNextTrackCommand(
    bool next, const QVariantMap &, const Reply &reply) {
    const auto &buttons = KTUIRemoteControlManager::sharedManager();
    if (next)
        buttons.sendNextTrackCommand();
    else
        buttons.sendPreviousTrackCommand();
    // Asked for after the button command, so that the reply names the memo loaded by then. With
    // none loaded the reply is a success without a value.
    if (const auto memo = m_coordinator ? m_coordinator->recording() : nullptr)
        answerWith(reply, memo->fileName());
    else
        answer(reply);
}

void ParentApplicationManager::executeTransferCompletionCommand(const QVariantMap &, const Reply &reply) {
    answer(reply);
}

void ParentApplicationManager::executeInfoCommand(const QVariantMap &message, const Reply &reply) {
    // This command changes nothing, so without a reply there is no point in searching.
    if (!reply)
        return;
    const QVariantMap parameters = parametersOf(message);
    const QVariant uid = parameters.value(ParentApplicationManagerCommandInfoIDKey);
    const QVariant fileName = parameters.value(ParentApplicationManagerCommandInfoFileNameKey);
    if (!uid.isValid() && !fileName.isValid())
        return refuse(reply, u"No identifier nor file name"_s);
    // An identifier takes precedence: if it matches no memo, the request is refused even when a
    // file name was given too.
    const auto memo = uid.isValid() ? recordingList()->recordingForUid(uid.toString())
                                    : recordingList()->recordingForFileName(fileName.toString());
    if (!memo)
        return refuse(
            reply, uid.isValid() ? u"No memo found for identifier"_s : u"No memo found for file name"_s);
    const QVariant duration = parameters.value(ParentApplicationManagerCommandInfoDurationKey);
    // Compared exactly, without tolerance: for a memo of 12.34 seconds, a duration of 12.3 is
    // refused. Without a duration any length will do.
    if (duration.isValid() && duration.toDouble() != memo->duration())
        return refuse(reply, u"No memo found for duration"_s);
    // A memo without a date is reported with the present time, so the reply always has one.
    answerWith(reply, QVariantMap{{ParentApplicationManagerCommandInfoTitleKey, memo->title()},
                          {ParentApplicationManagerCommandInfoIDKey, memo->uid()},
                          {ParentApplicationManagerCommandInfoDateKey,
                              QVariant::fromValue(memo->date().value_or(Date::now()))},
                          {ParentApplicationManagerCommandInfoDurationKey, memo->duration()}});
}
