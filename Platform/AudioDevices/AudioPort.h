#pragma once

#include <QList>
#include <QString>
#include <QStringList>

#include <optional>

/// One of several places where a port takes its sound from or gives it to, such as one of two microphones.
struct AudioDataSource {
    qint64 id = 0;
    QString name;
    /// Where a built-in microphone points to: one of AudioOrientation, or empty.
    QString orientation = {};
    /// How it can listen: each one of AudioPolarPattern.
    QStringList polarPatterns = {};
    /// Empty leaves the choice to the system.
    QString preferredPolarPattern = {};

    bool operator==(const AudioDataSource &) const = default;
};

/// Where sound comes in or goes out.
struct AudioPort {
    /// One of AudioPortType.
    QString type;
    /// Stays the same when the port is plugged in again.
    QString uid;
    QString name;
    int channels = 1;
    int sampleRate = 48000;
    QList<AudioDataSource> dataSources = {};
    std::optional<qint64> selectedDataSource = {};
    /// Chosen for this port, rather than by the system.
    std::optional<qint64> preferredDataSource = {};
    /// Where there's no microphone, what an output plays: the system never records it by itself.
    bool needsChoice = false;

    bool operator==(const AudioPort &) const = default;
};

/// How the machine is held while its own microphones record in stereo.
enum class StereoOrientation {
    None = 0,
    Portrait = 1,
    PortraitUpsideDown = 2,
    LandscapeRight = 3,
    LandscapeLeft = 4,
};

namespace AudioOrientation {
inline const QString Front = u"Front"_s;
inline const QString Back = u"Back"_s;
inline const QString Bottom = u"Bottom"_s;
} // namespace AudioOrientation

namespace AudioPolarPattern {
inline const QString Omnidirectional = u"Omnidirectional"_s;
inline const QString Cardioid = u"Cardioid"_s;
inline const QString Stereo = u"Stereo"_s;
} // namespace AudioPolarPattern

namespace AudioPortType {
inline const QString BuiltInMic = u"AVAudioSessionPortBuiltInMic"_s;
inline const QString BuiltInSpeaker = u"AVAudioSessionPortBuiltInSpeaker"_s;
inline const QString BuiltInReceiver = u"AVAudioSessionPortBuiltInReceiver"_s;
inline const QString HeadsetMic = u"AVAudioSessionPortHeadsetMic"_s;
inline const QString Headphones = u"AVAudioSessionPortHeadphones"_s;
inline const QString LineIn = u"AVAudioSessionPortLineIn"_s;
inline const QString LineOut = u"AVAudioSessionPortLineOut"_s;
inline const QString Usb = u"AVAudioSessionPortUSBAudio"_s;
inline const QString Hdmi = u"AVAudioSessionPortHDMI"_s;
inline const QString BluetoothHFP = u"AVAudioSessionPortBluetoothHFP"_s;
inline const QString BluetoothA2DP = u"AVAudioSessionPortBluetoothA2DP"_s;
inline const QString BluetoothLE = u"AVAudioSessionPortBluetoothLE"_s;
inline const QString AirPlay = u"AVAudioSessionPortAirPlay"_s;
} // namespace AudioPortType
