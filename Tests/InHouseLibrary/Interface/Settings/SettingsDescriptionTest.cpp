#include "InHouseLibrary/Interface/Settings/SettingsDescription.h"

#include "Platform/Formats/PropertyList.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

TEST(SettingsDescription, DefaultsComeFromAllPanes) {
    const auto value = [](const QString &key, const QVariant &value) {
        return QVariantMap{
            {u"Type"_qs, u"PSToggleSwitchSpecifier"_qs}, {u"Key"_qs, key}, {u"DefaultValue"_qs, value}};
    };
    const auto pane = [](const QString &key, const QVariant &contents) {
        return QVariantMap{{u"Type"_qs, u"PSChildPaneSpecifier"_qs}, {key, contents}};
    };
    const QTemporaryDir folder;
    const QString file = folder.filePath(u"Child.plist"_qs);
    PropertyList::writeFile(
        QVariantMap{{u"HelperClass"_qs, u"Second"_qs},
            {u"PreferenceSpecifiers"_qs, QVariantList{value(u"a"_qs, 3), value(u"b"_qs, u"@selector:name"_qs),
                                             pane(u"File"_qs, file)}}},
        file, PropertyList::Format::Xml);
    const QVariantMap description{{u"PreferenceSpecifiers"_qs,
        QVariantList{pane(u"File"_qs, file), value(u"a"_qs, 1),
            pane(u"PreferenceSpecifiers"_qs, QVariantList{value(u"c"_qs, true)}), value(u"d"_qs, {})}}};

    EXPECT_EQ(defaultSettingsFromDescription(description), (QVariantMap{{u"a"_qs, 3}, {u"c"_qs, true}}));
    EXPECT_EQ(defaultSettingsFromDescription(description,
                  [](const QString &value, const QString &helperClass) { return helperClass + value; })
                  .value(u"b"_qs),
        u"Second@selector:name"_qs);
    EXPECT_TRUE(settingsDescriptionFromFile(u"/nowhere"_qs).isEmpty());
}
