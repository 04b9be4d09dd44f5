// The memo list's screen with 10,000 memos: how long each thing that a user does holds up the main thread at
// most, and in all.

#include "Platform/AudioDevices/AudioSession.h"
#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Window.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Sonvera/MemoActions/MemoDeletion.h"
#include "Sonvera/MemoList/FileListViewController.h"
#include "Sonvera/MemoList/SearchWithFilterController.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Bench/MainThreadTimes.h"

#include <QScrollBar>
#include <QTemporaryDir>

#include <sqlite3.h>

namespace {

void fill(const QString &path) {
    RecordingDatabase::open(path);
    sqlite3 *database = nullptr;
    sqlite3_open(path.toUtf8().constData(), &database);
    sqlite3_exec(database,
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<10000) "
        "INSERT INTO recordings "
        "(uid,title,fileName,date,playTime,channelsCount,sampleRate,fileSize,star,tags,"
        "ubiquitous,fileModified,reminderDate,reminderActive,transcription) "
        "SELECT 'U-'||i,'Memo '||i,'Memo '||i||'.m4a',600000000+i*7919%10000,i,1,44100,i*1000,i%3,'\"work\"',"
        "-1,600000000,0,0,replace(hex(zeroblob(100)),'00','so we talked on ')||i FROM n",
        nullptr, nullptr, nullptr);
    sqlite3_close(database);
}

} // namespace

int main(int argc, char **argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    qputenv("QT_SCALE_FACTOR", "2");
    const QTemporaryDir home;
    qputenv("SONVERA_HOME", home.path().toUtf8());
    MainThreadTimes application(argc, argv);
    AudioSession::setShared(make<AudioSession>(std::make_shared<SimulatedAudioDevices>()));
    const QString path = home.filePath(u"recordingsdb.sql"_s);
    fill(path);

    Window window;
    window.resize(1200, 800);
    window.show();
    RecordingListWithDBStorage::Pointer list = make<RecordingListWithDBStorage>();
    const auto coordinator = make<RecordingAudioManager>();
    coordinator->setRecordingList(list);
    const auto screen = make<FileListViewController>(list, coordinator);
    window.setRootViewController(make<NavigationController>(screen));
    auto &loop = MainLoop::shared();
    loop.runUntil([] { return false; }, 0.5);

    const auto measure = [&](
                             const char *name, const std::function<void()> &act,
                             const std::function<bool()> &isDone = [] { return true; }) {
        application.measure(name, act, isDone);
    };
    const auto count = [&](qsizetype number) {
        return [&screen, number] { return screen->rows().size() == number; };
    };

    // The program reads the database beside its main thread.
    measure(
        "load", [&] { DispatchQueue::global()->async([&] { list->setDatabasePath(path); }); }, count(10000));
    auto *bar = screen->tableView()->verticalScrollBar();
    measure("scroll through 100 pages", [&] {
        for (int page = 0; page < 100; ++page)
            QMetaObject::invokeMethod(
                bar,
                [&, page] {
                    bar->setValue(page * 6000);
                    screen->tableView()->viewport()->repaint();
                },
                Qt::QueuedConnection);
    });
    measure(
        "search", [&] { screen->searchController()->setText(u"memo"_s); },
        [&] { return screen->isSearching(); });
    measure(
        "search for one", [&] { screen->searchController()->setText(u"on 1234"_s); },
        [&] { return screen->rows().size() < 100; });
    measure(
        "end the search", [&] { screen->searchController()->setText({}); }, count(10000));
    measure("sort by title", [&] { list->setRecordingsSortingType(1); });
    screen->setSelecting(true);
    measure("select all", [&] { screen->selectAllAction(); });
    measure("select none", [&] { screen->selectNoneAction(); });
    const auto selected = list->array().mid(4000, 1000);
    for (int index = 4000; index < 5000; ++index)
        FileManager::defaultManager().writeFile(
            QByteArray(100'000, 'x'), list->recordingAtIndex(index)->currentURL().path());
    measure("select 1,000", [&] { screen->addElementsToSelection(selected); });
    screen->navigationItem()->toolbarItems().last()->perform();
    loop.runUntil([] { return false; }, 0.5);
    const auto question = std::dynamic_pointer_cast<AlertController>(window.topViewController());
    measure(
        "delete 1,000", [&] { question->choose(question->actions().last()); },
        [&] { return list->count() == 9000; });
    list->closeDatabase();
    return 0;
}
