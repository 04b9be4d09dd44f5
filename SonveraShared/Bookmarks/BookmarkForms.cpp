// How a bookmark is stored: in keyed archives, in JSON and in XML.

#include "InHouseLibrary/Foundation/Values/KTNSBase64.h"
#include "Platform/Kernel/SystemLog.h"
#include "SonveraShared/Bookmarks/BookmarkList.h"

namespace {
const QString uidKey = u"uid"_s;
const QString timeKey = u"time"_s;
const QString valueKey = u"value"_s;
const QString timescaleKey = u"timescale"_s;
const QString positionKey = u"position"_s;
const QString textKey = u"description"_s;
const QString imageDataKey = u"imageData"_s;
const QString imageNameKey = u"image"_s;
// Of a time, when bookmarks were numbers with a dictionary.
const QString oldNumberKey = u"KTNSNumberWithDictionaryNumber"_s;
const QString oldDictionaryKey = u"KTNSNumberWithDictionaryDictionary"_s;

constexpr qint32 millisecondsPerSecond = 1000;

QVariantMap dictionaryOf(const MediaTime &time) {
    return {{valueKey, time.value()}, {timescaleKey, time.timescale()}};
}

/// Invalid unless the timescale is positive.
MediaTime timeIn(const QVariantMap &dictionary) {
    double value = dictionary.value(valueKey).toDouble(),
           timescale = dictionary.value(timescaleKey).toDouble();
    if (!(std::abs(value) < 0x1p53) || !(timescale >= 1 && timescale <= INT32_MAX))
        return {};
    return {qint64(value), qint32(timescale)};
}

bool isTime(const QVariant &value) {
    QVariantMap dictionary = value.toMap();
    auto isNumberOrAbsent = [&](const QString &key) {
        return !dictionary.contains(key) || isNumber(dictionary[key]);
    };
    return isMap(value) && isNumberOrAbsent(valueKey) && isNumberOrAbsent(timescaleKey);
}

struct Expected {
    const QString &key;
    bool (*isOfKind)(const QVariant &);
};

/// Whether each value that is there has its kind.
bool fits(const QVariantMap &dictionary, std::initializer_list<Expected> expected) {
    return std::all_of(expected.begin(), expected.end(), [&](const Expected &entry) {
        QVariant value = dictionary.value(entry.key);
        return !value.isValid() || entry.isOfKind(value);
    });
}

/// The elements of an XML dictionary by their keys.
QMap<QString, KTNSXMLTreeNode::Pointer> elementsOf(const KTNSXMLTreeNode &node) {
    QMap<QString, KTNSXMLTreeNode::Pointer> elements;
    QString key;
    for (const auto &child : node.childArray()) {
        if (child->name().isEmpty())
            continue;
        if (child->name() == u"key") {
            key = child->content();
        } else if (!key.isNull()) {
            elements.insert(key, child);
            key = QString();
        }
    }
    return elements;
}
} // namespace

void Bookmark::encodeWith(ArchiveEncoder &encoder) const {
    encoder.encode(m_uid, uidKey);
    encoder.encode(dictionaryOf(m_time), timeKey);
    if (!m_text.isNull())
        encoder.encode(m_text, textKey);
    if (!m_imageData.isNull())
        encoder.encode(m_imageData, imageDataKey);
    if (const QString name = imageFileName(); !name.isNull())
        encoder.encode(name, imageNameKey);
}

bool Bookmark::initWith(ArchiveDecoder &decoder) {
    QVariantMap fields;
    QVariant number = decoder.decode(oldNumberKey);
    if (isNumber(number)) {
        fields = decoder.decode(oldDictionaryKey).toMap();
        m_time = MediaTime::fromSeconds(number.toDouble(), millisecondsPerSecond);
    } else {
        for (const QString &key : {uidKey, textKey, imageDataKey, imageNameKey})
            fields.insert(key, decoder.decode(key));
        m_time = timeIn(decoder.decode(timeKey).toMap());
    }
    if (!fits(
            fields, {{uidKey, isText}, {textKey, isText}, {imageDataKey, isData}, {imageNameKey, isText}})) {
        systemLog("Error in Bookmark NSCoder");
        return false;
    }
    if (!m_time.isNumeric())
        m_time = MediaTime::zero();
    m_uid = fields.value(uidKey).toString();
    m_text = fields.value(textKey).toString();
    m_imageData = fields.value(imageDataKey).toByteArray();
    setImageFileName(fields.value(imageNameKey).toString());
    return true;
}

void Bookmark::KT_appendDictionaryRepresentation(QVariantMap &dictionary) const {
    dictionary.insert(uidKey, m_uid);
    dictionary.insert(timeKey, dictionaryOf(m_time));
    dictionary.insert(positionKey, position());
    if (!m_text.isNull())
        dictionary.insert(textKey, m_text);
    if (QByteArray data = imageData(); !data.isNull())
        dictionary.insert(imageDataKey, data);
}

QVariantMap Bookmark::KT_dictionaryRepresentationUsingManager(const KTNSJSONClassManager &manager) const {
    QVariantMap dictionary = manager.dictionaryTaggedForInstance(*this);
    KT_appendDictionaryRepresentation(dictionary);
    return dictionary;
}

bool Bookmark::KT_initWithDictionary(const QVariantMap &dictionary) {
    if (!fits(dictionary, {{uidKey, isText}, {timeKey, isTime}, {positionKey, isNumber}, {textKey, isText},
                              {imageDataKey, isData}})) {
        systemLog("Error in Bookmark JSON");
        return false;
    }
    m_time = timeIn(dictionary.value(timeKey).toMap());
    if (!m_time.isNumeric())
        m_time = MediaTime::fromSeconds(dictionary.value(positionKey).toDouble(), millisecondsPerSecond);
    const QVariant uid = dictionary.value(uidKey);
    m_uid = isText(uid) ? uid.toString() : generateUID();
    m_text = dictionary.value(textKey).toString();
    m_imageData = dictionary.value(imageDataKey).toByteArray();
    return true;
}

QString Bookmark::XMLString() const {
    QVariantMap dictionary;
    KT_appendDictionaryRepresentation(dictionary);
    return ::XMLString(dictionary);
}

Bookmark::Pointer Bookmark::bookmarkWithXMLTreeNode(const KTNSXMLTreeNode &node) {
    if (node.name() != u"dict")
        return nullptr;
    const auto elements = elementsOf(node);
    auto contentOf = [&](const QString &key) {
        return elements.contains(key) ? elements[key]->content() : QString();
    };
    MediaTime time;
    if (elements.contains(timeKey) && elements[timeKey]->name() == u"dict") {
        QVariantMap fields;
        const auto numbers = elementsOf(*elements[timeKey]);
        for (auto number = numbers.begin(); number != numbers.end(); ++number)
            fields.insert(number.key(), number.value()->content().toDouble());
        time = timeIn(fields);
    }
    if (!time.isNumeric())
        time = MediaTime::fromSeconds(contentOf(positionKey).toDouble(), millisecondsPerSecond);
    QString picture = contentOf(elements.contains(imageDataKey) ? imageDataKey : imageNameKey);
    return bookmarkWithTime(time, contentOf(textKey),
        picture.isEmpty() ? QByteArray() : KTNSBase64::decode(picture), contentOf(uidKey));
}

bool BookmarkList::KT_initWithDictionary(const QVariantMap &dictionary) {
    if (!KTNSSortedArray::KT_initWithDictionary(dictionary))
        return false;
    if (std::all_of(
            begin(), end(), [](const QVariant &element) { return bool(objectOf<Bookmark>(element)); }))
        return true;
    systemLog("KTLibrary: error in JSON for BookmarkList");
    return false;
}

QString BookmarkList::XMLString() const {
    QString text = u"<array>"_s;
    for (const auto &bookmark : bookmarks())
        text += bookmark->XMLString();
    return text + u"</array>"_s;
}

BookmarkList::Pointer BookmarkList::bookmarkListWithXMLTreeNode(const KTNSXMLTreeNode &node) {
    if (node.name() != u"array")
        return nullptr;
    QList<Bookmark::Pointer> bookmarks;
    for (const auto &child : node.childArray()) {
        if (auto bookmark = Bookmark::bookmarkWithXMLTreeNode(*child))
            bookmarks.append(bookmark);
    }
    return listWithBookmarks(bookmarks);
}
