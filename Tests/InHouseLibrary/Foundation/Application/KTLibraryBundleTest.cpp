/*
 * Looks up texts, pictures and settings that may exist in several variants, and checks which one
 * wins. The suite fills one temporary folder, holding an application's resources with the
 * library's bundle inside, and publishes its path through an environment variable that the tests
 * read again. Tests then switch the override bundle and the device idiom. The idiom is shared by
 * the whole process and expected to be Pad at the start, so tests that change it set it back. The
 * string table parser is tested by itself at the end.
 */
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
        // Static, so that the folder outlives this function and is still there when the tests read
        // from it.
        static QTemporaryDir folder;
        qputenv("SONVERA_RESOURCES", folder.path().toUtf8());
        write(u"en.lproj/Localizable.strings"_s, "\"both\" = \"application\"; \"own\" = \"application\";");
        write(u"ru.lproj/Localizable.strings"_s, "");
        // This also creates the KTLibrary.bundle folder. It must come before the pictures, as
        // QImage::save doesn't create missing folders.
        write(u"KTLibrary.bundle/English.lproj/Localizable.strings"_s,
            "\"both\" = \"library\"; \"library\" = \"library\";");
        // The colour of a picture tells which file was loaded: red is the application's, blue the
        // library's plain one, green its variant for pads and black its dark one.
        for (const auto &[name, colour] :
            {std::pair(u"Play.png"_s, Qt::red), {u"KTLibrary.bundle/Play.png"_s, Qt::blue},
                {u"KTLibrary.bundle/Play~iPad@2x.png"_s, Qt::green},
                {u"KTLibrary.bundle/Stop.png"_s, Qt::blue},
                {u"KTLibrary.bundle/Stop~dark.png"_s, Qt::black}}) {
            QImage image(2, 2, QImage::Format_RGB32);
            image.fill(colour);
            image.save(folder.filePath(name));
        }
    }
    static void write(const QString &name, const QByteArray &contents) {
        const QString path = qEnvironmentVariable("SONVERA_RESOURCES") + u'/' + name;
        QDir().mkpath(QFileInfo(path).path());
        QFile file(path);
        // ASSERT_TRUE can only be used in a function that returns void, and on failure it leaves
        // just this function, not the set-up that called it.
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.write(contents);
    }
};
} // namespace

TEST_F(KTLibraryBundleTest, TheApplicationsTextsWinOnceItOverrides) {
    const auto bundle = make<KTLibraryBundle>();
    EXPECT_EQ(bundle->currentLocalization(), u"English"_s);
    EXPECT_EQ(bundle->localizedStringForKey(u"both"_s), u"library"_s);
    // From here the application's text for "both" wins, "library" still comes from the library's
    // own table, and a key found in neither table is returned as its own text.
    bundle->setOverrideBundle(Bundle::mainBundle());
    for (const auto &[key, text] : {std::pair(u"both"_s, u"application"_s), {u"own"_s, u"application"_s},
             {u"library"_s, u"library"_s}, {u"neither"_s, u"neither"_s}})
        EXPECT_EQ(bundle->localizedStringForKey(key), text);
}

TEST_F(KTLibraryBundleTest, PicturesComeForTheDeviceAndTheOverrideFirst) {
    const auto bundle = make<KTLibraryBundle>();
    const auto colour = [&](const QString &name) { return bundle->imageNamed(name).pixelColor(0, 0); };
    EXPECT_EQ(colour(u"Play.png"_s), QColor(Qt::green));
    // The ratio comes from the @2x in the name of the file that was chosen, although the caller
    // asked for plain Play.png.
    EXPECT_EQ(bundle->imageNamed(u"Play.png"_s).devicePixelRatio(), 2);
    setDeviceIdiom(DeviceIdiom::Phone);
    // A picture found earlier could otherwise be returned again, so the cache is cleared after
    // each change of idiom or override.
    bundle->clearImageCache();
    EXPECT_EQ(colour(u"Play.png"_s), QColor(Qt::blue));
    bundle->setOverrideBundle(Bundle::mainBundle());
    bundle->clearImageCache();
    EXPECT_EQ(colour(u"Play.png"_s), QColor(Qt::red));
    setDeviceIdiom(DeviceIdiom::Pad);
    bundle->clearImageCache();
    // The place counts before the variant: the override's plain picture wins on a pad, though the
    // library has one made for pads.
    EXPECT_EQ(colour(u"Play.png"_s), QColor(Qt::red));
    EXPECT_TRUE(bundle->imageNamed(u"Missing.png"_s).isNull());
    const InterfaceImage stop = KTLibraryBundle::KT_imageNamed(u"Stop.png"_s, u"Stop~dark.png"_s);
    EXPECT_EQ(stop.image(true).pixelColor(0, 0), QColor(Qt::black));
    EXPECT_EQ(stop.image(false).pixelColor(0, 0), QColor(Qt::blue));
}

TEST_F(KTLibraryBundleTest, SettingsHaveVariantsForPads) {
    const QString path = qEnvironmentVariable("SONVERA_RESOURCES") + u"/Settings.plist"_s;
    ASSERT_TRUE(
        PropertyList::writeFile(QVariantMap{{u"a"_s, 1}, {u"a~ipad"_s, 2}, {u"a~iPad"_s, 3}, {u"b"_s, 4}},
            path, PropertyList::Format::Xml));
    const KTLibrarySettings settings(path);
    // On a pad, a~iPad is preferred to a~ipad and to plain a, while b has no variant and falls
    // back to its plain value.
    EXPECT_EQ(settings.objectForKey(u"a"_s).toInt(), 3);
    EXPECT_EQ(settings.objectForKey(u"b"_s).toInt(), 4);
    setDeviceIdiom(DeviceIdiom::Phone);
    // The same object now answers 1, so the variant is chosen at each lookup and not when the file
    // is read.
    EXPECT_EQ(settings.objectForKey(u"a"_s).toInt(), 1);
    setDeviceIdiom(DeviceIdiom::Pad);
    EXPECT_FALSE(KTLibrarySettings(u"/missing"_s).objectForKey(u"a"_s).isValid());
}

TEST(StringTable, ReadsEscapesAndCommentsAndSaysWhereItStops) {
    int errorLine = -1;
    // After C++ has resolved its own escapes, the parser still sees \", \n and \U00e9 and must
    // resolve them itself. The quotes inside the comment must not start a string.
    auto table = readStringTable(
        "/* a \"b\" */ \"k\" = \"say \\\"%1$@\\\"\\n\\U00e9\"; // end\n\"l\"=\"\";", &errorLine);
    EXPECT_EQ(errorLine, 0);
    EXPECT_EQ(table.value(u"k"_s), u"say \"%1$@\"\né"_s);
    EXPECT_TRUE(table.contains(u"l"_s));
    table = readStringTable("\"k\" = \"v\";\n\"broken\" = \"v\"\n", &errorLine);
    EXPECT_EQ(errorLine, 3);
    EXPECT_EQ(table.size(), 1);
}
