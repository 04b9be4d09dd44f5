#pragma once

#include <QByteArray>
#include <QList>
#include <QMetaType>
#include <QString>

#include <functional>
#include <optional>

struct sockaddr;

/// One socket address with its port, in the system's own byte form. Null when made from what isn't one.
class KTNSSocketAddress {
public:
    enum Attribute : unsigned {
        Loopback = 0x1,
        LinkLocal = 0x2,
        PrivateLocal = 0x4,
        /// None of the three above.
        External = 0x8,
        IPv4 = 0x400,
        IPv6 = 0x800,
        Multicast = 0x100000,
    };

    KTNSSocketAddress() = default;
    explicit KTNSSocketAddress(const QByteArray &data);
    /// A host, or a host and ":" and a port or service. Looks names up, and so may take long. An IPv6 address
    /// can't be given in this form.
    explicit KTNSSocketAddress(const QString &string)
        : KTNSSocketAddress(nativeAddressDataFromString(string)) {}
    KTNSSocketAddress(const sockaddr *nativeAddress, quint32 length)
        : KTNSSocketAddress(QByteArray(reinterpret_cast<const char *>(nativeAddress), length)) {}
    static QByteArray nativeAddressDataFromString(const QString &string);

    /// Of every interface for a null name. Nothing when the system doesn't tell.
    static std::optional<QList<KTNSSocketAddress>> addressesForInterface(const QString &interface);
    /// The address by which others in the local network reach this device, an IPv4 one if there is one.
    static KTNSSocketAddress preferredPrivateLocalAddress();
    static KTNSSocketAddress preferredPrivateLocalAddressIsIPv4(bool isIPv4);
    /// Without those that have any of the attributes; the IPv4 ones first, in reverse order.
    static QList<KTNSSocketAddress> sortAddresses(
        const QList<KTNSSocketAddress> &addresses, unsigned excludingAttributes);

    explicit operator bool() const { return !m_data.isNull(); }
    const QByteArray &data() const { return m_data; }

    bool isIPv4() const;
    bool isIPv6() const;
    bool isTypeLoopback() const;
    bool isTypeLinkLocal() const;
    bool isTypePrivateLocal() const;
    bool isTypeExternal() const;
    bool isTypeMulticast() const;
    unsigned attributes() const;
    bool hasAllAttributes(unsigned attributes) const {
        return (this->attributes() & attributes) == attributes;
    }

    /// "192.168.1.20:8080", "[fe80::1%eth0]:443"; without the port when it is 0.
    QString numericAddressString() const { return stringWithNumericHost(true, true); }
    /// With the host's name. The completion comes on a background queue; it gets a null text on failure.
    void requestNamedAddressStringWithCompletion(
        const std::function<void(const QString &)> &completion) const;
    QString stringWithNumericHost(bool numericHost, bool numericService) const;
    QString description() const;

    bool operator==(const KTNSSocketAddress &) const = default;

private:
    QByteArray m_data;
};
Q_DECLARE_METATYPE(KTNSSocketAddress)
