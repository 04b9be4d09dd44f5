#include "InHouseLibrary/Foundation/Application/ApplicationExtensions.h"

#include "Platform/Settings/Bundle.h"
#include "Tests/Support/QtPrinters.h"

#include <QDir>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {
void write(const QString &path, const QByteArray &contents) {
    QDir().mkpath(QFileInfo(path).path());
    QFile file(path);
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write(contents);
}
} // namespace

TEST(ApplicationExtensions, KnowTheProgramsForAddresses) {
    const QTemporaryDir data;
    qputenv("XDG_DATA_HOME", data.path().toUtf8());
    write(data.filePath(u"applications/phone.desktop"_s),
        "[Desktop Entry]\nType=Application\nName=Phone\nExec=true %u\n");
    write(data.filePath(u"applications/mimeapps.list"_s),
        "[Default Applications]\nx-scheme-handler/tel=phone.desktop\n");
    EXPECT_TRUE(KT_canOpenURL(Url::fromString(u"tel:123"_s)));
    EXPECT_FALSE(KT_canOpenURL(Url::fromString(u"nobodyknowsit:123"_s)));
}

TEST(ApplicationExtensions, GatherTextsOfAllLanguages) {
    const QTemporaryDir folder;
    write(folder.filePath(u"Base.lproj/Watch.strings"_s), "\"Go\" = \"Go\";");
    write(folder.filePath(u"de.lproj/Watch.strings"_s), "\"Go\" = \"Los\";");
    write(folder.filePath(u"fr.lproj/Other.strings"_s), "");
    const auto bundle = Bundle::bundleWithPath(folder.path());
    const auto texts = KT_localizedStringDictionaryForKeys(*bundle, {u"Go"_s, u"Stop"_s}, u"Watch"_s);
    EXPECT_EQ(texts[u"Go"_s], (QHash<QString, QString>{{u"en"_s, u"Go"_s}, {u"de"_s, u"Los"_s}}));
    EXPECT_EQ(texts[u"Stop"_s][u"de"_s], u"Stop"_s);
}
