/*
 * Runs action addresses through the executor and compares the answers with expected JSON, then
 * tries the summary of a list, an alert and a notice. Each address names a version and a command,
 * and its query items give the command its arguments. Lists of addresses can be nested as encoded
 * JSON in such an item. Commands act on the shared settings, which the fixture fills beforehand
 * and the tests read to see whether an action ran. Some actions run later, so tests wait for their
 * settings while the main loop turns.
 */
#include "InHouseLibrary/Services/Actions/KTSExecutor.h"

#include "InHouseLibrary/Foundation/Formats/KTNSJSON.h"
#include "InHouseLibrary/Services/Actions/KTSCommandDoSetNotification.h"
#include "InHouseLibrary/Services/Actions/KTSCommandDoShowAlert.h"
#include "InHouseLibrary/Services/Actions/KTSCommandRegistry.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Exception.h"
#include "Platform/Linux/NoticeSchedule.h"
#include "Platform/Settings/Defaults.h"
#include "Tests/Support/InterfaceTest.h"
#include "Tests/Support/QtPrinters.h"

#include <QJsonArray>
#include <QJsonDocument>

namespace {
// Escapes everything but unreserved characters, so that a "&" or "=" inside the list doesn't split
// the query of the address that carries it.
QString encoded(const QVariant &value) {
    return percentEncoded(KTNSJSON::JSONForObject(value), UrlCharacters::unreserved);
}

/// What the list answers, as JSON.
QByteArray answers(const QVariantList &urls) {
    // The outer array has one entry for each address and the inner ones hold its answers:
    // "[[true,false]]" is one address with two answers, "[[]]" one without any.
    QJsonArray results;
    for (const QVariantList &result : KTSExecutor::performActionsInURLs(urls, {}))
        results << QJsonArray::fromVariantList(result);
    return QJsonDocument(results).toJson(QJsonDocument::Compact);
}

class KTSExecutorTest : public InterfaceTest {
protected:
    KTSExecutorTest() {
        auto &defaults = Defaults::standard();
        // The cases around the installation lie on both sides of these 100 seconds: 99 have
        // passed, exactly 100 don't count yet, and "not=101" turns a no into a yes.
        defaults.set(u"FirstRunDate"_s, QVariant::fromValue(Date::now().addingSeconds(-100)));
        defaults.set(u"text"_s, u"b"_s);
        defaults.set(u"a number"_s, 10);
        defaults.set(u"date"_s, QVariant::fromValue(Date::since1970(500)));
        defaults.set(u"list"_s, QVariantList{1});
        // An absent setting equals 0, so "absent=0" serves as the yes of these tests and
        // "absent=1" as the no.
        defaults.remove(u"absent"_s);
        // Really set, so that the cases show it can be neither read, compared nor changed through
        // an address.
        defaults.set(u"ApplicationLockCode"_s, u"1234"_s);
    }
    static bool wait(const std::function<bool()> &condition) {
        return MainLoop::shared().runUntil(condition, 60);
    }
};
} // namespace

TEST_F(KTSExecutorTest, EachURLAnswersForItself) {
    const QString yes = encoded(QVariantList{u"kts:///1.0/iude?absent=0"_s}),
                  no = encoded(QVariantList{u"kts:///1.0/iude?absent=1"_s}),
                  sets = encoded(QVariantList{u"kts:///1.0/sud?ran=1"_s});
    // The cases share the settings, so their order matters. "new one" is set before it is read,
    // and "text" is emptied, which is why it is missing from later answers. "ran" has to be absent
    // after the conditional list, which stops at its first no and doesn't reach the third item;
    // the background list then sets it. A version above 1.0 gives false. "KTS:" in capitals is no
    // action address, so it is opened like a foreign one and answers true, where running it would
    // give false.
    const std::pair<QString, const char *> cases[] = {
        // The language.
        {u"kts:///1.0/iude?absent=0"_s, "[[true]]"},
        {u"kts://host/0.9/x/y/isUserDefaultsEqual?absent=0"_s, "[[true]]"},
        {u"kts:///1/iude?absent=0"_s, "[[true]]"},
        {u"kts:///1.1/iude?absent=0"_s, "[[false]]"},
        {u"kts:///10/iude?absent=0"_s, "[[false]]"},
        {u"kts:///iude?absent=0"_s, "[[false]]"},
        {u"kts:///1.0/unknown?absent=0"_s, "[[false]]"},
        {u"kts:///1.0/iude"_s, "[[]]"},
        {u"no address"_s, "[[false]]"},
        {u"nobody:opens-this"_s, "[[true]]"},
        {u"KTS:///1.0/iude?absent=1"_s, "[[true]]"},
        // Settings.
        {u"kts:///1.0/iudg?a%20number=9&date=499&text=a"_s, "[[true,true,true]]"},
        {u"kts:///1.0/isUserDefaultsLower?a%20number=9&date=501&text=a"_s, "[[false,true,false]]"},
        {u"kts:///1.0/iude?a%20number=10.0&list=1"_s, "[[true,false]]"},
        {u"kts:///1.0/sud?new%20one=%C3%A4&text="_s, "[[true,true]]"},
        {u"kts:///1.0/getUserDefaults?new%20one&text=&absent="_s, "[[]]"},
        {u"kts:///1.0/gud?new%20one=&text=&a%20number="_s, "[[10,\"ä\"]]"},
        {u"kts:///1.0/setUserDefaults?HTTPServerEnabled=1&%48TTPPassword=x"_s, "[[false,false]]"},
        {u"kts:///1.0/sud?ApplicationLockCode="_s, "[[false]]"},
        {u"kts:///1.0/sud?ApplicationLockCode-Chk=&KTNSLockCodesManagerCodeValidity=9"_s, "[[false,false]]"},
        {u"kts:///1.0/sud?KTACAccountStore=&FTPServersArray=&DefaultSendServer=x"_s, "[[false,false,false]]"},
        {u"kts:///1.0/iude?ApplicationLockCode=0&HTTPServerEnabled=0"_s, "[[false,false]]"},
        {u"kts:///1.0/isUserDefaultsGreater?ApplicationLockCode=0"_s, "[[false]]"},
        {u"kts:///1.0/iudl?ApplicationLockCode=2"_s, "[[false]]"},
        {u"kts:///1.0/gud?ApplicationLockCode="_s, "[[]]"},
        // The program.
        {u"kts:///1.0/iif?s=99"_s, "[[1]]"},
        {u"kts:///1.0/isInstalledFor?s=100"_s, "[[0]]"},
        {u"kts:///1.0/iif?not=101"_s, "[[1]]"},
        {u"kts:///1.0/ivge?v=5.2"_s, "[[true]]"},
        {u"kts:///1.0/isVersionGreaterEqual?v=99"_s, "[[false]]"},
        {u"kts:///1.0/ivge?not=99"_s, "[[true]]"},
        {u"kts:///1.0/ivge"_s, "[[false]]"},
        // Addresses.
        {u"kts:///1.0/cou?a=https:%2F%2Fx.example&b=nobody:x&not=nobody:x"_s, "[[true,false,true]]"},
        {u"kts:///1.0/canOpenURL?a=%20"_s, "[[false]]"},
        {u"kts:///1.0/dou?a=nobody:x&b=%20&not=nobody:x"_s, "[[true,false,false]]"},
        {u"kts:///1.0/doOpenURL?not=%20"_s, "[[true]]"},
        {u"kts:///1.0/csts?s=t&z=t&not=t"_s, "[[true,false,false]]"},
        {u"kts:///1.0/canSendToService?s=t"_s, "[[false]]"},
        {u"kts:///1.0/doSendToService?s=t"_s, "[[true]]"},
        {u"kts:///1.0/dsts"_s, "[[true]]"},
        {u"kts:///1.0/doDownloadURL?a=http:%2F%2F192.0.2.1&b=%20"_s, "[[true,true]]"},
        {u"kts:///1.0/ddu"_s, "[[]]"},
        // Lists in lists.
        {u"kts:///1.0/dca?a="_s + yes + "&b=" + no + "&c=" + sets, "[[true,false]]"},
        {u"kts:///1.0/doConditinalActions?a=x&b="_s + yes, "[[true]]"},
        {u"kts:///1.0/gud?ran=1"_s, "[[]]"},
        {u"kts:///1.0/dba?a=x&b="_s + sets, "[[true,true]]"},
        {u"kts:///1.0/doBackgroundActions"_s, "[[]]"},
        {u"kts:///1.0/doSleepFor?a=0&b=-1&c=x"_s, "[[true,true,true]]"},
        {u"kts:///1.0/dsf"_s, "[[]]"},
        {u"kts:///1.0/doShowAlert?a=x"_s, "[[true]]"},
        {u"kts:///1.0/dsa?a=5&b=%5B%5D"_s, "[[true,true]]"},
        // Notices.
        {u"kts:///1.0/dsn?m=x"_s, "[[false]]"},
        {u"kts:///1.0/doSetNotification?t=0&d=99999999999&m=x"_s, "[[false]]"},
        {u"kts:///1.0/dsn?d=5&m=x"_s, "[[false]]"},
    };
    // Starts with the registered names and loses those that the cases use, short and long forms
    // alike. A new command without a case therefore fails the test.
    QStringList untried = KTSCommandRegistry::sharedRegistry().allCommandNames();
    for (const auto &[url, answer] : cases) {
        EXPECT_EQ(answers({url}), answer) << qPrintable(url);
        untried.removeAll(Url::fromString(url).lastPathComponent());
    }
    EXPECT_EQ(untried, QStringList());
    // The background list answers before its actions have run, so the setting may come later.
    EXPECT_TRUE(wait([] { return Defaults::standard().string(u"ran"_s) == u"1"; }));

    // Asks for the form of the address, not whether its version can be run: 9.9 passes, a missing
    // version doesn't. The scheme is compared with its case.
    EXPECT_TRUE(KTSExecutor::isActionURL(Url::fromString(u"kts:///9.9/dou"_s)));
    EXPECT_FALSE(KTSExecutor::isActionURL(Url::fromString(u"kts:///dou"_s)));
    EXPECT_FALSE(KTSExecutor::isActionURL(Url::fromString(u"Kts:///1.0/dou"_s)));
}

TEST_F(KTSExecutorTest, AListSaysYesOnlyWhenAllDo) {
    const QString yes = u"kts:///1.0/iude?absent=0"_s, no = u"kts:///1.0/iude?absent=1"_s,
                  sets = u"kts:///1.0/sud?later=1"_s;
    const auto summary = [](const QVariant &urls) {
        return KTSExecutor::performActionsInURLsSummaryValue(urls, {});
    };
    // Nothing in the list means that nothing said no. An entry that isn't a text, like the 5
    // below, doesn't count against the list either.
    EXPECT_TRUE(summary(QVariantList{}));
    EXPECT_TRUE(summary(u"no list"_s));
    EXPECT_TRUE(summary(QVariantList{yes, 5, u"nobody:x"_s}));
    // A command that gives no answers counts as a no, unlike an empty list.
    EXPECT_FALSE(summary(QVariantList{yes, u"kts:///1.0/gud?absent=1"_s}));
    // What comes behind a "no" runs, too.
    EXPECT_FALSE(summary(QVariantList{no, sets}));
    EXPECT_EQ(Defaults::standard().string(u"later"_s), u"1"_s);

    // A command that throws has to count as a no; the exception may not reach the caller of the
    // list.
    KTSCommandRegistry::sharedRegistry().registerCommand(
        [](const KTSCommandCall &) -> QVariantList { throw Exception(u"Fault"_s, {}); }, {u"fails"_s});
    EXPECT_FALSE(summary(QVariantList{u"kts:///1.0/fails"_s}));
}

TEST_F(KTSExecutorTest, AnAlertsAnswersActWhileNothingWaits) {
    const auto root = make<ViewController>();
    window->setRootViewController(root);
    const KTSExecutorContext context{root};
    // "action1" belongs to "other1". It sleeps before it sets "answer", so the test can see that
    // the alert goes away without waiting for its actions. The condition is a no at first and is
    // removed for the second try.
    QVariantMap alert{{u"title"_s, u"News"_s}, {u"msg"_s, u"Read them?"_s}, {u"other1"_s, u"Yes"_s},
        {u"other3"_s, u"Never"_s}, {u"cond"_s, QVariantList{u"kts:///1.0/iude?absent=1"_s}},
        {u"action1"_s, QVariantList{u"kts:///1.0/dsf?s=5"_s, u"kts:///1.0/sud?answer=1"_s}}};
    // The call is made from a queue of its own while the main loop keeps running in wait(), so the
    // alert can be presented there before the call returns.
    const auto queue = DispatchQueue::serial(u"test"_s);
    const auto show = [&] {
        // -1 stands for no result yet; the call turns it into 0 or 1. The block refers to this
        // local, so show() has to wait for it.
        std::atomic<int> isShown = -1;
        queue->async(
            [&] { isShown = KTSCommandDoShowAlert::showAlertIfNeededForDictionary(alert, context); });
        EXPECT_TRUE(wait([&] { return isShown >= 0; }));
        settle();
        return isShown == 1;
    };
    const auto shown = [&] {
        return std::dynamic_pointer_cast<AlertController>(root->presentedViewController());
    };
    EXPECT_FALSE(show());
    EXPECT_FALSE(shown());
    alert.remove(u"cond"_s);
    EXPECT_TRUE(show());
    ASSERT_TRUE(shown());
    EXPECT_EQ(shown()->title(), u"News"_s);
    // There is no second one, so the third doesn't count.
    ASSERT_EQ(shown()->actions().size(), 2);
    // Cancel comes first, so index 1 is "Yes" and leads to "action1".
    EXPECT_EQ(shown()->actions()[0]->title(), u"Cancel"_s);
    shown()->choose(shown()->actions()[1]);
    settle();
    EXPECT_FALSE(shown());
    EXPECT_FALSE(Defaults::standard().contains(u"answer"_s));
    // The condition moves the clock on by 1 whenever it is checked, so the sleep of 5 ends after a
    // few rounds.
    EXPECT_TRUE(wait([] {
        MainLoop::shared().advance(1);
        return Defaults::standard().contains(u"answer"_s);
    }));
}

TEST_F(KTSExecutorTest, ANoticeWaitsForItsDate) {
    const QString actions = encoded(QVariantList{u"kts:///1.0/sud?opened=1"_s});
    // The notice is due 60 seconds from now, so "t" sets the date here and "d" doesn't change it.
    EXPECT_EQ(answers({"kts:///1.0/dsn?d=5&t=60&m=Later&x=" + actions}), "[[true]]");
    const auto waiting = NoticeSchedule::shared()->waiting();
    ASSERT_EQ(waiting.size(), 1);
    EXPECT_EQ(waiting.begin()->text, u"Later"_s);
    EXPECT_EQ(waiting.begin()->date, Date::now().addingSeconds(60));
    // Information without actions gives false. What the schedule kept with the notice is enough to
    // run them later.
    EXPECT_FALSE(KTSCommandDoSetNotification::executeActionInNotification({{u"uid"_s, u"A"_s}}, {}));
    EXPECT_TRUE(KTSCommandDoSetNotification::executeActionInNotification(waiting.begin()->userInfo, {}));
    EXPECT_TRUE(wait([] { return Defaults::standard().contains(u"opened"_s); }));
}
