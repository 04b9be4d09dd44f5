#pragma once

#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/Object.h"

#include <QVariant>

#include <functional>
#include <memory>

/// The settings of this user: one atomic file. Absent differs from empty, and kinds are kept.
///
/// May be used from any thread. Changes reach the disk shortly after, at synchronize() and on termination.
/// Posts `Defaults::didChange` after a change, on the changing thread.
///
/// An administrator may provide values in the property list "Sonvera/Managed.plist" below a folder of
/// $XDG_CONFIG_DIRS. It is read at start and again whenever the application becomes active.
class Defaults {
public:
    static const QString didChange;
    static Defaults &standard();
    /// The file of standard(), for programs that only read it.
    static QString standardPath();
    explicit Defaults(const QString &path);
    ~Defaults();

    /// A stored value, else a managed one, else the registered default; invalid if none.
    QVariant value(const QString &key) const;
    /// An invalid value removes the key. One that property lists don't know is a caller's fault and throws.
    void set(const QString &key, const QVariant &value);
    void remove(const QString &key);
    /// Adds 1 to a number and answers the sum. No count is lost, however many threads add.
    qint64 increment(const QString &key);
    /// Whether value() has an answer.
    bool contains(const QString &key) const;
    /// All that value() answers.
    QVariantMap dictionary() const;
    /// Fallbacks, kept in memory only.
    void registerDefaults(const QVariantMap &values);
    /// Keeps this key's text among the user's secrets (see Secrets), not in the file. Called before the key
    /// is used; reading it first may take as long as the user needs to unlock them. While they can't be
    /// reached, a value that was set stays in memory; it is written when it changes, or at the end.
    void keepSecret(const QString &key);
    /// False for a secret that nobody has asked for yet, or couldn't reach. The main thread doesn't ask for
    /// it: that may take long, and then a missing value doesn't say that there is none.
    bool isKnown(const QString &key) const;
    /// False while there is a file that can't be read; then a missing value doesn't say that there is none.
    /// Writing tries again.
    bool isFileRead() const;

    /// Comes on the main thread when one of these keys has another value, whoever set it; several changes at
    /// once come once.
    [[nodiscard]] Observation follow(const QStringList &keys, std::function<void()> call);

    // Converted as settings are: a number's text reads as that number, anything else as zero, false or empty.
    QString string(const QString &key) const;
    qint64 integer(const QString &key) const;
    double real(const QString &key) const;
    bool boolean(const QString &key) const;
    QByteArray data(const QString &key) const;
    QVariantList array(const QString &key) const;
    QVariantMap map(const QString &key) const;

    /// What the user has to know of the file. It is told once for each time that it begins.
    enum class Trouble {
        Damaged,       ///< All settings began anew; the old file has been set aside.
        Unread,        ///< There is a file, but for now it counts as empty. Changes are kept in memory only.
        Unsaved,       ///< Changes are kept in memory only.
        UnsavedSecret, ///< The user's secrets can't be reached; one that was set is kept in memory only.
    };
    /// Called from any thread; at once for what has happened already.
    void setTroubleHandler(std::function<void(Trouble)> handler);

    /// Writes the file now, and secrets in the background. False when the file can't be written; the values
    /// stay and are written with the next change.
    bool synchronize();

private:
    struct Private;
    std::shared_ptr<Private> d;
};
