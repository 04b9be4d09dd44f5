/*
 * Keeps a list of values in comparator order and finds places in it by binary search. Nearly all
 * lookups rest on one search for the last element before a target; "after", "or equal", "nearest",
 * insertion and trimming are worked out from its answer. That search is right only while the
 * elements really are in the comparator's order, so sorting happens when elements or a comparator
 * are set, and single additions go straight to their place. Changes to the elements of a live
 * array are wrapped in a ChangeScope that names the places concerned.
 */
#include "InHouseLibrary/Foundation/Collections/KTNSSortedArray.h"

#include "Platform/Kernel/Exception.h"
#include "Platform/Kernel/SystemLog.h"

namespace {
// Reduces a distance to the -1, 0 or 1 that the rest of the code tests for exactly. NaN fails both
// comparisons and so counts as 0, that is, as equal.
int sign(double value) {
    return value < 0 ? -1 : value > 0 ? 1 : 0;
}

// The default order. The left value alone decides the way of comparing: an object's own comparison
// goes first, then the sign of its distance, and whatever offers neither falls through to the
// comparison of plain values.
int compareByKind(const QVariant &left, const QVariant &right) {
    if (const auto object = objectOf(left)) {
        if (const auto comparing = dynamic_cast<const KTNSComparing *>(object.get()))
            return comparing->compare(right);
        if (const auto measuring = dynamic_cast<const KTNSDistanceMeasuring *>(object.get()))
            return sign(measuring->distanceTo(right));
    }
    return compareValues(left, right);
}

const QString archivedClassKey = u"objectsClass"_s;
const QString archivedElementsKey = u"SortedArrayMutableArrays"_s;

qint64 orNotFound(qint64 index, qint64 count) {
    return index >= 0 && index < count ? index : NotFound;
}
} // namespace

// The comparator is never empty from here on: setComparator() puts the default in place of an
// empty one. That is why it is called without a check elsewhere.
KTNSSortedArray::KTNSSortedArray()
    : m_comparator(compareByKind) {}

void KTNSSortedArray::init() {}

void KTNSSortedArray::init(const QVariantList &elements, const Comparator &comparator) {
    m_elements = elements;
    setComparator(comparator);
}

void KTNSSortedArray::setComparator(const Comparator &comparator) {
    m_comparator = comparator ? comparator : Comparator(compareByKind);
    const auto comesAfter = [this](const QVariant &left, const QVariant &right) {
        return m_comparator(left, right) == 1;
    };
    // One pass over neighbours tells whether the present order still suits the new comparator.
    // Equal neighbours pass, so [1, 3, 3] is left alone, while [3, 1] is sorted.
    const auto outOfOrder = std::adjacent_find(m_elements.cbegin(), m_elements.cend(), comesAfter);
    if (outOfOrder != m_elements.cend())
        setArray(m_elements);
}

const QVariant &KTNSSortedArray::objectAtIndex(qint64 index) const {
    if (index < 0 || index >= count())
        throw Exception(RangeException, u"Index %1 beyond bounds of %2 elements"_s.arg(index).arg(count()));
    return m_elements[index];
}

// Finds the last element for which the block answers 1. This needs all such elements to stand
// together at the front.
qint64 KTNSSortedArray::indexOfObjectBeforeBlock(const OrderingBlock &block) const {
    if (isEmpty() || !isBefore(0, block))
        return NotFound;
    qint64 before = 0;
    qint64 notBefore = count() - 1;
    if (isBefore(notBefore, block))
        return notBefore;
    // Here the element at `before` comes before the target and the one at `notBefore` doesn't, and
    // each step keeps it so until they are neighbours. With [1, 3, 3, 5, 8] and target 4, the pair
    // goes from (0, 4) to (2, 4) to (2, 3), and the answer is 2.
    while (notBefore - before > 1) {
        const qint64 middle = before + (notBefore - before + 1) / 2;
        (isBefore(middle, block) ? before : notBefore) = middle;
    }
    return before;
}

qint64 KTNSSortedArray::indexOfObjectAfterBlock(const OrderingBlock &block) const {
    const qint64 before = indexOfObjectBeforeBlock(block);
    // Equals of the target follow directly on the last element before it. They are stepped over
    // one by one, so a long run of equals costs time in proportion to its length.
    qint64 index = before == NotFound ? 0 : before + 1;
    while (index < count() && block(m_elements[index]) == 0)
        ++index;
    return orNotFound(index, count());
}

qint64 KTNSSortedArray::indexOfObjectNearestToBlock(const DistanceBlock &block) const {
    if (isEmpty())
        return NotFound;
    const OrderingBlock ordering = [&block](const QVariant &element) { return sign(block(element)); };
    const qint64 before = indexOfObjectBeforeBlock(ordering);
    const qint64 after = indexOfObjectAfterBlock(ordering);
    // Without an element before the target, the first is either equal to it or the closest one
    // after it. The same holds for the last element when nothing comes after.
    if (before == NotFound)
        return 0;
    if (after == NotFound)
        return count() - 1;
    // A gap between the two places means that equals of the target lie there, and the first of
    // them is at distance 0.
    if (after - before > 1)
        return before + 1;
    // In [10, 20], target 14 has distances 4 and -6 and gets place 0. Target 15 has 5 and -5, and
    // the strict comparison then gives place 1.
    return std::abs(block(m_elements[before])) < std::abs(block(m_elements[after])) ? before : after;
}

qint64 KTNSSortedArray::indexOfObjectBeforeObject(const QVariant &object) const {
    return indexOfObjectBeforeBlock([&](const QVariant &element) { return m_comparator(object, element); });
}

qint64 KTNSSortedArray::indexOfObjectAfterObject(const QVariant &object) const {
    return indexOfObjectAfterBlock([&](const QVariant &element) { return m_comparator(object, element); });
}

// The element after the last one before the target is the first equal, if there is one. In [1, 3,
// 3, 5], target 3 has 0 before it, so the answer is 1; target 4 has no equal and gets 2.
qint64 KTNSSortedArray::indexOfObjectBeforeOrEqualToObject(const QVariant &object) const {
    const qint64 before = indexOfObjectBeforeObject(object);
    const qint64 next = before == NotFound ? 0 : before + 1;
    return next < count() && m_comparator(object, m_elements[next]) == 0 ? next : before;
}

qint64 KTNSSortedArray::indexOfObjectAfterOrEqualToObject(const QVariant &object) const {
    if (isEmpty())
        return NotFound;
    const qint64 after = indexOfObjectAfterObject(object);
    // Without an element after the target, the search looks at the array's last place, as if
    // `after` stood just past the end. In [1, 3, 3, 5], target 3 has 3 after it, so the answer is
    // 2.
    const qint64 previous = (after == NotFound ? count() : after) - 1;
    return previous >= 0 && m_comparator(object, m_elements[previous]) == 0 ? previous : after;
}

qint64 KTNSSortedArray::indexOfObjectNearestToObject(const QVariant &object) const {
    if (const auto target = objectOf(object)) {
        if (const auto measuring = dynamic_cast<const KTNSDistanceMeasuring *>(target.get()))
            return indexOfObjectNearestToBlock(
                [&](const QVariant &element) { return measuring->distanceTo(element); });
    }
    return indexOfObjectNearestToBlock([&](const QVariant &element) -> double {
        if (isNumber(object) && isNumber(element))
            return object.toDouble() - element.toDouble();
        if (isDate(object) && isDate(element))
            return object.value<Date>().secondsSince(element.value<Date>());
        // Without a measurable distance, the comparator's answer stands in for one. Both
        // neighbours are then equally far away, and the later one wins.
        return m_comparator(object, element);
    });
}

QVariant KTNSSortedArray::objectBeforeObject(const QVariant &object) const {
    // value() answers an invalid QVariant for a place outside the list, so NotFound needs no check
    // here or in the three methods below.
    return m_elements.value(indexOfObjectBeforeObject(object));
}

QVariant KTNSSortedArray::objectBeforeOrEqualToObject(const QVariant &object) const {
    return m_elements.value(indexOfObjectBeforeOrEqualToObject(object));
}

QVariant KTNSSortedArray::objectAfterObject(const QVariant &object) const {
    return m_elements.value(indexOfObjectAfterObject(object));
}

QVariant KTNSSortedArray::objectAfterOrEqualToObject(const QVariant &object) const {
    return m_elements.value(indexOfObjectAfterOrEqualToObject(object));
}

std::shared_ptr<KTNSSortedArray> KTNSSortedArray::newInstance() const {
    return make<KTNSSortedArray>();
}

// Fills a new array directly, without sorting or announcing a change. The elements must therefore
// already be in this array's order, as any selection taken from it in sequence is.
std::shared_ptr<KTNSSortedArray> KTNSSortedArray::part(const QVariantList &elements) const {
    const auto result = newInstance();
    result->m_comparator = m_comparator;
    result->m_objectsClass = m_objectsClass;
    result->m_elements = elements;
    return result;
}

std::shared_ptr<KTNSSortedArray> KTNSSortedArray::copy() const {
    return part(m_elements);
}

std::shared_ptr<KTNSSortedArray> KTNSSortedArray::objectsBeforeObject(const QVariant &object) const {
    const qint64 before = indexOfObjectBeforeObject(object);
    return part(before == NotFound ? QVariantList() : m_elements.first(before + 1));
}

std::shared_ptr<KTNSSortedArray> KTNSSortedArray::objectsAfterObject(const QVariant &object) const {
    const qint64 after = indexOfObjectAfterObject(object);
    return part(after == NotFound ? QVariantList() : m_elements.sliced(after));
}

std::shared_ptr<KTNSSortedArray> KTNSSortedArray::objectsAtIndexes(const IndexSet &indexes) const {
    QVariantList elements;
    for (qint64 index : indexes)
        elements.append(objectAtIndex(index));
    return part(elements);
}

// Looks first among the object's equals in order, where the binary search leads. Only if it isn't
// there does it go through the whole array, so asking for an absent object takes linear time.
qint64 KTNSSortedArray::indexOfObject(const QVariant &object) const {
    const qint64 before = indexOfObjectBeforeObject(object);
    const qint64 first = before == NotFound ? 0 : before + 1;
    for (qint64 index = first; index < count() && m_comparator(m_elements[index], object) == 0; ++index)
        if (valuesEqual(m_elements[index], object))
            return index;
    // An element that changed since it was added still stands at its old place, while others may have the new
    // one.
    for (qint64 index = 0; index < count(); ++index)
        if (valuesEqual(m_elements[index], object))
            return index;
    // Nothing is the object itself, so an element that the comparator merely calls equal will do.
    for (qint64 index = first; index < count(); ++index)
        if (m_comparator(m_elements[index], object) == 0)
            return index;
    return NotFound;
}

qint64 KTNSSortedArray::addObject(const QVariant &object) {
    // Only the first archivable object sets the name; later ones of other classes don't change it.
    if (m_objectsClass.isEmpty())
        if (const auto archivable = objectOf<Archivable>(object))
            m_objectsClass = archivable->archivedClassName();
    // The new element follows the last one strictly before it: adding 3 to [1, 3, 3, 5] gives
    // place 1.
    const qint64 before = indexOfObjectBeforeObject(object);
    const qint64 index = before == NotFound ? 0 : before + 1;
    // The scope has to be opened before the elements change and stays open until the method
    // returns, so that it encloses the insertion. The other changing methods follow the same
    // order.
    ChangeScope change(this, KTNSSortedArrayArrayKey, Change::Kind::Insertion, {index});
    m_elements.insert(index, object);
    return index;
}

void KTNSSortedArray::removeObjectAtIndex(qint64 index) {
    removeObjectsAtIndexes({index});
}

void KTNSSortedArray::removeObjectsAtIndexes(const IndexSet &indexes) {
    if (indexes.isEmpty())
        return;
    // Called only for the range check, which throws before a change is opened. The outermost
    // places suffice, since the others lie between them.
    objectAtIndex(indexes.first());
    objectAtIndex(indexes.last());
    ChangeScope change(this, KTNSSortedArrayArrayKey, Change::Kind::Removal, indexes);
    // Counts places as they were before the removal. It lives outside the lambda and is captured
    // by reference, so that the count goes on even where the algorithm copies its predicate.
    qint64 index = 0;
    m_elements.removeIf([&](const QVariant &) { return indexes.contains(index++); });
}

qint64 KTNSSortedArray::removeObject(const QVariant &object) {
    const qint64 index = indexOfObject(object);
    if (index != NotFound)
        removeObjectAtIndex(index);
    return index;
}

void KTNSSortedArray::removeAllObjects() {
    removeObjectsAtIndexes(IndexSet::range(0, count()));
}

qint64 KTNSSortedArray::trimBeforeObject(const QVariant &object) {
    const qint64 before = indexOfObjectBeforeObject(object);
    const qint64 removed = before == NotFound ? 0 : before + 1;
    removeObjectsAtIndexes(IndexSet::range(0, removed));
    return removed;
}

qint64 KTNSSortedArray::trimAfterObject(const QVariant &object) {
    const qint64 after = indexOfObjectAfterObject(object);
    // With 6 elements and the first later one at place 4, this gives 2, and the range below starts
    // at 4. With nothing after the object, the range is empty and no change is announced.
    const qint64 removed = after == NotFound ? 0 : count() - after;
    removeObjectsAtIndexes(IndexSet::range(count() - removed, removed));
    return removed;
}

void KTNSSortedArray::replaceObjectAtIndex(qint64 index, const QVariant &object) {
    objectAtIndex(index);
    // Comparing with the two neighbours is enough, as all others are already in order. Equals are
    // allowed: in [1, 3, 5], the 3 may become 5 but not 6.
    if ((index > 0 && m_comparator(object, m_elements[index - 1]) == -1) ||
        (index < count() - 1 && m_comparator(object, m_elements[index + 1]) == 1))
        assertionFailure(u"Invalid replacement object: the result of comparing it with existing objects "
                         "must preserve sorted array order."_s);
    ChangeScope change(this, KTNSSortedArrayArrayKey, Change::Kind::Replacement, {index});
    m_elements[index] = object;
}

void KTNSSortedArray::replaceObjectsAtIndexes(const IndexSet *indexes, const ReplacementBlock &block) {
    const IndexSet places = indexes ? *indexes : IndexSet::range(0, count());
    if (places.isEmpty())
        return;
    objectAtIndex(places.first());
    objectAtIndex(places.last());
    ChangeScope change(this, KTNSSortedArrayArrayKey, Change::Kind::Replacement, places);
    bool stop = false;
    for (qint64 index : places) {
        // The result is stored before `stop` is looked at, so the element at which the block stops
        // is still replaced.
        m_elements[index] = block(m_elements[index], index, &stop);
        if (stop)
            return;
    }
}

void KTNSSortedArray::setArray(const QVariantList &elements) {
    QVariantList sorted = elements;
    // A stable sort keeps equals in the order they were given.
    std::stable_sort(sorted.begin(), sorted.end(),
        [this](const QVariant &left, const QVariant &right) { return m_comparator(left, right) == -1; });
    setPreSortedArray(sorted);
}

void KTNSSortedArray::setSortedArray(const KTNSSortedArray &other) {
    setPreSortedArray(other.m_elements);
}

// Takes the order as given, without a check. Observers get a removal of the old elements, then an
// insertion of the new ones, and either is left out when there are none.
void KTNSSortedArray::setPreSortedArray(const QVariantList &elements) {
    // The argument may be this array's own list, as when it is set from itself. The copy keeps the
    // elements when removeAllObjects() empties that list.
    const QVariantList kept = elements;
    removeAllObjects();
    if (kept.isEmpty())
        return;
    ChangeScope change(
        this, KTNSSortedArrayArrayKey, Change::Kind::Insertion, IndexSet::range(0, kept.size()));
    m_elements = kept;
}

void KTNSSortedArray::addObjectsFromSortedArray(const KTNSSortedArray &other) {
    // The copy keeps the iterator below valid even when an array is added to itself.
    const QVariantList added = other.m_elements;
    if (added.isEmpty())
        return;
    QVariantList all;
    all.reserve(count() + added.size());
    IndexSet places;
    auto next = added.cbegin();
    const auto addNext = [&] {
        // Places are counted in the merged list, not in the old one. Merging [3, 4] into [1, 3, 5]
        // gives [1, 3, 3, 4, 5] with places 2 and 3.
        places.insert(all.size());
        all.append(*next++);
    };
    for (const QVariant &element : std::as_const(m_elements)) {
        // An added element goes in only ahead of elements that come after it. It thus lands behind
        // its equals, unlike with addObject().
        while (next != added.cend() && m_comparator(element, *next) == 1)
            addNext();
        all.append(element);
    }
    while (next != added.cend())
        addNext();
    ChangeScope change(this, KTNSSortedArrayArrayKey, Change::Kind::Insertion, places);
    m_elements = all;
}

QVariant KTNSSortedArray::valueForKey(const QString &key) const {
    return key == KTNSSortedArrayArrayKey ? QVariant(m_elements) : Object::valueForKey(key);
}

void KTNSSortedArray::encodeWith(ArchiveEncoder &encoder) const {
    // Asks the virtual method rather than the field, so that a subclass can name the class itself.
    if (!objectsClass().isEmpty())
        encoder.encode(objectsClass(), archivedClassKey);
    encoder.encode(m_elements, archivedElementsKey);
}

bool KTNSSortedArray::initWith(ArchiveDecoder &decoder) {
    m_objectsClass = decoder.decode(archivedClassKey).toString();
    const QVariant elements = decoder.decode(archivedElementsKey);
    m_elements = elements.toList();
    // An archive without elements gives an empty array; only a stored value that isn't a list
    // makes this fail. The comparator isn't archived, so the one in place stays.
    return !elements.isValid() || isList(elements);
}

bool KTNSSortedArray::KT_initWithDictionary(const QVariantMap &dictionary) {
    const QVariant elements = dictionary.value(KTNSSortedArrayArrayKey);
    if (!isList(elements)) {
        systemLog("KTLibrary: error in JSON for KTNSSortedArray");
        return false;
    }
    // The order in the dictionary isn't relied upon: the elements are sorted by the present
    // comparator. On the failure above, the array keeps what it had.
    setArray(elements.toList());
    return true;
}

QVariantMap KTNSSortedArray::KT_dictionaryRepresentationUsingManager(
    const KTNSJSONClassManager &manager) const {
    QVariantMap dictionary = manager.dictionaryTaggedForInstance(*this);
    dictionary.insert(KTNSSortedArrayArrayKey, m_elements);
    return dictionary;
}
