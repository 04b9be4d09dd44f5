#include "DesktopSearch/SearchService.h"
#include "Platform/Kernel/PlainNumbers.h"
#include "SonveraShared/Model/Files/GroupContainerManager.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QTimer>

using namespace std::chrono_literals;

namespace {
const QString serviceName = u"com.vexmora.Sonvera2.Search"_s;
/// So long the program waits for another question. The session bus starts it again when one comes.
constexpr auto Patience = 60s;
} // namespace

int main(int argc, char **argv) {
    QCoreApplication application(argc, argv);
    keepNumbersPlain();
    auto bus = QDBusConnection::sessionBus();
    QTimer idle;
    idle.setSingleShot(true);
    QObject::connect(&idle, &QTimer::timeout, [&] {
        // Questions that came before the name was given up still get their answers.
        bus.unregisterService(serviceName);
        QTimer::singleShot(0s, &application, &QCoreApplication::quit);
    });
    SearchService service(
        MemoIndex(GroupContainerManager::databaseURL().path()), [&idle] { idle.start(Patience); });
    idle.start(Patience);
    // Whoever has the name already answers.
    if (!bus.registerVirtualObject(u"/Search"_s, &service) || !bus.registerService(serviceName))
        return EXIT_FAILURE;
    return application.exec();
}
