/*
 * Checks how socket addresses are classified, read from text, written as text, validated by size
 * and sorted. The helper builds addresses from raw sockaddr structures and not from the class's
 * own text parser, so an error in the parser can't hide itself in the expected values.
 */
#include "InHouseLibrary/Foundation/Network/KTNSSocketAddress.h"

#include "Platform/Kernel/DispatchQueue.h"

#include <gtest/gtest.h>

#include <arpa/inet.h>

namespace {
using Address = KTNSSocketAddress;

// Tries the text as IPv4 and then as IPv6, so it must be one of the two. The port goes in as
// network byte order, as sockaddr demands.
Address address(const char *text, quint16 port = 0) {
    sockaddr_in four{.sin_family = AF_INET, .sin_port = htons(port)};
    if (inet_pton(AF_INET, text, &four.sin_addr) == 1)
        return {reinterpret_cast<const sockaddr *>(&four), sizeof four};
    sockaddr_in6 six{.sin6_family = AF_INET6, .sin6_port = htons(port)};
    inet_pton(AF_INET6, text, &six.sin6_addr);
    return {reinterpret_cast<const sockaddr *>(&six), sizeof six};
}
} // namespace

TEST(KTNSSocketAddress, KnowsItsKind) {
    struct Case {
        const char *text;
        unsigned attributes;
    };
    for (const Case &c : {Case{"127.0.0.2", Address::IPv4 | Address::Loopback},
             {"169.254.3.4", Address::IPv4 | Address::LinkLocal},
             {"10.1.1.1", Address::IPv4 | Address::PrivateLocal},
             {"172.31.255.255", Address::IPv4 | Address::PrivateLocal},
             {"172.32.0.1", Address::IPv4 | Address::External},
             {"192.168.0.7", Address::IPv4 | Address::PrivateLocal},
             {"224.0.0.251", Address::IPv4 | Address::External | Address::Multicast},
             {"::1", Address::IPv6 | Address::Loopback}, {"fe80::1", Address::IPv6 | Address::LinkLocal},
             {"fec0::1", Address::IPv6 | Address::PrivateLocal},
             {"fd12::1", Address::IPv6 | Address::PrivateLocal},
             {"2001:db8::1", Address::IPv6 | Address::External},
             {"ff02::1", Address::IPv6 | Address::External | Address::Multicast},
             {"::", Address::IPv6 | Address::External}}) {
        EXPECT_EQ(address(c.text).attributes(), c.attributes) << c.text;
        // An empty mask asks for nothing, so every address passes. With two bits both must be
        // present: `::1` has Loopback but not IPv4 and fails.
        EXPECT_TRUE(address(c.text).hasAllAttributes(0));
        EXPECT_EQ(address(c.text).hasAllAttributes(Address::Loopback | Address::IPv4),
            c.text == QLatin1String("127.0.0.2"));
    }
}

TEST(KTNSSocketAddress, ReadsAndWritesTexts) {
    for (const char *text : {"192.168.0.7:80", "[192.168.0.7]:80"})
        EXPECT_EQ(Address(QString::fromLatin1(text)), Address(address("192.168.0.7", 80).data())) << text;
    EXPECT_EQ(Address(u"127.0.0.1"_s).numericAddressString(), u"127.0.0.1");
    // IPv6 texts are refused with and without brackets, although numericAddressString writes the
    // bracketed form. A port must be a whole decimal number, so "0x" fails as well.
    for (const char *text :
        {"", ":80", "::1", "fe80::1", "[fe80::1]:80", "127.0.0.1:nonsense", "127.0.0.1:0x"})
        EXPECT_FALSE(Address(QString::fromLatin1(text))) << text;
    // Port 0 is left out of the text, while the brackets stay.
    EXPECT_EQ(address("2001:db8::1", 443).numericAddressString(), u"[2001:db8::1]:443");
    EXPECT_EQ(address("2001:db8::1").numericAddressString(), u"[2001:db8::1]");

    // The wait keeps `name` and `named` alive until the callback has run. The host part depends on
    // the machine, so just the port is compared.
    Semaphore named;
    QString name;
    address("127.0.0.1", 8080).requestNamedAddressStringWithCompletion([&](const QString &text) {
        name = text;
        named.signal();
    });
    named.wait();
    EXPECT_TRUE(name.endsWith(u":8080")) << name.toStdString();
}

TEST(KTNSSocketAddress, ShortOnesAreNone) {
    const QByteArray six = address("fe80::1").data();
    // Every length below the full IPv6 structure is refused, also those that would be long enough
    // for an IPv4 one. Seven bytes of IPv4 data hold family, port and three of the four address
    // bytes.
    for (qsizetype size = 0; size < six.size(); ++size)
        EXPECT_FALSE(Address(six.left(size)));
    EXPECT_FALSE(Address(address("10.0.0.1").data().left(7)));
    EXPECT_EQ(Address().attributes(), Address::External);
    EXPECT_TRUE(Address().numericAddressString().isNull());
}

TEST(KTNSSocketAddress, PrefersIPv4) {
    const Address a = address("fd12::1"), b = address("10.0.0.1"), c = address("10.0.0.2");
    EXPECT_EQ(Address::sortAddresses({a, b, c}, 0), (QList<Address>{c, b, a}));
    EXPECT_EQ(Address::sortAddresses({a, b, address("127.0.0.1")}, Address::IPv6 | Address::Loopback),
        QList<Address>{b});
    const auto loopback = Address::addressesForInterface(u"lo"_s);
    ASSERT_TRUE(loopback);
    EXPECT_TRUE(loopback->contains(address("127.0.0.1")));
}
