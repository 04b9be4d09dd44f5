/*
 * Checks the bytes of single zip records and what is read back from them, without an archive file.
 * Records are built with setters, serialized by data() and parsed by recordWithData, often after
 * bytes at fixed offsets have been overwritten to imitate other writers.
 */
#include "Quillar/QLBytes.h"
#include "Quillar/QLCDHeader.h"
#include "Quillar/QLCDTrailer.h"

#include <gtest/gtest.h>

TEST(QLRecordsTest, SizesMoveToTheZip64BlockAtTheLimit) {
    // 0xFFFFFFFF in a 32-bit field means "see the Zip64 block", so that value itself must already
    // move there.
    for (const quint64 size : {0xFFFFFFFEull, 0xFFFFFFFFull, 0x100000005ull}) {
        const bool isBig = size >= 0xFFFFFFFF;
        QLLFHeader local;
        local.setFilename("a");
        local.setUncompressedSize(size);
        local.setEncryptionHeader(QLEncryptionHeader{QLEncryptionHeader::AES, 3, 256, 2, 8});
        EXPECT_EQ(local.versionNeededToExtract(), isBig ? 45u : 20u);
        const QByteArray data = local.data();
        // Fixed part 30, name 1, Zip64 block 4 + 8, AES block 4 + 7: 54 bytes for a big size,
        // otherwise 42.
        EXPECT_EQ(data.size(), 30 + 1 + (isBig ? 12 : 0) + 11);

        const auto central = QLCDHeader::headerForLocalHeader(local, size);
        const auto read = QLCDHeader::recordWithData(central->data(), 0);
        ASSERT_TRUE(read);
        EXPECT_EQ(read->uncompressedSize(), size);
        EXPECT_EQ(read->localHeaderOffset(), size);
        EXPECT_EQ(read->compressedSize(), 0u);
        EXPECT_EQ(read->encryptionMethod(), 3u);
        EXPECT_EQ(read->length(), quint64(central->data().size()));
    }
}

TEST(QLRecordsTest, AShortZip64BlockFillsTheFirstFieldOnly) {
    QByteArray data = QByteArray("PK\1\2") + QByteArray(42, '\0');
    // Marks both sizes, compressed at 20 and uncompressed at 24, as moved, though the block below
    // holds one value. The uncompressed size comes first in the block and takes it; the other
    // keeps its marker.
    data.replace(20, 8, QByteArray(8, '\xff'));
    data.replace(30, 2, ql_dataWithLittleInt16(12));
    data += ql_dataWithLittleInt16(1) + ql_dataWithLittleInt16(8) + ql_dataWithLittleInt64(0x123456789);
    const auto header = QLCDHeader::recordWithData(data, 0);
    ASSERT_TRUE(header);
    EXPECT_EQ(header->uncompressedSize(), 0x123456789u);
    EXPECT_EQ(header->compressedSize(), 0xFFFFFFFFu);
}

/// Its size says that a Zip64 block follows; then the next header would be looked for behind it.
TEST(QLRecordsTest, AHeaderIsAsLongAsItsBytes) {
    QLLFHeader local;
    local.setFilename("a");
    QByteArray data = QLCDHeader::headerForLocalHeader(local, 0)->data();
    data.replace(24, 4, QByteArray(4, '\xff'));
    EXPECT_EQ(QLCDHeader::recordWithData(data, 0)->length(), quint64(data.size()));
}

TEST(QLRecordsTest, NamesAreComposedAndMarkedAsUTF8) {
    QLLFHeader header;
    header.setFilename(QString::fromUtf8("cafe\u0301"));
    const QByteArray data = header.data();
    EXPECT_EQ(data.mid(30), "caf\xc3\xa9");
    EXPECT_EQ(header.filenameLength(), 5u);
    EXPECT_TRUE(header.generalPurposeBitFlag() & QLEntryHeader::TextIsUTF8);

    QByteArray old = data;
    // The flag still promises UTF-8, where a lone E9 is invalid and becomes a question mark.
    // Without a flag, stringFromData falls back to another encoding.
    old.replace(30, 5, "caf\xe9.");
    EXPECT_EQ(QLLFHeader::recordWithData(old, 0)->filename(), QString("caf?."));
    EXPECT_EQ(QLCDHeader::stringFromData("caf\xe9"), QString::fromUtf8("café"));
}

TEST(QLRecordsTest, DatesHaveStepsOfTwoSecondsAndALimitedRange) {
    const auto roundTrip = [](const char *text) {
        const QDateTime date = QDateTime::fromString(text, Qt::ISODate);
        return ql_dateWithDosDate(ql_dosDate(Date::fromDateTime(date))).toDateTime().toString(Qt::ISODate);
    };
    EXPECT_EQ(roundTrip("2024-02-29T23:59:59"), QString("2024-02-29T23:59:58"));
    // DOS dates count years from 1980 in seven bits, so earlier and later dates are clamped to the
    // ends, 1980 and 2107.
    EXPECT_EQ(roundTrip("1970-01-01T00:00:00"), QString("1980-01-01T00:00:00"));
    EXPECT_EQ(roundTrip("2200-01-01T00:00:00"), QString("2107-12-31T23:59:58"));
}

TEST(QLRecordsTest, FindsTheEndRecordAcrossSearchWindows) {
    QLCDTrailer trailer;
    trailer.totalNumberOfCentralDirectoryEntries = 7;
    // The record takes 50 bytes, 22 and a comment of 28. With 65506 bytes behind it, the last
    // 65536 bytes begin 20 bytes into the record; the next two cases begin 26 and 30 bytes in.
    for (const int behind : {0, 65536 - 30, 65536 - 24, 65536 - 20, 200000}) {
        const QByteArray data = "front" + trailer.data() + QByteArray(behind, 'x');
        const auto found = QLCDTrailer::recordWithData(data);
        ASSERT_TRUE(found) << behind;
        EXPECT_EQ(found->totalNumberOfCentralDirectoryEntries, 7u);
        EXPECT_EQ(found->comment(), QString("Archive created with Quillar"));
    }
    // A record with nothing in front is refused, hence "front" above.
    EXPECT_FALSE(QLCDTrailer::recordWithData(trailer.data()));
}

TEST(QLRecordsTest, ABareFolderHeaderIsAFolder) {
    QLCDHeader header;
    // The upper 16 bits hold the Unix mode, here 0x4000: a folder without permission bits.
    header.setExternalFileAttributes(0x40000000);
    EXPECT_TRUE(header.isDirectory());
    EXPECT_FALSE(header.isSymLink());
    EXPECT_EQ(header.posixPermissions(), 0u);
}
