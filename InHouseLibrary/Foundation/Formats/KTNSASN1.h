#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Settings/RsaKey.h"

#include <QVariantMap>

#include <vector>

class KTNSLogger;

/// One value in the notation of ASN.1: a plain value (number, text, date, data or the null marker), or a
/// sequence or set of others.
struct KTNSASN1Object {
    enum class Kind { Value, Sequence, Set };

    KTNSASN1Object() = default;
    KTNSASN1Object(const QVariant &value)
        : value(value) {}
    KTNSASN1Object(qint64 value)
        : value(value) {}
    KTNSASN1Object(const QString &value)
        : value(value) {}
    KTNSASN1Object(const QByteArray &value, int identifier = 0)
        : value(value)
        , identifier(identifier) {}
    static KTNSASN1Object sequence(std::vector<KTNSASN1Object> elements) {
        return {Kind::Sequence, std::move(elements)};
    }
    static KTNSASN1Object set(std::vector<KTNSASN1Object> elements) {
        return {Kind::Set, std::move(elements)};
    }

    Kind kind = Kind::Value;
    /// Data without an identifier is a complete encoding, and is written as it stands.
    QVariant value;
    std::vector<KTNSASN1Object> elements;
    /// As read. For writing, 0 lets the value decide.
    int identifier = 0;
    /// Stood in a [0] wrapper.
    bool isOptional = false;
    /// Where the encoding lies in the data it was read from.
    qsizetype offset = 0, length = 0;

private:
    KTNSASN1Object(Kind kind, std::vector<KTNSASN1Object> elements)
        : kind(kind)
        , elements(std::move(elements)) {}
};

inline const QString KTNSASN1ErrorDomain = u"KTNSASN1ErrorDomain"_s;

/// Writes and reads ASN.1 in its DER encoding, and makes self-signed certificates. May be used from any
/// thread.
class KTNSASN1 {
public:
    enum Option : unsigned {
        /// Reads what octet strings hold.
        NestedOctetStrings = 1,
    };

    static std::shared_ptr<KTNSLogger> logger();

    /// Null, with an error, when a value has no form in ASN.1.
    static QByteArray dataWithASN1Object(const KTNSASN1Object &object, Error *error = nullptr);
    /// One object of this type number around the content.
    static QByteArray dataWithASN1ObjectType(int type, const QByteArray &data);
    /// The first object in the data. Types that aren't known, and containers with damaged content, become
    /// data; the latter also fill the error. An invalid value, with an error, when there is no object at all.
    static KTNSASN1Object ASN1ObjectWithData(
        const QByteArray &data, unsigned options = 0, Error *error = nullptr);

    /// A name from the entries "CN", "SN", "C", "L", "ST", "O" and "OU"; others are skipped.
    static KTNSASN1Object arrayWithX509NameEntries(const QVariantMap &entries);
    /// A version 3 certificate, valid from now, also for the alternative names: hosts and addresses. Null,
    /// with an error, when a key can't be used.
    static QByteArray dataWithSelfSignedX509PublicKey(const RsaKey &publicKey, const RsaKey &privateKey,
        int validityDays, const QVariantMap &nameEntries, Error *error = nullptr,
        const QStringList &alternativeNames = {});
};
