/*
 * Opens the send screen on small sound files, sends them by choosing rows and examines the drafts
 * that a simulated mail program receives. The screen gets that program from the class registry, so
 * drafts and answer are static and the fixture resets them for each test. Sending goes through a
 * queue of the screen's own, and tests call work() before they look at the outcome. The remaining
 * tests cover which rows are offered, what is remembered from one screen to the next, and the
 * screen as an editor for the default destination.
 */
#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"

#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorWithTextFieldController.h"
#include "InHouseLibrary/Storage/Archives/KTNSFileManagerZip.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Optional/MailComposer.h"
#include "Platform/Settings/Defaults.h"
#include "Quillar/Quillar.h"
#include "Tests/Support/InterfaceTest.h"

namespace {
using Selector = KTUISendSelectorViewController;
using Type = Selector::Type;

struct Mail : Object, MailComposer {
    // Answers before it returns. An empty error means that the mail was sent, any other one that
    // it wasn't.
    void composeMail(const MailDraft &draft, Completion completion) override {
        drafts << draft;
        completion(answer);
    }
    // Shared by all instances, because the registry makes a new one for each request and the test
    // never holds it.
    static inline QList<MailDraft> drafts;
    static inline Error answer;
};

class SendScreenTest : public InterfaceTest, public KTUISendSelectorViewControllerDelegate {
protected:
    SendScreenTest() {
        Mail::drafts.clear();
        Mail::answer = {};
        ClassRegistry::shared().add("MailComposer", [] { return make<Mail>(); });
        // Removes what an earlier screen has saved, under keys such as
        // "KTUISendSelectorViewControllerSavedType". Otherwise one test's recipients would turn up
        // in the next.
        for (const char *key : {"EmailAddresses", "EmailTitles", "SavedType"})
            Defaults::standard().remove(QString("KTUISendSelectorViewController") + key);
        window->setRootViewController(ground);
        settle();
    }
    void TearDown() override {
        // The screen goes first, while the mail class and the base fixture's window are still
        // there.
        selector.reset();
        ClassRegistry::shared().remove("MailComposer");
        InterfaceTest::TearDown();
    }

    // Notes the flag at the moment the screen goes away. As long as it stays open, `wasSelected`
    // keeps its former value, which is empty at first.
    void sendSelectorWillDisappear(Selector *screen) override { wasSelected = screen->serverWasSelected(); }

    void open(const QStringList &names) {
        QList<Url> urls;
        // The files are called "sound 0.m4a", "sound 1.m4a" and so on, and each contains its own
        // display name. A test can thus tell which recording a copy came from, whatever the copy
        // is called.
        for (const QString &name : names) {
            urls << Url::fromFilePath(
                Containers::documents() + "/sound " + QString::number(urls.size()) + ".m4a", false);
            FileManager::defaultManager().writeFile(name.toUtf8(), urls.last().path());
        }
        selector = make<Selector>();
        selector->setCanBrowseBonjour(false);
        selector->setShowsEncryptionOption(true);
        selector->setItems(SendItem::itemsForFileURLs(urls, names));
        // The pointer keeps `ground` alive but points to the fixture, which is therefore never
        // deleted through it.
        selector->setSendSelectorDelegate(
            std::shared_ptr<KTUISendSelectorViewControllerDelegate>(ground, this));
        ground->present(make<NavigationController>(selector));
        settle();
    }
    void choose(const IndexPath &path) { selector->didSelectRow(selector->tableView(), path); }
    /// Until the work behind the screen has ended.
    void work() {
        // What the queue finishes may continue on the main loop and queue more, so a single round
        // could stop halfway.
        for (int i = 0; i < 3; ++i) {
            Selector::sendQueue()->drain();
            settle();
        }
    }
    template <typename T>
    std::shared_ptr<T> top() const {
        // Gives null when the top screen is of another kind, which also serves to show that no
        // alert is open.
        return std::dynamic_pointer_cast<T>(window->topViewController());
    }
    bool isOpen() const { return ground->presentedViewController() != nullptr; }

    const std::shared_ptr<ViewController> ground = make<ViewController>();
    std::shared_ptr<Selector> selector;
    std::optional<bool> wasSelected;
};
} // namespace

TEST_F(SendScreenTest, SubjectsTakeTheFirstName) {
    // Both placeholders get the title. The "$n" that comes in with the title isn't filled again,
    // or the text would grow without end.
    EXPECT_EQ(Selector::subjectFromFormat("$n, $t!", "A $n"), "A $n, A $n!");
    // From a list of names the first one counts, without its file extension.
    EXPECT_EQ(Selector::subjectFromFormat("$n", QStringList({"A.m4a", "B"})), "A");
    // The ".11" belongs to the name and isn't taken for an extension.
    EXPECT_EQ(Selector::subjectFromFormat("$n", QStringList({"Talk of 14.11"})), "Talk of 14.11");
    // Without a name there is nothing to fill in, so the placeholder stays.
    EXPECT_EQ(Selector::subjectFromFormat("$n", QStringList()), "$n");
}

TEST_F(SendScreenTest, MailsCopiesWithSafeNames) {
    // The names hold characters that don't belong in a path, and without those they differ in
    // little more than case, so their copies could collide.
    open({"A&B: 100 %?", "ab: 100 "});
    selector->setType(Type::Email);
    // The accent, the spaces around the list and the empty entry between the two commas must all
    // be gone from the draft's recipients.
    selector->setToString(" márta@example.org,, b@example.org ");
    selector->setMailBody("<b>A &amp; B</b><br/>0:12 first");
    EXPECT_EQ(selector->titleString(), "A&B: 100 %?");

    // The user closes the mail: the screen stays, and nobody says that something failed.
    Mail::answer = Error::cocoa(CocoaError::UserCancelled);
    // This row sends the mail. The same choice is made three times, with a different answer from
    // the mail program each time.
    choose({2, 0});
    work();
    ASSERT_EQ(Mail::drafts.size(), 1);
    EXPECT_TRUE(isOpen());
    EXPECT_FALSE(top<AlertController>());
    EXPECT_FALSE(selector->serverWasSelected());
    // A cancelled mail doesn't count as sent, so the same recording can be sent again below.
    EXPECT_FALSE(selector->progresses().first()->isComplete());

    Mail::answer = Error::cocoa(CocoaError::FeatureUnsupported);
    choose({2, 0});
    work();
    const auto alert = top<AlertController>();
    ASSERT_TRUE(alert);
    EXPECT_TRUE(alert->message().contains("Choose a mail program")) << alert->message().toStdString();
    alert->choose(alert->actions().first());
    settle();

    Mail::answer = {};
    choose({2, 0});
    work();
    EXPECT_FALSE(isOpen());
    EXPECT_EQ(wasSelected, true);
    const MailDraft &mail = Mail::drafts.last();
    EXPECT_EQ(mail.recipients, QStringList({"marta@example.org", "b@example.org"}));
    EXPECT_EQ(mail.subject, "A&B: 100 %?");
    // The body is given as HTML and mailed as plain text: the tags go, "&amp;" becomes "&" and the
    // break becomes a new line.
    EXPECT_EQ(mail.text, "A & B\n0:12 first");
    ASSERT_EQ(mail.attachedPaths.size(), 2);
    QSet<QString> names;
    for (const QString &path : mail.attachedPaths) {
        EXPECT_FALSE(path.contains(QRegularExpression("[&#%?]"))) << path.toStdString();
        // Compared in lower case, because on a file system that ignores case two such names would
        // be one file and one copy would replace the other.
        names << path.toLower();
    }
    EXPECT_EQ(names.size(), 2);
    // The second attachment still has the second recording's content, so renaming has mixed up
    // neither order nor content.
    EXPECT_EQ(FileManager::defaultManager().contentsOfFile(mail.attachedPaths[1]), "ab: 100 ");
}

TEST_F(SendScreenTest, MailsTheOthersWhenOneFileCantBeRead) {
    open({"Here", "Gone"});
    // Removed only after the screen has taken it as an item, so its absence comes to light while
    // sending.
    FileManager::defaultManager().removeItem(Containers::documents() + "/sound 1.m4a");
    choose({2, 0});
    work();
    ASSERT_EQ(Mail::drafts.size(), 1);
    // The readable file is mailed all the same. The alert then names the one left out, and the
    // screen closes once it has been answered.
    EXPECT_EQ(Mail::drafts.first().attachedPaths.size(), 1);
    const auto alert = top<AlertController>();
    ASSERT_TRUE(alert);
    EXPECT_TRUE(alert->message().startsWith("Gone")) << alert->message().toStdString();
    alert->choose(alert->actions().first());
    settle();
    EXPECT_FALSE(isOpen());

    open({"Gone, too"});
    FileManager::defaultManager().removeItem(Containers::documents() + "/sound 0.m4a");
    choose({2, 0});
    work();
    // With no file left there is nothing to mail, so the count stays at the one draft from before.
    EXPECT_EQ(Mail::drafts.size(), 1);
}

TEST_F(SendScreenTest, MailsManyFilesInOne) {
    registerQuillar();
    // All 17 have the same name, so the archive must also keep its entries from replacing one
    // another.
    open(QStringList(17, "Talk"));
    choose({2, 0});
    work();
    ASSERT_EQ(Mail::drafts.size(), 1);
    ASSERT_EQ(Mail::drafts.first().attachedPaths.size(), 1);
    const Url archive = Url::fromFilePath(Mail::drafts.first().attachedPaths.first(), false);
    EXPECT_EQ(archive.lastPathComponent(), "Talk.zip");
    const auto store = KTNSFileManagerZip::managerForArchiveAtURL(archive);
    // A listing that can't be read counts as empty, so the comparison fails instead of the test
    // crashing.
    EXPECT_EQ(store->contentsOfDirectoryAtURL(Url::fromString("zip:///")).value_or(QStringList()).size(), 17);
}

TEST_F(SendScreenTest, MailsAnArchiveWhereThereIsAPassword) {
    registerQuillar();
    open({"Talk", "Walk"});
    // Two files alone would go as two attachments, as in the tests above. The password is what
    // makes them one archive.
    selector->setEncryptionPassword("secret");
    choose({2, 0});
    work();
    ASSERT_EQ(Mail::drafts.size(), 1);
    ASSERT_EQ(Mail::drafts.first().attachedPaths.size(), 1);
    const auto store = KTNSFileManagerZip::managerForArchiveAtURL(
        Url::fromFilePath(Mail::drafts.first().attachedPaths.first(), false));
    EXPECT_EQ(store->firstEncryptionType(), KTNSFileManagerZipEncryptionTypeAES256);
    work();
    EXPECT_FALSE(isOpen());
    EXPECT_EQ(wasSelected, true);
}

TEST_F(SendScreenTest, OffersWhatThereIs) {
    open({"Talk"});
    const auto rows = [&](int section) { return selector->numberOfRows(selector->tableView(), section); };
    // Nothing has been saved yet, so the screen starts with mail.
    EXPECT_EQ(selector->type(), Type::Email);
    EXPECT_EQ(rows(0), 1);
    // The servers that can be added are no help with a mail.
    EXPECT_FALSE(selector->viewForFooter(selector->tableView(), 1));
    selector->setType(Type::More);
    EXPECT_EQ(rows(1), 1);
    // Saves More, moves to Server and restores, which must lead back to More and not to the type
    // chosen last.
    selector->saveType();
    selector->setType(Type::Server);
    selector->restoreType();
    EXPECT_EQ(selector->type(), Type::More);
    // The chosen type is no longer offered, so the choice falls back to mail.
    selector->setShowsSendToApp(false);
    EXPECT_EQ(selector->type(), Type::Email);
    selector->setShowsSendToAccount(false);
    // Only mail is left, and with a single type there is no choice to show.
    EXPECT_EQ(rows(0), 0);
    selector->setShowsSendMail(false);
    EXPECT_EQ(selector->type(), Type::None);
    // No count can be negative, so a sum of 0 means that each of the four sections is empty.
    EXPECT_EQ(rows(1) + rows(2) + rows(3) + rows(4), 0);
}

TEST_F(SendScreenTest, KeepsWhatWasEntered) {
    open({"Talk"});
    // Opens a row's own text screen and confirms it. A null text leaves the field as it was, which
    // is not the same as entering an empty one.
    const auto edit = [&](int row, const QString &text) {
        choose({1, row});
        settle();
        const auto editor = std::dynamic_pointer_cast<KTUIValueSelectorWithTextFieldController>(
            selector->navigationController()->topViewController());
        ASSERT_TRUE(editor);
        if (!text.isNull())
            editor->setText(text);
        editor->confirmSelectedValue();
        settle();
    };
    edit(0, "a@b.c");
    // Confirms the subject unchanged. It must not be remembered as the user's own, or the next
    // recording would be mailed under the title "Talk".
    edit(1, {});
    edit(2, "secret");
    EXPECT_EQ(selector->toString(), "a@b.c");
    EXPECT_EQ(selector->encryptionPassword(), "secret");
    // The recipients are remembered in the defaults, but the password must not be in any list
    // there.
    for (const QString &key : Defaults::standard().dictionary().keys())
        EXPECT_FALSE(Defaults::standard().array(key).contains("secret")) << key.toStdString();
    selector->cancel();
    settle();
    EXPECT_EQ(wasSelected, false);

    // Another memo has its own name.
    open({"Walk"});
    EXPECT_EQ(selector->toString(), "a@b.c");
    EXPECT_EQ(selector->titleString(), "Walk");
}

TEST_F(SendScreenTest, TheKeyboardComesBackFromATextsOwnScreen) {
    open({"Talk"});
    // Escape and Return leave the text's screen in different ways, and after both the list must
    // have the keyboard again.
    for (const auto key : {Qt::Key_Escape, Qt::Key_Return}) {
        choose({1, 0});
        settle();
        // Goes to whatever has the focus, which is the text's own screen by now.
        QTest::keyClick(QApplication::focusWidget(), key);
        settle();
        EXPECT_EQ(QApplication::focusWidget(), selector->tableView());
    }
}

TEST_F(SendScreenTest, ChoosesTheDefaultDestination) {
    const auto account = KTACAccount::accountWithAccountTypeIdentifier(KTACAccountTypeIdentifierWebDAV);
    account->setTitle("Home server");
    account->setServerAddress("cloud.example.org");
    const QVariantMap entry{{"Key", "DefaultSendServer"}};
    // Takes the place of the real defaults. Each new screen gets the same map, so it starts from
    // what the one before has stored.
    const auto values = std::make_shared<QVariantMap>();
    const auto edit = [&] {
        selector = make<Selector>();
        selector->setCanBrowseBonjour(false);
        selector->setAccountList({account});
        selector->setDefaults(values);
        selector->editSetting(entry, nullptr);
        ground->present(make<NavigationController>(selector));
        settle();
    };
    const auto value = [&] { return values->value("DefaultSendServer").toString(); };
    const auto isChecked = [&](const IndexPath &path) {
        return selector->cellForRow(selector->tableView(), path)->accessory() ==
               TableViewCell::Accessory::Checkmark;
    };
    edit();
    // With nothing stored, the row for no destination is marked.
    EXPECT_TRUE(isChecked({4, 0}));
    EXPECT_EQ(selector->numberOfRows(selector->tableView(), 0), 1);
    selector->setToString("a@b.c");
    choose({2, 0});
    settle();
    // "%24" is the escaped "$", so the stored subject is the pattern "$n", which is filled in for
    // each recording later.
    EXPECT_EQ(value(), "mailto:a@b.c?subject=%24n");
    EXPECT_EQ(selector->descriptionForSetting(entry, *values), "a@b.c");
    // A mail without a recipient has no address to show, so it is described in words.
    EXPECT_EQ(selector->descriptionForSetting(entry, {{"DefaultSendServer", "mailto:?subject=%24n"}}),
        "Email each recording");

    edit();
    EXPECT_TRUE(isChecked({2, 0}));
    // Leaving by the way back keeps what was entered.
    choose({1, 0});
    settle();
    const auto editor = std::dynamic_pointer_cast<KTUIValueSelectorWithTextFieldController>(
        selector->navigationController()->topViewController());
    editor->setText("d@e.f");
    editor->confirmSelectedValue();
    settle();
    EXPECT_EQ(selector->descriptionForSetting(entry, *values), "d@e.f");
    selector->setType(Type::Server);
    choose({1, 0});
    settle();
    // A server is stored by the account's identifier and not by its title or address, so changing
    // those leaves the setting valid.
    EXPECT_EQ(value(), "uploadto:" + account->identifier());
    EXPECT_FALSE(isOpen());

    edit();
    EXPECT_EQ(selector->type(), Type::Server);
    choose({4, 0});
    settle();
    // Choosing no destination stores an empty text, which reads as "None".
    EXPECT_EQ(value(), "");
    EXPECT_EQ(selector->descriptionForSetting(entry, *values), "None");
}
