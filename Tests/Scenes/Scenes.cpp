// Draws every scene into PNG files, at double size: NAME-phone-light.png, NAME-window-dark.png and so on.
//
//     Scenes [--to FOLDER] [--text SCALE] [--look LOOK] [--size 800x600] [NAME…]
//
// With NAME only the scenes whose names begin so, with LOOK ("phone-light") only one of the four looks. The
// size is that of desktop windows.

#include "Tests/Scenes/Scene.h"

#include "Platform/Interface/DeviceIdiom.h"
#include "Platform/Interface/InterfaceStyle.h"
#include "Platform/Interface/TextScale.h"
#include "Platform/Interface/Theme.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/ThreadPool.h"

#include <QApplication>
#include <QCursor>
#include <QDir>
#include <QFontDatabase>
#include <QTemporaryDir>
#include <QVBoxLayout>

#include <cstdio>

namespace {
struct Entry {
    QString name;
    std::function<void(Stage &)> play;
    unsigned sizes;
};

std::vector<Entry> &entries() {
    static std::vector<Entry> entries;
    return entries;
}

QString lookOf(bool isPhone, bool isDark) {
    return (isPhone ? u"phone"_s : u"window"_s) + (isDark ? u"-dark"_s : u"-light"_s);
}

/** Takes `option` and what follows it out of `arguments`; empty without it. */
QString takeOption(QStringList &arguments, const QString &option) {
    const qsizetype place = arguments.indexOf(option);
    if (place < 0 || place + 1 >= arguments.size())
        return {};
    const QString value = arguments[place + 1];
    arguments.remove(place, 2);
    return value;
}

bool draw(const Entry &entry, bool isPhone, bool isDark, double textScale, const QSize &desktop,
    const QDir &folder) {
    setDeviceIdiom(isPhone ? DeviceIdiom::Phone : DeviceIdiom::Pad);
    Theme::Appearance appearance;
    appearance.isDark = isDark;
    // The font of the drafts, so that pictures can be laid beside them.
    if (QFontDatabase::hasFamily(u"Inter"_s))
        appearance.fontFamily = u"Inter"_s;
    Theme::setTextScale(textScale);
    Theme::setAppearance(appearance);

    // Nothing is hovered.
    QCursor::setPos(-1000, -1000);
    Window window;
    window.resize(isPhone ? QSize(390, 844) : desktop);
    window.show();
    window.activateWindow();
    MainLoop::shared().runPending();
    Stage stage(window);
    entry.play(stage);
    stage.wait();
    const QString name = u"%1-%2.png"_s.arg(entry.name, lookOf(isPhone, isDark));
    if (window.grab().save(folder.filePath(name)))
        return true;
    std::fprintf(stderr, "%s can't be written\n", qPrintable(folder.filePath(name)));
    return false;
}
} // namespace

Scene::Scene(const char *name, std::function<void(Stage &)> play, unsigned sizes) {
    entries().push_back({QString::fromLatin1(name), std::move(play), sizes});
}

void Stage::show(const std::shared_ptr<ViewController> &root) {
    m_window.setRootViewController(root);
    MainLoop::shared().runPending();
}

void Stage::show(QWidget *widget) {
    auto screen = make<ViewController>();
    auto *layout = new QVBoxLayout(screen->view());
    layout->setContentsMargins(16, 16, 16, 16);
    layout->addWidget(widget);
    layout->addStretch();
    show(screen);
}

void Stage::wait(double seconds) {
    MainLoop::shared().advance(seconds);
    // Layouts follow what has changed.
    QApplication::sendPostedEvents();
}

int main(int argc, char **argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    qputenv("QT_SCALE_FACTOR", "2");
    QTemporaryDir home;
    qputenv("SONVERA_HOME", home.filePath(u"home"_s).toUtf8());
    qputenv("DBUS_SESSION_BUS_ADDRESS", "disabled:");
    QApplication application(argc, argv);
    QApplication::setStyle(new InterfaceStyle);
    // The day of the drafts.
    MainLoop::shared().useManualClock(Date::fromDateTime(QDateTime(QDate(2026, 11, 15), QTime(9, 41))));
    // Levels are shown in a window that is in use.
    AppLifecycle::shared()->setState(AppLifecycle::State::Active);

    QStringList names = QApplication::arguments().mid(1);
    const QString chosenFolder = takeOption(names, u"--to"_s);
    const QString chosenScale = takeOption(names, u"--text"_s);
    const QString chosenLook = takeOption(names, u"--look"_s);
    const QString chosenSize = takeOption(names, u"--size"_s);
    const QSize desktop = chosenSize.isEmpty() ? QSize(1200, 800)
                                               : QSize(chosenSize.section(u'x', 0, 0).toInt(),
                                                     chosenSize.section(u'x', 1, 1).toInt());
    const double textScale = chosenScale.isEmpty() ? 1 : chosenScale.toDouble();
    const QDir folder(chosenFolder.isEmpty() ? QDir::currentPath() : chosenFolder);
    folder.mkpath(u"."_s);
    int count = 0, failures = 0;
    for (const Entry &entry : entries()) {
        const bool isWanted =
            names.isEmpty() || std::any_of(names.begin(), names.end(),
                                   [&](const QString &name) { return entry.name.startsWith(name); });
        for (bool isPhone : {true, false}) {
            if (!isWanted || !(entry.sizes & (isPhone ? Scene::Phone : Scene::Desktop)))
                continue;
            for (bool isDark : {false, true}) {
                if (!chosenLook.isEmpty() && chosenLook != lookOf(isPhone, isDark))
                    continue;
                ++count;
                failures += !draw(entry, isPhone, isDark, textScale, desktop, folder);
            }
        }
    }
    std::printf("%d pictures in %s\n", count - failures, qPrintable(folder.absolutePath()));
    const int result = failures || count == 0 ? 1 : 0;
    // The memo list still follows its folder.
    ThreadPool::shared().exitWith(result);
    return result;
}
