/*
 * Builds decoding tables from the AAC code lists and reads every code back through them.
 * writeCodes packs the codes of a book into a file without gaps, makeHuffmanTable turns the same
 * codes into a table, and readHuffmanSymbol must then return their indexes in order. As the codes
 * follow each other directly, one that is read with a wrong length also shifts those behind it.
 */
#include "SonveraShared/AudioFiles/Repair/HuffmanTable.h"

#include "SonveraShared/AudioFiles/Repair/AACTables.h"

#include <QFile>
#include <QTemporaryDir>

namespace {

/// A stream that holds each code once, in order.
template <class Code>
void writeCodes(const QString &path, const Code *codes, const quint8 *lengths, int count) {
    QByteArray bytes;
    quint32 bits = 0;
    for (int i = 0; i < count; ++i) {
        for (int bit = lengths[i] - 1; bit >= 0; --bit, ++bits) {
            if (bits % 8 == 0)
                bytes.append('\0');
            // Each byte is filled from its highest bit down: the code 0 of one bit and then 10 of
            // two bits give 010, which is the byte 0x40. Bits left over at the end stay zero.
            bytes.back() = char(bytes.back() | (codes[i] >> bit & 1) << (7 - bits % 8));
        }
    }
    QFile file(path);
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write(bytes);
}

TEST(HuffmanTableTest, DecodesEveryCodeOfTheStandard) {
    QTemporaryDir folder;
    const QString path = folder.filePath("codes");

    writeCodes(path, AACScalfactorCodes, AACScalefactorLengths, AACScalefactorCodeCount);
    std::vector<HuffmanEntry<quint32>> table(586);
    ASSERT_EQ(makeHuffmanTable(AACScalfactorCodes, AACScalefactorLengths, AACScalefactorCodeCount,
                  table.data(), int(table.size())),
        586);
    RepairStream stream;
    ASSERT_TRUE(stream.open(path));
    BitReader reader(stream);
    for (quint32 i = 0, symbol = 0; i < AACScalefactorCodeCount; ++i) {
        ASSERT_TRUE(readHuffmanSymbol(table.data(), int(table.size()), reader, &symbol));
        ASSERT_EQ(symbol, i);
    }

    int total = 0;
    for (const AACSpectralCodebook &book : AACSpectralCodebooks) {
        writeCodes(path, book.codes, book.lengths, book.count);
        // Without a table to fill, the call only tells how many entries are needed.
        const int size = makeHuffmanTable(
            book.codes, book.lengths, book.count, static_cast<HuffmanEntry<quint16> *>(nullptr), 0);
        ASSERT_GT(size, 0);
        total += size;
        std::vector<HuffmanEntry<quint16>> entries(static_cast<size_t>(size));
        // One entry too few must be refused, not filled in part and reported as done.
        EXPECT_EQ(makeHuffmanTable(book.codes, book.lengths, book.count, entries.data(), size - 1), -1);
        ASSERT_EQ(makeHuffmanTable(book.codes, book.lengths, book.count, entries.data(), size), size);
        RepairStream spectral;
        ASSERT_TRUE(spectral.open(path));
        BitReader bits(spectral);
        for (quint32 i = 0, symbol = 0; i < quint32(book.count); ++i) {
            ASSERT_TRUE(readHuffmanSymbol(entries.data(), size, bits, &symbol));
            ASSERT_EQ(symbol, i);
        }
    }
    // Pins the size of all spectral tables together, without the 586 entries above, so that a
    // change in their layout shows even if decoding still works.
    EXPECT_EQ(total, 3958);
}

TEST(HuffmanTableTest, RefusesCodesThatBeginAlike) {
    // In bits these are 1, 10 and 101. The first begins both others, so a reader could not tell
    // where a code ends.
    const quint32 codes[] = {1, 2, 5};
    const quint8 lengths[] = {1, 2, 3};
    EXPECT_EQ(makeHuffmanTable(codes, lengths, 3, static_cast<HuffmanEntry<quint32> *>(nullptr), 0), -1);
    // Without lengths, 1, 10 and 101 begin alike as well.
    EXPECT_EQ(makeHuffmanTable(codes, nullptr, 3, static_cast<HuffmanEntry<quint32> *>(nullptr), 0), -1);
}

} // namespace
