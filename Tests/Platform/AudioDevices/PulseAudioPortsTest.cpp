#include "Platform/AudioDevices/PulseAudioPorts.h"

#include <pulse/proplist.h>

#include <gtest/gtest.h>

namespace {
struct Socket {
    const char *name;
    pa_device_port_type type;
    pa_port_available available;
};

using Properties = std::vector<std::pair<const char *, const char *>>;

/// What a server says about a device.
template <typename Info>
QList<PulseAudioPort> portsFor(const Properties &properties, const std::vector<Socket> &sockets,
    const char *description = "Built-in Audio") {
    using SocketInfo = std::remove_reference_t<decltype(**Info().ports)>;
    Info info{};
    info.name = "device";
    if constexpr (std::is_same_v<Info, pa_source_info>)
        info.monitor_of_sink = PA_INVALID_INDEX;
    info.description = description;
    info.sample_spec = {PA_SAMPLE_S16LE, 48000, 2};
    info.proplist = pa_proplist_new();
    for (const auto &[key, value] : properties)
        pa_proplist_sets(info.proplist, key, value);
    std::vector<SocketInfo> infos(sockets.size());
    std::vector<SocketInfo *> pointers;
    for (size_t i = 0; i < sockets.size(); ++i) {
        infos[i].name = infos[i].description = sockets[i].name;
        infos[i].type = sockets[i].type;
        infos[i].available = sockets[i].available;
        pointers.push_back(&infos[i]);
    }
    info.n_ports = uint32_t(pointers.size());
    info.ports = pointers.data();
    info.active_port = pointers.empty() ? nullptr : pointers.back();
    const QList<PulseAudioPort> ports = portsOf(info);
    pa_proplist_free(info.proplist);
    return ports;
}

TEST(PulseAudioPortsTest, KnowsWhatIsPluggedInWhere) {
    const Properties internal{{"device.bus", "pci"}}, usb{{"device.bus", "usb"}};
    const struct {
        Properties properties;
        pa_device_port_type type;
        pa_port_available available;
        QString input, output;
    } cases[] = {
        {internal, PA_DEVICE_PORT_TYPE_MIC, PA_PORT_AVAILABLE_UNKNOWN, AudioPortType::BuiltInMic, {}},
        {internal, PA_DEVICE_PORT_TYPE_MIC, PA_PORT_AVAILABLE_YES, AudioPortType::HeadsetMic, {}},
        {usb, PA_DEVICE_PORT_TYPE_MIC, PA_PORT_AVAILABLE_YES, AudioPortType::Usb, {}},
        {internal, PA_DEVICE_PORT_TYPE_SPEAKER, PA_PORT_AVAILABLE_UNKNOWN, {}, AudioPortType::BuiltInSpeaker},
        {usb, PA_DEVICE_PORT_TYPE_ANALOG, PA_PORT_AVAILABLE_UNKNOWN, AudioPortType::Usb, AudioPortType::Usb},
        {internal, PA_DEVICE_PORT_TYPE_LINE, PA_PORT_AVAILABLE_YES, AudioPortType::LineIn,
            AudioPortType::LineOut},
        {internal, PA_DEVICE_PORT_TYPE_HEADPHONES, PA_PORT_AVAILABLE_YES, {}, AudioPortType::Headphones},
        {internal, PA_DEVICE_PORT_TYPE_EARPIECE, PA_PORT_AVAILABLE_UNKNOWN, {},
            AudioPortType::BuiltInReceiver},
        {{{"device.bus", "bluetooth"}, {"bluetooth.protocol", "a2dp_sink"}}, PA_DEVICE_PORT_TYPE_HEADSET,
            PA_PORT_AVAILABLE_YES, {}, AudioPortType::BluetoothA2DP},
        {{{"device.bus", "bluetooth"}, {"bluetooth.protocol", "headset_head_unit"}},
            PA_DEVICE_PORT_TYPE_HEADSET, PA_PORT_AVAILABLE_YES, AudioPortType::BluetoothHFP,
            AudioPortType::BluetoothHFP},
        {{{"device.api", "bluez5"}, {"api.bluez5.profile", "headset-head-unit"}}, PA_DEVICE_PORT_TYPE_HEADSET,
            PA_PORT_AVAILABLE_UNKNOWN, AudioPortType::BluetoothHFP, AudioPortType::BluetoothHFP},
    };
    for (const auto &[properties, type, available, input, output] : cases) {
        const std::vector<Socket> sockets{{"socket", type, available}};
        if (!input.isEmpty())
            EXPECT_EQ(portsFor<pa_source_info>(properties, sockets).first().port.type, input);
        if (!output.isEmpty())
            EXPECT_EQ(portsFor<pa_sink_info>(properties, sockets).first().port.type, output);
    }
}

TEST(PulseAudioPortsTest, ListsSocketsInUseAndTellsThemApart) {
    const std::vector<Socket> sockets{
        {"Speaker", PA_DEVICE_PORT_TYPE_SPEAKER, PA_PORT_AVAILABLE_UNKNOWN},
        {"HDMI", PA_DEVICE_PORT_TYPE_HDMI, PA_PORT_AVAILABLE_NO},
        {"Headphones", PA_DEVICE_PORT_TYPE_HEADPHONES, PA_PORT_AVAILABLE_YES},
    };
    QList<PulseAudioPort> ports = portsFor<pa_sink_info>({}, sockets);
    ASSERT_EQ(ports.size(), 2);
    EXPECT_EQ(ports.first().port.uid, u"device#Speaker");
    EXPECT_FALSE(ports.first().isActive);
    EXPECT_TRUE(ports.last().isActive);
    const QList<PulseAudioPort> unplugged = portsFor<pa_sink_info>({}, {sockets.at(1)});
    ASSERT_EQ(unplugged.size(), 1);
    EXPECT_EQ(unplugged.first().port.uid, u"device");
    EXPECT_FALSE(unplugged.first().isPlugged);

    ports << portsFor<pa_sink_info>({}, {sockets.back()}, "Dock");
    tellApart(ports);
    QStringList names;
    for (const PulseAudioPort &place : ports)
        names << place.port.name;
    EXPECT_EQ(names, (QStringList{u"Speaker"_s, u"Headphones (Built-in Audio)"_s, u"Headphones (Dock)"_s}));
}
} // namespace
