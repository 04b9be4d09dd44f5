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
    const auto startAgain = [](const QStringList &given) {
        std::atomic<bool> isDone = false;
        Start result = Start::First;
        std::thread second([&] {
            result = SingleInstance().begin(given);
            isDone = true;
        });
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return isDone.load(); }, 60));
        second.join();
        return result;
    };
    EXPECT_EQ(startAgain(files), Start::HandedOver);
    EXPECT_EQ(heard, files);

    // Other versions of the program send one of two forms.
    QFile lock(Containers::home() + u"/.lock"_s);
    ASSERT_TRUE(lock.open(QFile::ReadOnly));
    const QString path = QFile::decodeName(lock.readAll());
    lock.close();
    const QByteArray plain("\0\0\0\x4\0/\0m\0\0\0\1\0\0\0\2\0a\0\0\0\0", 22);
    for (const QByteArray &message : {plain, "\0\0\0\x16"_ba + plain}) {
        heard.clear();
        QLocalSocket other;
        other.connectToServer(path);
        // In two parts.
        for (const QByteArray &part : {message.first(5), message.sliced(5)}) {
            other.write(part);
            other.flush();
            MainLoop::shared().runUntil([&] { return !heard.isEmpty(); }, 0.1);
        }
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return other.bytesAvailable() == 1; }, 60));
        EXPECT_EQ(heard, QStringList(u"a"_s));
    }

    // One that hangs up on what it doesn't know, first on the plain form, then on all.
    bool knowsSizes = true;
    QLocalServer picky;
    ASSERT_TRUE(picky.listen(elsewhere.filePath(u"picky"_s)));
    QObject::connect(&picky, &QLocalServer::newConnection, [&] {
        QLocalSocket *socket = picky.nextPendingConnection();
        QObject::connect(socket, &QLocalSocket::readyRead, socket, [&, socket] {
            if (!knowsSizes || socket->readAll().sliced(4, 2) == "\0/"_ba)
                return socket->abort();
            socket->write("\x06", 1);
            socket->disconnectFromServer();
        });
    });
    ASSERT_TRUE(lock.open(QFile::WriteOnly | QFile::Truncate));
    lock.write(QFile::encodeName(picky.fullServerName()));
    lock.close();
    EXPECT_EQ(startAgain({u"memo.m4a"_s}), Start::HandedOver);
    knowsSizes = false;
    EXPECT_EQ(startAgain({u"memo.m4a"_s}), Start::Unanswered);

    // One that was about to end, and then did.
    picky.close();
    first->end();
    const Timer ending = MainLoop::shared().after(0.3, [&] { first.reset(); });
    EXPECT_EQ(startAgain({}), Start::First);
    EXPECT_FALSE(first);
}
