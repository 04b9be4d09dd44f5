#include "Platform/Linux/ThreadPriority.h"

#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

void lowerThreadPriority() {
    // On Linux both concern the thread, not the process.
    constexpr int Niceness = 10;
    setpriority(PRIO_PROCESS, 0, Niceness);
    constexpr int Thread = 1, BestEffort = 2 << 13, Last = 7;
    syscall(SYS_ioprio_set, Thread, 0, BestEffort | Last);
}
