#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Object.h"

#include <QHash>

/// Has each command run once, however often it arrives. One whose reply was lost is sent again under its
/// identifier, and then gets the reply that it got first.
///
/// It remembers the latest ones only, and of those that were answered with much, fewer: what changes
/// something answers little. May be used from any thread.
class AnsweredCommands : public Object {
public:
    using Reply = std::function<void(const QVariantMap &reply, const Error &error)>;

    /// What is to answer the command, which is to run now. Empty when it has run already or is running: then
    /// `reply` gets what came or comes of that. Without an identifier every command is new.
    Reply replyForCommand(const QString &identifier, const Reply &reply);

private:
    struct Command {
        bool isAnswered = false;
        QVariantMap reply = {};
        Error error = {};
        QList<Reply> waiting = {};
    };
    void answer(const QString &identifier, const QVariantMap &reply, const Error &error);
    void forget(QList<QString> &answered, qsizetype limit);

    // Guarded by the monitor.
    QHash<QString, Command> m_commands;
    /// Identifiers, oldest first.
    QList<QString> m_answeredBriefly, m_answeredAtLength;
};
