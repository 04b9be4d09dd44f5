#include "SonveraShared/Model/UserActivityManager.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "SonveraShared/Model/Files/GroupContainerManager.h"
#include "SonveraShared/Model/Recording.h"

namespace {
const QString memosPath = u"/memos/"_s;

UserActivity titledActivity(const QString &partialType, const QString &title) {
    UserActivity activity = UserActivityManager::activityWithPartialType(partialType);
    activity.title = title;
    return activity;
}
} // namespace

QString UserActivityManager::fullTypeFromPartialType(const QString &partialType) {
    return GroupContainerManager::containingAppIdentifier() + u'.' + partialType;
}

bool UserActivityManager::isActivityOfPartialType(const UserActivity &activity, const QString &partialType) {
    return activity.type.endsWith(partialType);
}

bool UserActivityManager::isActivityAudioActivity(const UserActivity &activity) {
    return activity.type.contains(u".audio.");
}

UserActivity UserActivityManager::activityWithPartialType(
    const QString &partialType, const UserActivity &reused) {
    const QString type = fullTypeFromPartialType(partialType);
    return reused.type == type ? reused : UserActivity{type};
}

QVariantMap UserActivityManager::userInfoForOpenUIDActivity(
    const Recording &recording, bool editing, double position) {
    const QString uid = recording.uid();
    if (uid.isEmpty())
        return {};
    QVariantMap info{{UserActivityManagerActivityDocumentURL,
                         u"sonvera://"_s + memosPath + percentEncoded(uid, UrlCharacters::unreserved)},
        {UserActivityManagerActivityEditing, editing},
        {UserActivityManagerActivityFormat, UserActivityManagerActivityCurrentFormat}};
    if (position >= 0 && position <= recording.duration())
        info.insert(UserActivityManagerActivityPosition, position);
    return info;
}

void UserActivityManager::updateUserActivity(
    UserActivity &activity, const Recording &recording, double position, bool editing) {
    activity.title = recording.title();
    activity.userInfo.insert(userInfoForOpenUIDActivity(recording, editing, position));
}

QString UserActivityManager::uidOfOpenUIDActivity(const UserActivity &activity) {
    const Url url =
        Url::fromString(activity.userInfo.value(UserActivityManagerActivityDocumentURL).toString());
    return url.path().startsWith(memosPath) ? url.path().sliced(memosPath.size()) : QString();
}

UserActivity UserActivityManager::createRecordingActivity() {
    return titledActivity(
        UserActivityManagerPartialTypeCreateRecording, localizedText(u"BlankRecordingButtonTitle"_s));
}

UserActivity UserActivityManager::listActivity() {
    return titledActivity(UserActivityManagerPartialTypeListRecordings, localizedText(u"RecordingsTitle"_s));
}

UserActivity UserActivityManager::playActivity() {
    return titledActivity(UserActivityManagerPartialTypePlay, localizedText(u"PlayButtonTitle"_s));
}

UserActivity UserActivityManager::recordActivity() {
    return titledActivity(UserActivityManagerPartialTypeRecord, localizedText(u"RecordButtonTitle"_s));
}

UserActivity UserActivityManager::pauseActivity() {
    return titledActivity(UserActivityManagerPartialTypePause, localizedText(u"PauseButtonTitle"_s));
}

UserActivity UserActivityManager::previousActivity() {
    return titledActivity(UserActivityManagerPartialTypePrevious, localizedText(u"Previous bookmark"_s));
}

UserActivity UserActivityManager::nextActivity() {
    return titledActivity(UserActivityManagerPartialTypeNext, localizedText(u"Next bookmark"_s));
}

QList<UserActivity> UserActivityManager::updateSuggestedSiriShortcuts() {
    return {createRecordingActivity(), listActivity(), playActivity(), recordActivity(), pauseActivity(),
        previousActivity(), nextActivity()};
}
