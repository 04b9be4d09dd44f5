/*
 * Describes the values of an observation in two tables and converts each between its plain form
 * and numbers from -1 to 1. The kind of a field decides the key under which its numbers stand, its
 * default, its scale and its random values. Writing and reading share normalizedKey(), so both
 * find the same entries. The way back is not exact: signs, values above the limit and some choices
 * are lost.
 */
#include "InHouseLibrary/Usage/Prompts/ObservationFields.h"

#include <QRandomGenerator>

#include <cmath>

namespace {
// The index equals the hour, so the hour itself serves as the value of the choice.
QStringList hours() {
    QStringList hours;
    for (int hour = 0; hour < 24; ++hour)
        hours << QString::number(hour);
    return hours;
}
} // namespace

const QList<ObservationField> &observationContextFields() {
    using Kind = ObservationField::Kind;
    // The position of a name in its list is the value that is stored, so inserting or reordering
    // names changes what existing values mean. The number after the kind is the limit where
    // scaling ends. For "audioOutputType" the trailing 5 makes "LineOut" the first choice that is
    // written.
    static const QList<ObservationField> fields{
        {"audioOtherPlaying", Kind::Boolean},
        {"audioOutputType", Kind::Choice, 0,
            {{}, u"ContinuityMicrophone"_s, u"LineIn"_s, u"BuiltInMic"_s, u"HeadsetMic"_s, u"LineOut"_s,
                u"Headphones"_s, u"BluetoothA2DP"_s, u"BuiltInReceiver"_s, u"BuiltInSpeaker"_s, u"HDMI"_s,
                u"AirPlay"_s, u"BluetoothLE"_s, u"BluetoothHFP"_s, u"USBAudio"_s, u"CarAudio"_s, u"Virtual"_s,
                u"PCI"_s, u"FireWire"_s, u"DisplayPort"_s, u"AVB"_s, u"Thunderbolt"_s},
            5},
        {"audioVolume", Kind::Share},
        {"batteryLevel", Kind::Share},
        {"batteryLowPowerMode", Kind::Boolean},
        {"batteryState", Kind::Choice, 0, {{}, u"Unplugged"_s, u"Charging"_s, u"Full"_s}},
        {"deviceOrientation", Kind::Choice, 0,
            {{}, u"Portrait"_s, u"PortraitUpsideDown"_s, u"LandscapeLeft"_s, u"LandscapeRight"_s, u"FaceUp"_s,
                u"FaceDown"_s}},
        {"foregroundCount", Kind::Integer, 30},
        {"motionAcceleration", Kind::Real, 3},
        {"networkReachability", Kind::Choice, 0, {u"NotReachable"_s, u"WiFi"_s, u"WWAN"_s}},
        {"networkReachabilitySeconds", Kind::Integer, 5},
        {"screenBrightness", Kind::Share},
        {"thermalState", Kind::Choice, 0, {u"Nominal"_s, u"Fair"_s, u"Serious"_s, u"Critical"_s}},
        {"timeFirstRunDays", Kind::Integer, 30},
        {"timeForegroundSeconds", Kind::Integer, 240},
        {"timeHour", Kind::Choice, 0, hours()},
        {"timeLaunchSeconds", Kind::Integer, 3600},
        {"timePreviousForegroundHours", Kind::Integer, 72},
        {"timeWeekday", Kind::Choice, 0,
            {{}, u"Sunday"_s, u"Monday"_s, u"Tuesday"_s, u"Wednesday"_s, u"Thursday"_s, u"Friday"_s,
                u"Saturday"_s}},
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

// The suffix tells the kinds apart. For a choice it is only a prefix, to which the name of the
// choice is added, as in "batteryState_Full".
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

// Scales the absolute value, cut off at the limit. With limit 30, 15 gives 2 * 15 / 30 - 1 = 0,
// while 30 and 45 both give 1. A choice writes one number for each named value from firstWritten
// on: "batteryState" 2 gives "Charging" 1, "Unplugged" and "Full" -1.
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

// For a choice, the first number above 0 wins. When numbers are there but none is positive, the
// value was one that isn't written, such as an unnamed 0, and the default stands in. Only when no
// number is there at all is the result invalid.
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
    // Undoes the scaling: with limit 30, 0 becomes (0 + 1) / 2 * 30 = 15. Integers are rounded,
    // since the division may leave them slightly off.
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
        // The limit itself is never drawn here, as the upper bound is exclusive; the integers
        // below add 1 to include it.
        return random.bounded(limit);
    case Kind::Integer:
        return qint64(random.bounded(int(limit) + 1));
    case Kind::Choice:
        break;
    }
    // May also draw the unnamed value or one before firstWritten.
    return qint64(random.bounded(int(choices.size())));
}
