/*
 * Encrypts short texts with QLEncryption and decrypts them again, in chunks of many sizes or with
 * one bit changed. The encrypting object writes its settings into the header, which then gets the
 * size of the stored bytes; a new object made from that header does the decrypting.
 */
#include "Quillar/QLEncryption.h"
#include "Quillar/QLLFHeader.h"

#include <gtest/gtest.h>

/// Wherever the chunks end, within the salt, the verifier or the authentication code, the data comes out
/// whole.
TEST(QLEncryptionTest, ChunksMayEndAnywhere) {
    const QByteArray plain(
        "Some text that is longer than a block of the cipher, and so needs a few of them.");
    for (const quint64 type : {1, 2}) {
        QLLFHeader header;
        header.setCrc(0x12345678);
        auto encryption = QLEncryption::encryptionWithType(type, "geheim", header);
        encryption->adaptHeaderForEncryption(true);
        EXPECT_EQ(QLEncryption::encryptionTypeFromHeader(header), type);
        // The flag says whether more data follows; the call with false ends the stream.
        QByteArray stored = *encryption->encryptNextData(plain.left(7), true);
        stored += *encryption->encryptNextData(plain.mid(7), false);
        header.setCompressedSize(quint64(stored.size()));

        for (qsizetype size = 1; size < 40; ++size) {
            encryption = QLEncryption::encryptionWithTypeFromHeader(header, "geheim");
            QByteArray read;
            for (qsizetype start = 0; start < stored.size(); start += size) {
                // Type 2 ends in an authentication code, so it must not report completion while
                // bytes are left. Type 1 is exempt.
                EXPECT_FALSE(encryption->isComplete() && type == 2);
                const auto chunk = encryption->decryptNextData(stored.mid(start, size), nullptr);
                ASSERT_TRUE(chunk);
                read += *chunk;
            }
            EXPECT_EQ(read, plain);
            EXPECT_TRUE(encryption->isComplete());
        }
    }
}

TEST(QLEncryptionTest, AChangedByteFailsTheAuthenticationCode) {
    QLLFHeader header;
    auto encryption = QLEncryption::encryptionWithType(2, "geheim", header);
    encryption->adaptHeaderForEncryption(true);
    const QByteArray stored = *encryption->encryptNextData("Some text", false);
    header.setCompressedSize(quint64(stored.size()));
    for (qsizetype place = 0; place < stored.size(); ++place) {
        QByteArray damaged = stored;
        damaged[place] = char(damaged[place] ^ 1);
        encryption = QLEncryption::encryptionWithTypeFromHeader(header, "geheim");
        Error error;
        EXPECT_FALSE(encryption->decryptNextData(damaged, &error));
        // Salt (16 bytes) and verifier (2) come first: a change there gives error 1, as for a
        // wrong password. From byte 18 on, only the authentication code notices.
        EXPECT_TRUE(error.is("QLEncryption", place < 18 ? 1 : 2)) << place;
    }
}
