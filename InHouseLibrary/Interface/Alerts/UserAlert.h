#pragma once

#include "Platform/Kernel/Error.h"

#include <QList>

#include <functional>

/// Something that the user has to be told, from any thread.
struct UserAlert {
    struct Action {
        QString title;
        std::function<void()> run;
    };
    /// What sound was to do when it failed: the system's own errors don't say.
    enum class Sound { None, Recording, Playing };

    QString title;
    QString message;
    /// Offered beside "Cancel"; without any, there is only "OK".
    QList<Action> actions;

    /// Says what failed, and what helps, or else why.
    static UserAlert ofFailure(const QString &what, const Error &error, Sound sound = Sound::None);
    /// What helps against a failure, or else why it came; for alerts that say more than that.
    static QString reasonOf(const Error &error, Sound sound = Sound::None);
    /// What helps against a failure; empty where that isn't known.
    static QString remedyFor(const Error &error, Sound sound = Sound::None);
    /// For errors that say little by themselves: where no remedy is known, the description gains that of the
    /// error beneath.
    static Error withItsCause(const Error &error);

    /// Shows it soon, unless one that says the same still stands. Where no window can show it, it goes to the
    /// log.
    void present() const;
    /// Takes alerts in place of the screen, on the main thread. For tests.
    static std::function<void(const UserAlert &)> &presenter();
};
