#include "Tests/Support/PulseServer.h"

#include <QFile>

#include <gtest/gtest.h>

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/inotify.h>
#include <sys/wait.h>
#include <unistd.h>

// Not a QProcess: the thread sanitizer doesn't survive how that one forks.
pid_t PulseServer::spawn(const QStringList &arguments, int output) const {
    std::vector<QByteArray> texts;
    for (const QString &argument : arguments)
        texts.push_back(argument.toUtf8());
    const size_t count = texts.size();
    for (const char *name : {"HOME", "PULSE_RUNTIME_PATH", "PULSE_STATE_PATH"})
        texts.push_back(QByteArray(name) + '=' + m_folder.path().toUtf8());
    texts.push_back("PATH=" + qgetenv("PATH"));
    std::vector<char *> pointers;
    for (QByteArray &text : texts)
        pointers.push_back(text.data());
    pointers.push_back(nullptr);
    pointers.insert(pointers.begin() + qsizetype(count), nullptr);

    posix_spawn_file_actions_t actions;
    ::posix_spawn_file_actions_init(&actions);
    ::posix_spawn_file_actions_adddup2(&actions, output, STDOUT_FILENO);
    ::posix_spawn_file_actions_addopen(&actions, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    pid_t process = -1;
    EXPECT_EQ(::posix_spawnp(&process, pointers.front(), &actions, nullptr, pointers.data(),
                  pointers.data() + count + 1),
        0);
    ::posix_spawn_file_actions_destroy(&actions);
    return process;
}

void PulseServer::start(const QStringList &modules) {
    // It doesn't outlive a test that is killed.
    QStringList arguments{u"setpriv"_s, u"--pdeathsig"_s, u"KILL"_s, u"pulseaudio"_s, u"-n"_s,
        u"--daemonize=no"_s, u"--use-pid-file=no"_s, u"--exit-idle-time=-1"_s};
    const QStringList all = QStringList{u"module-null-sink sink_name=null rate=44100 norewinds=1"_s} +
                            modules +
                            QStringList{u"module-remap-source source_name=room master=null.monitor"_s,
                                u"module-native-protocol-unix auth-anonymous=1 socket="_s + socket()};
    for (const QString &module : all)
        arguments << u"-L"_s << module;
    // Whoever looks for the server too early looks again after a second only.
    const int folder = ::inotify_init1(IN_CLOEXEC);
    ::inotify_add_watch(folder, m_folder.path().toUtf8().constData(), IN_CREATE);
    QFile::remove(socket());
    m_process = spawn(arguments, STDERR_FILENO);
    char events[4096];
    pollfd news{folder, POLLIN, 0};
    while (!QFile::exists(socket()) && ::poll(&news, 1, 20'000) > 0)
        EXPECT_GT(::read(folder, events, sizeof events), 0);
    ::close(folder);
}

void PulseServer::stop() {
    for (pid_t *process : {&m_process, &m_player}) {
        if (*process < 0)
            continue;
        ::kill(*process, SIGKILL);
        ::waitpid(*process, nullptr, 0);
        *process = -1;
    }
}

QString PulseServer::control(const QStringList &arguments) const {
    int output[2];
    EXPECT_EQ(::pipe2(output, O_CLOEXEC), 0);
    const pid_t process =
        spawn(QStringList{u"pactl"_s, u"-s"_s, QString::fromUtf8(address())} + arguments, output[1]);
    ::close(output[1]);
    QByteArray answer;
    char part[4096];
    for (ssize_t size = 0; (size = ::read(output[0], part, sizeof part)) > 0;)
        answer.append(part, size);
    ::close(output[0]);
    int status = 0;
    ::waitpid(process, &status, 0);
    EXPECT_EQ(status, 0) << arguments.join(u' ').toStdString();
    return QString::fromUtf8(answer).trimmed();
}

QString PulseServer::load(const QString &module) const {
    return control(QStringList{u"load-module"_s} + module.split(u' '));
}

void PulseServer::playFromElsewhere() {
    m_player = spawn({u"pacat"_s, u"-s"_s, QString::fromUtf8(address()), u"/dev/zero"_s}, STDERR_FILENO);
}

std::vector<float> PulseServer::hear(double seconds) const {
    int output[2];
    EXPECT_EQ(::pipe2(output, O_CLOEXEC), 0);
    const pid_t process =
        spawn({u"parec"_s, u"-s"_s, QString::fromUtf8(address()), u"-d"_s, u"null.monitor"_s,
                  u"--format=float32ne"_s, u"--rate=44100"_s, u"--channels=1"_s},
            output[1]);
    ::close(output[1]);
    std::vector<float> sound(size_t(seconds * 44100));
    const size_t size = sound.size() * sizeof(float);
    ssize_t part = 1;
    for (size_t done = 0; done < size && part > 0; done += size_t(part))
        part = ::read(output[0], reinterpret_cast<char *>(sound.data()) + done, size - done);
    ::close(output[0]);
    ::kill(process, SIGKILL);
    ::waitpid(process, nullptr, 0);
    return sound;
}
