#include "Platform/Kernel/Values.h"

#include "Platform/Kernel/Error.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cmath>
#include <limits>

TEST(Values, NumbersCompareExactly) {
    // Each is smaller than the next.
    const QVariantList ascending = {std::nan(""), -std::numeric_limits<double>::infinity(),
        std::numeric_limits<qint64>::min(), -1.5, -1, false, 0.5, true, 1.5f, 9007199254740992.0,
        qint64(9007199254740993), std::numeric_limits<qint64>::max(), 0x1p63,
        std::numeric_limits<quint64>::max(), 1e300, QString(), QVariant::fromValue(Date(5))};
    for (qsizetype left = 0; left < ascending.size(); ++left)
        for (qsizetype right = 0; right < ascending.size(); ++right) {
            const int order = left < right ? -1 : left > right;
            EXPECT_EQ(compareValues(ascending[left], ascending[right]), order) << left << " " << right;
            EXPECT_EQ(valuesEqual(ascending[left], ascending[right]), order == 0);
        }
}

TEST(Values, EqualityGoesDeepAndIgnoresTheKindOfANumber) {
    const QVariantMap first{{u"a"_s, QVariantList{1, true, QByteArray("x")}}, {u"b"_s, nullValue()}};
    const QVariantMap second{{u"a"_s, QVariantList{1.0, 1, QByteArray("x")}}, {u"b"_s, nullValue()}};
    EXPECT_TRUE(valuesEqual(first, second));
    EXPECT_FALSE(valuesEqual(first, QVariantMap{{u"a"_s, first[u"a"_s]}, {u"b"_s, QVariant()}}));
    EXPECT_TRUE(valuesEqual(QStringList{u"x"_s}, QVariantList{u"x"_s}));
    EXPECT_FALSE(valuesEqual(u"1"_s, 1));
}

TEST(Values, ErrorNumbersMapToCodes) {
    const Error missing = Error::fromErrno(ENOENT, u"/x"_s);
    EXPECT_TRUE(missing.is(CocoaErrorDomain, CocoaError::FileReadNoSuchFile) && missing.isNoSuchFile());
    EXPECT_TRUE(missing.underlying().is(PosixErrorDomain, ENOENT));
    EXPECT_EQ(missing.userInfo().value(u"NSFilePath"_s), u"/x"_s);
    EXPECT_TRUE(Error::fromErrno(ENOENT, {}, true).is(CocoaErrorDomain, CocoaError::FileNoSuchFile));
    EXPECT_TRUE(Error::fromErrno(EDQUOT, {}, true).is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace));
    EXPECT_TRUE(Error::fromErrno(EIO).is(PosixErrorDomain, EIO));
    EXPECT_TRUE(Error::fromErrno(ECANCELED).isCancelled());
    EXPECT_EQ(
        Error(u"Own"_s, 3).localizedDescription(), u"The operation couldn’t be completed. (Own error 3.)");
}
