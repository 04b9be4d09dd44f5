/*
 * Checks the ASN.1 writer and reader against known bytes, and the self-signed certificates built
 * on them against OpenSSL. The helpers turn objects into hex and hex into objects, so each
 * expectation shows tag, length and contents. Damaged input has to end in plain bytes or an error,
 * while the elements that were read stay available. The certificate test covers names, dates, keys
 * and the signature together.
 */
#include "InHouseLibrary/Foundation/Formats/KTNSASN1.h"

#include "Platform/Kernel/Values.h"

#include <gtest/gtest.h>

#include <openssl/x509.h>
#include <openssl/x509v3.h>

namespace {
using Node = KTNSASN1Object;

QByteArray written(const Node &object) {
    return KTNSASN1::dataWithASN1Object(object).toHex();
}
Node readHex(const char *hex, unsigned options = 0, Error *error = nullptr) {
    return KTNSASN1::ASN1ObjectWithData(QByteArray::fromHex(hex), options, error);
}
QVariant dateOf(const char *text) {
    return QVariant::fromValue(
        Date::fromDateTime(QDateTime::fromString(QString::fromLatin1(text), Qt::ISODate)));
}
} // namespace

TEST(KTNSASN1, NumbersAreMinimal) {
    // Contents are two's complement in as few bytes as possible. 128 needs 0080 because 80 alone
    // means -128, and -129 needs ff7f for the same reason.
    const std::pair<qint64, const char *> numbers[] = {{0, "020100"}, {127, "02017f"}, {128, "02020080"},
        {-1, "0201ff"}, {-128, "020180"}, {-129, "0202ff7f"}, {-256, "0202ff00"},
        {std::numeric_limits<qint64>::min(), "02088000000000000000"}};
    for (const auto &[number, hex] : numbers) {
        EXPECT_EQ(written(number), hex);
        EXPECT_EQ(readHex(hex).value, number);
    }
    // Lenient on reading: no contents at all mean 0, and of nine bytes the lowest eight count,
    // here 5.
    EXPECT_EQ(readHex("0200").value, 0);
    EXPECT_EQ(readHex("0209ff0000000000000005").value, 5);
}

TEST(KTNSASN1, ContainersAndLengths) {
    EXPECT_EQ(written(Node::sequence({})), "3000");
    EXPECT_EQ(written(nullValue()), "0500");
    // Lengths above 127 need extra bytes: 81 announces one, c8 = 200, and 82 announces two, 012c =
    // 300.
    EXPECT_TRUE(written(QString(200, u'a')).startsWith("0c81c8"));
    EXPECT_TRUE(written(QString(300, u'a')).startsWith("0c82012c"));
    const Node sequence = readHex("3003020105");
    ASSERT_EQ(sequence.elements.size(), 1u);
    EXPECT_EQ(sequence.elements[0].value, 5);
    // Counted from the start of the data to the element's own tag, thus past the two bytes 30 03.
    EXPECT_EQ(sequence.elements[0].offset, 2);
    // The outer tag a0 leaves no node of its own. Its single element takes its place and is marked
    // as optional.
    const Node wrapped = readHex("a003020102");
    EXPECT_EQ(wrapped.value, 2);
    EXPECT_TRUE(wrapped.isOptional);
    // An object identifier keeps its tag and length, whereas an octet string gives its contents
    // only.
    EXPECT_EQ(readHex("0603550403").value, QByteArray::fromHex("0603550403"));
    EXPECT_EQ(readHex("0403020105").value, QByteArray::fromHex("020105"));
    // With this option the contents 020105 are read as an element in turn, which gives the number
    // 5.
    EXPECT_EQ(readHex("0403020105", KTNSASN1::NestedOctetStrings).value, 5);
    // Length 80 leaves the end open. The end marker is missing here, and the element still counts.
    EXPECT_EQ(readHex("3080020105").elements.size(), 1u);
    Error error;
    EXPECT_TRUE(KTNSASN1::dataWithASN1Object(QVariant(QVariantMap()), &error).isNull());
    EXPECT_TRUE(error.is(KTNSASN1ErrorDomain, 0));
}

TEST(KTNSASN1, DatesBeyondTwoDigits) {
    // Two digits for the year cover 1950 to 2049, so the pairs lie on both sides of each border.
    const std::pair<const char *, const char *> dates[] = {{"1950-01-01T00:00:00Z", "500101000000Z"},
        {"2049-12-31T23:59:59Z", "491231235959Z"}, {"2050-01-01T00:00:00Z", "20500101000000Z"},
        {"1949-12-31T23:59:59Z", "19491231235959Z"}};
    for (const auto &[date, text] : dates) {
        const QByteArray data = KTNSASN1::dataWithASN1Object(dateOf(date));
        EXPECT_EQ(data.mid(2), text);
        // Twelve digits and the Z make 13 characters and go with tag 23. With a year of four
        // digits the tag is 24.
        EXPECT_EQ(data[0], QByteArray(text).size() == 13 ? 23 : 24);
        EXPECT_EQ(KTNSASN1::ASN1ObjectWithData(data).value, dateOf(date));
    }
    // Text in the form of an ISO date is read as a date, and other text with the same tag stays
    // text.
    EXPECT_EQ(readHex("1614323032362d30312d30325430333a30343a30355a").value, dateOf("2026-01-02T03:04:05Z"));
    EXPECT_EQ(readHex("16026162").value, u"ab"_s);
}

TEST(KTNSASN1, DamagedDataEndsInBytesAndAnError) {
    // Among these are a tag without a length, a tag that never ends, and 89, which announces nine
    // length bytes where eight follow.
    for (const char *hex : {"", "02", "1f", "1fffffffffffff01", "0480", "02890000000000000000", "0501ff"}) {
        Error error;
        const Node object = readHex(hex, 0, &error);
        EXPECT_TRUE(error || isData(object.value)) << hex;
    }
    Error error;
    // The element claims more than its sequence has; a last byte is left over.
    EXPECT_EQ(readHex("3003040502").elements.at(0).value, QByteArray::fromHex("040502"));
    // 07 is left over after the number, so the contents of the whole sequence come back as bytes,
    // with an error.
    EXPECT_EQ(readHex("300402010507", 0, &error).value, QByteArray::fromHex("02010507"));
    EXPECT_TRUE(error);
    // Nested without end.
    EXPECT_TRUE(KTNSASN1::ASN1ObjectWithData(QByteArray("\x30\x80").repeated(200000), 0, &(error = {}))
                    .elements.size());
    // The reader has to give up at some depth instead of using up the stack, and still return the
    // outer levels.
    EXPECT_TRUE(error);
}

TEST(KTNSASN1, CertificateIsSigned) {
    const RsaKey key = RsaKey::generate(2048);
    // Only the common name is taken over, so one entry is expected for two names.
    const QVariantMap names{{u"CN"_s, u"host.local"_s}, {u"X"_s, u"skipped"_s}};
    EXPECT_EQ(KTNSASN1::arrayWithX509NameEntries(names).elements.size(), 1u);
    // Ends after 2049.
    const QByteArray data = KTNSASN1::dataWithSelfSignedX509PublicKey(
        key.publicKey(), key, 365 * 40, names, nullptr, {"host.local", "10.0.0.7", "fd00::7"});
    // d2i_X509 moves the pointer it is given, so it gets a separate one.
    const auto *bytes = reinterpret_cast<const unsigned char *>(data.constData());
    X509 *certificate = d2i_X509(nullptr, &bytes, data.size());
    ASSERT_TRUE(certificate);
    // Verified with the certificate's own key, which is what makes it self-signed.
    EXPECT_EQ(X509_verify(certificate, X509_get0_pubkey(certificate)), 1);
    EXPECT_EQ(X509_cmp_current_time(X509_get0_notAfter(certificate)), 1);
    EXPECT_EQ(X509_check_host(certificate, "host.local", 0, 0, nullptr), 1);
    // OpenSSL compares addresses with address entries only, so these must not be stored as host
    // names.
    for (const char *address : {"10.0.0.7", "fd00::7"})
        EXPECT_EQ(X509_check_ip_asc(certificate, address, 0), 1) << address;
    X509_free(certificate);

    Error error;
    // The keys have changed places. A public key cannot sign, so there is no certificate but an
    // error.
    EXPECT_TRUE(KTNSASN1::dataWithSelfSignedX509PublicKey(key, key.publicKey(), 1, names, &error).isNull());
    EXPECT_TRUE(error);
    EXPECT_EQ(RsaKey::fromPrivateData(key.data()).publicKey().data(), key.publicKey().data());
    EXPECT_FALSE(RsaKey::fromPublicData("nonsense", &(error = {})));
    EXPECT_TRUE(error);
}
