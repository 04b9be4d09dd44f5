#pragma once

#include "InHouseLibrary/Foundation/Formats/KTNSJSON.h"

/// Names the classes in the JSON texts inside memo files. The texts may come from anywhere, so only the
/// classes that memo files hold are built.
class JSONClassManager : public KTNSJSONClassManager {
public:
    static const JSONClassManager &defaultManager();

    QString classFromDictionary(const QVariantMap &dictionary) const override;
    using KTNSJSONClassManager::dictionaryTaggedForInstance;
    QVariantMap dictionaryTaggedForInstance(const QVariant &object) const override;

    /// The objects that keyed archives inside memo files may hold.
    static const QStringList &archivedClasses();
};
