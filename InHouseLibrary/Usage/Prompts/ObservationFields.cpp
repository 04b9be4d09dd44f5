#include "InHouseLibrary/Usage/Prompts/ObservationFields.h"

#include <QRandomGenerator>

#include <cmath>

namespace {
QStringList hours() {
    QStringList hours;
    for (int hour = 0; hour < 24; ++hour)
        hours << QString::number(hour);
    return hours;
}
} // namespace

const QList<ObservationField> &observationContextFields() {
    using Kind = ObservationField::Kind;
    static const QList<ObservationField> fields{
        {"audioOtherPlaying", Kind::Boolean},
        {"audioOutputType", Kind::Choice, 0,
            {{}, u"ContinuityMicrophone"_qs, u"LineIn"_qs, u"BuiltInMic"_qs, u"HeadsetMic"_qs, u"LineOut"_qs,
                u"Headphones"_qs, u"BluetoothA2DP"_qs, u"BuiltInReceiver"_qs, u"BuiltInSpeaker"_qs,
                u"HDMI"_qs, u"AirPlay"_qs, u"BluetoothLE"_qs, u"BluetoothHFP"_qs, u"USBAudio"_qs,
                u"CarAudio"_qs, u"Virtual"_qs, u"PCI"_qs, u"FireWire"_qs, u"DisplayPort"_qs, u"AVB"_qs,
                u"Thunderbolt"_qs},
            5},
        {"audioVolume", Kind::Share},
        {"batteryLevel", Kind::Share},
        {"batteryLowPowerMode", Kind::Boolean},
        {"batteryState", Kind::Choice, 0, {{}, u"Unplugged"_qs, u"Charging"_qs, u"Full"_qs}},
        {"deviceOrientation", Kind::Choice, 0,
            {{}, u"Portrait"_qs, u"PortraitUpsideDown"_qs, u"LandscapeLeft"_qs, u"LandscapeRight"_qs,
                u"FaceUp"_qs, u"FaceDown"_qs}},
        {"foregroundCount", Kind::Integer, 30},
        {"motionAcceleration", Kind::Real, 3},
        {"networkReachability", Kind::Choice, 0, {u"NotReachable"_qs, u"WiFi"_qs, u"WWAN"_qs}},
        {"networkReachabilitySeconds", Kind::Integer, 5},
        {"screenBrightness", Kind::Share},
        {"thermalState", Kind::Choice, 0, {u"Nominal"_qs, u"Fair"_qs, u"Serious"_qs, u"Critical"_qs}},
        {"timeFirstRunDays", Kind::Integer, 30},
        {"timeForegroundSeconds", Kind::Integer, 240},
        {"timeHour", Kind::Choice, 0, hours()},
        {"timeLaunchSeconds", Kind::Integer, 3600},
        {"timePreviousForegroundHours", Kind::Integer, 72},
        {"timeWeekday", Kind::Choice, 0,
            {{}, u"Sunday"_qs, u"Monday"_qs, u"Tuesday"_qs, u"Wednesday"_qs, u"Thursday"_qs, u"Friday"_qs,
                u"Saturday"_qs}},
    };
    return fields;
}

const QList<ObservationField> &observationResultFields() {
    using Kind = ObservationField::Kind;
    static const QList<ObservationField> fields{
        {"result", Kind::Boolean},
        {"resultDesirability", Kind::Share},
        {"resultSeconds", Kind::Integer, 60},
    };
    return fields;
}

QString ObservationField::normalizedKey() const {
    switch (kind) {
    case Kind::Boolean:
        return key() + "_NB";
    case Kind::Share:
        return key() + "_N01";
    case Kind::Real:
    case Kind::Integer:
        return key() + "_N";
    case Kind::Choice:
        break;
    }
    return key() + u'_';
}

QVariant ObservationField::defaultValue() const {
    switch (kind) {
    case Kind::Boolean:
        return false;
    case Kind::Share:
    case Kind::Real:
        return 0.0;
    default:
        return qint64(0);
    }
}

void ObservationField::addNormalized(const QVariant &value, QVariantMap &to) const {
    const QString key = normalizedKey();
    if (kind == Kind::Boolean)
        to.insert(key, value.toBool() ? 1.0 : -1.0);
    else if (kind != Kind::Choice)
        to.insert(key, 2 * std::min(std::abs(value.toDouble()), limit) / limit - 1);
    else
        for (qsizetype choice = firstWritten; choice < choices.size(); ++choice)
            if (!choices[choice].isEmpty())
                to.insert(key + choices[choice], choice == value.toLongLong() ? 1.0 : -1.0);
}

QVariant ObservationField::fromNormalized(const QVariantMap &values) const {
    const QString key = normalizedKey();
    if (kind == Kind::Choice) {
        bool isThere = false;
        for (qsizetype choice = 0; choice < choices.size(); ++choice) {
            const QVariant value =
                choices[choice].isEmpty() ? QVariant() : values.value(key + choices[choice]);
            isThere |= value.isValid();
            if (value.toDouble() > 0)
                return qint64(choice);
        }
        return isThere ? defaultValue() : QVariant();
    }
    if (!values.contains(key))
        return {};
    const double value = values[key].toDouble();
    if (kind == Kind::Boolean)
        return value > 0;
    const double plain = (value + 1) / 2 * limit;
    return kind == Kind::Integer ? QVariant(qint64(std::llround(plain))) : QVariant(plain);
}

QVariant ObservationField::random() const {
    auto &random = *QRandomGenerator::global();
    switch (kind) {
    case Kind::Boolean:
        return random.bounded(2) == 1;
    case Kind::Share:
    case Kind::Real:
        return random.bounded(limit);
    case Kind::Integer:
        return qint64(random.bounded(int(limit) + 1));
    case Kind::Choice:
        break;
    }
    return qint64(random.bounded(int(choices.size())));
}
