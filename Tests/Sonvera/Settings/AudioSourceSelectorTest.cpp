#include "Sonvera/Settings/AudioSourceSelector.h"

#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Platform/Interface/NavigationController.h"
#include "SonveraShared/Audio/AudioDeviceSelectorCoordinator.h"
#include "SonveraShared/Audio/AudioSessionManager.h"
#include "Tests/Support/InterfaceTest.h"

namespace {

using Direction = AudioDevices::Direction;
const AudioPort desk{.type = AudioPortType::Usb, .uid = u"usb"_s, .name = u"Desk"_s};

class AudioChoosersTest : public InterfaceTest {
protected:
    AudioChoosersTest() {
        registerAudioSourceClass();
        registerAudioDeviceSelector();
        // The shared managers keep the first session that they see.
        static const auto simulated = std::make_shared<SimulatedAudioDevices>();
        static const auto session = make<AudioSession>(simulated);
        AudioSession::setShared(session);
        devices = simulated;
        devices->plug(Direction::Input, desk);
        window->setRootViewController(navigation);
    }
    static QString rows(TableView *table) {
        QStringList texts;
        for (int row = 0; row < table->numberOfRows(0); ++row) {
            const auto *cell = table->cellForRow({0, row});
            texts << cell->text() + (cell->detailText().isEmpty() ? "" : "!") +
                         (cell->accessory() == TableViewCell::Accessory::Checkmark ? "*" : "");
        }
        return texts.join(", ");
    }
    static void click(TableView *table, int row) {
        QTest::mouseClick(
            table->viewport(), Qt::LeftButton, {}, table->rectForRow({0, row}).topLeft() + QPoint(60, 15));
        settle();
    }
    std::shared_ptr<SimulatedAudioDevices> devices;
    std::shared_ptr<NavigationController> navigation = make<NavigationController>(make<ViewController>());
};

TEST_F(AudioChoosersTest, TheMicrophoneOfTheSettingsStaysChosenWhileItIsUnplugged) {
    const auto settings = std::make_shared<QVariantMap>();
    const QVariantMap entry{{"Key", "InputAudioSource"}};
    std::shared_ptr<AudioSourceSelector> selector;
    const auto open = [&] {
        selector = make<AudioSourceSelector>();
        selector->setDefaults(settings);
        selector->editSetting(entry, nullptr);
        navigation->push(selector);
        settle();
    };
    open();
    // What is plugged in is what the system takes.
    EXPECT_EQ(selector->descriptionForSetting(entry, *settings), "Desk");
    EXPECT_EQ(rows(selector->tableView()), "System’s choice*, Desk, Microphone");
    click(selector->tableView(), 1);
    EXPECT_EQ(selector->descriptionForSetting(entry, *settings), "Desk");
    open();
    devices->unplug(desk.uid);
    settle();
    EXPECT_EQ(rows(selector->tableView()), "System’s choice, Microphone, Desk*");
    EXPECT_EQ(selector->descriptionForSetting(entry, *settings), "Microphone");
    click(selector->tableView(), 0);
    // The setting is removed when the settings are stored.
    EXPECT_TRUE(settings->contains("InputAudioSource"));
    EXPECT_FALSE(settings->value("InputAudioSource").isValid());
}

TEST_F(AudioChoosersTest, TheListOfDevicesFollowsWhatIsPluggedIn) {
    QVariantList chosen;
    const auto coordinator = make<AudioDeviceSelectorCoordinator>(navigation, nullptr, KTAVAudioDevice::Input,
        [&](const std::optional<QVariantList> &values) { chosen = values.value_or(QVariantList()); });
    coordinator->startCoordinator();
    settle();
    auto *table = std::static_pointer_cast<TableViewController>(coordinator->controller())->tableView();
    EXPECT_EQ(rows(table), "Desk, Microphone");
    devices->unplug(desk.uid);
    settle();
    EXPECT_EQ(rows(table), "Desk!, Microphone");
    devices->plug(Direction::Input, desk);
    settle();
    click(table, 0);
    ASSERT_EQ(chosen.size(), 1);
    EXPECT_EQ(objectOf<KTAVAudioDevice>(chosen[0])->localizedName(), "Desk");
}

} // namespace
