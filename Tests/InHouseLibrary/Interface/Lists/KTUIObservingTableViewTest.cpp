// Labels: threads
#include "InHouseLibrary/Interface/Lists/KTUIObservingTableView.h"

#include "InHouseLibrary/Foundation/Collections/KTNSSortedArray.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Interface/Lists/ArrayDifference.h"
#include "Tests/Support/InterfaceTest.h"
#include "Tests/Support/QtPrinters.h"

#include <QRandomGenerator>
#include <QScrollBar>

#include <thread>

namespace {

/// Counts what the table does, so that a reload of everything can be told from a small change.
class Screen : public KTUIObservingTableView {
public:
    // Each height the table asks for adds one. showScreen sets it back to zero after the first
    // load, so a test sees only what later changes cost.
    int measured = 0;

    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override {
        auto *cell = table->dequeue(u"Cell"_s);
        cell->setText(rows().at(path.row).toString());
        return cell;
    }
    // With a fixed height of 20 a test can work out where a row lies without asking the table.
    int heightForRow(TableView *, const IndexPath &) override {
        ++measured;
        return 20;
    }
    // Reads the cells rather than rows(), so it tells what is displayed and not what the screen
    // holds.
    QStringList visibleTexts() {
        QStringList texts;
        for (const IndexPath &path : tableView()->visibleRows())
            texts << tableView()->cellForRow(path)->text();
        return texts;
    }
};

class KTUIObservingTableViewTest : public InterfaceTest {
protected:
    // The array is bound before the screen is put into the window, and the counter is cleared
    // last; cleared any earlier, it would still count the first load.
    std::shared_ptr<Screen> showScreen(const ObjectPointer &object, const QString &key) {
        auto screen = make<Screen>();
        screen->displayArrayForKeyPath(key, object);
        window->setRootViewController(screen);
        settle();
        screen->measured = 0;
        return screen;
    }
};

// Rebuilds `after` from `before` and the steps. Removed places and the first of a moved pair count
// in `before`; inserted places and the second count in `after`. From "abcdef" to "bcdeaf" the pair
// (0, 4) puts "a" at 4, then b, c, d, e fill 0 to 3 and "f" skips to 5. A place that nothing fills
// stays an invalid QVariant, so the comparison fails.
QVariantList applied(
    const QVariantList &before, const QVariantList &after, const ArrayDifference &difference) {
    QVariantList result(after.size());
    std::vector<bool> leaves(size_t(before.size())), isFilled(size_t(after.size()));
    for (int place : difference.removed)
        leaves[size_t(place)] = true;
    for (int place : difference.inserted) {
        result[place] = after[place];
        isFilled[size_t(place)] = true;
    }
    // The element comes from `before`, so a wrong pair shows in the result. Its old place must be
    // marked as well, or the last loop would put it in a second time.
    for (const auto &[from, to] : difference.moved) {
        leaves[size_t(from)] = true;
        result[to] = before[from];
        isFilled[size_t(to)] = true;
    }
    // What neither leaves nor moves keeps its order and takes the free places from the front.
    qsizetype place = 0;
    for (qsizetype old = 0; old < before.size(); ++old) {
        if (leaves[size_t(old)])
            continue;
        while (place < after.size() && isFilled[size_t(place)])
            ++place;
        // More elements stay than there are free places, so the steps don't fit the two lists.
        if (place == after.size())
            return {};
        result[place++] = before[old];
    }
    return result;
}

} // namespace

TEST(ArrayDifference, HasAsFewStepsAsPossible) {
    // The counts show that the steps are few, and applied() that they suffice. In "cba" one letter
    // can stay while two move. In "aabaa" four stay; the "b" that goes and the "a" that comes
    // differ, so they are no move.
    const struct {
        const char *name, *before, *after;
        size_t removed, inserted, moved;
    } cases[] = {
        {"nothing", "abc", "abc", 0, 0, 0},
        {"one comes", "abc", "abxc", 0, 1, 0},
        {"one goes", "abc", "ac", 1, 0, 0},
        {"one moves", "abcdef", "bcdeaf", 0, 0, 1},
        {"two change places", "abc", "cba", 0, 0, 2},
        {"equal ones", "aabaa", "aaaaa", 1, 1, 0},
        {"all others", "abc", "xyz", 3, 3, 0},
        {"from nothing", "", "ab", 0, 2, 0},
        {"to nothing", "ab", "", 2, 0, 0},
    };
    for (const auto &[name, one, other, removed, inserted, moved] : cases) {
        SCOPED_TRACE(name);
        const auto list = [](const char *letters) {
            QVariantList elements;
            for (; *letters; ++letters)
                elements << QString(QLatin1Char(*letters));
            return elements;
        };
        const ArrayDifference difference(list(one), list(other));
        EXPECT_EQ(difference.removed.size(), removed);
        EXPECT_EQ(difference.inserted.size(), inserted);
        EXPECT_EQ(difference.moved.size(), moved);
        EXPECT_EQ(applied(list(one), list(other), difference), list(other));
    }
}

// The array changes in one thread while the screen follows in the other. Table and rows must agree
// at each look, and at the end both must match the array.
TEST_F(KTUIObservingTableViewTest, FollowsAnArrayThatAnotherThreadChanges) {
    constexpr int count = 10000;
    const auto array = make<KTNSSortedArray>();
    QVariantList numbers;
    for (int number = 0; number < count; ++number)
        numbers << number * 10;
    array->setArray(numbers);
    const auto screen = showScreen(array, KTNSSortedArrayArrayKey);
    auto *bar = screen->tableView()->verticalScrollBar();
    // 20 * 10000 / 2 is 100000, the middle of the list, so changes fall above the visible rows as
    // well as below them.
    bar->setValue(20 * count / 2);

    // A fixed seed repeats the same numbers in each run, though not the same timing between the
    // threads.
    QRandomGenerator random(7);
    std::atomic<bool> isDone = false;
    std::thread changer([&] {
        // Even turns add and odd ones remove, beginning with an addition, so there is something to
        // remove. New numbers run from 0 to 99999 and so can land anywhere among the old ones, 0
        // to 99990.
        for (int change = 0; change < 500; ++change) {
            if (change % 2)
                array->removeObjectAtIndex(random.bounded(int(array->count())));
            else
                array->addObject(random.bounded(count * 10));
        }
        isDone = true;
    });
    while (!isDone) {
        settle(0.01);
        ASSERT_EQ(screen->tableView()->numberOfRows(0), screen->rows().size());
    }
    // No change can come after this, so one more turn is enough to bring the rows up to date.
    changer.join();
    settle(0);
    EXPECT_EQ(screen->rows(), array->array());
    EXPECT_EQ(screen->tableView()->numberOfRows(0), array->count());
    // The 250 additions fit well within the limit; measuring the whole list once would go far
    // beyond it.
    EXPECT_LT(screen->measured, 600) << "only new rows are measured";
    const auto visible = screen->tableView()->visibleRows();
    // With no visible rows the loop below would check nothing and still pass.
    ASSERT_FALSE(visible.isEmpty());
    for (const IndexPath &path : visible)
        EXPECT_EQ(screen->tableView()->cellForRow(path)->text(), array->array()[path.row].toString());
}

TEST_F(KTUIObservingTableViewTest, ALaterChangeIsNotOverwrittenByAnEarlierOne) {
    const auto array = make<KTNSSortedArray>();
    const auto screen = showScreen(array, KTNSSortedArrayArrayKey);
    // Joined at once, so this change surely comes before the two that follow, though it comes from
    // another thread.
    std::thread([&] { array->setArray({1, 2, 3}); }).join();
    array->removeAllObjects();
    array->addObject(4);
    EXPECT_TRUE(screen->rows().isEmpty()) << "rows change in their own turn";
    settle();
    EXPECT_EQ(screen->rows(), QVariantList{4});
    EXPECT_EQ(screen->visibleTexts(), QStringList{u"4"_s});

    // Without an object the screen stops following: the 5 doesn't arrive, and the old 4 goes too.
    screen->displayArrayForKeyPath({}, nullptr);
    array->addObject(5);
    settle();
    EXPECT_TRUE(screen->rows().isEmpty());
}

TEST_F(KTUIObservingTableViewTest, LeavesProgressesToTheirOwners) {
    // Others may be alive already, so the test counts from here; the new one is expected last, at
    // index `count`.
    const auto count = KTNSProgress::allProgresses().size();
    const auto screen = showScreen(KTNSProgress::allProgressesObject(), u"allProgresses"_s);
    auto progress = KTNSProgress::progress();
    settle();
    ASSERT_EQ(screen->rows().size(), count + 1);
    EXPECT_EQ(screen->objectForRow<KTNSProgress>({0, int(count)}), progress);
    // The test gives up its pointer. A lookup must give null even before the list has had its turn
    // to drop the row, which shows that the screen doesn't keep the progress alive.
    progress.reset();
    EXPECT_EQ(screen->objectForRow<KTNSProgress>({0, int(count)}), nullptr);
    settle();
    EXPECT_EQ(screen->rows().size(), count);
}
