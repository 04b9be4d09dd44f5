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
class KTCheckInTest : public InterfaceTest {
protected:
    KTCheckInTest() {
        KTLibrarySettings::sharedSettings().setObject(services.firstLine(), u"ServicesURL"_qs);
        window->setRootViewController(root);
    }

    void serve(const QString &how, const QVariantMap &answer) const {
        write(u"how"_qs, how);
        write(u"answer"_qs, KTNSJSON::JSONForObject(answer));
    }
    QVariantList questions() const {
        QVariantList questions;
        const QByteArray lines =
            FileManager::defaultManager().contentsOfFile(services.folder().filePath(u"questions"_qs));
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
            MainLoop::shared().runUntil([&] { return root->presentedViewController() != nullptr; }, 0.01);
            settle();
            ViewController *top = window->topViewController().get();
            if (auto *alert = dynamic_cast<AlertController *>(top)) {
                idle = 0;
                titles << alert->title();
                alert->choose(alert->actions().first());
                settle();
            }
        }
        return titles;
    }

    const PeerServer services{u"maker-services"_qs};
    const std::shared_ptr<ViewController> root = make<ViewController>();

private:
    void write(const QString &name, const QString &text) const {
        FileManager::defaultManager().writeFile(text.toUtf8(), services.folder().filePath(name));
    }
};
} // namespace

TEST_F(KTCheckInTest, BelievesOnlyASignedAnswerToItsOwnQuestion) {
    const QVariantMap answer{{u"support"_qs, true}, {u"text"_qs, u"Ü/+"_qs}};
    const std::pair<QString, bool> cases[] = {{u"wrong"_qs, false}, {u"right"_qs, true}, {u"salt"_qs, false},
        {u"page"_qs, false}, {u"right"_qs, true}};
    for (const auto &[how, isBelieved] : cases) {
        serve(how, answer);
        EXPECT_EQ(checkIn().value(u"text"_qs), isBelieved ? answer[u"text"_qs] : QVariant())
            << qPrintable(how);
    }
    ASSERT_EQ(questions().size(), 5);
    const QVariantMap first = questions()[0].toMap(), second = questions()[1].toMap();
    EXPECT_EQ(first[u"path"_qs], u"/ip/login.php"_qs);
    EXPECT_EQ(first[u"v"_qs], u"2"_qs);
    EXPECT_EQ(first[u"app"_qs], Identity::bundleIdentifier);
    EXPECT_EQ(first[u"appv"_qs], Identity::version);
    EXPECT_NE(first[u"salt"_qs], second[u"salt"_qs]);
}

TEST_F(KTCheckInTest, AsksAgainAWeekAfterItHasAsked) {
    const auto checkInType = [](KTCheckIn::LoginType type) {
        KTCheckIn::shared()->setLoginType(type);
        checkIn();
    };
    constexpr double Day = 24 * 60 * 60;
    serve(u"right"_qs, {});
    checkInType(KTCheckIn::LoginType::Never);
    Defaults::standard().remove(u"KTApplicationLastLoginDate"_qs);
    for (int day = 0; day <= 15; day += 3) {
        checkInType(KTCheckIn::LoginType::Weekly);
        settle(3 * Day);
    }
    KTCheckIn::shared()->setLoginType(KTCheckIn::LoginType::Always);
    // On the days 0 and 9.
    EXPECT_EQ(questions().size(), 2);
}

TEST_F(KTCheckInTest, EachMessageComesOnce) {
    const auto message = [](const QString &id, const QVariantMap &more = {}) {
        QVariantMap message{{u"id"_qs, id}, {u"title"_qs, id}};
        message.insert(more);
        return message;
    };
    serve(u"right"_qs,
        {{u"msgs"_qs,
            QVariantList{message(u"A"_qs), message(u"B"_qs, {{u"type"_qs, u"1"_qs}}),
                message(u"C"_qs, {{u"type"_qs, 2}}), u"no message"_qs,
                message(u"D"_qs,
                    {{u"cond"_qs, QVariantList{u"kts:///1.0/iudg?KTApplicationUtilsLaunchCount=9"_qs}}})}}});
    Defaults::standard().set(u"KTApplicationUtilsLaunchCount"_qs, 7);
    EXPECT_THAT(titlesAtAStart(), ElementsAre(u"A"_qs, u"B"_qs));
    EXPECT_THAT(titlesAtAStart(), ElementsAre());
    EXPECT_THAT(titlesAtAStart(), ElementsAre(u"D"_qs));
    EXPECT_THAT(titlesAtAStart(), ElementsAre());
    EXPECT_THAT(titlesAtAStart(), ElementsAre());
}

TEST_F(KTCheckInTest, ANewVersionIsToldOnceBeforeTheMessages) {
    auto &settings = KTLibrarySettings::sharedSettings();
    const QString title = u"Update available"_qs;
    const QVariantList messages{QVariantMap{{u"title"_qs, u"M"_qs}}};
    const struct {
        QString version;
        bool hasStore;
        QString told;
    } cases[] = {
        {u"99.0"_qs, false, u"M"_qs},
        {u"99.0"_qs, true, title},
        {u"99.0"_qs, true, u"M"_qs},
        {u"beta"_qs, true, u"M"_qs},
        {u"5.2.9"_qs, true, u"M"_qs},
        {u"99.10"_qs, true, title},
    };
    for (const auto &[version, hasStore, told] : cases) {
        settings.setObject(hasStore ? u"nobody:store"_qs : QString(), u"StoreURL"_qs);
        settings.setObject(u"1"_qs, u"AppiTunesID"_qs);
        serve(u"right"_qs, {{u"latestVersion"_qs, version}, {u"msgs"_qs, messages}});
        EXPECT_THAT(titlesAtAStart(), ElementsAre(told)) << qPrintable(version);
    }
}
