#include "Sonvera/Launch/RootViewControllerManager.h"

#include "InHouseLibrary/Accounts/KTACAccountLinkerSecurityScopedURL.h"
#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/Button.h"
#include "Platform/Interface/DeviceIdiom.h"
#include "Platform/Interface/FocusChain.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Interface/SearchBar.h"
#include "Platform/Interface/TableView.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Interface/TextView.h"
#include "Sonvera/Import/MemoImport.h"
#include "Sonvera/MemoDetail/DetailViewController.h"
#include "Sonvera/MemoDetail/MemoDetailsViewController.h"
#include "Sonvera/MemoList/SearchWithFilterController.h"
#include "Sonvera/Navigation/BottomLayoutGuide.h"
#include "Sonvera/Sending/SendRecordingsViewController.h"
#include "Sonvera/Sending/SendScreen.h"
#include "Sonvera/Settings/SettingsHelper.h"
#include "Sonvera/Transcription/TranscriptionEditCoordinator.h"
#include "Sonvera/Transcription/TranscriptionEditViewController.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoFileLock.h"
#include "SonveraShared/Model/Files/PendingSends.h"
#include "Tests/Sonvera/Coordinator/CoordinatorTest.h"
#include "Tests/Support/InterfaceTest.h"

#include <QLabel>
#include <QMenu>
#include <QTableView>

namespace {
class RootViewControllerManagerTest : public InterfaceTest {
protected:
    // The screens go before what they show.
    struct Model : CoordinatorTest {
        void TestBody() override {}
        using CoordinatorTest::coordinator, CoordinatorTest::list, CoordinatorTest::newMemo,
            CoordinatorTest::wait;
    };
    RootViewControllerManagerTest() {
        window->setRootViewController(screens->rootViewController());
        settle();
    }
    ~RootViewControllerManagerTest() override { window.reset(); }
    void resize(int width) {
        window->resize(width, 844);
        settle();
    }
    /// The detail's place: its x in the window, or -1 while it isn't seen.
    int detailLeft() const {
        QWidget *view = screens->detailViewController()->view();
        return view->isVisible() ? view->mapTo(window.get(), QPoint()).x() : -1;
    }

    void click(const QString &name) {
        for (auto *button : window->findChildren<Control *>())
            if (button->isVisible() && button->isEnabled() && button->accessibleName() == name)
                return QTest::mouseClick(button, Qt::LeftButton);
        ADD_FAILURE() << "there is no button " << qPrintable(name);
    }
    /// As the system sends keys, which knows only the window, and as fast as a hand can.
    void press(int key) {
        QTest::keyClick(window->windowHandle(), Qt::Key(key));
        settle(0.03);
    }
    void type(const QString &text) {
        for (const QChar letter : text) {
            if (letter == u'\n') {
                press(Qt::Key_Return);
                continue;
            }
            QTest::keyClick(window->windowHandle(), letter.toLatin1());
            settle(0.03);
        }
    }

    Model model;
    const std::shared_ptr<RootViewControllerManager> screens =
        make<RootViewControllerManager>(model.list, make<RecordingSession>(model.coordinator));
};
} // namespace

TEST_F(RootViewControllerManagerTest, MovesTheMemoWithTheWidthOfTheWindow) {
    screens->memosDidLoad();
    EXPECT_EQ(detailLeft(), 381);
    resize(390);
    EXPECT_EQ(detailLeft(), -1) << "the list comes first";
    const auto memo = model.newMemo();
    screens->presentRecordingAndStartPlaying(memo, false);
    settle();
    EXPECT_EQ(detailLeft(), 0);
    int leaves = 0;
    screens->detailViewController()->addLeaveHandler([&] { ++leaves; });
    for (const auto &[width, left] : {std::pair(1200, 381), {599, 0}, {740, 381}, {600, 301}, {390, 0}}) {
        resize(width);
        EXPECT_EQ(detailLeft(), left) << width;
        EXPECT_EQ(screens->presentationDoneInPopover(), left > 0);
    }
    EXPECT_EQ(leaves, 0) << "it only moved";
    EXPECT_EQ(model.coordinator->recording(), memo);
    screens->dismissPresentedRecording();
    settle();
    EXPECT_EQ(detailLeft(), -1);
    EXPECT_FALSE(model.coordinator->recording());
}

TEST_F(RootViewControllerManagerTest, TheNextStartShowsTheMemoThatWasChosen) {
    for (int i = 0; i < 3; ++i)
        model.newMemo();
    std::shared_ptr<RootViewControllerManager> run;
    const auto startAnew = [&] {
        if (run)
            run->keepChosenRecording();
        window->setRootViewController(nullptr);
        settle();
        run = nullptr;
        model.coordinator->setRecording(nullptr);
        run = make<RootViewControllerManager>(model.list, make<RecordingSession>(model.coordinator));
        window->setRootViewController(run->rootViewController());
        run->memosDidLoad();
        settle();
        return model.list->indexOfObject(model.coordinator->recording());
    };
    EXPECT_EQ(startAnew(), 0);
    model.newMemo();
    EXPECT_EQ(startAnew(), 0) << "the newest";
    run->presentRecordingAndStartPlaying(model.list->recordingAtIndex(2), false);
    EXPECT_EQ(startAnew(), 2);
    EXPECT_EQ(startAnew(), 2);
}

TEST_F(RootViewControllerManagerTest, WhoTurnsAPhoneToAndFroIsWhereTheyWere) {
    screens->memosDidLoad();
    resize(390);
    screens->presentRecordingAndStartPlaying(model.newMemo(), false);
    screens->showMemoList();
    settle();
    QMenu menu;
    menu.addAction(u"Star"_s);
    menu.popup({});
    resize(720);
    EXPECT_FALSE(menu.isVisible()) << "its row is elsewhere";
    EXPECT_EQ(detailLeft(), 361);
    resize(390);
    EXPECT_EQ(detailLeft(), -1);
    // What is used there stays.
    resize(720);
    auto *details = screens->detailViewController()->view()->findChild<TableView *>();
    QTest::mousePress(details->viewport(), Qt::LeftButton);
    details->setFocus(Qt::MouseFocusReason);
    resize(390);
    EXPECT_EQ(detailLeft(), 0);
    EXPECT_FALSE(showsFocus(QApplication::focusWidget())) << "no key was pressed";
    // The list has room for two rows only.
    for (int i = 0; i < 9; ++i)
        model.newMemo();
    window->resize(720, 330);
    settle();
    const auto *list = window->findChild<TableView *>();
    EXPECT_TRUE(list->viewport()->rect().contains(list->rectForRow({0, 9})));
}

TEST_F(RootViewControllerManagerTest, ShowsAMemoBesideTheListWhereverOneIsListed) {
    for (int i = 0; i < 3; ++i)
        model.newMemo();
    QList<Recording::Pointer> rows;
    for (int i = 0; i < 3; ++i)
        rows << model.list->recordingAtIndex(i);
    resize(390);
    screens->memosDidLoad();
    settle();
    EXPECT_FALSE(model.coordinator->recording()) << "there is no room beside the list";
    for (int i = 0; i < 2; ++i) {
        resize(1200);
        EXPECT_EQ(model.coordinator->recording(), rows[0]);
        resize(390);
        EXPECT_FALSE(model.coordinator->recording());
    }
    resize(1200);
    EXPECT_FALSE(model.coordinator->isRunning());
    EXPECT_TRUE(screens->isPresentedRecordingUnasked());
    // Memos that arrive take its place, but not while the user does something with it.
    const auto arrived = model.newMemo();
    settle();
    EXPECT_EQ(model.coordinator->recording(), arrived);
    QTest::mousePress(screens->detailViewController()->view(), Qt::LeftButton);
    arrived->setDate(Date(0));
    settle();
    EXPECT_EQ(model.list->recordingAtIndex(0), rows[0]);
    EXPECT_EQ(model.coordinator->recording(), arrived);
    model.list->removeRecording(arrived);
    model.coordinator->setRecording(nullptr);
    settle();
    resize(390);
    EXPECT_EQ(detailLeft(), -1) << "the list comes first";
    resize(1200);

    screens->presentRecordingAndStartPlaying(rows[1], false);
    EXPECT_FALSE(screens->isPresentedRecordingUnasked());
    for (const auto &[gone, next] : {std::pair(1, 2), {2, 0}}) {
        screens->dismissPresentedRecording();
        model.list->eraseAndRemoveRecording(rows[gone], {});
        settle();
        EXPECT_EQ(model.coordinator->recording(), rows[next]);
    }
}

TEST_F(RootViewControllerManagerTest, ANewMemoComesIntoViewInTheListOnly) {
    const auto memo = model.newMemo(u"Shown"_s);
    for (int i = 0; i < 20; ++i)
        model.newMemo();
    screens->memosDidLoad();
    screens->presentRecordingAndStartPlaying(memo, false);
    settle();
    const auto *rows = window->findChild<TableView *>();
    ASSERT_TRUE(rows);
    EXPECT_FALSE(rows->visibleRows().contains(IndexPath{0, 0}));
    // As after a copy was made of it.
    const auto copy = model.newMemo();
    screens->dismissPresentedRecording();
    screens->showInList(copy);
    settle();
    EXPECT_EQ(model.list->recordingAtIndex(0), copy);
    EXPECT_TRUE(rows->visibleRows().contains(IndexPath{0, 0}));
    EXPECT_EQ(model.coordinator->recording(), memo);
    QTest::keyClick(window->findChild<TableView *>(), Qt::Key_Delete);
    settle();
    const auto question = std::dynamic_pointer_cast<AlertController>(window->topViewController());
    ASSERT_TRUE(question);
    EXPECT_TRUE(question->message().contains(u"“Shown”")) << qPrintable(question->message());
}

TEST_F(RootViewControllerManagerTest, ASearchHidesNothingThatIsOpened) {
    const auto talk = model.newMemo(u"Talk"_s);
    for (int i = 0; i < 20; ++i)
        model.newMemo();
    screens->memosDidLoad();
    const auto *rows = window->findChild<TableView *>();
    const auto search = [&] {
        screens->beginSearch(u"talk"_s);
        return model.wait([&] { return rows->numberOfRows(0) == 1; });
    };
    ASSERT_TRUE(search());
    screens->presentRecordingAndStartPlaying(talk, false);
    settle();
    EXPECT_EQ(rows->numberOfRows(0), 1) << "it's among what was found";
    screens->beginSearch();
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Backspace);
    settle();
    EXPECT_TRUE(rows->visibleRows().contains(IndexPath{0, 20}));
    ASSERT_TRUE(search());
    screens->presentNewRecordingAndStartRecording(false);
    settle();
    EXPECT_TRUE(rows->visibleRows().contains(IndexPath{0, 0}));
    EXPECT_EQ(rows->numberOfRows(0), 22);
    ASSERT_TRUE(search());
    screens->showInList(model.newMemo(u"Clip"_s));
    settle();
    EXPECT_EQ(rows->numberOfRows(0), 23) << "a copy was made of what was found";

    // The desktop's search looks everywhere.
    ASSERT_TRUE(search());
    for (auto *widget : window->findChildren<QWidget *>())
        if (auto *bar = dynamic_cast<SearchBar *>(widget)) {
            bar->setSelectedScope(SearchWithFilterController::Texts);
            screens->beginSearch(u"lecture"_s);
            EXPECT_EQ(bar->selectedScope(), SearchWithFilterController::All);
        }
}

TEST_F(RootViewControllerManagerTest, TheFirstScreenShowsTheKeyboardsPlaceOnlyToWhoUsesIt) {
    screens->memosDidLoad();
    screens->focusStart();
    auto *record = dynamic_cast<Button *>(QApplication::focusWidget());
    ASSERT_TRUE(record);
    EXPECT_EQ(record->currentTitle(), u"Record");
    EXPECT_FALSE(showsFocus(record));
}

TEST_F(RootViewControllerManagerTest, TheKeyboardGoesAlongFromColumnToColumn) {
    RootScreens::setShared(screens.get());
    screens->memosDidLoad();
    model.newMemo(u"Talk"_s);
    resize(390);
    screens->focusStart();
    const auto press = [&](int key) {
        QTest::keyClick(QApplication::focusWidget(), Qt::Key(key));
        settle();
        const auto *rows = dynamic_cast<TableView *>(QApplication::focusWidget());
        return rows ? rows->accessibleName() : QString();
    };
    press(Qt::Key_Down);
    EXPECT_EQ(press(Qt::Key_Return), u"Memo");
    EXPECT_EQ(press(Qt::Key_Escape), u"Memos");
    RootScreens::setShared(nullptr);
}

TEST_F(RootViewControllerManagerTest, TheKeyboardStaysInTheListWhenAMemoGoes) {
    RootScreens::setShared(screens.get());
    screens->memosDidLoad();
    const auto memo = model.newMemo();
    model.newMemo();
    screens->presentRecordingAndStartPlaying(memo, false);
    settle();
    const auto widgets = window->findChildren<QWidget *>();
    const auto remove = std::find_if(widgets.begin(), widgets.end(), [](const QWidget *widget) {
        const auto *button = dynamic_cast<const Button *>(widget);
        return button && button->isVisible() && button->currentTitle() == u"Delete";
    });
    ASSERT_NE(remove, widgets.end());
    (*remove)->setFocus(Qt::TabFocusReason);
    QTest::keyClick(*remove, Qt::Key_Return);
    settle();
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    settle();
    EXPECT_NE(model.coordinator->recording(), memo);
    EXPECT_TRUE(dynamic_cast<TableView *>(QApplication::focusWidget()));
    screens->beginSearch();
    EXPECT_TRUE(dynamic_cast<TextField *>(QApplication::focusWidget()));
    RootScreens::setShared(nullptr);
}

TEST_F(RootViewControllerManagerTest, WhoTypesElsewhereGoesOnRecording) {
    RootScreens::setShared(screens.get());
    screens->memosDidLoad();
    model.newMemo(u"Old"_s);
    settle();
    for (const int width : {1200, 390}) {
        SCOPED_TRACE(width);
        resize(width);
        screens->showMemoList();
        settle();
        click(u"Record"_s);
        ASSERT_TRUE(model.wait([&] { return model.coordinator->isRunning(); }));
        type(u"Biology lecture\n"_s);
        EXPECT_TRUE(model.coordinator->isRunning());
        const auto memo = model.coordinator->recording();
        const auto *list = window->findChild<TableView *>();
        if (width == 1200)
            QTest::mouseClick(list->viewport(), Qt::LeftButton, {}, list->rectForRow({0, 1}).center());
        settle();
        press(Qt::Key_Space);
        EXPECT_FALSE(model.coordinator->isRunning()) << "on purpose";
        press(Qt::Key_Space);
        EXPECT_TRUE(model.wait([&] { return model.coordinator->isRunning(); }));
        settle();
        click(u"Done"_s);
        settle();
        ASSERT_TRUE(model.wait([&] { return !memo->hasReadPreventingProgress(); }));
        if (width == 1200) {
            press(Qt::Key_F2);
            type(u"New\n"_s);
            settle();
            EXPECT_EQ(memo->title(), u"New"_s);
        }
    }
    RootScreens::setShared(nullptr);
}

TEST_F(RootViewControllerManagerTest, WhoEndsARecordingWithKeysNamesItWithTheNextOnes) {
    RootScreens::setShared(screens.get());
    screens->memosDidLoad();
    model.newMemo(u"Old"_s);
    const auto other = model.newMemo(u"Other"_s);
    settle();
    screens->focusStart();
    press(Qt::Key_Down);
    press(Qt::Key_Down);
    screens->presentNewRecordingAndStartRecording(true);
    ASSERT_TRUE(model.wait([&] { return model.coordinator->isRunning(); }));
    const auto memo = model.coordinator->recording();
    settle();
    screens->focusStart();
    press(Qt::Key_F2);
    type(u"Lecture\n"_s);
    settle();
    EXPECT_EQ(memo->title(), u"Lecture"_s);
    EXPECT_TRUE(model.coordinator->isRunning());
    const auto pressDone = [&] {
        for (auto *widget : window->findChildren<Control *>())
            if (widget->isVisible() && widget->accessibleName() == u"Done")
                widget->setFocus(Qt::TabFocusReason);
        press(Qt::Key_Return);
        settle();
    };
    // Whoever has looked at others meanwhile, too.
    press(Qt::Key_Down);
    pressDone();
    ASSERT_TRUE(model.wait([&] { return !memo->hasReadPreventingProgress(); }));
    press(Qt::Key_F2);
    type(u"New\n"_s);
    settle();
    EXPECT_EQ(memo->title(), u"New"_s);
    EXPECT_EQ(other->title(), u"Other"_s);

    screens->presentNewRecordingAndStartRecording(true);
    ASSERT_TRUE(model.wait([&] { return model.coordinator->isRunning(); }));
    screens->beginSearch(u"Other"_s);
    const auto *rows = window->findChild<TableView *>();
    ASSERT_TRUE(model.wait([&] { return rows->numberOfRows(0) == 1; }));
    settle();
    pressDone();
    press(Qt::Key_F2);
    type(u"Wrong\n"_s);
    settle();
    EXPECT_EQ(other->title(), u"Other"_s) << "the search hides the new one";
    RootScreens::setShared(nullptr);
}

TEST_F(RootViewControllerManagerTest, SpacePausesAfterAClickOnTheMemosPage) {
    RootScreens::setShared(screens.get());
    const auto memo = model.newMemo();
    saveSound(memo->currentURL().path(), tone({44100, 1}, 60, 440));
    screens->memosDidLoad();
    settle();
    for (const int width : {1200, 390}) {
        SCOPED_TRACE(width);
        resize(width);
        screens->showMemoList();
        settle();
        const auto *list = window->findChild<TableView *>();
        QTest::mouseClick(list->viewport(), Qt::LeftButton, {}, list->rectForRow({0, 0}).center());
        settle();
        ASSERT_TRUE(model.wait([&] { return model.coordinator->isReadyToStart(); }));
        model.coordinator->start();
        ASSERT_TRUE(model.wait([&] { return model.coordinator->isRunning(); }));
        click(u"Star"_s);
        const bool hasStar = memo->star() != 0;
        press(Qt::Key_Space);
        EXPECT_FALSE(model.coordinator->isRunning());
        EXPECT_EQ(memo->star() != 0, hasStar);
    }
    RootScreens::setShared(nullptr);
}

TEST_F(RootViewControllerManagerTest, MemosAreNamedTaggedAndDeletedInARow) {
    RootScreens::setShared(screens.get());
    UserDefaults::setAlwaysDeleteMemo(false);
    constexpr int Count = 10;
    for (int i = 0; i < Count; ++i)
        saveSound(model.newMemo(u"Old %1"_s.arg(i))->currentURL().path(), tone({44100, 1}, 0.1, 440));
    screens->memosDidLoad();
    settle();
    screens->focusStart();
    QList<Recording::Pointer> memos;
    for (int row = 0; row < Count; ++row)
        memos << model.list->recordingAtIndex(row);
    const auto inFile = [](const Recording &memo, const QString &key) {
        return RecordingFile::recordingFileWithURL(memo.currentURL())
            ->loadMetadataAndReturnError()
            .value(key)
            .toString();
    };

    press(Qt::Key_Home);
    for (int i = 0; i < Count; ++i) {
        press(Qt::Key_F2);
        type(u"Name %1\n"_s.arg(i));
        press(Qt::Key_Down);
    }
    press(Qt::Key_Home);
    for (int i = 0; i < Count; ++i) {
        press(Qt::Key_Return);
        press(Qt::Key_Tab);
        press(Qt::Key_Tab);
        press(Qt::Key_Down);
        press(Qt::Key_Return);
        type(u"tag%1\n\n"_s.arg(i));
        press(Qt::Key_Backtab);
        press(Qt::Key_Backtab);
        press(Qt::Key_Down);
    }
    settle();
    for (int i = 0; i < Count; ++i) {
        const QString title = u"Name %1"_s.arg(i), tag = u"tag%1"_s.arg(i);
        EXPECT_TRUE(model.wait([&] { return inFile(*memos[i], u"title"_s) == title; }))
            << i << ' ' << qPrintable(memos[i]->title());
        EXPECT_TRUE(model.wait([&] { return inFile(*memos[i], u"tags"_s).contains(tag); }))
            << i << ' ' << qPrintable(memos[i]->tags());
    }

    press(Qt::Key_Home);
    for (int i = 0; i < Count; ++i) {
        press(Qt::Key_Delete);
        press(Qt::Key_Tab);
        press(Qt::Key_Return);
    }
    settle();
    EXPECT_TRUE(model.wait([&] { return model.list->isEmpty(); }));
    for (const auto &memo : memos)
        EXPECT_TRUE(model.wait([&] { return !QFile::exists(memo->currentURL().path()); }));
    RootScreens::setShared(nullptr);
}

TEST_F(RootViewControllerManagerTest, AfterAClickSpaceIsForWhatPlays) {
    RootScreens::setShared(screens.get());
    screens->memosDidLoad();
    for (const char *title : {"One", "Two", "Three"})
        saveSound(model.newMemo(title)->currentURL().path(), tone({44100, 1}, 9, 440));
    settle();
    const auto *list = window->findChild<TableView *>();
    auto *details = screens->detailViewController()->view()->findChild<TableView *>();
    // As a mouse does: what lies on top gets it, and maybe the keyboard.
    const auto clickAt = [&](const QWidget *view, const QPoint &place) {
        QTest::mouseClick(window->windowHandle(), Qt::LeftButton, {}, view->mapTo(window.get(), place));
        settle();
    };
    const auto clickRow = [&](const IndexPath &row) {
        clickAt(details->viewport(), details->rectForRow(row).center());
    };
    constexpr IndexPath date{0, 2}, star{2, 0};
    const std::pair<const char *, std::function<void()>> ways[] = {
        {"from another row to the memo's page", [&] { clickRow(star); }},
        {"from another row to the play bar",
            [&] {
                click(u"Forward 15 seconds"_s);
                EXPECT_TRUE(list->hasFocus());
            }},
        {"from a button to the memo's page",
            [&] {
                for (auto *button : window->findChildren<Control *>())
                    if (button->isVisible() && button->accessibleName() == u"Convert")
                        button->setFocus(Qt::TabFocusReason);
                clickRow(star);
            }},
        {"from a calendar to the memo's page",
            [&] {
                clickRow(date);
                const auto *days = details->findChild<QTableView *>()->viewport();
                clickAt(days, days->rect().center());
                const auto chosen = model.coordinator->recording()->date();
                clickAt(details->viewport(), {2, 2});
                press(Qt::Key_Right);
                EXPECT_EQ(model.coordinator->recording()->date(), chosen);
            }},
    };
    for (const auto &[name, go] : ways) {
        SCOPED_TRACE(name);
        screens->focusStart();
        press(Qt::Key_Home);
        press(Qt::Key_Return);
        settle();
        // It may have been open before.
        model.coordinator->pause();
        const auto memo = model.coordinator->recording();
        press(Qt::Key_Down);
        go();
        press(Qt::Key_Space);
        EXPECT_EQ(model.coordinator->recording(), memo);
        EXPECT_TRUE(model.coordinator->isRunningOrStarting());
        EXPECT_FALSE(screens->rootViewController()->presentedViewController());
        press(Qt::Key_Space);
        EXPECT_FALSE(model.coordinator->isRunningOrStarting());
    }
    RootScreens::setShared(nullptr);
}

TEST_F(RootViewControllerManagerTest, AKeyPausesWhatAClickHasBegun) {
    RootScreens::setShared(screens.get());
    screens->memosDidLoad();
    model.newMemo();
    screens->focusStart();
    const auto widgets = window->findChildren<QWidget *>();
    const auto record = std::find_if(widgets.begin(), widgets.end(), [](const QWidget *widget) {
        const auto *button = dynamic_cast<const Button *>(widget);
        return button && button->isVisible() && button->currentTitle() == u"Record";
    });
    ASSERT_NE(record, widgets.end());
    QTest::mouseClick(*record, Qt::LeftButton);
    ASSERT_TRUE(model.wait([&] { return model.coordinator->isRunning(); }));
    settle();
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Space);
    EXPECT_FALSE(model.coordinator->isRunning());
    EXPECT_TRUE(model.coordinator->isOpenForRecording());

    // A double click does the same as one.
    screens->focusRecording(Qt::TabFocusReason);
    const auto *round = QApplication::focusWidget();
    for (const bool isRunning : {true, false}) {
        QTest::mouseDClick(
            window->windowHandle(), Qt::LeftButton, {}, round->mapTo(window.get(), round->rect().center()));
        settle();
        EXPECT_EQ(model.coordinator->isRunning(), isRunning);
    }

    // On a phone, from a button of the list's bar, which goes.
    screens->dismissPresentedRecording();
    resize(390);
    for (auto *widget : window->findChildren<QWidget *>())
        if (widget->isVisible() && widget->accessibleName() == u"Settings")
            widget->setFocus(Qt::TabFocusReason);
    screens->presentNewRecordingAndStartRecording(true);
    ASSERT_TRUE(model.wait([&] { return model.coordinator->isRunning(); }));
    settle();
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Space);
    EXPECT_FALSE(model.coordinator->isRunning());
    RootScreens::setShared(nullptr);
}

TEST_F(RootViewControllerManagerTest, AFalseStartThatIsDeletedIsHandedToNobody) {
    const QTemporaryDir folder;
    const auto account = KTACAccount::accountWithAccountTypeIdentifier(u"Files"_s);
    ASSERT_TRUE(make<KTACAccountLinkerSecurityScopedURL>(account)->linkToFolder(
        Url::fromFilePath(folder.path(), true)));
    bool isStored = false;
    KTACAccountStore::sharedStore()->saveAccount(account, [&](bool, const Error &) { isStored = true; });
    ASSERT_TRUE(model.wait([&] { return isStored; }));
    UserDefaults::setDefaultSendServerDescription(
        KTUISendSelectorViewController::sendURLString({.addresses = account->identifier()}));
    const auto session = make<RecordingSession>(model.coordinator);
    const auto program = make<RootViewControllerManager>(model.list, session);
    int handedOver = 0;
    session->setRecordedHandler([&](const auto &memo) {
        ++handedOver;
        return program->sendRecordingsToDefaultDestination({memo});
    });
    RootScreens::setShared(program.get());
    window->setRootViewController(program->rootViewController());
    program->memosDidLoad();
    const auto recordAndPause = [&] {
        settle();
        click(u"Record"_s);
        ASSERT_TRUE(model.wait([&] { return model.coordinator->isTaking(); }));
        settle(2);
        click(u"Pause recording"_s);
        settle();
    };
    recordAndPause();
    program->focusStart();
    press(Qt::Key_Delete);
    settle();
    press(Qt::Key_Tab);
    press(Qt::Key_Return);
    settle();
    EXPECT_TRUE(model.wait([&] { return model.list->isEmpty(); }));
    EXPECT_EQ(handedOver, 0);

    recordAndPause();
    click(u"Done"_s);
    EXPECT_EQ(handedOver, 1);
    settle(12);
    EXPECT_TRUE(model.wait([] { return PendingSends::all().isEmpty(); }));
    EXPECT_EQ(QDir(folder.path()).entryList({u"*.m4a"_s, u"*.wav"_s}).size(), 1);
    UserDefaults::setDefaultSendServerDescription({});
    RootScreens::setShared(nullptr);
    window->setRootViewController(nullptr);
}

// Who isn't sure that the first press was taken presses again before looking.
TEST_F(RootViewControllerManagerTest, ASecondPressIsMeantForWhatTheFirstOneMet) {
    RootScreens::setShared(screens.get());
    screens->memosDidLoad();
    const auto buttonOf = [&](const QString &name) -> Control * {
        for (auto *button : window->findChildren<Control *>())
            if (button->isVisible() && button->accessibleName() == name)
                return button;
        return nullptr;
    };
    const auto pressSpace = [&](quint64 time) {
        for (const auto type : {QEvent::KeyPress, QEvent::KeyRelease}) {
            QKeyEvent space(type, Qt::Key_Space, {}, u" "_s);
            space.setTimestamp(time);
            QCoreApplication::sendEvent(window->windowHandle(), &space);
        }
        settle();
    };
    for (const int width : {1200, 390}) {
        resize(width);
        screens->showMemoList();
        settle();
        auto *record = buttonOf(u"Record"_s);
        ASSERT_TRUE(record);
        record->setFocus(Qt::TabFocusReason);
        pressSpace(1000);
        ASSERT_TRUE(model.wait([&] { return model.coordinator->isRunning(); }));
        ASSERT_TRUE(buttonOf(u"Pause recording"_s)->hasFocus());
        pressSpace(1700);
        EXPECT_TRUE(model.coordinator->isRunning()) << width;
        model.coordinator->setRecording(nullptr);
        settle();
    }

    const auto memo = model.newMemo(u"Talk"_s);
    screens->presentRecordingAndStartPlaying(memo, false);
    settle();
    const auto *details = screens->detailViewController()->view()->findChild<TableView *>();
    const auto placeOf = [&](const IndexPath &row) {
        return details->viewport()->mapTo(window.get(), details->rectForRow(row).center());
    };
    constexpr IndexPath title{0, 0}, reminder{0, 3};
    const QPoint titlePlace = placeOf(title);
    for (int i = 0; i < 2; ++i) {
        QTest::mouseClick(window->windowHandle(), Qt::LeftButton, {}, titlePlace, 200);
        settle();
    }
    type(u"Ode\n"_s);
    EXPECT_EQ(memo->title(), u"Ode");
    settle();

    // In the sheet, "In 1 week" lies there.
    const QPoint place = placeOf(reminder);
    for (const auto &[delay, isChosen] : {std::pair(200, false), {1000, true}}) {
        QTest::mouseClick(window->windowHandle(), Qt::LeftButton, {}, place);
        settle();
        QTest::mouseClick(window->windowHandle(), Qt::LeftButton, {}, place, delay);
        settle();
        click(u"Done"_s);
        settle();
        EXPECT_EQ(memo->reminderDate().has_value(), isChosen);
    }
    RootScreens::setShared(nullptr);
}

TEST_F(RootViewControllerManagerTest, ThePlayBarStaysInReachOfWhoTakesNotes) {
    RootScreens::setShared(screens.get());
    registerTranscriptionEditor();
    screens->memosDidLoad();
    // As a mouse does: what lies on top gets it.
    const auto click = [&](const QString &name) {
        for (auto *widget : window->findChildren<Control *>())
            if (widget->isVisible() && widget->accessibleName() == name) {
                QTest::mouseClick(window->windowHandle(), Qt::LeftButton, {},
                    widget->mapTo(window.get(), widget->rect().center()));
                return settle();
            }
        ADD_FAILURE() << qPrintable(name);
    };
    const auto isShown = [&] { return screens->rootViewController()->presentedViewController() != nullptr; };
    const auto memo = screens->presentNewRecordingAndStartRecording(true);
    ASSERT_TRUE(model.wait([&] { return model.coordinator->isRunning(); }));
    settle(2);
    click("Bookmarks");
    ASSERT_TRUE(isShown());
    // A phone that is turned meanwhile.
    const QSize wide = window->size();
    window->resize(390, 800);
    settle();
    const auto *bar = BottomBarContainer::around(*screens->detailViewController())->bottomBar();
    EXPECT_EQ(window->childAt(bar->mapTo(window.get(), QPoint(2, 2))), bar);
    window->resize(wide);
    settle();
    click("Pause recording");
    EXPECT_FALSE(model.coordinator->isRunning());
    EXPECT_TRUE(isShown());
    click("Bookmarks");
    EXPECT_FALSE(isShown());

    model.coordinator->setRecording(memo);
    make<TranscriptionEditCoordinator>(screens->detailViewController(), memo)->startCoordinator();
    settle();
    auto *text = dynamic_cast<TextView *>(QApplication::focusWidget());
    ASSERT_TRUE(text);
    ASSERT_TRUE(model.wait([&] { return !text->isReadOnly(); }));
    QTest::keyClicks(text, "What");
    click("Play");
    EXPECT_TRUE(model.wait([&] { return model.coordinator->isRunning(); }));
    click("Back 15 seconds");
    click("Pause");
    EXPECT_FALSE(model.coordinator->isRunning());
    EXPECT_TRUE(text->hasFocus());
    EXPECT_TRUE(isShown());

    for (const QSize &phone : {QSize(390, 800), {360, 640}, {720, 330}}) {
        window->resize(phone);
        settle();
        click("Play");
        EXPECT_TRUE(model.wait([&] { return model.coordinator->isRunning(); })) << phone.width();
        click("Pause");
        EXPECT_FALSE(model.coordinator->isRunning());
        EXPECT_TRUE(isShown());
        EXPECT_GE(text->visibleRegion().boundingRect().height(), 6 * text->fontMetrics().height());
    }
    // On a phone that lies on its side, a keyboard leaves no room for both.
    setDeviceIdiom(DeviceIdiom::Phone);
    window->resize(720, 190);
    settle();
    setDeviceIdiom(DeviceIdiom::Pad);
    EXPECT_GE(text->visibleRegion().boundingRect().height(), 6 * text->fontMetrics().height());
    RootScreens::setShared(nullptr);
}

TEST_F(RootViewControllerManagerTest, ATranscriptFollowsThePlayBarFromMemoToMemo) {
    RootScreens::setShared(screens.get());
    registerTranscriptionEditor();
    screens->memosDidLoad();
    const auto memo = model.newMemo(u"One"_s), other = model.newMemo(u"Two"_s);
    memo->setTranscription(SVTranscription({{0, 1, u"rivers"_s}}));
    other->setTranscription(SVTranscription({{0, 1, u"lakes"_s}}));
    window->resize(390, 800);
    screens->presentRecordingAndStartPlaying(memo, false);
    settle();
    const auto details = std::dynamic_pointer_cast<MemoDetailsViewController>(
        screens->detailViewController()->childViewControllers().first());
    details->didSelectRow(details->tableView(), {1, 1});
    settle();
    const auto sheet = std::dynamic_pointer_cast<NavigationController>(
        screens->rootViewController()->presentedViewController());
    ASSERT_TRUE(sheet);
    auto *text = dynamic_cast<TranscriptionEditViewController &>(*sheet->topViewController()).textView();
    const auto shows = [&](const QString &words) {
        return model.wait([&] { return text->toPlainText() == words && !text->isReadOnly(); });
    };
    EXPECT_TRUE(shows(u"rivers"_s));
    // As a screen reader does it, which sees only what can be pressed.
    const std::function<QAccessibleInterface *(QAccessibleInterface *, const QString &)> find =
        [&](QAccessibleInterface *thing, const QString &name) -> QAccessibleInterface * {
        if (thing->text(QAccessible::Name) == name)
            return thing;
        for (int i = 0; i < thing->childCount(); ++i)
            if (auto *found = find(thing->child(i), name))
                return found;
        return nullptr;
    };
    const auto press = [&](const QString &name) {
        auto *button = find(QAccessible::queryAccessibleInterface(window.get()), name);
        ASSERT_TRUE(button) << qPrintable(name);
        button->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
        settle();
    };
    EXPECT_FALSE(find(QAccessible::queryAccessibleInterface(window.get()), u"Record more"_s));
    press(u"Next memo"_s);
    EXPECT_TRUE(shows(u"lakes"_s));
    press(u"Previous memo"_s);
    EXPECT_TRUE(shows(u"rivers"_s));
    const auto has = [&](const Recording::Pointer &recording, const QString &words) {
        return model.wait([&] { return recording->transcription().formattedString() == words; });
    };
    // What is being changed is stored.
    QTest::keyClicks(text, u"!"_s);
    press(u"Next memo"_s);
    EXPECT_TRUE(shows(u"lakes"_s));
    EXPECT_TRUE(has(memo, u"!rivers"_s));
    // It stays where another memo comes by itself: an imported one, or the next one that plays.
    press(u"Previous memo"_s);
    EXPECT_TRUE(shows(u"!rivers"_s));
    QTest::keyClicks(text, u"?"_s);
    MemoImport::showFirst({other});
    EXPECT_EQ(model.coordinator->recording(), memo);
    for (const auto &recording : {memo, other}) {
        saveSound(recording->currentURL().path(), tone({44100, 1}, 1, 440));
        recording->recalculateFileInfoData();
    }
    model.coordinator->setActionAtPlaybackEnd(RecordingAudioManager::PlayNextMemo);
    model.coordinator->start();
    EXPECT_TRUE(model.wait([&] {
        settle(0.2);
        return model.coordinator->recording() == other;
    }));
    EXPECT_EQ(text->toPlainText(), u"?!rivers"_s);
    model.coordinator->stop();
    settle(2);
    // One that is deleted whole goes, too.
    press(u"Previous memo"_s);
    text->selectAll();
    QTest::keyClick(text, Qt::Key_Delete);
    press(u"Next memo"_s);
    EXPECT_TRUE(shows(u"lakes"_s));
    EXPECT_TRUE(has(memo, {}));
    RootScreens::setShared(nullptr);
}

TEST_F(RootViewControllerManagerTest, ATranscriptSaysWhyNobodyCanWriteWhileItsMemoIsConverted) {
    registerTranscriptionEditor();
    screens->memosDidLoad();
    const auto memo = model.newMemo();
    saveSound(memo->currentURL().path(), tone({44100, 1}, 1, 440));
    memo->recalculateFileInfoData();
    memo->setTranscription(SVTranscription({{0, 1, u"rivers"_s}}));
    auto hold = memo->fileLock()->take(nullptr);
    memo->mergeRecordingDescriptions(memo->recordingDescriptionsChangingPosition(0, 0, false),
        {.format = u"wav"_s, .recordingOwnsFiles = true, .useTrashcan = true});
    const auto transcript = make<TranscriptionEditCoordinator>(screens->detailViewController(), memo);
    transcript->startCoordinator();
    settle();
    const auto *text = dynamic_cast<TranscriptionEditViewController &>(*transcript->controller()).textView();
    EXPECT_TRUE(text->isReadOnly());
    const auto isSaid = [&] {
        return std::ranges::any_of(text->parentWidget()->findChildren<QLabel *>(), [](const QLabel *label) {
            return label->isVisible() && label->text() == localizedText("Transcript-Edited");
        });
    };
    EXPECT_TRUE(isSaid());
    EXPECT_TRUE(model.wait([&] { return text->toPlainText() == u"rivers"_s; }));
    EXPECT_TRUE(isSaid());
    hold = {};
    EXPECT_TRUE(model.wait([&] { return !text->isReadOnly(); }));
    EXPECT_FALSE(isSaid());
}

TEST_F(RootViewControllerManagerTest, APhoneThatLiesOnItsSideShowsMemosAndWhatIsFound) {
    RootScreens::setShared(screens.get());
    screens->memosDidLoad();
    for (int i = 0; i < 5; ++i)
        model.newMemo(u"Talk"_s);
    const auto *list = window->findChild<TableView *>();
    ASSERT_TRUE(list);
    const auto isWhole = [](const QWidget *widget, const QRect &part) {
        return widget->visibleRegion().boundingRect().contains(part);
    };
    const auto wholeRows = [&] {
        int count = 0;
        for (const IndexPath &path : list->visibleRows())
            count += isWhole(list->viewport(), list->rectForRow(path));
        return count;
    };
    const auto canPress = [&](const char *name) {
        const auto controls = window->findChildren<Control *>();
        return std::any_of(controls.begin(), controls.end(), [&](const Control *control) {
            return control->accessibleName() == QLatin1String(name) && isWhole(control, control->rect());
        });
    };
    window->resize(720, 330);
    settle();
    EXPECT_EQ(wholeRows(), 2);
    EXPECT_TRUE(canPress("Record"));

    screens->beginSearch(u"talk"_s);
    const auto *field = QApplication::focusWidget();
    ASSERT_TRUE(model.wait([&] { return list->numberOfRows(0) == 5; }));
    // With a keyboard on the screen.
    setDeviceIdiom(DeviceIdiom::Phone);
    window->resize(720, 190);
    settle();
    setDeviceIdiom(DeviceIdiom::Pad);
    EXPECT_TRUE(isWhole(field, field->rect()));
    EXPECT_EQ(wholeRows(), 2);
    // Once it has gone, all is there again.
    window->resize(720, 330);
    settle();
    EXPECT_TRUE(canPress("Settings"));
    RootScreens::setShared(nullptr);
}

TEST_F(RootViewControllerManagerTest, ARecordingOutlastsEveryWidth) {
    screens->memosDidLoad();
    EXPECT_TRUE(screens->presentNewRecordingAndStartRecording(true));
    ASSERT_TRUE(model.wait([&] { return model.coordinator->isRunning(); }));
    const auto memo = model.coordinator->recording();
    EXPECT_EQ(memo, model.list->recordingAtIndex(0));
    EXPECT_EQ(memo->format(), UserDefaults::isCompressNewRecordings() ? u"m4a" : u"wav");
    EXPECT_FALSE(screens->isRecordingControllerHidden());
    for (const int width : {390, 1200, 390}) {
        resize(width);
        EXPECT_GE(detailLeft(), 0);
        EXPECT_TRUE(model.coordinator->isRunning());
    }
    screens->toggleRecording();
    EXPECT_FALSE(model.coordinator->isRunning());
    EXPECT_GT(memo->duration(), 2);
}

TEST_F(RootViewControllerManagerTest, TellsOnceForEachCauseThatRecordingsArentSent) {
    RootScreens::setShared(screens.get());
    registerSettingsScreens();
    SendRecordingsViewController::registerScreen();
    const auto memo = model.newMemo();
    const auto alertAfterSending = [&] {
        EXPECT_FALSE(screens->sendRecordingsToDefaultDestination({memo}));
        settle();
        return std::dynamic_pointer_cast<AlertController>(window->topViewController());
    };
    for (const QString &destination : {u"uploadto:gone"_s, u"uploadto:another"_s}) {
        UserDefaults::setDefaultSendServerDescription(destination);
        const auto alert = alertAfterSending();
        ASSERT_TRUE(alert);
        alert->choose(alert->actions().first());
        settle();
        const auto settings = std::dynamic_pointer_cast<NavigationController>(window->topViewController());
        ASSERT_TRUE(settings);
        EXPECT_TRUE(std::dynamic_pointer_cast<KTUISendSelectorViewController>(settings->topViewController()));
        settings->dismiss(false);
        settle();
        EXPECT_FALSE(alertAfterSending());
    }
    UserDefaults::setDefaultSendServerDescription({});
    RootScreens::setShared(nullptr);
}

TEST_F(RootViewControllerManagerTest, TheKeyboardStaysInTheListWhenAllThatWasChosenIsSent) {
    struct Sending : ViewController, SendScreen {
        void setRecordings(const QList<Recording::Pointer> &recordings) override {
            recordings.first()->setUploadProgress(KTNSProgress::progress());
        }
    };
    const QString name = u"KTUISendSelectorViewController"_s;
    ClassRegistry::shared().add(
        name, [] { return make<Sending>(); }, KTUIControllerPurpose);
    RootScreens::setShared(screens.get());
    screens->memosDidLoad();
    const auto memo = screens->presentNewRecordingAndStartRecording(true);
    ASSERT_TRUE(model.wait([&] { return model.coordinator->isRunning(); }));
    settle(1);
    screens->toggleRecording();
    screens->detailViewController()->setRecording(nullptr);
    ASSERT_TRUE(model.wait([&] { return !memo->hasReadPreventingProgress(); }));
    auto *list = window->findChild<TableView *>();
    for (const bool isSheetOpen : {true, false}) {
        SCOPED_TRACE(isSheetOpen);
        list->setFocus(Qt::TabFocusReason);
        QTest::keyClick(list, Qt::Key_A, Qt::ControlModifier);
        settle();
        for (auto *control : window->findChildren<Control *>())
            if (control->isVisible() && control->accessibleName() == u"Send"_s &&
                !list->isAncestorOf(control))
                control->setFocus(Qt::TabFocusReason);
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
        settle();
        ASSERT_TRUE(memo->uploadProgress());
        const auto sent = [&] {
            memo->uploadProgress()->setProgressFinishedWithError();
            settle();
        };
        if (isSheetOpen)
            sent();
        screens->rootViewController()->dismiss();
        settle();
        if (!isSheetOpen)
            sent();
        EXPECT_TRUE(list->hasFocus());
    }
    ClassRegistry::shared().remove(name, KTUIControllerPurpose);
    RootScreens::setShared(nullptr);
}

TEST_F(RootViewControllerManagerTest, ShowsOtherScreensWhereThereIsRoom) {
    const auto present = [&](bool modally, bool hasOrigin) {
        auto screen = make<ViewController>();
        screens->presentViewController(screen, modally, {.view = hasOrigin ? window.get() : nullptr});
        settle();
        EXPECT_TRUE(screen->isViewInWindow());
        const auto presented = screens->rootViewController()->presentedViewController();
        const bool isPushed = !presented;
        const auto style = isPushed ? Presentation::Style::FullScreen : presented->presentation()->style();
        if (presented)
            screens->rootViewController()->dismiss(false);
        settle();
        return isPushed ? "pushed" : style == Presentation::Style::Popover ? "popover" : "sheet";
    };
    EXPECT_STREQ(present(false, true), "popover");
    EXPECT_STREQ(present(true, false), "sheet");
    EXPECT_STREQ(present(false, false), "sheet");
    resize(390);
    EXPECT_STREQ(present(true, true), "sheet");
    EXPECT_STREQ(present(false, true), "pushed");
}
