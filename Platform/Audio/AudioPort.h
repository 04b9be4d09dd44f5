#pragma once

#include <QList>
#include <QString>

#include <optional>

/// One of several places where a port takes its sound from or gives it to, such as one of two microphones.
struct AudioDataSource {
    qint64 id = 0;
    QString name;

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

    bool operator==(const AudioPort &) const = default;
};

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
