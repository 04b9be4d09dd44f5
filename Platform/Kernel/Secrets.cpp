#include "Platform/Kernel/Secrets.h"

#include "Platform/Kernel/Containers.h"
#include "Platform/Kernel/Defaults.h"
#include "Platform/Kernel/FileSecrets.h"
#include "Platform/Kernel/ServiceSecrets.h"

Secrets &Secrets::shared() {
    static const QString choiceKey = QStringLiteral("SecretStore");
    static const QString serviceChoice = QStringLiteral("service");
    static const QString fileChoice = QStringLiteral("file");
    static ServiceSecrets service;
    static FileSecrets file(Containers::library() + QStringLiteral("/Secrets"));
    static std::mutex mutex;

    const std::lock_guard lock(mutex);
    Defaults &defaults = Defaults::standard();
    QString choice = defaults.string(choiceKey);
    if (choice.isEmpty()) {
        const auto availability = ServiceSecrets::availability();
        // A service that fails now is asked again next time.
        if (availability == ServiceSecrets::Availability::Failing)
            return service;
        choice = availability == ServiceSecrets::Availability::Present ? serviceChoice : fileChoice;
        defaults.set(choiceKey, choice);
        defaults.synchronize();
    }
    if (choice == fileChoice)
        return file;
    return service;
}
