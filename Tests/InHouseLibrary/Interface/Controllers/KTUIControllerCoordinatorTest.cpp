/*
 * Checks that a coordinator notices when its screen goes, whichever of the listed ways it takes,
 * and finishes exactly once. It pushes the screen if its presenter is a navigation controller and
 * presents it otherwise. A recording subclass writes setup and finish into a list that the tests
 * compare. Several coordinators are started without being kept, and so have to stay alive by
 * themselves until they finish.
 */
#include "InHouseLibrary/Interface/Controllers/KTUIAlertCoordinator.h"

#include "Platform/Interface/NavigationController.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Tests/Support/InterfaceTest.h"

namespace {

// Outlives each fixture, whose constructor therefore clears it.
QStringList events;

// Setup is recorded only for screens made from an identifier. One that is handed over ready leaves
// no entry, which is why the list of ways expects finished alone.
class Coordinator : public KTUIControllerCoordinator {
protected:
    void setupController(const Controller &controller) override { events << "set up " + controller->title(); }
    void finishCoordinator() override {
        KTUIControllerCoordinator::finishCoordinator();
        events << "finished";
    }
};

class Registered : public ViewController, public KTUICoordinatedController {
public:
    // The context has to arrive before setupController, which already records the title made from
    // it.
    void KT_awakeWithContext(const QVariant &context) override { setTitle(context.toString()); }
    // Makes the coordinator wrap the screen in a navigation controller when it presents it; the
    // test by identifier looks for that wrapper.
    bool KT_expectsNavigationController() const override { return true; }
};

class KTUIControllerCoordinatorTest : public InterfaceTest {
protected:
    KTUIControllerCoordinatorTest() {
        events.clear();
        window->setRootViewController(navigation);
        ClassRegistry::shared().add(
            "Registered", [] { return make<Registered>(); }, KTUIControllerPurpose);
    }
    std::shared_ptr<ViewController> root = make<ViewController>();
    std::shared_ptr<NavigationController> navigation = make<NavigationController>(root);
};

TEST_F(KTUIControllerCoordinatorTest, EveryWayOutFinishesItOnce) {
    using Screen = std::shared_ptr<ViewController>;
    // Each entry says how the screen is shown and how it is made to leave. The last argument lets
    // a way stop the coordinator instead of moving the screen.
    const struct {
        const char *name;
        bool isPushed;
        std::function<void(const Screen &, KTUIControllerCoordinator &)> leave;
    } ways[] = {
        {"back button", true, [&](auto &, auto &) { navigation->pop(); }},
        {"to the root from further up", true,
            [&](auto &, auto &) {
                navigation->push(make<ViewController>());
                settle();
                EXPECT_TRUE(events.isEmpty()); // Only covered.
                navigation->popToRoot();
            }},
        {"new stack", true, [&](auto &, auto &) { navigation->setViewControllers({root}); }},
        {"stopped beneath another", true,
            [&](auto &screen, auto &coordinator) {
                const auto upper = make<ViewController>();
                navigation->push(upper);
                // Stopping takes just the coordinator's own screen out of the stack; the one above
                // stays on top.
                coordinator.stopCoordinator();
                EXPECT_FALSE(navigation->viewControllers().contains(screen));
                EXPECT_EQ(navigation->topViewController(), upper);
                navigation->popToRoot();
            }},
        {"window gone", true, [&](auto &, auto &) { window->setRootViewController(nullptr); }},
        {"dismissed", false, [](auto &screen, auto &) { screen->dismiss(); }},
        {"swiped", false, [](auto &screen, auto &) { screen->presentation()->endByUser(); }},
        {"stopped", false, [](auto &, auto &coordinator) { coordinator.stopCoordinator(); }},
        {"stopped with an alert above", false,
            [&](auto &screen, auto &coordinator) {
                screen->present(make<ViewController>());
                settle();
                // The screen has something presented above it, and both must go: nothing may be
                // left on root.
                coordinator.stopCoordinator();
                settle();
                EXPECT_FALSE(root->presentedViewController());
            }},
        {"window closed", false, [&](auto &, auto &) { window->close(); }},
    };
    for (const auto &way : ways) {
        SCOPED_TRACE(way.name);
        // An earlier way may have taken the controller out of the window or closed it, so each
        // round puts both back.
        window->setRootViewController(navigation);
        window->show();
        events.clear();
        auto screen = make<ViewController>();
        auto coordinator = make<Coordinator>(way.isPushed ? navigation : root, screen);
        // Stopping before the start must neither finish the coordinator nor keep it from starting.
        coordinator->stopCoordinator();
        coordinator->startCoordinator();
        settle();
        EXPECT_TRUE(coordinator->isRunning());
        EXPECT_TRUE(screen->isAppeared());
        way.leave(screen, *coordinator);
        settle();
        // Once finished, a coordinator ignores both calls. Another finish or a second showing
        // would add to the events.
        coordinator->stopCoordinator();
        coordinator->startCoordinator();
        settle();
        EXPECT_EQ(events, (QStringList{"finished"}));
        // After the finish the test must be the last owner. There is no settle between reset and
        // check, so even a reference released a little later would fail here.
        std::weak_ptr<Object> held = coordinator;
        coordinator.reset();
        EXPECT_TRUE(held.expired());
    }
}

TEST_F(KTUIControllerCoordinatorTest, ScreensAreMadeByIdentifier) {
    make<Coordinator>(root, "Registered", u"Context"_s)->startCoordinator();
    settle();
    EXPECT_EQ(events, (QStringList{"set up Context"}));
    const auto shown = std::dynamic_pointer_cast<NavigationController>(root->presentedViewController());
    ASSERT_TRUE(shown);
    EXPECT_EQ(shown->topViewController()->title(), "Context");
    // Sending away the wrapper counts as the screen's own leaving and gives the second event.
    shown->presentation()->endByUser();
    settle();
    EXPECT_EQ(events.size(), 2);

    events.clear();
    // Nobody is registered under this name, so there is no screen to show. The finish comes with
    // the next turn of the event loop and not inside startCoordinator, so the caller isn't called
    // back in the middle of its own call.
    make<Coordinator>(root, "Nobody")->startCoordinator();
    EXPECT_TRUE(events.isEmpty());
    settle(0);
    EXPECT_EQ(events, (QStringList{"finished"}));
}

TEST_F(KTUIControllerCoordinatorTest, AStackThatHasGoneHoldsNobodyBack) {
    const auto gone = make<NavigationController>(make<ViewController>());
    root->present(gone);
    settle();
    gone->dismiss();
    settle();
    // The stack still exists but is no longer on the screen, so what is pushed there can't appear.
    // The coordinator has to finish by itself instead of waiting for a screen that never comes.
    make<Coordinator>(gone, make<ViewController>())->startCoordinator();
    settle();
    EXPECT_EQ(events, (QStringList{"finished"}));
}

TEST_F(KTUIControllerCoordinatorTest, AlertsTellTheActionThenTheCompletion) {
    using Action = KTUIAlertCoordinatorAction;
    // While its handler runs, an action must still know its coordinator; the check fails if the
    // link is cut too early.
    const auto note = [](const Action::Pointer &action) {
        events << action->title();
        EXPECT_TRUE(action->coordinator());
    };
    const auto show = [&] {
        make<KTUIAlertCoordinator>(root,
            KTUIAlertCoordinator::Contents{"Stop?", "It isn't done.", AlertController::Style::Alert,
                {Action::cancelActionWithTitle(),
                    Action::actionWithTitle("Stop", Action::Style::Default, note)}},
            [] { events << "completed"; })
            ->startCoordinator();
        settle();
        return std::dynamic_pointer_cast<AlertController>(root->presentedViewController());
    };
    // Choice 0 is Cancel, which has no handler and leaves only completed. Choice 1 adds Stop and
    // then completed, so the three events also prove the order.
    for (int choice : {0, 1}) {
        const auto alert = show();
        ASSERT_TRUE(alert);
        alert->choose(alert->actions()[choice]);
        settle();
    }
    EXPECT_EQ(events, (QStringList{"completed", "Stop", "completed"}));
    const auto action = Action::actionWithTitle("Stop", Action::Style::Destructive, note);
    action->setEnabled(false);
    // A copy takes over the enabled state and the style, not just title and handler.
    EXPECT_FALSE(action->copy()->isEnabled());
    EXPECT_EQ(action->copy()->style(), Action::Style::Destructive);

    events.clear();
    make<KTUIAlertCoordinator>(root, "Done", "All is well", [] {
        events << "completed";
    })->startCoordinator();
    settle();
    // Return goes to the widget with the focus, so the alert must have given it to its button.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    settle();
    EXPECT_EQ(events, (QStringList{"completed"}));

    // Whoever waits for it isn't forgotten when it never starts.
    make<KTUIAlertCoordinator>(root, "Done", "All is well", [] { events << "let go"; });
    // Nothing settles here: the completion runs while the temporary is being destroyed.
    EXPECT_EQ(events.last(), "let go");
}

} // namespace
