/*
 * Reads battery charge and screen brightness from the kernel's sysfs folders, and asks the power
 * profiles service over the system bus whether energy is being saved. The folders are parameters,
 * so the readers work on any tree laid out the same way.
 */
#include "Platform/Linux/PowerStatus.h"

#include "Platform/Linux/DBusSignal.h"

#include <QDBusVariant>
#include <QDir>

namespace {
/// What the kernel says in a file of one word or number; empty without it.
QString wordIn(const QString &path) {
    QFile file(path);
    return file.open(QFile::ReadOnly) ? QString::fromUtf8(file.readLine()).trimmed() : QString();
}

QStringList devicesIn(const QString &folder) {
    QStringList devices;
    for (const QString &name : QDir(folder).entryList(QDir::Dirs | QDir::NoDotAndDotDot))
        devices << folder + u'/' + name + u'/';
    return devices;
}
} // namespace

std::optional<BatteryStatus> batteryStatus(const QString &folder) {
    // The first battery that belongs to the device decides; further ones aren't added up. A
    // missing scope file reads as empty and passes.
    for (const QString &device : devicesIn(folder)) {
        // Batteries of mice and headphones are there, too.
        if (wordIn(device + "type") != u"Battery" || wordIn(device + "scope") == u"Device")
            continue;
        using State = BatteryStatus::State;
        const QString status = wordIn(device + "status");
        const State state = status == u"Discharging"                         ? State::Unplugged
                            : status == u"Charging"                          ? State::Charging
                            : status == u"Full" || status == u"Not charging" ? State::Full
                                                                             : State::Unknown;
        // A capacity of 57 gives 0.57. A file that is missing or holds no number gives 0.
        return BatteryStatus{state, std::clamp(wordIn(device + "capacity").toDouble() / 100, 0.0, 1.0)};
    }
    return {};
}

std::optional<double> screenBrightness(const QString &folder) {
    // A device without a readable maximum gives 0 and is passed over, which also rules out a
    // division by zero. 300 of 1200 gives 0.25.
    for (const QString &device : devicesIn(folder))
        if (const double most = wordIn(device + "max_brightness").toDouble(); most > 0)
            return std::clamp(wordIn(device + "brightness").toDouble() / most, 0.0, 1.0);
    return {};
}

void askForPowerSaving(std::function<void(bool)> answer) {
    const QString service = u"net.hadess.PowerProfiles"_s;
    callDBus(QDBusConnection::systemBus(), service, u"/net/hadess/PowerProfiles"_s,
        u"org.freedesktop.DBus.Properties"_s, u"Get"_s, {service, u"ActiveProfile"_s},
        [answer = std::move(answer)](const QVariant &profile) {
            // Get wraps the property in a variant of its own. Anything else unwraps to empty text
            // and answers false.
            answer(profile.value<QDBusVariant>().variant().toString() == u"power-saver");
        });
}
