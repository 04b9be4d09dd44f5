#include "Tests/Support/PeerServer.h"

#include "Tests/Support/TestFiles.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

// Not a QProcess: the thread sanitizer doesn't survive how that one forks.
PeerServer::PeerServer(const QString &script) {
    ::umask(022); // Servers read files as another user.
    int input[2], output[2];
    EXPECT_EQ(::pipe2(input, O_CLOEXEC) | ::pipe2(output, O_CLOEXEC), 0);
    posix_spawn_file_actions_t actions;
    ::posix_spawn_file_actions_init(&actions);
    ::posix_spawn_file_actions_adddup2(&actions, input[0], STDIN_FILENO);
    ::posix_spawn_file_actions_adddup2(&actions, output[1], STDOUT_FILENO);
    QByteArray program = sourceFile(u"Tests/Peers/"_s + script).toUtf8();
    QByteArray folder = m_folder.path().toUtf8();
    char *arguments[] = {program.data(), folder.data(), nullptr};
    EXPECT_EQ(::posix_spawn(&m_process, program.constData(), &actions, nullptr, arguments, environ), 0);
    ::posix_spawn_file_actions_destroy(&actions);
    ::close(input[0]);
    ::close(output[1]);
    m_input = input[1];

    QByteArray line;
    char character = 0;
    while (::read(output[0], &character, 1) == 1 && character != '\n')
        line += character;
    ::close(output[0]);
    if (character == '\n')
        m_firstLine = QString::fromUtf8(line);
}

PeerServer::~PeerServer() {
    ::close(m_input);
    ::waitpid(m_process, nullptr, 0);
}
