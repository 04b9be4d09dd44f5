/*
 * Checks searching, changing and observing an array that keeps its elements in the order of a
 * comparator. The searches use elements that compare equal but can be told apart, because the
 * interesting question is which of them is found. An observer writes each change as a line with
 * its kind and indexes, so a test can compare the whole history at once. The last test alters
 * objects while they are in the array, which breaks the order that a search by comparison relies
 * on.
 */
#include "InHouseLibrary/Foundation/Collections/KTNSSortedArray.h"

#include "Platform/Kernel/Exception.h"

namespace {
// Two elements with one place, told apart by their name.
QVariant element(double place, const char *name = "") {
    return QVariantMap{{u"place"_s, place}, {u"name"_s, QString::fromLatin1(name)}};
}

// Ignores the name, so elements "a" and "b" at place 2 compare as equal.
int byPlace(const QVariant &left, const QVariant &right) {
    return compareValues(left.toMap()[u"place"_s], right.toMap()[u"place"_s]);
}

// The title can be changed from outside, and the variants share the object, so an array holding it
// is not told of the change.
struct Titled : Object {
    explicit Titled(int title)
        : title(title) {}
    int title;
};

struct Notices {
    // The callback keeps the address of this object, so a Notices must not be copied or moved
    // while it observes.
    explicit Notices(const std::shared_ptr<KTNSSortedArray> &array)
        : observation(array->observe(KTNSSortedArrayArrayKey, [this](const Change &change) {
            // Indexed by the number of the change's kind, so the order must match that of the
            // kinds.
            static const char *const kinds[] = {"set", "insert", "remove", "replace"};
            QString line = QString::fromLatin1(kinds[int(change.kind)]);
            for (qint64 index : change.indexes)
                line += u' ' + QString::number(index);
            lines += line;
        })) {}
    QStringList lines;
    // Declared after lines, so it is created later and destroyed earlier than the list its
    // callback writes to.
    Observation observation;
};
} // namespace

TEST(KTNSSortedArray, FindsNeighboursAmongEqualElements) {
    const QVariantList elements{element(1), element(2, "a"), element(2, "b"), element(3)};
    const auto array = make<KTNSSortedArray>(elements, byPlace);
    constexpr qint64 none = NotFound;
    // Place 2 is at indexes 1 and 2. The strict searches skip both and give 0 and 3, while the
    // others give the equal element on the near side of the gap: 1 for beforeOrEqual and 2 for
    // afterOrEqual. Target 2.5 has no equal, so both kinds of search agree on 2 and 3.
    const struct {
        double target;
        qint64 before, beforeOrEqual, after, afterOrEqual;
    } cases[] = {
        {0, none, none, 0, 0},
        {1, none, 0, 1, 0},
        {2, 0, 1, 3, 2},
        {2.5, 2, 2, 3, 3},
        {3, 2, 3, none, 3},
        {4, 3, 3, none, none},
    };
    for (const auto &[target, before, beforeOrEqual, after, afterOrEqual] : cases) {
        EXPECT_EQ(array->indexOfObjectBeforeObject(element(target)), before) << target;
        EXPECT_EQ(array->indexOfObjectBeforeOrEqualToObject(element(target)), beforeOrEqual) << target;
        EXPECT_EQ(array->indexOfObjectAfterObject(element(target)), after) << target;
        EXPECT_EQ(array->indexOfObjectAfterOrEqualToObject(element(target)), afterOrEqual) << target;
    }
    // Both elements at place 2 are left out, which leaves one element on either side.
    EXPECT_EQ(array->objectsBeforeObject(element(2))->count(), 1);
    EXPECT_EQ(array->objectsAfterObject(element(2))->count(), 1);
    EXPECT_FALSE(make<KTNSSortedArray>()->objectBeforeObject(1).isValid());
}

// For 2 between 1 and 3 the distances are equal and the later element wins, while 1.5 is nearer to
// 1. Targets beyond the ends give the first or last element. Which of two equal elements is found
// depends on the array: index 1 in {1, 2, 2, 3} but 2 in {1, 2, 2}.
TEST(KTNSSortedArray, FindsTheNearestElement) {
    const struct {
        QVariantList elements;
        double target;
        qint64 nearest;
    } cases[] = {{{1, 2, 3}, 2, 1}, {{1, 3}, 2, 1}, {{1, 3}, 1.5, 0}, {{1, 3}, 0, 0}, {{1, 3}, 9, 1},
        {{1, 2, 2, 3}, 2, 1}, {{1, 2, 2}, 2, 2}, {{}, 2, NotFound}};
    for (const auto &[elements, target, nearest] : cases)
        EXPECT_EQ(make<KTNSSortedArray>(elements)->indexOfObjectNearestToObject(target), nearest)
            << elements.size() << " elements, target " << target;
}

TEST(KTNSSortedArray, KeepsItsOrderAndTellsEachChangeOnce) {
    const auto array = make<KTNSSortedArray>();
    Notices notices(array);
    array->addObject(1);
    array->addObject(3);
    EXPECT_EQ(array->addObject(2), 1);
    // An equal element is accepted, and goes in front of the one that is there.
    EXPECT_EQ(array->addObject(2), 1);
    EXPECT_EQ(array->array(), (QVariantList{1, 2, 2, 3}));
    EXPECT_EQ(array->trimBeforeObject(2), 1);
    EXPECT_EQ(array->removeObject(2), 0);
    EXPECT_EQ(array->removeObject(7), NotFound);
    // Putting 4 before 3 would break the order, so it is refused and leaves no notice. The value
    // 2.5 below fits.
    EXPECT_THROW(array->replaceObjectAtIndex(0, 4), Exception);
    array->replaceObjectAtIndex(0, 2.5);
    const auto others = make<KTNSSortedArray>(QVariantList{1, 4, 5});
    // Adding 1, 4 and 5 to {2.5, 3} gives one notice for all three, with the indexes they have in
    // the finished array: 0, 3 and 4.
    array->addObjectsFromSortedArray(*others);
    EXPECT_EQ(array->array(), (QVariantList{1, 2.5, 3, 4, 5}));
    // This comparator leaves the order as it is, so there is no notice. The reversed one below is
    // told as the removal of all five elements and their insertion.
    array->setComparator(
        [](const QVariant &left, const QVariant &right) { return compareValues(left, right); });
    array->setComparator(
        [](const QVariant &left, const QVariant &right) { return compareValues(right, left); });
    EXPECT_EQ(array->array(), (QVariantList{5, 4, 3, 2.5, 1}));
    EXPECT_EQ(notices.lines,
        (QStringList{u"insert 0"_s, u"insert 1"_s, u"insert 1"_s, u"insert 1"_s, u"remove 0"_s, u"remove 0"_s,
            u"replace 0"_s, u"insert 0 3 4"_s, u"remove 0 1 2 3 4"_s, u"insert 0 1 2 3 4"_s}));
}

// Tries each new title at each of the seven positions. Titles 0 and 9 lie outside the others, and
// 2, 3 and 4 equal some of them, so a search by comparison may miss the object or find its equal.
// The index must be that of the object itself.
TEST(KTNSSortedArray, FindsAnObjectThatChangedRatherThanItsEquals) {
    for (const int title : {0, 2, 3, 4, 9}) {
        QVariantList elements;
        for (const int each : {1, 2, 2, 3, 4, 4, 5})
            elements.append(variantOf(make<Titled>(each)));
        for (qint64 index = 0; index < elements.size(); ++index) {
            const auto array =
                make<KTNSSortedArray>(elements, [](const QVariant &left, const QVariant &right) {
                    return compareValues(objectOf<Titled>(left)->title, objectOf<Titled>(right)->title);
                });
            const auto changed = objectOf<Titled>(elements[index]);
            // The title changes after the array was made, so the array was in order at first and
            // no longer needs to be now.
            const int old = std::exchange(changed->title, title);
            EXPECT_EQ(array->indexOfObject(elements[index]), index) << title;
            EXPECT_EQ(array->removeObject(elements[index]), index) << title;
            // The next array is built from the same objects, so the list must be in order again.
            changed->title = old;
        }
    }
}
