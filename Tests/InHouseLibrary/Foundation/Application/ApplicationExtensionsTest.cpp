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
    write(data.filePath(u"applications/phone.desktop"_qs),
        "[Desktop Entry]\nType=Application\nName=Phone\nExec=true %u\n");
    write(data.filePath(u"applications/mimeapps.list"_qs),
        "[Default Applications]\nx-scheme-handler/tel=phone.desktop\n");
    EXPECT_TRUE(KT_canOpenURL(Url::fromString(u"tel:123"_qs)));
    EXPECT_FALSE(KT_canOpenURL(Url::fromString(u"nobodyknowsit:123"_qs)));
}

TEST(ApplicationExtensions, GatherTextsOfAllLanguages) {
    const QTemporaryDir folder;
    write(folder.filePath(u"Base.lproj/Watch.strings"_qs), "\"Go\" = \"Go\";");
    write(folder.filePath(u"de.lproj/Watch.strings"_qs), "\"Go\" = \"Los\";");
    write(folder.filePath(u"fr.lproj/Other.strings"_qs), "");
    const auto bundle = Bundle::bundleWithPath(folder.path());
    const auto texts = KT_localizedStringDictionaryForKeys(*bundle, {u"Go"_qs, u"Stop"_qs}, u"Watch"_qs);
    EXPECT_EQ(texts[u"Go"_qs], (QHash<QString, QString>{{u"en"_qs, u"Go"_qs}, {u"de"_qs, u"Los"_qs}}));
    EXPECT_EQ(texts[u"Stop"_qs][u"de"_qs], u"Stop"_qs);
}
