#pragma once

#include "Platform/Kernel/Date.h"

#include <QVariant>

#include <memory>

/// The settings of this user: one atomic file. Absent differs from empty, and kinds are kept.
///
/// May be used from any thread. Changes reach the disk shortly after, at synchronize() and on termination.
/// Posts `Defaults::didChange` after a change, on the changing thread.
class Defaults {
public:
    static const QString didChange;
    static Defaults &standard();
    explicit Defaults(const QString &path);
    ~Defaults();

    /// A stored value, else a managed one that was forced, else the registered default; invalid if none.
    QVariant value(const QString &key) const;
    /// An invalid value removes the key.
    void set(const QString &key, const QVariant &value);
    void remove(const QString &key);
    bool contains(const QString &key) const;
    QVariantMap dictionary() const;
    /// Fallbacks, kept in memory only.
    void registerDefaults(const QVariantMap &values);

    // Converted as settings are: a number's text reads as that number, anything else as zero, false or empty.
    QString string(const QString &key) const;
    qint64 integer(const QString &key) const;
    double real(const QString &key) const;
    bool boolean(const QString &key) const;
    QByteArray data(const QString &key) const;
    QVariantList array(const QString &key) const;
    QVariantMap map(const QString &key) const;

    /// Writes now. False when the file can't be written; the values stay and are written with the next change.
    bool synchronize();

private:
    struct Private;
    std::unique_ptr<Private> d;
};
