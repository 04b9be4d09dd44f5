#include "Platform/Kernel/Format.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

TEST(Format, PlaceholdersReadTheirArguments) {
    EXPECT_EQ(format("%@ (%ld) %@", "Memo", 7, u"x"_s), u"Memo (7) x");
    EXPECT_EQ(format("%2$@ %1$@ %%", "b", "a"), u"a b %");
    EXPECT_EQ(format("%d:%.2d:%.2d", 1, 2, 5), u"1:02:05");
    EXPECT_EQ(format("%05d|%-5d|%+d|%5s|%*d", -42, 3, 4, "ab", 4, 9), u"-0042|3    |+4|   ab|   9");
    EXPECT_EQ(
        format("%qu %qi %llu", std::numeric_limits<quint64>::max(), std::numeric_limits<qint64>::min(), 1),
        u"18446744073709551615 -9223372036854775808 1");
    EXPECT_EQ(format("%u %lu %x %02x %#X", -1, -1, -1, 10, 255),
        u"4294967295 18446744073709551615 ffffffff 0a 0XFF");
    EXPECT_EQ(format("%f %.2f %.0f %g %07.2f %e", 1.5, -0.125, 2.5, 0.0001, -3.14159, 12345.0),
        u"1.500000 -0.12 2 0.0001 -003.14 1.234500e+04");
    EXPECT_EQ(format("%c%c%c%c", 'f', 'm', 't', '?'), u"fmt?");
    EXPECT_EQ(format("%.3s", "abcdef"), u"abc");
}

TEST(Format, WrongTextsStayReadable) {
    EXPECT_EQ(format("%@ %d %s", 1), u"1 (null) (null)");
    EXPECT_EQ(format("%d %f %ld", "text", "x", 2.9), u"text x 2");
    EXPECT_EQ(format("%@ %"), u"(null) %");
    EXPECT_EQ(format("%9999999999$@ %y", 1), u"(null) %y");
    EXPECT_LE(format("%999999999d%.999999999f", 1, 1.0).size(), 10000);
    EXPECT_EQ(format("%d", std::nan("")), u"nan");
}

TEST(Format, ValuesDescribeThemselves) {
    EXPECT_EQ(
        format("%@ %@ %@ %@ %@", 0.1, 3.0, 1e20, true, Date(0)), u"0.1 3 1e+20 1 2001-01-01 00:00:00 +0000");
    EXPECT_EQ(format("%@", QByteArray("\x01\xff")), u"{length = 2, bytes = 0x01ff}");
    EXPECT_EQ(format("%@", QVariantMap{{u"a b"_s, QVariantList{1, u"x"_s}}}),
        u"{\n    \"a b\" = (\n        1,\n        x\n    );\n}");
    EXPECT_EQ(format("%@", Error::posix(2)),
        u"Error Domain=NSPOSIXErrorDomain Code=2 \"No such file or directory\"");
    EXPECT_EQ(format("%@ %@", QVariant(), nullValue()), u"(null) <null>");
    struct Memo : Object {
        QString description() const override { return u"memo"_s; }
    };
    EXPECT_EQ(format("%@", make<Memo>()), u"memo");
    EXPECT_EQ(format("%@", make<Object>()).left(9), u"<Object: ");
}
