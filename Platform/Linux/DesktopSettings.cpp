#include "Platform/Linux/DesktopSettings.h"

#include "Platform/Linux/DBusSignal.h"

#include <QDBusArgument>
#include <QMap>
#include <QObject>
#include <QStringList>

#include <cmath>

namespace {

const QString portal = QStringLiteral("org.freedesktop.portal.Desktop");
const QString portalPath = QStringLiteral("/org/freedesktop/portal/desktop");
const QString portalSettings = QStringLiteral("org.freedesktop.portal.Settings");
const QString appearance = QStringLiteral("org.freedesktop.appearance");
const QString gnome = QStringLiteral("org.gnome.desktop.interface");
const QString kde = QStringLiteral("org.kde.kdeglobals.General");
const QString kdeMotion = QStringLiteral("org.kde.kdeglobals.KDE");

using Groups = QMap<QString, QVariantMap>;

QColor colorOf(const QVariant &value) {
    if (value.canConvert<QDBusArgument>()) {
        const auto argument = value.value<QDBusArgument>();
        if (argument.currentSignature() != u"(ddd)")
            return {};
        double red = -1, green = -1, blue = -1;
        argument.beginStructure();
        argument >> red >> green >> blue;
        argument.endStructure();
        // Anything outside stands for "no preference".
        const auto isPart = [](double part) { return part >= 0 && part <= 1; };
        return isPart(red) && isPart(green) && isPart(blue)
                   ? QColor::fromRgbF(float(red), float(green), float(blue))
                   : QColor();
    }
    const QStringList parts = value.toString().split(',');
    return parts.size() == 3 ? QColor(parts[0].toInt(), parts[1].toInt(), parts[2].toInt()) : QColor();
}

double positive(double value) {
    return std::isfinite(value) && value > 0 ? value : 1;
}

double fontScaleOf(const Groups &groups) {
    constexpr double kdeSize = 10, gnomeSize = 11;
    if (const QString name = groups[kde][QStringLiteral("font")].toString(); !name.isEmpty())
        return positive(name.section(',', 1, 1).toDouble() / kdeSize);
    return positive(
        groups[gnome][QStringLiteral("font-name")].toString().section(' ', -1).toDouble() / gnomeSize);
}

// "Cantarell Bold 11" or "Noto Sans,10,-1,…"
QString familyOf(const Groups &groups) {
    if (const QString name = groups[kde][QStringLiteral("font")].toString(); !name.isEmpty())
        return name.section(',', 0, 0);
    const QString name = groups[gnome][QStringLiteral("font-name")].toString();
    return name.section(' ', 0, -2);
}

DesktopSettings settingsOf(const Groups &groups) {
    DesktopSettings settings;
    if (const uint scheme = groups[appearance][QStringLiteral("color-scheme")].toUInt(); scheme > 0)
        settings.prefersDark = scheme == 1;
    settings.accent = colorOf(groups[appearance][QStringLiteral("accent-color")]);
    if (!settings.accent.isValid())
        settings.accent = colorOf(groups[kde][QStringLiteral("AccentColor")]);
    settings.fontFamily = familyOf(groups);
    settings.fontScale = fontScaleOf(groups);
    settings.textScale = positive(groups[gnome][QStringLiteral("text-scaling-factor")].toDouble());
    if (const QVariant animations = groups[gnome][QStringLiteral("enable-animations")]; animations.isValid())
        settings.animates = animations.toBool();
    if (const QVariant factor = groups[kdeMotion][QStringLiteral("AnimationDurationFactor")];
        factor.isValid())
        settings.animates = factor.toDouble() > 0;
    if (groups[appearance][QStringLiteral("reduced-motion")].toUInt() == 1)
        settings.animates = false;
    return settings;
}

} // namespace

std::shared_ptr<QObject> followDesktopSettings(std::function<void(const DesktopSettings &)> call) {
    const auto bus = QDBusConnection::sessionBus();
    if (!bus.isConnected())
        return nullptr;
    struct Following {
        std::shared_ptr<QObject> signal;
    };
    const auto following = std::make_shared<Following>();
    const auto ask = [bus, call = std::move(call), following = std::weak_ptr(following)](bool) {
        callDBus(bus, portal, portalPath, portalSettings, QStringLiteral("ReadAll"),
            {QStringList{appearance, gnome, kde, kdeMotion}}, [call, following](const QVariant &answer) {
                if (!following.expired() && answer.canConvert<QDBusArgument>())
                    call(settingsOf(qdbus_cast<Groups>(answer)));
            });
    };
    following->signal = listenToDBusSignal(
        bus, portal, portalPath, portalSettings, QStringLiteral("SettingChanged"), false, ask);
    ask(true);
    return {following, following->signal.get()};
}
