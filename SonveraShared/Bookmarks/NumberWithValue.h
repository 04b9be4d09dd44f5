#pragma once

#include "InHouseLibrary/Foundation/Collections/KTNSSortedArray.h"
#include "InHouseLibrary/Foundation/Formats/KTNSJSON.h"
#include "Platform/Formats/KeyedArchive.h"

/// A number with something that belongs to it: what bookmarks were in old versions. Doesn't change.
class NumberWithValue : public Object, public KTNSComparing, public KTNSDistanceMeasuring, public Archivable {
public:
    const QVariant &number() const { return m_number; }
    double doubleValue() const { return m_number.toDouble(); }
    /// What belongs to the number; invalid when there is nothing.
    const QVariant &value() const { return m_value; }
    int compare(const QVariant &other) const override;
    double distanceTo(const QVariant &other) const override;
    /// The same class, and equal parts.
    bool isEqual(const NumberWithValue &other) const;

    void encodeWith(ArchiveEncoder &encoder) const override;
    bool initWith(ArchiveDecoder &decoder) override;

protected:
    void set(const QVariant &number, const QVariant &value) {
        m_number = number;
        m_value = value;
    }

    QVariant m_number;
    QVariant m_value;
};

class KTNSNumberWithDictionary : public NumberWithValue, public KTNSJSONProtocol {
public:
    void init(const QVariant &number = {}, const QVariant &dictionary = {}) { set(number, dictionary); }
    QVariantMap dictionary() const { return m_value.toMap(); }

    QString archivedClassName() const override { return u"KTNSNumberWithDictionary"_s; }
    bool initWith(ArchiveDecoder &decoder) override;
    bool KT_initWithDictionary(const QVariantMap &dictionary) override;
    QVariantMap KT_dictionaryRepresentationUsingManager(const KTNSJSONClassManager &manager) const override;
};

class KTNSNumberWithDescription : public NumberWithValue {
public:
    void init(const QVariant &number = {}, const QVariant &description = {}) { set(number, description); }
    QString description() const override { return m_value.toString(); }

    QString archivedClassName() const override { return u"KTNSNumberWithDescription"_s; }
    bool initWith(ArchiveDecoder &decoder) override;
};
