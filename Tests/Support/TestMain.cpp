#include "Platform/Kernel/ThreadPool.h"

#include <QTemporaryDir>

#include <gmock/gmock.h>

#include <dirent.h>
#include <signal.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

extern "C" __attribute__((weak)) void __sanitizer_print_stack_trace();

namespace {
void say(const char *text) {
    [[maybe_unused]] const ssize_t written = ::write(STDERR_FILENO, text, strlen(text));
}

void showThread(int) {
    say("\nA thread is here:\n");
    if (__sanitizer_print_stack_trace)
        __sanitizer_print_stack_trace();
}

constexpr unsigned SecondsToStandStill = 60;

/// On a busy machine everything takes long, but only what hangs uses no processor at all.
bool standsStill() {
    static double before = 0;
    timespec used;
    ::clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &used);
    const double now = double(used.tv_sec) + double(used.tv_nsec) / 1e9;
    return now - std::exchange(before, now) < 0.005 * SecondsToStandStill;
}

/// Says which test hangs and where each thread is. The program is lost then, so whatever a signal handler
/// mustn't do, it may do now.
void endHang(int) {
    if (!standsStill()) {
        ::alarm(SecondsToStandStill);
        return;
    }
    const auto *test = testing::UnitTest::GetInstance()->current_test_info();
    say("\nThis test hangs: ");
    say(test ? test->test_suite_name() : "none");
    say(".");
    say(test ? test->name() : "");
    showThread(0);
    if (DIR *threads = ::opendir("/proc/self/task")) {
        while (const dirent *thread = ::readdir(threads)) {
            const pid_t id = pid_t(atoi(thread->d_name));
            // One after the other.
            if (id > 0 && id != ::gettid() && ::syscall(SYS_tgkill, ::getpid(), id, SIGUSR2) == 0)
                ::usleep(200'000);
        }
    }
    ::_exit(1);
}
} // namespace

// Every test program has a home folder of its own, which goes when it ends, and never talks to the desktop
// that it runs on. With TEST_ENDS_HANGS set, it gives up when it hangs.
int main(int argc, char **argv) {
    if (qEnvironmentVariableIsSet("TEST_ENDS_HANGS")) {
        ::signal(SIGUSR2, showThread);
        ::signal(SIGALRM, endHang);
        ::alarm(SecondsToStandStill);
    }
    QTemporaryDir home;
    qputenv("SONVERA_HOME", home.filePath("home").toUtf8());
    qputenv("DBUS_SESSION_BUS_ADDRESS", "disabled:");
    ::testing::InitGoogleMock(&argc, argv);
    const int result = RUN_ALL_TESTS();
    // Jobs that still run would use what is being taken down.
    ThreadPool::shared().exitWith(result);
    return result;
}
