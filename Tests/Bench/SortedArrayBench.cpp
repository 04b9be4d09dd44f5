#include "InHouseLibrary/Foundation/Collections/KTNSSortedArray.h"
#include "Tests/Bench/Times.h"

#include <QRandomGenerator>

#include <cstdio>
#include <set>

// 20,000 elements into a sorted array, at once and one by one, against std::multiset.

int main() {
    QRandomGenerator random(1);
    QVariantList elements;
    for (int index = 0; index < 20'000; ++index)
        elements.append(random.generateDouble());

    const auto atOnce = make<KTNSSortedArray>(), oneByOne = make<KTNSSortedArray>();
    const double whole = milliseconds([&] { atOnce->setArray(elements); });
    const double single = milliseconds([&] {
        for (const QVariant &element : std::as_const(elements))
            oneByOne->addObject(element);
    });
    const auto before = [](const QVariant &left, const QVariant &right) {
        return compareValues(left, right) < 0;
    };
    std::multiset<QVariant, decltype(before)> set(before);
    const double known = milliseconds([&] {
        for (const QVariant &element : std::as_const(elements))
            set.insert(element);
    });
    std::printf("20,000 elements at once: %.1f ms, ratio %.2f; one by one: %.1f ms, ratio %.2f; "
                "std::multiset: %.1f ms\n",
        whole, whole / known, single, single / known, known);
    return atOnce->array() == oneByOne->array() ? 0 : 1;
}
