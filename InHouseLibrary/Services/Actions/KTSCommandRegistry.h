#pragma once

#include "InHouseLibrary/Services/Actions/KTSExecutor.h"

#include <functional>
#include <mutex>

struct KTSCommandCall {
    /// The one of its names that the command was called by.
    QString name;
    /// Texts. Names of settings are still percent-encoded.
    QVariantMap parameters;
    KTSExecutorContext context;
};

/// Never runs on the main thread. Answers a value for each parameter, mostly; what it throws counts as "no".
using KTSCommand = std::function<QVariantList(const KTSCommandCall &)>;

/// All commands of action URLs, by their names. Any thread may ask.
class KTSCommandRegistry {
public:
    static KTSCommandRegistry &sharedRegistry();

    /// The last one that is given a name has it.
    void registerCommand(const KTSCommand &command, const QStringList &forNames);
    /// Null for an unknown name.
    KTSCommand commandWithName(const QString &name) const;
    QStringList allCommandNames() const;

private:
    KTSCommandRegistry();

    mutable std::mutex m_mutex;
    QHash<QString, KTSCommand> m_commands;
};
