#include "Platform/Files/MappedFile.h"

#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"

#include <QTemporaryDir>

#include <unistd.h>

namespace {
TEST(MappedFileTest, ChecksRangesAndKeepsTheBytes) {
    FileManager &files = FileManager::defaultManager();
    QTemporaryDir foreign;
    const QByteArray contents = QByteArray(10000, 'x') + "0123456789";
    for (const QString &folder : {Containers::documents(), foreign.path()}) {
        SCOPED_TRACE(folder.toStdString());
        const QString path = folder + "/data";
        ASSERT_TRUE(files.writeFile(contents, path));
        MappedFile digits = MappedFile::open(path, nullptr, 10000);
        EXPECT_EQ(digits.view(), "0123456789");
        Error error;
        EXPECT_TRUE(MappedFile::open(path, &error, 10001, 10).isNull());
        EXPECT_TRUE(MappedFile::open(path, &error, 1, std::numeric_limits<qint64>::max()).isNull());
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileReadCorruptFile));
        EXPECT_TRUE(digits.slice(5, 6).isNull());

        const MappedFile slice = digits.slice(4, 4).slice(1, 2);
        digits = {};
        files.writeFile("short", path);
        EXPECT_EQ(slice.toByteArray(), "56");

        ASSERT_TRUE(files.writeFile({}, path));
        EXPECT_FALSE(MappedFile::open(path, &error).isNull());
        EXPECT_TRUE(MappedFile::open(path, &error).isEmpty());
    }
    EXPECT_TRUE(MappedFile::open(foreign.path()).isNull());
}

TEST(MappedFileTest, OutlivesAFileThatIsCutShort) {
    for (const int size : {100000, 20 << 20}) {
        const QString path = Containers::documents() + "/data";
        ASSERT_TRUE(FileManager::defaultManager().writeFile("y" + QByteArray(size, 'x'), path));
        const MappedFile file = MappedFile::open(path, nullptr, 1);
        ASSERT_EQ(::truncate(path.toUtf8().constData(), 0), 0);
        EXPECT_EQ(file.view().count('x'), size);
    }
}
} // namespace
