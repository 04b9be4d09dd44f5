/*
 * Lets objects report changes of their keys to observers and blocks. Setters call
 * willChangeValueForKey(), change the value, then call didChangeValueForKey() on the same thread;
 * the first saves the old value in a thread-local stack and the second takes it out again. Both go
 * through a snapshot of the object's registrations, so observers run without the list's lock and
 * may add or remove registrations. Dead observers are noticed while notices are sent and cleared
 * out afterwards.
 */
#include "Platform/Kernel/Object.h"

#include "Platform/Kernel/ObjectEnd.h"

#include <cxxabi.h>

#include <vector>

namespace {

// Holds either an observer or a block. The identity stays set when the observer dies, which tells
// a dead observer from a block's registration, whose weak pointer is empty from the start.
struct Registration {
    std::weak_ptr<Observer> observer;
    const Observer *identity = nullptr;
    std::function<void(const Change &)> block;
    QString key;
    unsigned options = 0;
    void *context = nullptr;
    std::atomic<bool> ended = false;
};
using Registrations = std::vector<std::shared_ptr<Registration>>;

/// What an observed key was before the change that is under way on this thread.
struct ValueBefore {
    const Object *object;
    QString key;
    QVariant value;
};
// A stack, because an observer or setter may change further keys before the outer change is
// finished.
thread_local std::vector<ValueBefore> valuesBefore;

QVariant takeValueBefore(const Object *object, const QString &key) {
    // From the back, so that nested changes of the same key each get their own value: the
    // innermost ends first.
    for (auto entry = valuesBefore.rbegin(); entry != valuesBefore.rend(); ++entry) {
        if (entry->object == object && entry->key == key) {
            QVariant value = entry->value;
            // The base of a reverse iterator lies one place behind its element, so one step
            // further gives the element itself.
            valuesBefore.erase(std::next(entry).base());
            return value;
        }
    }
    return {};
}

/// The whole value, or the members at the places that change.
QVariant observedValue(const Object *object, const QString &key, Change::Kind kind, const IndexSet &indexes) {
    QVariant value = object->valueForKey(key);
    if (kind == Change::Kind::Setting)
        return value;
    const QVariantList list = value.toList();
    QVariantList members;
    for (qint64 index : indexes) {
        // Places outside the list are left out, so the members may be fewer than the indexes.
        if (index >= 0 && index < list.size())
            members.append(list[index]);
    }
    return members;
}

} // namespace

// A published vector is never altered: each change copies it and swaps the pointer under the lock.
// A snapshot from current() therefore stays valid and unchanged for as long as its holder needs
// it.
class ObservationList {
public:
    std::shared_ptr<const Registrations> current() const {
        std::lock_guard lock(m_mutex);
        return m_current;
    }

    void add(const std::shared_ptr<Registration> &registration) {
        std::lock_guard lock(m_mutex);
        auto next = std::make_shared<Registrations>(*m_current);
        next->push_back(registration);
        m_current = next;
    }

    /// Takes out the latest one that fits.
    template <typename Predicate>
    void removeLast(const Predicate &fits) {
        std::shared_ptr<const Registrations>
            previous; // Its members may end objects, so it outlives the lock.
        std::lock_guard lock(m_mutex);
        auto found = std::find_if(m_current->rbegin(), m_current->rend(), fits);
        if (found == m_current->rend())
            return;
        (*found)->ended = true;
        auto next = std::make_shared<Registrations>(*m_current);
        // Turns the reverse iterator into an offset that also holds in the copy. With three
        // registrations and a match on the last, the base is one before the end, so the offset is
        // 2.
        next->erase(next->begin() + (std::next(found).base() - m_current->begin()));
        previous = std::exchange(m_current, next);
    }

    void removeDead() {
        std::shared_ptr<const Registrations> previous;
        std::lock_guard lock(m_mutex);
        auto next = std::make_shared<Registrations>(*m_current);
        std::erase_if(*next, [](const auto &registration) {
            // Blocks must be spared: their observer pointer counts as expired too, but they have
            // no identity.
            return registration->identity && registration->observer.expired();
        });
        previous = std::exchange(m_current, next);
    }

private:
    mutable std::mutex m_mutex;
    std::shared_ptr<const Registrations> m_current = std::make_shared<Registrations>();
};

namespace {

/// Answers false when the observer is dead.
bool notify(const Registration &registration, Object *object, Change &change, const QVariant &oldValue,
    const QVariant &newValue) {
    // Still in an older snapshot, but already removed. True, since there is nothing to clear out.
    if (registration.ended)
        return true;
    // The same Change serves one registration after another, so both values are set anew each
    // time, and emptied for those that didn't ask.
    change.oldValue = registration.options & ObserveOld ? oldValue : QVariant();
    change.newValue = registration.options & ObserveNew ? newValue : QVariant();
    // Keeps the observer alive until its call returns.
    const auto observer = registration.observer.lock();
    if (registration.identity && !observer)
        return false;
    // Notices come from destructors, which let no exception out; and one observer's fault isn't the others'.
    try {
        if (observer)
            observer->observeValueForKey(registration.key, object, change, registration.context);
        else
            registration.block(change);
    } catch (const std::exception &exception) {
        qWarning("An observer of \"%s\" ended with %s", qPrintable(registration.key), exception.what());
    }
    return true;
}

void notifyInitially(const Registration &registration, Object *object) {
    if (!(registration.options & ObserveInitial))
        return;
    Change change;
    notify(registration, object, change, {},
        registration.options & ObserveNew ? object->valueForKey(registration.key) : QVariant());
}

} // namespace

Object::Object() = default;

// Runs after the derived parts are gone, so observers can use the object for little more than its
// identity, and no values are read. Registrations for other keys hear nothing.
Object::~Object() {
    auto *list = m_observations.load(std::memory_order_acquire);
    if (!list)
        return;
    const auto registrations = list->current();
    Change change;
    for (const auto &registration : *registrations) {
        if (registration->key == ObjectEndKey)
            notify(*registration, this, change, {}, {});
    }
}

QString Object::description() const {
    int status = 0;
    // The demangled name comes from malloc and must be freed with free(). It is null on failure,
    // and then the raw type name is used.
    const std::unique_ptr<char, decltype(&std::free)> name(
        abi::__cxa_demangle(typeid(*this).name(), nullptr, nullptr, &status), &std::free);
    return u"<%1: 0x%2>"_s.arg(QString::fromUtf8(name ? name.get() : typeid(*this).name()))
        .arg(quintptr(this), 0, 16);
}

QVariant Object::valueForKey(const QString &) const {
    return {};
}
bool Object::setValueForKey(const QVariant &, const QString &) {
    return false;
}

// Makes the list at first use. Once it exists, the atomic pointer is enough and no lock is taken;
// release and acquire make sure that whoever sees the pointer sees a finished list. The mutex is
// shared by all objects, but is needed only around creation, where the second check stops two
// threads from making two lists.
ObservationList &Object::observations() {
    if (auto *list = m_observations.load(std::memory_order_acquire))
        return *list;
    static std::mutex creation;
    std::lock_guard lock(creation);
    if (!m_observationsOwner) {
        m_observationsOwner = std::make_shared<ObservationList>();
        m_observations.store(m_observationsOwner.get(), std::memory_order_release);
    }
    return *m_observationsOwner;
}

void Object::addObserver(
    const std::shared_ptr<Observer> &observer, const QString &key, unsigned options, void *context) {
    if (!observer)
        return;
    auto registration = std::make_shared<Registration>();
    registration->observer = observer;
    registration->identity = observer.get();
    registration->key = key;
    registration->options = options;
    registration->context = context;
    observations().add(registration);
    // Comes after the registration is in the list, so a change made meanwhile on another thread
    // isn't missed. It may be heard before the initial notice, though.
    notifyInitially(*registration, this);
}

void Object::removeObserver(const Observer *observer, const QString &key, void *context) {
    // Reads the pointer directly, so that removing from an object nobody observes doesn't create a
    // list.
    if (auto *list = m_observations.load(std::memory_order_acquire)) {
        list->removeLast([&](const auto &registration) {
            return registration->identity == observer && registration->context == context &&
                   registration->key == key;
        });
    }
}

Observation Object::observe(const QString &key, std::function<void(const Change &)> block, unsigned options) {
    auto registration = std::make_shared<Registration>();
    registration->block = std::move(block);
    registration->key = key;
    registration->options = options;
    observations().add(registration);
    notifyInitially(*registration, this);
    // Holds the list weakly, as the Observation may outlive the object. The flag is set first,
    // which also stops calls from snapshots that still contain the registration.
    return Observation([list = std::weak_ptr(m_observationsOwner), registration] {
        registration->ended = true;
        if (auto observations = list.lock())
            observations->removeLast([&](const auto &other) { return other == registration; });
    });
}

void Object::willChangeValueForKey(const QString &key, Change::Kind kind, const IndexSet &indexes) {
    auto *list = m_observations.load(std::memory_order_acquire);
    if (!list)
        return;
    const auto registrations = list->current();
    unsigned options = 0;
    for (const auto &registration : *registrations) {
        if (registration->key == key)
            options |= registration->options;
    }
    // Reading a value may be costly, so nothing is read or saved unless someone wants the old
    // value or a prior notice.
    if (!(options & (ObserveOld | ObservePrior)))
        return;
    QVariant oldValue;
    if (options & ObserveOld) {
        // What is about to be inserted has no old members. An invalid value is saved all the same,
        // so that didChangeValueForKey() finds the entry of this change and not that of an outer
        // one.
        if (kind != Change::Kind::Insertion)
            oldValue = observedValue(this, key, kind, indexes);
        valuesBefore.push_back({this, key, oldValue});
    }
    if (!(options & ObservePrior))
        return;
    Change change{kind, true, indexes, {}, {}};
    for (const auto &registration : *registrations) {
        // The answer isn't needed here: didChangeValueForKey() meets dead observers again and
        // clears them out.
        if (registration->options & ObservePrior && registration->key == key)
            notify(*registration, this, change, oldValue, {});
    }
}

void Object::didChangeValueForKey(const QString &key, Change::Kind kind, const IndexSet &indexes) {
    // Taken out before any observer runs, as one of them may change the same key and search the
    // same stack. Invalid if nothing was saved.
    const QVariant oldValue = valuesBefore.empty() ? QVariant() : takeValueBefore(this, key);
    auto *list = m_observations.load(std::memory_order_acquire);
    if (!list)
        return;
    const auto self = weak_from_this().lock(); // An observer may let go of the last other pointer.
    const auto registrations = list->current();
    Change change{kind, false, indexes, {}, {}};
    QVariant newValue;
    // A removal leaves no new members to read, so the value counts as known and stays invalid.
    bool hasNewValue = kind == Change::Kind::Removal;
    bool foundDead = false;
    for (const auto &registration : *registrations) {
        if (registration->key != key)
            continue;
        // Read at the first observer that wants it, then shared with the others.
        if (registration->options & ObserveNew && !hasNewValue) {
            newValue = observedValue(this, key, kind, indexes);
            hasNewValue = true;
        }
        foundDead |= !notify(*registration, this, change, oldValue, newValue);
    }
    if (foundDead)
        list->removeDead();
}
