/*
 * Checks how KTAVAudioDeviceManager turns the ports and data sources of an AudioSession into
 * KTAVAudioDevice objects that are found by a unique ID, outlive their unplugging and can be made
 * the one in use. The tests plug ports into SimulatedAudioDevices, and the change comes up through
 * the session to the manager and is announced by notifications. The fixture writes these down as
 * names with a plus or minus. They may still wait in the main loop, so it has to run before a test
 * looks at them.
 */
#include "SonveraShared/Audio/KTAVAudioDeviceManager.h"
#include "Platform/AudioDevices/CaptureEngine.h"
#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Platform/Kernel/NotificationCenter.h"

using Direction = AudioDevices::Direction;

namespace {
// The space in the uid is there for the escaping: the device gets the ID "head%20phones ", in
// which the remaining space ends the port's part.
const AudioPort headphones{
    .type = AudioPortType::Headphones, .uid = u"head phones"_s, .name = u"Headphones"_s, .channels = 2};
const AudioPort receiver{.type = AudioPortType::BuiltInReceiver, .uid = u"receiver"_s, .name = u"Receiver"_s};
const AudioPort handsFree{
    .type = AudioPortType::BluetoothHFP, .uid = u"bluetooth"_s, .name = u"Car"_s, .sampleRate = 16000};
// Two data sources make two devices of one port, "array 7" and "array 8".
const AudioPort array{.type = AudioPortType::Usb,
    .uid = u"array"_s,
    .name = u"Array"_s,
    .dataSources = {{.id = 7, .name = u"Left"_s}, {.id = 8, .name = u"Right"_s}},
    .selectedDataSource = 7};

class KTAVAudioDeviceManagerTest : public testing::Test {
protected:
    KTAVAudioDeviceManagerTest() {
        MainLoop::shared().useManualClock();
        EXPECT_TRUE(
            session->setCategory(AudioCategory::PlayAndRecord, AudioCategoryOption::DefaultToSpeaker));
        // The observers come after the manager has been built, and the first takeTold still
        // expects the microphone and the speaker, so the manager mustn't announce them from within
        // its constructor.
        for (const QString &name :
            {KTAVAudioDeviceWasConnectedNotification, KTAVAudioDeviceWasDisconnectedNotification})
            observations.push_back(NotificationCenter::defaultCenter().addObserver(
                name, [this, name](const Notification &notice) {
                    const auto device = std::dynamic_pointer_cast<KTAVAudioDevice>(notice.object);
                    told << (name == KTAVAudioDeviceWasConnectedNotification ? u'+' : u'-') +
                                device->localizedName();
                }));
    }
    QStringList takeTold() {
        MainLoop::shared().runPending();
        return std::exchange(told, {});
    }
    QStringList names(unsigned type) {
        QStringList result;
        for (const auto &device : manager->devicesForType(type))
            result << device->localizedName();
        result.sort();
        return result;
    }
    KTAVAudioDevice::Pointer device(const QString &uniqueID) { return manager->deviceWithUniqueID(uniqueID); }

    std::shared_ptr<SimulatedAudioDevices> devices = std::make_shared<SimulatedAudioDevices>();
    std::shared_ptr<AudioSession> session = make<AudioSession>(devices);
    std::shared_ptr<KTAVAudioDeviceManager> manager = make<KTAVAudioDeviceManager>(session);
    std::vector<Observation> observations;
    QStringList told;
};

TEST_F(KTAVAudioDeviceManagerTest, KeepsWhatIsUnplugged) {
    EXPECT_EQ(names(KTAVAudioDevice::Input), QStringList{u"Microphone"_s});
    EXPECT_EQ(takeTold(), (QStringList{u"+Microphone"_s, u"+Speaker"_s}));
    devices->plug(Direction::Output, headphones);
    EXPECT_EQ(takeTold(), QStringList{u"+Headphones"_s});
    const auto found = device(u"head%20phones "_s);
    ASSERT_TRUE(found);
    EXPECT_EQ(manager->defaultDeviceForType(KTAVAudioDevice::Output), found);
    EXPECT_EQ(found->numberOfOutputChannels(), 2);
    EXPECT_EQ(found->numberOfInputChannels(), 0);
    EXPECT_EQ(names(KTAVAudioDevice::Output), (QStringList{u"Headphones"_s, u"Speaker"_s}));

    devices->unplug(headphones.uid);
    EXPECT_EQ(takeTold(), QStringList{u"-Headphones"_s});
    EXPECT_FALSE(found->isConnected());
    // An unplugged device is still found by its ID, as the same object, so whoever holds the
    // pointer sees it come back. This has to survive a restart of the services too, which doesn't
    // announce the microphone and the speaker anew.
    EXPECT_EQ(device(found->uniqueID()), found);
    devices->loseServices();
    devices->resetServices();
    devices->plug(Direction::Output, headphones);
    EXPECT_EQ(takeTold(), QStringList{u"+Headphones"_s});
    EXPECT_TRUE(found->isConnected());
}

TEST_F(KTAVAudioDeviceManagerTest, LooksForDevicesWithoutTouchingARecording) {
    devices->plug(Direction::Input, handsFree);
    const auto engine = make<CaptureEngine>(session);
    ASSERT_TRUE(engine->start());
    takeTold();
    // Taken once the notices are through, so that a difference afterwards points to the search for
    // devices.
    const AudioSetup setup = devices->setup();
    manager->setupDevices();
    EXPECT_EQ(names(KTAVAudioDevice::Input), (QStringList{u"Car"_s, u"Microphone"_s}));
    takeTold();
    EXPECT_EQ(devices->setup(), setup);
    EXPECT_TRUE(engine->isRunning());
}

TEST_F(KTAVAudioDeviceManagerTest, MakesTheSessionUseADevice) {
    for (const AudioPort &port : {handsFree, array})
        devices->plug(Direction::Input, port);
    for (const AudioPort &port : {receiver, headphones})
        devices->plug(Direction::Output, port);
    // The order matters for the array: source 7 is selected at first, so asking for 8 and then for
    // 7 means a change of source both times.
    const struct {
        QString uniqueID;
        KTAVAudioDevice::Type type;
    } cases[] = {
        {u"mic "_s, KTAVAudioDevice::Input},
        {u"array 8"_s, KTAVAudioDevice::Input},
        {u"array 7"_s, KTAVAudioDevice::Input},
        {u"bluetooth "_s, KTAVAudioDevice::Input},
        {u"speaker "_s, KTAVAudioDevice::Output},
        {u"head%20phones "_s, KTAVAudioDevice::Output},
        {u"receiver "_s, KTAVAudioDevice::Output},
    };
    // With the output forced to the speaker, the headphones and the receiver can be used only if
    // activating a device lifts the override.
    ASSERT_TRUE(session->overrideOutputToSpeaker(true));
    for (const auto &[uniqueID, type] : cases) {
        SCOPED_TRACE(uniqueID.toStdString());
        const auto wanted = device(uniqueID);
        ASSERT_TRUE(wanted);
        Error error;
        EXPECT_TRUE(wanted->activate(type, &error)) << error.localizedDescription().toStdString();
        EXPECT_TRUE(wanted->isActive(type));
        EXPECT_EQ(manager->defaultDeviceForType(type), wanted);
        EXPECT_EQ(wanted->defaultDeviceForType(), type);
    }
}

TEST_F(KTAVAudioDeviceManagerTest, SaysWhyADeviceCannotBeUsed) {
    devices->plug(Direction::Output, receiver);
    devices->plug(Direction::Output, headphones);
    devices->plug(Direction::Input, array);
    const auto away = device(u"head%20phones "_s), silent = device(u"receiver "_s),
               gone = device(u"array 7"_s);
    devices->unplug(headphones.uid);
    devices->unplug(receiver.uid);
    devices->unplug(array.uid);
    MainLoop::shared().runPending();
    const auto failure = [](const auto &device, KTAVAudioDevice::Type type) {
        Error error;
        EXPECT_FALSE(device->activate(type, &error));
        return error;
    };
    // The advice depends on the port: headphones have to be connected again, while the receiver
    // needs the speaker out of the way. The input gets code 1 and no advice, and its name joins
    // port and data source.
    Error error = failure(away, KTAVAudioDevice::Output);
    EXPECT_TRUE(error.is(KTAVAudioDeviceErrorDomain, 2));
    EXPECT_EQ(error.localizedDescription(), u"To use Headphones, disconnect it and connect it again."_s);
    error = failure(silent, KTAVAudioDevice::Output);
    EXPECT_EQ(error.localizedDescription(), u"Disconnect Speaker to use Receiver."_s);
    error = failure(gone, KTAVAudioDevice::Input);
    EXPECT_TRUE(error.is(KTAVAudioDeviceErrorDomain, 1));
    EXPECT_EQ(error.localizedDescription(), u"Array - Left can’t be used at the moment."_s);

    // Another input is plugged in so that the microphone has to be asked for. The refusal then
    // reaches the caller as it came from below, not as one of the errors of
    // KTAVAudioDeviceErrorDomain.
    devices->refuse(SimulatedAudioDevices::Operation::PreferInput, Error::posix(EBUSY));
    devices->plug(Direction::Input, {.uid = u"other"_s});
    MainLoop::shared().runPending();
    EXPECT_TRUE(failure(device(u"mic "_s), KTAVAudioDevice::Input).is(PosixErrorDomain, EBUSY));
}

TEST_F(KTAVAudioDeviceManagerTest, NamesDevicesByPortAndDataSource) {
    // An ID is the escaped port uid, one space and the data source's ID. "mic " has nothing after
    // the space and gives 0; "mic" has no space and "a b c" has two, so neither can be taken
    // apart.
    EXPECT_EQ(KTAVAudioDevice::uniqueIDForPort(array, array.dataSources[1]), u"array 8"_s);
    EXPECT_EQ(KTAVAudioDevice::portUIDForDeviceUniqueID(u"head%20phones "_s), headphones.uid);
    EXPECT_EQ(KTAVAudioDevice::dataSourceIDForDeviceUniqueID(u"array 8"_s), 8);
    EXPECT_EQ(KTAVAudioDevice::dataSourceIDForDeviceUniqueID(u"mic "_s), 0);
    EXPECT_TRUE(KTAVAudioDevice::portUIDForDeviceUniqueID(u"mic"_s).isNull());
    EXPECT_EQ(KTAVAudioDevice::dataSourceIDForDeviceUniqueID(u"a b c"_s), std::nullopt);
}
} // namespace
