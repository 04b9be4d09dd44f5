#pragma once

#include <QList>
#include <QString>
#include <QVariantMap>

#include <exception>
#include <functional>

/// A caller's fault, or a failure that a component reports this way. Caught at the border of a job or
/// request.
class Exception : public std::exception {
public:
    Exception(const QString &name, const QString &reason, const QVariantMap &userInfo = {});

    const QString &name() const { return m_name; }
    const QString &reason() const { return m_reason; }
    const QVariantMap &userInfo() const { return m_userInfo; }
    const char *what() const noexcept override { return m_what.constData(); }
    /// Of the calls that led to where it was made, the innermost first.
    const QList<void *> &callStackReturnAddresses() const { return m_returnAddresses; }

private:
    QString m_name;
    QString m_reason;
    QVariantMap m_userInfo;
    QByteArray m_what;
    QList<void *> m_returnAddresses;
};

inline const QString InvalidArgumentException = u"NSInvalidArgumentException"_s;
inline const QString RangeException = u"NSRangeException"_s;
inline const QString InternalInconsistencyException = u"NSInternalInconsistencyException"_s;

/// Throws an internal-inconsistency exception with the reason given: a fault in the calling code.
[[noreturn]] inline void assertionFailure(const QString &reason) {
    throw Exception(InternalInconsistencyException, reason);
}

/// For the borders where exceptions are caught: logs that one ended `what`, and tells the handler.
void noteCaughtException(const Exception &exception, const QString &what);
/// Called on the thread that caught it. To be set before others run.
void setCaughtExceptionHandler(std::function<void(const Exception &)> handler);
