/*
 * Checks when a user is asked for a review and what becomes of the answer. The state that the
 * decision rests on, such as days of use, launches, the last prompt and the store, is written anew
 * for each imagined user, so one test can go through many of them. The first test takes the
 * decision alone and shows nothing, and the second shows the alert and gives each of three
 * answers.
 */
#include "InHouseLibrary/Services/ReviewAlert.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Foundation/Network/KTNSNetworkReachability.h"
#include "InHouseLibrary/Usage/ReviewRequest.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Settings/Defaults.h"
#include "Tests/Support/InterfaceTest.h"
#include "Tests/Support/QtPrinters.h"

namespace {
constexpr double Day = 24 * 60 * 60;
const QString lastPrompt = u"ShowedReviewAlertView"_s, never = u"KTApplicationUtilsDontAskForReview"_s;

QVariant prompt(double daysAgo, const QString &version) {
    return QVariantMap{
        {u"date"_s, QVariant::fromValue(Date::now().addingSeconds(-daysAgo * Day))}, {u"version"_s, version}};
}

class ReviewAlertTest : public InterfaceTest {
protected:
    void SetUp() override {
        if (KTNSNetworkReachability::reachabilityForInternetConnection()->currentReachabilityStatus() ==
            KTNSNetworkReachability::NotReachable)
            GTEST_SKIP() << "Nobody is asked without an internet connection";
        use({});
    }
    // As it stands this is a user who is asked, so a case that changes one value shows what that
    // value does.
    struct Use {
        double days = 31;
        int launches = 11;
        QVariant last = {};
        bool isNever = false;
        QString store = u"nobody:store"_s;
    };
    static void use(const Use &use) {
        KTLibrarySettings::sharedSettings().setObject(use.store, u"StoreURL"_s);
        KTLibrarySettings::sharedSettings().setObject(u"1"_s, u"AppiTunesID"_s);
        auto &defaults = Defaults::standard();
        defaults.set(u"FirstRunDate"_s, QVariant::fromValue(Date::now().addingSeconds(-use.days * Day)));
        defaults.set(u"KTApplicationUtilsLaunchCount"_s, use.launches);
        defaults.set(lastPrompt, use.last);
        // A null value leaves no entry behind, which the second test relies on when it looks
        // whether the key is there.
        defaults.set(never, use.isNever ? QVariant(true) : QVariant());
    }
};
} // namespace

TEST_F(ReviewAlertTest, UsersAreAskedSeldom) {
    // A last prompt of 200 days ago is old enough and one of 179 isn't. Its version must also be
    // older than the running one: the same version and 99 both stop the question. An empty map
    // tells no date, and nobody is asked.
    const std::pair<Use, bool> cases[] = {
        {{}, true},
        {{.days = 29}, false},
        {{.launches = 10}, false},
        {{.isNever = true}, false},
        {{.store = {}}, false},
        {{.last = prompt(200, u"5.2.10"_s)}, true},
        {{.last = prompt(179, u"5.2.10"_s)}, false},
        {{.last = prompt(200, Identity::version)}, false},
        {{.last = prompt(200, u"99"_s)}, false},
        {{.last = QVariantMap()}, false},
    };
    for (const auto &[given, isAsked] : cases) {
        use(given);
        EXPECT_EQ(KT_needsAskUserForReview(), isAsked) << (&given - &cases[0].first);
    }
    // Whoever was asked by an old version is asked again within seven months.
    use({.last = true});
    EXPECT_FALSE(KT_needsAskUserForReview());
    settle(7 * 30 * Day + 1);
    EXPECT_TRUE(KT_needsAskUserForReview());
    int count = 0;
    for (int i = 0; i < 1000; ++i)
        count += KT_needsRandomAskUserForReview();
    // About three calls in ten say yes. For 1000 draws the usual spread is near 15, so a range of
    // 100 to either side hardly ever fails by chance.
    EXPECT_NEAR(count, 300, 100);
}

TEST_F(ReviewAlertTest, EachAnswerIsRemembered) {
    const auto root = make<ViewController>();
    window->setRootViewController(root);
    for (int answer = 0; answer < 3; ++answer) {
        // Clears the prompt noted in the round before, which would keep the question away.
        use({});
        EXPECT_TRUE(KT_askUserForReviewIfNeeded(root));
        const auto alert = [&] {
            return std::dynamic_pointer_cast<AlertController>(root->presentedViewController());
        };
        ASSERT_TRUE(MainLoop::shared().runUntil([&] { return alert() != nullptr; }, 60));
        settle();
        // While the alert is open, a second call must not ask again.
        EXPECT_FALSE(KT_askUserForReviewIfNeeded(root));
        alert()->choose(alert()->actions()[answer]);
        settle();
        EXPECT_EQ(Defaults::standard().contains(never), answer == 2);
    }
}
