/*
 * Shows the audio devices of one type and keeps the list up to date while they come and go. The
 * coordinator supplies the values and listens for the notifications, and DeviceList draws the
 * rows, with a note and more height for devices that aren't connected. The two meet through the
 * class registry, by name.
 */
#include "SonveraShared/Audio/AudioDeviceSelectorCoordinator.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Interface/TextScale.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "SonveraShared/Audio/KTAVAudioDeviceManager.h"

namespace {
/// Says which devices aren't there at the moment.
class DeviceList : public KTUIValueSelectorViewController {
public:
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override {
        auto *cell = KTUIValueSelectorViewController::cellForRow(table, path);
        // An empty text is set as well, so that a cell that showed the note before doesn't keep
        // it.
        cell->setDetailText(isAway(path) ? localizedText(u"AudioDevice-NotConnected"_s) : QString());
        return cell;
    }
    int heightForRow(TableView *table, const IndexPath &path) override {
        return isAway(path) ? Theme::heightFor(HeightOfTwoLines, TextsOfTwoLines) : table->rowHeight();
    }

protected:
    QString descriptionForValue(const QVariant &value) const override {
        const auto device = objectOf<KTAVAudioDevice>(value);
        return device ? device->localizedName() : QString();
    }

private:
    static constexpr int HeightOfTwoLines = 56, TextsOfTwoLines = 35;
    bool isAway(const IndexPath &path) const {
        // A row without a value, or whose value is no device, doesn't count as away and keeps the
        // usual height.
        const auto device = objectOf<KTAVAudioDevice>(values().value(valueIndexForIndexPath(path)));
        return device && !device->isConnected();
    }
};

QVariantList devicesOfType(KTAVAudioDevice::Type type) {
    QVariantList values;
    for (const auto &device : KTAVAudioDevice::devicesForType(type))
        values << variantOf(device);
    return values;
}
} // namespace

void AudioDeviceSelectorCoordinator::init(const Controller &presenter,
    const KTAVAudioDevice::Pointer &selectedDevice, KTAVAudioDevice::Type type, Completion completion) {
    // There may be no default device either. Then nothing is checked.
    const auto selected = selectedDevice ? selectedDevice : KTAVAudioDevice::defaultDeviceForType(type);
    KTUIValueSelectorCoordinator::init(presenter, devicesOfType(type),
        selected ? QVariantList{variantOf(selected)} : QVariantList(), std::move(completion));
    m_type = type;
    // The callbacks use a bare this, so the observations are kept in a member and go with the
    // coordinator. Another call of init() would add two more.
    for (const QString &name :
        {KTAVAudioDeviceWasConnectedNotification, KTAVAudioDeviceWasDisconnectedNotification})
        m_observations.push_back(NotificationCenter::defaultCenter().addObserver(
            name, [this](const Notification &) { updateDevices(); }));
}

void AudioDeviceSelectorCoordinator::setupController(const Controller &controller) {
    KTUIValueSelectorCoordinator::setupController(controller);
    controller->setTitle(
        localizedText(m_type == KTAVAudioDevice::Output ? u"AudioDevice-Output"_s : u"AudioDevice-Input"_s));
}

void AudioDeviceSelectorCoordinator::setType(KTAVAudioDevice::Type type) {
    m_type = type;
    updateDevices();
}

void AudioDeviceSelectorCoordinator::updateDevices() {
    // The list is read anew instead of being patched, so it fits whatever m_type is now. That is
    // why setType() stores the type first.
    setValues(devicesOfType(m_type));
    updateControllerWithValues();
}

void registerAudioDeviceSelector() {
    // The name must be the one that controllerIdentifier() returns.
    ClassRegistry::shared().add(
        u"AudioDeviceSelectorViewController"_s, [] { return make<DeviceList>(); }, KTUIControllerPurpose);
}
