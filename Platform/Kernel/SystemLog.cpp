#include "Platform/Kernel/SystemLog.h"

#include "Platform/Kernel/Identity.h"

#include <syslog.h>
#include <unistd.h>

namespace {
std::mutex handlerMutex;
std::function<void(const QString &)> &handler() {
    static auto &handler = *new std::function<void(const QString &)>;
    return handler;
}
} // namespace

void writeToSystemLog(const QString &line) {
    {
        std::unique_lock lock(handlerMutex);
        if (handler()) {
            const auto current = handler();
            lock.unlock();
            return current(line);
        }
    }
    // With LOG_PERROR a line also shows in the terminal that the program was started from.
    static const bool opened = [] {
        static const auto &name = *new QByteArray(Identity::name.toUtf8());
        ::openlog(name.constData(), LOG_PID | (::isatty(STDERR_FILENO) ? LOG_PERROR : 0), LOG_USER);
        return true;
    }();
    Q_UNUSED(opened);
    ::syslog(LOG_NOTICE, "%s", line.trimmed().toUtf8().constData());
}

void setSystemLogHandler(std::function<void(const QString &)> newHandler) {
    std::lock_guard lock(handlerMutex);
    handler() = std::move(newHandler);
}
