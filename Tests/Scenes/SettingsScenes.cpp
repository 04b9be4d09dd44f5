/*
 * Registers pictures of the settings and of screens reached from them, such as the lock, Wi‑Fi
 * access, logs, lost pictures and the trash. showSettings() resets the shared settings screen and
 * presents it, then choose() opens rows by their visible text, one level at a time. Stored
 * settings and that screen are shared by the scenes, so what one leaves behind can show in the
 * next. Where a screen gets its contents later, the scene runs the main loop until they are there,
 * with a limit.
 */
#include "Tests/Scenes/Scene.h"

#include "InHouseLibrary/Interface/Settings/KTUISettingsViewController.h"
#include "InHouseLibrary/Services/KTUILockViewController.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Serving/MemoSharing.h"
#include "Sonvera/Settings/LostPicturesViewController.h"
#include "Sonvera/Settings/SettingsHelper.h"
#include "Sonvera/Settings/TrashViewController.h"
#include "SonveraShared/Bookmarks/Bookmark.h"
#include "SonveraShared/RegisterClasses.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QCoreApplication>
#include <QKeyEvent>
#include <QPainter>
#include <QTemporaryDir>

namespace {

// Returns the navigation after a second, with the settings on top, ready for choose().
std::shared_ptr<NavigationController> showSettings(Stage &stage) {
    // A static initializer, so the registration is done at the first call only, though every scene
    // and look comes through here.
    static const bool isRegistered = [] {
        registerSharedClasses();
        registerSettingsScreens();
        registerMemoServer();
        // “lo” is the loopback interface on Linux. Both servers get it here, before a scene
        // switches them on.
        for (const auto &server :
            {SVWebDAVRecordingServer::sharedServer(), SVWebDAVRecordingServer::sharedHTTPSServer()})
            server->setInterface(u"lo"_s);
        return true;
    }();
    Q_UNUSED(isRegistered)
    UserDefaults::setShowLogSettings(false);
    const auto ground = make<ViewController>();
    stage.show(ground);
    const auto settings = KTUISettingsViewController::sharedController();
    // The controller is the same one for every scene: without these two calls it could still show
    // what the last one left.
    settings->reset();
    settings->updateSettingsDescription();
    const auto navigation = KTUISettingsViewController::sharedControllerInNavigationController();
    ground->present(navigation);
    stage.wait();
    return navigation;
}

/// Opens the row of that name in the screen on top.
void choose(Stage &stage, const std::shared_ptr<NavigationController> &navigation, const QString &name) {
    // The screen on top must be a table; the cast isn't checked.
    auto *table =
        std::dynamic_pointer_cast<TableViewController>(navigation->topViewController())->tableView();
    // The first row with exactly this text wins. Without one nothing is opened, and the picture
    // shows the screen as it was.
    for (int section = 0; section < table->numberOfSections(); ++section) {
        for (int row = 0; row < table->numberOfRows(section); ++row) {
            // There may be no cell for a row out of view, so the row is scrolled in and the cell
            // asked for again.
            if (!table->cellForRow({section, row}))
                table->scrollToRow({section, row}, TableView::Scroll::Nearest, false);
            auto *cell = table->cellForRow({section, row});
            if (!cell || cell->text() != name)
                continue;
            // Tells the delegate what a click would. The second after it brings the next screen to
            // the top, where another choose() looks for its row.
            table->delegate()->didSelectRow(table, {section, row});
            stage.wait();
            return;
        }
    }
}

const Scene sheet("settings-sheet", [](Stage &stage) { showSettings(stage); });

const Scene recording(
    "settings-recording", [](Stage &stage) { choose(stage, showSettings(stage), u"Recording"_s); });

const Scene more("settings-more", [](Stage &stage) { choose(stage, showSettings(stage), u"More"_s); });

const Scene lock("lock-settings", [](Stage &stage) {
    const auto navigation = showSettings(stage);
    auto &store = Defaults::standard();
    // Stored before “Lock” is opened, so that the screen finds a code to ask for.
    store.set(KTUILockViewControllerCodeKey, u"4711"_s);
    store.set(KTNSLockCodesManagerCodeValidity, 300);
    choose(stage, navigation, u"More"_s);
    choose(stage, navigation, u"Lock"_s);
    for (const QChar digit : u"4711"_s) {
        // The key codes of digits in Qt equal their characters: “4” is 0x34, as is Qt::Key_4. The
        // focus is looked up for each digit, as it may move while typing.
        QKeyEvent press(QEvent::KeyPress, digit.unicode(), Qt::NoModifier, digit);
        QCoreApplication::sendEvent(stage.window().focusWidget(), &press);
    }
    stage.wait();
    // The store outlives the scene; the code would still be set in later ones.
    store.remove(KTUILockViewControllerCodeKey);
});

const Scene sharing("wifi-access", [](Stage &stage) {
    // Switched on before the screen opens and off at the end, since the setting outlasts the
    // scene.
    UserDefaults::setWebDAVServerEnabled(true);
    // The hyphen is the non-breaking one, as in the row: choose() compares the whole text.
    choose(stage, showSettings(stage), u"Wi‑Fi access"_s);
    const auto &server = *SVWebDAVRecordingServer::sharedServer();
    // Both are needed for the picture: a running server and a password to show. The second that
    // follows lets the screen take them up.
    MainLoop::shared().runUntil(
        [&] {
            return server.state() == KTNSHTTPServer::Running &&
                   !server.authenticationManager()->singlePassword().isEmpty();
        },
        20);
    stage.wait();
    UserDefaults::setWebDAVServerEnabled(false);
});

const Scene choices(
    "settings-choices", [](Stage &stage) { choose(stage, showSettings(stage), u"Sort by"_s); });

const Scene logs("logs", [](Stage &stage) {
    const auto navigation = showSettings(stage);
    // Has to follow showSettings(), which turns this off. The description is then read again and
    // the rows rebuilt, or choose() would find no “Logs”.
    UserDefaults::setShowLogSettings(true);
    KTUISettingsViewController::setSettingsUsingFileName(u"Root"_s, false);
    std::dynamic_pointer_cast<KTUISettingsViewController>(navigation->topViewController())
        ->updateSettingsDescription();
    stage.wait();
    choose(stage, navigation, u"Logs"_s);
});

const Scene lostPictures("lost-pictures", [](Stage &stage) {
    // The folder must exist before the pictures are saved. A further look writes the same two
    // names again, so their number stays two.
    Bookmark::createAbsoluteImagesFilePathIfNeeded();
    for (const auto &[name, size] :
        {std::pair("Board.jpg", QSize(480, 330)), {"Door.jpg", QSize(300, 500)}}) {
        QImage picture(size, QImage::Format_RGB32);
        QPainter painter(&picture);
        QLinearGradient sky(0, 0, 0, size.height());
        sky.setColorAt(0, QColor(0x7fa8c9));
        sky.setColorAt(1, QColor(0xe9d8b4));
        painter.fillRect(picture.rect(), sky);
        // The lower quarter: with a height of 330 it starts at 247. The rectangle reaches past the
        // picture, where the painter cuts it off.
        painter.fillRect(QRect(0, size.height() * 3 / 4, size.width(), size.height()), QColor(0x4d6b53));
        picture.save(Bookmark::absoluteImageFilePathFromFileName(QString::fromLatin1(name)));
    }
    const auto navigation = showSettings(stage);
    choose(stage, navigation, u"More"_s);
    choose(stage, navigation, u"Lost pictures"_s);
    const auto screen =
        std::dynamic_pointer_cast<LostPicturesViewController>(navigation->topViewController());
    // An empty list counts as a value too, so this ends when the search has finished, whatever it
    // found.
    MainLoop::shared().runUntil([&] { return screen->lostPictures().has_value(); }, 60);
    // Twenty rounds make 2 seconds on the manual clock. The condition that never holds keeps the
    // loop running a little in each, for work that doesn't follow that clock.
    for (int i = 0; i < 20; ++i) {
        stage.wait(0.1);
        MainLoop::shared().runUntil([] { return false; }, 0.02);
    }
});

const Scene trash("trash", [](Stage &stage) {
    const QTemporaryDir folder;
    const auto manager = KTNSFileManagerTrash::defaultManager();
    // Set before the first file is trashed, so that the samples go into the temporary folder.
    manager->setBaseURL(Url::fromFilePath(folder.filePath(u"Trash"_s), true));
    int age = 0;
    for (const char *name :
        {"Voice test", "2026-11-12 18:20", "Shopping", "Lecture 6, first half", "Gate code"}) {
        const QString file = folder.filePath(QString::fromLatin1(name) + u".m4a"_s);
        FileManager::defaultManager().writeFile("sound", file);
        const Url url = manager->urlForTrashingItemAtFileURL(Url::fromFilePath(file, false));
        // The entry is found by its name in the trash, taken from the returned address. With 86400
        // seconds a day and steps of three days, the five files are 0, 3, 6, 9 and 12 days old.
        manager->recentList()->setDate(Date::now().addingSeconds(-3 * 86400.0 * age++),
            manager->recentList()->indexOfItem(url.lastPathComponent()));
    }
    const auto navigation = showSettings(stage);
    choose(stage, navigation, u"More"_s);
    choose(stage, navigation, u"Trash"_s);
    auto *table =
        std::dynamic_pointer_cast<TableViewController>(navigation->topViewController())->tableView();
    // Rows 1 and 3 can be selected only once the list has been filled.
    MainLoop::shared().runUntil([table] { return table->numberOfRows(0) > 0; }, 60);
    for (int row : {1, 3}) {
        // The row is marked and the delegate told separately, as a click would do both.
        table->selectRow({0, row});
        table->delegate()->didSelectRow(table, {0, row});
    }
});

} // namespace
