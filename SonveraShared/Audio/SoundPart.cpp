/*
 * Reads a part of a sound file from a stored map, trims its start and writes it back, passing
 * unknown values through unchanged.
 */
#include "SonveraShared/Audio/SoundPart.h"

#include "Platform/Kernel/Values.h"

#include <algorithm>
#include <cmath>

namespace {
const QString fileKey = u"URL"_s, fromKey = u"FromPosition"_s, lengthKey = u"Length"_s,
              boostKey = u"VolumeBoost"_s, framesWithoutBoostKey = u"VolumeBoostPosition"_s;
} // namespace

void SoundPart::cutStart(double seconds, double sampleRate) {
    from += seconds;
    if (length)
        length = std::max(*length - seconds, 0.0);
    // Calculated as double, so that it can fall below 0 without wrapping: 44100 frames less 0.25 s
    // at 44100 Hz leave 33075.
    framesWithoutBoost = quint64(std::max(double(framesWithoutBoost) - seconds * sampleRate, 0.0));
}

std::optional<SoundPart> SoundPart::fromStored(const QVariant &stored) {
    SoundPart part{.otherValues = stored.toMap()};
    // take() removes the known keys, so only foreign values remain in otherValues for toStored().
    part.file = part.otherValues.take(fileKey).value<Url>();
    bool isValid = bool(part.file);
    const auto take = [&](const QString &key) -> std::optional<double> {
        const QVariant value = part.otherValues.take(key);
        // A missing number is fine; a value of another type makes the whole part invalid.
        isValid = isValid && (!value.isValid() || isNumber(value));
        const double number = value.toDouble();
        return value.isValid() && std::isfinite(number) ? std::optional(std::max(number, 0.0)) : std::nullopt;
    };
    part.from = take(fromKey).value_or(0);
    part.length = take(lengthKey);
    // Where nothing is known of it, all counts.
    if (part.length == 0)
        part.length.reset();
    part.boost = take(boostKey);
    // The cap keeps the number within quint64, as converting a double beyond its range is
    // undefined.
    part.framesWithoutBoost = quint64(std::min(take(framesWithoutBoostKey).value_or(0), 0x1p53));
    return isValid ? std::optional(part) : std::nullopt;
}

QVariantMap SoundPart::toStored() const {
    QVariantMap stored = otherValues;
    // A missing length is stored as 0, which fromStored() turns back into none.
    stored.insert({{fileKey, QVariant::fromValue(file)}, {fromKey, from}, {lengthKey, length.value_or(0)}});
    if (boost)
        stored.insert(boostKey, *boost);
    if (boost || framesWithoutBoost > 0)
        stored.insert(framesWithoutBoostKey, framesWithoutBoost);
    return stored;
}
