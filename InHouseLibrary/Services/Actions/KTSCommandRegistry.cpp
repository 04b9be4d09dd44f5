/*
 * Maps names to commands behind a mutex; the table is filled once, when the registry is first
 * asked for.
 */
#include "InHouseLibrary/Services/Actions/KTSCommandRegistry.h"

#include "InHouseLibrary/Services/Actions/KTSCommands.h"
#include "Platform/Kernel/SystemLog.h"

KTSCommandRegistry &KTSCommandRegistry::sharedRegistry() {
    // Never deleted, so threads that still run while the program exits can use it.
    static auto &registry = *new KTSCommandRegistry;
    return registry;
}

KTSCommandRegistry::KTSCommandRegistry() {
    // These get the registry passed, since calling sharedRegistry() before the constructor has
    // returned would enter its initialization again.
    registerSettingsCommands(*this);
    registerCommands(*this);
}

void KTSCommandRegistry::registerCommand(const KTSCommand &command, const QStringList &forNames) {
    const std::lock_guard lock(m_mutex);
    for (const QString &name : forNames) {
        if (m_commands.contains(name))
            systemLog("KTLibrary: Command registry already has command for name %@", name);
        m_commands.insert(name, command);
    }
}

KTSCommand KTSCommandRegistry::commandWithName(const QString &name) const {
    const std::lock_guard lock(m_mutex);
    // A copy, so the command runs without the mutex held.
    return m_commands.value(name);
}

QStringList KTSCommandRegistry::allCommandNames() const {
    const std::lock_guard lock(m_mutex);
    return m_commands.keys();
}
