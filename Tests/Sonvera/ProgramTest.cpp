#include "Platform/Kernel/Identity.h"
#include "Tests/Support/PulseServer.h"
#include "Tests/Support/TestFiles.h"

#include <QDir>
#include <QFileInfo>
#include <QProcess>
#include <QTemporaryDir>

#include <csignal>
#include <unistd.h>

namespace {
// The program lies beside its tests.
QString programPath() {
    return QFileInfo(QFile::symLinkTarget(u"/proc/self/exe"_s)).absolutePath() + u"/Sonvera"_s;
}

void start(QProcess &process, const QString &platform, const QStringList &arguments = {}) {
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    for (const char *name : {"DISPLAY", "WAYLAND_DISPLAY", "QT_QPA_PLATFORM"})
        environment.remove(QString::fromLatin1(name));
    if (!platform.isEmpty())
        environment.insert(u"QT_QPA_PLATFORM"_s, platform);
    process.setProcessEnvironment(environment);
    process.start(programPath(), arguments);
    ASSERT_TRUE(process.waitForStarted(-1));
}
} // namespace

TEST(Program, SaysInOneLineThatItNeedsADisplay) {
    QProcess program;
    start(program, {});
    ASSERT_TRUE(program.waitForFinished(-1));
    EXPECT_EQ(program.exitCode(), 1);
    EXPECT_EQ(program.readAllStandardError().count('\n'), 1);
}

TEST(Program, ASecondStartReachesTheFirstAndEnds) {
    QProcess first, second;
    start(first, u"offscreen"_s);
    EXPECT_FALSE(first.waitForFinished(3000));
    start(second, u"offscreen"_s, {u"memo.m4a"_s});
    ASSERT_TRUE(second.waitForFinished(-1));
    EXPECT_EQ(second.exitCode(), 0);
    EXPECT_EQ(second.readAllStandardError(), QByteArray());
    EXPECT_EQ(first.state(), QProcess::Running);
    ::kill(pid_t(first.processId()), SIGTERM);
    ASSERT_TRUE(first.waitForFinished(-1));
    EXPECT_EQ(first.exitStatus(), QProcess::NormalExit);
    EXPECT_EQ(first.exitCode(), 0);
}

namespace {
/// Finds things of the running program by what a screen reader says of them: presses one, or waits until one
/// is there.
const char user[] = R"(
import glob, os, re, signal, sys, time, pyatspi

def things(item):
    yield item
    for index in range(item.childCount):
        child = item.getChildAtIndex(index)
        if child and child.getState().contains(pyatspi.STATE_SHOWING):
            yield from things(child)

def find(fits, program="Sonvera"):
    for attempt in range(600):
        for application in pyatspi.Registry.getDesktop(0):
            if application and application.name == program:
                for item in things(application[0]):
                    if item.getState().contains(pyatspi.STATE_ENABLED) and fits(item):
                        return item
        time.sleep(0.05)
    sys.exit("It isn't there.")

for step in sys.argv[1:]:
    verb, text = step.split(" ", 1)
    print(step, file=sys.stderr)
    if verb == "press":
        find(lambda item: item.name == text).queryAction().doAction(0)
    elif verb == "click":
        find(lambda item: item.name == text, "SonveraRecordWidget").queryAction().doAction(0)
    elif verb == "leave":
        # Nothing hears a press while it slides in, and it may go at any moment.
        while (item := find(lambda item: item.name in (text, "Settings"))).name == text:
            try:
                item.queryAction().doAction(0)
            except Exception:
                pass
    elif verb == "see":
        find(lambda item: re.search(text, item.name))
    elif verb == "memos":
        find(lambda item: item.name == "Memos" and item.getRole() == pyatspi.ROLE_LIST and
             [memo.name.rsplit(", ", 1)[1] >= "0:01" for memo in item] == [True] * int(text))
    elif verb == "files":
        while len(glob.glob(os.environ["SONVERA_HOME"] + "/Documents/*.m4a")) != int(text):
            time.sleep(0.05)
    elif verb == "end":
        process = find(lambda item: True).getApplication().get_process_id()
        os.kill(process, signal.SIGTERM)
        while os.path.exists(f"/proc/{process}"):
            time.sleep(0.05)
)";

/// A display, a bus and a sound server for one user of the program.
class Desktop {
public:
    Desktop() {
        int numbers[2];
        EXPECT_EQ(pipe(numbers), 0);
        m_display.setStandardOutputFile(QProcess::nullDevice());
        m_display.start(u"Xvfb"_s, {u"-displayfd"_s, QString::number(numbers[1]), u"-screen"_s, u"0"_s,
                                       u"1280x900x24"_s, u"-nolisten"_s, u"tcp"_s});
        EXPECT_TRUE(m_display.waitForStarted(-1));
        close(numbers[1]);
        char number[16] = {};
        EXPECT_GT(read(numbers[0], number, sizeof number - 1), 0);
        close(numbers[0]);
        // The accessibility bus has its place there, too.
        environment.insert(u"XDG_RUNTIME_DIR"_s, m_folder.path());
        m_bus.setProcessEnvironment(environment);
        m_bus.start(u"dbus-daemon"_s, {u"--session"_s, u"--nofork"_s, u"--print-address"_s});
        EXPECT_TRUE(m_bus.waitForReadyRead(-1));
        // Silence would raise an alert.
        m_sound.start({u"module-sine-source source_name=mic"_s});
        environment.insert(u"DISPLAY"_s, u':' + QString::fromLatin1(number).trimmed());
        environment.insert(u"DBUS_SESSION_BUS_ADDRESS"_s, QString::fromLatin1(m_bus.readLine()).trimmed());
        environment.insert(u"SONVERA_HOME"_s, m_folder.filePath(u"home"_s));
        environment.insert(u"XDG_DATA_HOME"_s, m_folder.filePath(u"data"_s));
        environment.insert(u"PULSE_SERVER"_s, QString::fromUtf8(m_sound.address()));
        environment.insert(u"QT_QPA_PLATFORM"_s, u"xcb"_s);
        environment.insert(u"QT_LINUX_ACCESSIBILITY_ALWAYS_ON"_s, u"1"_s);
        environment.remove(u"WAYLAND_DISPLAY"_s);
    }
    ~Desktop() {
        for (QProcess *process : {&m_bus, &m_display}) {
            process->terminate();
            process->waitForFinished();
        }
    }
    void use(const QStringList &steps) const {
        QProcess python;
        python.setProcessEnvironment(environment);
        python.start(u"/usr/bin/python3"_s, QStringList{u"-c"_s, QString::fromUtf8(user)} + steps);
        EXPECT_TRUE(python.waitForFinished(60'000));
        EXPECT_EQ(python.exitCode(), 0) << python.readAllStandardError().constData();
    }

    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();

private:
    const QTemporaryDir m_folder;
    QProcess m_display, m_bus;
    PulseServer m_sound;
};
} // namespace

TEST(Program, KeepsWhatItsUserRecords) {
    const Desktop desktop;
    const auto run = [&](const QStringList &steps, int signal) {
        QProcess program;
        program.setProcessEnvironment(desktop.environment);
        program.start(programPath(), QStringList());
        EXPECT_TRUE(program.waitForStarted(-1));
        desktop.use(steps);
        ::kill(pid_t(program.processId()), signal);
        EXPECT_TRUE(program.waitForFinished(-1));
    };
    run({u"press Start"_s, u"leave OK"_s, u"press Record"_s, u"see Recording, 0:0[2-9]"_s, u"press Done"_s,
            u"memos 1"_s, u"press Record more"_s, u"see Recording, 0:0[4-9]"_s, u"files 2"_s},
        SIGKILL);
    // The next start joins what was left beside each other.
    run({u"memos 1"_s, u"files 1"_s, u"press Record"_s, u"see Recording, 0:0[2-9]"_s}, SIGSEGV);
    run({u"memos 2"_s}, SIGTERM);
    const QDir reports(
        desktop.environment.value(u"SONVERA_HOME"_s) + "/tmp/" + Identity::bundleIdentifier + "/Crash Logs");
    EXPECT_EQ(reports.entryList(QDir::Files).size(), 1);

    // The button on the desktop starts the program, or finds it.
    QProcess registration, button;
    for (QProcess *process : {&registration, &button})
        process->setProcessEnvironment(desktop.environment);
    registration.start(sourceFile(u"Scripts/register-with-desktop"_s), {programPath()});
    ASSERT_TRUE(registration.waitForFinished(-1));
    button.start(programPath() + u"RecordWidget"_s, QStringList());
    desktop.use({u"click Record"_s, u"see Recording, 0:0[2-9]"_s, u"press Done"_s, u"memos 3"_s,
        u"click Record"_s, u"see Recording, 0:0[2-9]"_s, u"press Done"_s, u"memos 4"_s, u"end Sonvera"_s});
    button.terminate();
    button.waitForFinished(-1);
}
