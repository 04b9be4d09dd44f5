#include "Tests/Support/FileServer.h"

#include <gtest/gtest.h>

#include <csignal>
#include <fstream>

#include <unistd.h>

bool FileServer::canStart() {
    return ::geteuid() == 0;
}

FileServer::FileServer() {
    qputenv("no_proxy", "*");
    const QStringList ports = m_server.firstLine().split(u' ');
    EXPECT_EQ(ports.size(), 3);
    const auto address = [&](const char *scheme, int index) {
        return Url::fromString(
            QLatin1String(scheme) + "://ann:a%3Ab%252F%201@localhost:" + ports.value(index) + '/');
    };
    ftp = address("ftp", 0);
    ftps = address("ftps", 1);
    sftp = address("sftp", 2);
}

void FileServer::killSessions() const {
    std::ifstream pidFile(m_server.folder().filePath(u"pid"_s).toStdString());
    std::string pid;
    pidFile >> pid;
    std::ifstream children("/proc/" + pid + "/task/" + pid + "/children");
    for (pid_t child = 0; children >> child;)
        ::kill(child, SIGKILL);
}
