#include <QFileInfo>
#include <QProcess>

#include <csignal>

namespace {
// The program lies beside its tests.
void start(QProcess &process, const QString &platform, const QStringList &arguments = {}) {
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    for (const char *name : {"DISPLAY", "WAYLAND_DISPLAY", "QT_QPA_PLATFORM"})
        environment.remove(QString::fromLatin1(name));
    if (!platform.isEmpty())
        environment.insert(u"QT_QPA_PLATFORM"_qs, platform);
    process.setProcessEnvironment(environment);
    process.start(
        QFileInfo(QFile::symLinkTarget(u"/proc/self/exe"_qs)).absolutePath() + u"/Sonvera"_qs, arguments);
    ASSERT_TRUE(process.waitForStarted());
}
} // namespace

TEST(Program, SaysInOneLineThatItNeedsADisplay) {
    QProcess program;
    start(program, {});
    ASSERT_TRUE(program.waitForFinished());
    EXPECT_EQ(program.exitCode(), 1);
    EXPECT_EQ(program.readAllStandardError().count('\n'), 1);
}

TEST(Program, ASecondStartReachesTheFirstAndEnds) {
    QProcess first, second;
    start(first, u"offscreen"_qs);
    EXPECT_FALSE(first.waitForFinished(3000));
    start(second, u"offscreen"_qs, {u"memo.m4a"_qs});
    ASSERT_TRUE(second.waitForFinished());
    EXPECT_EQ(second.exitCode(), 0);
    EXPECT_EQ(second.readAllStandardError(), QByteArray());
    EXPECT_EQ(first.state(), QProcess::Running);
    ::kill(pid_t(first.processId()), SIGTERM);
    ASSERT_TRUE(first.waitForFinished());
    EXPECT_EQ(first.exitStatus(), QProcess::NormalExit);
    EXPECT_EQ(first.exitCode(), 0);
}
