// Labels: threads
#include "Sonvera/Watch/ParentApplicationManager.h"

#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Watch/KTMPSharedNowPlayingInfoCenter.h"
#include "Platform/Files/Containers.h"
#include "SonveraShared/Model/Files/GroupContainerManager.h"
#include "Tests/Sonvera/Coordinator/CoordinatorTest.h"
#include "Tests/Sonvera/QuietScreens.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/MemoWork.h"
#include "Tests/Support/WatchPair.h"

#include <QDirIterator>

namespace {
/// Notes what it's asked to show.
class Screens : public QuietScreens {
public:
    Recording::Pointer presentNewRecordingAndStartRecording(bool starts) override {
        asked << u"new %1"_s.arg(starts);
        return nullptr;
    }
    void presentRecordingAndStartPlaying(const Recording::Pointer &memo, bool starts) override {
        asked << u"play %1 %2"_s.arg(memo->title()).arg(starts);
    }
    void presentRecordingAndStartRecording(const Recording::Pointer &memo, bool starts) override {
        asked << u"record %1 %2"_s.arg(memo->title()).arg(starts);
    }
    bool isRecordingControllerHidden() const override { return !isEditing; }
    bool isPresentedRecordingUnasked() const override { return isUnasked; }
    KTNSProgress::Pointer sendRecordingsToDefaultDestination(
        const QList<Recording::Pointer> &memos) override {
        asked << u"send %1"_s.arg(memos.first()->title());
        return nullptr;
    }

    QStringList asked;
    bool isEditing = false, isUnasked = false;
};

/// What the watch's own application hears.
class Watch : public WatchSessionDelegate {
public:
    void sessionDidReceiveMessage(const QVariantMap &message, const Reply &reply) override {
        const std::lock_guard lock(mutex);
        if (message.value(u"cmd"_s) == u"notifyTransfer"_s)
            acknowledged << message.value(u"param"_s).toMap().value(u"name"_s).toString();
        reply({});
    }
    void sessionDidReceiveApplicationContext(const QVariantMap &context) override {
        const std::lock_guard lock(mutex);
        contexts << context;
    }
    void sessionDidReceiveFile(const Url &file, const QVariantMap &metadata) override {
        const std::lock_guard lock(mutex);
        tags << metadata.value(u"tag"_s).toString();
        files << file.lastPathComponent();
        received.append(FileManager::defaultManager().contentsOfFile(file.path()));
    }
    template <typename T>
    T get(T Watch::*field) const {
        const std::lock_guard lock(mutex);
        return this->*field;
    }

    mutable std::mutex mutex;
    QStringList acknowledged, tags, files;
    QList<QVariantMap> contexts;
    QList<QByteArray> received;
};

/// Beside that of the test program: each test has a database of its own.
struct Home {
    Home() {
        static const QByteArray first = qgetenv("SONVERA_HOME");
        static int number = 1;
        qputenv("SONVERA_HOME", first + QByteArray::number(++number));
        Containers::reset();
    }
};

class ParentApplicationManagerTest : private Home, public CoordinatorTest, protected WatchPair {
protected:
    ParentApplicationManagerTest()
        : CoordinatorTest(GroupContainerManager::databaseURL().path()) {
        manager->setRecordingList(list);
        manager->setRecordingAudioManager(coordinator);
        manager->setRootViewControllerManager(screens);
        manager->activate();
        watch->setDelegate(application);
        watch->activate();
        connect();
    }
    ~ParentApplicationManagerTest() override { UserAlert::presenter() = {}; }

    /// What the watch gets for a command.
    QVariantMap ask(const QString &command, const QVariant &parameters = {}) const {
        QVariantMap message{{u"cmd"_s, command}};
        if (parameters.isValid())
            message.insert(u"param"_s, parameters);
        std::optional<QVariantMap> answer;
        std::mutex mutex;
        watch->sendMessage(
            message,
            [&](const QVariantMap &reply) {
                const std::lock_guard lock(mutex);
                answer = reply;
            },
            [&](const Error &error) {
                const std::lock_guard lock(mutex);
                answer = {{u"failed"_s, error.localizedDescription()}};
            });
        EXPECT_TRUE(wait([&] {
            const std::lock_guard lock(mutex);
            return answer.has_value();
        }));
        const std::lock_guard lock(mutex);
        return *answer;
    }
    QVariant askFor(const QString &command, const QVariant &parameters = {}) const {
        const QVariantMap answer = ask(command, parameters);
        EXPECT_TRUE(answer.contains(u"param"_s)) << testing::PrintToString(answer);
        return answer.value(u"param"_s);
    }

    const std::shared_ptr<Screens> screens = std::make_shared<Screens>();
    const std::shared_ptr<Watch> application = std::make_shared<Watch>();
    const ParentApplicationManager::Pointer manager = make<ParentApplicationManager>(phone);
};
} // namespace

TEST_F(ParentApplicationManagerTest, OpensWhatTheWatchAsksFor) {
    const auto first = newMemo(u"1"_s), second = newMemo(u"2"_s);
    load(first, RecordingAudioManager::PlayingMode);
    const struct {
        QString name;
        bool asksToEdit, isEditing, isUnasked;
        QString shown;
    } cases[] = {
        {second->fileName(), false, false, false, u"play 2 1"_s},
        {second->fileName(), true, true, false, u"record 2 1"_s},
        {first->fileName(), false, false, false, {}},
        {first->fileName(), false, false, true, u"play 1 1"_s},
        {first->fileName(), false, true, false, u"play 1 1"_s},
        {first->fileName(), true, true, false, {}},
        {first->fileName(), true, false, false, u"record 1 1"_s},
        {u"none"_s, false, false, false, {}},
        {{}, true, false, false, u"new 1"_s},
    };
    for (const auto &[name, asksToEdit, isEditing, isUnasked, shown] : cases) {
        screens->asked.clear();
        screens->isEditing = isEditing;
        screens->isUnasked = isUnasked;
        const QVariantMap state{{u"start"_s, false}, {u"editing"_s, isEditing}};
        EXPECT_EQ(askFor(u"open"_s, QVariantMap{{u"name"_s, name}, {u"editing"_s, asksToEdit}}), state);
        EXPECT_EQ(screens->asked.join(u','), shown) << qPrintable(name) << asksToEdit << isEditing;
    }
    EXPECT_EQ(askFor(u"status"_s),
        (QVariantMap{{u"name"_s, first->fileName()}, {u"start"_s, false}, {u"editing"_s, false}}));
}

TEST_F(ParentApplicationManagerTest, DescribesMemosAndRefusesOthers) {
    const auto memo = newMemo();
    memo->setDuration(2.5);
    const QVariantMap described{{u"title"_s, u"Memo"_s}, {u"id"_s, memo->uid()},
        {u"date"_s, QVariant::fromValue(*memo->date())}, {u"duration"_s, 2.5}};
    const struct {
        QVariantMap parameters;
        QString error;
    } cases[] = {
        {{{u"id"_s, memo->uid()}, {u"name"_s, u"other"_s}}, {}},
        {{{u"name"_s, memo->fileName()}, {u"duration"_s, 2.5}}, {}},
        {{{u"name"_s, memo->fileName()}, {u"duration"_s, 2.500001}}, u"No memo found for duration"_s},
        {{{u"id"_s, u"other"_s}, {u"name"_s, memo->fileName()}}, u"No memo found for identifier"_s},
        {{{u"name"_s, u"other"_s}}, u"No memo found for file name"_s},
        {{{u"duration"_s, 2.5}}, u"No identifier nor file name"_s},
    };
    for (const auto &[parameters, error] : cases)
        EXPECT_EQ(ask(u"info"_s, parameters),
            (error.isEmpty() ? QVariantMap{{u"param"_s, described}} : QVariantMap{{u"error"_s, error}}));
    EXPECT_EQ(ask(u"delete"_s), (QVariantMap{{u"error"_s, u"Command not found"_s}}));
    EXPECT_EQ(ask(u"notifyTransfer"_s), QVariantMap());
}

TEST_F(ParentApplicationManagerTest, AMarkerGoesWhereTheMemoWasThen) {
    const auto memo = newMemo();
    load(memo, RecordingAudioManager::RecordingMode);
    record(440, 10);
    load(memo, RecordingAudioManager::PlayingMode);
    coordinator->setPosition(6);
    const auto mark = [&](const QVariant &secondsAgo) {
        QVariantMap parameters;
        if (secondsAgo.isValid())
            parameters.insert(u"date"_s, Date::now().secondsSince2001() - secondsAgo.toDouble());
        const auto former = memo->bookmarks()->bookmarks();
        EXPECT_EQ(ask(u"addMarker"_s, parameters), QVariantMap());
        for (const auto &bookmark : memo->bookmarks()->bookmarks())
            if (!former.contains(bookmark))
                return bookmark->position();
        return -1.0;
    };
    EXPECT_NEAR(mark(3), 6, 0.01) << "nothing plays";
    EXPECT_EQ(ask(u"togglePlayRecordPause"_s), QVariantMap());
    ASSERT_TRUE(coordinator->isRunning());
    EXPECT_NEAR(mark(3), 3, 0.1);
    EXPECT_NEAR(mark({}), 6, 0.1);
    EXPECT_NEAR(mark(-3), 6, 0.1) << "the watch's clock is ahead";
    const auto center = KTMPSharedNowPlayingInfoCenter::defaultCenter();
    EXPECT_EQ(center->contentIdentifier(), memo->uid());
    coordinator->setPosition(1);
    EXPECT_NEAR(center->position(), 1, 0.1);
    advance(2);
    EXPECT_NEAR(center->position(), coordinator->position(), 0.2);
    EXPECT_EQ(ask(u"togglePlayRecordPause"_s), QVariantMap());
    EXPECT_FALSE(coordinator->isRunning());
}

// The same class asks at the other end.
TEST_F(ParentApplicationManagerTest, RequestsAnswerWhatTheOtherSideSays) {
    const auto first = newMemo(u"1"_s), second = newMemo(u"2"_s);
    list->setRecordingsSortingType(1);
    load(first, RecordingAudioManager::PlayingMode);
    const auto other = make<ParentApplicationManager>(watch);
    other->setRecordingList(list);

    QStringList told;
    const auto tell = [&](const QString &what, const Recording::Pointer &memo, const Error &error) {
        EXPECT_TRUE(MainLoop::shared().isMainThread());
        told << what + u':' + (memo ? memo->title() : QString()) +
                    (error ? u' ' + error.localizedDescription() : QString());
    };
    using Error = const Error &;
    using Memo = const Recording::Pointer &;
    const std::function<void()> requests[] = {
        [&] {
            other->sendOpenMemo(second, false, [&](bool, bool, Error error) { tell(u"open"_s, {}, error); });
        },
        [&] {
            other->sendStatusRequestWithReply(
                [&](Memo memo, bool, bool, Error error) { tell(u"status"_s, memo, error); });
        },
        [&] {
            other->sendNextTrackRequestWithReply(
                [&](Memo memo, Error error) { tell(u"next"_s, memo, error); });
        },
        [&] {
            other->sendPreviousTrackRequestWithReply(
                [&](Memo memo, Error error) { tell(u"previous"_s, memo, error); });
        },
        [&] { other->sendAddMarkerWithOffset(0, [&](Error error) { tell(u"mark"_s, {}, error); }); },
        [&] {
            other->sendInfoRequestWithIdentifier(
                second->uid(), {}, {}, [&](Memo memo, Error error) { tell(u"info"_s, memo, error); });
        },
        [&] {
            other->sendInfoRequestWithIdentifier(
                {}, u"x"_s, {}, [&](Memo memo, Error error) { tell(u"info"_s, memo, error); });
        },
        [&] { other->sendCommand(u"delete"_s, {}, [&](Error error) { tell(u"delete"_s, {}, error); }); },
    };
    for (const auto &request : requests) {
        const qsizetype count = told.size();
        request();
        ASSERT_TRUE(wait([&] { return told.size() > count; }));
    }
    EXPECT_EQ(
        told, (QStringList{u"open:"_s, u"status:1"_s, u"next:2"_s, u"previous:1"_s, u"mark:"_s, u"info:2"_s,
                  u"info: No memo found for file name"_s, u"delete: Command not found"_s}));
    EXPECT_EQ(screens->asked, QStringList(u"play 2 1"_s));

    // Nothing that didn't happen looks as if it had.
    told.clear();
    watch->setReachable(false);
    for (const auto &request : requests)
        request();
    EXPECT_EQ(told.size(), qsizetype(std::size(requests)));
    const auto reason = ::Error::url(UrlError::CannotConnectToHost).localizedDescription();
    for (const QString &answer : std::as_const(told))
        EXPECT_TRUE(answer.endsWith(u": "_s + reason)) << qPrintable(answer);
}

TEST_F(ParentApplicationManagerTest, KeepsTheSettingsOfBothSidesAlike) {
    UserDefaults::setDefaultRecordingTitle(u"$d"_s);
    UserDefaults::setDefaultRecordingQuality(2);
    const QVariantMap context{
        {u"settings"_s, QVariantMap{{u"DefaultRecordingTitle"_s, u"$d"_s}, {u"defaultQuality"_s, 2}}}};
    manager->sendSettingsUpdateForModifiedKeys(QSet<QString>{u"SpeedSlider"_s});
    EXPECT_EQ(phone->applicationContext(), QVariantMap());
    manager->sendSettingsUpdateForModifiedKeys(QSet<QString>{u"SpeedSlider"_s, u"defaultQuality"_s});
    EXPECT_EQ(phone->applicationContext(), context);
    EXPECT_TRUE(wait([&] { return application->get(&Watch::contexts).size() == 1; }));
    EXPECT_EQ(application->get(&Watch::contexts).last(), context);

    UserDefaults::setWebDAVServerRequiresAuthentication(true);
    UserDefaults::setDefaultSendServerDescription(u"mailto:me@example.org"_s);
    const QVariantMap settings{{u"defaultQuality"_s, 3}, {u"HTTPAuthReq"_s, false},
        {u"DefaultSendServer"_s, u"mailto:you@example.org"_s}, {u"ApplicationLockCode"_s, u""_s}};
    EXPECT_TRUE(watch->updateApplicationContext({{u"settings"_s, settings}}));
    EXPECT_TRUE(wait([] { return UserDefaults::defaultRecordingQuality() == 3; }));
    EXPECT_TRUE(UserDefaults::isWebDAVServerRequiresAuthentication());
    EXPECT_EQ(UserDefaults::defaultSendServerDescription(), u"mailto:me@example.org");
    EXPECT_FALSE(UserDefaults::standardUserDefaults().contains(u"ApplicationLockCode"_s));
    UserDefaults::setDefaultSendServerDescription({});
}

TEST_F(ParentApplicationManagerTest, OnlyWhatHasBecomeAMemoIsAcknowledged) {
    std::mutex mutex;
    QStringList alerts;
    UserAlert::presenter() = [&](const UserAlert &alert) {
        const std::lock_guard lock(mutex);
        alerts << alert.message;
    };
    const auto alertCount = [&] {
        const std::lock_guard lock(mutex);
        return alerts.size();
    };
    const auto inbox = [] {
        QDirIterator files(
            ParentApplicationManager::inboxURL().path(), QDir::Files, QDirIterator::Subdirectories);
        QStringList names;
        while (files.hasNext()) {
            files.next();
            names << u"%1 %2"_s.arg(files.fileName()).arg(files.fileInfo().size());
        }
        return names;
    };
    UserDefaults::setDefaultRecordingReminderDescription(u"3600"_s);
    const qint64 count = UserDefaults::createdRecordingsCount();
    const auto damaged = folder.filePath(u"Damaged.wav"_s), sound = folder.filePath(u"On the way.wav"_s);
    ASSERT_TRUE(FileManager::defaultManager().writeFile(QByteArray(5000, 'x'), damaged));
    saveSound(sound, tone({16000, 1}, 2, 440));

    watch->transferFile(Url::fromFilePath(damaged, false), {});
    ASSERT_TRUE(wait([&] { return alertCount() == 1; }));
    EXPECT_EQ(inbox(), QStringList(u"Damaged.wav 5000"_s));
    {
        const FailingFileWrites fullDisk(1);
        watch->transferFile(Url::fromFilePath(sound, false), {});
        ASSERT_TRUE(wait([&] { return alertCount() == 2; }));
    }
    EXPECT_EQ(list->count(), 0);
    EXPECT_EQ(UserDefaults::createdRecordingsCount(), count);
    EXPECT_EQ(inbox(), QStringList(u"Damaged.wav 5000"_s)) << "the watch still has the other one";

    UserDefaults::setDefaultSendServerDescription(u"mailto:me@example.org"_s);
    watch->transferFile(Url::fromFilePath(sound, false), {});
    ASSERT_TRUE(wait([&] { return !application->get(&Watch::acknowledged).isEmpty(); }));
    EXPECT_EQ(application->get(&Watch::acknowledged), QStringList(u"On the way.wav"_s));
    ASSERT_EQ(list->count(), 1);
    const auto memo = list->recordingAtIndex(0);
    EXPECT_EQ(memo->title(), u"On the way");
    EXPECT_NEAR(memo->duration(), 2, 0.01);
    EXPECT_NEAR(memo->reminderDate()->secondsSinceNow(), 3600, 10);
    EXPECT_EQ(UserDefaults::createdRecordingsCount(), count + 1);
    EXPECT_TRUE(wait([&] { return screens->asked == QStringList(u"send On the way"_s); }));

    // What an earlier run couldn't take in is tried again, unless it was damaged: this one would pass now.
    QDirIterator kept(ParentApplicationManager::inboxURL().path(), QDir::Files, QDirIterator::Subdirectories);
    saveSound(kept.next(), tone({16000, 1}, 1, 440));
    const QStringList setAside = inbox();
    const QString left = ParentApplicationManager::inboxURL().path() + u"/1/Left.wav"_s;
    ASSERT_TRUE(FileManager::defaultManager().createFolder(left, true));
    ASSERT_TRUE(QFile::copy(sound, left + u"/Left.wav"_s));
    list->closeDatabase();
    manager->importInbox();
    ASSERT_TRUE(list->openDatabase());
    // The watch hears of it once it can be reached.
    phone->setReachable(false);
    manager->importInbox();
    ASSERT_TRUE(wait([&] { return list->count() == 2; }));
    finishWork();
    EXPECT_EQ(application->get(&Watch::acknowledged).size(), 1);
    phone->setReachable(true);
    askFor(u"sync"_s);
    ASSERT_TRUE(wait([&] { return application->get(&Watch::acknowledged).size() == 2; }));
    EXPECT_EQ(application->get(&Watch::acknowledged).last(), u"Left.wav");
    EXPECT_TRUE(wait([&] { return !QDir(left).exists(); }));
    EXPECT_EQ(inbox(), setAside);
    EXPECT_EQ(alertCount(), 2);
    UserDefaults::setDefaultSendServerDescription({});
    UserDefaults::setDefaultRecordingReminderDescription({});
}

TEST_F(ParentApplicationManagerTest, ARecordingThatComesAgainIsOnlyAcknowledged) {
    const QString path = folder.filePath(u"Again.wav"_s);
    const auto memosAfter = [&](double frequency) {
        const qsizetype count = application->get(&Watch::acknowledged).size();
        saveSound(path, tone({16000, 1}, 1, frequency));
        watch->transferFile(Url::fromFilePath(path, false), {});
        EXPECT_TRUE(wait([&] { return application->get(&Watch::acknowledged).size() == count + 1; }));
        finishWork();
        return list->count();
    };
    EXPECT_EQ(memosAfter(440), 1);
    EXPECT_EQ(memosAfter(440), 1);
    EXPECT_EQ(memosAfter(600), 2) << "another one of this name";
    list->eraseAndRemoveRecordings(list->arrayCopy());
    finishWork();
    EXPECT_EQ(memosAfter(600), 1) << "the watch has the only copy";
    EXPECT_TRUE(QDir(ParentApplicationManager::inboxURL().path()).isEmpty());
}

TEST_F(ParentApplicationManagerTest, SendsTheDatabaseOnceForEachOfItsStates) {
    const auto memo = newMemo();
    ASSERT_TRUE(memo->commitRow());
    EXPECT_EQ(askFor(u"sync"_s), true);
    ASSERT_TRUE(wait([&] { return application->get(&Watch::tags).size() == 1; }));
    EXPECT_EQ(application->get(&Watch::files), QStringList(u"recordingsdb.sql"_s));
    const QString tag = application->get(&Watch::tags).first();
    EXPECT_EQ(askFor(u"sync"_s, tag), false);
    memo->setTitle(u"Other"_s);
    ASSERT_TRUE(memo->commitRow());
    // A memo's file on its way isn't held up, nor taken back.
    watch->setReachable(false);
    phone->setReachable(false);
    const QString path = folder.filePath(u"Memo.wav"_s);
    saveSound(path, tone({16000, 1}, 1, 440));
    ASSERT_TRUE(manager->transferFile(Url::fromFilePath(path, false)));
    for (int i = 0; i < 2; ++i) {
        std::optional<QVariantMap> answer;
        manager->executeFileSyncCommand(
            {{u"param"_s, tag}}, [&](const QVariantMap &reply) { answer = reply; });
        ASSERT_TRUE(wait([&] { return answer.has_value(); }));
        EXPECT_EQ(*answer, (QVariantMap{{u"param"_s, true}}));
    }
    phone->setReachable(true);
    watch->setReachable(true);
    ASSERT_TRUE(wait([&] { return application->get(&Watch::files).size() == 3; }));
    EXPECT_EQ(application->get(&Watch::files).mid(1), (QStringList{u"Memo.wav"_s, u"recordingsdb.sql"_s}));
    EXPECT_NE(application->get(&Watch::tags).last(), tag);
    const QString copy = folder.filePath(u"copy.sql"_s);
    ASSERT_TRUE(FileManager::defaultManager().writeFile(application->get(&Watch::received).last(), copy));
    const auto rows = RecordingDatabase::open(copy)->rows(false);
    ASSERT_EQ(rows.size(), 1);
    EXPECT_EQ(rows.first().title, u"Other");
    EXPECT_TRUE(wait([] {
        return FileManager::defaultManager()
            .contentsOfFolder(KT_sharedTemporaryDirectoryURL().path())
            .isEmpty();
    }));
    manager->cancelAllFileTransfers();
}

TEST_F(ParentApplicationManagerTest, AMemoGoesOnlyWhenItHasArrived) {
    int changes = 0;
    const quint64 observer = manager->addFileTransferObserver([&] { ++changes; });
    phone->setReachable(false);
    const auto send = [&](const QString &name) {
        const Url memo = MemoFolders::localReferenceURL().appendingPathComponent(name);
        saveSound(memo.path(), tone({16000, 1}, 1, 440));
        EXPECT_TRUE(manager->transferFile(memo));
        return memo;
    };
    const Url cancelled = send(u"Cancelled.wav"_s), failed = send(u"Failed.wav"_s),
              arrived = send(u"Arrived.wav"_s);
    Error error;
    EXPECT_FALSE(manager->transferFile(
        cancelled.deletingLastPathComponent().appendingPathComponent(u"none"_s), &error));
    EXPECT_TRUE(error);
    EXPECT_EQ(UserDefaults::watchFileTransfersCount(), 3);
    manager->cancelFileTransfer(cancelled);
    const auto copyOf = ParentApplicationManager::temporaryFileTransferURLForFileURL;
    manager->didFinishFileTransfer(copyOf(failed), Error::url(UrlError::TimedOut));
    manager->didFinishFileTransfer(copyOf(arrived), {});
    manager->didFinishFileTransfer(copyOf(arrived), {});
    EXPECT_EQ(UserDefaults::watchFileTransfersCount(), 0);
    EXPECT_EQ(changes, 6);
    EXPECT_TRUE(KT_fileExistsAtURL(cancelled) && KT_fileExistsAtURL(failed));
    EXPECT_FALSE(KT_fileExistsAtURL(arrived));
    manager->removeFileTransferObserver(observer);
    send(u"Other.wav"_s);
    manager->cancelAllFileTransfers();
    EXPECT_EQ(UserDefaults::watchFileTransfersCount(), 0);
    EXPECT_TRUE(phone->outstandingFileTransfers().isEmpty());
    EXPECT_EQ(changes, 6);
    // The list has noticed them, too. One that it saw before it went, it keeps for some seconds.
    EXPECT_TRUE(wait([&] {
        MainLoop::shared().advance(0.1);
        return list->count() == 3 && !list->recordingForFileName(u"Arrived.wav"_s);
    }));
    finishMemoWork();
}
