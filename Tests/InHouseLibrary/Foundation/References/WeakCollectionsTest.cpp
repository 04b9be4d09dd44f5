// Labels: threads
#include "InHouseLibrary/Foundation/References/KTNSMutableAutoRemovingWeakArray.h"
#include "InHouseLibrary/Foundation/References/KTNSMutableAutoRemovingWeakValueDictionary.h"

#include <thread>

using Member = std::shared_ptr<int>;

TEST(KTNSMutableAutoRemovingWeakArray, MembersLeaveWhenTheyDieOrAreRemoved) {
    KTNSMutableAutoRemovingWeakArray<int> list;
    auto first = std::make_shared<int>(1), second = std::make_shared<int>(2),
         third = std::make_shared<int>(3);
    // `first` goes in twice, as addObject allows duplicates. addObjectOnce refuses a member that
    // is already there.
    for (const auto &member : {first, second, third, first})
        list.addObject(member);
    EXPECT_FALSE(list.addObjectOnce(third));
    // The copy is a list of its own but holds its members just as weakly. It loses `second` too,
    // yet keeps its other three through all the changes below.
    const auto copy = list;
    EXPECT_TRUE(copy == list);
    second = nullptr;
    EXPECT_EQ(list.count(), 3);
    EXPECT_EQ(list.array(), (QList<Member>{first, third, first}));
    // Removes the first match only: first, third, first becomes third, first.
    list.removeObject(first);
    EXPECT_EQ(list.array(), (QList<Member>{third, first}));
    EXPECT_EQ(list.indexOfObjectIdenticalTo(first.get()), 1);
    // The insert gives first, third, first. Replacing index 1 then leaves `first` three times and
    // `third` nowhere, and removing the last leaves two.
    list.insertObject(first, 0);
    list.replaceObjectAtIndex(1, first);
    EXPECT_EQ(list.indexOfObjectIdenticalTo(third.get()), NotFound);
    list.removeLastObject();
    EXPECT_EQ(list.lastObject(), first);
    EXPECT_EQ(copy.count(), 3);

    KTNSMutableAutoRemovingWeakArray<int> alike, again;
    alike.addObject(first);
    again.addObject(first);
    // Equal members don't make equal lists. A list equals its unchanged copy, as above, but not
    // one that was filled separately.
    EXPECT_FALSE(alike == again);
}

TEST(KTNSMutableAutoRemovingWeakValueDictionary, AValueTakesAllItsKeysAlong) {
    KTNSMutableAutoRemovingWeakValueDictionary<QString, int> map;
    auto first = std::make_shared<int>(1), second = std::make_shared<int>(2);
    map.setObject(first, u"a"_s);
    map.setObject(first, u"b"_s);
    map.setObject(second, u"c"_s);
    auto copy = map;
    EXPECT_TRUE(copy == map);
    // Sets the pair that is already there, and even so the copy no longer equals its source.
    copy.setObject(second, u"c"_s);
    EXPECT_FALSE(copy == map);
    // This was the last owner, so both keys "a" and "b" leave together with their value.
    first = nullptr;
    EXPECT_EQ(map.allKeys(), QList<QString>{u"c"_s});
    EXPECT_EQ(map.allValues(), QList<Member>{second});
    EXPECT_EQ(map.objectForKey(u"a"_s), nullptr);
}

TEST(KTNSMutableAutoRemovingWeakArray, MembersDieOnOtherThreadsWhileListsAreWalked) {
    KTNSMutableAutoRemovingWeakArray<int> list;
    KTNSMutableAutoRemovingWeakValueDictionary<int, int> map;
    // Lives through the whole test, so it is what must be left in the list at the end.
    const auto steady = std::make_shared<int>(0);
    list.addObject(steady);
    std::atomic<bool> isOver = false;
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 2; ++thread) {
        threads.emplace_back([&] {
            while (!isOver) {
                // array() hands out owning pointers, so a member can't die while it is being read.
                // The last owner may thus be this thread and not the one that made the member.
                for (const auto &member : list.array())
                    EXPECT_GE(*member, 0);
                for (const auto &member : map.allValues())
                    EXPECT_GE(*member, 0);
            }
        });
    }
    std::vector<std::thread> owners;
    for (int thread = 1; thread <= 2; ++thread) {
        owners.emplace_back([&, thread] {
            for (int round = 0; round < 1000; ++round) {
                auto brief = std::make_shared<int>(round);
                list.addObject(brief);
                // The keys run from 1000 to 1999 and from 2000 to 2999, so the two threads never
                // replace each other's values.
                map.setObject(brief, thread * 1000 + round);
                // Every third member is removed by hand and the others leave by dying at the end
                // of the round, which mixes both ways out.
                if (round % 3 == 0)
                    list.removeObject(brief);
            }
        });
    }
    for (auto &thread : owners)
        thread.join();
    // Set only after the owners are done, so the readers keep walking as long as members come and
    // go.
    isOver = true;
    for (auto &thread : threads)
        thread.join();
    EXPECT_EQ(list.array(), QList<Member>{steady});
    EXPECT_TRUE(map.allKeys().isEmpty());
}
