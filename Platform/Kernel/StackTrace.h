#pragma once

#include <QList>
#include <QString>

/// One call of those that led to a place.
struct StackFrame {
    /// Counts from the image's beginning, so that it means the same in every run.
    quint64 address = 0;
    /// Readable, without arguments; null when the image doesn't tell.
    QString function;
    /// The path of the program or library; null when unknown.
    QString image;
};

/// Where the calls that are under way return to, the innermost first; of this function's own callers,
/// `skipped` are left out.
QList<void *> returnAddresses(int skipped = 0);
/// A function whose last call never returns has the return address behind its end.
inline const void *callBefore(const void *returnAddress) {
    return static_cast<const char *>(returnAddress) - 1;
}
QList<StackFrame> stackFrames(const QList<void *> &addresses);
/// Without its arguments. A name that isn't the compiler's own stays as it is.
QString readableFunctionName(const char *symbol);
