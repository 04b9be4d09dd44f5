#include "InHouseLibrary/Foundation/Collections/KTNSRecentItemList.h"

#include "Platform/Kernel/Exception.h"

namespace {
class Delegate : public KTNSRecentItemListDelegate {
public:
    void recentItemListDidAddItem(
        KTNSRecentItemList *, const std::shared_ptr<KTNSRecentItemListItem> &entry, qint64 index) override {
        lines += u"add %1 at %2"_qs.arg(entry->item.toString()).arg(index);
    }
    void recentItemListDidRemoveItems(
        KTNSRecentItemList *, const QVariantList &items, const IndexSet &) override {
        for (const QVariant &item : items)
            lines += u"remove "_qs + item.toString();
    }
    void recentItemListDidMoveItem(KTNSRecentItemList *, const std::shared_ptr<KTNSRecentItemListItem> &entry,
        qint64 fromIndex, qint64 toIndex) override {
        lines += u"move %1 from %2 to %3"_qs.arg(entry->item.toString()).arg(fromIndex).arg(toIndex);
    }
    QStringList lines;
};

class KTNSRecentItemListTest : public ::testing::Test {
protected:
    void SetUp() override {
        MainLoop::shared().useManualClock();
        list->setDelegate(delegate);
    }
    void TearDown() override { MainLoop::shared().useSystemClock(); }

    std::shared_ptr<KTNSRecentItemList> list = make<KTNSRecentItemList>();
    std::shared_ptr<Delegate> delegate = std::make_shared<Delegate>();
};
} // namespace

TEST_F(KTNSRecentItemListTest, OrdersByDateAndTellsWhatMoves) {
    list->setSortOrder(KTNSRecentItemList::DecreasingDate);
    list->addItem(u"a"_qs);
    MainLoop::shared().advance(1);
    list->addItem(u"b"_qs);
    EXPECT_EQ(list->sortedItems(), (QVariantList{u"b"_qs, u"a"_qs}));
    list->setDate(Date::now().addingSeconds(-60), 0);
    EXPECT_EQ(delegate->lines, (QStringList{u"add a at 0"_qs, u"add b at 0"_qs, u"move b from 0 to 1"_qs}));
}

TEST_F(KTNSRecentItemListTest, AnItemThatIsThereGetsItsNewWeightAndKeepsItsDate) {
    list->addItem(u"a"_qs, 5);
    const Date date = list->dateOfItemAtIndex(0);
    MainLoop::shared().advance(10);
    list->addItem(u"a"_qs, 8);
    EXPECT_EQ(list->count(), 1);
    EXPECT_EQ(list->totalWeight(), 8);
    EXPECT_EQ(list->dateOfItemAtIndex(0), date);
}

TEST_F(KTNSRecentItemListTest, RemovesWhatBreaksTheCountLimit) {
    list->setCountLimit(2);
    list->addItem(u"heavy"_qs, 9);
    list->addItem(u"middle"_qs, 5);
    EXPECT_EQ(list->addItem(u"light"_qs, 1), NotFound);
    EXPECT_EQ(list->addItem(u"heaviest"_qs, 10), 0);
    EXPECT_EQ(list->sortedItems(), (QVariantList{u"heaviest"_qs, u"heavy"_qs}));
    EXPECT_EQ(delegate->lines.last(), u"remove middle"_qs);
}

TEST_F(KTNSRecentItemListTest, TheFirstEntryMayBreakTheWeightLimitAlone) {
    list->setWeightLimit(100);
    list->addItem(u"a"_qs, 150);
    list->addItem(u"b"_qs, 50);
    EXPECT_EQ(list->sortedItems(), QVariantList{u"a"_qs});
    EXPECT_EQ(list->totalWeight(), 150);
}

TEST_F(KTNSRecentItemListTest, OldEntriesGoByThemselvesButNotDuringQueries) {
    list->setItemExpirationTime(60);
    list->addItem(u"old"_qs);
    MainLoop::shared().advance(30);
    list->addItem(u"young"_qs);
    list->sortedItems();
    list->queriesWithBlock([&] {
        MainLoop::shared().advance(34);
        EXPECT_EQ(list->indexOfItem(u"young"_qs), 1);
    });
    MainLoop::shared().advance(1);
    EXPECT_EQ(delegate->lines.last(), u"remove old"_qs);
    MainLoop::shared().advance(30);
    EXPECT_EQ(list->count(), 0);
}

TEST_F(KTNSRecentItemListTest, AnEntryThatIsMadeTooOldGoesAtTheNextQuery) {
    list->setItemExpirationTime(60);
    list->addItem(u"a"_qs);
    list->sortedItems();
    list->setDate(Date::now().addingSeconds(-61), 0);
    EXPECT_TRUE(list->sortedItems().isEmpty());
}

TEST_F(KTNSRecentItemListTest, WhatCameWhileTheClockWasWrongStaysForItsTime) {
    list->setItemExpirationTime(60);
    for (const Date date : {Date::since1970(10), Date::now().addingSeconds(1e9)}) {
        list->addItem(u"a"_qs);
        list->setDate(date, 0);
        list->setNeedsSave(false);
        EXPECT_EQ(list->sortedItems(), QVariantList{u"a"_qs});
        EXPECT_TRUE(list->needsSave());
        MainLoop::shared().advance(70);
        EXPECT_EQ(list->count(), 0);
    }
}

TEST_F(KTNSRecentItemListTest, RefusesListsThatDontMatch) {
    list->addItem(u"kept"_qs);
    const QList<qint64> weights{1};
    EXPECT_THROW(list->setItems({u"a"_qs, u"b"_qs}, &weights, nullptr), Exception);
    EXPECT_EQ(list->count(), 1);
}

TEST_F(KTNSRecentItemListTest, ArchivesMapTheirItems) {
    registerRecentItemListClasses();
    list->setSortOrder(KTNSRecentItemList::IncreasingDate);
    list->addItem(u"a"_qs, 3, u"context"_qs);
    MainLoop::shared().advance(1);
    list->addItem(u"b"_qs, 4);
    Error error;
    const QByteArray archive = KeyedArchive::archive(variantOf(list), KeyedArchive::defaultRootKey, &error);
    ASSERT_FALSE(error) << error.localizedDescription().toStdString();
    const auto read = objectOf<KTNSRecentItemList>(KeyedArchive::unarchive(archive,
        {u"KTNSRecentItemList"_qs, u"KTNSRecentItemListItem"_qs}, KeyedArchive::defaultRootKey, &error));
    ASSERT_TRUE(read) << error.localizedDescription().toStdString();
    EXPECT_EQ(read->sortedItems(), (QVariantList{u"a"_qs, u"b"_qs}));
    EXPECT_EQ(read->totalWeight(), 7);
    EXPECT_EQ(read->contextOfItemAtIndex(0), u"context"_qs);
    EXPECT_FALSE(read->needsSave());
}
