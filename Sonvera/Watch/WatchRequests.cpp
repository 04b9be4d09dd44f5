#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Values.h"
#include "Sonvera/Watch/ParentApplicationManager.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {
QVariantMap parametersOf(const QVariantMap &reply) {
    return reply.value(ParentApplicationManagerParametersKey).toMap();
}

/// What the other side refused.
Error errorOf(const QVariantMap &reply) {
    const QVariant text = reply.value(ParentApplicationManagerErrorKey);
    return isText(text) ? Error(ParentApplicationManagerErrorDomain, -1, text.toString()) : Error();
}

Error noSuchFile() {
    return Error::cocoa(CocoaError::FileNoSuchFile);
}
} // namespace

std::shared_ptr<WatchSession> ParentApplicationManager::reachableSession() const {
    const auto session = wcsession();
    return session && session->isPaired() && session->isWatchAppInstalled() && session->isReachable()
               ? session
               : nullptr;
}

void ParentApplicationManager::sendCommand(const QString &command, const QVariant &parameters,
    const std::function<void(const QVariantMap &, const Error &)> &withReply) {
    logger()->debug("Sending command: %@", command);
    QVariantMap message{{ParentApplicationManagerCommandKey, command}};
    if (parameters.isValid())
        message.insert(ParentApplicationManagerParametersKey, parameters);
    const auto fail = [command, withReply](const Error &error) {
        logger()->error("Error sending command %@: %@", command, error.localizedDescription());
        if (withReply)
            withReply({}, error);
    };
    const auto session = reachableSession();
    if (!session) {
        fail(Error::url(UrlError::CannotConnectToHost));
        return;
    }
    session->sendMessage(
        message,
        [command, withReply](const QVariantMap &reply) {
            logger()->debug("Finished sending command: %@", command);
            if (withReply)
                MainLoop::shared().post([withReply, reply] { withReply(reply, errorOf(reply)); });
        },
        [fail](const Error &error) { MainLoop::shared().post([fail, error] { fail(error); }); });
}

void ParentApplicationManager::sendCommand(
    const QString &command, const QVariant &parameters, const Completion &withSimpleReply) {
    sendCommand(command, parameters, [withSimpleReply](const QVariantMap &, const Error &error) {
        if (withSimpleReply)
            withSimpleReply(error);
    });
}

void ParentApplicationManager::sendOpenMemo(const Recording::Pointer &memo, bool editing,
    const std::function<void(bool, bool, const Error &)> &reply) {
    QVariantMap parameters{{ParentApplicationManagerCommandOpenEditingKey, editing}};
    if (memo && !memo->fileName().isEmpty())
        parameters.insert(ParentApplicationManagerCommandOpenFileNameStringKey, memo->fileName());
    sendCommand(ParentApplicationManagerCommandOpen, parameters,
        [reply](const QVariantMap &answer, const Error &error) {
            const QVariantMap state = parametersOf(answer);
            reply(state.value(ParentApplicationManagerCommandOpenStartKey).toBool(),
                state.value(ParentApplicationManagerCommandOpenEditingKey).toBool(), error);
        });
}

void ParentApplicationManager::sendStatusRequestWithReply(
    const std::function<void(const Recording::Pointer &, bool, bool, const Error &)> &reply) {
    sendCommand(ParentApplicationManagerCommandStatus, {},
        [list = recordingList(), reply](const QVariantMap &answer, const Error &error) {
            const QVariantMap state = parametersOf(answer);
            reply(list->recordingForFileName(
                      state.value(ParentApplicationManagerCommandOpenFileNameStringKey).toString()),
                state.value(ParentApplicationManagerCommandOpenStartKey).toBool(),
                state.value(ParentApplicationManagerCommandOpenEditingKey).toBool(), error);
        });
}

void ParentApplicationManager::sendFileSyncRequestWithReply(const Completion &reply) {
    const QString tag = UserDefaults::databaseModificationTag();
    sendCommand(ParentApplicationManagerCommandSync, tag.isNull() ? QVariant() : QVariant(tag), reply);
}

void ParentApplicationManager::sendAddMarkerWithOffset(double seconds, const Completion &reply) {
    const QVariantMap parameters{{ParentApplicationManagerCommandAddMarkerDateKey,
        Date::now().addingSeconds(-seconds).secondsSince2001()}};
    sendCommand(ParentApplicationManagerCommandAddMarker, parameters, reply);
}

void ParentApplicationManager::sendTogglePlayRecordPauseRequestWithReply(const Completion &reply) {
    sendCommand(ParentApplicationManagerCommandTogglePlayRecordPause, {}, reply);
}

void ParentApplicationManager::sendTrackRequest(const QString &command, const MemoReply &reply) {
    sendCommand(command, {}, [list = recordingList(), reply](const QVariantMap &answer, const Error &error) {
        reply(list->recordingForFileName(answer.value(ParentApplicationManagerParametersKey).toString()),
            error);
    });
}

void ParentApplicationManager::sendPreviousTrackRequestWithReply(const MemoReply &reply) {
    sendTrackRequest(ParentApplicationManagerCommandPreviousTrack, reply);
}

void ParentApplicationManager::sendNextTrackRequestWithReply(const MemoReply &reply) {
    sendTrackRequest(ParentApplicationManagerCommandNextTrack, reply);
}

void ParentApplicationManager::sendTransferCompletionRequest(
    const QString &fileName, const Completion &withReply) {
    if (!fileName.isEmpty())
        sendCommand(ParentApplicationManagerCommandNotifyTransferCompletion,
            QVariantMap{{ParentApplicationManagerCommandNotifyTransferCompletionFileNameStringKey, fileName}},
            withReply);
    else if (withReply)
        withReply(noSuchFile());
}

void ParentApplicationManager::sendInfoRequestWithIdentifier(
    const QString &uid, const QString &fileName, std::optional<double> duration, const MemoReply &reply) {
    QVariantMap parameters;
    if (!uid.isEmpty())
        parameters.insert(ParentApplicationManagerCommandInfoIDKey, uid);
    else if (!fileName.isEmpty())
        parameters.insert(ParentApplicationManagerCommandInfoFileNameKey, fileName);
    else
        return reply(nullptr, noSuchFile());
    if (duration)
        parameters.insert(ParentApplicationManagerCommandInfoDurationKey, *duration);
    sendCommand(ParentApplicationManagerCommandInfo, parameters,
        [reply](const QVariantMap &answer, const Error &error) {
            if (error)
                return reply(nullptr, error);
            const QVariantMap values = parametersOf(answer);
            const RecordingRow row{
                .uid = values.value(ParentApplicationManagerCommandInfoIDKey).toString(),
                .title = values.value(ParentApplicationManagerCommandInfoTitleKey).toString(),
                .date = dateOf(values.value(ParentApplicationManagerCommandInfoDateKey)),
                .duration = values.value(ParentApplicationManagerCommandInfoDurationKey).toDouble(),
            };
            reply(make<Recording>(row, nullptr, nullptr), {});
        });
}
