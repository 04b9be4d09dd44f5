/*
 * Plays the watch against the whole program, each in a process of its own. The second test starts
 * this same binary again with only the disabled test, which sets up the program on a small disk
 * and runs its main loop until it is killed. A folder named in the environment holds the program's
 * home and the path where both ends of the link meet. Commands and files go one way; replies,
 * acknowledged names, databases and the now-playing state come back and are checked.
 */
#include "InHouseLibrary/Watch/KTMPSharedNowPlayingInfoCenter.h"
#include "InHouseLibrary/Watch/KTNSSharedObjectManager.h"
#include "Platform/AudioDevices/AudioSession.h"
#include "Platform/AudioDevices/PulseAudioDevices.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Sonvera/Launch/SonveraAppDelegate.h"
#include "SonveraShared/RegisterClasses.h"
#include "SonveraShared/Settings/UserDefaults.h"
#include "Tests/Support/PulseServer.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/SimulatedDisks.h"
#include "Tests/Support/SocketWatchSession.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/Sounds.h"

#include <QApplication>

#include <gtest/gtest.h>

#include <csignal>
#include <sys/prctl.h>

namespace {
constexpr const char *folderVariable = "WATCH_APPLICATION_FOLDER";
constexpr qint64 diskBytes = 32 << 20;

QString homeIn(const QString &folder) {
    return folder + u"/home"_s;
}

SocketWatchSession::Pointer sessionIn(const QString &folder, SocketWatchSession::End end) {
    return make<SocketWatchSession>(folder + u"/watch"_s, end);
}

// Runs the main loop rather than sleeping, since the replies that ask() waits for are posted to
// it.
bool wait(const std::function<bool()> &condition) {
    return MainLoop::shared().runUntil(condition, 60);
}
} // namespace

/// The program on the other end of the link.
TEST(WatchApplication, DISABLED_IsLinkedWithTheProgram) {
    const QString folder = qEnvironmentVariable(folderVariable);
    ASSERT_FALSE(folder.isEmpty());
    // Also when the test is killed.
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    qputenv("SONVERA_HOME", homeIn(folder).toUtf8());
    Containers::reset();
    SmallDisk disk(homeIn(folder), diskBytes);
    int count = 1;
    // QApplication goes on referring to the count and the arguments, so both must outlive it.
    char name[] = "Sonvera", *arguments[] = {name, nullptr};
    const QApplication application(count, arguments);
    registerSharedClasses();
    UserDefaults::setFirstRunDate(Date::now());
    AudioSession::setShared(make<AudioSession>(std::make_shared<PulseAudioDevices>()));
    SocketWatchSession::setDefaultSession(sessionIn(folder, SocketWatchSession::End::Answers));
    const auto delegate = make<SonveraAppDelegate>();
    delegate->launch(folder, {});
    MainLoop::shared().run();
}

namespace {
/// The application on the watch, which sees what plays.
class Watch : public WatchSessionDelegate {
public:
    explicit Watch(const QString &folder)
        : session(sessionIn(folder, SocketWatchSession::End::Calls)) {}

    // What sync does not take counts as an acknowledgement, with an empty name if the message
    // carries none. The pointer is used unchecked, so sync must be set before the session is
    // activated.
    void sessionDidReceiveMessage(const QVariantMap &message, const Reply &reply) override {
        if (sync->processSharedObjectSyncWatchMessage(message, reply))
            return;
        const std::lock_guard lock(mutex);
        m_acknowledged << message.value(u"param"_s).toMap().value(u"name"_s).toString();
        reply({});
    }
    void sessionDidReceiveFile(const Url &file, const QVariantMap &metadata) override {
        const std::lock_guard lock(mutex);
        if (!metadata.contains(u"tag"_s))
            return;
        // The tool prints the integrity verdict, then the number of recordings without a row in
        // files. Joined by simplified(), a sound database gives "ok 0", one with three such
        // recordings "ok 3".
        const QString copy = file.path() + u".copy"_s;
        EXPECT_TRUE(FileManager::defaultManager().copyItem(file.path(), copy));
        // Every row with the one that is saved in the same step.
        databases << QString::fromUtf8(
            outputOf(u"sqlite3"_s,
                {copy,
                    u"PRAGMA integrity_check; SELECT count(*) FROM recordings WHERE pk NOT IN (SELECT pk FROM files)"_s}))
                         .simplified();
    }
    QStringList acknowledged() const {
        const std::lock_guard lock(mutex);
        return m_acknowledged;
    }

    // Blocks until the reply is there and returns its param map. A failure carries no param and a
    // timeout no value, so both end in an empty map.
    QVariantMap ask(const QString &command, const QVariant &parameters = {}) const {
        QVariantMap message{{u"cmd"_s, command}};
        if (parameters.isValid())
            message.insert(u"param"_s, parameters);
        // Shared with the callbacks, so that a reply coming after the wait has given up still
        // finds its place. It is written on the main loop, which also checks the condition, and
        // needs no lock.
        const auto answer = std::make_shared<std::optional<QVariantMap>>();
        const auto take = [answer](const QVariantMap &reply) {
            MainLoop::shared().post([answer, reply] { *answer = reply; });
        };
        session->sendMessage(message, take, [take](const Error &error) {
            take({{u"failed"_s, error.localizedDescription()}});
        });
        EXPECT_TRUE(wait([&] { return answer->has_value(); }));
        return answer->value_or(QVariantMap()).value(u"param"_s).toMap();
    }
    void send(const QString &path) const { session->transferFile(Url::fromFilePath(path, false), {}); }

    const SocketWatchSession::Pointer session;
    KTNSSharedObjectSyncWatch::Pointer sync;
    // Guards databases and m_acknowledged, which the delegate methods fill while the test reads
    // them.
    mutable std::mutex mutex;
    QStringList databases;

private:
    QStringList m_acknowledged;
};
} // namespace

TEST(WatchApplication, DrivesTheProgramAndSeesWhatPlays) {
    registerSharedClasses();
    const QTemporaryDir folder;
    const QString home = homeIn(folder.path());
    ASSERT_TRUE(QDir().mkpath(home));
    PulseServer sound;
    sound.start({u"module-sine sink=null"_s});
    qputenv("PULSE_SERVER", sound.address());
    qputenv(folderVariable, folder.path().toUtf8());
    QProcess program;
    program.setProcessChannelMode(QProcess::ForwardedChannels);
    program.start(QFile::symLinkTarget(u"/proc/self/exe"_s),
        {u"--gtest_also_run_disabled_tests"_s, u"--gtest_filter=*.DISABLED_IsLinkedWithTheProgram"_s});
    // Also runs when an assertion leaves the test early. Being declared after the folder and the
    // sound server, it ends the program before either of them goes away.
    const auto end = qScopeGuard([&] {
        program.kill();
        program.waitForFinished(-1);
    });

    const auto watch = std::make_shared<Watch>(folder.path());
    watch->session->setDelegate(watch);
    watch->sync = KTNSSharedObjectManager::sharedManager()->startWatchConnectivitySharing(watch->session);
    watch->session->activate();
    ASSERT_TRUE(watch->session->waitUntilReachable(60));
    const auto playing = KTMPSharedNowPlayingInfoCenter::defaultCenter();

    // A recording of the watch's own.
    const QString path = folder.filePath(u"On the way.wav"_s);
    saveSound(path, tone({16000, 1}, 30, 440));
    watch->send(path);
    ASSERT_TRUE(wait([&] { return watch->acknowledged() == QStringList(u"On the way.wav"_s); }));

    const QVariantMap begun{{u"start"_s, true}, {u"editing"_s, false}};
    EXPECT_EQ(watch->ask(u"open"_s, QVariantMap{{u"name"_s, u"On the way.wav"_s}}), begun);
    ASSERT_TRUE(wait([&] { return playing->rate() == 1 && playing->position() > 5; }));
    EXPECT_EQ(playing->title(), u"On the way");
    // Nobody has told of the position since it began.
    const auto pause = [&] {
        // Read before the toggle, because the pause reports new values. Begun at 0 when the clock
        // showed 100 and paused at 106, the position must be 6, give or take 0.3.
        const double clockTime = playing->clockTime(), position = playing->initialPosition();
        watch->ask(u"togglePlayRecordPause"_s);
        ASSERT_TRUE(wait([&] { return playing->rate() == 0; }));
        EXPECT_NEAR(playing->position(), position + playing->clockTime() - clockTime, 0.3)
            << qPrintable(playing->title());
    };
    pause();
    watch->ask(u"togglePlayRecordPause"_s);
    ASSERT_TRUE(wait([&] { return playing->rate() == 1; }));
    // The marker is dated two seconds back: at position 8 it belongs at 6, and "previous" must
    // return there. The check uses the reported position, as the running one moves on with
    // playback.
    const double marked = playing->position() - 2;
    watch->ask(u"addMarker"_s, QVariantMap{{u"date"_s, Date::now().secondsSince2001() - 2}});
    watch->ask(u"previous"_s);
    EXPECT_TRUE(wait([&] { return std::abs(playing->initialPosition() - marked) < 0.5; }));
    pause();

    // A new memo.
    EXPECT_EQ(watch->ask(u"open"_s, QVariantMap{{u"editing"_s, true}}),
        (QVariantMap{{u"start"_s, true}, {u"editing"_s, true}}));
    ASSERT_TRUE(wait([&] {
        return playing->type() == KTMPSharedNowPlayingTypeRecording && playing->rate() == 1 &&
               playing->position() > 5;
    }));
    EXPECT_NE(playing->title(), u"On the way");
    // While recording, the position is at the end of what exists, so the duration grows with it.
    EXPECT_NEAR(playing->duration(), playing->position(), 0.1);
    pause();

    // The database, while others are taken in.
    constexpr int others = 20;
    for (int i = 0; i < others; ++i) {
        const QString other = folder.filePath(u"%1.wav"_s.arg(i));
        saveSound(other, tone({16000, 1}, 1, 440));
        watch->send(other);
        watch->ask(u"sync"_s);
    }
    ASSERT_TRUE(wait([&] { return watch->acknowledged().size() == 1 + others; }));
    {
        const std::lock_guard lock(watch->mutex);
        // Without this, the next check would also pass with no database received at all.
        EXPECT_GT(watch->databases.size(), 1);
        EXPECT_EQ(watch->databases.count(u"ok 0"_s), watch->databases.size());
    }

    // Another recording of this name.
    saveSound(path, tone({16000, 1}, 30, 600));
    // As large as the whole disk, so the recording sent next cannot be kept. The transfer still
    // ends, the program still answers, and the count of acknowledged names stays at 21.
    QFile filler(home + u"/filler"_s);
    ASSERT_TRUE(filler.open(QFile::WriteOnly) && filler.resize(diskBytes));
    watch->send(path);
    ASSERT_TRUE(wait([&] { return watch->session->outstandingFileTransfers().isEmpty(); }));
    EXPECT_FALSE(watch->ask(u"status"_s).isEmpty());
    EXPECT_EQ(watch->acknowledged().size(), 1 + others);
    filler.remove();
    watch->send(path);
    EXPECT_TRUE(wait([&] { return watch->acknowledged().size() == 2 + others; }));
    // The later recording must not replace the earlier one of the same name; both stay, under
    // names that begin alike.
    EXPECT_EQ(QDir(home + u"/Documents"_s).entryList({u"On the way*.wav"_s}).size(), 2);
}
