#include "Platform/AudioDevices/PulseAudioPorts.h"

#include <pulse/proplist.h>

#include <QHash>

namespace {
QString bluetoothType(const QByteArray &profile) {
    if (profile.contains("a2dp"))
        return AudioPortType::BluetoothA2DP;
    return profile.contains("bap") ? AudioPortType::BluetoothLE : AudioPortType::BluetoothHFP;
}

template <typename Info>
QString typeOf(const Info &info, int socketType, bool isPlugged, bool isInput) {
    const auto property = [&](const char *key) { return QByteArray(pa_proplist_gets(info.proplist, key)); };
    if (property(PA_PROP_DEVICE_BUS) == "bluetooth" || property(PA_PROP_DEVICE_API).startsWith("bluez"))
        return bluetoothType(property("bluetooth.protocol") + property("api.bluez5.profile"));
    const bool isUsb = property(PA_PROP_DEVICE_BUS) == "usb";
    switch (socketType) {
    case PA_DEVICE_PORT_TYPE_HEADSET:
    case PA_DEVICE_PORT_TYPE_HEADPHONES:
        return isInput ? AudioPortType::HeadsetMic : AudioPortType::Headphones;
    case PA_DEVICE_PORT_TYPE_LINE:
    case PA_DEVICE_PORT_TYPE_AUX:
    case PA_DEVICE_PORT_TYPE_SPDIF:
        return isInput ? AudioPortType::LineIn : AudioPortType::LineOut;
    case PA_DEVICE_PORT_TYPE_HDMI:
        return AudioPortType::Hdmi;
    case PA_DEVICE_PORT_TYPE_EARPIECE:
    case PA_DEVICE_PORT_TYPE_HANDSET:
        return isInput ? AudioPortType::BuiltInMic : AudioPortType::BuiltInReceiver;
    case PA_DEVICE_PORT_TYPE_MIC:
        // Nobody can tell whether a microphone inside the machine is plugged in.
        if (isPlugged && !isUsb)
            return AudioPortType::HeadsetMic;
        break;
    default:
        break;
    }
    if (isUsb)
        return AudioPortType::Usb;
    return isInput ? AudioPortType::BuiltInMic : AudioPortType::BuiltInSpeaker;
}

template <typename Info>
QList<PulseAudioPort> portsOf(const Info &info, bool isInput) {
    QList<PulseAudioPort> result;
    PulseAudioPort place;
    place.device = info.name;
    place.deviceName = QString::fromUtf8(info.description);
    place.volume = info.volume;
    place.channels = info.channel_map;
    place.port.channels = info.sample_spec.channels;
    place.port.sampleRate = int(info.sample_spec.rate);
    const QString uid = QString::fromUtf8(info.name);
    for (uint32_t i = 0; i < info.n_ports; ++i) {
        const auto &socket = *info.ports[i];
        if (socket.available == PA_PORT_AVAILABLE_NO)
            continue;
        place.socket = socket.name;
        place.isActive = info.ports[i] == info.active_port;
        place.port.uid = uid + u'#' + QString::fromUtf8(socket.name);
        place.port.name = QString::fromUtf8(socket.description);
        place.port.type = typeOf(info, int(socket.type), socket.available == PA_PORT_AVAILABLE_YES, isInput);
        result << place;
    }
    if (result.isEmpty()) {
        place.socket.clear();
        place.isActive = true;
        place.isPlugged = info.n_ports == 0;
        place.port.uid = uid;
        place.port.name = place.deviceName;
        place.port.type = typeOf(info, PA_DEVICE_PORT_TYPE_UNKNOWN, false, isInput);
        result << place;
    }
    return result;
}
} // namespace

QList<PulseAudioPort> portsOf(const pa_sink_info &sink) {
    QList<PulseAudioPort> result = portsOf(sink, false);
    if (sink.flags & PA_SINK_NETWORK) {
        for (PulseAudioPort &place : result)
            place.port.type = AudioPortType::AirPlay;
    }
    return result;
}

QList<PulseAudioPort> portsOf(const pa_source_info &source) {
    QList<PulseAudioPort> result = portsOf(source, true);
    for (PulseAudioPort &place : result) {
        if (source.driver == QByteArrayView("module-echo-cancel.c"))
            place.original = pa_proplist_gets(source.proplist, PA_PROP_DEVICE_MASTER_DEVICE);
        place.echoGroup = echoGroupOf(source.proplist);
    }
    // What an output plays is no headset's microphone.
    if (source.monitor_of_sink != PA_INVALID_INDEX) {
        result.first().port.type = AudioPortType::BuiltInMic;
        result.first().isMonitor = true;
    }
    return result;
}

QByteArray echoGroupOf(const pa_proplist *properties) {
    const QByteArray group = pa_proplist_gets(properties, "node.link-group");
    return group.startsWith("echo-cancel") ? group : QByteArray();
}

void tellApart(QList<PulseAudioPort> &ports) {
    QHash<QString, int> uses;
    for (const PulseAudioPort &place : ports)
        ++uses[place.port.name];
    for (PulseAudioPort &place : ports) {
        if (uses.value(place.port.name) > 1 && place.port.name != place.deviceName)
            place.port.name += u" (%1)"_s.arg(place.deviceName);
    }
}
