/*
 * Checks small property lists that are stored under a key, one file for each, in three forms of
 * file name. The parameterised test puts a file in place by hand, reads it through the notes, and
 * then lets writing, reading and removing fail or succeed in turn. The other tests show that a key
 * cannot lead to another folder and that keys come back in the order of their first writing.
 */
#include "InHouseLibrary/Foundation/Files/WorkNotes.h"

#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Formats/PropertyList.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/QtPrinters.h"

#include <gmock/gmock.h>

namespace {
const QVariantMap one{{"a", 1}}, two{{"a", 2}};

struct Case {
    WorkNotes notes;
    /// As an earlier version has stored it.
    QString nameOfOld;
    QVariantMap contentsOfOld;
};

class WorkNotesTest : public testing::TestWithParam<Case> {};
} // namespace

// In the first form the file name does not reveal the key, so keys() depends on "Key" in the
// contents, and the notes themselves lie under "Values". With an ending given, even an empty one,
// the name is the key plus that ending and the file holds nothing but the notes.
INSTANTIATE_TEST_SUITE_P(Forms, WorkNotesTest,
    testing::Values(
        Case{WorkNotes("Notes A"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad",
            {{"Key", "abc"}, {"Values", one}, {"Begun", 5}}},
        Case{WorkNotes("Notes B", ".plist"), "abc.plist", one}, Case{WorkNotes("Notes C", ""), "abc", one}));

TEST_P(WorkNotesTest, FindsOldNotesAndTellsOfEveryFailure) {
    const auto &[notes, name, contents] = GetParam();
    EXPECT_TRUE(notes.keys().isEmpty());
    EXPECT_FALSE(notes.read("abc"));
    const QString path = notes.pathOf("abc");
    // Stops here on failure, because the folder below is cut out of the path by the length of this
    // name.
    ASSERT_TRUE(path.endsWith(u'/' + name)) << qPrintable(path);
    FileManager &files = FileManager::defaultManager();
    ASSERT_TRUE(files.createFolder(path.chopped(name.size()), true));
    // Written without WorkNotes, so that reading is checked against the stored form and not merely
    // against write().
    ASSERT_TRUE(PropertyList::writeFile(contents, path, PropertyList::Format::Binary));
    EXPECT_EQ(notes.keys(), QStringList("abc"));
    EXPECT_EQ(notes.read("abc"), one);

    for (const auto outlives : {WorkNotes::Outlives::Program, WorkNotes::Outlives::PowerLoss}) {
        Error error;
        {
            // Lives only in this inner block, so the read below works again and can show that the
            // old notes outlived the failed write.
            const FailingFileWrites fullDisk(1);
            EXPECT_FALSE(notes.write("abc", two, outlives, &error));
        }
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace));
        EXPECT_EQ(notes.read("abc"), one);
    }
    EXPECT_TRUE(notes.write("abc", two, WorkNotes::Outlives::Program));
    EXPECT_EQ(notes.read("abc"), two);

    // To read its beginning fails, for root too.
    Error error;
    EXPECT_TRUE(notes.remove("abc"));
    EXPECT_TRUE(notes.remove("abc", &error) && !error) << "there is none";
    // The link needs the path to be free, hence the removal before. Unlike a missing note, one
    // that exists but cannot be read must set the error.
    ASSERT_TRUE(files.createSymbolicLink(path, "/proc/self/mem"));
    EXPECT_FALSE(notes.read("abc", &error));
    EXPECT_TRUE(error);
    EXPECT_TRUE(notes.remove("abc"));
}

// Memos' files say their keys, and may come from anybody.
TEST(WorkNotesTest, NoKeyLeadsOutOfTheFolder) {
    // With the ending added, the key below would name this file if it were used as a path. Its "x"
    // would be lost to write() as well as to remove().
    const QString settings = Containers::library() + u"/Settings.plist"_s;
    FileManager &files = FileManager::defaultManager();
    ASSERT_TRUE(files.createFolder(Containers::library(), true) && files.writeFile("x", settings));
    const WorkNotes notes("Notes E", ".plist");
    const QString key = u"../Settings"_s;
    EXPECT_TRUE(notes.write(key, one, WorkNotes::Outlives::Program));
    EXPECT_EQ(notes.read(key), one);
    EXPECT_TRUE(notes.remove(key));
    EXPECT_FALSE(notes.read(key));
    EXPECT_EQ(files.contentsOfFile(settings), "x");
}

TEST(WorkNotesTest, KeepsTheirOrder) {
    const WorkNotes notes("Notes D");
    // Neither rising nor falling, so sorting by name would show. The slash and the line break must
    // come back unchanged.
    const QStringList keys{"b/\n", "c", "a"};
    for (const QString &key : keys)
        EXPECT_TRUE(notes.write(key, one, WorkNotes::Outlives::Program));
    // Writing a key again must not move it to the end.
    EXPECT_TRUE(notes.write("b/\n", two, WorkNotes::Outlives::Program));
    EXPECT_EQ(notes.keys(), keys);
}
