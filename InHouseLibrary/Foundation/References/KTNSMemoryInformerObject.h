#pragma once

#include "Platform/Kernel/Object.h"

class KTNSMemoryInformerObject;

class KTNSMemoryInformerObjectDelegate {
public:
    virtual ~KTNSMemoryInformerObjectDelegate() = default;
    /// The watched object ends. Comes on the thread that let go of it.
    virtual void objectDidDealloc(const std::shared_ptr<KTNSMemoryInformerObject> &informer) = 0;
};

/// The companion of an object, which tells a delegate of that object's end. Any thread may call.
class KTNSMemoryInformerObject : public Object {
public:
    /// One for each pair of object and delegate. The delegate is held weakly.
    static void addMemoryInformerToObject(
        const ObjectPointer &object, const std::shared_ptr<KTNSMemoryInformerObjectDelegate> &delegate);
    /// Ends the watch without a notice. Neither needs to be alive any more.
    static void removeMemoryInformerFromObject(
        const Object *object, const KTNSMemoryInformerObjectDelegate *delegate);

private:
    std::weak_ptr<KTNSMemoryInformerObjectDelegate> m_memoryDelegate;
    Observation m_end;
};
