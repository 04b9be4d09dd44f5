/*
 * Holds a weak pointer to an object and registers itself with it, so that the object's end reaches
 * a delegate. The raw address in m_watched names the object when the registration is removed,
 * which the weak pointer can't do once the object has ended. The delegate is held weakly too, so
 * its owner must keep it alive.
 */
#include "InHouseLibrary/Foundation/References/KTNSWeakReference.h"

std::shared_ptr<KTNSWeakReference> KTNSWeakReference::weakReferenceWithObject(
    const ObjectPointer &object, const std::shared_ptr<KTNSWeakReferenceDelegate> &delegate) {
    const auto reference = make<KTNSWeakReference>();
    reference->setDelegate(delegate);
    // Comes last, so that the delegate is already set when the object starts being watched.
    reference->setReference(object);
    return reference;
}

KTNSWeakReference::~KTNSWeakReference() {
    KTNSMemoryInformerObject::removeMemoryInformerFromObject(m_watched, this);
}

ObjectPointer KTNSWeakReference::reference() const {
    std::lock_guard lock(monitor());
    return m_reference.lock();
}

void KTNSWeakReference::setReference(const ObjectPointer &object) {
    std::lock_guard lock(monitor());
    KTNSMemoryInformerObject::removeMemoryInformerFromObject(m_watched, this);
    m_reference = object;
    m_watched = object.get();
    KTNSMemoryInformerObject::addMemoryInformerToObject(object, sharedFrom(this));
}

void KTNSWeakReference::setDelegate(const std::shared_ptr<KTNSWeakReferenceDelegate> &delegate) {
    std::lock_guard lock(monitor());
    m_delegate = delegate;
}

void KTNSWeakReference::objectDidDealloc(const std::shared_ptr<KTNSMemoryInformerObject> &) {
    // The monitor is released before the delegate is called, so the callback doesn't run inside
    // this lock.
    std::shared_ptr<KTNSWeakReferenceDelegate> delegate;
    {
        std::lock_guard lock(monitor());
        delegate = m_delegate.lock();
    }
    if (delegate)
        delegate->weakReferenceDidBecomeNil(sharedFrom(this));
}
