// Labels: threads
#include "Sonvera/ServiceClients/Evernote/EvernoteSession.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "Platform/Kernel/Exception.h"
#include "Platform/Settings/Defaults.h"
#include "Sonvera/ServiceClients/RegisterServiceClients.h"
#include "Tests/Support/Browse.h"
#include "Tests/Support/CloudServer.h"
#include "Tests/Support/Keyring.h"

#include <gtest/gtest.h>

#include "Tests/Support/QtPrinters.h"

namespace {
// Signs in to a made-up service as a user would: the session hands out a page, a simulated browser
// visits it on another queue, and the main loop runs until the session reports how it ended.
// Logins are kept in a keyring and in the settings, so a second session over the same two stands
// for a restarted program. Tests count the pages shown to tell a remembered login from a new one.
// The log destination gathers what is logged, to show that tokens stay out of it.
class Lines : public KTNSLoggerDestination {
public:
    QString text;
    void append(const QString &message, Date, const QStringList &) override { text += message + '\n'; }
};

class EvernoteSessionTest : public testing::Test {
protected:
    // Without an error and without a login, the user refused or gave up. The count is there to
    // catch a completion that is called more than once.
    struct End {
        int count = 0;
        Error error;
        std::optional<NoteSession::Login> login;
    };

    static void SetUpTestSuite() { server = std::make_unique<CloudServer>(); }
    static void TearDownTestSuite() { server.reset(); }
    void SetUp() override {
        server->control("clear");
        // The settings outlast a test, unlike the keyring, which is new with each fixture.
        Defaults::standard().remove("EvernoteCredentials");
        registerServiceClients();
        session = newSession();
    }
    std::shared_ptr<EvernoteSession> newSession() {
        auto result = make<EvernoteSession>(&keyring);
        // The key and the secret hold characters that must be percent-encoded when a request is
        // signed, such as the space, "&", "+" and "%". A mistake in that makes every ordinary
        // sign-in here fail.
        result->setHost(host, "sonvera & friends", "s/ö+cret=%");
        return result;
    }
    /// With a browser that goes to what `address` makes of the page's.
    std::shared_ptr<End> begin(const std::function<QString(const QString &page)> &address) {
        // Shared with the completion, which may run after this method has returned.
        const auto end = std::make_shared<End>();
        session->authenticate(
            [this, address](const Url &page) {
                ++pages;
                // The address is worked out here, while the page is being handed over; only the
                // visit itself moves to the other queue, which leaves the main loop free to run.
                DispatchQueue::global()->async([page = address(page.toString())] { browse(page); });
            },
            [end](const Error &error, const std::optional<NoteSession::Login> &login) {
                *end = {end->count + 1, error, login};
            });
        return end;
    }
    End signIn() {
        const auto end = begin([](const QString &page) { return page; });
        wait([&] { return end->count > 0; });
        EXPECT_EQ(end->count, 1);
        return *end;
    }
    Error signOut() {
        std::optional<Error> result;
        session->logout([&](const Error &error) { result = error; });
        // If the time runs out, this fails the test; the empty error returned below then doesn't
        // mean success.
        wait([&] { return result.has_value(); });
        return result.value_or(Error());
    }
    static void wait(const std::function<bool()> &condition) {
        EXPECT_TRUE(MainLoop::shared().runUntil(condition, 20));
    }

    static inline std::unique_ptr<CloudServer> server;
    // Keeps what follows the "//", since setHost takes a host without its scheme.
    const QString host = server->address("www.evernote.com").section("//", 1);
    // Must stay above the session, which has a pointer to it: members are destroyed from the last
    // to the first.
    Keyring keyring;
    std::shared_ptr<EvernoteSession> session;
    int pages = 0;
};

TEST_F(EvernoteSessionTest, RemembersWhoSignedInUntilTheySignOut) {
    const auto logger = KTNSLogger::loggerForIdentifier("Evernote");
    const auto lines = make<Lines>();
    // At the most talkative level a leaked token would be most likely to show.
    logger->setLevel(KTNSLogLevel::debug);
    logger->addDestination(lines);

    const End first = signIn();
    ASSERT_TRUE(first.login) << first.error.localizedDescription().toStdString();
    EXPECT_TRUE(first.login->authenticationToken.startsWith("S=s1:U="));
    EXPECT_EQ(first.login->noteStoreUrl, "http://" + host + "/shard/s1/notestore");
    Error error;
    EXPECT_EQ(session->userStore().getNoteStoreUrl(first.login->authenticationToken, &error),
        first.login->noteStoreUrl);

    // Nothing of the old session is left but the keyring and the settings.
    session = newSession();
    const End again = signIn();
    ASSERT_TRUE(again.login);
    EXPECT_EQ(again.login->authenticationToken, first.login->authenticationToken);
    EXPECT_EQ(again.login->noteStoreUrl, first.login->noteStoreUrl);
    // Still the page of the first sign-in, so the second one was answered from what was stored.
    EXPECT_EQ(pages, 1);

    EXPECT_FALSE(signOut());
    EXPECT_TRUE(keyring.items.empty());
    EXPECT_FALSE(Defaults::standard().contains("EvernoteCredentials"));
    // Messages are written on the logger's own queue; without this the text could be read too
    // early.
    logger->loggingQueue()->drain();
    EXPECT_FALSE(lines->text.contains("S=s1")) << lines->text.toStdString();
    const End second = signIn();
    ASSERT_TRUE(second.login);
    EXPECT_NE(second.login->authenticationToken, first.login->authenticationToken);
}

TEST_F(EvernoteSessionTest, KeepsNothingOfWhoRefusesOrGivesUp) {
    server->control("visitor", {{"user", "ann"}, {"denies", true}});
    const End refused = signIn();
    // Refusing is a choice of the user and not a failure, so it comes without an error.
    EXPECT_FALSE(refused.error);
    EXPECT_FALSE(refused.login);

    const auto cancelled = begin([](const QString &) { return QString("about:blank"); });
    // The refused sign-in showed the first page. This one's browser goes nowhere, so only
    // cancelling can end it.
    wait([&] { return pages == 2; });
    session->cancel();
    session->cancel();
    // Checked without waiting: the completion has run by the time cancel returns, and the second
    // cancel adds nothing.
    EXPECT_EQ(cancelled->count, 1);
    EXPECT_FALSE(cancelled->error);
    EXPECT_FALSE(cancelled->login);
    EXPECT_TRUE(keyring.items.empty());
}

TEST_F(EvernoteSessionTest, TakesNoAnswerToAnotherSignIn) {
    QString foreign;
    const auto first = begin([&](const QString &page) {
        // Cuts out the token that belongs to the first sign-in, the text after "oauth_token=".
        foreign = page.section("oauth_token=", 1);
        return QString("about:blank");
    });
    wait([&] { return !foreign.isEmpty(); });
    std::atomic<bool> hasReturned = false;
    const auto second = begin([&](const QString &page) {
        // Visits the page itself instead of leaving that to begin, because the test has to know
        // when the visit is over.
        DispatchQueue::global()->async([&, page] {
            browse(page + "&instead=" + foreign);
            hasReturned = true;
        });
        return QString("about:blank");
    });
    // Starting the second sign-in ends the first before begin returns, and with a cancellation
    // error, unlike a call of cancel.
    EXPECT_EQ(first->count, 1);
    EXPECT_TRUE(first->error.isCancelled());
    wait([&] { return hasReturned.load(); });
    // Runs whatever the visit has left for the main loop. Only then does a count of zero show that
    // the foreign answer was ignored.
    MainLoop::shared().runPending();
    EXPECT_EQ(second->count, 0);
    session->cancel();
}

TEST_F(EvernoteSessionTest, FailsWhileTheKeyringIsLocked) {
    keyring.isLocked = true;
    // The service agrees, but a login that can't be stored counts as failed, and no half of it may
    // stay in the settings.
    const End unstored = signIn();
    EXPECT_TRUE(unstored.error.is(CocoaErrorDomain, CocoaError::FileReadNoPermission));
    EXPECT_FALSE(unstored.login);
    EXPECT_FALSE(Defaults::standard().contains("EvernoteCredentials"));

    keyring.isLocked = false;
    const End first = signIn();
    ASSERT_TRUE(first.login);
    // Nobody is asked to sign in again: they are signed in.
    keyring.isLocked = true;
    EXPECT_TRUE(signIn().error);
    // One page for the sign-in that couldn't be stored and one for the first good one. The locked
    // keyring led to an error, not to a third page.
    EXPECT_EQ(pages, 2);

    // Tells that the keyring couldn't be emptied. The user is signed out all the same, as the new
    // token below shows.
    EXPECT_TRUE(signOut());
    keyring.isLocked = false;
    const End second = signIn();
    ASSERT_TRUE(second.login);
    EXPECT_NE(second.login->authenticationToken, first.login->authenticationToken);
    // The new login has taken the place of the one that signing out had to leave behind.
    EXPECT_EQ(keyring.items.size(), 1U);
}

TEST_F(EvernoteSessionTest, TellsWhatTheServiceRefuses) {
    session->setHost(host, "key", "wrong");
    EXPECT_TRUE(signIn().error.is(EvernoteSessionErrorDomain, EvernoteSessionError::Refused));
    session->setHost(host, "your key", "secret");
    // Thrown at once rather than reported. Both callbacks are empty, so neither could be called
    // before that.
    EXPECT_THROW(session->authenticate({}, {}), Exception);
}
} // namespace
