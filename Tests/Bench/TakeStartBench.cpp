// How long the main thread is held up by recording into a memo, take after take, in milliseconds. Given a
// folder, the program's files are there, such as on a slow disk; with another argument, a file in which the
// seconds are written that the disk takes for each answer once the program has started.

#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Platform/Interface/Window.h"
#include "Sonvera/Launch/RootViewControllerManager.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QTemporaryDir>

#include <cmath>
#include <cstdio>

namespace {
/// Prints the longest time in which nothing else could run here until it's done, and when that was.
void measure(const char *name, const std::function<void()> &act, const std::function<bool()> &isDone) {
    auto &loop = MainLoop::shared();
    QElapsedTimer whole, pause;
    double longest = 0;
    const auto look = [&] {
        longest = std::max(longest, double(pause.nsecsElapsed()) / 1e6);
        pause.start();
    };
    whole.start();
    pause.start();
    const Timer timer = loop.repeat(0.001, look);
    act();
    look();
    const bool isComplete = loop.runUntil(isDone, 120);
    look();
    const qint64 elapsed = whole.elapsed();
    loop.runUntil([] { return false; }, 3);
    std::printf("%-24s held up for %6.0f ms, done after %6lld ms%s\n", name, longest, (long long)elapsed,
        isComplete ? "" : ", NOT COMPLETE");
    std::fflush(stdout);
}
} // namespace

int main(int argc, char **argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QTemporaryDir home(argc > 1 ? QString::fromUtf8(argv[1]) + u"/XXXXXX"_s : QString());
    qputenv("SONVERA_HOME", home.path().toUtf8());
    const QApplication application(argc, argv);
    const auto setDelay = [&](const char *seconds) {
        QFile file(QString::fromUtf8(argc > 2 ? argv[2] : ""));
        if (argc > 2 && file.open(QFile::WriteOnly))
            file.write(seconds);
    };
    const auto devices = std::make_shared<SimulatedAudioDevices>();
    devices->setGenerator([](float *sound, qint64 frames, qint64 position, AudioFormat format) {
        for (qint64 frame = 0; frame < frames; ++frame)
            std::fill_n(sound + frame * format.channels, format.channels,
                float(std::sin(double(position + frame) / 10)));
    });
    AudioSession::setShared(make<AudioSession>(devices));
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
    loop.runUntil([] { return false; }, 1);

    const auto isTaking = [&] { return coordinator->isTaking(); };
    const auto isIdle = [&] { return !coordinator->isRunning(); };
    const auto record = [&] { session->record(); };
    setDelay("0.3");
    measure(
        "new memo", [&] { session->beginNew(); }, [] { return true; });
    measure("first take", record, isTaking);
    measure(
        "pause", [&] { session->starter()->stop(); }, isIdle);
    measure("go on", record, isTaking);
    measure(
        "pause", [&] { session->starter()->stop(); }, isIdle);
    UserDefaults::setAlwaysInsertAudio(true);
    coordinator->setPosition(2);
    measure("take within the memo", record, isTaking);
    measure(
        "end", [&] { session->finish(); }, isIdle);
    setDelay("0");
    loop.runUntil([] { return false; }, 5);
    std::printf("%.1f s of sound\n", coordinator->recording()->duration());
    list->closeDatabase();
}
