#pragma once

#include <QString>
#include <QVariantMap>

#include <exception>

/// A caller's fault, or a failure that a component reports this way. Caught at the border of a job or
/// request.
class Exception : public std::exception {
public:
    Exception(const QString &name, const QString &reason, const QVariantMap &userInfo = {})
        : m_name(name)
        , m_reason(reason)
        , m_userInfo(userInfo)
        , m_what((name + ": " + reason).toUtf8()) {}

    const QString &name() const { return m_name; }
    const QString &reason() const { return m_reason; }
    const QVariantMap &userInfo() const { return m_userInfo; }
    const char *what() const noexcept override { return m_what.constData(); }

private:
    QString m_name;
    QString m_reason;
    QVariantMap m_userInfo;
    QByteArray m_what;
};

inline const QString InvalidArgumentException = QStringLiteral("NSInvalidArgumentException");
inline const QString RangeException = QStringLiteral("NSRangeException");
inline const QString InternalInconsistencyException = QStringLiteral("NSInternalInconsistencyException");

/// Throws an internal-inconsistency exception with the reason given: a fault in the calling code.
[[noreturn]] inline void assertionFailure(const QString &reason) {
    throw Exception(InternalInconsistencyException, reason);
}
