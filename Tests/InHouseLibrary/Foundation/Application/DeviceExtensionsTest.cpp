#include "InHouseLibrary/Foundation/Application/DeviceExtensions.h"

#include "Tests/Support/QtPrinters.h"

#include <gtest/gtest.h>

TEST(DeviceExtensions, KnowTheNamesOfModels) {
    EXPECT_EQ(KT_platformStringForIdentifier(u"iPhone14,2"_qs), u"iPhone 13 Pro"_qs);
    EXPECT_EQ(KT_platformStringForIdentifier(u"iPad6,3"_qs), u"iPad Pro (9.7) (WiFi)"_qs);
    EXPECT_EQ(KT_platformStringForIdentifier(u"PinePhone"_qs), u"PinePhone"_qs);
}
