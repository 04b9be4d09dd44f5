// Labels: threads
#include "InHouseLibrary/Foundation/References/KTNSWeakReference.h"

#include <thread>

namespace {
class Listener : public KTNSWeakReferenceDelegate {
public:
    std::atomic<int> count = 0;
    // By the time of the call the reference must already read null. The counter is atomic because
    // the object may die on another thread.
    void weakReferenceDidBecomeNil(const std::shared_ptr<KTNSWeakReference> &reference) override {
        EXPECT_EQ(reference->reference(), nullptr);
        ++count;
    }
};
} // namespace

TEST(KTNSWeakReference, TellsOnceOfTheEndOfTheObjectThatItRefersTo) {
    const auto listener = std::make_shared<Listener>();
    auto first = make<Object>(), second = make<Object>();
    const auto moved = KTNSWeakReference::weakReferenceWithObject(first, listener);
    const auto other = KTNSWeakReference::weakReferenceWithObject(second, listener);
    auto gone = KTNSWeakReference::weakReferenceWithObject(second, listener);
    // `moved` now follows `second`, so the death of `first` goes unreported. `gone` is dropped
    // before its object and reports nothing either. That leaves `moved` and `other`, which makes
    // two notices.
    moved->setReference(second);
    EXPECT_EQ(moved->reference(), second);
    gone = nullptr;
    first = nullptr;
    EXPECT_EQ(listener->count, 0);
    second = nullptr;
    EXPECT_EQ(listener->count, 2);
}

TEST(KTNSWeakReference, ObjectAndReferenceMayEndAtTheSameTime) {
    const auto listener = std::make_shared<Listener>();
    for (int round = 0; round < 500; ++round) {
        auto object = make<Object>();
        const auto kept = KTNSWeakReference::weakReferenceWithObject(object, listener);
        auto brief = KTNSWeakReference::weakReferenceWithObject(object, nullptr);
        // The object dies on this thread while `brief` goes on the other, both in either order.
        // `brief` has no listener, so each round adds the one notice of `kept`: 500 in all.
        std::thread ending([&] { object = nullptr; });
        brief = nullptr;
        ending.join();
    }
    EXPECT_EQ(listener->count, 500);
}
