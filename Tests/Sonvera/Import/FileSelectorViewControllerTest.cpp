#include "Sonvera/Import/FileSelectorViewController.h"

#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "Platform/Interface/NavigationController.h"
#include "Tests/Support/InterfaceTest.h"
#include "Tests/Support/QtPrinters.h"

namespace {
class SimulatedServer : public KTNSFileManager {
public:
    std::atomic<bool> isThere = true;

protected:
    std::optional<QStringList> doContentsOfDirectory(
        const Url &url, Error *error, AttributesList *attributes, const Progress &) override {
        if (!isThere) {
            fail(error, Error::url(UrlError::CannotConnectToHost));
            return std::nullopt;
        }
        QStringList names{"Talk 10.m4a", "notes.txt", "talk 9.wav", ".hidden.m4a", "Older"};
        if (url.path().contains("Older"))
            names = {"a b.m4a"};
        for (const QString &name : std::as_const(names))
            *attributes << QVariantMap{{KTNSFileName, name},
                {FileAttribute::type,
                    name == "Older" ? FileAttribute::typeDirectory : FileAttribute::typeRegular}};
        return names;
    }
};

class SimulatedType : public KTACAccountType {
public:
    QString identifier() const override { return "Simulated"; }
    QString schemeForAccount(const Account &) const override { return "simulated"; }
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &) const override { return server; }
    const std::shared_ptr<SimulatedServer> server = make<SimulatedServer>();
};

class FileSelectorTest : public InterfaceTest {
protected:
    void open() {
        KTACAccountType::registerAccountType(type);
        const auto account = KTACAccount::accountWithAccountTypeIdentifier("Simulated");
        const auto files =
            make<FileSelectorViewController>(account, Url(), [this](const QList<RemoteFile> &files) {
                for (const RemoteFile &file : files)
                    chosen << file.url.path();
            });
        files->setAccountEditor([this] { ++edits; });
        navigation = make<NavigationController>(files);
        window->setRootViewController(navigation);
        wait();
    }
    std::shared_ptr<FileSelectorViewController> screen() const {
        return std::dynamic_pointer_cast<FileSelectorViewController>(navigation->topViewController());
    }
    void wait() const {
        settle();
        EXPECT_TRUE(MainLoop::shared().runUntil([this] { return !screen()->isLoading(); }, 20));
        settle();
    }
    QStringList rows() const {
        QStringList texts;
        for (int row = 0; row < screen()->numberOfRows(nullptr, 0); ++row)
            texts << screen()->tableView()->cellForRow({0, row})->text();
        return texts;
    }
    void press(int row) const {
        screen()->tableView()->selectRow({0, row});
        screen()->didSelectRow(screen()->tableView(), {0, row});
        wait();
    }

    const std::shared_ptr<SimulatedType> type = make<SimulatedType>();
    std::shared_ptr<NavigationController> navigation;
    QStringList chosen;
    int edits = 0;
};

TEST_F(FileSelectorTest, OpensFoldersAndHandsOverTheChosenFiles) {
    open();
    EXPECT_EQ(rows(), QStringList({"Older", "talk 9.wav", "Talk 10.m4a"}));
    const auto import = screen()->navigationItem()->rightItems().first();
    EXPECT_FALSE(import->isEnabled());
    press(2);
    EXPECT_TRUE(import->isEnabled());
    // What was chosen here doesn't come along into a folder.
    press(0);
    EXPECT_EQ(rows(), QStringList("a b.m4a"));
    press(0);
    screen()->navigationItem()->rightItems().first()->perform();
    EXPECT_EQ(chosen, QStringList("/Older/a b.m4a"));
}

TEST_F(FileSelectorTest, TriesAgainOrCorrectsTheAccount) {
    type->server->isThere = false;
    open();
    ASSERT_EQ(rows().size(), 2);
    press(1);
    EXPECT_EQ(edits, 1);
    type->server->isThere = true;
    press(0);
    EXPECT_EQ(rows().size(), 3);
}

TEST_F(FileSelectorTest, MakesRoomForAllOfTheReasonInANarrowWindow) {
    type->server->isThere = false;
    open();
    const auto roomAt = [this](int width) {
        window->resize(width, 700);
        settle();
        return screen()->tableView()->rectForRow({0, 0}).top();
    };
    EXPECT_GT(roomAt(320), roomAt(1200));
}
} // namespace
