/*
 * Sends small made-up items through Selector::send and Selector::sendToServer to destinations that
 * belong to the test: a WebDAV server, scripted servers, a folder on another file system and a
 * note service in memory. A test gets back progresses, runs the main loop until they have stopped,
 * then compares what lies at the destination with what the items were told through didSend and
 * what alert the screen shows. Alerts and announcements may come after the progresses have
 * stopped, so several tests drain Selector::sendQueue() and settle before they look. Memo::order,
 * Draft::text and Draft::arrivals are shared by all items; the fixture clears just the first, so a
 * test has to set or clear the others itself.
 */
#include "InHouseLibrary/Accounts/AccountErrorText.h"
#include "InHouseLibrary/Accounts/KTACAccountLinkerSecurityScopedURL.h"
#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Accounts/KTUIAccountEditorViewController.h"
#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/DataExtensions.h"
#include "InHouseLibrary/Interface/Alerts/LateAlerts.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "InHouseLibrary/Storage/NoteStore.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Settings/Defaults.h"
#include "Quillar/Quillar.h"
#include "Sonvera/Lock/PasswordEncryption.h"
#include "Tests/Support/Announcements.h"
#include "Tests/Support/InterfaceTest.h"
#include "Tests/Support/ScriptedServer.h"
#include "Tests/Support/SimulatedDisks.h"
#include "Tests/Support/WebDavServer.h"

#include <QDir>
#include <QProcess>

#include <sys/stat.h>

namespace {
using Selector = KTUISendSelectorViewController;
using File = SendItem::File;

FileManager &files() {
    return FileManager::defaultManager();
}

/// Two files, and what the run says of them.
class Memo : public SendItem {
public:
    // Gives the memo a folder of its own, as its files are called sound.m4a and text.vtt whatever
    // the title is. The text is made from the sound: "one" gives "text of one", so a test can tell
    // from either file which memo it came from.
    void init(const QString &title, const QByteArray &sound) {
        m_title = title;
        m_folder = Containers::documents() + '/' + QString::number(++count);
        files().createFolder(m_folder, true);
        files().writeFile(sound, m_folder + "/sound.m4a");
        files().writeFile("text of " + sound, m_folder + "/text.vtt");
    }
    QString name() const override { return m_title; }
    // Notes down that it was asked, then names the text before the sound. The second value of a
    // file is added to the title: "Talk" with "_" arrives as Talk_.vtt, while the sound with
    // nothing added arrives as Talk.m4a.
    Contents contents(const KTNSProgress::Pointer &, Error *) override {
        order << m_title;
        return {m_title, {{url("text.vtt"), "_"}, {url("sound.m4a"), {}}}, nullptr};
    }
    QString descriptionAsHTML() override { return "<p>" + m_title.toHtmlEscaped() + "</p>"; }
    void didSend(bool hasArrived, const Error &) override { results << hasArrived; }

    bool isResumed() const override { return wasCutOff; }
    // Having been cut off outweighs comesAgain: such a memo is tried again untold, whatever a test
    // has put there.
    Retry retry() const override { return wasCutOff ? Retry::Untold : comesAgain; }

    bool wasCutOff = false;
    Retry comesAgain = Retry::None;
    // A list and not a flag, so that comparing it with one value also proves that didSend was
    // called exactly once.
    QList<bool> results;
    // Filled by contents() of any memo, so it shows whose contents were asked for and in which
    // order. A memo that is asked twice is in it twice.
    inline static QStringList order;

private:
    Url url(const QString &name) const { return Url::fromFilePath(m_folder + '/' + name, false); }
    QString m_title, m_folder;
    // Goes on counting through all tests of a run, so no two memos share a folder.
    inline static int count = 0;
};

/// One text for all, as it is when their contents are asked for.
class Draft : public SendItem {
public:
    void init(const QString &name) { m_name = name; }
    QString name() const override { return m_name; }
    // Writes the shared text as it is at this moment, over what an earlier call has written to the
    // same path. What arrives therefore shows when the contents were last asked for.
    Contents contents(const KTNSProgress::Pointer &, Error *) override {
        const QString file = Containers::documents() + "/draft" + m_name;
        files().writeFile(text, file);
        // This pointer doesn't own the draft: its deleter just signals. It goes along with the
        // contents, so wasLetGo is signalled when the last holder of them has let go.
        return {m_name, {{Url::fromFilePath(file, false)}},
            std::shared_ptr<const void>(this, [this](const void *) { wasLetGo.signal(); })};
    }
    // Lets a test change something in the middle of a run, between two drafts.
    void willSend(const QString &) override {
        if (onTheWay)
            onTheWay();
    }
    void didSend(bool hasArrived, const Error &) override { arrivals << hasArrived; }

    std::function<void()> onTheWay;
    Semaphore wasLetGo;
    inline static QByteArray text;
    // One list for all drafts, in the order in which they are told. A test that sends more than
    // once has to clear it in between.
    inline static QList<bool> arrivals;

private:
    QString m_name;
};

/// A note service in memory.
class Notes : public KTNSFileManager, public NoteStore {
public:
    // Paths stay as they are instead of being turned into ids, so the tests can compare them as
    // plain text.
    Url URLFindingGuidsInURL(const Url &url, Error *) override { return url; }
    QString guidForCreatingDirectoryAtURL(const Url &url, Error *) override {
        return "guid-of-" + url.lastPathComponent();
    }
    QString guidForCreatingFileAtURL(const Url &url, const MappedFile &contents, Error *error,
        const KTNSProgress::Pointer &progress) override {
        // Noted before it's decided whether the call fails, so refused notes are in the list as
        // well.
        notes << url.path() + ' ' + QString::fromUtf8(contents.toByteArray());
        // Each failure is used up by one call. With one in the list the first attempt fails and
        // the next succeeds, which is what trying again needs.
        const Error reason = failures.isEmpty() ? Error() : failures.takeFirst();
        progress->setProgressFinishedWithError(reason);
        // The id "note" becomes the folder of the note's files, as in /~/note/A_B.m4a. A null
        // string stands for failure, with the reason in error.
        return reason && !fail(error, reason) ? QString() : "note";
    }
    QStringList notes, parts;
    /// While somebody can't look at what is there.
    Error lookError;
    // Reasons for the next notes to fail, first one first. Once the list is empty, notes succeed.
    QList<Error> failures;

protected:
    Url doCreateFileFromURL(
        const Url &url, const Url &, const QVariantMap &, Error *, const Progress &) override {
        // Keeps the path and copies nothing. The order of parts is the order in which the files
        // were brought.
        parts << url.path();
        return url;
    }
    // Answers false in both cases: without an error, nothing is there; with one, nobody knows. The
    // caller has to look at the error to tell them apart.
    bool doFileExists(const Url &, Error *error, const Progress &) override {
        return lookError && fail(error, lookError);
    }
    std::optional<QStringList> doContentsOfDirectory(
        const Url &url, Error *error, AttributesList *attributes, const Progress &progress) override {
        if (!lookError)
            return KTNSFileManager::doContentsOfDirectory(url, error, attributes, progress);
        // No list at all, as opposed to an empty one, says that the folder couldn't be read.
        fail(error, lookError);
        return {};
    }
};

// Takes the identifier of a real note service, so that accounts made with it end up at the notes
// in memory.
class NoteType : public KTACAccountType {
public:
    QString identifier() const override { return KTACAccountTypeIdentifierEvernote; }
    QString schemeForAccount(const Account &) const override { return "evernote"; }
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &) const override { return notes; }
    bool validateAccount(const Account &, const KTNSProgress::Pointer &progress) const override {
        progress->setProgressFinishedWithError();
        // Logins are accepted here without a look. A refused one is played by putting an error
        // into Notes::failures.
        return true;
    }
    // Handed out to every account of this type, so a test sees what was sent whichever copy of the
    // account was used.
    const std::shared_ptr<Notes> notes = make<Notes>();
};

class SendFilesTest : public InterfaceTest {
protected:
    // Alerts are presented on the screen, which has to be in the window before anything is sent.
    // The order of the memos is cleared because it outlives a test.
    SendFilesTest() {
        registerQuillar();
        registerPasswordEncryption();
        Memo::order.clear();
        window->setRootViewController(screen);
        settle();
    }
    // The password is part of an address and thus percent-encoded: "a%20b" is the "a b" that the
    // server accepts. With "old" the login is refused.
    KTACAccount::Pointer account(const QString &password = "a%20b") const {
        return KTACAccount::accountForServiceURL(
            Url::fromString("http://ann:" + password + '@' + server.store + "/"));
    }
    // True once every progress has stopped, whether it was completed, failed or was cancelled;
    // false when time runs out. An empty list is true at once, so tests have to check the outcome
    // apart from this.
    static bool wait(const Selector::Progresses &progresses) {
        return MainLoop::shared().runUntil(
            [&] {
                return std::all_of(progresses.begin(), progresses.end(),
                    [](const auto &progress) { return progress->isStopped(); });
            },
            60);
    }
    std::shared_ptr<AlertController> alert() const {
        std::shared_ptr<AlertController> shown;
        MainLoop::shared().runUntil(
            [&] {
                // An alert may come some turns after the progresses have stopped, so the screen is
                // settled anew before each look. Anything else that is presented gives null here,
                // and so does running out of time.
                settle();
                return bool(
                    shown = std::dynamic_pointer_cast<AlertController>(screen->presentedViewController()));
            },
            60);
        return shown;
    }
    /// Which the user opens when asked.
    std::shared_ptr<KTUIAccountEditorViewController> editorOfRefusedAccount() const {
        const auto question = alert();
        if (!question)
            return nullptr;
        // The first action of this question leads to the editor.
        question->choose(question->actions().first());
        settle();
        // The editor comes inside a navigation controller. Whatever else is presented, or nothing
        // at all, gives null, so callers assert the result.
        const auto sheet = std::dynamic_pointer_cast<NavigationController>(screen->presentedViewController());
        return sheet ? std::dynamic_pointer_cast<KTUIAccountEditorViewController>(sheet->topViewController())
                     : nullptr;
    }
    // A missing file and an empty one both give nothing. Where that matters, the tests ask
    // QFile::exists.
    QByteArray arrived(const QString &name) const {
        QFile file(server.storeFolder() + '/' + name);
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    }

    const WebDavServer server;
    const std::shared_ptr<ViewController> screen = make<ViewController>();
};
} // namespace

TEST_F(SendFilesTest, WritesDestinationsAsTextAndReadsThem) {
    // The values hold characters that mean something in an address: a blank, a percent sign, &, ?,
    // =, + and / as well as a letter outside ASCII. An escape that is missing on either side would
    // change them.
    const SendDestination table[] = {{true, "a@b.c, d@e.f", "$t & more?", {}, 0},
        {false, "id/with space%", {}, {}, 0}, {false, "id", {}, "p+ä/=&", SendEncryptionAES256},
        {true, "a@b.c", {}, "secret", SendEncryptionTraditional}};
    for (const SendDestination &destination : table) {
        const QString text = Selector::sendURLString(destination);
        const SendDestination read = Selector::destinationFromSendURLString(text);
        EXPECT_EQ(read.isEmail, destination.isEmail);
        EXPECT_EQ(read.addresses, destination.addresses);
        EXPECT_EQ(read.subject, destination.subject);
        // What was read holds the password encrypted, so it's decrypted before it's compared.
        EXPECT_EQ(Selector::decryptedPassword(read), destination.password);
        // Writing what was read has to give the very same text, or a stored destination would
        // change each time it's saved.
        EXPECT_EQ(Selector::sendURLString(read), text);
        EXPECT_EQ(read.encryptionType, destination.encryptionType);
        // The text must not show the password. Two of the four have none, and an empty string is
        // contained in every text, hence the look at its length.
        EXPECT_FALSE(destination.password.size() > 3 && text.contains(destination.password));
    }
    // A destination without any values has no text at all, while a text that is no such address is
    // taken whole as the addresses.
    EXPECT_TRUE(Selector::sendURLString({}).isNull());
    EXPECT_EQ(Selector::destinationFromSendURLString("My server").addresses, "My server");

    // Nothing goes out without the protection that was chosen.
    const auto refused = Selector::send({.account = account(),
                                            .destination = Selector::destinationFromSendURLString(
                                                "uploadto:id?password=damaged&encryption=2"),
                                            .items = {make<Memo>("Talk", "1")}},
        screen);
    // The password can't be decrypted though encryption is asked for. There is still one progress,
    // which stops without being complete, and the server's folder stays empty.
    ASSERT_EQ(refused.size(), 1);
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return refused[0]->isStopped(); }, 60));
    EXPECT_FALSE(refused[0]->isComplete());
    EXPECT_TRUE(QDir(server.storeFolder()).isEmpty());
    Error error;
    // No account goes by this name, so nothing starts: the list is empty and the reason comes in
    // the error, not in a progress.
    Defaults::standard().set("DefaultSendServer", "gone");
    EXPECT_TRUE(Selector::sendToDefaultServer({}, {make<Memo>("Talk", "1")}, screen, &error).isEmpty());
    EXPECT_TRUE(error);
    Defaults::standard().remove("DefaultSendServer");
}

TEST_F(SendFilesTest, SendsInOrderAndTellsOnceWhatFailed) {
    // Both names are taken by files with other contents. "talk" differs from the first memo's
    // "Talk" in case alone and "talk 2" is foreign, so the third becomes "talk 3".
    files().writeFile("other", server.storeFolder() + "/Unfetchable.m4a");
    files().writeFile("other", server.storeFolder() + "/talk 2.m4a");
    QList<std::shared_ptr<Memo>> memos{
        make<Memo>("Talk", "one"), make<Memo>("Unfetchable", "seven"), make<Memo>("talk", "three")};
    Announcements heard;
    const auto progresses =
        Selector::send({.account = account(), .items = {memos.begin(), memos.end()}}, screen);
    ASSERT_EQ(progresses.size(), 3);
    ASSERT_TRUE(wait(progresses));
    // On a busy machine, what was made ready long before its turn is asked for again.
    Memo::order.removeDuplicates();
    // The failure in the middle doesn't keep the third from its turn.
    EXPECT_EQ(Memo::order, QStringList({"Talk", "Unfetchable", "talk"}));
    EXPECT_TRUE(progresses[0]->isComplete());
    EXPECT_FALSE(progresses[1]->isComplete());
    EXPECT_TRUE(progresses[2]->isComplete());
    EXPECT_EQ(memos[0]->results, QList{true});
    EXPECT_EQ(memos[1]->results, QList{false});
    EXPECT_EQ(memos[2]->results, QList{true});
    EXPECT_EQ(arrived("Talk.m4a"), "one");
    EXPECT_EQ(arrived("Talk_.vtt"), "text of one");
    // What lay there under the name of the memo that failed is left as it was.
    EXPECT_EQ(arrived("Unfetchable.m4a"), "other");
    EXPECT_EQ(arrived("talk 2.m4a"), "other");
    // Both files of a memo share one number. The sound can't be "talk 2", so its text isn't
    // either, though that name was free.
    EXPECT_FALSE(QFile::exists(server.storeFolder() + "/talk 2_.vtt"));
    EXPECT_EQ(arrived("talk 3.m4a"), "three");
    EXPECT_EQ(arrived("talk 3_.vtt"), "text of three");
    const auto told = alert();
    ASSERT_TRUE(told);
    EXPECT_TRUE(told->message().startsWith("Unfetchable could not be sent."))
        << told->message().toStdString();
    told->choose(told->actions().first());
    // Whatever the run still had to say has been said after this. No second alert may follow the
    // one that was closed.
    Selector::sendQueue()->drain();
    settle();
    EXPECT_FALSE(screen->presentedViewController());
    EXPECT_EQ(heard.take(), QStringList{"2 of 3 were sent"});

    // What an earlier run has brought there isn't refused.
    const auto again = make<Memo>("Talk", "one");
    // Same title and same sound as the file that is there already, so it counts as sent and gets
    // no new number.
    const auto second = Selector::send({.account = account(), .items = {again}}, screen);
    ASSERT_TRUE(wait(second));
    EXPECT_TRUE(second[0]->isComplete());
    EXPECT_EQ(again->results, QList{true});
    // What is said comes last.
    Selector::sendQueue()->drain();
    settle();
    EXPECT_EQ(heard.take(), QStringList{"“Talk” was sent"});
}

TEST_F(SendFilesTest, TriesNothingElseWhereItWouldBeInVain) {
    // Returns without reading or answering, so the connection ends before there is any reply.
    const auto hangUp = [](ServerConnection &) {};
    // Goes on refusing as long as requests come, so a second login on the same connection fails
    // like the first.
    const auto refuse = [](ServerConnection &client) {
        while (!client.readHead().isEmpty())
            client.write("HTTP/1.1 401 Unauthorized\r\nWWW-Authenticate: Basic realm=\"memos\"\r\n"
                         "Content-Length: 0\r\n\r\n");
    };
    // Lists the root as an empty folder and answers nothing else. The server seems to be there,
    // and just the files fail.
    const auto hangUpOnFiles = [](ServerConnection &client) {
        const QByteArray answer = "<multistatus xmlns=\"DAV:\"/>";
        if (client.readHead().startsWith("PROPFIND / "))
            client.write("HTTP/1.1 207 Multi-Status\r\nContent-Length: " + QByteArray::number(answer.size()) +
                         "\r\n\r\n" + answer);
    };
    // tried is how many memos are asked for their contents. When the server is away or refuses the
    // login, the other two would fail as well, so one is enough; when just a file fails, the next
    // may still succeed.
    const struct {
        ScriptedServer::Script script;
        int tried;
    } cases[] = {{hangUp, 1}, {refuse, 1}, {hangUpOnFiles, 3}};
    for (const auto &[script, tried] : cases) {
        const ScriptedServer silent(script);
        const auto away = KTACAccount::accountForServiceURL(
            Url::fromString(QString(silent.address).replace("//", "//ann:b@") + '/'));
        Memo::order.clear();
        const QList<std::shared_ptr<Memo>> memos{
            make<Memo>("One", "1"), make<Memo>("Two", "2"), make<Memo>("Three", "3")};
        const QList<SendItem::Pointer> items{memos.begin(), memos.end()};
        // The first two cases have no screen and leave no alert behind. The third has one, and its
        // alert is closed after the loop.
        ASSERT_TRUE(wait(Selector::send({.account = away, .items = items}, tried == 1 ? nullptr : screen)));
        EXPECT_EQ(Memo::order.size(), tried);
        // Those that were never asked for their contents are told of the failure too, and once.
        for (const auto &memo : memos)
            EXPECT_EQ(memo->results, QList{false});
    }
    settle();
    const auto told = alert();
    ASSERT_TRUE(told);
    told->choose(told->actions().first());
    settle();

    const ScriptedServer away(hangUp);
    const auto account = KTACAccount::accountForServiceURL(Url::fromString(away.address + '/'));
    const QList<SendItem::Pointer> items{make<Memo>("One", "1"), make<Memo>("Two", "2")};
    const SendDestination archive{.password = "p", .encryptionType = SendEncryptionAES256};
    // Sent one by one or packed into one archive, the user reads the same: a single alert that
    // names both memos.
    for (const SendDestination &destination : {SendDestination(), archive}) {
        ASSERT_TRUE(
            wait(Selector::send({.account = account, .destination = destination, .items = items}, screen)));
        const auto all = alert();
        ASSERT_TRUE(all);
        EXPECT_TRUE(all->message().startsWith("One, Two could not be sent.")) << all->message().toStdString();
        all->choose(all->actions().first());
        settle();
        EXPECT_FALSE(screen->presentedViewController());
    }

    // What is tried again by itself isn't told of each time.
    const auto sendKnown = [&] {
        // Being cut off makes its retry() Untold, so the same failure as above shows nothing.
        const auto known = make<Memo>("One", "1");
        known->wasCutOff = true;
        return Selector::send({.account = account, .items = {known}}, screen);
    };
    const auto progresses = sendKnown();
    ASSERT_TRUE(wait(progresses));
    settle();
    EXPECT_FALSE(screen->presentedViewController());
}

TEST_F(SendFilesTest, TellsOnceThatAServerIsAwayAndNotDuringARecording) {
    const auto away = KTACAccount::accountForServiceURL(Url::fromString(u"http://127.0.0.1:1/"_s));
    /// What the user is told then.
    const auto send = [&](const QStringList &names, SendItem::Retry retry, const auto &to) {
        // Sends one memo for each name and gives back the names from the alert: "3, 4 could not be
        // sent." becomes "3, 4". Without an alert it's empty. The alert is closed, so the next
        // call starts from a bare screen.
        QList<SendItem::Pointer> items;
        for (const QString &name : names) {
            items << make<Memo>(name, "sound of " + name.toUtf8());
            std::static_pointer_cast<Memo>(items.last())->comesAgain = retry;
        }
        EXPECT_TRUE(wait(Selector::send({.account = to, .items = items}, screen)));
        Selector::sendQueue()->drain();
        settle();
        const auto told = std::dynamic_pointer_cast<AlertController>(screen->presentedViewController());
        const QString message = told ? told->message() : QString();
        if (told)
            told->choose(told->actions().first());
        settle();
        return message.section(u" could"_s, 0, 0);
    };
    using Retry = SendItem::Retry;
    // Alerts wait for as long as this object lives, as they do while something is recorded.
    auto recording = LateAlerts::holdBack();
    EXPECT_EQ(send({"1"}, Retry::ToldOnce, away), "");
    EXPECT_EQ(send({"2"}, Retry::ToldOnce, away), "");
    recording = nullptr;
    settle();
    // The two names that were held back are told along with the new ones, in one alert and in the
    // order in which they failed.
    EXPECT_EQ(send({"3", "4"}, Retry::ToldOnce, away), "1, 2, 3, 4");
    EXPECT_EQ(send({"5"}, Retry::ToldOnce, away), "");
    EXPECT_EQ(send({"6"}, Retry::Told, away), "6") << "its user has asked for it";
    // A success ends the silence about the server that was away: "8" is told again although "5"
    // wasn't.
    EXPECT_EQ(send({"7"}, Retry::ToldOnce, account()), "");
    EXPECT_EQ(send({"8"}, Retry::ToldOnce, away), "8") << "the server has been there meanwhile";
}

// The third is made ready while the second is sent.
TEST_F(SendFilesTest, SendsWhatHasChangedBeforeItsTurn) {
    const QList<std::shared_ptr<Draft>> drafts{make<Draft>("1"), make<Draft>("2"), make<Draft>("3")};
    const SendRequest request{.account = account(), .items = {drafts.begin(), drafts.end()}};
    Draft::text = "old";
    // Runs while the second draft is sent. By then the third may have been made ready with "old";
    // once it has let go of that, the text changes. It can arrive as "new" just if its contents
    // are asked for again.
    drafts[1]->onTheWay = [&] {
        // On a busy machine it may not be made ready ahead.
        drafts[2]->wasLetGo.wait(3);
        Draft::text = "new";
    };
    ASSERT_TRUE(wait(Selector::sendToServer(request, nullptr)));
    EXPECT_EQ(arrived("2"), "old");
    EXPECT_EQ(arrived("3"), "new");

    Draft::arrivals.clear();
    // The server knows no user from here on. The first draft has arrived by then; the second and
    // the third are refused, and the third carries the login error itself.
    drafts[1]->onTheWay = [&] { files().writeFile("", server.storeFolder() + "/../digest.users"); };
    const auto progresses = Selector::sendToServer(request, nullptr);
    ASSERT_TRUE(wait(progresses));
    EXPECT_EQ(Draft::arrivals, QList({true, false, false}));
    EXPECT_TRUE(progresses[2]->error().is(UrlErrorDomain, UrlError::UserAuthenticationRequired));
}

TEST_F(SendFilesTest, LeavesOutWhatIsCancelled) {
    // Thirty million bytes take long enough to be stopped on their way.
    const QList<std::shared_ptr<Memo>> memos{
        make<Memo>("One", QByteArray(30'000'000, 's')), make<Memo>("Two", "2"), make<Memo>("Three", "3")};
    const auto progresses =
        Selector::send({.account = account(), .items = {memos.begin(), memos.end()}}, screen);
    // Cancelled before its turn, while the first is cancelled after part of it has gone. Both are
    // told false, the third still arrives, and no alert comes, as the user wanted it so.
    progresses[1]->cancel();
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return progresses[0]->currentProgress() > 1e6; }, 60));
    progresses[0]->cancel();
    ASSERT_TRUE(wait(progresses));
    EXPECT_EQ(memos[0]->results, QList{false});
    EXPECT_EQ(memos[1]->results, QList{false});
    EXPECT_EQ(memos[2]->results, QList{true});
    EXPECT_FALSE(QFile::exists(server.storeFolder() + "/Two.m4a"));
    EXPECT_EQ(arrived("Three.m4a"), "3");
    settle();
    EXPECT_FALSE(screen->presentedViewController());
}

TEST_F(SendFilesTest, PacksAnArchiveThatOthersOpen) {
    QList<SendItem::Pointer> memos;
    // Fifty memos with one title, so the names in the archive have to be numbered. The sounds
    // count from 0: "Talk 50.m4a" holds "49".
    for (int i = 0; i < 50; ++i)
        memos << make<Memo>("Talk", QByteArray::number(i));
    const QString password = "a b@/#%ä";
    Announcements heard;
    const auto progresses =
        Selector::send({.account = account(),
                           .destination = {.password = password, .encryptionType = SendEncryptionAES256},
                           .items = memos},
            screen);
    ASSERT_TRUE(wait(progresses));
    EXPECT_TRUE(progresses.first()->isComplete())
        << progresses.first()->error().localizedDescription().toStdString();
    for (const auto &memo : memos)
        EXPECT_EQ(std::static_pointer_cast<Memo>(memo)->results, QList{true});
    Selector::sendQueue()->drain();
    settle();
    // Eight titles are named and the rest is counted: 50 - 8 = 42. The two characters cut off are
    // the comma and blank after the eighth.
    EXPECT_EQ(
        heard.take(), QStringList{"“" + QString("Talk, ").repeated(8).chopped(2) + " and 42 more” was sent"});
    QTemporaryDir unpacked;
    QProcess sevenZip;
    // The arguments go to the program as a list and through no shell, so the blank and the signs
    // in the password need no quotes.
    sevenZip.start("7z", {"x", "-p" + password, "-o" + unpacked.path(), server.storeFolder() + "/Talk.zip"});
    ASSERT_TRUE(sevenZip.waitForFinished());
    EXPECT_EQ(sevenZip.exitCode(), 0) << sevenZip.readAll().toStdString();
    // Two files for each of the 50 memos.
    EXPECT_EQ(QDir(unpacked.path()).entryList(QDir::Files).size(), 100);
    QFile last(unpacked.filePath("Talk 50.m4a"));
    ASSERT_TRUE(last.open(QFile::ReadOnly));
    EXPECT_EQ(last.readAll(), "49");
}

TEST_F(SendFilesTest, LetsTheUserCorrectTheAccountForTheRestOfTheRun) {
    const auto refused = account("old");
    refused->setTitle("Server");
    bool isStored = false;
    // Saving ends later than this call. The account has to be in the store before it's sent to, as
    // the corrected password is looked up there in the end.
    KTACAccountStore::sharedStore()->saveAccount(
        refused, [&](bool isDone, const Error &) { isStored = isDone; });
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return isStored; }, 60));
    const QList<std::shared_ptr<Memo>> memos{make<Memo>("One", "1"), make<Memo>("Two", "2")};
    auto progresses = Selector::send({.account = refused, .items = {memos.begin(), memos.end()}}, screen);
    // Who dictates one memo after the other is asked once.
    progresses += Selector::send({.account = refused->copy(), .items = {make<Memo>("Three", "3")}}, screen);
    const auto editor = editorOfRefusedAccount();
    ASSERT_TRUE(editor);
    for (auto *widget : editor->view()->findChildren<QWidget *>())
        if (auto *field = dynamic_cast<TextField *>(widget); field && field->accessibleName() == "Password") {
            // What is typed replaces the old password instead of being added to it.
            field->selectAll();
            QTest::keyClicks(field, "a b");
        }
    editor->doneEditing();
    ASSERT_TRUE(wait(progresses));
    for (const auto &progress : progresses)
        EXPECT_TRUE(progress->isComplete()) << progress->error().localizedDescription().toStdString();
    EXPECT_EQ(arrived("One.m4a"), "1");
    EXPECT_EQ(arrived("Two.m4a"), "2");
    EXPECT_EQ(arrived("Three.m4a"), "3");
    // The refused attempt isn't told to the memo. It hears just of the one that succeeded.
    EXPECT_EQ(memos[0]->results, QList{true});
    EXPECT_EQ(
        KTACAccountStore::sharedStore()->accountWithIdentifier(refused->identifier())->credential()->password,
        "a b");
    settle();
    EXPECT_FALSE(screen->presentedViewController());

    // Who has gone back to the former account doesn't mean the other one.
    isStored = false;
    // Puts the old password back into the store. The login that was corrected for the earlier runs
    // must not be used for this account silently, so the question has to come again.
    KTACAccountStore::sharedStore()->updateAccount(
        refused->copy(), [&](bool isDone, const Error &) { isStored = isDone; });
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return isStored; }, 60));
    progresses = Selector::send({.account = refused->copy(), .items = {make<Memo>("Four", "4")}}, screen);
    const auto question = alert();
    ASSERT_TRUE(question);
    // Taking the last action instead of the first one, which opens the editor, gives the run up,
    // and the memo doesn't arrive.
    question->choose(question->actions().last());
    settle();
    ASSERT_TRUE(wait(progresses));
    EXPECT_EQ(arrived("Four.m4a"), "");
}

TEST_F(SendFilesTest, MakesTheFolderOfAnAccountThatWasAddedWhileItsServerWasOffAndSaysLaterWhenItsGone) {
    const auto accounts = KTACAccountStore::sharedStore();
    // The second one finds the folder, though a blank was pasted with its name.
    QStringList identifiers;
    for (const auto &[title, folder] : {std::pair("NAS", "/new/memos/"), std::pair("Other", "/new/memos ")}) {
        const auto added = account();
        added->setTitle(title);
        added->nameFolder(folder);
        accounts->saveAccount(added);
        identifiers << added->identifier();
    }
    // Looks the account up anew each time, as sending changes the stored one: it's no longer
    // unchecked once its folder was found or made.
    const auto stored = [&](const QString &identifier) {
        return accounts->accountWithIdentifier(identifier);
    };
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return bool(stored(identifiers.last())); }, 60));
    // Gives the text of the error, which is empty if all went well. The memo is named after the
    // account, so the two accounts don't bring the same file.
    const auto send = [&](const QString &to) {
        const auto progresses = Selector::send(
            {.account = stored(to), .items = {make<Memo>(stored(to)->title(), "one")}}, nullptr);
        EXPECT_TRUE(wait(progresses));
        return progresses[0]->error().localizedDescription();
    };
    for (const QString &to : std::as_const(identifiers)) {
        EXPECT_EQ(send(to), "");
        // The store learns of the checked folder a little after the sending has ended, so this is
        // waited for.
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return !stored(to)->isFolderUnchecked(); }, 60));
        EXPECT_EQ(send(to), "");
    }
    EXPECT_EQ(arrived("new/memos/NAS.m4a"), "one");

    // Both accounts have had their folder checked by now. A folder that is missing later isn't
    // made again but told as gone, with its path and the account's title.
    EXPECT_TRUE(QDir(server.storeFolder() + "/new").removeRecursively());
    for (const QString &to : std::as_const(identifiers))
        EXPECT_EQ(send(to),
            format(localizedText("Account-FolderGone"), stored(to)->displayedPath(), stored(to)->title()));
}

TEST_F(SendFilesTest, MakesTheFolderThatItsUserHasNamedMeanwhile) {
    const auto accounts = KTACAccountStore::sharedStore();
    const auto added = account();
    added->nameFolder("/wrong");
    // A copy keeps the identifier, so updating the store with it replaces the account that the run
    // has started with.
    const auto corrected = added->copy();
    corrected->nameFolder("/right");
    bool isStored = false;
    accounts->saveAccount(added, [&](bool isDone, const Error &) { isStored = isDone; });
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return isStored; }, 60));
    Draft::text = "words";
    const auto draft = make<Draft>("Talk");
    draft->onTheWay = [&] {
        // The callback uses this local semaphore, so the hook mustn't return before it was
        // signalled. That also makes sure that the new folder is stored before the draft goes on.
        Semaphore end;
        accounts->updateAccount(corrected, [&](bool, const Error &) { end.signal(); });
        end.wait();
    };
    ASSERT_TRUE(wait(Selector::send({.account = added, .items = {draft}}, nullptr)));
    EXPECT_EQ(arrived("right/Talk"), "words");
    EXPECT_FALSE(QFile::exists(server.storeFolder() + "/wrong"));
    Selector::sendQueue()->drain();
    // The end of the run must not write its own, older account over the corrected one. The store
    // is read again after the queue is empty, and the folder is still "/right".
    isStored = false;
    accounts->loadCredentials([&](bool, const Error &) { isStored = true; });
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return isStored; }, 60));
    EXPECT_EQ(accounts->accountWithIdentifier(added->identifier())->displayedPath(), "/right");
}

TEST_F(SendFilesTest, AsksOnceWhetherWhatHasWaitedForItsServerMayGoWithoutTls) {
    const auto added = account();
    // The server speaks plain HTTP, so an account that counts on TLS can't reach it without
    // asking.
    added->assumeSecureConnection();
    const auto send = [&] {
        const auto waiting = make<Memo>("Talk", "one");
        // Failures of such a memo are untold, yet this question is asked, as nothing could be sent
        // without an answer.
        waiting->wasCutOff = true;
        return Selector::send({.account = added, .items = {waiting}}, screen);
    };
    const auto first = send();
    // The server isn't waited for on a clock that runs ahead.
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return bool(screen->presentedViewController()); }, 60));
    const auto question = alert();
    ASSERT_TRUE(question);
    EXPECT_EQ(question->message(), localizedText("Account-NoEncryption"));
    question->choose(question->actions().last());
    settle();
    ASSERT_TRUE(wait(first));
    settle();
    // The refusal is remembered: the same account is sent to again without a question, and still
    // nothing arrives.
    ASSERT_TRUE(wait(send()));
    settle();
    EXPECT_FALSE(screen->presentedViewController());
    EXPECT_EQ(arrived("Talk.m4a"), "");

    // It may speak TLS later: what answered without was a hotel's network, say.
    std::atomic<int> questions = 0;
    const ScriptedServer hotel([&](ServerConnection &client) {
        ++questions;
        client.read(1);
        client.write("HTTP/1.1 400 No\r\nContent-Length: 0\r\nConnection: close\r\n\r\n");
        client.finish();
    });
    added->setServerAddress(hotel.address.mid(7));
    const auto second = send();
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return bool(screen->presentedViewController()); }, 60));
    alert()->choose(alert()->actions().last());
    settle();
    ASSERT_TRUE(wait(second));
    settle();
    const int before = questions;
    ASSERT_TRUE(wait(send()));
    // Having refused here doesn't stop the trying: the server is asked again, in case it speaks
    // TLS by now.
    EXPECT_GT(questions, before);
}

TEST_F(SendFilesTest, HasFilesOnAStickWhenTheyCountAsSent) {
    /// Knows what was brought to it.
    struct Disk : FileWrites {
        Disk() { replace(this); }
        ~Disk() override { withdraw(); }
        int sync(int file) override {
            // The inode stays the same when a file is renamed. A file that was synced under a
            // passing name is thus still found under its final one.
            struct stat status;
            ::fstat(file, &status);
            const std::lock_guard lock(mutex);
            synced.insert(status.st_ino);
            return FileWrites::sync(file);
        }
        std::mutex mutex;
        QSet<ino_t> synced;
    };
    // Another file system than that of the memos.
    const QTemporaryDir stick(u"/dev/shm/sonvera-test-XXXXXX"_s);
    const auto account = KTACAccount::accountWithAccountTypeIdentifier(u"Files"_s);
    ASSERT_TRUE(make<KTACAccountLinkerSecurityScopedURL>(account)->linkToFolder(
        Url::fromFilePath(stick.path(), true)));
    const auto send = [&](const QByteArray &sound) {
        const auto progresses =
            Selector::send({.account = account, .items = {make<Memo>("Talk", sound)}}, nullptr);
        EXPECT_TRUE(wait(progresses));
        return progresses.first();
    };
    {
        Disk disk;
        EXPECT_TRUE(send("sound")->isComplete());
        // The empty name is the folder itself. It has to be synced as well, or the names of the
        // new files could be lost though their contents were written.
        for (const QString name : {"", "Talk.m4a", "Talk_.vtt"}) {
            struct stat status;
            ASSERT_EQ(::stat(qPrintable(stick.filePath(name)), &status), 0) << qPrintable(name);
            EXPECT_TRUE(disk.synced.contains(status.st_ino)) << qPrintable(name);
        }
    }
    const SmallDisk disk(stick.path(), 100);
    // The sound has 100 bytes and its text 108, which the small disk doesn't take. This has to be
    // told as a full folder and still count as something that may pass.
    const Error full = send(QByteArray(100, 's'))->error();
    EXPECT_EQ(accountErrorText(full), localizedText("Account-FolderFull"));
    EXPECT_TRUE(isBusyAccountServer(full)) << "it's tried again later";
}

TEST_F(SendFilesTest, TriesNoNamesForEver) {
    std::atomic<int> requests = 0;
    // A page for each path that begins so, and no WebDAV.
    const auto sendTo = [&](const QByteArray &known) {
        requests = 0;
        const ScriptedServer pages([&](ServerConnection &client) {
            const QByteArray head = client.readHead();
            // Anything but reading is answered with 405, as a plain web server does. Reading finds
            // a page where the path begins with the known text, and 404 elsewhere.
            const bool isReading = head.startsWith("GET ") || head.startsWith("HEAD ");
            const bool isThere = head.split(' ').value(1).startsWith(known);
            client.write(QByteArray("HTTP/1.1 ") +
                         (!isReading   ? "405"
                             : isThere ? "200"
                                       : "404") +
                         " \r\nConnection: close\r\nContent-Length: " + (isReading && isThere ? "4" : "0") +
                         "\r\n\r\n" + (isThere && head.startsWith("GET ") ? "page" : ""));
            client.finish();
            ++requests;
        });
        const auto account = KTACAccount::accountForServiceURL(Url::fromString(pages.address + '/'));
        const auto progresses =
            Selector::send({.account = account, .items = {make<Memo>("Talk", "1")}}, nullptr);
        // Ends when the run gives up by itself or after more than 200 requests. In the second case
        // it's the cancelling below that stops it, so the error tells which it was.
        MainLoop::shared().runUntil([&] { return requests > 200 || progresses[0]->isStopped(); }, 60);
        progresses[0]->cancel();
        EXPECT_TRUE(wait(progresses));
        return progresses[0]->error();
    };
    // Here every name seems to be taken, even one that can't be, so the run has to see that this
    // is no WebDAV and stop early.
    EXPECT_EQ(sendTo("/").localizedDescription(), localizedText("Account-NoWebDav"));
    EXPECT_LT(requests, 200);
    // Here just the names that begin with the title are taken. That could be true, so the search
    // for a free number goes on until it's cancelled.
    EXPECT_TRUE(sendTo("/Talk").isCancelled()) << "these might all be there";
    EXPECT_GT(requests, 200);
}

TEST_F(SendFilesTest, MakesANoteThatShowsTheFiles) {
    const auto type = make<NoteType>();
    KTACAccountType::registerAccountType(type);
    const auto notes = type->notes;
    const auto service = KTACAccount::accountWithAccountTypeIdentifier(KTACAccountTypeIdentifierEvernote);
    const auto send = [&] {
        const auto memo = make<Memo>("A&B", "sound");
        const auto progresses = Selector::send({.account = service, .items = {memo}, .body = ""}, nullptr);
        // With a body, one memo gives two progresses. The last one tells whether the whole is
        // complete.
        EXPECT_EQ(progresses.size(), 2);
        EXPECT_TRUE(wait(progresses));
        return progresses.last()->isComplete() && memo->results == QList{true};
    };
    EXPECT_TRUE(send());
    // The note refers to its files by the MD5 of their contents, the sound first, though
    // contents() names the text first. The memo's own description follows, with its & escaped.
    const QString html =
        QString("<en-media hash=\"%1\" type=\"audio/mpeg\"/><br/>"
                "<en-media hash=\"%2\" type=\"application/octet-stream\"/><br/><p>A&amp;B</p>")
            .arg(QString::fromLatin1(KT_md5Data("sound").toHex()),
                QString::fromLatin1(KT_md5Data("text of sound").toHex()));
    EXPECT_EQ(notes->notes, QStringList("/~/A&B " + html));
    // The note keeps its title "A&B", while in file names the & becomes "_". The text has its own
    // "_" after that: A_B_.vtt.
    EXPECT_EQ(notes->parts, QStringList({"/~/note/A_B_.vtt", "/~/note/A_B.m4a"}));

    service->setDisplayedPath("/Memos/");
    service->setRealPath("/Memos/");
    EXPECT_TRUE(send());
    EXPECT_EQ(notes->notes.last(), "/Memos/A&B " + html);
    notes->failures = {Error::cocoa(CocoaError::FileWriteUnknown)};
    notes->parts.clear();
    EXPECT_FALSE(send());
    // The note is made before its files are brought. If it fails, there is nothing to bring them
    // to.
    EXPECT_TRUE(notes->parts.isEmpty());

    // Nobody knows then whether the note has the files, nor what an earlier run has sent.
    notes->lookError = Error::url(UrlError::NetworkConnectionLost);
    EXPECT_FALSE(send());
    notes->parts.clear();
    const auto memo = make<Memo>("A", "sound");
    // A memo that was cut off may be there already. As long as nobody can look, it's told false
    // and brings nothing, since sending might make it twice.
    memo->wasCutOff = true;
    EXPECT_TRUE(wait(Selector::send({.account = service, .items = {memo}}, nullptr)));
    EXPECT_EQ(memo->results, QList{false});
    EXPECT_TRUE(notes->parts.isEmpty());
    notes->lookError = {};

    // Refuses one attempt. Closing the editor without a change is enough, as the next attempt
    // finds the list empty.
    notes->failures = {Error::url(UrlError::UserAuthenticationRequired)};
    const auto progresses =
        Selector::send({.account = service, .items = {make<Memo>("Again", "sound")}, .body = ""}, screen);
    const auto editor = editorOfRefusedAccount();
    ASSERT_TRUE(editor);
    editor->doneEditing();
    EXPECT_TRUE(wait(progresses));
    EXPECT_TRUE(progresses.last()->isComplete());
    EXPECT_EQ(notes->parts.size(), 2);
    settle();

    // What is tried again by itself neither uses a refused login nor asks for another, until that one works.
    notes->failures = {Error::url(UrlError::UserAuthenticationRequired)};
    // Without a screen nobody is asked, so the login stays known as refused for what follows.
    EXPECT_FALSE(send());
    const auto known = make<Memo>("Known", "sound");
    known->wasCutOff = true;
    const auto sendKnown = [&] {
        EXPECT_TRUE(wait(Selector::send({.account = service, .items = {known}, .body = ""}, screen)));
        settle();
        EXPECT_FALSE(screen->presentedViewController());
    };
    sendKnown();
    // A send that the user has asked for tries the refused login all the same. As it works, the
    // waiting memo may use it again, and its results go from false to true.
    EXPECT_TRUE(send());
    sendKnown();
    EXPECT_EQ(known->results, (QList{false, true}));
}
