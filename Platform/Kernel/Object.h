#pragma once

#include "Platform/Kernel/IndexSet.h"

#include <QMetaType>
#include <QString>
#include <QVariant>

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <type_traits>

class Object;
class ObservationList;
using ObjectPointer = std::shared_ptr<Object>;
Q_DECLARE_METATYPE(ObjectPointer)

/// One notice about an observed key. Values are filled only for observers that asked for them.
struct Change {
    enum class Kind { Setting, Insertion, Removal, Replacement };
    Kind kind = Kind::Setting;
    /// True for the notice before the change.
    bool isPrior = false;
    /// The places concerned, for the three kinds of change of an ordered collection.
    IndexSet indexes;
    QVariant oldValue;
    QVariant newValue;
};

enum ObservationOption : unsigned {
    ObserveNew = 1,
    ObserveOld = 2,
    /// One notice at once, when observation begins.
    ObserveInitial = 4,
    /// Also a notice before each change.
    ObservePrior = 8,
};

/// Who hears of changes. Called on the thread that changes the value, while the setter runs.
class Observer {
public:
    virtual ~Observer() = default;
    virtual void observeValueForKey(
        const QString &key, Object *object, const Change &change, void *context) = 0;
};

/// Ends a block's observation when it goes. May outlive the observed object.
///
/// After end() no call begins; one that runs on another thread at that moment still finishes. A block that
/// may be called from other threads therefore holds what it uses by weak pointer.
class Observation {
public:
    Observation() = default;
    explicit Observation(std::function<void()> end)
        : m_end(std::move(end)) {}
    Observation(Observation &&other) noexcept
        : m_end(std::exchange(other.m_end, nullptr)) {}
    Observation &operator=(Observation &&other) noexcept {
        if (this != &other) {
            end();
            m_end = std::exchange(other.m_end, nullptr);
        }
        return *this;
    }
    ~Observation() { end(); }
    void end() {
        if (auto end = std::exchange(m_end, nullptr))
            end();
    }

private:
    std::function<void()> m_end;
};

/// The base of everything with an identity: shared ownership, a monitor, observable keys.
///
/// Made by make<T>(…), never with `new`, so that init(…) may already hand out shared and weak pointers.
/// A class that stands for something of its own (class-level keys) has one static Object for it.
class Object : public std::enable_shared_from_this<Object> {
public:
    Object();
    virtual ~Object();
    Object(const Object &) = delete;
    Object &operator=(const Object &) = delete;

    /// How it reads in a text or log line; its class and address, unless it has a text of its own.
    virtual QString description() const;

    /// The recursive lock of this object.
    std::recursive_mutex &monitor() const { return m_monitor; }

    /// The value of an observable or sortable key; invalid for an unknown one.
    virtual QVariant valueForKey(const QString &key) const;
    /// Answers false for an unknown key.
    virtual bool setValueForKey(const QVariant &value, const QString &key);

    /// The observer is held weakly and drops out by itself when it dies. One that is added twice hears twice.
    void addObserver(const std::shared_ptr<Observer> &observer, const QString &key, unsigned options = 0,
        void *context = nullptr);
    /// Removes the latest registration that fits; does nothing if there is none.
    void removeObserver(const Observer *observer, const QString &key, void *context = nullptr);
    /// The block is called until the returned Observation goes.
    [[nodiscard]] Observation observe(
        const QString &key, std::function<void(const Change &)> block, unsigned options = 0);

    // Setters bracket each change with these two. `kind` and `indexes` are those of an ordered collection's
    // change.
    void willChangeValueForKey(
        const QString &key, Change::Kind kind = Change::Kind::Setting, const IndexSet &indexes = {});
    void didChangeValueForKey(
        const QString &key, Change::Kind kind = Change::Kind::Setting, const IndexSet &indexes = {});

    template <typename T>
    std::shared_ptr<T> sharedFrom(T *) const {
        return std::static_pointer_cast<T>(std::const_pointer_cast<Object>(shared_from_this()));
    }

private:
    ObservationList &observations();

    mutable std::recursive_mutex m_monitor;
    // Made at the first observer and kept until the object goes; the plain pointer tells whether it is there.
    std::shared_ptr<ObservationList> m_observationsOwner;
    std::atomic<ObservationList *> m_observations = nullptr;
};

/// Brackets a change of `key` on `object` while it lives.
class ChangeScope {
public:
    ChangeScope(Object *object, const QString &key, Change::Kind kind = Change::Kind::Setting,
        const IndexSet &indexes = {})
        : m_object(object)
        , m_key(key)
        , m_kind(kind)
        , m_indexes(indexes) {
        m_object->willChangeValueForKey(m_key, m_kind, m_indexes);
    }
    ~ChangeScope() { m_object->didChangeValueForKey(m_key, m_kind, m_indexes); }
    ChangeScope(const ChangeScope &) = delete;
    ChangeScope &operator=(const ChangeScope &) = delete;

private:
    Object *m_object;
    QString m_key;
    Change::Kind m_kind;
    IndexSet m_indexes;
};

/// Makes a T, then runs its init(…), if it has one that takes these arguments; else they go to the
/// constructor. Null when init answers false.
template <typename T, typename... Arguments>
std::shared_ptr<T> make(Arguments &&...arguments) {
    if constexpr (requires(T & object) { object.init(std::forward<Arguments>(arguments)...); }) {
        auto object = std::make_shared<T>();
        using Result = decltype(object->init(std::forward<Arguments>(arguments)...));
        if constexpr (std::is_same_v<Result, bool>) {
            if (!object->init(std::forward<Arguments>(arguments)...))
                return nullptr;
        } else {
            object->init(std::forward<Arguments>(arguments)...);
        }
        return object;
    } else {
        return std::make_shared<T>(std::forward<Arguments>(arguments)...);
    }
}

/// Without the arguments if the call takes nothing but the object.
template <typename Call, typename T, typename... Arguments>
void callWith(const Call &call, T &object, Arguments &&...arguments) {
    if constexpr (std::is_invocable_v<const Call &, T &, Arguments...>)
        std::invoke(call, object, std::forward<Arguments>(arguments)...);
    else
        std::invoke(call, object);
}

/// A call that comes only while the object lives, which it doesn't keep alive. Gets the object first, then
/// what it is called with, unless it takes nothing but the object. For calls that return nothing.
///
///     center.addObserver(name, whileAlive(this, &Screen::update));
template <typename T, typename Call>
auto whileAlive(T *object, Call call) {
    return [weak = object->weak_from_this(), call = std::move(call)](auto &&...arguments) {
        if (const auto living = weak.lock())
            callWith(call, static_cast<T &>(*living), std::forward<decltype(arguments)>(arguments)...);
    };
}

/// An object as a value; a null pointer becomes an invalid value.
inline QVariant variantOf(const ObjectPointer &object) {
    return object ? QVariant::fromValue(object) : QVariant();
}

/// The object of class T that a value holds, or null.
template <typename T = Object>
std::shared_ptr<T> objectOf(const QVariant &value) {
    if (value.metaType() != QMetaType::fromType<ObjectPointer>())
        return nullptr;
    return std::dynamic_pointer_cast<T>(value.value<ObjectPointer>());
}
