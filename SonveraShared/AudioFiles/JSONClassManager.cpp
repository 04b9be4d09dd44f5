#include "SonveraShared/AudioFiles/JSONClassManager.h"

#include "Platform/Kernel/Values.h"

namespace {
const QString tagKey = u"class"_s;

/// The names in memo files, and those that the JSON reader knows. Never destroyed, since memos may still be
/// saved while the program ends.
const QMap<QString, QString> &valueClasses() {
    static const auto &classes = *new QMap<QString, QString>{
        {u"Date"_s, u"NSDate"_s}, {u"Data"_s, u"NSData"_s}, {u"URL"_s, u"NSURL"_s}};
    return classes;
}
} // namespace

const JSONClassManager &JSONClassManager::defaultManager() {
    static const auto &manager = *new JSONClassManager;
    return manager;
}

QString JSONClassManager::classFromDictionary(const QVariantMap &dictionary) const {
    QVariant tag = dictionary.value(tagKey);
    if (!isText(tag))
        return {};
    QString name = tag.toString();
    if (valueClasses().contains(name))
        return valueClasses()[name];
    static const auto &objects = *new QStringList{u"Bookmark"_s, u"BookmarkList"_s,
        u"KTNSSortedFloatWithDictionaryArray"_s, u"KTNSNumberWithDictionary"_s};
    return objects.contains(name) ? name : QString();
}

QVariantMap JSONClassManager::dictionaryTaggedForInstance(const QVariant &object) const {
    if (!object.isValid())
        return {};
    QString name = KTNSJSON::classNameForInstance(object);
    return {{tagKey, valueClasses().key(name, name)}};
}

const QStringList &JSONClassManager::archivedClasses() {
    static const QStringList classes{u"Bookmark"_s, u"BookmarkList"_s,
        u"KTNSSortedFloatWithDictionaryArray"_s, u"KTNSNumberWithDictionary"_s,
        u"KTNSSortedFloatWithDescriptionArray"_s, u"KTNSNumberWithDescription"_s};
    return classes;
}
