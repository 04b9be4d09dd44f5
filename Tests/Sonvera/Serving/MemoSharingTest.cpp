/*
 * Tests how memos are shared over HTTP and HTTPS, against real servers on the loopback interface.
 * A test writes the settings, has MemoSharing follow them through update(), and runs the main loop
 * until the servers have caught up. The outcome is then read from the server's state, from a real
 * request or from the screen. The servers are shared objects that outlive a test, so tests switch
 * sharing off again or give the servers back their delegate.
 */
#include "Sonvera/Serving/MemoSharing.h"

#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/TableView.h"
#include "Platform/Network/HttpTransfer.h"
#include "Platform/Network/ServerSocket.h"
#include "Sonvera/Information/InfoViewController.h"
#include "Sonvera/Settings/SettingsHelper.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "SonveraShared/Settings/UserDefaults.h"
#include "Tests/Support/InterfaceTest.h"
#include "Tests/Support/QtPrinters.h"

#include <QClipboard>
#include <QTemporaryDir>

namespace {
class MemoSharingTest : public InterfaceTest {
protected:
    MemoSharingTest() {
        qputenv("no_proxy", "*");
        RecordingList::setSharedRecordingList(list);
        // With 0 the system picks a free port, so tests ask the server for its port instead of
        // assuming one.
        UserDefaults::setWebDAVServerPreferedHTTPPort(0);
        for (const auto &one : {server, SVWebDAVRecordingServer::sharedHTTPSServer()})
            one->setInterface(u"lo"_s);
        window->setRootViewController(make<ViewController>());
    }
    ~MemoSharingTest() override {
        RecordingList::setSharedRecordingList(nullptr);
        // What servers begin in the background would write settings into a folder that is going.
        DispatchQueue::global()->drain();
        UserDefaults::standardUserDefaults().synchronize();
    }

    static bool waitFor(const std::function<bool()> &condition) {
        return MainLoop::shared().runUntil(condition, 20);
    }
    // The setting has to be written first, since update() is what makes the servers follow it.
    static void setSharing(bool shares) {
        UserDefaults::setWebDAVServerEnabled(shares);
        MemoSharing::shared()->update();
    }
    /// 0 when nobody answers.
    int status(const QString &login = {}) {
        // Stays 0 when no response comes, which is how tests recognise a server that turns
        // connections away.
        int status = 0;
        bool isDone = false;
        // Without a login the request carries no credentials and a 401 is the expected answer. The
        // end is posted to the main loop, so isDone changes on the thread that waits for it.
        HttpTransfer::create(
            {.request = {.url = Url::fromString(format("http://%@127.0.0.1:%d/", login, server->port()))},
                .highestWantedStatus = 599,
                .logsIn = !login.isNull()},
            {.response = [&](const HttpResponse &response) { status = response.status; },
                .finished = [&](const Error &,
                                const QByteArray &) { MainLoop::shared().post([&] { isDone = true; }); }})
            ->resume();
        EXPECT_TRUE(waitFor([&] { return isDone; }));
        return status;
    }

    const QTemporaryDir folder;
    const RecordingListWithDBStorage::Pointer list =
        make<RecordingListWithDBStorage>(folder.filePath(u"memos.sql"_s));
    const std::shared_ptr<SVWebDAVRecordingServer> server = SVWebDAVRecordingServer::sharedServer();
};

TEST_F(MemoSharingTest, TheAddressCanBeCopiedButNotChanged) {
    registerMemoServer();
    registerSettingsScreens();
    UserDefaults::setWebDAVPassword(u"known"_s);
    setSharing(true);
    ASSERT_TRUE(waitFor([] { return MemoSharing::shared()->address().startsWith(u"http:"); }));
    const auto navigation = make<NavigationController>(make<InfoViewController>());
    window->setRootViewController(navigation);
    settle();
    const auto table = [&] {
        return std::dynamic_pointer_cast<KTUITableViewOrientable>(navigation->topViewController())
            ->tableView();
    };
    // Asks for the focused widget anew before each key, as Tab or Return may have moved the focus.
    const auto press = [&](const QList<Qt::Key> &keys) {
        table()->setFocus(Qt::TabFocusReason);
        for (const Qt::Key key : keys)
            QTest::keyClick(window->focusWidget(), key);
        settle();
    };
    press({Qt::Key_End, Qt::Key_Return});
    const auto *port = dynamic_cast<KTUIDetailTableViewCell *>(table()->cellForRow({0, 2}));
    ASSERT_TRUE(port);
    // The setting is 0 here, so showing it would be of no use to someone who wants to connect.
    EXPECT_EQ(port->string(), QString::number(server->port())) << "not the one that was wished for";
    press({Qt::Key_Home, Qt::Key_Down, Qt::Key_Tab, Qt::Key_X});
    QTest::keyClick(window->focusWidget(), Qt::Key_C, Qt::ControlModifier);
    // The X typed before must have left the field as it was, or the copied text would differ from
    // the address.
    EXPECT_EQ(QGuiApplication::clipboard()->text(), MemoSharing::shared()->address());
    window->setRootViewController(make<ViewController>());
    settle();
    setSharing(false);
}

TEST_F(MemoSharingTest, ServesWhoeverTheUserWants) {
    const auto sharing = MemoSharing::shared();
    setSharing(false);
    EXPECT_EQ(server->state(), KTNSHTTPServer::Stopped);
    int changes = 0;
    auto watch = sharing->watchAddress([&] { ++changes; });
    // Watching the address is enough to start the server, even with sharing off. The address still
    // reads "Off", and the request below gets no answer.
    ASSERT_TRUE(
        waitFor([&] { return server->state() == KTNSHTTPServer::Running && sharing->address() == u"Off"; }));
    EXPECT_EQ(status(), 0);
    EXPECT_GT(changes, 0);

    UserDefaults::setWebDAVPassword(u"known"_s);
    setSharing(true);
    EXPECT_TRUE(sharing->address().startsWith(u"http://127.0.0.1"));
    EXPECT_EQ(status(), 401);
    // The settings show the port that was free, until the user types one.
    const auto values = std::make_shared<QVariantMap>();
    const auto shownPort = [&] {
        // An entry in values stands for what the user has typed and wins over the server's port.
        return make<SettingsHelper>()->callMethod(u"usedPort"_s, {nullptr, values}).toInt();
    };
    EXPECT_EQ(shownPort(), server->port());
    values->insert(UserDefaults::webDAVServerPreferedHTTPPort.key(), 8081);
    EXPECT_EQ(shownPort(), 8081);
    ASSERT_TRUE(waitFor([&] { return status("sonvera:known@") == 200; }));
    UserDefaults::setWebDAVPassword({});
    setSharing(true);
    // An empty password isn't served as such: one of 16 characters takes its place and is saved in
    // the settings, and the old login stops working.
    ASSERT_TRUE(waitFor([&] { return server->authenticationManager()->singlePassword().size() == 16; }));
    EXPECT_EQ(UserDefaults::webDAVPassword(), server->authenticationManager()->singlePassword());
    EXPECT_NE(status("sonvera:known@"), 200);

    // The server now runs because of sharing alone, so the end of the watch mustn't stop it.
    watch = nullptr;
    EXPECT_EQ(server->state(), KTNSHTTPServer::Running);
    setSharing(false);
    EXPECT_EQ(server->state(), KTNSHTTPServer::Stopped);
    EXPECT_EQ(status(), 0);
}

TEST_F(MemoSharingTest, OffersToShareOnlyToThoseWhoHaveNot) {
    UserDefaults::setWebDAVPassword(u"known"_s);
    for (const bool hasShared : {true, false}) {
        // Uses an instance of its own in each round, so that what the shared one has been through
        // doesn't count.
        const auto sharing = make<MemoSharing>();
        const auto follow = [&](bool shares) {
            UserDefaults::setWebDAVServerEnabled(shares);
            sharing->update();
        };
        // Sharing is off in both rounds when the watch begins; only the past differs, and it alone
        // decides whether the offer appears.
        if (hasShared)
            follow(true);
        follow(false);
        const auto watch = sharing->watchAddress([] {});
        ASSERT_TRUE(waitFor([&] { return server->state() == KTNSHTTPServer::Running; }));
        EXPECT_EQ(status(), 0);
        settle();
        const auto offer = std::dynamic_pointer_cast<AlertController>(window->topViewController());
        EXPECT_EQ(offer != nullptr, !hasShared);
    }
    // The instances from the loop are gone, so the servers are handed to the one that stays.
    for (const auto &one : {server, SVWebDAVRecordingServer::sharedHTTPSServer()})
        one->setDelegate(MemoSharing::shared());
}

TEST_F(MemoSharingTest, HttpsComesBackAlsoWhileAnotherProgramHasItsPort) {
    UserDefaults::setWebDAVPassword(u"known"_s);
    const auto secure = SVWebDAVRecordingServer::sharedHTTPSServer();
    // As after it was shared before.
    constexpr quint16 port = 8443;
    secure->setPort(port);
    // Has to hold the port before sharing begins, and keeps it until the test ends.
    const auto other = ServerListener::open({.port = port}, [](const auto &) {});
    setSharing(true);
    EXPECT_TRUE(waitFor([&] {
        settle(1);
        return secure->state() == KTNSHTTPServer::Running;
    }));
    // Any port above 8443 will do, since the wished one is occupied.
    EXPECT_GT(secure->port(), port);
    setSharing(false);
}
} // namespace
