#include "InHouseLibrary/Accounts/CloudAccountTypes.h"
#include "InHouseLibrary/Interface/Images/KTUIImageUtilities.h"
#include "InHouseLibrary/Usage/CrashReports.h"
#include "InHouseLibrary/Usage/MakerServices.h"
#include "Platform/AudioDevices/AudioSession.h"
#include "Platform/AudioDevices/PulseAudioDevices.h"
#include "Platform/Files/FileReading.h"
#include "Platform/Interface/DeviceIdiom.h"
#include "Platform/Interface/Theme.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/PlainNumbers.h"
#include "Platform/Linux/ActivationToken.h"
#include "Platform/Linux/DesktopMail.h"
#include "Platform/Linux/FileDialogs.h"
#include "Platform/Linux/FreedMemory.h"
#include "Platform/Linux/LifecycleMonitor.h"
#include "Platform/Linux/ScreenKeyboard.h"
#include "Platform/Linux/SilentBus.h"
#include "Platform/Linux/SingleInstance.h"
#include "Platform/Linux/X11Desktop.h"
#include "Platform/Settings/Bundle.h"
#include "Quillar/Quillar.h"
#include "Sonvera/Launch/SonveraAppDelegate.h"
#include "Sonvera/Lock/PasswordEncryption.h"
#include "Sonvera/Sending/SendRecordingsViewController.h"
#include "Sonvera/ServiceClients/RegisterServiceClients.h"
#include "Sonvera/Serving/MemoSharing.h"
#include "Sonvera/Settings/SettingsHelper.h"
#include "Sonvera/Transcription/TranscriptionEditCoordinator.h"
#include "Sonvera/Transcription/TranscriptionEditViewController.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "SonveraShared/RegisterClasses.h"
#include "SonveraShared/Settings/UserDefaults.h"
#include "SonveraShared/Transcription/WhisperRecognizer.h"

#include <QApplication>
#include <QDir>
#include <QScreen>
#include <QSocketNotifier>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <sys/signalfd.h>

namespace {
// Qt ends the process with a page of text when it finds no display; a user needs one line.
void sayThatNoDisplayAnswers(QtMsgType type, const QMessageLogContext &, const QString &) {
    if (type != QtFatalMsg)
        return;
    std::fputs("Sonvera needs a display, and none can be reached.\n", stderr);
    std::_Exit(EXIT_FAILURE);
}

// Signals that ask the program to end arrive as events, so that it quits as if its window had been closed.
int endingSignals() {
    sigset_t signals;
    sigemptyset(&signals);
    for (int signal : {SIGINT, SIGTERM, SIGHUP})
        sigaddset(&signals, signal);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    return signalfd(-1, &signals, SFD_CLOEXEC | SFD_NONBLOCK);
}
} // namespace

int main(int argc, char **argv) {
    giveFreedMemoryBack();
    const int signals = endingSignals();
    // A file that may not grow any more fails to be written; that alone doesn't end the program.
    std::signal(SIGXFSZ, SIG_IGN);
    const QtMessageHandler usualHandler = qInstallMessageHandler(sayThatNoDisplayAnswers);
    avoidSilentBuses();
    FileDialogs::chooseTheme();
    const QByteArray startup = X11Desktop::startupIdentifier();
    QApplication application(argc, argv);
    // Many launchers name the start only as they do for X11. With Wayland, that is its token.
    if (QGuiApplication::platformName().startsWith(u"wayland") &&
        qEnvironmentVariableIsEmpty(activationTokenKey))
        takeActivationToken(startup);
    keepNumbersPlain();
    qInstallMessageHandler(usualHandler);
    QApplication::setApplicationName(Identity::name);
    QApplication::setApplicationVersion(Identity::version);
    QApplication::setDesktopFileName(Identity::bundleIdentifier);

    // The next start waits until this process has gone: the settings are written after everything else.
    static SingleInstance &instance = *new SingleInstance;
    switch (instance.begin(QApplication::arguments().mid(1))) {
    case SingleInstance::Start::First:
        break;
    case SingleInstance::Start::HandedOver:
        X11Desktop::endStartup(startup);
        return EXIT_SUCCESS;
    case SingleInstance::Start::Unanswered:
        std::fputs("Sonvera is already running but doesn't answer.\n", stderr);
        return EXIT_FAILURE;
    }
    KT_sendCrashReportsToURL(KT_servicesURLWithPath(u"/ip/LogCrashRepport.php"_s));
    FileReading::keepRecord();
    registerSharedClasses();
    registerServiceClients();
    startCloudAccounts();
    // Before the general library reads a setting whose default the description gives.
    UserDefaults::standardUserDefaults();
    registerQuillar();
    registerPasswordEncryption();
    registerSettingsScreens();
    registerMemoServer();
    SendRecordingsViewController::registerScreen();
    registerTranscriptionScreens();
    registerTranscriptionEditor();
    SVSpeechRecognizer::setCatalogue(std::make_shared<WhisperCatalogue>());
    AudioSession::setShared(make<AudioSession>(std::make_shared<PulseAudioDevices>()));
    LifecycleMonitor lifecycle;
    setDeviceIdiom(idiomForScreen(QGuiApplication::primaryScreen()->size()));
    Theme::followDesktop();
    FileDialogs::askPortal();
    DesktopMail::askPortal();
    ScreenKeyboard::follow();
    KTUIImageUtilities::allowLargePictures();
    QApplication::setWindowIcon(QIcon(Bundle::mainBundle()->pathForResource(u"icon"_s, u"svg"_s)));

    const Observation quitting = NotificationCenter::defaultCenter().addObserver(
        AppLifecycle::willQuit, [](const Notification &) { instance.end(); });
    RecordingList::setSharedRecordingList(make<RecordingListWithDBStorage>());
    const auto delegate = make<SonveraAppDelegate>();
    // In a turn of its own: the desktop's first questions are answered before the screens are built.
    MainLoop::shared().post([&] {
        delegate->launch(QDir::currentPath(), QApplication::arguments().mid(1));
        instance.setHandler([&delegate](const QString &folder, const QStringList &arguments) {
            delegate->open(folder, arguments);
        });
    });

    QSocketNotifier ending(signals, QSocketNotifier::Read);
    QObject::connect(&ending, &QSocketNotifier::activated, [] {
        // Open sheets keep what was entered.
        QApplication::quit();
        MainLoop::shared().quit();
    });
    return MainLoop::shared().run();
}
