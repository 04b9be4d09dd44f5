// What the window needs of a processor while a memo plays, and while one is recorded; with many bookmarks,
// too, and hidden.

#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Platform/Interface/Window.h"
#include "Sonvera/Launch/RootViewControllerManager.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "SonveraShared/Settings/UserDefaults.h"
#include "Tests/Bench/Hour.h"

#include <QApplication>
#include <QTemporaryDir>

#include <ctime>

namespace {
double busySeconds() {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
}
} // namespace

int main(int argc, char **argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    qputenv("QT_SCALE_FACTOR", "2");
    const QTemporaryDir home;
    qputenv("SONVERA_HOME", home.path().toUtf8());
    const QApplication application(argc, argv);
    const auto devices = std::make_shared<SimulatedAudioDevices>();
    devices->setGenerator([](float *sound, qint64 frames, qint64 position, AudioFormat format) {
        for (qint64 frame = 0; frame < frames; ++frame)
            std::fill_n(sound + frame * format.channels, format.channels,
                float(std::sin(double(position + frame) / 10) * std::sin(double(position + frame) / 9000)));
    });
    AudioSession::setShared(make<AudioSession>(devices));
    UserDefaults::setCompressNewRecordings(false);
    UserDefaults::setShowStartupTips(false);
    auto &loop = MainLoop::shared();
    const auto list = make<RecordingListWithDBStorage>(home.filePath(u"memos.sql"_s));
    const auto coordinator = make<RecordingAudioManager>();
    coordinator->setRecordingList(list);
    const auto session = make<RecordingSession>(coordinator);
    const auto screens = make<RootViewControllerManager>(list, session);
    screens->memosDidLoad();
    Window window;
    window.resize(1200, 800);
    window.setRootViewController(screens->rootViewController());
    window.show();

    const auto measure = [&](const char *name) {
        constexpr double Seconds = 10;
        loop.runUntil([] { return false; }, 1);
        const double before = busySeconds();
        loop.runUntil([] { return false; }, Seconds);
        std::printf("%-32s %5.1f %%%s\n", name, (busySeconds() - before) / Seconds * 100,
            coordinator->isRunning() ? "" : ", NOT RUNNING");
    };
    const auto addBookmarks = [&](int count, double length) {
        const auto bookmarks = coordinator->recording()->bookmarks();
        for (int i = 0; i < count; ++i)
            bookmarks->addBookmarkAtPosition(i * length / count);
    };

    const auto memo = session->beginNew();
    session->record();
    loop.runUntil([&] { return coordinator->isTaking(); }, 10);
    measure("recording");
    window.hide();
    measure("recording, hidden");
    window.show();
    addBookmarks(5000, 10);
    measure("recording, 5,000 bookmarks");
    session->finish();

    const QString path = home.filePath(u"hour.wav"_s);
    makeHour(path);
    const auto hour = list->addRecording();
    hour->setFileName(u"hour.wav"_s, false);
    QFile::rename(path, hour->currentURL().path());
    hour->recalculateFileInfoData();
    screens->presentRecordingAndStartPlaying(hour, true);
    loop.runUntil([&] { return coordinator->isRunning(); }, 10);
    measure("playing");
    addBookmarks(5000, 3600);
    measure("playing, 5,000 bookmarks");
    coordinator->setRecording(nullptr);
    list->closeDatabase();
}
