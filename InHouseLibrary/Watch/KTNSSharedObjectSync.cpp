#include "InHouseLibrary/Watch/KTNSSharedObjectSync.h"

#include "InHouseLibrary/Watch/KTNSSharedObjectManager.h"
#include "Platform/Kernel/Values.h"

std::shared_ptr<KTNSSharedObjectManager> KTNSSharedObjectSync::manager() const {
    std::lock_guard lock(monitor());
    return m_manager.lock();
}

void KTNSSharedObjectSync::setManager(const std::shared_ptr<KTNSSharedObjectManager> &manager) {
    std::lock_guard lock(monitor());
    m_manager = manager;
}

bool KTNSSharedObjectSync::start(Error *) {
    return false;
}

QString KTNSSharedObjectSync::textOfObjects(const QList<KTNSSharedObject::Pointer> &objects) {
    QVariantList list;
    for (const auto &object : objects)
        list.append(variantOf(object));
    return KTNSJSON::JSONForObject(list);
}

void KTNSSharedObjectSync::updateObjectsFromText(const QVariant &text) {
    const auto manager = this->manager();
    if (!manager || !isText(text))
        return;
    for (const QVariant &value : KTNSJSON::objectWithJSONString(text.toString()).toList()) {
        if (const auto object = objectOf<KTNSSharedObject>(value))
            manager->updateOrAddSharedObject(object, sharedFrom(this));
    }
}

QList<KTNSSharedObject::Pointer> KTNSSharedObjectSync::existingObjects(
    const QVariantList &identifiers) const {
    QList<KTNSSharedObject::Pointer> found;
    if (const auto manager = this->manager()) {
        for (const QVariant &identifier : identifiers) {
            if (const auto object = isText(identifier)
                                        ? manager->existingSharedObjectWithIdentifier(identifier.toString())
                                        : nullptr)
                found.append(object);
        }
    }
    return found;
}
