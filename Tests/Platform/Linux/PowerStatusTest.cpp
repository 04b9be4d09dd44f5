#include "Platform/Linux/PowerStatus.h"

#include "Platform/Files/FileManager.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

TEST(PowerStatus, IsTheDevicesOwn) {
    const QTemporaryDir folder;
    const auto write = [&](const QString &device, const QMap<QString, QByteArray> &files) {
        for (const auto &[name, text] : files.asKeyValueRange()) {
            FileManager::defaultManager().createFolder(folder.filePath(device), true);
            FileManager::defaultManager().writeFile(text + '\n', folder.filePath(device + u'/' + name));
        }
    };
    EXPECT_FALSE(batteryStatus(folder.path()));
    EXPECT_FALSE(screenBrightness(folder.filePath(u"none"_qs)));
    write(u"AC"_qs, {{u"type"_qs, "Mains"}});
    write(u"A-mouse"_qs, {{u"type"_qs, "Battery"}, {u"scope"_qs, "Device"}, {u"capacity"_qs, "5"}});
    EXPECT_FALSE(batteryStatus(folder.path()));
    using State = BatteryStatus::State;
    const std::pair<QByteArray, State> cases[] = {{"Discharging", State::Unplugged},
        {"Charging", State::Charging}, {"Full", State::Full}, {"Not charging", State::Full},
        {"Unknown", State::Unknown}};
    for (const auto &[status, state] : cases) {
        write(u"BAT0"_qs, {{u"type"_qs, "Battery"}, {u"capacity"_qs, "42"}, {u"status"_qs, status}});
        const auto battery = batteryStatus(folder.path());
        ASSERT_TRUE(battery);
        EXPECT_EQ(battery->state, state);
        EXPECT_DOUBLE_EQ(battery->level, 0.42);
    }
    write(u"intel_backlight"_qs, {{u"max_brightness"_qs, "400"}, {u"brightness"_qs, "100"}});
    EXPECT_EQ(screenBrightness(folder.path()), 0.25);
}
