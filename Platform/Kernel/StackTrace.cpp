#include "Platform/Kernel/StackTrace.h"

#include <cstdlib>
#include <cxxabi.h>
#include <dlfcn.h>
#include <execinfo.h>

namespace {
constexpr int MostFrames = 128;

/// Up to the bracket of the arguments: the last one that is opened outside of all others.
QString withoutArguments(const QString &name) {
    int depth = 0;
    for (qsizetype i = name.lastIndexOf(u')'); i >= 0; --i) {
        depth += name[i] == u')';
        depth -= name[i] == u'(';
        if (depth == 0)
            return name.left(i);
    }
    return name;
}
} // namespace

QList<void *> returnAddresses(int skipped) {
    QList<void *> addresses(MostFrames);
    addresses.resize(::backtrace(addresses.data(), MostFrames));
    return addresses.mid(skipped + 1);
}

QString readableFunctionName(const char *symbol) {
    const std::unique_ptr<char, decltype(&std::free)> name(
        abi::__cxa_demangle(symbol, nullptr, nullptr, nullptr), &std::free);
    return name ? withoutArguments(QString::fromUtf8(name.get())) : QString::fromUtf8(symbol);
}

QList<StackFrame> stackFrames(const QList<void *> &addresses) {
    QList<StackFrame> frames;
    for (void *address : addresses) {
        StackFrame frame{quintptr(address), {}, {}};
        if (Dl_info info; ::dladdr(callBefore(address), &info)) {
            frame.address -= quintptr(info.dli_fbase);
            frame.image = QString::fromLocal8Bit(info.dli_fname);
            if (info.dli_sname)
                frame.function = readableFunctionName(info.dli_sname);
        }
        frames.append(frame);
    }
    return frames;
}
