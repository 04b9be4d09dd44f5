#pragma once

#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorCoordinator.h"
#include "SonveraShared/Audio/KTAVAudioDevice.h"

/// Lets the user choose a microphone or a speaker among all that were there since the program's start. The
/// list follows what is plugged in.
class AudioDeviceSelectorCoordinator : public KTUIValueSelectorCoordinator {
public:
    /// Without a selected device, the one in use is checked. The chosen values are devices.
    void init(const Controller &presenter, const KTAVAudioDevice::Pointer &selectedDevice,
        KTAVAudioDevice::Type type, Completion completion);

    KTAVAudioDevice::Type type() const { return m_type; }
    void setType(KTAVAudioDevice::Type type);
    void updateDevices();

protected:
    QString controllerIdentifier() const override { return u"AudioDeviceSelectorViewController"_s; }
    void setupController(const Controller &controller) override;

private:
    KTAVAudioDevice::Type m_type = KTAVAudioDevice::Input;
    std::vector<Observation> m_observations;
};

void registerAudioDeviceSelector();
