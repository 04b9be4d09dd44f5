#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "Platform/Audio/AudioFileWriter.h"
#include "Platform/AudioDevices/AudioSession.h"
#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Launch/SonveraAppDelegate.h"
#include "SonveraShared/Model/Files/GroupContainerManager.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QApplication>

#include <gtest/gtest.h>

namespace {
bool wait(const std::function<bool()> &condition) {
    return MainLoop::shared().runUntil(condition, 60);
}
} // namespace

// The start shows the newest memo at once. That's just the one that was begun before the crash.
TEST(CutOffMemo, GoesWhereItIsEmptyThoughItIsShown) {
    int count = 1;
    char name[] = "test", *arguments[] = {name, nullptr};
    const QApplication application(count, arguments);
    AudioSession::setShared(make<AudioSession>(std::make_shared<SimulatedAudioDevices>()));
    const auto list = RecordingListWithDBStorage::sharedRecordingList();
    ASSERT_TRUE(list->setDatabasePath(GroupContainerManager::databaseURL().path()));
    const auto add = [&](const QString &title, qint64 frames) {
        const auto memo = list->addRecording();
        memo->setTitle(title);
        memo->setFileName(title + u".wav"_s, false);
        const auto writer = AudioFileWriter::create(
            memo->currentURL().path(), {.format = {44100, 1}}, AudioFileWriter::Placement::WhenFinished);
        const std::vector<float> sound(size_t(frames), 0.5f);
        EXPECT_TRUE(writer->write(sound.data(), frames) && writer->finish());
        EXPECT_TRUE(memo->commitSynchronously(true));
        return memo->uid();
    };
    add(u"Former"_s, 44100);
    const QVariantMap asMade{{u"title"_s, u"Begun"_s}, {u"tags"_s, QString()}, {u"star"_s, false}};
    WorkNotes(u"New Memos"_s, u".plist"_s).write(add(u"Begun"_s, 0), asMade, WorkNotes::Outlives::Program);
    list->closeDatabase();

    UserDefaults::setFirstRunDate(Date(0));
    const auto coordinator = RecordingAudioManager::sharedRecordingAudioManager();
    // What was left is looked at once the memo is shown.
    const auto isShown = std::make_shared<Semaphore>();
    const Observation loading =
        coordinator->observe(RecordingAudioManager::recordingListKey, [&](const Change &) {
            if (list->knowsItsRecordings())
                WorkNotes::queue()->async([isShown] { isShown->wait(); });
        });
    const Observation showing =
        coordinator->observe(RecordingAudioManager::recordingKey, [&](const Change &) { isShown->signal(); });
    const auto delegate = make<SonveraAppDelegate>();
    delegate->launch({}, {});
    EXPECT_TRUE(
        wait([&] { return coordinator->recording() && coordinator->recording()->title() == u"Former"; }));
    EXPECT_EQ(list->count(), 1);
    AppLifecycle::shared()->setState(AppLifecycle::State::Terminating);
}
