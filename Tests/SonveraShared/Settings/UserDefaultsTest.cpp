#include "SonveraShared/Settings/UserDefaults.h"

#include "InHouseLibrary/Interface/Settings/SettingsDescription.h"
#include "Platform/Settings/Bundle.h"
#include "Tests/Support/QtPrinters.h"

#include <gtest/gtest.h>

namespace {

/// Every text that the description names, those of child panes included.
QStringList textsOfDescription(const QVariantMap &description) {
    QStringList texts;
    for (const QVariant &entry : description.value(u"PreferenceSpecifiers"_s).toList()) {
        const QVariantMap values = entry.toMap();
        for (const char *key :
            {"Title", "FooterText", "EditingFooterText", "ConfirmMessage", "ConfirmDestructive"})
            texts.append(values.value(QLatin1String(key)).toString());
        texts += values.value(u"Titles"_s).toStringList() + textsOfDescription(values);
    }
    texts.removeAll(QString());
    return texts;
}

} // namespace

TEST(UserDefaults, FirstStartHasTheDescriptionsDefaults) {
    EXPECT_EQ(UserDefaults::defaultRecordingQuality(), 2);
    EXPECT_EQ(UserDefaults::defaultRecordingTitle(), u"$y-$M-$d $H:$m"_s);
    EXPECT_TRUE(UserDefaults::isTrashcanEnabled());
    EXPECT_FLOAT_EQ(UserDefaults::defaultSoundActivationLevel(), 0.1F);
    EXPECT_EQ(UserDefaults::skipForwardTime(), 15);
    EXPECT_EQ(UserDefaults::webDAVServerPreferedHTTPPort(), 8080);
    // What no screen shows has none.
    EXPECT_FALSE(UserDefaults::isShowLogSettings());
    EXPECT_TRUE(UserDefaults::recordingsFormat().isNull());
    EXPECT_FALSE(UserDefaults::firstRunDate());
    EXPECT_TRUE(UserDefaults::webDAVPassword().isNull());
}

TEST(UserDefaults, EveryTextOfTheDescriptionIsInTheTable) {
    const QStringList keys = textsOfDescription(settingsDescriptionFromFile(u"Root"_s));
    EXPECT_GT(keys.size(), 80);
    for (const QString &key : keys)
        EXPECT_NE(Bundle::mainBundle()->localizedString(key), key);
}

TEST(UserDefaults, KeepsWhatIsSetAndForgetsWhatIsAbsent) {
    UserDefaults::setDefaultRecordingTitle(u""_s);
    EXPECT_FALSE(UserDefaults::defaultRecordingTitle().isNull());
    EXPECT_TRUE(UserDefaults::defaultRecordingTitle().isEmpty());
    UserDefaults::setDefaultRecordingTitle({});
    EXPECT_EQ(UserDefaults::defaultRecordingTitle(), u"$y-$M-$d $H:$m"_s);

    UserDefaults::setSuggestedTitles({u"a"_s, u"b"_s});
    EXPECT_EQ(UserDefaults::suggestedTitles(), (QStringList{u"a"_s, u"b"_s}));
    UserDefaults::setFirstRunDate(Date(5));
    EXPECT_EQ(UserDefaults::firstRunDate(), Date(5));
    UserDefaults::setFirstRunDate({});
    EXPECT_FALSE(UserDefaults::firstRunDate());
    UserDefaults::setObjectsForKeys(
        {{u"defaultQuality"_s, 3}, {u"InputGains"_s, QVariantMap{{u"x"_s, 0.5}}}});
    EXPECT_EQ(UserDefaults::defaultRecordingQuality(), 3);
    EXPECT_EQ(UserDefaults::inputGains().value(u"x"_s), 0.5);
}

TEST(UserDefaults, TheDaysFirstMemoCountsOne) {
    EXPECT_EQ(UserDefaults::createdRecordingsDailyCount(), 1);
    UserDefaults::incrementCreatedRecordingsDailyCount();
    EXPECT_EQ(UserDefaults::createdRecordingsDailyCount(), 2);
}
