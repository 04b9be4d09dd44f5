#pragma once

#include "InHouseLibrary/Foundation/Formats/KTNSJSON.h"
#include "InHouseLibrary/Foundation/References/KTNSMutableAutoRemovingWeakArray.h"
#include "Platform/Kernel/DispatchQueue.h"

class KTNSSharedObject;

/// The key in JSON texts.
inline const QString KTNSSharedObjectIdentifierKey = u"identifier"_s;

class KTNSSharedObjectObservingDelegate {
public:
    virtual ~KTNSSharedObjectObservingDelegate() = default;
    virtual void sharedObjectDidChangeValuesForKeys(
        const std::shared_ptr<KTNSSharedObject> &object, const QStringList &keys) = 0;
};

/// Something that several processes know under one identifier. KTNSSharedObjectManager carries its changes to
/// the others.
///
/// Any thread may change it. Observers hear of the changes in batches, on observersQueue(): soon after the
/// first one when that comes on the main thread, else a tenth of a second later.
///
/// A subclass calls didChangeObservableValueForKey() after each change, and adds its values to the JSON form.
class KTNSSharedObject : public Object, public KTNSJSONProtocol {
public:
    using Pointer = std::shared_ptr<KTNSSharedObject>;
    using Block = std::function<void(const Pointer &object, const QStringList &keys)>;

    void init(const QString &identifier = {});
    QString identifier() const;
    void setIdentifier(const QString &identifier);

    /// The main thread's, unless it is changed before the first observer comes.
    std::shared_ptr<DispatchQueue> observersQueue() const { return m_observersQueue; }
    void setObserversQueue(const std::shared_ptr<DispatchQueue> &queue) { m_observersQueue = queue; }
    /// Held weakly, and told once however often it is added.
    void addObservingDelegate(const std::shared_ptr<KTNSSharedObjectObservingDelegate> &delegate);
    void removeObservingDelegate(const std::shared_ptr<KTNSSharedObjectObservingDelegate> &delegate);
    /// Answers what removes it. One that is added twice is called twice.
    quint64 addObservingBlock(const Block &block);
    void removeObservingBlock(quint64 block);

    void didChangeObservableValueForKey(const QString &key) { didChangeObservableValueForKeys({key}); }
    virtual void didChangeObservableValueForKeys(const QStringList &keys);
    /// Has observers told, and the object sent again, also without a change.
    void requestNotifyObservers() { setNeedsNotifyObservers(); }

    /// Takes over all that the other one shares.
    void setValuesFromSharedObject(const KTNSSharedObject &object);
    virtual void setValuesForExistingKeysWithDictionary(const QVariantMap &dictionary);

    QString archivedClassName() const override { return u"KTNSSharedObject"_s; }
    bool KT_initWithDictionary(const QVariantMap &dictionary) override;
    QVariantMap KT_dictionaryRepresentationUsingManager(const KTNSJSONClassManager &manager) const override;

private:
    void setNeedsNotifyObservers();
    void askNotifyObserversIfNeeded();
    void notifyObserversIfNeeded();

    std::atomic<bool> m_needsNotifyObservers = false;
    std::shared_ptr<DispatchQueue> m_observersQueue = DispatchQueue::main();
    KTNSMutableAutoRemovingWeakArray<KTNSSharedObjectObservingDelegate> m_observingDelegates;
    // Guarded by the monitor.
    QString m_identifier;
    QList<std::pair<quint64, Block>> m_observingBlocks;
    quint64 m_lastBlock = 0;
    QStringList m_keysForValueChanged;
};
