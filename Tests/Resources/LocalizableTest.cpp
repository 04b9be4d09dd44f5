#include "Platform/Formats/StringTable.h"
#include "Tests/Support/TestFiles.h"

#include <QDir>
#include <QProcess>
#include <QTemporaryDir>

namespace {
const QString tables[] = {u"Resources/en.lproj/Localizable.strings"_s,
    u"Resources/KTLibrary.bundle/English.lproj/Localizable.strings"_s};

/// The exit code and what was printed.
std::pair<int, QString> missingTexts(const QStringList &arguments = {}) {
    QProcess script;
    script.start(sourceFile(u"Scripts/missing-texts"_s), arguments);
    EXPECT_TRUE(script.waitForFinished(60000));
    return {script.exitCode(), QString::fromUtf8(script.readAllStandardOutput())};
}

void write(const QString &path, const QByteArray &contents) {
    QDir().mkpath(QFileInfo(path).path());
    QFile file(path);
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write(contents);
}
} // namespace

TEST(Localizable, TablesAreWholeAndHaveWhatTheCodeAsksFor) {
    for (const QString &table : tables) {
        QFile file(sourceFile(table));
        ASSERT_TRUE(file.open(QFile::ReadOnly));
        int errorLine = -1;
        EXPECT_FALSE(readStringTable(file.readAll(), &errorLine).isEmpty());
        EXPECT_EQ(errorLine, 0) << table.toStdString();
    }
    EXPECT_EQ(missingTexts(), std::pair(0, QString()));
}

TEST(Localizable, MissingAndDoubleKeysAreFound) {
    const QTemporaryDir folder;
    write(folder.filePath(tables[0]), "/* \"old\" = \"\"; */ \"a\" = \"x\"; \"b\" = \"\\\"//\";");
    write(folder.filePath(tables[1]), "\"b\" = \"y\";");
    write(folder.filePath(u"Sonvera/Screen.cpp"_s), R"(// localizedText(u"comment"_s)
localizedText(u"a"_s); bundle->localizedString(u"b"_s, u"value"_s);
localizedText(kind == u"kind"_s ? u"one"_s : u"two, "
    "long"_s); localizedText(u"part"_s + kind);
)");
    EXPECT_EQ(
        missingTexts({folder.path()}), std::pair(1, u"\"b\" stands in the tables 2 times\n"
                                                    "Sonvera/Screen.cpp:3: \"one\" has no text\n"
                                                    "Sonvera/Screen.cpp:3: \"two, long\" has no text\n"_s));
}
