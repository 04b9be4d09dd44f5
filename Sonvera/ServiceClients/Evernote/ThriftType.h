#pragma once

#include <QtGlobal>

#include <span>

struct ThriftType;

struct ThriftField {
    qint16 id;
    const char *name;
    const ThriftType *type;
    bool isRequired = false;
};

/// What Thrift's binary protocol can carry, as far as services of this program use it. The tables of their
/// records are made of these.
///
/// In a QVariant, texts are QString, data is QByteArray, whole numbers are qint64, lists and sets
/// QVariantList, maps (of texts to texts) and records QVariantMap.
struct ThriftType {
    enum Code : quint8 {
        End = 0,
        Boolean = 2,
        Byte = 3,
        Real = 4,
        Int16 = 6,
        Int32 = 8,
        Int64 = 10,
        /// Texts and data.
        Bytes = 11,
        Record = 12,
        Map = 13,
        Set = 14,
        List = 15,
    };
    Code code;
    bool isText = false;
    /// Of a record, in the order in which they are sent.
    std::span<const ThriftField> fields = {};
    /// Of a list or set.
    const ThriftType *element = nullptr;
};

namespace Thrift {
inline constexpr ThriftType boolean{ThriftType::Boolean}, int16{ThriftType::Int16}, int32{ThriftType::Int32},
    int64{ThriftType::Int64}, real{ThriftType::Real}, data{ThriftType::Bytes}, text{ThriftType::Bytes, true},
    textMap{ThriftType::Map};
constexpr ThriftType record(std::span<const ThriftField> fields) {
    return {ThriftType::Record, false, fields};
}
constexpr ThriftType listOf(const ThriftType &element) {
    return {ThriftType::List, false, {}, &element};
}
constexpr ThriftType setOf(const ThriftType &element) {
    return {ThriftType::Set, false, {}, &element};
}
} // namespace Thrift
