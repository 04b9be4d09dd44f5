#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Settings/Defaults.h"
#include "Quillar/Quillar.h"
#include "Sonvera/Lock/PasswordEncryption.h"
#include "Tests/Support/InterfaceTest.h"
#include "Tests/Support/WebDavServer.h"

#include <QDir>
#include <QProcess>

namespace {
using Selector = KTUISendSelectorViewController;
using File = SendItem::File;

FileManager &files() {
    return FileManager::defaultManager();
}

/// Two files, and what the run says of them.
class Memo : public SendItem {
public:
    void init(const QString &title, const QByteArray &sound) {
        m_title = title;
        m_folder = Containers::documents() + '/' + QString::number(++count);
        files().createFolder(m_folder, true);
        files().writeFile(sound, m_folder + "/sound.m4a");
        files().writeFile("text of " + sound, m_folder + "/text.vtt");
    }
    QString name() const override { return m_title; }
    Contents contents(const KTNSProgress::Pointer &, Error *) override {
        order << m_title;
        return {m_title, {{url("text.vtt"), "_"}, {url("sound.m4a"), {}}}, nullptr};
    }
    void didSend(bool hasArrived) override { results << hasArrived; }

    QList<bool> results;
    inline static QStringList order;

private:
    Url url(const QString &name) const { return Url::fromFilePath(m_folder + '/' + name, false); }
    QString m_title, m_folder;
    inline static int count = 0;
};

class SendFilesTest : public InterfaceTest {
protected:
    SendFilesTest() {
        registerQuillar();
        registerPasswordEncryption();
        Memo::order.clear();
        window->setRootViewController(screen);
        settle();
    }
    KTACAccount::Pointer account(const QString &password = "a%20b") const {
        return KTACAccount::accountForServiceURL(
            Url::fromString("http://ann:" + password + '@' + server.store + "/"));
    }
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
                settle();
                return bool(
                    shown = std::dynamic_pointer_cast<AlertController>(screen->presentedViewController()));
            },
            60);
        return shown;
    }
    QByteArray arrived(const QString &name) const {
        QFile file(server.storeFolder() + '/' + name);
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    }

    const WebDavServer server;
    const std::shared_ptr<ViewController> screen = make<ViewController>();
};
} // namespace

TEST_F(SendFilesTest, WritesDestinationsAsTextAndReadsThem) {
    const SendDestination table[] = {{true, "a@b.c, d@e.f", "$t & more?", {}, 0},
        {false, "id/with space%", {}, {}, 0}, {false, "id", {}, "p+ä/=&", SendEncryptionAES256},
        {true, "a@b.c", {}, "secret", SendEncryptionTraditional}};
    for (const SendDestination &destination : table) {
        const QString text = Selector::sendURLString(destination);
        SendDestination read;
        EXPECT_TRUE(Selector::extractFromSendURLString(text, &read)) << text.toStdString();
        EXPECT_EQ(read.isEmail, destination.isEmail);
        EXPECT_EQ(read.addresses, destination.addresses);
        EXPECT_EQ(read.subject, destination.subject);
        EXPECT_EQ(read.password, destination.password);
        EXPECT_EQ(read.encryptionType, destination.encryptionType);
        EXPECT_FALSE(destination.password.size() > 3 && text.contains(destination.password));
    }
    EXPECT_TRUE(Selector::sendURLString({}).isNull());
    SendDestination read;
    EXPECT_TRUE(Selector::extractFromSendURLString("My server", &read));
    EXPECT_EQ(read.addresses, "My server");
    EXPECT_FALSE(Selector::extractFromSendURLString("uploadto:id?password=damaged&encryption=2", &read));

    // Nothing goes out without the protection that was chosen.
    Defaults::standard().set("DefaultSendServer", "mailto:a@b.c?password=damaged&encryption=2");
    Error error;
    EXPECT_TRUE(Selector::sendToDefaultServer({}, {make<Memo>("Talk", "1")}, screen, &error).isEmpty());
    EXPECT_TRUE(error);
    Defaults::standard().set("DefaultSendServer", "gone");
    error = {};
    EXPECT_TRUE(Selector::sendToDefaultServer({}, {make<Memo>("Talk", "1")}, screen, &error).isEmpty());
    EXPECT_TRUE(error);
    Defaults::standard().remove("DefaultSendServer");
}

TEST_F(SendFilesTest, SendsInOrderAndTellsOnceWhatFailed) {
    files().writeFile("other", server.storeFolder() + "/A_B.m4a");
    QList<std::shared_ptr<Memo>> memos{
        make<Memo>("Talk", "one"), make<Memo>("A/B", "two"), make<Memo>("talk", "three")};
    const auto progresses =
        Selector::send({.account = account(), .items = {memos.begin(), memos.end()}}, screen);
    ASSERT_EQ(progresses.size(), 3);
    ASSERT_TRUE(wait(progresses));
    EXPECT_EQ(Memo::order, QStringList({"Talk", "A/B", "talk"}));
    EXPECT_TRUE(progresses[0]->isComplete());
    EXPECT_FALSE(progresses[1]->isComplete());
    EXPECT_TRUE(progresses[2]->isComplete());
    EXPECT_EQ(memos[0]->results, QList{true});
    EXPECT_EQ(memos[1]->results, QList{false});
    EXPECT_EQ(memos[2]->results, QList{true});
    EXPECT_EQ(arrived("Talk.m4a"), "one");
    EXPECT_EQ(arrived("Talk_.vtt"), "text of one");
    EXPECT_EQ(arrived("A_B.m4a"), "other");
    EXPECT_EQ(arrived("talk 2.m4a"), "three");
    EXPECT_EQ(arrived("talk 2_.vtt"), "text of three");
    const auto told = alert();
    ASSERT_TRUE(told);
    EXPECT_TRUE(told->message().startsWith("A/B could not be sent.")) << told->message().toStdString();
    told->choose(told->actions().first());
    settle();
    EXPECT_FALSE(screen->presentedViewController());
}

TEST_F(SendFilesTest, PacksAnArchiveThatOthersOpen) {
    QList<SendItem::Pointer> memos;
    for (int i = 0; i < 50; ++i)
        memos << make<Memo>("Talk", QByteArray::number(i));
    const QString password = "a b@/#%ä";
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
    QTemporaryDir unpacked;
    QProcess sevenZip;
    sevenZip.start("7z", {"x", "-p" + password, "-o" + unpacked.path(), server.storeFolder() + "/Talk.zip"});
    ASSERT_TRUE(sevenZip.waitForFinished());
    EXPECT_EQ(sevenZip.exitCode(), 0) << sevenZip.readAll().toStdString();
    EXPECT_EQ(QDir(unpacked.path()).entryList(QDir::Files).size(), 100);
    QFile last(unpacked.filePath("Talk 50.m4a"));
    ASSERT_TRUE(last.open(QFile::ReadOnly));
    EXPECT_EQ(last.readAll(), "49");
}
