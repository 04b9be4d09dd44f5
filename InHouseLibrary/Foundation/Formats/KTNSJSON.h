#pragma once

#include "Platform/Formats/Scanner.h"
#include "Platform/Kernel/ClassRegistry.h"

#include <QVariantMap>

class KTNSJSONClassManager;

/// An object with a JSON form of its own.
class KTNSJSONProtocol {
public:
    /// Texts come from files and from the network: they can only name classes that registerJSONClass() knows.
    static const QString purpose;

    virtual ~KTNSJSONProtocol() = default;
    /// The name under which the class is stored; the same as in keyed archives.
    virtual QString archivedClassName() const = 0;
    /// False when the dictionary doesn't describe such an object.
    virtual bool KT_initWithDictionary(const QVariantMap &dictionary) = 0;
    /// The object's fields, beside the tag that the manager gives.
    virtual QVariantMap KT_dictionaryRepresentationUsingManager(
        const KTNSJSONClassManager &manager) const = 0;
    /// Null to be written as the dictionary above.
    virtual QString KT_JSONStringUsingManager(const KTNSJSONClassManager &) const { return {}; }
};

template <typename T>
void registerJSONClass(const QString &className) {
    ClassRegistry::shared().add(
        className, [] { return make<T>(); }, KTNSJSONProtocol::purpose);
}

/// Maps the tags of JSON objects to classes and back. Dates, data and addresses have the classes "NSDate",
/// "NSData" and "NSURL".
class KTNSJSONClassManager {
public:
    virtual ~KTNSJSONClassManager() = default;
    /// Null when the dictionary names no class that may be built.
    virtual QString classFromDictionary(const QVariantMap &dictionary) const = 0;
    /// The object that the tagged dictionary describes; invalid when there is no class, or it refuses.
    QVariant objectFromDictionary(const QVariantMap &dictionary) const;
    /// A dictionary that holds only the tag. Empty for an invalid value.
    virtual QVariantMap dictionaryTaggedForInstance(const QVariant &object) const = 0;
    /// The same for an object that is writing itself.
    QVariantMap dictionaryTaggedForInstance(const KTNSJSONProtocol &object) const;
};

/// Reads and writes JSON, and in it objects of this system: JSON objects with their class under the key
/// "class". Numbers are read as reals. What can't be read gives an invalid value and a line in the system's
/// log.
///
/// The reader is lenient: single quotes, words in any case and a comma before a closing bracket are accepted,
/// and so is anything behind the value. All functions may be called from any thread.
class KTNSJSON final : public KTNSJSONClassManager {
public:
    static const KTNSJSON &defaultManager();

    /// Without a manager, tagged dictionaries stay dictionaries.
    static QVariant objectWithJSONString(
        const QString &text, const KTNSJSONClassManager *manager = &defaultManager());
    /// Leaves the scanner behind the value.
    static QVariant objectWithJSONScanner(
        Scanner &scanner, const KTNSJSONClassManager *manager = &defaultManager());
    /// Null when the object has no JSON form. Elements and pairs without one are left out.
    static QString JSONForObject(
        const QVariant &object, const KTNSJSONClassManager &manager = defaultManager());

    QString classFromDictionary(const QVariantMap &dictionary) const override;
    QVariantMap dictionaryTaggedForInstance(const QVariant &object) const override;
    static QVariantMap untaggedDictionaryForDictionary(QVariantMap dictionary);
    /// The name of the object's class, as in the tags of the default manager.
    static QString classNameForInstance(const QVariant &object);
};

// One value of a certain kind; invalid or null when there is none. Tagged dictionaries stay dictionaries.
QString KT_stringWithJSONScanner(Scanner &scanner);
QVariant KT_numberWithJSONScanner(Scanner &scanner);
QVariant KT_arrayWithJSONScanner(Scanner &scanner, const KTNSJSONClassManager *classDecoder = nullptr);
QVariant KT_dictionaryWithJSONScanner(Scanner &scanner, const KTNSJSONClassManager *classDecoder = nullptr);

// The same from a text, whatever stands behind the value.
QString KT_stringWithJSONString(const QString &text);
QVariant KT_numberWithJSONString(const QString &text);
QVariant KT_arrayWithJSONString(const QString &text);
QVariant KT_dictionaryWithJSONString(const QString &text);
