#include "Platform/AudioDevices/ChangedVolumes.h"
#include "Platform/Settings/Setting.h"

#include <algorithm>

namespace {
/// By port: the levels of its channels before, and then those that they were set to.
constexpr Setting<QVariantMap> record(u"ChangedMicrophoneLevels");

QVariantList numbersOf(const pa_cvolume &volume) {
    QVariantList numbers;
    for (uint8_t channel = 0; channel < volume.channels; ++channel)
        numbers << qint64(volume.values[channel]);
    return numbers;
}

pa_cvolume volumeFrom(const QVariantList &numbers) {
    pa_cvolume volume{};
    volume.channels = uint8_t(std::min<qsizetype>(numbers.size(), PA_CHANNELS_MAX));
    for (uint8_t channel = 0; channel < volume.channels; ++channel)
        volume.values[channel] =
            pa_volume_t(std::clamp<qint64>(numbers[channel].toLongLong(), PA_VOLUME_MUTED, PA_VOLUME_MAX));
    return volume;
}

/// Some servers and devices round them.
bool isSame(const pa_cvolume &one, const pa_cvolume &other) {
    constexpr qint64 Inexactness = PA_VOLUME_NORM / 100;
    return std::equal(one.values, one.values + one.channels, other.values, other.values + other.channels,
        [](qint64 first, qint64 second) { return std::abs(first - second) <= Inexactness; });
}

struct Levels {
    explicit Levels(const QVariant &numbers)
        : former(volumeFrom(numbers.toList().first(numbers.toList().size() / 2)))
        , now(volumeFrom(numbers.toList().sliced(numbers.toList().size() / 2))) {}
    pa_cvolume former, now;
};
} // namespace

void ChangedVolumes::note(const PulseAudioPort &port, const pa_cvolume &volume) {
    const std::lock_guard lock(m_mutex);
    QVariantMap changes = record();
    const QString &uid = port.port.uid;
    const Levels before(changes.value(uid));
    // An earlier run may have left it as it is.
    const bool isKnown =
        changes.contains(uid) && (m_changed.contains(uid) || isSame(port.volume, before.now));
    m_changed.insert(uid);
    changes.insert(uid, numbersOf(isKnown ? before.former : port.volume) + numbersOf(volume));
    record.set(changes);
}

void ChangedVolumes::giveBack(PulseAudioServer &server) {
    const std::lock_guard lock(m_mutex);
    QVariantMap changes = record();
    const qsizetype count = changes.size();
    if (count == 0)
        return;
    {
        const PulseAudioServer::Lock serverLock(server);
        changes.removeIf([&](const auto &entry) {
            const PulseAudioPort *port = server.find(AudioDevices::Direction::Input, entry.key());
            // It may come back, and with it the level that it had last.
            if (!port || !port->isActive || !server.isReady())
                return false;
            const Levels levels(entry.value());
            const bool isOurs = isSame(port->volume, levels.now);
            if (isOurs)
                server.setVolume(port->device, levels.former);
            // A microphone that has just come may get its level only now.
            return isOurs || m_changed.contains(entry.key());
        });
    }
    m_changed.clear();
    if (changes.size() != count)
        record.set(changes);
}
