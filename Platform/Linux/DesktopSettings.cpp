/*
 * Reads the desktop's appearance from the settings portal and reduces what GNOME, KDE and the
 * common appearance group say to one set of values. Each change signal leads to a fresh reading of
 * all groups, which are first merged, then interpreted, then passed to the caller's function.
 * Nothing is kept between readings, so each result stands for itself. The returned handle carries
 * both the subscription and the right of late answers to be delivered.
 */
#include "Platform/Linux/DesktopSettings.h"

#include "Platform/Linux/DBusSignal.h"

#include <QDBusArgument>
#include <QMap>
#include <QObject>
#include <QStringList>

#include <cmath>

namespace {

const QString portal = u"org.freedesktop.portal.Desktop"_s;
const QString portalPath = u"/org/freedesktop/portal/desktop"_s;
const QString portalSettings = u"org.freedesktop.portal.Settings"_s;
const QString appearance = u"org.freedesktop.appearance"_s;
const QString gnome = u"org.gnome.desktop.interface"_s;
const QString gnomeAccess = u"org.gnome.desktop.a11y.interface"_s;
const QString kde = u"org.kde.kdeglobals.General"_s;
const QString kdeMotion = u"org.kde.kdeglobals.KDE"_s;

using Groups = QMap<QString, QVariantMap>;

/// Where several desktops are installed, each answers, the one that runs first.
Groups groupsOf(const QDBusArgument &answer) {
    Groups groups;
    answer.beginMap();
    while (!answer.atEnd()) {
        QString name;
        QVariantMap values;
        answer.beginMapEntry();
        answer >> name >> values;
        answer.endMapEntry();
        // The values found earlier are laid over the new ones, so the first answer wins and later
        // ones only fill gaps. With font A first, then font B and an accent colour, the group ends
        // up with font A and that accent.
        values.insert(groups[name]);
        groups[name] = values;
    }
    answer.endMap();
    return groups;
}

// Takes either a D-Bus structure of three fractions or a text of three numbers from 0 to 255, such
// as "61,174,233". All else, a missing value included, gives an invalid colour, which settingsOf()
// takes as unset.
QColor colorOf(const QVariant &value) {
    if (value.canConvert<QDBusArgument>()) {
        const auto argument = value.value<QDBusArgument>();
        // The type is checked first, because reading the parts below relies on exactly three
        // doubles.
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

// A missing or unreadable number arrives as 0 and so becomes the neutral factor 1.
double positive(double value) {
    return std::isfinite(value) && value > 0 ? value : 1;
}

double fontScaleOf(const Groups &groups) {
    constexpr double kdeSize = 10, gnomeSize = 11;
    // KDE's font goes first where there is one. "Noto Sans,12,-1" has its size in the second part
    // and gives 12 / 10 = 1.2; GNOME has it after the last space, so "Cantarell 11" gives 11 / 11
    // = 1.
    if (const QString name = groups[kde][u"font"_s].toString(); !name.isEmpty())
        return positive(name.section(',', 1, 1).toDouble() / kdeSize);
    return positive(groups[gnome][u"font-name"_s].toString().section(' ', -1).toDouble() / gnomeSize);
}

// "Cantarell Bold 11" or "Noto Sans,10,-1,…"
QString familyOf(const Groups &groups) {
    if (const QString name = groups[kde][u"font"_s].toString(); !name.isEmpty())
        return name.section(',', 0, 0);
    const QString name = groups[gnome][u"font-name"_s].toString();
    // All before the last space, which leaves out the size.
    return name.section(' ', 0, -2);
}

DesktopSettings settingsOf(const Groups &groups) {
    DesktopSettings settings;
    // 0 means no preference and leaves the value unset; 1 is dark, and other numbers count as
    // light. Looking up a missing group or key in the constant map gives an empty value and adds
    // nothing.
    if (const uint scheme = groups[appearance][u"color-scheme"_s].toUInt(); scheme > 0)
        settings.prefersDark = scheme == 1;
    settings.accent = colorOf(groups[appearance][u"accent-color"_s]);
    if (!settings.accent.isValid())
        settings.accent = colorOf(groups[kde][u"AccentColor"_s]);
    settings.fontFamily = familyOf(groups);
    settings.fontScale = fontScaleOf(groups);
    settings.textScale = positive(groups[gnome][u"text-scaling-factor"_s].toDouble());
    // The order matters, as each later source overrules the earlier: GNOME's switch, then KDE's
    // factor, where 0 means no animation, then the common wish for reduced motion, which can only
    // turn animations off.
    if (const QVariant animations = groups[gnome][u"enable-animations"_s]; animations.isValid())
        settings.animates = animations.toBool();
    if (const QVariant factor = groups[kdeMotion][u"AnimationDurationFactor"_s]; factor.isValid())
        settings.animates = factor.toDouble() > 0;
    if (groups[appearance][u"reduced-motion"_s].toUInt() == 1)
        settings.animates = false;
    settings.hasHighContrast =
        groups[appearance][u"contrast"_s].toUInt() == 1 || groups[gnomeAccess][u"high-contrast"_s].toBool();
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
    // The relay keeps this function, and `following` keeps the relay. A strong pointer here would
    // close the circle, and the subscription would never end.
    const auto ask = [bus, call = std::move(call), following = std::weak_ptr(following)](bool) {
        callDBus(bus, portal, portalPath, portalSettings, u"ReadAll"_s,
            {QStringList{appearance, gnome, gnomeAccess, kde, kdeMotion}},
            [call, following](const QVariant &answer) {
                if (!following.expired() && answer.canConvert<QDBusArgument>())
                    call(settingsOf(groupsOf(answer.value<QDBusArgument>())));
            });
    };
    // Subscribing comes before the first reading, so a change in between isn't missed.
    following->signal =
        listenToDBusSignal(bus, portal, portalPath, portalSettings, u"SettingChanged"_s, false, ask);
    ask(true);
    // Points to the relay but shares ownership of `following`. Releasing it ends the subscription
    // and expires the weak pointer, so an answer still on its way is dropped.
    return {following, following->signal.get()};
}
