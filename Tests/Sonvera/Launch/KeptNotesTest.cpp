#include "InHouseLibrary/Foundation/Files/SQLite.h"
#include "Platform/AudioDevices/AudioSession.h"
#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Launch/SonveraAppDelegate.h"
#include "SonveraShared/Model/Files/GroupContainerManager.h"
#include "SonveraShared/Settings/UserDefaults.h"
#include "Tests/Support/Sounds.h"

#include <QApplication>

#include <gtest/gtest.h>

// Who has upgraded edits a memo in another program, and hasn't opened it here before.
TEST(KeptNotes, AreThoseOfMemosThatEarlierVersionsHaveSaved) {
    int count = 1;
    char name[] = "test", *arguments[] = {name, nullptr};
    const QApplication application(count, arguments);
    AudioSession::setShared(make<AudioSession>(std::make_shared<SimulatedAudioDevices>()));
    const QString path = GroupContainerManager::databaseURL().path();
    QString uid;
    {
        const auto former = make<RecordingListWithDBStorage>(path);
        const auto memo = former->addRecording();
        memo->setTitle(u"Interview"_s);
        memo->setFileName(u"Interview.wav"_s, false);
        saveSound(memo->currentURL().path(), tone({44100, 1}, 1, 440));
        memo->setBookmarks(BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.5, u"here"_s)}));
        ASSERT_TRUE(memo->commitSynchronously(true));
        uid = memo->uid();
        former->closeDatabase();
    }
    ASSERT_TRUE(SQLite::execute(SQLite::open(path, std::chrono::seconds(1)).get(),
        "DROP TABLE keptNotes; ALTER TABLE files DROP COLUMN areNotesKept"));

    UserDefaults::setFirstRunDate(Date(0));
    const auto delegate = make<SonveraAppDelegate>();
    delegate->launch({}, {});
    const auto list = RecordingListWithDBStorage::sharedRecordingList();
    const auto isKept = [&] {
        return list->knowsItsRecordings() && list->recordingForUid(uid) &&
               list->recordingsWithoutKeptNotes().isEmpty();
    };
    ASSERT_TRUE(MainLoop::shared().runUntil(isKept, 60));
    const auto memo = list->recordingForUid(uid);
    saveSound(memo->currentURL().path(), tone({44100, 1}, 1, 300));
    ASSERT_TRUE(memo->hydrateFromCurrentURLAndReturnError());
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return memo->bookmarks()->count() == 1; }, 60));
    AppLifecycle::shared()->setState(AppLifecycle::State::Terminating);
}
