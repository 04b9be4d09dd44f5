// Labels: threads
#include "Sonvera/Settings/SettingsHelper.h"

#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Interface/Controllers/KTUIControllerPresenter.h"
#include "InHouseLibrary/Interface/Controllers/KTUIProgressViewController.h"
#include "InHouseLibrary/Interface/Settings/KTUISettingsViewController.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Files/CloudContainer.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"
#include "Sonvera/Settings/TrashViewController.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "SonveraShared/RegisterClasses.h"
#include "SonveraShared/Settings/UserDefaults.h"
#include "Tests/Support/Announcements.h"
#include "Tests/Support/InterfaceTest.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/Sounds.h"

#include <QDir>
#include <QTemporaryDir>

#include <gmock/gmock.h>

#include <semaphore>

namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

/// Takes the first memo only when it may.
class SlowCloud : public CloudContainer {
public:
    using CloudContainer::CloudContainer;
    bool setUbiquitous(bool ubiquitous, const Url &item, const Url &destination, Error *error,
        const std::shared_ptr<FilePresenter> &presenter) override {
        if (isSlow.exchange(false)) {
            isWaiting = true;
            canMove.acquire();
        }
        return CloudContainer::setUbiquitous(ubiquitous, item, destination, error, presenter);
    }
    std::atomic<bool> isSlow = false, isWaiting = false;
    std::binary_semaphore canMove{0};
};

class SettingsHelperTest : public InterfaceTest {
protected:
    SettingsHelperTest() {
        static const bool isRegistered = [] {
            registerSharedClasses();
            registerSettingsScreens();
            return true;
        }();
        Q_UNUSED(isRegistered)
        UserAlert::presenter() = [this](const UserAlert &alert) { alerts << alert.title; };
        list = make<RecordingListWithDBStorage>(folder.filePath(u"memos.sql"_s));
        RecordingList::setSharedRecordingList(list);
        window->setRootViewController(make<ViewController>());
    }
    ~SettingsHelperTest() override {
        window.reset();
        finishWork();
        list->closeDatabase();
        RecordingList::setSharedRecordingList(nullptr);
        UserAlert::presenter() = {};
        QDir(MemoFolders::documentsReferencePath()).removeRecursively();
        Containers::reset();
        KTNSFileManagerTrash::defaultManager()->emptyTrashAndReturnError();
    }

    static void finishWork() {
        for (int i = 0; i < 4; ++i) {
            RecordingList::listOperationQueue()->drain();
            MemoWork::fileOperationQueue()->drain();
            DispatchQueue::global()->drain();
            settle(0.2);
        }
    }
    bool wait(const std::function<bool()> &condition) { return MainLoop::shared().runUntil(condition, 60); }
    Recording::Pointer addMemo(const QString &title, double frequency = 440) {
        const Url file = Url::fromFilePath(folder.filePath(title + u".m4a"_s), false);
        saveSound(file.path(), tone({44100, 1}, 0.3, frequency));
        return addFile(file);
    }
    Recording::Pointer addFile(const Url &file) {
        const auto memo = list->addRecordingFromURL(file);
        EXPECT_TRUE(memo);
        finishWork();
        return memo;
    }
    QStringList titles() const {
        QStringList titles;
        for (const auto &memo : list->arrayCopy())
            titles << memo->title();
        return titles;
    }

    const std::shared_ptr<SettingsHelper> helper = make<SettingsHelper>();
    const QTemporaryDir folder;
    RecordingListWithDBStorage::Pointer list;
    QStringList alerts;
};

TEST_F(SettingsHelperTest, KnowsEverythingThatTheSettingsName) {
    // Rows for these come with them.
    const QStringList notBuiltYet{
        u"KTUISendSelectorViewController"_s, u"TranscriptionServiceSelectorViewController"_s};
    QVariantList entries = settingsDescriptionFromFile(u"Root"_s).value(u"PreferenceSpecifiers"_s).toList();
    ASSERT_FALSE(entries.isEmpty());
    for (qsizetype i = 0; i < entries.size(); ++i) {
        const QVariantMap entry = entries[i].toMap();
        entries << entry.value(u"PreferenceSpecifiers"_s).toList();
        for (const QString &key : {u"Condition"_s, u"Selector"_s, u"OnValueChanged"_s}) {
            const QString method = entry.value(key).toString();
            EXPECT_TRUE(method.isEmpty() || helper->knowsMethod(method)) << qPrintable(method);
        }
        for (const QVariant &value : entry) {
            if (value.toString().startsWith(u"@selector:"))
                EXPECT_TRUE(helper->knowsMethod(value.toString().mid(10))) << qPrintable(value.toString());
        }
        const QString screen = entry.value(u"Class"_s).toString(),
                      slider = entry.value(u"SliderClass"_s).toString();
        EXPECT_TRUE(screen.isEmpty() || notBuiltYet.contains(screen) || KT_controllerWithIdentifier(screen))
            << qPrintable(screen);
        EXPECT_TRUE(slider.isEmpty() || ClassRegistry::shared().make<KTUISliderClass>(slider))
            << qPrintable(slider);
    }
}

TEST_F(SettingsHelperTest, ResetsAllButWhereTheMemosAre) {
    UserDefaults::setAlwaysDeleteMemo(true);
    UserDefaults::setUseiCloud(true);
    UserDefaults::setDefaultInputAudioSource("microphone");
    UserDefaults::setDefaultSendServerDescription(u"server"_s);
    UserDefaults::setWebDAVPassword(u"secret"_s);
    QStringList keys;
    const Observation observation = NotificationCenter::defaultCenter().addObserver(
        kKTSettingsChangedNotification, [&](const Notification &notice) {
            keys = notice.userInfo.value(KTSettingsChangedNotificationKeyKeySet).toStringList();
        });
    const auto pending = std::make_shared<QVariantMap>(QVariantMap{{u"DefaultStereo"_s, true}});
    helper->callMethod(u"resetSettings:"_s, {nullptr, pending});
    EXPECT_THAT(keys, UnorderedElementsAre(u"AlwaysDelete"_s, u"InputAudioSource"_s, u"DefaultSendServer"_s));
    EXPECT_FALSE(UserDefaults::isAlwaysDeleteMemo());
    EXPECT_TRUE(UserDefaults::defaultInputAudioSource().isEmpty());
    EXPECT_TRUE(UserDefaults::defaultSendServerDescription().isEmpty());
    EXPECT_EQ(UserDefaults::webDAVPassword(), u"secret"_s);
    EXPECT_TRUE(UserDefaults::isUseiCloud());
    EXPECT_TRUE(pending->isEmpty());
    UserDefaults::setUseiCloud(false);
}

TEST_F(SettingsHelperTest, SharesMemosNoMoreOpenlyThanTheSettingsShow) {
    UserDefaults::setWebDAVServerRequiresAuthentication(false);
    const auto pending = std::make_shared<QVariantMap>(QVariantMap{{u"HTTPAuthReq"_s, true}});
    helper->callMethod(u"shareMemos"_s, {nullptr, pending});
    EXPECT_TRUE(UserDefaults::isWebDAVServerRequiresAuthentication());
    EXPECT_FALSE(UserDefaults::isWebDAVServerEnabled());
    UserDefaults::setWebDAVServerRequiresAuthentication(false);
    pending->insert(u"HTTPServerEnabled"_s, true);
    helper->callMethod(u"shareMemos"_s, {nullptr, pending});
    EXPECT_TRUE(UserDefaults::isWebDAVServerRequiresAuthentication());
    EXPECT_TRUE(UserDefaults::isWebDAVServerEnabled());
    UserDefaults::setWebDAVServerEnabled(false);
}

TEST_F(SettingsHelperTest, KeepsPortsWhereAProgramMayListen) {
    for (const auto &[given, port] : {std::pair(80, 1024), {8080, 8080}, {70000, 65535}}) {
        const auto values = std::make_shared<QVariantMap>(QVariantMap{{u"HTTPPort"_s, qint64(given)}});
        helper->callMethod(u"correctPort"_s, {nullptr, values});
        EXPECT_EQ(values->value(u"HTTPPort"_s), port);
    }
}

TEST_F(SettingsHelperTest, RemovesMemosThatAreThereTwice) {
    const auto memo = addMemo(u"Walk"_s);
    // The file says what the memo is.
    EXPECT_TRUE(memo->forceCommitToFile());
    const auto copyOf = [&](const QString &name) {
        const QString copy = folder.filePath(name);
        EXPECT_TRUE(QFile::copy(memo->currentURL().path(), copy));
        return addFile(Url::fromFilePath(copy, false));
    };
    const auto same = copyOf(u"1.m4a"_s), other = copyOf(u"2.m4a"_s), marked = copyOf(u"3.m4a"_s);
    other->setTags(u"work"_s);
    marked->setTranscription(SVTranscription(QList<SVTranscriptionSegment>{{0, 0.1, u"Words"_s}}));
    addMemo(u"Sea"_s, 880);
    finishWork();
    ASSERT_EQ(list->count(), 5);
    // The memo that is shown can't go, wherever it stands in the list.
    const auto shown = list->arrayCopy().indexOf(memo) > list->arrayCopy().indexOf(same) ? memo : same;
    const auto coordinator = RecordingAudioManager::sharedRecordingAudioManager();
    coordinator->setRecording(shown);

    helper->callMethod(u"cleanUpMemos"_s);
    ASSERT_TRUE(wait([&] { return !alerts.isEmpty(); }));
    EXPECT_THAT(alerts, ElementsAre(u"1 memo removed"_s));
    finishWork();
    EXPECT_EQ(list->count(), 4);
    EXPECT_NE(memo->isDeleted(), same->isDeleted());
    EXPECT_FALSE(shown->isDeleted());
    coordinator->setRecording(nullptr);
    EXPECT_EQ(KTNSFileManagerTrash::defaultManager()->recentList()->count(), 1);
}

TEST_F(SettingsHelperTest, FindsFilesThatNoMemoHas) {
    saveSound(MemoFolders::absoluteFilePathFor(u"Lost.m4a"_s), tone({44100, 1}, 0.3, 440));
    helper->callMethod(u"findLostMemos"_s);
    ASSERT_TRUE(wait([&] { return !alerts.isEmpty(); }));
    EXPECT_THAT(alerts, ElementsAre(u"1 memo found"_s));
    EXPECT_THAT(titles(), ElementsAre(u"Lost"_s));
}

TEST_F(SettingsHelperTest, DoesNotTakeAFolderThatCannotBeReadForOneWithoutMemos) {
    const QString place = MemoFolders::documentsReferencePath();
    QDir(place).removeRecursively();
    ASSERT_TRUE(FileManager::defaultManager().writeFile("no folder", place));
    helper->callMethod(u"findLostMemos"_s);
    EXPECT_TRUE(wait([&] { return !alerts.isEmpty(); }));
    EXPECT_THAT(alerts, ElementsAre(u"Looking for memos failed"_s));
    EXPECT_TRUE(QFile::remove(place));
}

TEST_F(SettingsHelperTest, TheTrashGivesBackAndDeletes) {
    for (const QString &title : {u"Walk"_s, u"Sea"_s})
        list->eraseAndRemoveRecording(addMemo(title));
    const Url named = Url::fromFilePath(folder.filePath(u"voice-17.m4a"_s), false);
    saveSound(named.path(), tone({44100, 1}, 0.3, 440));
    RecordingFile::recordingFileWithURL(named)->saveMetadata({{RecordingFileMetadataKeyTitle, u"Choir"_s}});
    list->eraseAndRemoveRecording(addFile(named));
    const QString picture = folder.filePath(u"Picture.png"_s);
    FileManager::defaultManager().writeFile("colours", picture);
    const auto trash = KTNSFileManagerTrash::defaultManager();
    ASSERT_TRUE(wait([&] { return trash->recentList()->count() == 3; }));
    const Date together = Date::now().addingSeconds(-60);
    // The newest stands first, and becomes the oldest.
    for (const double seconds : {0.0, 0.1, 0.2})
        trash->recentList()->setDate(together.addingSeconds(seconds), 0);
    trash->urlForTrashingItemAtFileURL(Url::fromFilePath(picture, false));

    const auto screen = make<TrashViewController>();
    window->setRootViewController(make<NavigationController>(screen));
    auto *table = screen->tableView();
    const auto names = [&] {
        QStringList names;
        for (int row = 0; row < table->numberOfRows(0); ++row)
            names << table->cellForRow({0, row})->text();
        return names;
    };
    ASSERT_TRUE(wait([&] { return table->numberOfRows(0) == 4; }));
    EXPECT_THAT(names(), ElementsAre(u"Picture"_s, u"Choir"_s, u"Sea"_s, u"Walk"_s));
    EXPECT_TRUE(table->cellForRow({0, 0})->detailText().startsWith(u"Will be deleted on "));
    const auto check = [&](const QStringList &wanted) {
        for (int row = 0; row < table->numberOfRows(0); ++row) {
            if (wanted.contains(table->cellForRow({0, row})->text()))
                QTest::mouseClick(
                    table->viewport(), Qt::LeftButton, {}, table->rectForRow({0, row}).center());
        }
        settle();
    };
    const auto items = screen->navigationItem()->toolbarItems();
    const auto restore = items[1], remove = items[2], empty = screen->navigationItem()->rightItems()[0];
    EXPECT_FALSE(restore->isEnabled() || remove->isEnabled());

    check({u"Walk"_s, u"Picture"_s});
    Announcements heard;
    restore->perform();
    restore->perform();
    // What can't be a memo stays.
    ASSERT_TRUE(wait([&] { return table->numberOfRows(0) == 3 && !alerts.isEmpty(); }));
    EXPECT_THAT(heard.take(), ElementsAre(u"“Walk” is back in the list"_s));
    EXPECT_THAT(titles(), ElementsAre(u"Walk"_s));

    const auto answer = [&] {
        settle();
        const auto question = std::dynamic_pointer_cast<AlertController>(window->topViewController());
        ASSERT_TRUE(question);
        question->choose(question->actions()[0]);
        settle();
    };
    table->deselectAll();
    check({u"Sea"_s});
    remove->perform();
    answer();
    ASSERT_TRUE(wait([&] { return table->numberOfRows(0) == 2; }));
    EXPECT_THAT(names(), UnorderedElementsAre(u"Choir"_s, u"Picture"_s));
    empty->perform();
    answer();
    ASSERT_TRUE(wait([&] { return table->numberOfRows(0) == 0; }));
    EXPECT_EQ(trash->recentList()->count(), 0);
    EXPECT_EQ(list->count(), 1);
}

TEST_F(SettingsHelperTest, WhatIsBeingRestoredIsNotEmptiedWithTheTrash) {
    for (const QString &title : {u"Walk"_s, u"Sea"_s})
        addMemo(title);
    list->eraseAndRemoveRecordings(list->arrayCopy());
    finishWork();
    const auto trash = KTNSFileManagerTrash::defaultManager();
    const QString picture = folder.filePath(u"Picture.png"_s), later = folder.filePath(u"Later.txt"_s);
    FileManager::defaultManager().writeFile("colours", picture);
    trash->urlForTrashingItemAtFileURL(Url::fromFilePath(picture, false));
    const auto screen = make<TrashViewController>();
    window->setRootViewController(make<NavigationController>(screen));
    auto *table = screen->tableView();
    ASSERT_TRUE(wait([&] { return table->numberOfRows(0) == 3; }));
    const auto restoreAndEmpty = [&](const QString &title) {
        for (int row = 0; row < table->numberOfRows(0); ++row)
            if (table->cellForRow({0, row})->text() == title)
                QTest::mouseClick(
                    table->viewport(), Qt::LeftButton, {}, table->rectForRow({0, row}).center());
        settle();
        // As while a long import runs.
        WorkNotes::queue()->suspend();
        screen->navigationItem()->toolbarItems()[1]->perform();
        bool hasEnded = false, isAsked = false;
        TrashViewController::emptyTrash([&] { hasEnded = true; });
        TrashViewController::updateTrashSize([&] { isAsked = true; });
        EXPECT_TRUE(wait([&] { return isAsked; }));
        FileManager::defaultManager().writeFile("words", later);
        trash->urlForTrashingItemAtFileURL(Url::fromFilePath(later, false));
        WorkNotes::queue()->resume();
        EXPECT_TRUE(wait([&] { return hasEnded; }));
        finishWork();
    };
    // It can't be a memo, which the user learns only now.
    restoreAndEmpty(u"Picture"_s);
    EXPECT_EQ(trash->recentList()->count(), 4);
    restoreAndEmpty(u"Walk"_s);
    EXPECT_EQ(trash->recentList()->count(), 1) << "what was thrown away later";
    EXPECT_EQ(titles(), QStringList{u"Walk"_s});
}

TEST_F(SettingsHelperTest, AMemoOfSeveralFilesIsOneItemOfTheTrash) {
    // Deleted later, with files of the same names.
    const auto deleteMemo = [&](double seconds) {
        const auto memo = addMemo(u"Talk"_s);
        const Url part =
            memo->currentURL().deletingLastPathComponent().appendingPathComponent(u"Talk 2.wav"_s);
        saveSound(part.path(), tone({44100, 1}, seconds, 880));
        memo->insertFileDescriptionAtPosition(0.3, std::make_shared<QString>(part.lastPathComponent()));
        memo->updateFileDescriptionAtIndex(1, seconds);
        ASSERT_TRUE(memo->commitSynchronously(true));
        list->eraseAndRemoveRecording(memo);
        finishWork();
        MainLoop::shared().advance(60);
    };
    deleteMemo(1);
    deleteMemo(2);
    deleteMemo(3);
    const auto trash = KTNSFileManagerTrash::defaultManager();
    ASSERT_EQ(trash->recentList()->count(), 6);
    const auto screen = make<TrashViewController>();
    window->setRootViewController(make<NavigationController>(screen));
    auto *table = screen->tableView();
    ASSERT_TRUE(wait([&] { return table->numberOfRows(0) == 3; }));
    const auto choose = [&](int row, int button) {
        QTest::mouseClick(table->viewport(), Qt::LeftButton, {}, table->rectForRow({0, row}).center());
        settle();
        screen->navigationItem()->toolbarItems()[button]->perform();
    };
    // What was deleted last stands first.
    choose(1, 1);
    ASSERT_TRUE(wait([&] { return table->numberOfRows(0) == 2; }));
    finishWork();
    ASSERT_EQ(list->count(), 1);
    EXPECT_NEAR(list->arrayCopy().front()->duration(), 2.3, 0.05);
    const QList<SoundPart> parts = list->arrayCopy().front()->soundParts();
    ASSERT_EQ(parts.size(), 2);
    EXPECT_NEAR(RecordingFile::recordingFileWithURL(parts[1].file)
                    ->loadAudioPropertiesAndReturnError()[u"duration"_s]
                    .toDouble(),
        2, 0.05);
    EXPECT_EQ(trash->recentList()->count(), 4);

    table->deselectAll();
    choose(0, 2);
    settle();
    const auto question = std::dynamic_pointer_cast<AlertController>(window->topViewController());
    ASSERT_TRUE(question);
    question->choose(question->actions()[0]);
    settle();
    ASSERT_TRUE(wait([&] { return table->numberOfRows(0) == 1; }));
    EXPECT_EQ(trash->recentList()->count(), 2);
}

TEST_F(SettingsHelperTest, AnotherMemoInTheTrashIsNoPartOfOneThatLacksAFileOfItsName) {
    const auto other = addMemo(u"Talk 2"_s);
    ASSERT_TRUE(other->forceCommitToFile());
    const auto name = std::make_shared<QString>(other->fileName());
    list->eraseAndRemoveRecording(other);
    finishWork();
    MainLoop::shared().advance(3600);
    const auto memo = addMemo(u"Talk"_s);
    memo->insertFileDescriptionAtPosition(0.3, name);
    memo->updateFileDescriptionAtIndex(1, 0.3);
    ASSERT_TRUE(memo->commitSynchronously(true));
    list->eraseAndRemoveRecording(memo);
    finishWork();
    const auto screen = make<TrashViewController>();
    window->setRootViewController(make<NavigationController>(screen));
    EXPECT_TRUE(wait([&] { return screen->tableView()->numberOfRows(0) == 2; }));
}

TEST_F(SettingsHelperTest, CopiesOfRecordingsStandApartInTheTrash) {
    const auto trash = KTNSFileManagerTrash::defaultManager();
    const Url copy = trash->baseURL().appendingPathComponent(u"Talk.wav"_s);
    saveSound(copy.path(), tone({44100, 1}, 2, 440));
    trash->registerItemAtFileURL(copy);
    const auto screen = make<TrashViewController>();
    window->setRootViewController(make<NavigationController>(screen));
    auto *table = screen->tableView();
    ASSERT_TRUE(wait([&] { return table->numberOfSections() == 2; }));
    EXPECT_EQ(table->numberOfRows(0), 0);
    EXPECT_EQ(table->cellForRow({1, 0})->text(), u"Talk"_s);
    QTest::keyClick(table, Qt::Key_A, Qt::ControlModifier);
    EXPECT_TRUE(table->indexPathsForSelectedRows().isEmpty());

    QTest::mouseClick(table->viewport(), Qt::LeftButton, {}, table->rectForRow({1, 0}).center());
    settle();
    screen->navigationItem()->toolbarItems()[1]->perform();
    ASSERT_TRUE(wait([&] { return list->count() == 1; }));
    // As soon as it is in the list.
    EXPECT_NEAR(list->arrayCopy().front()->duration(), 2, 0.1);
    ASSERT_TRUE(wait([&] { return table->numberOfSections() == 1; }));
}

TEST_F(SettingsHelperTest, AllDeletedMemosComeBackWithoutWhatTheyWereBeforeAConversion) {
    const auto converted = addMemo(u"Walk"_s), other = addMemo(u"Sea"_s, 330);
    converted->setStar(1);
    ASSERT_TRUE(converted->commitSynchronously(true));
    ASSERT_TRUE(converted->convertToAAC(22050));
    ASSERT_TRUE(wait([&] { return !converted->convertionProgress(); }));
    finishWork();
    const auto chosen = [&](int rows) {
        const auto screen = make<TrashViewController>();
        window->setRootViewController(make<NavigationController>(screen));
        auto *table = screen->tableView();
        EXPECT_TRUE(wait([&] { return table->numberOfRows(0) == rows; }));
        screen->navigationItem()->toolbarItems()[0]->perform();
        QStringList titles;
        for (int row = 0; row < table->numberOfRows(0); ++row) {
            const auto *cell = table->cellForRow({0, row});
            EXPECT_NE(table->isRowSelected({0, row}),
                cell->detailText().startsWith(u"Before it was changed · 0:00"_s));
            if (table->isRowSelected({0, row}))
                titles << cell->text();
        }
        return titles;
    };
    EXPECT_THAT(chosen(1), ElementsAre());
    list->eraseAndRemoveRecording(other);
    finishWork();
    EXPECT_THAT(chosen(2), ElementsAre(u"Sea"_s));
    list->eraseAndRemoveRecording(converted);
    finishWork();
    EXPECT_THAT(chosen(3), UnorderedElementsAre(u"Sea"_s, u"Walk"_s));
}

TEST_F(SettingsHelperTest, MemosFollowTheChoiceOfTheCloud) {
    const auto choose = [&](bool isUsed) {
        const auto settings = make<ViewController>();
        window->rootViewController()->present(settings, false);
        settle();
        UserDefaults::setUseiCloud(isUsed);
        settings->dismiss();
        settle();
    };
    const auto memo = addMemo(u"Walk"_s);
    // Without a cloud, nothing moves, and the choice goes back.
    choose(true);
    ASSERT_TRUE(wait([&] { return !alerts.isEmpty(); }));
    EXPECT_FALSE(UserDefaults::isUseiCloud());
    EXPECT_FALSE(memo->isCurrentURLUbiquitous());

    QDir().mkpath(folder.filePath(u"cloud/Documents"_s));
    const auto cloud = make<SlowCloud>(Url::fromFilePath(folder.filePath(u"cloud"_s), true));
    CloudContainer::setShared(cloud);
    // Who finds that it takes too long gives up.
    alerts.clear();
    cloud->isSlow = true;
    choose(true);
    ASSERT_TRUE(wait([&] { return cloud->isWaiting.load(); }));
    settle();
    const auto sheet = std::dynamic_pointer_cast<NavigationController>(window->topViewController());
    const auto moving =
        std::dynamic_pointer_cast<KTUIProgressViewController>(sheet ? sheet->topViewController() : nullptr);
    if (moving)
        moving->cancelAction();
    // Something else is told meanwhile, and stays until it was read.
    const auto told =
        KTUIAlertControllerManager::infoAlertControllerWithTitle(u"Other"_s, {})->tryPresentInKeyWindow();
    settle();
    cloud->canMove.release();
    ASSERT_TRUE(moving);
    finishWork();
    ASSERT_EQ(window->topViewController(), told);
    told->choose(told->actions().first());
    settle();
    finishWork();
    EXPECT_FALSE(UserDefaults::isUseiCloud());
    EXPECT_FALSE(memo->isCurrentURLUbiquitous());
    EXPECT_EQ(alerts, QStringList());
    EXPECT_NE(window->topViewController(), sheet);

    choose(true);
    ASSERT_TRUE(wait([&] { return memo->isCurrentURLUbiquitous(); }));
    // Asked as soon as no memo is on its way.
    const auto answer = [&](qsizetype action) {
        std::shared_ptr<AlertController> question;
        ASSERT_TRUE(wait([&] {
            question = std::dynamic_pointer_cast<AlertController>(window->topViewController());
            return question != nullptr;
        }));
        question->choose(question->actions()[action]);
        settle();
    };
    choose(false);
    answer(2);
    EXPECT_TRUE(UserDefaults::isUseiCloud());
    EXPECT_TRUE(list->useiCloud());
    choose(false);
    answer(0);
    ASSERT_TRUE(wait([&] { return !memo->isCurrentURLUbiquitous(); }));
    EXPECT_FALSE(UserDefaults::isUseiCloud());

    // Another choice while the memos are still on their way.
    finishWork();
    for (const bool isUsed : {true, false}) {
        UserDefaults::setUseiCloud(isUsed);
        MainLoop::shared().runPending();
    }
    answer(0);
    ASSERT_TRUE(wait([&] { return !memo->isCurrentURLUbiquitous(); }));
    finishWork();
    EXPECT_FALSE(list->useiCloud());
    CloudContainer::setShared(nullptr);
}

} // namespace
