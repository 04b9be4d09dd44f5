#include "InHouseLibrary/Foundation/Formats/KTNSASN1.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Formats/KTNSASN1Reader.h"
#include "Platform/Formats/DatePattern.h"

#include <QRandomGenerator>

#include <arpa/inet.h>

#include <array>
#include <optional>

namespace {
using Node = KTNSASN1Object;

Error reported(int type, qsizetype length, const QString &message) {
    const Error error(
        KTNSASN1ErrorDomain, 0, format("%ld:%5lu: Converting error: %@", type, length, message));
    KTNSASN1::logger()->error("%@", error.localizedDescription());
    return error;
}

QByteArray numberContent(qint64 number) {
    QByteArray content;
    for (int shift = 56; shift >= 0; shift -= 8)
        content += char(number >> shift);
    // Leading bytes that only repeat the sign are left out. Whether a char has one depends on the machine.
    const auto repeatsSign = [&] { return qint8(content[0]) == qint8(content[1]) >> 7; };
    while (content.size() > 1 && repeatsSign())
        content.remove(0, 1);
    return content;
}

// A year of two digits can't say more than 1950 to 2049; beyond, the type with four digits takes its place.
int dateType(Date date, int identifier) {
    if (identifier != 0 && identifier != ASN1::UTCTime)
        return identifier;
    const int year = date.toDateTime().toUTC().date().year();
    return year >= 1950 && year < 2050 ? ASN1::UTCTime : ASN1::GeneralizedTime;
}

QByteArray dateContent(Date date, int type) {
    switch (type) {
    case ASN1::UTCTime:
        return ASN1::generalizedTime().text(date).mid(2).toLatin1();
    case ASN1::GeneralizedTime:
        return ASN1::generalizedTime().text(date).toLatin1();
    case ASN1::IA5String:
        return ASN1::IA5Date().text(date).toLatin1();
    default:
        return {};
    }
}

// Answers why it failed; nothing on success.
std::optional<Error> write(const Node &object, QByteArray &data) {
    const auto append = [&](int type, const QByteArray &content) {
        data += KTNSASN1::dataWithASN1ObjectType(type, content);
        return std::nullopt;
    };
    const QVariant &value = object.value;
    if (object.kind != Node::Kind::Value) {
        QByteArray content;
        for (const Node &element : object.elements)
            if (const std::optional<Error> error = write(element, content))
                return error;
        const int type = object.kind == Node::Kind::Set ? ASN1::Set
                         : object.identifier            ? object.identifier
                                                        : ASN1::Sequence;
        return append(type, content);
    }
    if (isNumber(value))
        return append(ASN1::Integer, numberContent(value.toLongLong()));
    if (isText(value))
        return append(ASN1::UTF8String, value.toString().toUtf8());
    if (isDate(value)) {
        const int type = dateType(value.value<Date>(), object.identifier);
        return append(type, dateContent(value.value<Date>(), type));
    }
    if (isNullValue(value))
        return append(ASN1::Null, {});
    if (!isData(value))
        return reported(0, data.size(), format("class %@ cannot be converted to ASN1", value.typeName()));
    if (object.identifier)
        return append(object.identifier, value.toByteArray());
    data += value.toByteArray();
    return std::nullopt;
}

Node algorithm(const char *encodedIdentifier) {
    return Node::sequence({QByteArray::fromHex(encodedIdentifier), nullValue()});
}

Node bitString(const QByteArray &content) {
    // No bit of the last byte is unused.
    return KTNSASN1::dataWithASN1ObjectType(ASN1::BitString, QByteArray(1, '\0') + content);
}

/// An object whose meaning only its place tells.
QByteArray tagged(uchar tag, const QByteArray &content) {
    QByteArray data = KTNSASN1::dataWithASN1ObjectType(ASN1::OctetString, content);
    data[0] = char(tag);
    return data;
}

QByteArray alternativeName(const QString &name) {
    std::array<char, 16> address;
    for (const auto &[family, size] : {std::pair(AF_INET, 4), std::pair(AF_INET6, 16)})
        if (inet_pton(family, name.toLatin1().constData(), address.data()) == 1)
            return tagged(0x87, QByteArray(address.data(), size));
    return tagged(0x82, name.toUtf8());
}

/// The certificate's extensions, with "subjectAltName" as the only one.
QByteArray extensions(const QStringList &alternativeNames) {
    QByteArray names;
    for (const QString &name : alternativeNames)
        names += alternativeName(name);
    const auto sequence = [](const QByteArray &content) {
        return KTNSASN1::dataWithASN1ObjectType(ASN1::Sequence, content);
    };
    const QByteArray value = KTNSASN1::dataWithASN1ObjectType(ASN1::OctetString, sequence(names));
    return tagged(0xA3, sequence(sequence(QByteArray::fromHex("0603551D11") + value)));
}
} // namespace

std::shared_ptr<KTNSLogger> KTNSASN1::logger() {
    static const std::shared_ptr<KTNSLogger> logger = KTNSLogger::loggerForIdentifier(u"KTNSASN1"_s);
    return logger;
}

QByteArray KTNSASN1::dataWithASN1Object(const KTNSASN1Object &object, Error *error) {
    QByteArray data;
    if (const std::optional<Error> problem = write(object, data)) {
        fail(error, *problem);
        return {};
    }
    return data;
}

QByteArray KTNSASN1::dataWithASN1ObjectType(int type, const QByteArray &data) {
    const bool isConstructed = type == ASN1::Sequence || type == ASN1::Set;
    QByteArray result(1, char((type & 0x7F) | (isConstructed ? 0x20 : 0)));
    if (data.size() < 0x80) {
        result += char(data.size());
    } else {
        QByteArray length;
        for (quint64 rest = quint64(data.size()); rest; rest >>= 8)
            length.prepend(char(rest));
        result += char(0x80 | length.size());
        result += length;
    }
    return result + data;
}

KTNSASN1Object KTNSASN1::ASN1ObjectWithData(const QByteArray &data, unsigned options, Error *error) {
    return KTNSASN1Reader(data, options, error).read();
}

KTNSASN1Object KTNSASN1::arrayWithX509NameEntries(const QVariantMap &entries) {
    static const QMap<QString, char> types = {
        {u"CN"_s, 3}, {u"SN"_s, 4}, {u"C"_s, 6}, {u"L"_s, 7}, {u"ST"_s, 8}, {u"O"_s, 10}, {u"OU"_s, 11}};
    std::vector<Node> names;
    for (auto entry = entries.begin(); entry != entries.end(); ++entry)
        if (const char type = types.value(entry.key()))
            names.push_back(
                Node::set({Node::sequence({QByteArray("\x06\x03\x55\x04") + type, entry.value()})}));
    return Node::sequence(std::move(names));
}

QByteArray KTNSASN1::dataWithSelfSignedX509PublicKey(const RsaKey &publicKey, const RsaKey &privateKey,
    int validityDays, const QVariantMap &nameEntries, Error *error, const QStringList &alternativeNames) {
    const QByteArray keyData = publicKey.publicKey().data(error);
    if (keyData.isNull())
        return {};
    const Node version = QByteArray::fromHex("A003020102");
    const Node signatureAlgorithm = algorithm("06092A864886F70D01010B"); // SHA-256 with RSA
    const Node name = arrayWithX509NameEntries(nameEntries);
    const qint64 serialNumber = qint64(QRandomGenerator::system()->generate64() >> 1);
    const Date now = Date::now();
    Node contents = Node::sequence({version, serialNumber, signatureAlgorithm, name,
        Node::sequence(
            {QVariant::fromValue(now), QVariant::fromValue(now.addingSeconds(validityDays * 86400.0))}),
        name, Node::sequence({algorithm("06092A864886F70D010101"), bitString(keyData)})});
    if (!alternativeNames.isEmpty())
        contents.elements.push_back(extensions(alternativeNames));
    const QByteArray certificate = dataWithASN1Object(contents, error);
    const QByteArray signature =
        certificate.isNull() ? QByteArray() : privateKey.signature(certificate, error);
    if (signature.isNull())
        return {};
    return dataWithASN1Object(Node::sequence({certificate, signatureAlgorithm, bitString(signature)}), error);
}
