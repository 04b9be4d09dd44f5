/*
 * Goes through the lock's settings as a user would, with presses on table rows and typed keys, and
 * reads the result from the table, the stored settings and the lock. A settings table with a
 * single row is shown first, and a press on that row brings up the screen by its class name. One
 * long test then sets a code, picks how long it holds, closes the screen, opens it again behind
 * the code and removes the code. Each part rests on what the part before left in the stored
 * settings.
 */
#include "InHouseLibrary/Services/KTUILockSettingsViewController.h"

#include "InHouseLibrary/Interface/Settings/SettingsDescriptionWords.h"
#include "Platform/Interface/InterfaceText.h"
#include "Platform/Interface/NavigationController.h"
#include "Tests/Support/InterfaceTest.h"
#include "Tests/Support/QtPrinters.h"

namespace {

using Manager = KTNSLockCodesManager;
using Words = SettingsDescriptionWords;

class KTUILockSettingsViewControllerTest : public InterfaceTest {
protected:
    KTUILockSettingsViewControllerTest() {
        // The row in open() names the screen's class as text, so the class has to be registered
        // before.
        registerLockSettings();
        window->setRootViewController(root);
        EXPECT_FALSE(Manager::secret().isEmpty());
    }
    ~KTUILockSettingsViewControllerTest() override {
        window.reset();
        settle();
        for (const QString &key : Defaults::standard().dictionary().keys())
            Defaults::standard().remove(key);
    }

    /// The settings, with the lock's screen opened by its row.
    void open() {
        const auto settings = make<KTUISettingsViewController>();
        settings->cellManager()->setCellsDescriptionFiltering(
            {QVariantMap{{Words::KeyType, Words::CellTypeViewControllerSpecifier},
                {Words::KeyTitle, u"Lock"_s}, {Words::KeyKey, KTUILockViewControllerCodeKey},
                {Words::KeyChildPaneClass, u"KTUILockSettingsViewController"_s}}});
        navigation = make<NavigationController>(settings);
        root->present(navigation);
        settle();
        EXPECT_EQ(settings->tableView()->cellForRow({0, 0})->text(), u"Lock");
        press({0, 0});
    }
    void leave() {
        root->dismiss();
        settle();
    }
    // Looks up the topmost screen at every call, since a press may have brought up another. It
    // needs open() first.
    TableView *table() const {
        return std::dynamic_pointer_cast<TableViewController>(navigation->topViewController())->tableView();
    }
    void press(const IndexPath &path) {
        table()->delegate()->didSelectRow(table(), path);
        settle();
    }
    void type(const QString &text) {
        QTest::keyClicks(window->focusWidget(), text);
        settle();
    }

    const std::shared_ptr<ViewController> root = make<ViewController>();
    std::shared_ptr<NavigationController> navigation;
};

TEST_F(KTUILockSettingsViewControllerTest, OnlyWhoKnowsTheCodeChangesIt) {
    open();
    ASSERT_EQ(table()->cellForRow({0, 0})->text(), interfaceText("Button-ActivateCode"));
    press({0, 0});
    type(u"1234"_s);
    type(u"1234"_s);
    EXPECT_EQ(table()->cellForRow({0, 0})->text(), interfaceText("Button-DeactivateCode"));
    EXPECT_EQ(window->focusWidget(), table());
    // Also when the program is left, or ends, while the settings are open.
    EXPECT_TRUE(KTUILockViewController::shouldPresentLockViewController(false));
    press({1, 0});
    // The press before opened the list of times, and this one takes its third row, 300 seconds.
    press({0, 2});
    EXPECT_EQ(Defaults::standard().integer(KTNSLockCodesManagerCodeValidity), 300);
    EXPECT_TRUE(Manager::isSecureChecksumValidForKey(KTNSLockCodesManagerCodeValidity, Defaults::standard()));
    leave();
    EXPECT_EQ(Defaults::standard().integer(KTNSLockCodesManagerCodeValidity), 300);

    open();
    // Until the right code is typed, the table has nothing to show or to press.
    EXPECT_EQ(table()->numberOfSections(), 0);
    type(u"1235"_s);
    EXPECT_EQ(table()->numberOfSections(), 0);
    type(u"1234"_s);
    ASSERT_EQ(table()->cellForRow({0, 0})->text(), interfaceText("Button-DeactivateCode"));
    // Switching the code off asks for it once more, even though it was just given.
    press({0, 0});
    type(u"1234"_s);
    EXPECT_EQ(table()->cellForRow({0, 0})->text(), interfaceText("Button-ActivateCode"));
    leave();
    EXPECT_FALSE(KTUILockViewController::shouldPresentLockViewController(false));
}

} // namespace
