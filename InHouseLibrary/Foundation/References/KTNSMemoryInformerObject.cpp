#include "InHouseLibrary/Foundation/References/KTNSMemoryInformerObject.h"

#include "Platform/Kernel/ObjectEnd.h"

#include <map>

namespace {
using Pair = std::pair<const Object *, const KTNSMemoryInformerObjectDelegate *>;

struct Registry {
    std::mutex mutex;
    std::map<Pair, std::shared_ptr<KTNSMemoryInformerObject>> informers;
};

Registry &registry() {
    static auto &registry = *new Registry;
    return registry;
}

/// Puts another informer, or none, in the pair's place and answers the one that was there.
std::shared_ptr<KTNSMemoryInformerObject> exchangeInformer(
    const Pair &pair, const std::shared_ptr<KTNSMemoryInformerObject> &informer) {
    std::lock_guard lock(registry().mutex);
    auto &informers = registry().informers;
    const auto known = informers.find(pair);
    const auto previous = known == informers.end() ? nullptr : known->second;
    if (informer)
        informers[pair] = informer;
    else if (previous)
        informers.erase(known);
    return previous;
}
} // namespace

void KTNSMemoryInformerObject::addMemoryInformerToObject(
    const ObjectPointer &object, const std::shared_ptr<KTNSMemoryInformerObjectDelegate> &delegate) {
    if (!object || !delegate)
        return;
    const Pair pair(object.get(), delegate.get());
    const auto informer = make<KTNSMemoryInformerObject>();
    informer->m_memoryDelegate = delegate;
    informer->m_end = object->observe(ObjectEndKey.toString(), [pair](const Change &) {
        const auto ended = exchangeInformer(pair, nullptr);
        if (const auto told = ended ? ended->m_memoryDelegate.lock() : nullptr)
            told->objectDidDealloc(ended);
    });
    exchangeInformer(pair, informer);
}

void KTNSMemoryInformerObject::removeMemoryInformerFromObject(
    const Object *object, const KTNSMemoryInformerObjectDelegate *delegate) {
    exchangeInformer({object, delegate}, nullptr);
}
