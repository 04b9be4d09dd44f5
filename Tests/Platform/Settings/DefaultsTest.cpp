// Labels: threads
#include "Platform/Settings/Defaults.h"

#include "Platform/Files/Containers.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Exception.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/Url.h"
#include "Platform/Kernel/Values.h"

#include <QDir>
#include <QTemporaryDir>

#include <csignal>
#include <thread>

#include <sys/wait.h>
#include <unistd.h>

namespace {

class DefaultsTest : public testing::Test {
protected:
    QTemporaryDir folder;
    const QString path = folder.filePath(u"sub/settings.plist"_s);
};

TEST_F(DefaultsTest, KeepsKindsAcrossARestart) {
    const QVariantMap values{{u"text"_s, u"12.75"_s}, {u"empty"_s, QString()}, {u"whole"_s, 7},
        {u"real"_s, 1.0}, {u"yes"_s, true}, {u"date"_s, QVariant::fromValue(Date(5))},
        {u"data"_s, QByteArray("x")}, {u"list"_s, QVariantList{1, QVariantMap()}}};
    {
        Defaults defaults(path);
        for (auto pair = values.cbegin(); pair != values.cend(); ++pair)
            defaults.set(pair.key(), pair.value());
        // One is another setting than true.
        defaults.set(u"yes"_s, 1);
        defaults.set(u"yes"_s, true);
    }
    Defaults defaults(path);
    EXPECT_EQ(PropertyList::write(defaults.dictionary(), PropertyList::Format::Binary),
        PropertyList::write(values, PropertyList::Format::Binary));
    EXPECT_TRUE(defaults.contains(u"empty"_s));
    EXPECT_FALSE(defaults.contains(u"absent"_s));
    EXPECT_EQ(defaults.integer(u"text"_s), 12);
    EXPECT_EQ(defaults.real(u"text"_s), 12.75);
    EXPECT_EQ(defaults.string(u"yes"_s), u"1"_s);
    EXPECT_EQ(defaults.string(u"whole"_s), u"7"_s);
    EXPECT_TRUE(defaults.boolean(u"text"_s));
    EXPECT_FALSE(defaults.boolean(u"list"_s));
    EXPECT_EQ(defaults.integer(u"data"_s), 0);
}

TEST_F(DefaultsTest, StoredValuesComeFirstThenManagedThenRegisteredOnes) {
    const QString key = u"key"_s;
    QDir(folder.path()).mkpath(u"xdg/Sonvera"_s);
    const QString managed = folder.filePath(u"xdg/Sonvera/Managed.plist"_s);
    qputenv("XDG_CONFIG_DIRS", "/nowhere:" + folder.filePath(u"xdg"_s).toUtf8());
    Defaults defaults(path);
    int notices = 0;
    const Observation observation = NotificationCenter::defaultCenter().addObserver(
        Defaults::didChange, [&](const Notification &) { ++notices; });

    defaults.registerDefaults({{key, 1}});
    EXPECT_EQ(defaults.integer(key), 1);
    PropertyList::writeFile(QVariantMap{{key, 2}}, managed, PropertyList::Format::Xml);
    NotificationCenter::defaultCenter().post(AppLifecycle::didBecomeActive);
    EXPECT_EQ(defaults.integer(key), 2);
    EXPECT_EQ(notices, 1);
    defaults.set(key, 3);
    defaults.set(key, 3);
    EXPECT_EQ(defaults.integer(key), 3);
    EXPECT_EQ(notices, 2);
    defaults.remove(key);
    EXPECT_EQ(defaults.integer(key), 2);
    // Counts at once, too.
    PropertyList::writeFile(QVariantMap{{key, 4}}, managed, PropertyList::Format::Xml);
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return defaults.integer(key) == 4; }, 60));
    EXPECT_TRUE(QDir(folder.filePath(u"xdg/Sonvera"_s)).removeRecursively());
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return defaults.integer(key) == 1; }, 60));
    QDir(folder.path()).mkpath(u"xdg/Sonvera"_s);
    PropertyList::writeFile(QVariantMap{{key, 5}}, managed, PropertyList::Format::Xml);
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return defaults.integer(key) == 5; }, 60));
    qunsetenv("XDG_CONFIG_DIRS");
}

TEST_F(DefaultsTest, TellsWhoFollowsAKeyOnceOfSeveralChanges) {
    Defaults defaults(path);
    defaults.registerDefaults({{u"speed"_s, 1}});
    int calls = 0;
    Observation observation = defaults.follow({u"speed"_s, u"skip"_s}, [&] { ++calls; });
    const auto callsAfter = [&](const std::function<void()> &changes) {
        calls = 0;
        changes();
        EXPECT_EQ(calls, 0);
        MainLoop::shared().runPending();
        return calls;
    };
    EXPECT_EQ(callsAfter([&] { defaults.set(u"other"_s, 1); }), 0);
    // Stored now, but what it was.
    EXPECT_EQ(callsAfter([&] { defaults.set(u"speed"_s, 1); }), 0);
    EXPECT_EQ(callsAfter([&] {
        std::thread([&] { defaults.set(u"speed"_s, 2); }).join();
        defaults.set(u"skip"_s, 3);
    }),
        1);
    EXPECT_EQ(callsAfter([&] { defaults.remove(u"speed"_s); }), 1);
    EXPECT_EQ(callsAfter([&] {
        defaults.set(u"skip"_s, 4);
        observation.end();
    }),
        0);
}

TEST_F(DefaultsTest, ReportsWhatItCannotKeep) {
    MainLoop::shared().useManualClock();
    const auto clock = qScopeGuard([] { MainLoop::shared().useSystemClock(); });
    Defaults defaults(path);
    QList<Defaults::Trouble> troubles;
    defaults.setTroubleHandler([&](Defaults::Trouble trouble) { troubles << trouble; });
    EXPECT_THROW(defaults.set(u"a"_s, QVariant::fromValue(Url::fromString(u"a:b"_s))), Exception);
    // A folder stands where the file should be.
    QDir().mkpath(path + u"/x"_s);
    defaults.set(u"a"_s, 1);
    EXPECT_FALSE(defaults.synchronize());
    EXPECT_FALSE(defaults.synchronize());
    EXPECT_EQ(troubles, QList{Defaults::Trouble::Unsaved});
    EXPECT_EQ(defaults.integer(u"a"_s), 1);
    // It needs no further change, nor the program's end.
    QDir(path).removeRecursively();
    MainLoop::shared().advance(100);
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return QFile::exists(path); }, 60));
    EXPECT_EQ(Defaults(path).integer(u"a"_s), 1);

    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write("damaged");
    file.close();
    Defaults(path).setTroubleHandler([&](Defaults::Trouble trouble) { troubles << trouble; });
    EXPECT_EQ(troubles.value(1), Defaults::Trouble::Damaged);
}

TEST_F(DefaultsTest, KeepsSecretsOutOfTheFile) {
    const QString key = u"Password"_s;
    const auto reopened = [&] {
        auto defaults = std::make_unique<Defaults>(path);
        defaults->keepSecret(key);
        return defaults;
    };
    // One that an older file holds in the clear moves at once.
    ASSERT_TRUE(Defaults(path).synchronize());
    Defaults(path).set(key, u"sésame"_s);
    EXPECT_TRUE(reopened()->synchronize());
    EXPECT_FALSE(PropertyList::readFile(path).toMap().contains(key));
    EXPECT_EQ(reopened()->string(key), u"sésame"_s);

    reopened()->set(key, u"other"_s);
    EXPECT_FALSE(PropertyList::readFile(path).toMap().contains(key));
    EXPECT_EQ(reopened()->string(key), u"other"_s);
    reopened()->remove(key);
    EXPECT_FALSE(reopened()->contains(key));

    // Nothing is lost while the store of secrets can't be reached.
    Defaults(path).set(key, u"old"_s);
    const QString storeKey = Containers::library() + u"/Secrets/key"_s;
    ASSERT_TRUE(QFile::rename(storeKey, storeKey + u'x'));
    EXPECT_TRUE(reopened()->synchronize());
    EXPECT_TRUE(PropertyList::readFile(path).toMap().contains(key));
    ASSERT_TRUE(QFile::rename(storeKey + u'x', storeKey));
    EXPECT_EQ(reopened()->string(key), u"old"_s);
    EXPECT_FALSE(PropertyList::readFile(path).toMap().contains(key));

    // The other settings don't wait for it. The user hears of a new one that can't be kept, once; the end
    // tries again.
    ASSERT_TRUE(QFile::rename(storeKey, storeKey + u'x'));
    {
        const auto defaults = reopened();
        std::atomic<int> troubles = 0;
        defaults->setTroubleHandler([&](Defaults::Trouble trouble) {
            EXPECT_EQ(trouble, Defaults::Trouble::UnsavedSecret);
            ++troubles;
        });
        EXPECT_FALSE(defaults->isKnown(key));
        defaults->set(key, u"new"_s);
        for (const int value : {1, 2}) {
            defaults->set(u"other"_s, value);
            EXPECT_TRUE(defaults->synchronize());
            DispatchQueue::global()->drain();
            EXPECT_EQ(PropertyList::readFile(path).toMap().value(u"other"_s), value);
        }
        EXPECT_EQ(troubles, 1);
        ASSERT_TRUE(QFile::rename(storeKey + u'x', storeKey));
    }
    EXPECT_FALSE(PropertyList::readFile(path).toMap().contains(key));
    EXPECT_EQ(reopened()->string(key), u"new"_s);
}

TEST_F(DefaultsTest, ReadsAFileThatWasOutOfReachAtFirst) {
    const QString first = u"first"_s, second = u"second"_s;
    const QString away = path + u'x';
    Defaults(away).set(first, 1);
    Defaults(away).set(second, 1);
    ASSERT_TRUE(QFile::link(path, path));
    Defaults defaults(path);
    QList<Defaults::Trouble> troubles;
    defaults.setTroubleHandler([&](Defaults::Trouble trouble) { troubles << trouble; });
    defaults.set(second, 2);
    EXPECT_FALSE(defaults.synchronize());
    EXPECT_FALSE(defaults.isFileRead());
    EXPECT_EQ(troubles, QList{Defaults::Trouble::Unread});
    ASSERT_TRUE(QFile::remove(path) && QFile::rename(away, path));
    EXPECT_TRUE(defaults.synchronize());
    EXPECT_EQ(Defaults(path).dictionary(), (QVariantMap{{first, 1}, {second, 2}}));
}

TEST_F(DefaultsTest, SetsEveryDamagedFileAside) {
    QDir().mkpath(QFileInfo(path).path());
    for (const char *aside : {".damaged", ".damaged2", ".damaged3"}) {
        const QByteArray contents = QByteArray("bplist00 and nothing else") + aside;
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(contents);
        file.close();
        {
            Defaults defaults(path);
            EXPECT_TRUE(defaults.dictionary().isEmpty());
            defaults.set(u"a"_s, 1);
        }
        EXPECT_EQ(Defaults(path).integer(u"a"_s), 1);
        QFile kept(path + aside);
        ASSERT_TRUE(kept.open(QIODevice::ReadOnly)) << aside;
        EXPECT_EQ(kept.readAll(), contents);
    }
}

TEST_F(DefaultsTest, ManyThreadsMayUseIt) {
    {
        Defaults defaults(path);
        std::vector<std::thread> threads;
        for (int number = 0; number < 4; ++number) {
            threads.emplace_back([&defaults, key = QString::number(number)] {
                for (int i = 1; i <= 100; ++i) {
                    defaults.set(key, i);
                    EXPECT_EQ(defaults.integer(key), i);
                    if (i % 10 == 0)
                        EXPECT_TRUE(defaults.synchronize());
                }
            });
        }
        for (std::thread &thread : threads)
            thread.join();
    }
    EXPECT_EQ(Defaults(path).dictionary().size(), 4);
}

TEST_F(DefaultsTest, AKilledWriterLeavesAWholeFile) {
    qint64 last = 0;
    for (int round = 0; round < 40; ++round) {
        int ready[2];
        ASSERT_EQ(pipe(ready), 0);
        const pid_t child = fork();
        if (child == 0) {
            // Watching folders takes a thread, which the thread sanitizer doesn't allow here.
            qputenv("XDG_CONFIG_DIRS", "/none");
            Defaults defaults(path);
            for (qint64 i = last + 1;; ++i) {
                defaults.set(u"count"_s, i);
                defaults.set(u"padding"_s, QByteArray(i % 50000, 'x'));
                defaults.synchronize();
                if (write(ready[1], "x", 1) != 1)
                    _exit(1);
            }
        }
        close(ready[1]);
        // After a first whole write the child may be anywhere in the next ones.
        char byte;
        ASSERT_EQ(read(ready[0], &byte, 1), 1);
        usleep(rand() % 2000);
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        close(ready[0]);
        Error error;
        const QVariantMap values = PropertyList::readFile(path, &error).toMap();
        ASSERT_FALSE(error) << error.localizedDescription().toStdString();
        const qint64 count = values.value(u"count"_s).toLongLong();
        ASSERT_GT(count, last);
        ASSERT_EQ(values.value(u"padding"_s).toByteArray().size(), count % 50000);
        last = count;
    }
}

} // namespace
