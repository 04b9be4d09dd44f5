/*
 * Registers pictures of the sheet that sends files: by mail, to servers, with more choices, as the
 * editor of a default destination, and over the memo window. For most scenes makeSelector() fills
 * a selector with samples, the scene changes what is special to it, and present() lays it over an
 * empty screen. Steps that need a visible sheet, such as editing or opening a row, follow
 * present(). The last scene sets up a selector of its own, with memos from the shared samples.
 */
#include "Tests/Scenes/SampleMemos.h"
#include "Tests/Scenes/Scene.h"

#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "Platform/Interface/NavigationController.h"
#include "Sonvera/Launch/RootViewControllerManager.h"
#include "Sonvera/Sending/SendRecordingsViewController.h"

namespace {
using Selector = KTUISendSelectorViewController;

// The accounts differ only in their titles; type and address are the same for all.
KTACAccount::Pointer makeAccount(const QString &title) {
    const auto account = KTACAccount::accountWithAccountTypeIdentifier(KTACAccountTypeIdentifierWebDAV);
    account->setTitle(title);
    account->setServerAddress("cloud.example.org");
    return account;
}

// The type is set last, when items, accounts and options are in place. A scene that needs other
// values replaces them before it calls present().
std::shared_ptr<Selector> makeSelector(Selector::Type type) {
    const auto selector = make<Selector>();
    // Servers announced in the local network could otherwise join the list, and the picture would
    // depend on where it is drawn.
    selector->setCanBrowseBonjour(false);
    selector->setShowsSendMail(true);
    selector->setShowsEncryptionOption(true);
    // Two lists side by side: the first title belongs to the first file.
    selector->setItems(SendItem::itemsForFileURLs(
        {Url::fromFilePath("/interview.m4a", false)}, {"Interview with Marta Olsen"}));
    selector->setToString("marta.olsen@example.org");
    selector->setAccountList({makeAccount("Home server"), makeAccount("University"), makeAccount("Studio")});
    selector->setType(type);
    return selector;
}

// Returns after a second, with the sheet up, which the scenes that go on working with it count on.
void present(Stage &stage, const std::shared_ptr<Selector> &selector) {
    const auto ground = make<ViewController>();
    stage.show(ground);
    ground->present(make<NavigationController>(selector));
    stage.wait();
}

const Scene email("send-email", [](Stage &stage) {
    const auto selector = makeSelector(Selector::Type::Email);
    selector->setEncryptionPassword("seven");
    present(stage, selector);
});
const Scene server("send-server", [](Stage &stage) {
    const auto selector = makeSelector(Selector::Type::Server);
    selector->setTitle("Send 3 memos");
    present(stage, selector);
});
const Scene editedServers("send-server-editing", [](Stage &stage) {
    const auto selector = makeSelector(Selector::Type::Server);
    present(stage, selector);
    selector->setEditing(true, true);
});
const Scene noServer("send-server-none", [](Stage &stage) {
    const auto selector = makeSelector(Selector::Type::Server);
    // Replaces the three accounts of makeSelector() before anything is shown.
    selector->setAccountList({});
    present(stage, selector);
});
const Scene more("send-more", [](Stage &stage) { present(stage, makeSelector(Selector::Type::More)); });
const Scene subject("send-subject", [](Stage &stage) {
    const auto selector = makeSelector(Selector::Type::Email);
    present(stage, selector);
    // Called directly, as a click on the row would do. Section and row count from 0, so this is
    // the second row of the second section; rows put before it would shift the number.
    selector->didSelectRow(selector->tableView(), {1, 1});
});
const Scene password("send-password", [](Stage &stage) {
    const auto selector = makeSelector(Selector::Type::Email);
    selector->setEncryptionPassword("seven");
    present(stage, selector);
    // The third row of the same section, one below that of the subject scene.
    selector->didSelectRow(selector->tableView(), {1, 2});
});
const Scene setting("send-setting", [](Stage &stage) {
    const auto selector = makeSelector(Selector::Type::Server);
    // The key in this map has to be the one given to editSetting(), and the map must be there
    // before that call.
    selector->setDefaults(std::make_shared<QVariantMap>(
        QVariantMap{{"DefaultSendServer", "mailto:marta.olsen@example.org?subject=$n"}}));
    selector->editSetting({{"Key", "DefaultSendServer"}}, nullptr);
    selector->setTitle("Default destination");
    present(stage, selector);
});
const Scene settingServer("send-setting-server", [](Stage &stage) {
    const auto selector = makeSelector(Selector::Type::Server);
    // The destination names “gone”, which is none of the titles that makeSelector() gives.
    selector->setDefaults(std::make_shared<QVariantMap>(QVariantMap{{"DefaultSendServer", "uploadto:gone"}}));
    selector->editSetting({{"Key", "DefaultSendServer"}}, nullptr);
    selector->setTitle("Default destination");
    present(stage, selector);
});

const Scene sheet("send-sheet", [](Stage &stage) {
    auto &memos = SampleMemos::fresh();
    auto &screens = memos.showWindow(stage);
    // The coordinator belongs to the samples, which last for all scenes, so it doesn't end with
    // this function.
    const auto selector = make<SendRecordingsViewController>(memos.coordinator);
    selector->setCanBrowseBonjour(false);
    selector->setAccountList({makeAccount("Home server"), makeAccount("University"), makeAccount("Studio")});
    selector->setShowsSendMail(true);
    selector->setCanEditAccounts(true);
    selector->setType(Selector::Type::Server);
    selector->setRecordings({memos.interview(), memos.memoTitled("Planning, week 47"),
        memos.memoTitled("Ideas for Dad’s speech")});
    screens.presentViewController(selector, true);
    stage.wait();
});
} // namespace
