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
    EXPECT_FALSE(screenBrightness(folder.filePath(u"none"_s)));
    write(u"AC"_s, {{u"type"_s, "Mains"}});
    write(u"A-mouse"_s, {{u"type"_s, "Battery"}, {u"scope"_s, "Device"}, {u"capacity"_s, "5"}});
    EXPECT_FALSE(batteryStatus(folder.path()));
    using State = BatteryStatus::State;
    const std::pair<QByteArray, State> cases[] = {{"Discharging", State::Unplugged},
        {"Charging", State::Charging}, {"Full", State::Full}, {"Not charging", State::Full},
        {"Unknown", State::Unknown}};
    for (const auto &[status, state] : cases) {
        write(u"BAT0"_s, {{u"type"_s, "Battery"}, {u"capacity"_s, "42"}, {u"status"_s, status}});
        const auto battery = batteryStatus(folder.path());
        ASSERT_TRUE(battery);
        EXPECT_EQ(battery->state, state);
        EXPECT_DOUBLE_EQ(battery->level, 0.42);
    }
    write(u"intel_backlight"_s, {{u"max_brightness"_s, "400"}, {u"brightness"_s, "100"}});
    EXPECT_EQ(screenBrightness(folder.path()), 0.25);
}
