#pragma once

#include <QVariantMap>

class Recording;

/// Something that the user does in the application, or asks it for from outside.
struct UserActivity {
    /// The application's identifier, "." and one of the partial types.
    QString type;
    QString title = {};
    QVariantMap userInfo = {};

    bool operator==(const UserActivity &) const = default;
};

// Partial types
inline const QString UserActivityManagerPartialTypeCreateRecording = u"create"_s;
inline const QString UserActivityManagerPartialTypeListRecordings = u"list"_s;
inline const QString UserActivityManagerPartialTypeOpenUID = u"open.uid"_s;
inline const QString UserActivityManagerPartialTypePlay = u"audio.play"_s;
inline const QString UserActivityManagerPartialTypeRecord = u"audio.record"_s;
inline const QString UserActivityManagerPartialTypePause = u"audio.pause"_s;
/// Bookmarks, like the next one.
inline const QString UserActivityManagerPartialTypePrevious = u"audio.previous"_s;
inline const QString UserActivityManagerPartialTypeNext = u"audio.next"_s;

// What the user info of an open memo holds
/// The memo's address: "sonvera:///memos/" and its uid.
inline const QString UserActivityManagerActivityDocumentURL = u"NSUserActivityDocumentURL"_s;
/// Seconds; missing for none.
inline const QString UserActivityManagerActivityPosition = u"position"_s;
/// Whether it's shown for recording and editing.
inline const QString UserActivityManagerActivityEditing = u"editing"_s;
inline const QString UserActivityManagerActivityFormat = u"format"_s;
inline const QString UserActivityManagerActivityCurrentFormat = u"1.0.0"_s;

/// Names and builds the activities that the application understands.
namespace UserActivityManager {
QString fullTypeFromPartialType(const QString &partialType);
bool isActivityOfPartialType(const UserActivity &activity, const QString &partialType);
/// Whether it's one for whoever plays and records.
bool isActivityAudioActivity(const UserActivity &activity);
/// The given one if it has that type, else a new one.
UserActivity activityWithPartialType(const QString &partialType, const UserActivity &reused = {});

/// Empty for a memo without uid. A position outside the memo is left out.
QVariantMap userInfoForOpenUIDActivity(const Recording &recording, bool editing, double position);
/// What is open now. What else the activity says stays.
void updateUserActivity(UserActivity &activity, const Recording &recording, double position, bool editing);
/// The uid in the address of an open memo; null without one.
QString uidOfOpenUIDActivity(const UserActivity &activity);

UserActivity createRecordingActivity();
UserActivity listActivity();
UserActivity playActivity();
UserActivity recordActivity();
UserActivity pauseActivity();
UserActivity previousActivity();
UserActivity nextActivity();
/// What the system may suggest to the user: the seven above, in this order. No desktop takes suggestions, so
/// they are only answered.
QList<UserActivity> updateSuggestedSiriShortcuts();
} // namespace UserActivityManager
