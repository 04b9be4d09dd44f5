/*
 * Builds exceptions with their text and return addresses ready, and reports caught ones:
 * noteCaughtException() writes a warning, then calls the one handler set for the process, if any.
 */
#include "Platform/Kernel/Exception.h"

#include "Platform/Kernel/StackTrace.h"

namespace {
std::function<void(const Exception &)> &caughtExceptionHandler() {
    // Never destroyed, so that an exception caught during exit can still reach it.
    static auto &handler = *new std::function<void(const Exception &)>;
    return handler;
}
} // namespace

Exception::Exception(const QString &name, const QString &reason, const QVariantMap &userInfo)
    : m_name(name)
    , m_reason(reason)
    , m_userInfo(userInfo)
    , m_what((name + ": " + reason).toUtf8())
    , m_returnAddresses(::returnAddresses(1)) {}

void noteCaughtException(const Exception &exception, const QString &what) {
    qWarning("%s ended with %s", qPrintable(what), exception.what());
    if (const auto &handler = caughtExceptionHandler())
        handler(exception);
}

void setCaughtExceptionHandler(std::function<void(const Exception &)> handler) {
    caughtExceptionHandler() = std::move(handler);
}
