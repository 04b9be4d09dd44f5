#include "Platform/Kernel/IndexSet.h"

TEST(IndexSet, KeepsOrderAndDropsRepeats) {
    IndexSet set{5, 1, 3, 5, 1};
    EXPECT_EQ(QList<qint64>(set.begin(), set.end()), (QList<qint64>{1, 3, 5}));
    set.remove(3);
    EXPECT_FALSE(set.contains(3));
    EXPECT_EQ(set, (IndexSet{1, 5}));
}
