#pragma once

#include "SonveraShared/Audio/AudioFileConverter.h"

#include <functional>

// What edit lists and recording descriptions are made of: maps with the keys of AudioFileConverter.

class Recording;

namespace SourceDescription {

inline Url url(const QVariant &description) {
    return description.toMap().value(AudioFileConverterSourceDescriptionURL).value<Url>();
}
/// Seconds; 0 where there is none.
inline double from(const QVariant &description) {
    return description.toMap().value(AudioFileConverterSourceDescriptionFromPosition).toDouble();
}
inline double length(const QVariant &description) {
    return description.toMap().value(AudioFileConverterSourceDescriptionLength).toDouble();
}
inline void set(QVariant &description, const QString &key, const QVariant &value) {
    QVariantMap map = description.toMap();
    map.insert(key, value);
    description = map;
}
inline void setUrl(QVariant &description, const Url &url) {
    set(description, AudioFileConverterSourceDescriptionURL, QVariant::fromValue(url));
}
inline void setLength(QVariant &description, double seconds) {
    set(description, AudioFileConverterSourceDescriptionLength, seconds);
}

/// Has it begin that many seconds later, and the boost where it began. The rate is the source's.
inline void cutStart(QVariant &description, double seconds, double sampleRate) {
    set(description, AudioFileConverterSourceDescriptionFromPosition, from(description) + seconds);
    const QString &key = AudioFileConverterSourceDescriptionVolumeBoostPosition;
    if (const double frames = description.toMap().value(key).toDouble(); frames > 0)
        set(description, key, quint64(std::max(frames - seconds * sampleRate, 0.0)));
}

/// Gives changed descriptions to their memo, whose own file was called `ownName` when they were read. Others
/// may have renamed it since, and may do so meanwhile: its sound stays in the list.
void store(const Recording &recording, QString ownName, QVariantList descriptions,
    const std::function<void(const QVariantList &)> &set);

} // namespace SourceDescription
