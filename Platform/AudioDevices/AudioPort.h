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
inline const QString Front = QStringLiteral("Front");
inline const QString Back = QStringLiteral("Back");
inline const QString Bottom = QStringLiteral("Bottom");
} // namespace AudioOrientation

namespace AudioPolarPattern {
inline const QString Omnidirectional = QStringLiteral("Omnidirectional");
inline const QString Cardioid = QStringLiteral("Cardioid");
inline const QString Stereo = QStringLiteral("Stereo");
} // namespace AudioPolarPattern

namespace AudioPortType {
inline const QString BuiltInMic = QStringLiteral("AVAudioSessionPortBuiltInMic");
inline const QString BuiltInSpeaker = QStringLiteral("AVAudioSessionPortBuiltInSpeaker");
inline const QString BuiltInReceiver = QStringLiteral("AVAudioSessionPortBuiltInReceiver");
inline const QString HeadsetMic = QStringLiteral("AVAudioSessionPortHeadsetMic");
inline const QString Headphones = QStringLiteral("AVAudioSessionPortHeadphones");
inline const QString LineIn = QStringLiteral("AVAudioSessionPortLineIn");
inline const QString LineOut = QStringLiteral("AVAudioSessionPortLineOut");
inline const QString Usb = QStringLiteral("AVAudioSessionPortUSBAudio");
inline const QString Hdmi = QStringLiteral("AVAudioSessionPortHDMI");
inline const QString BluetoothHFP = QStringLiteral("AVAudioSessionPortBluetoothHFP");
inline const QString BluetoothA2DP = QStringLiteral("AVAudioSessionPortBluetoothA2DP");
inline const QString BluetoothLE = QStringLiteral("AVAudioSessionPortBluetoothLE");
inline const QString AirPlay = QStringLiteral("AVAudioSessionPortAirPlay");
} // namespace AudioPortType
