#pragma once

#include "Platform/Kernel/Error.h"

#include <QStringList>

#include <optional>
#include <sys/types.h>

/// Another program at work for this one, which talks with it over a socket: the program's standard input,
/// for both directions. Ends with this object.
class ChildProcess {
public:
    /// Null when it can't be started.
    static std::unique_ptr<ChildProcess> start(
        const QString &program, const QStringList &arguments, Error *error = nullptr);
    ~ChildProcess();

    // Both wait until everything has gone or come; false when the program has ended. One thread at a time.
    bool write(const void *bytes, size_t size);
    bool read(void *bytes, size_t size);
    /// From any thread: reading and writing fail from now on, also where somebody waits in them.
    void disconnect();
    /// Waits for the program's end. Its exit code; nothing when something killed it.
    std::optional<int> waitForExit();

private:
    ChildProcess(int socket, pid_t process)
        : m_socket(socket)
        , m_process(process) {}

    const int m_socket;
    pid_t m_process;
};
