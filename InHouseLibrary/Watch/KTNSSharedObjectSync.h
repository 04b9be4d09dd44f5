#pragma once

#include "InHouseLibrary/Watch/KTNSSharedObject.h"
#include "Platform/Kernel/Error.h"

class KTNSSharedObjectManager;

/// Carries shared objects between this process and others. Its functions may be called from any thread.
class KTNSSharedObjectSync : public Object {
public:
    using Pointer = std::shared_ptr<KTNSSharedObjectSync>;

    /// A sync that isn't enabled neither sends nor serves.
    bool isEnabled() const { return m_enabled; }
    void setEnabled(bool enabled) { m_enabled = enabled; }
    /// Held weakly.
    std::shared_ptr<KTNSSharedObjectManager> manager() const;
    void setManager(const std::shared_ptr<KTNSSharedObjectManager> &manager);

    virtual bool start(Error *error = nullptr);
    virtual void stop() {}
    /// Has the others send their copies.
    virtual void requestObjectsWithIdentifiers(const QStringList & /*identifiers*/) {}
    virtual void transmitObjects(const QList<KTNSSharedObject::Pointer> & /*objects*/) {}

protected:
    /// The text in which objects travel.
    static QString textOfObjects(const QList<KTNSSharedObject::Pointer> &objects);
    /// Hands the manager the objects of such a text; what is none is left out.
    void updateObjectsFromText(const QVariant &text);
    /// The manager's objects of these identifiers, in their order. Whatever isn't a text or isn't known is
    /// left out.
    QList<KTNSSharedObject::Pointer> existingObjects(const QVariantList &identifiers) const;

private:
    std::atomic<bool> m_enabled = true;
    // Guarded by the monitor.
    std::weak_ptr<KTNSSharedObjectManager> m_manager;
};
