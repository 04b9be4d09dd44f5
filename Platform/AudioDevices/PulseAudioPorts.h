#pragma once

#include "Platform/AudioDevices/AudioPort.h"

#include <QByteArray>

#include <pulse/introspect.h>

/// A port, and where a PulseAudio server knows it.
struct PulseAudioPort {
    AudioPort port;
    QByteArray device;
    QString deviceName;
    /// Empty for a device without sockets.
    QByteArray socket;
    /// Whether the device's sound goes through this socket now.
    bool isActive = true;
    /// False for a device with nothing in its sockets, as far as it can tell.
    bool isPlugged = true;
    /// Whether this is no microphone, but what an output plays.
    bool isMonitor = false;
    /// The device that this one gives without its echoes; empty for all others.
    QByteArray original;
    /// What PipeWire names alike in such a device and in the stream that feeds it.
    QByteArray echoGroup;
    pa_cvolume volume;
    pa_channel_map channels;
};

/// Each socket that something is plugged into is a port; a device without any is one as a whole.
QList<PulseAudioPort> portsOf(const pa_sink_info &sink);
QList<PulseAudioPort> portsOf(const pa_source_info &source);

/// Empty for a device or stream of anything else.
QByteArray echoGroupOf(const pa_proplist *properties);

/// Ports of different devices that have the same name get the device's name too.
void tellApart(QList<PulseAudioPort> &ports);
