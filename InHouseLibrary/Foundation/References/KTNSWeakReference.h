#pragma once

#include "InHouseLibrary/Foundation/References/KTNSMemoryInformerObject.h"

class KTNSWeakReference;

class KTNSWeakReferenceDelegate {
public:
    virtual ~KTNSWeakReferenceDelegate() = default;
    /// Comes while the object ends, on the thread that let go of it.
    virtual void weakReferenceDidBecomeNil(const std::shared_ptr<KTNSWeakReference> &reference) = 0;
};

/// Refers to an object without keeping it alive, and tells its delegate when the object ends.
class KTNSWeakReference : public Object, public KTNSMemoryInformerObjectDelegate {
public:
    static std::shared_ptr<KTNSWeakReference> weakReferenceWithObject(
        const ObjectPointer &object, const std::shared_ptr<KTNSWeakReferenceDelegate> &delegate);
    ~KTNSWeakReference() override;

    /// Null once the object is gone.
    ObjectPointer reference() const;
    /// The end of the object before is no longer told.
    void setReference(const ObjectPointer &object);
    void setDelegate(const std::shared_ptr<KTNSWeakReferenceDelegate> &delegate);

    void objectDidDealloc(const std::shared_ptr<KTNSMemoryInformerObject> &informer) override;

private:
    // Guarded by the monitor.
    std::weak_ptr<Object> m_reference;
    const Object *m_watched = nullptr;
    std::weak_ptr<KTNSWeakReferenceDelegate> m_delegate;
};
