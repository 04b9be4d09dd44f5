/*
 * Checks that default values are gathered from a settings description and its child panes, whether
 * these stand in another file or in a nested list, and that a missing file gives an empty
 * description.
 */
#include "InHouseLibrary/Interface/Settings/SettingsDescription.h"

#include "Platform/Formats/PropertyList.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

TEST(SettingsDescription, DefaultsComeFromAllPanes) {
    const auto value = [](const QString &key, const QVariant &value) {
        return QVariantMap{
            {u"Type"_s, u"PSToggleSwitchSpecifier"_s}, {u"Key"_s, key}, {u"DefaultValue"_s, value}};
    };
    const auto pane = [](const QString &key, const QVariant &contents) {
        return QVariantMap{{u"Type"_s, u"PSChildPaneSpecifier"_s}, {key, contents}};
    };
    const QTemporaryDir folder;
    const QString file = folder.filePath(u"Child.plist"_s);
    PropertyList::writeFile(
        QVariantMap{{u"HelperClass"_s, u"Second"_s},
            {u"PreferenceSpecifiers"_s,
                QVariantList{value(u"a"_s, 3), value(u"b"_s, u"@selector:name"_s), pane(u"File"_s, file)}}},
        file, PropertyList::Format::Xml);
    const QVariantMap description{{u"PreferenceSpecifiers"_s,
        QVariantList{pane(u"File"_s, file), value(u"a"_s, 1),
            pane(u"PreferenceSpecifiers"_s, QVariantList{value(u"c"_s, true)}), value(u"d"_s, {})}}};

    // The child file comes first and sets "a" to 3, so the later 1 doesn't count. "d" has no
    // value, and "b" is left out as nothing resolves its selector.
    EXPECT_EQ(defaultSettingsFromDescription(description), (QVariantMap{{u"a"_s, 3}, {u"c"_s, true}}));
    // The function must be given the helper class of the file that holds the value, here "Second".
    EXPECT_EQ(defaultSettingsFromDescription(description,
                  [](const QString &value, const QString &helperClass) { return helperClass + value; })
                  .value(u"b"_s),
        u"Second@selector:name"_s);
    EXPECT_TRUE(settingsDescriptionFromFile(u"/nowhere"_s).isEmpty());
}
