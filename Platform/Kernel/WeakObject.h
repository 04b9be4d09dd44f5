#pragma once

#include "Platform/Kernel/Object.h"

/// An object as a value that doesn't keep it alive, for lists of what belongs to others. Two are equal when
/// they stand for the same object, also after its end.
class WeakObject {
public:
    WeakObject() = default;
    explicit WeakObject(const ObjectPointer &object)
        : m_object(object)
        , m_address(object.get()) {}
    ObjectPointer lock() const { return m_object.lock(); }
    bool isExpired() const { return m_object.expired(); }

    bool operator==(const WeakObject &other) const {
        return !m_object.owner_before(other.m_object) && !other.m_object.owner_before(m_object);
    }
    friend size_t qHash(const WeakObject &value, size_t seed = 0) {
        return ::qHash(quintptr(value.m_address), seed);
    }

private:
    std::weak_ptr<Object> m_object;
    const Object *m_address = nullptr;
};
Q_DECLARE_METATYPE(WeakObject)

/// The object of class T that either kind of value stands for, or null.
template <typename T = Object>
std::shared_ptr<T> strongObjectOf(const QVariant &value) {
    if (value.metaType() == QMetaType::fromType<WeakObject>())
        return std::dynamic_pointer_cast<T>(value.value<WeakObject>().lock());
    return objectOf<T>(value);
}
