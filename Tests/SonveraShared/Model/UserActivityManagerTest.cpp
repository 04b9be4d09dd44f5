/*
 * Checks that an open memo can be written into a user activity and found again from it, with its
 * uid and its position, and that activities of different types don't mix. The last test fixes
 * which shortcuts are suggested, in which order, and which of them count as audio.
 */
#include "SonveraShared/Model/UserActivityManager.h"

#include "SonveraShared/Model/Recording.h"
#include "Tests/Support/QtPrinters.h"

#include <gtest/gtest.h>

using namespace UserActivityManager;

TEST(UserActivityManager, AnOpenMemoIsFoundAgainWhereItWas) {
    const auto memo = make<Recording>(RecordingRow{.title = u"Talk"_s, .duration = 60}, nullptr, nullptr);
    UserActivity activity = activityWithPartialType(UserActivityManagerPartialTypeOpenUID);
    activity.userInfo = {{u"other"_s, 1}};
    updateUserActivity(activity, *memo, 5, true);
    EXPECT_EQ(activity.title, u"Talk");
    // Without a uid the memo could not be found again, so nothing but the title is taken over, and
    // entries of others stay.
    EXPECT_EQ(activity.userInfo, (QVariantMap{{u"other"_s, 1}})) << "it has no uid";

    // As memos of the first versions have them.
    memo->setUid(u"Über 50%/1.m4a"_s);
    const struct {
        double position;
        QVariant told;
    } cases[] = {{-1, {}}, {0, 0.0}, {60, 60.0}, {60.1, {}}};
    for (const auto &[position, told] : cases) {
        UserActivity open{activity.type};
        updateUserActivity(open, *memo, position, true);
        EXPECT_EQ(open.userInfo.value(UserActivityManagerActivityPosition), told) << position;
        EXPECT_EQ(uidOfOpenUIDActivity(open), memo->uid());
        // An activity of the wanted type is used again with all it holds; one of another type is
        // replaced by a new, empty one.
        EXPECT_EQ(activityWithPartialType(UserActivityManagerPartialTypeOpenUID, open), open);
        EXPECT_EQ(activityWithPartialType(UserActivityManagerPartialTypePlay, open),
            (UserActivity{u"com.vexmora.Sonvera2.audio.play"_s}));
    }
    EXPECT_EQ(uidOfOpenUIDActivity(playActivity()), QString());
}

TEST(UserActivityManager, SuggestsWhatTheApplicationCanDo) {
    QStringList types;
    for (const UserActivity &activity : updateSuggestedSiriShortcuts()) {
        types << activity.type.sliced(u"com.vexmora.Sonvera2."_s.size());
        EXPECT_FALSE(activity.title.isEmpty()) << qPrintable(activity.type);
        // The type has been appended before this check, so the first two, create and list, are not
        // audio and the rest are.
        EXPECT_EQ(isActivityAudioActivity(activity), types.size() > 2);
    }
    EXPECT_EQ(types, (QStringList{u"create"_s, u"list"_s, u"audio.play"_s, u"audio.record"_s,
                         u"audio.pause"_s, u"audio.previous"_s, u"audio.next"_s}));
}
