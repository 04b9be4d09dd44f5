/*
 * Starts a program with one end of a socket pair as its standard input and exchanges bytes with it
 * over the other end. write() and read() loop until the full size has passed, disconnect() wakes
 * whoever waits in them, and waitForExit() collects the exit status. The destructor kills a
 * program that hasn't been waited for.
 */
#include "Platform/Linux/ChildProcess.h"

#include <QFile>

#include <csignal>
#include <fcntl.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

extern char **environ;

std::unique_ptr<ChildProcess> ChildProcess::start(
    const QString &program, const QStringList &arguments, Error *error) {
    int sockets[2];
    // Close-on-exec keeps both ends out of started programs; the copy that dup2 makes as standard
    // input lacks the flag and stays open.
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, sockets) != 0) {
        fail(error, Error::fromErrno(errno));
        return nullptr;
    }
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, sockets[1], STDIN_FILENO);
    for (const int output : {STDOUT_FILENO, STDERR_FILENO})
        posix_spawn_file_actions_addopen(&files, output, "/dev/null", O_WRONLY, 0);
    // This program's own way with signals is none of the other's business.
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    sigset_t none, all;
    sigemptyset(&none);
    sigfillset(&all);
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawnattr_setsigdefault(&attributes, &all);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);

    QList<QByteArray> words = {QFile::encodeName(program)};
    for (const QString &argument : arguments)
        words.append(QFile::encodeName(argument));
    std::vector<char *> pointers;
    // The pointers lead into the words, so the list must stay unchanged until the program is
    // started.
    for (QByteArray &word : words)
        pointers.push_back(word.data());
    pointers.push_back(nullptr);
    pid_t process = 0;
    // Returns the error number itself and doesn't search PATH.
    const int problem =
        posix_spawn(&process, pointers.front(), &files, &attributes, pointers.data(), environ);
    posix_spawn_file_actions_destroy(&files);
    posix_spawnattr_destroy(&attributes);
    // With this copy left open, read() would never see the end of the stream when the program
    // ends.
    close(sockets[1]);
    if (problem) {
        close(sockets[0]);
        fail(error, Error::fromErrno(problem, program));
        return nullptr;
    }
    return std::unique_ptr<ChildProcess>(new ChildProcess(sockets[0], process));
}

ChildProcess::~ChildProcess() {
    if (m_process) {
        kill(m_process, SIGKILL);
        // Collects the killed process, which would otherwise remain as a zombie.
        waitForExit();
    }
    close(m_socket);
}

bool ChildProcess::write(const void *bytes, size_t size) {
    for (auto from = static_cast<const char *>(bytes); size > 0;) {
        // Without MSG_NOSIGNAL, writing to a program that has ended would raise SIGPIPE here
        // instead of failing.
        const ssize_t count = send(m_socket, from, size, MSG_NOSIGNAL);
        if (count < 0 && errno == EINTR)
            continue;
        if (count <= 0)
            return false;
        from += count;
        size -= size_t(count);
    }
    return true;
}

bool ChildProcess::read(void *bytes, size_t size) {
    for (auto to = static_cast<char *>(bytes); size > 0;) {
        const ssize_t count = recv(m_socket, to, size, 0);
        if (count < 0 && errno == EINTR)
            continue;
        // 0 means the other end is closed; the buffer may then be partly filled.
        if (count <= 0)
            return false;
        to += count;
        size -= size_t(count);
    }
    return true;
}

void ChildProcess::disconnect() {
    // Unlike close(), this wakes a waiting thread and keeps the descriptor's number from being
    // reused meanwhile.
    shutdown(m_socket, SHUT_RDWR);
}

std::optional<int> ChildProcess::waitForExit() {
    int status = 0;
    while (waitpid(m_process, &status, 0) < 0 && errno == EINTR)
        ;
    // The system may give the number to another process now, so the destructor must not kill it.
    m_process = 0;
    return WIFEXITED(status) ? std::optional(WEXITSTATUS(status)) : std::nullopt;
}
