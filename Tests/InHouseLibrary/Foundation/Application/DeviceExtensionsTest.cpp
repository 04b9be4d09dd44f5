/*
 * Known model identifiers must turn into readable product names, while one without a known name,
 * such as PinePhone, comes back unchanged.
 */
#include "InHouseLibrary/Foundation/Application/DeviceExtensions.h"

#include "Tests/Support/QtPrinters.h"

#include <gtest/gtest.h>

TEST(DeviceExtensions, KnowTheNamesOfModels) {
    EXPECT_EQ(KT_platformStringForIdentifier(u"iPhone14,2"_s), u"iPhone 13 Pro"_s);
    EXPECT_EQ(KT_platformStringForIdentifier(u"iPad6,3"_s), u"iPad Pro (9.7) (WiFi)"_s);
    EXPECT_EQ(KT_platformStringForIdentifier(u"PinePhone"_s), u"PinePhone"_s);
}
