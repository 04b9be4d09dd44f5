// Labels: threads
#include "InHouseLibrary/Services/KTCheckIn.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Foundation/Formats/KTNSJSON.h"
#include "InHouseLibrary/Services/RemoteMessages.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Settings/Defaults.h"
#include "Tests/Support/InterfaceTest.h"
#include "Tests/Support/PeerServer.h"
#include "Tests/Support/QtPrinters.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {
// The server and the test talk through files in the server's folder: serve() leaves there how to
// answer and with what, and questions() reads back what was asked.
class KTCheckInTest : public InterfaceTest {
protected:
    KTCheckInTest() {
        // The members below exist before this body runs, so the server can already be named. Its
        // address has to be set before the first check-in.
        KTLibrarySettings::sharedSettings().setObject(services.firstLine(), u"ServicesURL"_s);
        window->setRootViewController(root);
    }

    void serve(const QString &how, const QVariantMap &answer) const {
        write(u"how"_s, how);
        write(u"answer"_s, KTNSJSON::JSONForObject(answer));
    }
    QVariantList questions() const {
        QVariantList questions;
        const QByteArray lines =
            FileManager::defaultManager().contentsOfFile(services.folder().filePath(u"questions"_s));
        for (const QByteArray &line : lines.split('\n'))
            if (!line.isEmpty())
                questions << KTNSJSON::objectWithJSONString(QString::fromUtf8(line));
        return questions;
    }
    /// As at a start.
    static QVariantMap checkIn() {
        std::optional<QVariantMap> answer;
        KTCheckIn::shared()->applicationDidStartWithCompletion(
            [&](const QVariantMap &given) { answer = given; });
        settle();
        // The answer may come late, hence the wait. If none comes in time, the test fails here and
        // the caller goes on with an empty map.
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return answer.has_value(); }, 60));
        EXPECT_EQ(answer, KTCheckIn::shared()->loginDictionary());
        return answer.value_or(QVariantMap());
    }
    /// Starts, and answers all that is told then. Every alert's title.
    QStringList titlesAtAStart() {
        KT_presentMessageFromLoginDictionary(checkIn(), root);
        QStringList titles;
        // Nothing says that no more will come.
        for (int idle = 0; idle < 20; ++idle) {
            // A round without an alert waits here for a hundredth of a second at most, and a run
            // of such rounds ends the loop. An alert starts the count over.
            MainLoop::shared().runUntil([&] { return root->presentedViewController() != nullptr; }, 0.01);
            settle();
            ViewController *top = window->topViewController().get();
            if (auto *alert = dynamic_cast<AlertController *>(top)) {
                idle = 0;
                titles << alert->title();
                // An alert left open would be found again in the next round, and the loop would
                // never end.
                alert->choose(alert->actions().first());
                settle();
            }
        }
        return titles;
    }

    const PeerServer services{u"maker-services"_s};
    const std::shared_ptr<ViewController> root = make<ViewController>();

private:
    void write(const QString &name, const QString &text) const {
        FileManager::defaultManager().writeFile(text.toUtf8(), services.folder().filePath(name));
    }
};
} // namespace

TEST_F(KTCheckInTest, BelievesOnlyASignedAnswerToItsOwnQuestion) {
    const QVariantMap answer{{u"support"_s, true}, {u"text"_s, u"Ü/+"_s}};
    // After the first right answer, a refused one must leave no text from before. The last case
    // shows that refusals don't keep a later right answer from being believed.
    const std::pair<QString, bool> cases[] = {
        {u"wrong"_s, false}, {u"right"_s, true}, {u"salt"_s, false}, {u"page"_s, false}, {u"right"_s, true}};
    for (const auto &[how, isBelieved] : cases) {
        serve(how, answer);
        EXPECT_EQ(checkIn().value(u"text"_s), isBelieved ? answer[u"text"_s] : QVariant()) << qPrintable(how);
    }
    ASSERT_EQ(questions().size(), 5);
    const QVariantMap first = questions()[0].toMap(), second = questions()[1].toMap();
    EXPECT_EQ(first[u"path"_s], u"/ip/login.php"_s);
    EXPECT_EQ(first[u"v"_s], u"2"_s);
    EXPECT_EQ(first[u"app"_s], Identity::bundleIdentifier);
    EXPECT_EQ(first[u"appv"_s], Identity::version);
    EXPECT_NE(first[u"salt"_s], second[u"salt"_s]);
}

TEST_F(KTCheckInTest, AsksAgainAWeekAfterItHasAsked) {
    const auto checkInType = [](KTCheckIn::LoginType type) {
        KTCheckIn::shared()->setLoginType(type);
        checkIn();
    };
    constexpr double Day = 24 * 60 * 60;
    serve(u"right"_s, {});
    checkInType(KTCheckIn::LoginType::Never);
    // With no date stored, the first weekly start asks at once. The start before it, of the type
    // Never, must add no question, or the count below would be three.
    Defaults::standard().remove(u"KTApplicationLastLoginDate"_s);
    // Starts come on the days 0, 3, 6, 9, 12 and 15. Day 6 is still within a week of day 0, day 9
    // is past it, and day 15 is six days after day 9.
    for (int day = 0; day <= 15; day += 3) {
        checkInType(KTCheckIn::LoginType::Weekly);
        settle(3 * Day);
    }
    // The object is shared, so the weekly type must not stay for the tests that follow.
    KTCheckIn::shared()->setLoginType(KTCheckIn::LoginType::Always);
    // On the days 0 and 9.
    EXPECT_EQ(questions().size(), 2);
}

TEST_F(KTCheckInTest, EachMessageComesOnce) {
    const auto message = [](const QString &id, const QVariantMap &more = {}) {
        QVariantMap message{{u"id"_s, id}, {u"title"_s, id}};
        message.insert(more);
        return message;
    };
    // The same answer is served at all five starts, so a message that isn't told again was
    // remembered on this side. A has no type and B has 1 as text, and both are told. C with type 2
    // is not, and the entry that isn't a map is passed over without harm to D after it.
    serve(u"right"_s,
        {{u"msgs"_s,
            QVariantList{message(u"A"_s), message(u"B"_s, {{u"type"_s, u"1"_s}}),
                message(u"C"_s, {{u"type"_s, 2}}), u"no message"_s,
                message(u"D"_s,
                    {{u"cond"_s, QVariantList{u"kts:///1.0/iudg?KTApplicationUtilsLaunchCount=9"_s}}})}}});
    // The test sets the count once. D's condition on it doesn't hold at the first two starts, and
    // D is told at the third: a message held back isn't taken as told.
    Defaults::standard().set(u"KTApplicationUtilsLaunchCount"_s, 7);
    EXPECT_THAT(titlesAtAStart(), ElementsAre(u"A"_s, u"B"_s));
    EXPECT_THAT(titlesAtAStart(), ElementsAre());
    EXPECT_THAT(titlesAtAStart(), ElementsAre(u"D"_s));
    EXPECT_THAT(titlesAtAStart(), ElementsAre());
    EXPECT_THAT(titlesAtAStart(), ElementsAre());
}

TEST_F(KTCheckInTest, ANewVersionIsToldOnceBeforeTheMessages) {
    auto &settings = KTLibrarySettings::sharedSettings();
    const QString title = u"Update available"_s;
    const QVariantList messages{QVariantMap{{u"title"_s, u"M"_s}}};
    // The cases build on each other, so their order matters. Without a store 99.0 isn't told and
    // isn't noted as told either, so the second case still tells it and the third no longer does.
    // 99.10 counts as newer than 99.0. M has no id and comes again at each start that tells of no
    // update.
    const struct {
        QString version;
        bool hasStore;
        QString told;
    } cases[] = {
        {u"99.0"_s, false, u"M"_s},
        {u"99.0"_s, true, title},
        {u"99.0"_s, true, u"M"_s},
        {u"beta"_s, true, u"M"_s},
        {u"5.2.9"_s, true, u"M"_s},
        {u"99.10"_s, true, title},
    };
    for (const auto &[version, hasStore, told] : cases) {
        settings.setObject(hasStore ? u"nobody:store"_s : QString(), u"StoreURL"_s);
        settings.setObject(u"1"_s, u"AppiTunesID"_s);
        serve(u"right"_s, {{u"latestVersion"_s, version}, {u"msgs"_s, messages}});
        EXPECT_THAT(titlesAtAStart(), ElementsAre(told)) << qPrintable(version);
    }
}
