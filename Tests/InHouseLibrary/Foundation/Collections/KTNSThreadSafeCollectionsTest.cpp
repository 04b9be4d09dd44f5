// Labels: threads
#include "InHouseLibrary/Foundation/Collections/KTNSThreadSafeCollections.h"

#include <memory>
#include <thread>

TEST(KTNSThreadSafeCollections, EveryStepCountsAndComparingNeverLocksUp) {
    // The -1 is never added to second, so the two arrays differ at every moment and the comparison
    // below has a certain answer. It is also the one in 2001.
    KTNSThreadSafeMutableArray<int> first({-1}), second;
    KTNSThreadSafeMutableSet<int> set;
    KTNSThreadSafeMutableDictionary<int, int> map;
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread) {
        threads.emplace_back([&, thread] {
            for (int round = 0; round < 500; ++round) {
                (thread % 2 ? first : second).addObject(round);
                set.addObject(thread * 500 + round);
                // Reading, adding and writing back happen in one block. As separate calls, two
                // threads could read the same number and lose a step. Each of the 500 keys must
                // reach 4, one step from each thread.
                map.getInternalDictionaryUsingBlock([&](auto &contents) { ++contents[round]; });
                // The threads compare in opposite directions. If each locked its left side and
                // then waited for the right one, two of them could block each other forever.
                EXPECT_FALSE(thread % 2 ? first == second : second == first);
            }
        });
    }
    for (auto &thread : threads)
        thread.join();
    EXPECT_EQ(first.count() + second.count(), 2001);
    EXPECT_EQ(set.count(), 2000);
    EXPECT_EQ(map.allValues(), QList<int>(500, 4));
}

TEST(KTNSThreadSafeCollections, CopiesAreIndependentAndAccessOutsideIsHarmless) {
    KTNSThreadSafeMutableArray<int> list({1, 2, 3});
    auto other = list;
    other.removeObject(2);
    EXPECT_EQ(list.copy(), (QList<int>{1, 2, 3}));
    EXPECT_EQ(other.copy(), (QList<int>{1, 3}));
    // An index outside the array gives a default value, here 0, and the replacement at -1 changes
    // nothing.
    EXPECT_EQ(list.objectAtIndex(9), 0);
    list.replaceObjectAtIndex(-1, 5);
    EXPECT_EQ(list.removeObjectAtIndex(7), 0);
    EXPECT_EQ(list.removeLastObject(), 3);
    // The exception must reach the caller and also release the lock, or the count below would wait
    // forever.
    EXPECT_THROW(list.getInternalArrayUsingBlock([](auto &) { throw 1; }), int);
    EXPECT_EQ(list.count(), 2);
}

namespace {
/// One archived field.
class Field : public ArchiveEncoder, public ArchiveDecoder {
public:
    QVariant value;
    // The key is ignored and the value kept as it is, so one object can serve first as encoder and
    // then as decoder.
    void encode(const QVariant &encoded, const QString &) override { value = encoded; }
    bool contains(const QString &) const override { return value.isValid(); }
    QVariant decode(const QString &) override { return value; }
    void fail(const Error &) override {}
};

template <typename Collection>
void expectSameFromArchive(const Collection &collection) {
    Field field;
    collection.encodeWith(field, u"field"_s);
    Collection read;
    ASSERT_TRUE(read.initWith(field, u"field"_s));
    EXPECT_TRUE(read == collection);
    EXPECT_EQ(read.hash(), collection.hash());
    // A text is none of the collections, so reading must fail and leave what was read before
    // untouched.
    field.value = u"text"_s;
    EXPECT_FALSE(read.initWith(field, u"field"_s));
    EXPECT_EQ(read.count(), collection.count());
}
} // namespace

TEST(KTNSThreadSafeCollections, ComeBackFromArchives) {
    const auto object = make<Object>();
    expectSameFromArchive(KTNSThreadSafeMutableArray<ObjectPointer>({object, object}));
    expectSameFromArchive(KTNSThreadSafeMutableSet<QString>({u"a"_s, u"b"_s}));
    expectSameFromArchive(KTNSThreadSafeMutableDictionary<QString, Date>({{u"a"_s, Date::now()}}));
}

namespace {
/// Calls its collection when it ends.
struct Member {
    KTNSThreadSafeMutableDictionary<int, std::shared_ptr<Member>> *map;
    ~Member() { map->count(); }
};
} // namespace

TEST(KTNSThreadSafeCollections, AMemberMayCallTheCollectionWhileItEnds) {
    KTNSThreadSafeMutableDictionary<int, std::shared_ptr<Member>> map;
    const auto put = [&](int key) { map.setObject(std::make_shared<Member>(Member{&map}), key); };
    put(1);
    // Replaces the member under the same key, so the old one ends inside setObject. The removals
    // below let members end in the other two ways.
    put(1);
    map.removeObjectForKey(1);
    put(2);
    // Empties the map while it is still whole, so that no member calls it during its own
    // destruction.
    map.removeAllObjects();
    EXPECT_EQ(map.count(), 0);
}
