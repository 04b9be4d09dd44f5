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
    const QVariantMap first{
        {QStringLiteral("a"), QVariantList{1, true, QByteArray("x")}}, {QStringLiteral("b"), nullValue()}};
    const QVariantMap second{
        {QStringLiteral("a"), QVariantList{1.0, 1, QByteArray("x")}}, {QStringLiteral("b"), nullValue()}};
    EXPECT_TRUE(valuesEqual(first, second));
    EXPECT_FALSE(valuesEqual(first,
        QVariantMap{{QStringLiteral("a"), first[QStringLiteral("a")]}, {QStringLiteral("b"), QVariant()}}));
    EXPECT_TRUE(valuesEqual(QStringList{QStringLiteral("x")}, QVariantList{QStringLiteral("x")}));
    EXPECT_FALSE(valuesEqual(QStringLiteral("1"), 1));
}

TEST(Values, ErrorNumbersMapToCodes) {
    const Error missing = Error::fromErrno(ENOENT, QStringLiteral("/x"));
    EXPECT_TRUE(missing.is(CocoaErrorDomain, CocoaError::FileReadNoSuchFile) && missing.isNoSuchFile());
    EXPECT_TRUE(missing.underlying().is(PosixErrorDomain, ENOENT));
    EXPECT_EQ(missing.userInfo().value(QStringLiteral("NSFilePath")), QStringLiteral("/x"));
    EXPECT_TRUE(Error::fromErrno(ENOENT, {}, true).is(CocoaErrorDomain, CocoaError::FileNoSuchFile));
    EXPECT_TRUE(Error::fromErrno(EDQUOT, {}, true).is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace));
    EXPECT_TRUE(Error::fromErrno(EIO).is(PosixErrorDomain, EIO));
    EXPECT_TRUE(Error::fromErrno(ECANCELED).isCancelled());
    EXPECT_EQ(Error(QStringLiteral("Own"), 3).localizedDescription(),
        u"The operation couldn’t be completed. (Own error 3.)");
}
