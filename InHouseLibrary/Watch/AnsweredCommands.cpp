/*
 * Keeps a table of commands by identifier. The first arrival gets a reply to run with, later ones
 * join its waiting list or get the stored answer. Callbacks run outside the monitor, so they may
 * call back in.
 */
#include "InHouseLibrary/Watch/AnsweredCommands.h"

AnsweredCommands::Reply AnsweredCommands::replyForCommand(const QString &identifier, const Reply &reply) {
    if (identifier.isEmpty())
        return reply;
    Command known;
    {
        std::lock_guard lock(monitor());
        const auto found = m_commands.find(identifier);
        if (found == m_commands.end()) {
            // The caller's own reply waits like the others, so answer() serves them all alike.
            m_commands.insert(identifier, {.waiting = {reply}});
            return whileAlive(this, [identifier](AnsweredCommands &commands, const QVariantMap &answer,
                                        const Error &error) { commands.answer(identifier, answer, error); });
        }
        if (!found->isAnswered) {
            found->waiting.append(reply);
            return {};
        }
        // Copied, because the entry may be forgotten once the monitor is released.
        known = *found;
    }
    reply(known.reply, known.error);
    return {};
}

void AnsweredCommands::answer(const QString &identifier, const QVariantMap &reply, const Error &error) {
    QList<Reply> waiting;
    {
        std::lock_guard lock(monitor());
        Command &command = m_commands[identifier];
        // Only the first answer counts.
        if (command.isAnswered)
            return;
        // Taken out before the assignment below, which empties the list.
        waiting.swap(command.waiting);
        command = {.isAnswered = true, .reply = reply, .error = error};
        (reply.isEmpty() ? m_answeredBriefly : m_answeredAtLength).append(identifier);
        forget(m_answeredBriefly, 10'000);
        forget(m_answeredAtLength, 100);
    }
    for (const Reply &each : std::as_const(waiting))
        each(reply, error);
}

// Drops the oldest answered commands; running ones are in neither list and stay.
void AnsweredCommands::forget(QList<QString> &answered, qsizetype limit) {
    while (answered.size() > limit)
        m_commands.remove(answered.takeFirst());
}
