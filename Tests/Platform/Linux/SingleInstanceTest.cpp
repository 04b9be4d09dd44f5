#include "Platform/Linux/SingleInstance.h"

#include "Platform/Files/Containers.h"
#include "Platform/Kernel/MainLoop.h"

#include <QCoreApplication>
#include <QFile>
#include <QLocalServer>
#include <QLocalSocket>
#include <QTemporaryDir>

#include <atomic>
#include <cerrno>
#include <sys/file.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

namespace {
std::atomic<bool> knowsDiskLocks = true;
}

/// In place of the system's.
int flock(int file, int operation) noexcept {
    if (knowsDiskLocks)
        return int(::syscall(SYS_flock, file, operation));
    errno = ENOLCK;
    return -1;
}

class SingleInstanceTest : public testing::TestWithParam<bool> {
protected:
    SingleInstanceTest() { knowsDiskLocks = GetParam(); }
    ~SingleInstanceTest() override { knowsDiskLocks = true; }
};
INSTANTIATE_TEST_SUITE_P(DiskLocks, SingleInstanceTest, testing::Bool());

TEST_P(SingleInstanceTest, HandsOverOrSaysThatNobodyAnswers) {
    using Start = SingleInstance::Start;
    int count = 1;
    char name[] = "test", *arguments[] = {name, nullptr};
    QCoreApplication application(count, arguments);
    const QTemporaryDir here, elsewhere;
    qputenv("XDG_RUNTIME_DIR", QFile::encodeName(here.path()));
    auto first = std::make_unique<SingleInstance>();
    ASSERT_EQ(first->begin({}), Start::First);
    QStringList heard;
    first->setHandler([&](const QString &, const QStringList &given) { heard = given; });

    qputenv("XDG_RUNTIME_DIR", QFile::encodeName(elsewhere.path()));
    // More than a socket takes at once.
    const QStringList files(20000, QString(100, u'm') + u".m4a"_s);
    const auto startAgain = [&] {
        std::atomic<bool> isDone = false;
        Start result = Start::First;
        std::thread second([&] {
            result = SingleInstance().begin(files);
            isDone = true;
        });
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return isDone.load(); }, 60));
        second.join();
        return result;
    };
    EXPECT_EQ(startAgain(), Start::HandedOver);
    EXPECT_EQ(heard, files);

    // One that takes the call and hangs up.
    QLocalServer silent;
    ASSERT_TRUE(silent.listen(elsewhere.filePath(u"silent"_s)));
    QObject::connect(&silent, &QLocalServer::newConnection, [&] { silent.nextPendingConnection()->abort(); });
    QFile lock(Containers::home() + u"/.lock"_s);
    ASSERT_TRUE(lock.open(QFile::WriteOnly | QFile::Truncate));
    lock.write(QFile::encodeName(silent.fullServerName()));
    lock.close();
    EXPECT_EQ(startAgain(), Start::Unanswered);

    // One that was about to end, and then did.
    silent.close();
    first->end();
    const Timer ending = MainLoop::shared().after(0.3, [&] { first.reset(); });
    EXPECT_EQ(startAgain(), Start::First);
    EXPECT_FALSE(first);
}
