#include "Platform/Kernel/ClassRegistry.h"

#include <mutex>

struct ClassRegistry::Private {
    mutable std::mutex mutex;
    QHash<QString, QHash<QString, Factory>> factories; // By purpose, then by class name.
};

ClassRegistry::ClassRegistry()
    : d(std::make_unique<Private>()) {}
ClassRegistry::~ClassRegistry() = default;

ClassRegistry &ClassRegistry::shared() {
    static ClassRegistry &registry = *new ClassRegistry;
    return registry;
}

void ClassRegistry::add(const QString &className, Factory factory, const QString &purpose) {
    std::lock_guard lock(d->mutex);
    d->factories[purpose].insert(className, std::move(factory));
}

void ClassRegistry::remove(const QString &className, const QString &purpose) {
    std::lock_guard lock(d->mutex);
    d->factories[purpose].remove(className);
}

bool ClassRegistry::contains(const QString &className, const QString &purpose) const {
    std::lock_guard lock(d->mutex);
    return d->factories.value(purpose).contains(className);
}

ObjectPointer ClassRegistry::make(const QString &className, const QString &purpose) const {
    Factory factory;
    {
        std::lock_guard lock(d->mutex);
        factory = d->factories.value(purpose).value(className);
    }
    return factory ? factory() : nullptr;
}

QStringList ClassRegistry::classNames(const QString &purpose) const {
    std::lock_guard lock(d->mutex);
    QStringList names = d->factories.value(purpose).keys();
    names.sort();
    return names;
}
