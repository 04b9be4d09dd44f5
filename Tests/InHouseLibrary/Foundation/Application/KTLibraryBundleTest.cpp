#include "InHouseLibrary/Foundation/Application/KTLibraryBundle.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Formats/StringTable.h"
#include "Platform/Interface/DeviceIdiom.h"

#include <QDir>
#include <QTemporaryDir>

namespace {
class KTLibraryBundleTest : public ::testing::Test {
protected:
    static void SetUpTestSuite() {
        static QTemporaryDir folder;
        qputenv("SONVERA_RESOURCES", folder.path().toUtf8());
        write(u"en.lproj/Localizable.strings"_qs, "\"both\" = \"application\"; \"own\" = \"application\";");
        write(u"ru.lproj/Localizable.strings"_qs, "");
        write(u"KTLibrary.bundle/English.lproj/Localizable.strings"_qs,
            "\"both\" = \"library\"; \"library\" = \"library\";");
        for (const auto &[name, colour] :
            {std::pair(u"Play.png"_qs, Qt::red), {u"KTLibrary.bundle/Play.png"_qs, Qt::blue},
                {u"KTLibrary.bundle/Play~iPad@2x.png"_qs, Qt::green},
                {u"KTLibrary.bundle/Stop.png"_qs, Qt::blue},
                {u"KTLibrary.bundle/Stop~dark.png"_qs, Qt::black}}) {
            QImage image(2, 2, QImage::Format_RGB32);
            image.fill(colour);
            image.save(folder.filePath(name));
        }
    }
    static void write(const QString &name, const QByteArray &contents) {
        const QString path = qEnvironmentVariable("SONVERA_RESOURCES") + u'/' + name;
        QDir().mkpath(QFileInfo(path).path());
        QFile file(path);
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.write(contents);
    }
};
} // namespace

TEST_F(KTLibraryBundleTest, TheApplicationsTextsWinOnceItOverrides) {
    const auto bundle = make<KTLibraryBundle>();
    EXPECT_EQ(bundle->currentLocalization(), u"English"_qs);
    EXPECT_EQ(bundle->localizedStringForKey(u"both"_qs), u"library"_qs);
    bundle->setOverrideBundle(Bundle::mainBundle());
    for (const auto &[key, text] : {std::pair(u"both"_qs, u"application"_qs), {u"own"_qs, u"application"_qs},
             {u"library"_qs, u"library"_qs}, {u"neither"_qs, u"neither"_qs}})
        EXPECT_EQ(bundle->localizedStringForKey(key), text);
}

TEST_F(KTLibraryBundleTest, PicturesComeForTheDeviceAndTheOverrideFirst) {
    const auto bundle = make<KTLibraryBundle>();
    const auto colour = [&](const QString &name) { return bundle->imageNamed(name).pixelColor(0, 0); };
    EXPECT_EQ(colour(u"Play.png"_qs), QColor(Qt::green));
    EXPECT_EQ(bundle->imageNamed(u"Play.png"_qs).devicePixelRatio(), 2);
    setDeviceIdiom(DeviceIdiom::Phone);
    bundle->clearImageCache();
    EXPECT_EQ(colour(u"Play.png"_qs), QColor(Qt::blue));
    bundle->setOverrideBundle(Bundle::mainBundle());
    bundle->clearImageCache();
    EXPECT_EQ(colour(u"Play.png"_qs), QColor(Qt::red));
    setDeviceIdiom(DeviceIdiom::Pad);
    bundle->clearImageCache();
    EXPECT_EQ(colour(u"Play.png"_qs), QColor(Qt::red));
    EXPECT_TRUE(bundle->imageNamed(u"Missing.png"_qs).isNull());
    const InterfaceImage stop = KTLibraryBundle::KT_imageNamed(u"Stop.png"_qs, u"Stop~dark.png"_qs);
    EXPECT_EQ(stop.image(true).pixelColor(0, 0), QColor(Qt::black));
    EXPECT_EQ(stop.image(false).pixelColor(0, 0), QColor(Qt::blue));
}

TEST_F(KTLibraryBundleTest, SettingsHaveVariantsForPads) {
    const QString path = qEnvironmentVariable("SONVERA_RESOURCES") + u"/Settings.plist"_qs;
    ASSERT_TRUE(
        PropertyList::writeFile(QVariantMap{{u"a"_qs, 1}, {u"a~ipad"_qs, 2}, {u"a~iPad"_qs, 3}, {u"b"_qs, 4}},
            path, PropertyList::Format::Xml));
    const KTLibrarySettings settings(path);
    EXPECT_EQ(settings.objectForKey(u"a"_qs).toInt(), 3);
    EXPECT_EQ(settings.objectForKey(u"b"_qs).toInt(), 4);
    setDeviceIdiom(DeviceIdiom::Phone);
    EXPECT_EQ(settings.objectForKey(u"a"_qs).toInt(), 1);
    setDeviceIdiom(DeviceIdiom::Pad);
    EXPECT_FALSE(KTLibrarySettings(u"/missing"_qs).objectForKey(u"a"_qs).isValid());
}

TEST(StringTable, ReadsEscapesAndCommentsAndSaysWhereItStops) {
    int errorLine = -1;
    auto table = readStringTable(
        "/* a \"b\" */ \"k\" = \"say \\\"%1$@\\\"\\n\\U00e9\"; // end\n\"l\"=\"\";", &errorLine);
    EXPECT_EQ(errorLine, 0);
    EXPECT_EQ(table.value(u"k"_qs), u"say \"%1$@\"\né"_qs);
    EXPECT_TRUE(table.contains(u"l"_qs));
    table = readStringTable("\"k\" = \"v\";\n\"broken\" = \"v\"\n", &errorLine);
    EXPECT_EQ(errorLine, 3);
    EXPECT_EQ(table.size(), 1);
}
