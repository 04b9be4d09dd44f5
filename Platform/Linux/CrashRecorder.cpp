#include "Platform/Linux/CrashRecorder.h"

#include "Platform/Kernel/Exception.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/SystemLog.h"
#include "Platform/Kernel/SystemPath.h"
#include "Platform/Kernel/Thread.h"

#include <QFile>
#include <QSysInfo>

#include <atomic>
#include <csignal>
#include <cstring>
#include <cxxabi.h>
#include <dlfcn.h>
#include <execinfo.h>
#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace {
constexpr std::array FatalSignals{SIGABRT, SIGBUS, SIGFPE, SIGILL, SIGSEGV, SIGTRAP};

/// The record is a list of fields, each of which ends with a zero: the versions of the program and of the
/// system, which are there from the start, then time, name and reason, then address, function and image of
/// each frame.
constexpr char FieldEnd = 0;
constexpr qsizetype FieldsOfRun = 2, FieldsOfCrash = 3, FieldsOfFrame = 3;

int recordFile = -1;
/// The thread that crashed first, and whose crash is recorded.
std::atomic<pid_t> crashedThread = 0;
std::terminate_handler previousTerminateHandler = nullptr;

// What a signal handler calls, which is everything up to recordFatalSignal(), may not allocate, lock or
// throw.

void writeField(const char *text) {
    // A disk that is full costs the record, nothing else.
    [[maybe_unused]] const ssize_t written = ::write(recordFile, text, std::strlen(text) + sizeof FieldEnd);
}

void writeNumber(quint64 number) {
    char digits[21];
    char *first = std::end(digits);
    *--first = FieldEnd;
    do
        *--first = char('0' + number % 10);
    while (number /= 10);
    writeField(first);
}

void writeCrash(const char *name, const char *reason) {
    timespec now;
    ::clock_gettime(CLOCK_REALTIME, &now);
    writeNumber(quint64(now.tv_sec));
    writeField(name);
    writeField(reason);
}

void writeFrames(void *const *addresses, int count) {
    for (int i = 0; i < count; ++i) {
        Dl_info info{};
        const bool isKnown = ::dladdr(callBefore(addresses[i]), &info) != 0;
        writeNumber(quintptr(addresses[i]) - quintptr(info.dli_fbase));
        writeField(isKnown && info.dli_sname ? info.dli_sname : "");
        writeField(isKnown ? info.dli_fname : "");
    }
}

/// Of the function that calls this only the callers.
[[gnu::noinline]] void writeCallers() {
    constexpr int Skipped = 2;
    std::array<void *, 128> addresses;
    writeFrames(addresses.data() + Skipped, ::backtrace(addresses.data(), int(addresses.size())) - Skipped);
}

void useDefaultActions() {
    struct sigaction action {};
    action.sa_handler = SIG_DFL;
    for (const int signal : FatalSignals)
        ::sigaction(signal, &action, nullptr);
}

/// False when the crash is recorded already. Other threads that crash meanwhile wait for the end.
bool claimRecord() {
    pid_t nobody = 0;
    const pid_t self = pid_t(::syscall(SYS_gettid));
    if (crashedThread.compare_exchange_strong(nobody, self))
        return true;
    while (crashedThread != self)
        ::pause();
    return false;
}

void recordFatalSignal(int signal, siginfo_t *, void *) {
    if (claimRecord()) {
        char reason[100] = "Received signal '";
        const char *description = ::sigdescr_np(signal);
        ::strncat(reason, description ? description : "?", 70);
        ::strcat(reason, "'");
        writeCrash("Fatal signal exception", reason);
        writeCallers();
    }
    useDefaultActions();
    // Comes as soon as this handler has returned.
    ::raise(signal);
}

/// The abort that follows finds the crash recorded.
[[noreturn]] void recordUncaughtException() {
    if (const std::exception_ptr current = std::current_exception(); current && claimRecord()) {
        try {
            std::rethrow_exception(current);
        } catch (const Exception &exception) {
            writeCrash(exception.name().toUtf8().constData(), exception.reason().toUtf8().constData());
            const auto addresses = exception.callStackReturnAddresses();
            writeFrames(addresses.constData(), int(addresses.size()));
        } catch (const std::exception &exception) {
            const QString name = readableFunctionName(typeid(exception).name());
            writeCrash(name.toUtf8().constData(), exception.what());
            writeCallers();
        } catch (...) {
            writeCrash("Unknown exception", "");
            writeCallers();
        }
    }
    previousTerminateHandler();
    std::abort();
}

std::optional<CrashRecord> readRecord(const QString &path) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return {};
    const QByteArray contents = file.readAll();
    // A record that was cut off lacks its last field.
    const QList<QByteArray> fields = contents.left(contents.lastIndexOf(FieldEnd)).split(FieldEnd);
    if (fields.size() < FieldsOfRun + FieldsOfCrash)
        return {};
    CrashRecord record{QString::fromUtf8(fields[0]), QString::fromUtf8(fields[1]),
        Date::since1970(fields[2].toDouble()), QString::fromUtf8(fields[3]), QString::fromUtf8(fields[4]),
        {}};
    for (qsizetype i = FieldsOfRun + FieldsOfCrash; i + FieldsOfFrame <= fields.size(); i += FieldsOfFrame) {
        StackFrame frame{fields[i].toULongLong(), {}, QString::fromLocal8Bit(fields[i + 2])};
        if (!fields[i + 1].isEmpty())
            frame.function = readableFunctionName(fields[i + 1].constData());
        record.frames.append(frame);
    }
    return record;
}
} // namespace

std::optional<CrashRecord> CrashRecorder::begin(const QString &path) {
    const auto record = readRecord(path);
    recordFile =
        ::open(systemPath(path).constData(), O_WRONLY | O_CREAT | O_TRUNC | O_APPEND | O_CLOEXEC, 0600);
    if (recordFile < 0)
        return record;
    writeField(Identity::version.toUtf8().constData());
    writeField(QSysInfo::prettyProductName().toUtf8().constData());

    // The first call loads a library, which no signal handler could.
    void *address = nullptr;
    ::backtrace(&address, 1);
    static const auto &stackOfMainThread = *new SignalStack;
    Q_UNUSED(stackOfMainThread);
    previousTerminateHandler = std::set_terminate(recordUncaughtException);
    struct sigaction action {};
    action.sa_sigaction = recordFatalSignal;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    for (const int signal : FatalSignals) {
        if (::sigaction(signal, &action, nullptr) != 0)
            systemLog("Signal registration for %s failed: %s", ::sigdescr_np(signal), std::strerror(errno));
    }
    return record;
}
