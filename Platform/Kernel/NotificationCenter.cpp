/*
 * Keeps listeners in lists by name and calls them synchronously from post(). The mutex guards the
 * lists but isn't held while blocks run. A listener is shared between its list, the Observation
 * that ends it and any post() under way, and its atomic flag tells them all that it has ended.
 */
#include "Platform/Kernel/NotificationCenter.h"

#include <mutex>

namespace {

struct Listener {
    std::function<void(const Notification &)> block;
    std::weak_ptr<Object> object;
    // Tells a listener for everything from one whose object has died; the weak pointer locks to
    // null in both cases.
    bool isForObject = false;
    std::atomic<bool> ended = false;
};

} // namespace

struct NotificationCenter::Private {
    std::mutex mutex;
    QHash<QString, QList<std::shared_ptr<Listener>>> listeners;

    void remove(const QString &name, const std::shared_ptr<Listener> &listener) {
        // Set before the lock is taken, so that a post() already going through its copy of the
        // list skips this listener.
        listener->ended = true;
        std::lock_guard lock(mutex);
        auto found = listeners.find(name);
        if (found == listeners.end())
            return;
        found->removeOne(listener);
        if (found->isEmpty())
            listeners.erase(found);
    }
};

NotificationCenter::NotificationCenter()
    : d(std::make_unique<Private>()) {}
NotificationCenter::~NotificationCenter() = default;

NotificationCenter &NotificationCenter::defaultCenter() {
    // Never destroyed: an Observation may end while the program does.
    static NotificationCenter &center = *new NotificationCenter;
    return center;
}

void NotificationCenter::post(const QString &name, const ObjectPointer &object, const QVariantMap &userInfo) {
    // A copy, so that blocks run without the mutex and may themselves post, or add and end
    // observations.
    QList<std::shared_ptr<Listener>> listeners;
    {
        std::lock_guard lock(d->mutex);
        listeners = d->listeners.value(name);
    }
    const Notification notification{name, object, userInfo};
    for (const auto &listener : std::as_const(listeners)) {
        // Without the test for null, a notice with no object would match a listener whose object
        // is gone.
        if (!listener->ended && (!listener->isForObject || (object && listener->object.lock() == object)))
            listener->block(notification);
    }
}

Observation NotificationCenter::addObserver(
    const QString &name, std::function<void(const Notification &)> block, const ObjectPointer &object) {
    auto listener = std::make_shared<Listener>();
    listener->block = std::move(block);
    listener->object = object;
    listener->isForObject = object != nullptr;
    {
        std::lock_guard lock(d->mutex);
        d->listeners[name].append(listener);
    }
    return Observation([this, name, listener] { d->remove(name, listener); });
}
