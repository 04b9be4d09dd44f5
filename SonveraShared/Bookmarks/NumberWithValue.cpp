#include "SonveraShared/Bookmarks/NumberWithValue.h"

namespace {
const QString numberKey = u"number"_s;
const QString dictionaryKey = u"dictionary"_s;

/// The archive's keys begin with the class: "KTNSNumberWithDictionaryNumber".
QString numberKeyOf(const Archivable &object) {
    return object.archivedClassName() + u"Number"_s;
}

QString valueKeyOf(const Archivable &object) {
    QString name = object.archivedClassName();
    return name + name.sliced(name.indexOf(u"With") + 4);
}
} // namespace

int NumberWithValue::compare(const QVariant &other) const {
    auto number = objectOf<NumberWithValue>(other);
    return compareValues(m_number, number ? number->m_number : other);
}

double NumberWithValue::distanceTo(const QVariant &other) const {
    auto number = objectOf<NumberWithValue>(other);
    return doubleValue() - (number ? number->doubleValue() : other.toDouble());
}

bool NumberWithValue::isEqual(const NumberWithValue &other) const {
    return archivedClassName() == other.archivedClassName() && valuesEqual(m_number, other.m_number) &&
           valuesEqual(m_value, other.m_value);
}

void NumberWithValue::encodeWith(ArchiveEncoder &encoder) const {
    encoder.encode(m_number, numberKeyOf(*this));
    encoder.encode(m_value, valueKeyOf(*this));
}

bool NumberWithValue::initWith(ArchiveDecoder &decoder) {
    m_number = decoder.decode(numberKeyOf(*this));
    m_value = decoder.decode(valueKeyOf(*this));
    return !m_number.isValid() || isNumber(m_number);
}

bool KTNSNumberWithDictionary::initWith(ArchiveDecoder &decoder) {
    return NumberWithValue::initWith(decoder) && (!m_value.isValid() || isMap(m_value));
}

bool KTNSNumberWithDictionary::KT_initWithDictionary(const QVariantMap &dictionary) {
    m_number = dictionary.value(numberKey);
    m_value = dictionary.value(dictionaryKey);
    return (!m_number.isValid() || isNumber(m_number)) && (!m_value.isValid() || isMap(m_value));
}

QVariantMap KTNSNumberWithDictionary::KT_dictionaryRepresentationUsingManager(
    const KTNSJSONClassManager &manager) const {
    QVariantMap dictionary = manager.dictionaryTaggedForInstance(*this);
    if (m_number.isValid())
        dictionary.insert(numberKey, m_number);
    if (m_value.isValid())
        dictionary.insert(dictionaryKey, m_value);
    return dictionary;
}

bool KTNSNumberWithDescription::initWith(ArchiveDecoder &decoder) {
    return NumberWithValue::initWith(decoder) && (!m_value.isValid() || isText(m_value));
}
