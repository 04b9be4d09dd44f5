#include "InHouseLibrary/Watch/KTNSSharedObject.h"

#include "InHouseLibrary/Watch/NotificationPass.h"
#include "Platform/Kernel/SystemLog.h"

void KTNSSharedObject::init(const QString &identifier) {
    m_identifier = identifier;
}

QString KTNSSharedObject::identifier() const {
    std::lock_guard lock(monitor());
    return m_identifier;
}

void KTNSSharedObject::setIdentifier(const QString &identifier) {
    std::lock_guard lock(monitor());
    m_identifier = identifier;
}

// Observers

void KTNSSharedObject::addObservingDelegate(
    const std::shared_ptr<KTNSSharedObjectObservingDelegate> &delegate) {
    m_observingDelegates.addObjectOnce(delegate);
}

void KTNSSharedObject::removeObservingDelegate(
    const std::shared_ptr<KTNSSharedObjectObservingDelegate> &delegate) {
    m_observingDelegates.removeObject(delegate);
}

quint64 KTNSSharedObject::addObservingBlock(const Block &block) {
    std::lock_guard lock(monitor());
    m_observingBlocks.append({++m_lastBlock, block});
    return m_lastBlock;
}

void KTNSSharedObject::removeObservingBlock(quint64 block) {
    std::lock_guard lock(monitor());
    m_observingBlocks.removeIf([block](const auto &entry) { return entry.first == block; });
}

void KTNSSharedObject::didChangeObservableValueForKeys(const QStringList &keys) {
    {
        std::lock_guard lock(monitor());
        m_keysForValueChanged.append(keys);
        m_keysForValueChanged.removeDuplicates();
    }
    setNeedsNotifyObservers();
}

void KTNSSharedObject::setNeedsNotifyObservers() {
    if (!m_needsNotifyObservers.exchange(true))
        schedulePass(whileAlive(this, &KTNSSharedObject::askNotifyObserversIfNeeded));
}

void KTNSSharedObject::askNotifyObserversIfNeeded() {
    m_observersQueue->async(whileAlive(this, &KTNSSharedObject::notifyObserversIfNeeded));
}

void KTNSSharedObject::notifyObserversIfNeeded() {
    // What changes from here on is the next pass's.
    if (!m_needsNotifyObservers.exchange(false))
        return;
    const auto self = sharedFrom(this);
    QStringList keys;
    QList<std::pair<quint64, Block>> blocks;
    {
        std::lock_guard lock(monitor());
        keys.swap(m_keysForValueChanged);
        blocks = m_observingBlocks;
    }
    for (const auto &delegate : m_observingDelegates.array())
        delegate->sharedObjectDidChangeValuesForKeys(self, keys);
    for (const auto &[number, block] : std::as_const(blocks))
        block(self, keys);
}

// The JSON form

bool KTNSSharedObject::KT_initWithDictionary(const QVariantMap &dictionary) {
    setValuesForExistingKeysWithDictionary(dictionary);
    return true;
}

QVariantMap KTNSSharedObject::KT_dictionaryRepresentationUsingManager(
    const KTNSJSONClassManager &manager) const {
    QVariantMap dictionary = manager.dictionaryTaggedForInstance(*this);
    if (const QString identifier = this->identifier(); !identifier.isNull())
        dictionary.insert(KTNSSharedObjectIdentifierKey, identifier);
    return dictionary;
}

void KTNSSharedObject::setValuesForExistingKeysWithDictionary(const QVariantMap &dictionary) {
    const QVariant identifier = dictionary.value(KTNSSharedObjectIdentifierKey);
    if (identifier.isValid() && !isText(identifier))
        systemLog("KTLibrary: JSON does not represent a shared object");
    else
        setIdentifier(identifier.toString());
}

void KTNSSharedObject::setValuesFromSharedObject(const KTNSSharedObject &object) {
    setValuesForExistingKeysWithDictionary(
        object.KT_dictionaryRepresentationUsingManager(KTNSJSON::defaultManager()));
}
