#include "Sonvera/Import/PendingFiles.h"

#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "Tests/Support/QtPrinters.h"

#include <gmock/gmock.h>

#include <csignal>
#include <unistd.h>

// The only test of this program: those that die are copies of a process that has no threads yet.
TEST(PendingFilesTest, EachRunGoesOnWithWhatTheOnesBeforeHaveLeft) {
    const auto fileNamed = [](const QString &name) { return Url::fromFilePath(u"/memos/"_s + name, false); };
    const auto beginAndDie = [&] {
        const QStringList identifiers =
            PendingFiles::add({fileNamed(u"a"_s), fileNamed(u"b"_s), fileNamed(u"ç"_s)});
        PendingFiles::waitUntilAdded();
        PendingFiles::remove(identifiers[1]);
        PendingFiles::remove(identifiers[1]);
        ::kill(::getpid(), SIGKILL);
    };
    const auto goOnAndDie = [&] {
        for (const PendingFiles::Entry &entry : PendingFiles::takeLeft())
            if (entry.file == fileNamed(u"a"_s))
                PendingFiles::remove(entry.identifier);
        ::kill(::getpid(), SIGKILL);
    };
    EXPECT_EXIT(beginAndDie(), testing::KilledBySignal(SIGKILL), "");
    EXPECT_EXIT(goOnAndDie(), testing::KilledBySignal(SIGKILL), "");
    const auto left = PendingFiles::takeLeft();
    ASSERT_EQ(left.size(), 1);
    EXPECT_EQ(left[0].file, fileNamed(u"ç"_s));
    EXPECT_TRUE(PendingFiles::takeLeft().isEmpty());
    PendingFiles::remove(left[0].identifier);
    EXPECT_TRUE(WorkNotes(u"File Imports"_s).keys().isEmpty());
}
