/*
 * Works out which elements were removed, inserted or moved between two lists. The constructor
 * trims the equal beginning and end, matches() pairs what is left, and staying() picks the largest
 * set of pairs whose order holds. Pairs outside it become moves, unpaired elements removals or
 * insertions. Recorded places count from the start of the full lists.
 */
#include "InHouseLibrary/Interface/Lists/ArrayDifference.h"

#include "Platform/Interface/ElementSet.h"

#include <algorithm>
#include <unordered_map>

namespace {

constexpr int None = -1;

// Hash and Equal look through the pointer, so keys are told apart by the element and not by its
// address.
struct Hash {
    size_t operator()(const QVariant *element) const { return ElementHash()(*element); }
};
struct Equal {
    bool operator()(const QVariant *one, const QVariant *other) const { return *one == *other; }
};

/// Where each element of `before` is in `after`, between two places of both. Equal ones are paired in order.
std::vector<int> matches(
    const QVariantList &before, const QVariantList &after, int start, int endBefore, int endAfter) {
    std::unordered_map<const QVariant *, int, Hash, Equal> first;
    first.reserve(size_t(endAfter - start));
    std::vector<int> next(size_t(endAfter - start), None);
    // Going backwards leaves the earliest place in `first` and chains later ones in `next`: for A,
    // B, A from 0, A stands at 0 and next[0] is 2.
    for (int place = endAfter - 1; place >= start; --place) {
        const auto [found, isNew] = first.try_emplace(&after[place], place);
        if (!isNew)
            next[size_t(place - start)] = std::exchange(found->second, place);
    }
    std::vector<int> result(size_t(endBefore - start), None);
    for (int place = start; place < endBefore; ++place) {
        const auto found = first.find(&before[place]);
        // Takes the earliest unpaired place and moves on to the next equal one; after the last it
        // holds None, so a surplus duplicate stays unpaired.
        if (found != first.end() && found->second != None)
            result[size_t(place - start)] = std::exchange(found->second, next[size_t(found->second - start)]);
    }
    return result;
}

/// Which of the places can stay in order while the others move: a longest growing sequence.
std::vector<bool> staying(const std::vector<int> &places) {
    // For each length, the index at which the sequence of that length with the lowest end ends.
    std::vector<size_t> ends;
    std::vector<size_t> previous(places.size(), places.size());
    for (size_t index = 0; index < places.size(); ++index) {
        if (places[index] == None)
            continue;
        // For places 2, 0, 1, the 0 replaces the 2 as the lowest end and the 1 extends it, so
        // indexes 1 and 2 stay and index 0 moves.
        const auto end = std::lower_bound(ends.begin(), ends.end(), places[index],
            [&](size_t other, int place) { return places[other] < place; });
        if (end != ends.begin())
            previous[index] = *(end - 1);
        if (end == ends.end())
            ends.push_back(index);
        else
            *end = index;
    }
    std::vector<bool> result(places.size());
    for (size_t index = ends.empty() ? places.size() : ends.back(); index < places.size();
         index = previous[index])
        result[index] = true;
    return result;
}

} // namespace

ArrayDifference::ArrayDifference(const QVariantList &before, const QVariantList &after) {
    int start = 0, endBefore = int(before.size()), endAfter = int(after.size());
    while (start < endBefore && start < endAfter && before[start] == after[start])
        ++start;
    // Stopping at `start` keeps an element from counting for both ends: A, A against A leaves
    // place 1 as removed.
    while (endBefore > start && endAfter > start && before[endBefore - 1] == after[endAfter - 1]) {
        --endBefore;
        --endAfter;
    }
    const std::vector<int> places = matches(before, after, start, endBefore, endAfter);
    const std::vector<bool> stays = staying(places);
    std::vector<bool> isKnown(size_t(endAfter - start));
    for (size_t index = 0; index < places.size(); ++index) {
        const int place = int(index) + start;
        if (places[index] == None) {
            removed.push_back(place);
            continue;
        }
        isKnown[size_t(places[index] - start)] = true;
        if (!stays[index])
            moved.emplace_back(place, places[index]);
    }
    for (int place = start; place < endAfter; ++place)
        if (!isKnown[size_t(place - start)])
            inserted.push_back(place);
}
