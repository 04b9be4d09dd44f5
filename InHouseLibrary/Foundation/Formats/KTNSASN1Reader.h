#pragma once

#include "InHouseLibrary/Foundation/Formats/KTNSASN1.h"

class DatePattern;

namespace ASN1 {
enum Type {
    Integer = 2,
    BitString = 3,
    OctetString = 4,
    Null = 5,
    UTF8String = 12,
    Sequence = 16,
    Set = 17,
    IA5String = 22,
    UTCTime = 23,
    GeneralizedTime = 24,
};
const DatePattern &generalizedTime();
const DatePattern &IA5Date();
} // namespace ASN1

/// Reads one object, and never past the end of the data or of what encloses it.
class KTNSASN1Reader {
public:
    KTNSASN1Reader(const QByteArray &data, unsigned options, Error *error)
        : m_data(data)
        , m_options(options)
        , m_error(error) {}
    KTNSASN1Object read();

private:
    struct Header {
        int identifier = 0;
        int type = 0;
        qsizetype start = 0;
        /// Of the content.
        qsizetype length = 0;
        /// The length was damaged: the content is only good as bytes.
        bool isUnknown = false;
    };

    /// Reads an object that ends before `end`. False, with the error reported, when there is none.
    bool readObject(KTNSASN1Object &object, qsizetype end, int depth);
    bool readHeader(Header &header, qsizetype end);
    bool readLength(Header &header, qsizetype end);
    bool readElements(KTNSASN1Object &object, const Header &header, qsizetype end, int depth);
    bool readValue(KTNSASN1Object &object, const Header &header, qsizetype end);
    bool readText(KTNSASN1Object &object, const Header &header, qsizetype end);
    QByteArray take(qsizetype end);
    bool failed(const QString &message);
    void trace(const KTNSASN1Object &object, const Header &header, int depth, bool isStart) const;

    const QByteArray m_data;
    const unsigned m_options;
    Error *const m_error;
    qsizetype m_place = 0;
};
