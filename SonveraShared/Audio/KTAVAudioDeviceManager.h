#pragma once

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "SonveraShared/Audio/KTAVAudioDevice.h"

// Posted on the main thread, with the device as their object.
inline const QString KTAVAudioDeviceWasConnectedNotification = u"KTAVAudioDeviceWasConnectedNotification"_s;
inline const QString KTAVAudioDeviceWasDisconnectedNotification =
    u"KTAVAudioDeviceWasDisconnectedNotification"_s;

/// Every device that was there since the list was first used. One that is unplugged stays in the list, marked
/// as not connected, and is the same object when it's back.
///
/// Any thread may call. Looking for devices changes nothing about the session, and nobody hears it.
class KTAVAudioDeviceManager : public Object {
public:
    static const std::shared_ptr<KTAVAudioDeviceManager> &sharedManager();
    void init(const std::shared_ptr<AudioSession> &session = AudioSession::shared());

    /// In the order in which they were first seen.
    QList<KTAVAudioDevice::Pointer> devices();
    QList<KTAVAudioDevice::Pointer> devicesForType(unsigned type);
    /// The device that the session uses now; null while it uses none.
    KTAVAudioDevice::Pointer defaultDeviceForType(unsigned type);
    KTAVAudioDevice::Pointer deviceWithUniqueID(const QString &uniqueID);
    /// Looks at what is plugged in.
    void setupDevices();

private:
    void listen();
    void logDefaultDevices();

    std::shared_ptr<AudioSession> m_session;
    QList<KTAVAudioDevice::Pointer> m_devices;
    QHash<unsigned, KTAVAudioDevice::Pointer> m_loggedDefaults;
    bool m_isListening = false;
    std::vector<Observation> m_observations;
};
