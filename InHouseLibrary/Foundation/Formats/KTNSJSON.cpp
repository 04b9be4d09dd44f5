#include "InHouseLibrary/Foundation/Formats/KTNSJSON.h"

#include "InHouseLibrary/Foundation/Application/KTApplicationUtils.h"
#include "InHouseLibrary/Foundation/Values/DelimitedStrings.h"
#include "InHouseLibrary/Foundation/Values/KTNSBase64.h"
#include "Platform/Kernel/SystemLog.h"
#include "Platform/Kernel/Url.h"
#include "Platform/Kernel/Values.h"

#include <QLocale>

#include <cmath>

const QString KTNSJSONProtocol::purpose = u"JSON"_s;

namespace {

constexpr int maximumDepth = 512;
/// More is taken for an attack on the memory: files from outside have such texts.
constexpr int maximumValues = 1 << 21;

const QString tagKey = u"class"_s;
const QString dateClass = u"NSDate"_s;
const QString dataClass = u"NSData"_s;
const QString urlClass = u"NSURL"_s;
const QString dateKey = u"msSince1970"_s;
const QString dataKey = u"data"_s;
const QString urlKey = u"string"_s;

bool isUrl(const QVariant &value) {
    return value.metaType() == QMetaType::fromType<Url>();
}

QVariant dateFromDictionary(const QVariantMap &dictionary) {
    const QVariant milliseconds = dictionary.value(dateKey, 0);
    if (isNumber(milliseconds))
        return QVariant::fromValue(Date::since1970(milliseconds.toDouble() / 1000));
    systemLog("KTLibrary: JSON does not represent a date");
    return {};
}

QVariant dataFromDictionary(const QVariantMap &dictionary) {
    const QVariant text = dictionary.value(dataKey, QString());
    const QByteArray data = isText(text) ? KTNSBase64::decode(text.toString()) : QByteArray();
    if (!data.isNull())
        return data;
    systemLog("KTLibrary: JSON does not represent data");
    return {};
}

QVariant urlFromDictionary(const QVariantMap &dictionary) {
    const QVariant text = dictionary.value(urlKey);
    if (text.isValid() && !isText(text))
        systemLog("KTLibrary: JSON does not represent a URL");
    const Url url = isText(text) ? Url::fromString(text.toString()) : Url();
    return url ? QVariant::fromValue(url) : QVariant();
}

class Reader {
public:
    Reader(Scanner &scanner, const KTNSJSONClassManager *manager)
        : m_scanner(scanner)
        , m_manager(manager) {}

    QVariant value() {
        if (++m_values > maximumValues)
            return {};
        if (m_scanner.scanString(u"true"))
            return true;
        if (m_scanner.scanString(u"false"))
            return false;
        if (m_scanner.scanString(u"null"))
            return {};
        const QChar next = m_scanner.next();
        if (next == u'"' || next == u'\'') {
            const QString text = string();
            return text.isNull() ? QVariant() : text;
        }
        if ((next == u'[' || next == u'{') && m_depth < maximumDepth)
            return next == u'[' ? array() : object();
        if ((next >= u'0' && next <= u'9') || next == u'-' || next == u'.')
            return number();
        if (!m_scanner.text().isEmpty())
            systemLog("KTLibrary: unrecognised JSON string");
        return {};
    }

    QString string() {
        QString text;
        return KT_scanString(m_scanner, &text) ? KT_stringByReplacingBackslashEscapesAndDelimiters(text, true)
                                               : QString();
    }

    QVariant number() {
        double number = 0;
        if (m_scanner.scanDouble(&number))
            return number;
        systemLog("KTLibrary: JSON did not contain a number");
        return {};
    }

    QVariant array() {
        if (!m_scanner.scanCharacter(u'[')) {
            systemLog("KTLibrary: JSON array should start with [");
            return {};
        }
        const KTThrottledSpan span;
        ++m_depth;
        QVariantList elements;
        bool isSound = true;
        while (isSound && !m_scanner.isAtEnd() && !m_scanner.scanCharacter(u']')) {
            const QVariant element = value();
            if (element.isValid())
                elements.append(element);
            if (m_scanner.scanCharacter(u',')) {
                KTApplicationUtils::throttleCPUIfNeeded();
                continue;
            }
            if (m_scanner.scanCharacter(u']'))
                break;
            systemLog("KTLibrary: JSON array values were not followed by a , character");
            isSound = false;
        }
        --m_depth;
        return isSound ? elements : QVariant();
    }

    QVariant dictionary() {
        if (!m_scanner.scanCharacter(u'{')) {
            systemLog("KTLibrary: JSON dictionary should start with {");
            return {};
        }
        const KTThrottledSpan span;
        ++m_depth;
        QVariantMap pairs;
        bool isSound = true;
        while (isSound && !m_scanner.isAtEnd() && !m_scanner.scanCharacter(u'}')) {
            const QVariant key = value();
            if (!m_scanner.scanCharacter(u':')) {
                systemLog("KTLibrary: JSON dictionary key was not followed by a : character");
                isSound = false;
                break;
            }
            const QVariant element = value();
            if (isText(key) && element.isValid())
                pairs.insert(key.toString(), element);
            if (m_scanner.scanCharacter(u',')) {
                KTApplicationUtils::throttleCPUIfNeeded();
                continue;
            }
            if (m_scanner.scanCharacter(u'}'))
                break;
            systemLog("KTLibrary: JSON dictionary key-value pair was not followed by a , character");
            isSound = false;
        }
        --m_depth;
        return isSound ? pairs : QVariant();
    }

private:
    QVariant object() {
        const QVariant found = dictionary();
        const QVariantMap pairs = found.toMap();
        if (!m_manager || m_manager->classFromDictionary(pairs).isNull())
            return found;
        return m_manager->objectFromDictionary(pairs);
    }

    Scanner &m_scanner;
    const KTNSJSONClassManager *m_manager;
    int m_depth = 0, m_values = 0;
};

/// Appends to one text, so that large values aren't copied once for each level.
class Writer {
public:
    explicit Writer(const KTNSJSONClassManager &manager)
        : m_manager(manager) {}

    /// False, with nothing appended, for what has no JSON form.
    bool append(const QVariant &value) {
        const qsizetype before = text.size();
        const bool hasForm = m_depth < maximumDepth && appendForm(value);
        if (!hasForm) {
            text.truncate(before);
            systemLog("KTLibrary: object of class %@ cannot be turned to JSON",
                KTNSJSON::classNameForInstance(value));
        }
        return hasForm;
    }

    QString text;

private:
    bool appendForm(const QVariant &value) {
        if (isText(value)) {
            text += KT_stringByAddingBackslashEscapesAndDelimiter(value.toString(), u'"');
        } else if (isNumber(value)) {
            return appendNumber(value);
        } else if (isList(value)) {
            appendList(value.toList());
        } else if (isMap(value)) {
            appendMap(value.toMap());
        } else if (isNullValue(value)) {
            text += u"null"_s;
        } else if (isDate(value)) {
            const double milliseconds = value.value<Date>().secondsSince1970() * 1000;
            if (!(std::abs(milliseconds) < 9e18))
                return false;
            appendTagged(value, dateKey, qint64(milliseconds));
        } else if (isData(value)) {
            appendTagged(value, dataKey, KTNSBase64::encode(value.toByteArray()));
        } else if (isUrl(value)) {
            appendTagged(value, urlKey, value.value<Url>().toString());
        } else {
            return appendObject(value);
        }
        return true;
    }

    bool appendNumber(const QVariant &value) {
        if (isBoolean(value)) {
            text += value.toBool() ? u'1' : u'0';
            return true;
        }
        if (isInteger(value)) {
            text += value.toString();
            return true;
        }
        // JSON has no word for the others, and a reader would refuse all that surrounds them.
        if (!std::isfinite(value.toDouble()))
            return false;
        text += QString::number(value.toDouble(), 'g', QLocale::FloatingPointShortest);
        return true;
    }

    void appendList(const QVariantList &elements) {
        ++m_depth;
        text += u'[';
        bool isFirst = true;
        for (const QVariant &element : elements) {
            const qsizetype before = text.size();
            if (!isFirst)
                text += u',';
            if (append(element))
                isFirst = false;
            else
                text.truncate(before);
        }
        text += u']';
        --m_depth;
    }

    void appendMap(const QVariantMap &pairs) {
        ++m_depth;
        text += u'{';
        bool isFirst = true;
        for (auto pair = pairs.cbegin(); pair != pairs.cend(); ++pair) {
            const qsizetype before = text.size();
            if (!isFirst)
                text += u',';
            text += KT_stringByAddingBackslashEscapesAndDelimiter(pair.key(), u'"') + u':';
            if (append(pair.value()))
                isFirst = false;
            else
                text.truncate(before);
        }
        text += u'}';
        --m_depth;
    }

    void appendTagged(const QVariant &object, const QString &key, const QVariant &value) {
        QVariantMap pairs = m_manager.dictionaryTaggedForInstance(object);
        pairs.insert(key, value);
        appendMap(pairs);
    }

    bool appendObject(const QVariant &value) {
        const ObjectPointer object = objectOf(value);
        const auto *coded = dynamic_cast<const KTNSJSONProtocol *>(object.get());
        if (!coded)
            return false;
        const QString ownText = coded->KT_JSONStringUsingManager(m_manager);
        if (ownText.isNull())
            appendMap(coded->KT_dictionaryRepresentationUsingManager(m_manager));
        else
            text += ownText;
        return true;
    }

    const KTNSJSONClassManager &m_manager;
    int m_depth = 0;
};

} // namespace

QVariant KTNSJSONClassManager::objectFromDictionary(const QVariantMap &dictionary) const {
    const QString name = classFromDictionary(dictionary);
    if (name == dateClass)
        return dateFromDictionary(dictionary);
    if (name == dataClass)
        return dataFromDictionary(dictionary);
    if (name == urlClass)
        return urlFromDictionary(dictionary);
    const ObjectPointer object = ClassRegistry::shared().make(name, KTNSJSONProtocol::purpose);
    auto *coded = dynamic_cast<KTNSJSONProtocol *>(object.get());
    return coded && coded->KT_initWithDictionary(dictionary) ? variantOf(object) : QVariant();
}

QVariantMap KTNSJSONClassManager::dictionaryTaggedForInstance(const KTNSJSONProtocol &object) const {
    return {{tagKey, object.archivedClassName()}};
}

const KTNSJSON &KTNSJSON::defaultManager() {
    static const KTNSJSON manager;
    return manager;
}

QVariant KTNSJSON::objectWithJSONString(const QString &text, const KTNSJSONClassManager *manager) {
    Scanner scanner(text);
    return objectWithJSONScanner(scanner, manager);
}

QVariant KTNSJSON::objectWithJSONScanner(Scanner &scanner, const KTNSJSONClassManager *manager) {
    return Reader(scanner, manager).value();
}

QString KTNSJSON::JSONForObject(const QVariant &object, const KTNSJSONClassManager &manager) {
    Writer writer(manager);
    return writer.append(object) ? writer.text : QString();
}

QString KTNSJSON::classFromDictionary(const QVariantMap &dictionary) const {
    const QVariant tag = dictionary.value(tagKey);
    const QString name = isText(tag) ? tag.toString() : QString();
    const bool isKnown = name == dateClass || name == dataClass || name == urlClass ||
                         ClassRegistry::shared().contains(name, KTNSJSONProtocol::purpose);
    return isKnown ? name : QString();
}

QVariantMap KTNSJSON::dictionaryTaggedForInstance(const QVariant &object) const {
    return object.isValid() ? QVariantMap{{tagKey, classNameForInstance(object)}} : QVariantMap();
}

QVariantMap KTNSJSON::untaggedDictionaryForDictionary(QVariantMap dictionary) {
    dictionary.remove(tagKey);
    return dictionary;
}

QString KTNSJSON::classNameForInstance(const QVariant &object) {
    if (isDate(object))
        return dateClass;
    if (isData(object))
        return dataClass;
    if (isUrl(object))
        return urlClass;
    const ObjectPointer pointer = objectOf(object);
    if (const auto *coded = dynamic_cast<const KTNSJSONProtocol *>(pointer.get()))
        return coded->archivedClassName();
    return QString::fromLatin1(object.typeName());
}

QString KT_stringWithJSONScanner(Scanner &scanner) {
    return Reader(scanner, nullptr).string();
}

QVariant KT_numberWithJSONScanner(Scanner &scanner) {
    return Reader(scanner, nullptr).number();
}

QVariant KT_arrayWithJSONScanner(Scanner &scanner, const KTNSJSONClassManager *classDecoder) {
    return Reader(scanner, classDecoder).array();
}

QVariant KT_dictionaryWithJSONScanner(Scanner &scanner, const KTNSJSONClassManager *classDecoder) {
    return Reader(scanner, classDecoder).dictionary();
}

QString KT_stringWithJSONString(const QString &text) {
    Scanner scanner(text);
    return KT_stringWithJSONScanner(scanner);
}

QVariant KT_numberWithJSONString(const QString &text) {
    Scanner scanner(text);
    return KT_numberWithJSONScanner(scanner);
}

QVariant KT_arrayWithJSONString(const QString &text) {
    Scanner scanner(text);
    return KT_arrayWithJSONScanner(scanner);
}

QVariant KT_dictionaryWithJSONString(const QString &text) {
    Scanner scanner(text);
    return KT_dictionaryWithJSONScanner(scanner);
}
