/*
 * Checks screens whose title and right buttons follow a state made of bits, and the pickers that
 * come with them. A screen's state manager chooses the best entry for the current state, puts it
 * on the navigation item and tells observers of changes. The other tests cover how a screen leaves
 * and which one is visible, the room a keyboard takes, and what a date or duration picker reports
 * and offers.
 */
#include "InHouseLibrary/Interface/Controllers/KTUIDatePickerController.h"

#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Tests/Support/InterfaceTest.h"

#include <QSpinBox>

namespace {

using Screen = KTUIViewControllerOrientable;

class KTUIViewControllerOrientableTest : public InterfaceTest {};

TEST_F(KTUIViewControllerOrientableTest, ShowsTheTitleAndButtonsThatFitTheState) {
    const auto screen = make<Screen>();
    const auto &item = screen->navigationItem();
    const BarButtonItems own{BarButtonItem::flexibleSpace()}, selecting{BarButtonItem::flexibleSpace()};
    item->setRightItems(own);
    screen->setTitle("Memos");
    screen->setTitle("Select", Screen::State::Selecting);
    // Selecting is 2. State 1 shares no bit with it and falls back to the title for 0, while 3
    // contains it and shows Select.
    const std::pair<unsigned, const char *> titles[] = {
        {0, "Memos"}, {1, "Memos"}, {2, "Select"}, {3, "Select"}};
    for (const auto &[state, title] : titles) {
        screen->setState(state);
        EXPECT_EQ(item->title(), title) << state;
        EXPECT_EQ(item->rightItems(), own); // Not managed yet.
    }
    // The state is still 3, so a new title for 0 is stored but not shown.
    screen->setTitle("All memos");
    EXPECT_EQ(item->title(), "Select");
    // Of two that fit as well, the lowest state wins.
    screen->setTitle("Sixteen", 16 | 2);
    screen->setTitle("Eight", 8 | 2);
    EXPECT_EQ(screen->stateManager().titleForState(2), "Select");
    // With the title for 2 gone, state 3 still shares that bit with 18 and with 10. The lower of
    // them wins, and both come before the title for 0.
    screen->setTitle({}, 2);
    EXPECT_EQ(item->title(), "Eight");

    // The first buttons set for a state put the right side under management. From then on a state
    // without buttons of its own shows none, and the item's earlier ones don't return.
    screen->setRightBarButtonItems(selecting, 2);
    EXPECT_EQ(item->rightItems(), selecting);
    screen->setState(0);
    EXPECT_TRUE(item->rightItems().isEmpty());
}

TEST_F(KTUIViewControllerOrientableTest, EditingIsAStateThatIsToldOnce) {
    const auto screen = make<KTUITableViewOrientable>();
    // Editing is bit 1 and must leave the others alone: 4 becomes 5 and then 4 again. The repeated
    // call changes nothing and so tells nobody.
    screen->setState(4);
    QList<unsigned> states;
    const auto observation = screen->observe(
        KTUIViewControllerStateManager::stateKey,
        [&](const Change &change) { states << change.newValue.toUInt(); }, ObserveNew);
    screen->setEditing(true);
    screen->setEditing(true);
    screen->setEditing(false);
    EXPECT_EQ(states, (QList<unsigned>{5, 4}));
}

TEST_F(KTUIViewControllerOrientableTest, DisappearsTheWayItCame) {
    const auto root = make<Screen>(), pushed = make<Screen>(), inSheet = make<Screen>();
    const auto navigation = make<NavigationController>(root);
    window->setRootViewController(navigation);
    navigation->push(pushed);
    pushed->present(make<NavigationController>(inSheet));
    settle();
    EXPECT_EQ(KT_visibleViewController(navigation), inSheet);
    // This lookup follows presentations but not the stack. The sheet was presented by pushed, so
    // starting from root it ends at root.
    EXPECT_EQ(KT_visibleModalViewController(root), root);
    // The same call does two things: inSheet is the first screen of a presented stack, so the
    // whole sheet is dismissed, while pushed is popped.
    inSheet->disappear();
    settle();
    EXPECT_EQ(KT_visibleViewController(navigation), pushed);
    pushed->disappear();
    settle();
    EXPECT_EQ(KT_visibleViewController(navigation), root);
}

TEST_F(KTUIViewControllerOrientableTest, KnowsWhatTheKeyboardCovers) {
    const auto screen = make<Screen>();
    window->setRootViewController(make<NavigationController>(screen));
    auto &manager = screen->stateManager();
    int changes = 0;
    const auto observation = screen->observe(
        KTUIViewControllerStateManager::bottomKeyboardGuideLengthKey, [&](auto &) { ++changes; });
    manager.setKeyboardFrame({0, 600, 1200, 200});
    EXPECT_EQ(manager.bottomKeyboardGuideLength(), 200);
    manager.setKeyboardFrame({});
    // An empty frame means that there is no keyboard. The second one leaves the length at 0, so
    // observers hear of two changes: to 200 and back.
    manager.setKeyboardFrame({});
    EXPECT_EQ(manager.bottomKeyboardGuideLength(), 0);
    EXPECT_EQ(changes, 2);
}

TEST_F(KTUIViewControllerOrientableTest, ADatePickerThatGoesWithoutAChoiceIsCancelled) {
    struct Listener : KTUIDatePickerControllerDelegate {
        void datePickerControllerDidCancel(KTUIDatePickerController *) override { log << "cancel"; }
        void datePickerControllerDidPickDate(KTUIDatePickerController *, Date date) override {
            log << QString::number(date.secondsSince2001());
        }
        void datePickerControllerDidPickTimer(KTUIDatePickerController *, double seconds) override {
            log << QString::number(seconds);
        }
        QStringList log;
    };
    const auto listener = std::make_shared<Listener>();
    const auto root = make<ViewController>();
    window->setRootViewController(root);
    // One picker serves all four ways, so it must forget the last outcome whenever it is presented
    // again.
    const auto picker = make<KTUIDatePickerController>();
    picker->setDelegate(listener);
    const std::function<void()> ways[] = {
        [&] { picker->presentation()->endByUser(); },
        [&] { picker->datePicker()->cancelAction(); },
        [&] {
            // Not even the part of a minute is lost.
            picker->datePicker()->datePicker()->setDate(Date(12345.5));
            picker->datePicker()->dismissAction();
        },
        [&] {
            // Setting a duration turns the picker into a timer, so the choice arrives as seconds
            // by the other delegate method.
            picker->datePicker()->setCountDownDuration(3725);
            picker->datePicker()->dismissAction();
        },
    };
    for (const auto &way : ways) {
        root->present(picker);
        settle();
        way();
        // By now the outcome has been reported, and this dismissal must not add a cancel to it.
        picker->dismiss();
        settle();
    }
    EXPECT_EQ(listener->log, (QStringList{"cancel", "cancel", "12345.5", "3725"}));
}

TEST_F(KTUIViewControllerOrientableTest, DurationsOfferWhatTheirMaximumNeeds) {
    KTUICountDownPicker picker;
    const auto maxima = [&] {
        QList<int> maxima;
        const auto boxes = picker.findChildren<QSpinBox *>();
        for (const auto *box : boxes) {
            // A unit that isn't needed is hidden together with its parent widget. The picker
            // itself is never shown, so isVisible would be false for every box.
            if (!box->parentWidget()->isHidden())
                maxima << box->maximum();
        }
        return maxima;
    };
    EXPECT_EQ(maxima(), (QList<int>{23, 59, 59}));
    // 100 hours don't fit the boxes, so the duration is held at 23:59:59, which is 86399 seconds.
    picker.setCountDownDuration(100 * 3600);
    EXPECT_EQ(picker.countDownDuration(), 24 * 3600 - 1);
    // The largest unit needed ends at the maximum's share and the smaller ones at 59: 90 seconds
    // allow 1 minute, 7200 allow 2 hours. 45 need no minutes, so the seconds themselves end at 45.
    const std::pair<double, QList<int>> cases[] = {{45, {0, 45}}, {90, {1, 59}}, {7200, {2, 59, 59}}};
    // 40 fits below each of the maxima, so changing them must not touch it.
    picker.setCountDownDuration(40);
    for (const auto &[longest, expected] : cases) {
        picker.setMaxCountDownDuration(longest);
        EXPECT_EQ(maxima(), expected);
        EXPECT_EQ(picker.countDownDuration(), 40);
    }
}

} // namespace
