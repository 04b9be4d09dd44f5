/*
 * Exercises a list that keeps items by weight or date and drops those that break a limit on count,
 * total weight or age. The fixture stops the clock, so items age only when a test advances it, and
 * expiry can be checked to the second. A delegate turns each notice into a line of text, which
 * shows both what changed and in which order. Unless a test sets a sort order, the heaviest item
 * comes first. The last test sends a list through an archive and back.
 */
#include "InHouseLibrary/Foundation/Collections/KTNSRecentItemList.h"

#include "Platform/Kernel/Exception.h"

namespace {
class Delegate : public KTNSRecentItemListDelegate {
public:
    void recentItemListDidAddItem(
        KTNSRecentItemList *, const std::shared_ptr<KTNSRecentItemListItem> &entry, qint64 index) override {
        lines += u"add %1 at %2"_s.arg(entry->item.toString()).arg(index);
    }
    // One notice may carry several items, and each gets its own line.
    void recentItemListDidRemoveItems(
        KTNSRecentItemList *, const QVariantList &items, const IndexSet &) override {
        for (const QVariant &item : items)
            lines += u"remove "_s + item.toString();
    }
    void recentItemListDidMoveItem(KTNSRecentItemList *, const std::shared_ptr<KTNSRecentItemListItem> &entry,
        qint64 fromIndex, qint64 toIndex) override {
        lines += u"move %1 from %2 to %3"_s.arg(entry->item.toString()).arg(fromIndex).arg(toIndex);
    }
    QStringList lines;
};

class KTNSRecentItemListTest : public ::testing::Test {
protected:
    void SetUp() override {
        MainLoop::shared().useManualClock();
        list->setDelegate(delegate);
    }
    // The main loop is shared by the whole process, so a clock left on manual would stand still
    // for later tests.
    void TearDown() override { MainLoop::shared().useSystemClock(); }

    std::shared_ptr<KTNSRecentItemList> list = make<KTNSRecentItemList>();
    std::shared_ptr<Delegate> delegate = std::make_shared<Delegate>();
};
} // namespace

TEST_F(KTNSRecentItemListTest, OrdersByDateAndTellsWhatMoves) {
    list->setSortOrder(KTNSRecentItemList::DecreasingDate);
    list->addItem(u"a"_s);
    MainLoop::shared().advance(1);
    list->addItem(u"b"_s);
    EXPECT_EQ(list->sortedItems(), (QVariantList{u"b"_s, u"a"_s}));
    // Item b becomes 60 seconds old while a is 1 second old, so b is now the older one and moves
    // behind a.
    list->setDate(Date::now().addingSeconds(-60), 0);
    EXPECT_EQ(delegate->lines, (QStringList{u"add a at 0"_s, u"add b at 0"_s, u"move b from 0 to 1"_s}));
}

// The new weight replaces the old one, giving 8 and not 13, and the date stays as it was 10
// seconds before.
TEST_F(KTNSRecentItemListTest, AnItemThatIsThereGetsItsNewWeightAndKeepsItsDate) {
    list->addItem(u"a"_s, 5);
    const Date date = list->dateOfItemAtIndex(0);
    MainLoop::shared().advance(10);
    list->addItem(u"a"_s, 8);
    EXPECT_EQ(list->count(), 1);
    EXPECT_EQ(list->totalWeight(), 8);
    EXPECT_EQ(list->dateOfItemAtIndex(0), date);
}

TEST_F(KTNSRecentItemListTest, RemovesWhatBreaksTheCountLimit) {
    list->setCountLimit(2);
    list->addItem(u"heavy"_s, 9);
    list->addItem(u"middle"_s, 5);
    // With two heavier items in a list limited to two, the new one would itself be the one to go,
    // so it gets no index.
    EXPECT_EQ(list->addItem(u"light"_s, 1), NotFound);
    // The new item takes the first place and pushes out middle, now the lightest of three.
    EXPECT_EQ(list->addItem(u"heaviest"_s, 10), 0);
    EXPECT_EQ(list->sortedItems(), (QVariantList{u"heaviest"_s, u"heavy"_s}));
    EXPECT_EQ(delegate->lines.last(), u"remove middle"_s);
}

// A single item of 150 stays although the limit is 100, as otherwise nothing could be kept. The
// item of 50 behind it would raise the total to 200 and is dropped.
TEST_F(KTNSRecentItemListTest, TheFirstEntryMayBreakTheWeightLimitAlone) {
    list->setWeightLimit(100);
    list->addItem(u"a"_s, 150);
    list->addItem(u"b"_s, 50);
    EXPECT_EQ(list->sortedItems(), QVariantList{u"a"_s});
    EXPECT_EQ(list->totalWeight(), 150);
}

TEST_F(KTNSRecentItemListTest, OldEntriesGoByThemselvesButNotDuringQueries) {
    list->setItemExpirationTime(60);
    list->addItem(u"old"_s);
    MainLoop::shared().advance(30);
    list->addItem(u"young"_s);
    list->sortedItems();
    // At second 64 the older item is past its 60 seconds, yet young still has index 1, so indexes
    // hold steady for the length of the block.
    list->queriesWithBlock([&] {
        MainLoop::shared().advance(34);
        EXPECT_EQ(list->indexOfItem(u"young"_s), 1);
    });
    // One second after the block, old is gone without a query. Young came at second 30 and goes in
    // the same way before second 95.
    MainLoop::shared().advance(1);
    EXPECT_EQ(delegate->lines.last(), u"remove old"_s);
    MainLoop::shared().advance(30);
    EXPECT_EQ(list->count(), 0);
}

TEST_F(KTNSRecentItemListTest, AnEntryThatIsMadeTooOldGoesAtTheNextQuery) {
    list->setItemExpirationTime(60);
    list->addItem(u"a"_s);
    list->sortedItems();
    // One second past the limit. The clock doesn't move afterwards, so the query itself has to
    // notice it.
    list->setDate(Date::now().addingSeconds(-61), 0);
    EXPECT_TRUE(list->sortedItems().isEmpty());
}

// A date near 1970 or about 31 years ahead is taken for a wrong clock and not for an age. The item
// survives the query and then lasts its normal time, so it is gone 70 seconds later.
TEST_F(KTNSRecentItemListTest, WhatCameWhileTheClockWasWrongStaysForItsTime) {
    list->setItemExpirationTime(60);
    for (const Date date : {Date::since1970(10), Date::now().addingSeconds(1e9)}) {
        list->addItem(u"a"_s);
        list->setDate(date, 0);
        list->setNeedsSave(false);
        EXPECT_EQ(list->sortedItems(), QVariantList{u"a"_s});
        // The flag was cleared just before, so the query alone has changed something that must be
        // saved.
        EXPECT_TRUE(list->needsSave());
        MainLoop::shared().advance(70);
        EXPECT_EQ(list->count(), 0);
    }
}

TEST_F(KTNSRecentItemListTest, RefusesListsThatDontMatch) {
    list->addItem(u"kept"_s);
    const QList<qint64> weights{1};
    // Two items with one weight. The lengths must be checked before anything is replaced, since
    // the old item has to survive the exception.
    EXPECT_THROW(list->setItems({u"a"_s, u"b"_s}, &weights, nullptr), Exception);
    EXPECT_EQ(list->count(), 1);
}

TEST_F(KTNSRecentItemListTest, ArchivesMapTheirItems) {
    registerRecentItemListClasses();
    list->setSortOrder(KTNSRecentItemList::IncreasingDate);
    list->addItem(u"a"_s, 3, u"context"_s);
    // Gives the items different dates, so that the order by date is certain when the list is read
    // back.
    MainLoop::shared().advance(1);
    list->addItem(u"b"_s, 4);
    Error error;
    const QByteArray archive = KeyedArchive::archive(variantOf(list), KeyedArchive::defaultRootKey, &error);
    ASSERT_FALSE(error) << error.localizedDescription().toStdString();
    const auto read = objectOf<KTNSRecentItemList>(KeyedArchive::unarchive(archive,
        {u"KTNSRecentItemList"_s, u"KTNSRecentItemListItem"_s}, KeyedArchive::defaultRootKey, &error));
    ASSERT_TRUE(read) << error.localizedDescription().toStdString();
    EXPECT_EQ(read->sortedItems(), (QVariantList{u"a"_s, u"b"_s}));
    EXPECT_EQ(read->totalWeight(), 7);
    EXPECT_EQ(read->contextOfItemAtIndex(0), u"context"_s);
    // A list fresh from its archive has nothing new to save, although reading has filled it.
    EXPECT_FALSE(read->needsSave());
}
