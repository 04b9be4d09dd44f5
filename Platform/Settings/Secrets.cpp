#include "Platform/Settings/Secrets.h"

#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Settings/FileSecrets.h"
#include "Platform/Settings/ServiceSecrets.h"

#include <QCryptographicHash>
#include <QFile>
#include <QSysInfo>

namespace {

/// Stands in while no store can be chosen.
class UnreachableSecrets : public Secrets {
public:
    Result add(const Attributes &, const QByteArray &, const QString &) override {
        return Result::Unreachable;
    }
    Result find(const Attributes &, QList<Item> *) override { return Result::Unreachable; }
    Result update(const Attributes &, const QByteArray &, const Attributes &) override {
        return Result::Unreachable;
    }
    Result remove(const Attributes &) override { return Result::Unreachable; }
};

/// One that no other machine has; empty where this one has none.
QByteArray nameOfMachine() {
    const QByteArray identifier = QSysInfo::machineUniqueId();
    return identifier.isEmpty() ? QByteArray()
                                : QCryptographicHash::hash(identifier + Identity::bundleIdentifier.toUtf8(),
                                      QCryptographicHash::Sha256)
                                      .toHex();
}

/// A line for each machine that has chosen the service, whose keyring another one doesn't have. Earlier
/// versions named none.
class ServiceMark {
public:
    explicit ServiceMark(const QString &path)
        : m_path(path) {}
    bool isOfThisMachine() const {
        const QList<QByteArray> machines = lines();
        return !machines.isEmpty() && (machines.contains("chosen") || machines.contains(nameOfMachine()));
    }
    bool write() const {
        const QByteArray machine = nameOfMachine();
        QList<QByteArray> machines = lines();
        machines.append(machine.isEmpty() ? "chosen" : machine);
        return FileManager::defaultManager().writeFile(machines.join('\n') + '\n', m_path);
    }

private:
    QList<QByteArray> lines() const {
        QFile file(m_path);
        // What can't be read counts, as long as it's there.
        if (!file.open(QIODevice::ReadOnly))
            return file.exists() ? QList<QByteArray>{"chosen"} : QList<QByteArray>();
        return file.readAll().trimmed().split('\n');
    }

    const QString m_path;
};

} // namespace

thread_local int Secrets::WithoutQuestions::count = 0;

Secrets &Secrets::shared() {
    // The choice is recorded by what exists: the service's mark, or else the folder of the file store.
    static const QString &folder = *new QString(Containers::library() + u"/Secrets"_s);
    static const ServiceMark &serviceMark = *new ServiceMark(Containers::library() + u"/SecretService"_s);
    // Never destroyed, since settings are still written while the program ends.
    static auto &service = *new ServiceSecrets;
    static auto &file = *new FileSecrets(folder);
    static auto &unreachable = *new UnreachableSecrets;
    static auto &mutex = *new std::mutex;

    const std::lock_guard lock(mutex);
    FileManager &files = FileManager::defaultManager();
    // Beside the mark, the folder is that of another machine, which has no service.
    if (serviceMark.isOfThisMachine())
        return service;
    if (files.fileExists(folder))
        return file;
    // A choice that can't be made or recorded now is tried again next time; secrets never go to two stores.
    switch (ServiceSecrets::availability()) {
    case ServiceSecrets::Availability::Present:
        if (serviceMark.write())
            return service;
        break;
    case ServiceSecrets::Availability::Absent:
        if (files.createFolder(folder, true, {{FileAttribute::permissions, 0700}}))
            return file;
        break;
    case ServiceSecrets::Availability::Failing:
        break;
    }
    return unreachable;
}

Secrets::Result Secrets::put(
    const Attributes &attributes, const QByteArray &secret, const QString &label, const Attributes &changed) {
    const Result result = update(attributes, secret, changed);
    if (result != Result::NotFound)
        return result;
    Attributes all = attributes;
    all.insert(changed);
    return add(all, secret, label);
}
